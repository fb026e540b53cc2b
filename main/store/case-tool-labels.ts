import { isRecord } from '../../common/read-json.ts';
import { firstText } from './value-readers.ts';

interface CaseToolLabel {
  /** What the call does, in plain words. */
  action: string;
  /** Says it where nothing more is known, or where `action` would be wrong. */
  alone?: string;
  /** What it is done to, from the arguments. */
  of?: (input: Readonly<Record<string, unknown>>) => string | undefined;
  /** The field of the answer that names what the arguments only give the id of. */
  answeredIn?: 'name' | 'title';
}

const query = (input: object) => firstText(input, ['query']);
const title = (input: object) => firstText(input, ['title']);

const labels: Readonly<Record<string, CaseToolLabel>> = {
  case_stage_enter: { action: 'Began the stage', of: title },
  case_link_result: { action: 'Linked results to a task' },
  case_search: { action: 'Searched the materials', alone: 'Looked through the materials', of: query },
  read_source: { action: 'Checked the original', answeredIn: 'name' },
  read_artifact: { action: 'Read a saved result', answeredIn: 'title' },
  save_result: { action: 'Saved results', of: ({ artifacts }) => titlesOf(artifacts) },
  read_case_file: { action: 'Read a case file', answeredIn: 'name' },
  organize_case_files: { action: 'Tidied files', of: title },
  edit_case_file: { action: 'Edited a document', answeredIn: 'name' },
  save_workpaper: { action: 'Noted for checking', of: (input) => firstText(input, ['text']) },
  case_graph_read: { action: 'Looked at the case graph' },
  case_node_read: { action: 'Read in the case graph', answeredIn: 'title' },
  case_trace_sources: { action: 'Traced sources in the case graph' },
  case_graph_apply: { action: 'Changed the case graph', of: (input) => firstText(input, ['reason']) },
};

/**
 * What a call of a case tool does, as a lawyer would say it, and what it is done to. Many arguments are only ids: what
 * they stand for is told by the answer.
 */
export function caseToolLabel(
  toolName: string,
  input: unknown,
  output?: unknown,
): { action: string; detail?: string | undefined } | undefined {
  if (!Object.hasOwn(labels, toolName)) return undefined;
  const { action, alone = action, of, answeredIn } = labels[toolName]!;
  const given = isRecord(input) ? input : {};
  // The call succeeded, yet nothing of what it says has happened.
  if (isPaused(output)) return { action: 'Waiting for your release', detail: title(given) };
  if (toolName === 'read_case_file' && !given['fileId']) return { action: 'Listed the case files' };
  if (toolName === 'case_search' && given['scope'] === 'facts') {
    return { action: 'Searched the facts', detail: query(given) };
  }
  // Somebody else had changed the document, so it doesn't hold what the agent wrote.
  if (toolName === 'edit_case_file' && answerText(output)?.includes('"conflict":true')) {
    return { action: 'Kept a change beside the document', detail: answered(output, 'name') };
  }
  const detail = of?.(given) ?? (answeredIn && answered(output, answeredIn));
  return detail === undefined ? { action: alone } : { action, detail };
}

function isPaused(output: unknown): boolean {
  return isRecord(output) && isRecord(output['details']) && output['details']['stagePaused'] === true;
}

function titlesOf(artifacts: unknown): string | undefined {
  if (!Array.isArray(artifacts)) return undefined;
  const titles = artifacts.map((artifact: unknown) => firstText(artifact, ['title'])).filter(Boolean);
  const isChinese = titles.some((title) => /\p{Script=Han}/u.test(title!));
  return titles.length > 0 ? titles.join(isChinese ? '、' : ', ') : undefined;
}

/**
 * The first text that the answer gives under this name. It is looked for instead of parsed, since an answer is long and
 * a thread has thousands; inside of texts the quotation marks are escaped and don't match.
 */
function answered(output: unknown, field: 'name' | 'title'): string | undefined {
  const text = answerText(output);
  const found = text && new RegExp(`"${field}":("(?:[^"\\\\]|\\\\.)*")`).exec(text)?.[1];
  return found ? (JSON.parse(found) as string) : undefined;
}

function answerText(output: unknown): string | undefined {
  const content = isRecord(output) && Array.isArray(output['content']) ? output['content'] : [];
  return firstText(content[0], ['text']);
}

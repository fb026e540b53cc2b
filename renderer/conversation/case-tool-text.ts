import { withoutCitations } from '../../common/cited-sentences.ts';
import { isRecord, parseJson } from '../../common/read-json.ts';
import { caseToolRecord, type CaseToolName } from '../../common/case-tools.ts';
import type { Anchor } from '../../common/case.ts';
import type { ToolItem } from '../../common/transcript.ts';
import type { Translate } from '../ui/i18n.tsx';
import { placeOf } from '../ui/source-label.ts';

type Passage = Pick<Anchor, 'id' | 'text' | 'label'> & { name?: string };
type Answer = Readonly<Record<string, unknown>>;

/** How each answer reads. The tools that only report a success aren't here: their message says it all. */
const readers: Readonly<Partial<Record<CaseToolName, (answer: Answer, t: Translate) => string>>> = {
  case_search: ({ matches, facts }, t) => (Array.isArray(facts) ? textsOf(facts) : passages(matches, t)),
  read_source: (answer, t) => passages([answer], t),
  read_artifact: ({ title, body }) => `${String(title)}\n\n${String(body)}`,
  read_case_file: ({ anchors, text, files, error }, t) => {
    if (Array.isArray(files)) return places(files);
    // A whole document has the id of each passage at its line's end.
    const whole = Array.isArray(text) ? text.join('\n') : text;
    const read = typeof whole === 'string' ? withoutCitations(whole) : passages(anchors, t);
    return [read, typeof error === 'string' && t(error)].filter(Boolean).join('\n\n');
  },
  organize_case_files: ({ changes }, t) => moves(changes, t),
};

/**
 * What a case tool answered, as a lawyer reads it: passages with the place where they stand, files by their names.
 * Nothing for other tools, and for an answer of another form, such as a failure.
 */
export function caseToolText({ toolName, output }: Pick<ToolItem, 'toolName' | 'output'>, t: Translate): string {
  const answer = answerIn(output);
  if (!answer) return '';
  const read = Object.hasOwn(readers, toolName) ? readers[toolName as CaseToolName] : undefined;
  if (read) return read(answer, t);
  return caseToolRecord(toolName) && typeof answer['message'] === 'string' ? t(answer['message']) : '';
}

function answerIn(output: unknown): Answer | undefined {
  const content = isRecord(output) && Array.isArray(output['content']) ? (output['content'] as unknown[]) : [];
  const text = isRecord(content[0]) ? content[0]['text'] : undefined;
  return typeof text === 'string' && text.startsWith('{') ? (parseJson(text) as Answer | undefined) : undefined;
}

function passages(given: unknown, t: Translate): string {
  return (Array.isArray(given) ? (given as unknown[]) : [])
    .filter(isPassage)
    .map((passage) => `${[passage.name, placeOf(passage, t)].filter(Boolean).join(' · ')}\n${passage.text}`)
    .join('\n\n');
}

function isPassage(value: unknown): value is Passage {
  return isRecord(value) && typeof value['text'] === 'string' && typeof value['label'] === 'string';
}

function textsOf(facts: readonly { text?: unknown }[]): string {
  return facts.map(({ text }) => String(text)).join('\n');
}

function places(files: readonly { name?: unknown; relativePath?: unknown }[]): string {
  return files.map(({ name, relativePath }) => String(relativePath ?? name)).join('\n');
}

function moves(changes: unknown, t: Translate): string {
  const list = (Array.isArray(changes) ? changes : []) as { fromPath: string; toPath: string; error?: string }[];
  return list.map(({ fromPath, toPath, error }) => `${fromPath} → ${toPath}${error ? `\n${t(error)}` : ''}`).join('\n');
}

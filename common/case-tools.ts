import { isRecord } from './read-json.ts';

export type Wording = readonly [english: string, chinese: string];

/** What a call did, as a lawyer would put it, and what it was about. */
interface Deed {
  did: Wording;
  /** Said where nothing is known of what it was about, if `did` would be wrong then. */
  alone?: Wording;
  /** The argument that names it. */
  about?: string;
  /** The field of the answer that names what the arguments only give the id of. */
  answeredIn?: 'name' | 'title';
}

interface CaseToolRecord extends Deed {
  /**
   * What a call may change. Only what changes nothing is allowed under "Read only". A run isn't complete while it has
   * failed to change results.
   */
  changes: 'nothing' | 'stage' | 'files' | 'results';
  /** What stands in the log of a run while the tool works; the tool's name where this is missing. */
  progress?: string;
  /** Calls that did something else than the name says. The first that fits counts. */
  instead?: readonly (Deed & { when: (input: Readonly<Record<string, unknown>>, answer: string) => boolean })[];
}

const tools = {
  case_stage_enter: { changes: 'stage', did: ['Began the stage', '进入办案阶段'], about: 'title' },
  case_link_result: { changes: 'results', did: ['Linked results to a task', '将成果关联到任务'] },
  case_search: {
    changes: 'nothing',
    did: ['Searched the materials', '查找材料'],
    alone: ['Looked through the materials', '通览材料'],
    about: 'query',
    progress: '正在检索案件材料',
    instead: [
      {
        when: ({ scope }) => scope === 'facts',
        did: ['Searched the facts', '查找案件事实'],
        alone: ['Searched the facts', '查看案件事实'],
        about: 'query',
      },
    ],
  },
  read_source: {
    changes: 'nothing',
    did: ['Checked the original', '核对原文'],
    answeredIn: 'name',
    progress: '正在核对来源原文',
  },
  read_artifact: { changes: 'nothing', did: ['Read a saved result', '阅读已有成果'], answeredIn: 'title' },
  save_result: {
    changes: 'results',
    did: ['Saved results', '保存成果'],
    about: 'artifacts',
    progress: '正在保存成果草稿',
    instead: [
      {
        // The answer names what somebody had changed or open.
        when: (_input, answer) => answer.includes('"conflict":"'),
        did: ['Kept a new version beside the document', '新版本未写入，另存为候选'],
        about: 'artifacts',
      },
    ],
  },
  read_case_file: {
    changes: 'nothing',
    did: ['Read a case file', '阅读案件文件'],
    answeredIn: 'name',
    instead: [{ when: ({ fileId }) => !fileId, did: ['Listed the case files', '列出案件文件'] }],
  },
  organize_case_files: { changes: 'files', did: ['Tidied files', '整理文件'], about: 'title' },
  edit_case_file: {
    changes: 'results',
    did: ['Edited a document', '修改文书'],
    answeredIn: 'name',
    instead: [
      {
        // Somebody else had changed the document, so it doesn't hold what the agent wrote.
        when: (_input, answer) => answer.includes('"conflict":true'),
        did: ['Kept a change beside the document', '修改未写入，另存为候选'],
        answeredIn: 'name',
      },
    ],
  },
  save_workpaper: { changes: 'results', did: ['Noted for checking', '记下待核实事项'], about: 'text' },
} as const satisfies Record<string, CaseToolRecord>;

/** Those that a case has only while it has a graph, in the order in which the model sees them. */
const graphTools = {
  case_graph_read: { changes: 'nothing', did: ['Looked at the case graph', '查看办理图'] },
  case_node_read: { changes: 'nothing', did: ['Read in the case graph', '阅读办理图节点'], answeredIn: 'title' },
  case_trace_sources: { changes: 'nothing', did: ['Traced sources in the case graph', '追溯办理图中的依据'] },
  case_graph_apply: { changes: 'results', did: ['Changed the case graph', '修改办理图'], about: 'reason' },
} as const satisfies Record<string, CaseToolRecord>;

/** The tools that a case gives its agent. Whoever adds one describes it here: all that is asked about it follows. */
const caseTools = { ...tools, ...graphTools };

export type CaseToolName = keyof typeof caseTools;

/** The runtime driver's own tools that an agent of a case may use beside them, with what they may change. */
const nativeTools = {
  read: 'nothing',
  bash: 'files',
  edit: 'files',
  write: 'files',
  grep: 'nothing',
  find: 'nothing',
  ls: 'nothing',
} as const satisfies Record<string, CaseToolRecord['changes']>;

export const graphToolNames: readonly string[] = Object.keys(graphTools);
export const nativeCaseToolNames: readonly string[] = Object.keys(nativeTools);

export function caseToolRecord(name: string): CaseToolRecord | undefined {
  return Object.hasOwn(caseTools, name) ? caseTools[name as CaseToolName] : undefined;
}

/** What a tool may change. Nothing is known of the tools that extensions add, whatever they are called. */
export function changesOfTool(name: string): CaseToolRecord['changes'] | undefined {
  return Object.hasOwn(nativeTools, name)
    ? nativeTools[name as keyof typeof nativeTools]
    : caseToolRecord(name)?.changes;
}

/** A call succeeded, yet nothing of what it says has happened. */
const waiting: Deed = { did: ['Waiting for your release', '等待律师放行'], about: 'title' };

/** What a call of a case tool did, in English, and what it was about. Many arguments are only ids: the answer tells. */
export function caseToolLabel(
  toolName: string,
  input: unknown,
  output?: unknown,
): { action: string; detail?: string } | undefined {
  const tool = caseToolRecord(toolName);
  if (!tool) return undefined;
  const given = isRecord(input) ? input : {};
  const answer = answerText(output);
  const deed: Deed = isPaused(output) ? waiting : (tool.instead?.find(({ when }) => when(given, answer)) ?? tool);
  const { did, alone = did, about, answeredIn } = deed;
  const detail = (about && named(given[about])) || (answeredIn && answered(answer, answeredIn));
  return detail ? { action: did[0], detail } : { action: alone[0] };
}

/** The Chinese of every label above, with the blank {detail} for what a call was about. */
export const caseToolSentencesChinese: Readonly<Record<string, string>> = Object.fromEntries(
  [waiting, ...Object.values<CaseToolRecord>(caseTools).flatMap((tool) => [tool, ...(tool.instead ?? [])])].flatMap(
    ({ did: [english, chinese], alone = [english, chinese] }) => [
      [`${english}: {detail}`, `${chinese}：{detail}`],
      alone,
    ],
  ),
);

function isPaused(output: unknown): boolean {
  return isRecord(output) && isRecord(output['details']) && output['details']['stagePaused'] === true;
}

/** A text, or the titles of a list. */
function named(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  const titles = (Array.isArray(value) ? (value as unknown[]) : [])
    .map((entry) => (isRecord(entry) ? named(entry['title']) : ''))
    .filter(Boolean);
  return titles.join(/\p{Script=Han}/u.test(titles.join('')) ? '、' : ', ');
}

/**
 * The first text that the answer gives under this name. It is looked for instead of parsed, since an answer is long and
 * a thread has thousands; inside of texts the quotation marks are escaped and don't match.
 */
function answered(answer: string, field: 'name' | 'title'): string | undefined {
  const found = new RegExp(`"${field}":("(?:[^"\\\\]|\\\\.)*")`).exec(answer)?.[1];
  return found ? (JSON.parse(found) as string) : undefined;
}

function answerText(output: unknown): string {
  const content = isRecord(output) && Array.isArray(output['content']) ? (output['content'] as unknown[]) : [];
  const text = isRecord(content[0]) ? content[0]['text'] : undefined;
  return typeof text === 'string' ? text : '';
}

import type { DriverTranscriptItem, SessionTree, SessionTreeNode } from '../types.ts';
import { textOf } from './entries.ts';
import type { AssistantMessage, SessionEntry, ToolResultMessage } from './entries.ts';
import type { Pictures } from './pictures.ts';

/** What the model reads as the result of a call that a crash or an abort left without one. */
export const UNFINISHED_CALL = 'This call was interrupted before it had a result.';

/**
 * A branch as the user reads it. `running` names the calls that are being carried out at this moment; any other call
 * without a result was cut off.
 */
export function transcriptOf(
  branch: readonly SessionEntry[],
  pictures: Pictures,
  running: ReadonlySet<string> = new Set(),
  damagedBehind: ReadonlySet<string | null> = new Set(),
): DriverTranscriptItem[] {
  const results = new Map<string, ToolResultMessage>();
  for (const entry of branch) {
    if (entry.type === 'message' && entry.message.role === 'toolResult')
      results.set(entry.message.callId, entry.message);
  }
  const damage = (id: string | null, createdAt: string): DriverTranscriptItem[] =>
    damagedBehind.has(id)
      ? [{ kind: 'activity', id: `${id}${DAMAGED}`, label: UNREADABLE, tone: 'error', createdAt }]
      : [];
  const itemsOf = (entry: SessionEntry): DriverTranscriptItem[] => {
    const { id, timestamp: createdAt } = entry;
    if (entry.type === 'compaction') {
      return [{ kind: 'message', id, role: 'compactionSummary', text: entry.summary, createdAt }];
    }
    if (entry.type === 'branch_summary') {
      return [{ kind: 'message', id, role: 'branchSummary', text: entry.summary, createdAt }];
    }
    if (entry.type !== 'message') return [];
    const { message } = entry;
    if (message.role === 'user') {
      const attachments = message.attachments?.length ? { attachments: pictures.load(message.attachments) } : {};
      const author = message.fromAgent ? { fromAgent: message.fromAgent } : {};
      return [{ kind: 'message', id, role: 'user', text: message.text, ...attachments, ...author, createdAt }];
    }
    return message.role === 'assistant' ? assistantItems(id, createdAt, message, results, running) : [];
  };
  const remarkBehind = (entry: SessionEntry, next: SessionEntry | undefined): DriverTranscriptItem[] => {
    const label = entry.type === 'message' && entry.message.role === 'assistant' && remarkOn(entry.message);
    const isFailure = next?.type === 'message' && next.message.role === 'assistant';
    if (!label || isFailure) return [];
    return [{ kind: 'activity', id: `${entry.id}:end`, label, createdAt: entry.timestamp }];
  };
  return [
    ...damage(null, branch[0]?.timestamp ?? ''),
    ...branch.flatMap((entry, index) => [
      ...itemsOf(entry),
      ...remarkBehind(entry, branch[index + 1]),
      ...damage(entry.id, entry.timestamp),
    ]),
  ];
}

const DAMAGED = ':damaged';
const UNREADABLE = "Something that was said here can't be read. The file of this thread is damaged.";

/** What the user must know of an answer with which the agent ended its work, and which may pass for a whole one. */
export function remarkOn({ content, stopReason }: AssistantMessage): string | undefined {
  if (content.some((part) => part.type === 'toolCall')) return undefined;
  if (stopReason === 'length') return REMARKS.cutOff;
  const hasText = content.some((part) => part.type === 'text' && part.text.trim() !== '');
  if (stopReason !== 'stop' || hasText) return undefined;
  return REMARKS.silent;
}

export const REMARKS = {
  cutOff: 'The answer reached the length limit of the model. Write "go on" to get the rest.',
  silent: 'The agent ended its work without a word. If something is missing, write "go on".',
} as const;

/** Every run that ended left word of it. A question without an answer is one that a crash cut off. */
export function sayWhatIsMissing(items: DriverTranscriptItem[]): DriverTranscriptItem[] {
  const isSaid = (item: DriverTranscriptItem) =>
    item.kind === 'activity'
      ? !item.id.endsWith(DAMAGED)
      : item.kind !== 'message' || item.role !== 'compactionSummary';
  const last = items.findLast(isSaid);
  if (last?.kind !== 'message' || last.role !== 'user') return items;
  const label = 'The program ended before this was answered. Write "go on" to get the answer.';
  return [...items, { kind: 'activity', id: `${last.id}:end`, label, tone: 'error', createdAt: last.createdAt }];
}

/** Whether an entry is one of the messages that `transcriptOf` lists: places in a transcript are counted by them. */
export function isListedMessage(entry: SessionEntry): boolean {
  if (entry.type !== 'message') return entry.type === 'compaction' || entry.type === 'branch_summary';
  const { message } = entry;
  return message.role === 'user' || (message.role === 'assistant' && textOf(message).trim() !== '');
}

function assistantItems(
  id: string,
  createdAt: string,
  message: AssistantMessage,
  results: ReadonlyMap<string, ToolResultMessage>,
  running: ReadonlySet<string>,
): DriverTranscriptItem[] {
  const items: DriverTranscriptItem[] = [];
  const text = textOf(message);
  if (text.trim()) items.push({ kind: 'message', id, role: 'assistant', text, createdAt });
  for (const part of message.content) {
    if (part.type !== 'toolCall') continue;
    const result = results.get(part.id);
    const status = result ? (result.isError ? 'error' : 'success') : running.has(part.id) ? 'running' : 'error';
    items.push({
      kind: 'tool',
      callId: part.id,
      toolName: part.name,
      status,
      input: readArguments(part.arguments),
      ...(status === 'running'
        ? {}
        : { output: result?.output ?? { content: [{ type: 'text', text: UNFINISHED_CALL }] } }),
      createdAt,
    });
  }
  if (message.stopReason === 'error') {
    const label = message.errorMessage ?? 'The model gave no answer.';
    const help = message.help ? { help: message.help } : {};
    items.push({ kind: 'activity', id: `${id}:end`, label, tone: 'error', ...help, createdAt });
  } else if (message.stopReason === 'aborted') {
    items.push({ kind: 'activity', id: `${id}:end`, label: 'Stopped', createdAt });
  }
  return items;
}

/** The arguments of a call as the model wrote them: nearly always an object, else the text itself. */
export function readArguments(text: string): unknown {
  if (!text.trim()) return {};
  const value = parsed(text) ?? parsed(withWrittenLines(text));
  // Some gateways write them as a text within the text.
  const inner = typeof value === 'string' ? parsed(value) : value;
  const found = typeof inner === 'object' ? inner : value;
  return found !== undefined && isWithin(MOST_LEVELS, found) ? found : text;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}

/** Small models write a long text with its lines as they are, which JSON doesn't allow. */
function withWrittenLines(text: string): string {
  return text.replaceAll(/"[^"\\]*(?:\\[^][^"\\]*)*"/g, (part) =>
    part
      .replaceAll('\r', '')
      .replaceAll('\n', String.raw`\n`)
      .replaceAll('\t', String.raw`\t`),
  );
}

/** A model that has lost its way writes brackets without end, and whatever walks through them would fail. */
const MOST_LEVELS = 100;

function isWithin(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true;
  return levels > 0 && Object.values(value).every((inner) => isWithin(levels - 1, inner));
}

export function treeOf(
  entries: readonly SessionEntry[],
  leafId: string | null,
  promptLine = (prompt: string) => prompt,
): SessionTree {
  const nodes = new Map<string, SessionTreeNode & { children: SessionTreeNode[] }>();
  const roots: SessionTreeNode[] = [];
  for (const entry of entries) {
    const node = { id: entry.id, kind: entry.type, ...describe(entry, promptLine), children: [] };
    nodes.set(entry.id, node);
    (entry.parentId === null ? roots : (nodes.get(entry.parentId)?.children ?? roots)).push(node);
  }
  return leafId === null ? { roots } : { roots, leafId };
}

function describe(
  entry: SessionEntry,
  promptLine: (prompt: string) => string,
): { title: string; role?: string; preview?: string } {
  switch (entry.type) {
    case 'compaction':
      return { title: 'Compaction', preview: oneLine(entry.summary) };
    case 'branch_summary':
      return { title: 'Branch summary', preview: oneLine(entry.summary) };
    case 'model_change':
      return { title: 'Model', preview: `${entry.provider}/${entry.modelId}` };
    case 'thinking_level_change':
      return { title: 'Thinking', preview: entry.level };
    case 'session_info':
      return { title: 'Title', preview: oneLine(entry.title) };
    case 'message':
      break;
    default:
      // A kind that only a newer version knows.
      return { title: (entry as { type: string }).type };
  }
  const { message } = entry;
  if (message.role === 'user') return { title: 'User', role: 'user', preview: oneLine(promptLine(message.text)) };
  if (message.role === 'assistant') return { title: 'Assistant', role: 'assistant', preview: oneLine(textOf(message)) };
  const text = message.output.content.map((part) => part.text).join(' ');
  return { title: message.toolName, role: 'toolResult', preview: `[${message.toolName}] ${oneLine(text)}` };
}

/** The beginning of a text on one line, for lists. */
export function oneLine(text: string, limit = 200): string {
  const line = text
    .slice(0, limit * 4)
    .replace(/\s+/g, ' ')
    .trim();
  return line.length > limit ? `${line.slice(0, limit - 1)}…` : line;
}

/** What a list of threads shows below the title: the last thing that was said. All threads' previews are written together. */
export function previewOf(branch: readonly SessionEntry[]): string | undefined {
  for (const entry of branch.toReversed()) {
    if (entry.type !== 'message' || entry.message.role === 'toolResult') continue;
    const text = oneLine(entry.message.role === 'user' ? entry.message.text : textOf(entry.message), 120);
    if (text) return text;
  }
  return undefined;
}

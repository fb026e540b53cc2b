import { isRecord } from '../../common/read-json.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import { caseToolLabel } from '../../common/case-tools.ts';
import { toolOutputDetails } from './child-threads/thread-tool-details.ts';
import { firstText } from './value-readers.ts';

/** What one run did so far. */
export interface RunMetrics {
  startedAt: string;
  toolCount: number;
  searchCount: number;
  /** By what names them: one that is read in several pieces is one. */
  files: ReadonlySet<string>;
}

const threadToolLabels = new Map([
  ['create_child_thread', 'Started a child conversation'],
  ['read_thread', 'Read a conversation'],
  ['send_message_to_thread', 'Sent a message to a conversation'],
]);

/** What the tools do that every agent has, as a reader of the answer would put it. */
function ownToolLabel(toolName: string, input: unknown): string | undefined {
  const sought = firstText(input, ['pattern', 'query']);
  const path = firstText(input, ['path']);
  const place = path === undefined || path === '.' || path === './' ? '' : ` in ${truncate(path, 80)}`;
  switch (toolName) {
    case 'grep':
      return sought && `Searched for “${truncate(sought, 80)}”${place}`;
    case 'find':
      return sought && `Looked for files named “${truncate(sought, 80)}”${place}`;
    case 'ls':
      return place ? `Looked through ${path}` : 'Looked through the project folder';
    case 'bash': {
      const command = firstText(input, ['command']);
      return command && `Ran a command: ${truncate(command, 80)}`;
    }
    default:
      return undefined;
  }
}

/** One line that tells what a tool call does. The answer may name what the arguments only give the id of. */
export function toolLabel(toolName: string, input: unknown, output?: unknown): string {
  const ofCase = caseToolLabel(toolName, input, output);
  if (ofCase) return ofCase.detail ? `${ofCase.action}: ${truncate(ofCase.detail, 80)}` : ofCase.action;
  const own = ownToolLabel(toolName, input);
  if (own) return own;
  const threadLabel = threadToolLabels.get(toolName);
  // A task is written for an agent: what it is called is known with the conversation.
  const title = firstText(toolOutputDetails(output), ['title']) ?? firstText(input, ['title']);
  const detail = threadLabel ? title && truncate(title, 80) : inputLabel(input);
  if (threadLabel) return detail ? `${threadLabel}: ${detail}` : threadLabel;
  if (toolName === 'list_threads') return 'Listed the conversations';
  if (looksLikeSearch(toolName, input)) return detail ? `Searched ${detail}` : `Searched with ${toolName}`;
  if (looksLikeFileExplore(toolName, input)) {
    if (toolName.toLowerCase() === 'read') return detail ? `Read ${detail}` : 'Read a file';
    return detail ? `Explored ${detail}` : `Explored files with ${toolName}`;
  }
  return detail ? `Ran ${toolName}: ${detail}` : `Ran ${toolName}`;
}

const tellingFields = ['path', 'filePath', 'query', 'q', 'url', 'command', 'text', 'prompt', 'title', 'app'];

function inputLabel(input: unknown): string | undefined {
  if (typeof input === 'string') return truncate(input, 80);
  const text = firstText(input, tellingFields);
  return text === undefined ? undefined : truncate(text, 80);
}

export function looksLikeSearch(toolName: string, input: unknown): boolean {
  return (
    /search|^(?:grep|find)$/i.test(toolName) ||
    (typeof input === 'string' && /https?:\/\/|site:|query|search/i.test(input))
  );
}

export function looksLikeFileExplore(toolName: string, input: unknown): boolean {
  // A thread is no file, though "thread" ends in "read".
  if (/thread/i.test(toolName)) return false;
  return /read|glob|ls|list|open/i.test(toolName) || (typeof input === 'string' && /\/|\.md|\.ts|file/i.test(input));
}

/** The file that a tool call looked at; nothing for a list of files or the case graph. */
export function exploredFile(toolName: string, input: unknown, output: unknown): string | undefined {
  if (looksLikeSearch(toolName, input) || !looksLikeFileExplore(toolName, input)) return undefined;
  if (/^(?:ls|glob)$|list|graph|node/i.test(toolName)) return undefined;
  const ofCase = caseToolLabel(toolName, input, output);
  return ofCase ? ofCase.detail : (firstText(input, ['path', 'filePath', 'url']) ?? inputLabel(input));
}

/** What a tool's result says, in one line. */
export function detailFromOutput(output: unknown): string | undefined {
  if (output === undefined || output === null) return undefined;
  const message = firstText(output, ['error', 'message', 'stderr']);
  if (message !== undefined) return truncate(message);
  const text = contentText(output);
  if (text) return truncate(text);
  return truncate(typeof output === 'string' ? output : (JSON.stringify(output) ?? ''));
}

function contentText(output: unknown): string {
  if (!isRecord(output) || !Array.isArray(output['content'])) return '';
  const texts = output['content'].flatMap((part: unknown) =>
    isRecord(part) && part['type'] === 'text' && typeof part['text'] === 'string' ? [part['text']] : [],
  );
  return texts.join('\n').trim();
}

/** A share of the whole becomes a percentage; a greater value is a count. */
export function progressLabel(progress: number | undefined): string | undefined {
  if (progress === undefined) return undefined;
  return progress <= 1 ? `${Math.round(progress * 100)}%` : String(progress);
}

/** Nothing when the run only talked. */
export function summaryLabel({ files, searchCount, toolCount }: RunMetrics): string | undefined {
  const fileCount = files.size;
  const parts = [
    ...(fileCount > 0 ? [`Explored ${fileCount} ${fileCount === 1 ? 'file' : 'files'}`] : []),
    ...(searchCount > 0 ? [`${searchCount} ${searchCount === 1 ? 'search' : 'searches'}`] : []),
  ];
  if (parts.length > 0) return parts.join(', ');
  return toolCount > 0 ? `Used ${toolCount} ${toolCount === 1 ? 'tool' : 'tools'}` : undefined;
}

/** What the last failed tool of the run said. */
export function latestErrorToolDetail(transcript: readonly TranscriptItem[], runStartedAt: string): string | undefined {
  const hasStart = !Number.isNaN(Date.parse(runStartedAt));
  for (const item of transcript.toReversed()) {
    if (hasStart && item.createdAt < runStartedAt) return undefined;
    if (item.kind === 'tool' && item.status === 'error' && item.detail) return item.detail;
  }
  return undefined;
}

/** A message that says only "failed" gives way to what the tool said. */
export function clearerRunFailureLabel(message: string, toolDetail: string | undefined): string {
  const saysNothing = ['terminated', 'failed', 'error', 'run failed'].includes(message.trim().toLowerCase());
  return saysNothing && toolDetail ? toolDetail : message;
}

export function workedForLabel(startedAt: string, endedAt: string): string {
  return `Worked for ${formatElapsedDuration(startedAt, endedAt)}`;
}

export function formatElapsedDuration(startedAt: string, endedAt: string): string {
  const elapsedMs = Date.parse(endedAt) - Date.parse(startedAt);
  const seconds = Math.max(1, Math.round(Math.max(0, elapsedMs || 0) / 1000));
  if (seconds < 60) return `${seconds}s`;
  const rest = seconds % 60;
  return rest === 0 ? `${seconds / 60}m` : `${Math.floor(seconds / 60)}m ${rest}s`;
}

/** One line of at most `limit` characters. */
export function truncate(text: string, limit = 160): string {
  const onOneLine = (part: string) => part.replace(/\s+/g, ' ').trim();
  // The beginning of a long output is nearly always enough, and a long thread has thousands of them.
  const beginning = onOneLine(text.slice(0, 4 * limit));
  const line = beginning.length > limit ? beginning : onOneLine(text);
  return line.length <= limit ? line : `${line.slice(0, limit - 1)}…`;
}

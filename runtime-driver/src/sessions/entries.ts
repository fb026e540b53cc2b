import type { SharedV3ProviderOptions } from '@ai-sdk/provider';
import type { FailureHelp, SessionAttachment, ToolResult } from '../types.ts';

/**
 * A session's file: one header line, then one entry a line. Nothing is ever rewritten; a branch is only another
 * `parentId`. The conversation goes from the leaf up to the root, and the leaf is the last entry written, unless a
 * later "leaf" line names another.
 */
export const SESSION_FORMAT_VERSION = 1;

export interface SessionHeader {
  type: 'session';
  version: number;
  id: string;
  cwd: string;
  createdAt: string;
}

interface EntryPlace {
  id: string;
  parentId: string | null;
  timestamp: string;
}

/** A picture as the file holds it: small ones in the line itself, others by the name of a file beside it. */
export type StoredAttachment =
  | Extract<SessionAttachment, { kind: 'file' }>
  | { kind: 'image'; data: string; mimeType: string; name?: string }
  | { kind: 'image'; picture: string; mimeType: string; name?: string };

export interface UserMessage {
  role: 'user';
  text: string;
  attachments?: readonly StoredAttachment[];
  fromAgent?: true;
  /** What the model reads instead of `text`, when a command stood for something longer. */
  expanded?: string;
}

/** `extra` is what the provider sent along (signatures); it goes back only to the model that made it. */
export type AssistantPart =
  | { type: 'text'; text: string; extra?: ProviderExtra }
  | { type: 'reasoning'; text: string; extra?: ProviderExtra }
  | { type: 'toolCall'; id: string; name: string; arguments: string; extra?: ProviderExtra };

export type ProviderExtra = SharedV3ProviderOptions;

export type StopReason = 'stop' | 'toolUse' | 'length' | 'error' | 'aborted';

export interface AssistantMessage {
  role: 'assistant';
  provider: string;
  modelId: string;
  content: readonly AssistantPart[];
  stopReason: StopReason;
  errorMessage?: string;
  help?: FailureHelp;
  /** The user ended the work by hand, and doesn't wait for it any more. */
  isGivenUp?: true;
  usage?: { input: number; output: number; cacheRead?: number; cacheWrite?: number };
}

export interface ToolResultMessage {
  role: 'toolResult';
  callId: string;
  toolName: string;
  isError: boolean;
  output: ToolResult;
  /** What the model was given to look at. */
  pictures?: readonly StoredAttachment[];
}

export type StoredMessage = UserMessage | AssistantMessage | ToolResultMessage;

export type MessageEntry = EntryPlace & { type: 'message'; message: StoredMessage };
export type CompactionEntry = EntryPlace & {
  type: 'compaction';
  summary: string;
  /** The user's own words from before, which stand beside the summary. */
  said?: string;
  firstKeptId: string | null;
  /** Questions from before that entry which the model still reads word for word. */
  askedIds?: readonly string[];
  tokensBefore: number;
};
export type BranchSummaryEntry = EntryPlace & { type: 'branch_summary'; summary: string; fromId: string };

/** What forms the tree. */
export type SessionEntry =
  | MessageEntry
  | CompactionEntry
  | BranchSummaryEntry
  | (EntryPlace & { type: 'model_change'; provider: string; modelId: string })
  | (EntryPlace & { type: 'thinking_level_change'; level: string })
  | (EntryPlace & { type: 'session_info'; title: string });

/**
 * Lines beside the tree: the last one of each kind holds. Only "arriving" lines belong together: each says how an answer
 * goes on from its character `start`, until the whole answer stands there as a message.
 */
export type SessionMark =
  | { type: 'arriving'; start: number; text: string; timestamp: string }
  | { type: 'leaf'; target: string | null; timestamp: string }
  | { type: 'queue'; messages: readonly StoredQueuedMessage[]; timestamp: string }
  | { type: 'archive'; archivedAt: string | null; timestamp: string };

export interface StoredQueuedMessage {
  id: string;
  mode: 'followUp' | 'steer';
  text: string;
  attachments?: readonly StoredAttachment[];
  fromAgent?: true;
  createdAt: string;
  updatedAt: string;
}

export type SessionLine = SessionEntry | SessionMark;

export function isMark(line: SessionLine): line is SessionMark {
  return line.type === 'arriving' || line.type === 'leaf' || line.type === 'queue' || line.type === 'archive';
}

/**
 * An entry without what only a later version knows of messages, so that a thread which was there goes on here. Its file
 * keeps everything.
 */
export function withKnownParts(entry: SessionEntry): SessionEntry {
  if (entry.type !== 'message') return entry;
  const { message } = entry;
  switch (message.role) {
    case 'assistant': {
      const content = known(message.content, isKnownPart);
      return content === message.content ? entry : { ...entry, message: { ...message, content } };
    }
    case 'user': {
      const attachments = message.attachments && known(message.attachments, isKnownAttachment);
      return attachments === message.attachments
        ? entry
        : { ...entry, message: { ...message, attachments: attachments! } };
    }
    case 'toolResult': {
      const content = known(message.output.content, ({ text }) => typeof text === 'string');
      if (content === message.output.content) return entry;
      return { ...entry, message: { ...message, output: { ...message.output, content: [...content] } } };
    }
    default:
      // Kinds of entries that nobody knows are passed over everywhere.
      return { ...(entry as SessionEntry), type: 'unknown' } as unknown as SessionEntry;
  }
}

/** The same list when everything in it is known. */
function known<Item>(items: readonly Item[], isKnown: (item: Item) => boolean): readonly Item[] {
  return items.every(isKnown) ? items : items.filter(isKnown);
}

const isKnownPart = (part: AssistantPart) =>
  part.type === 'toolCall' ? typeof part.arguments === 'string' : ['text', 'reasoning'].includes(part.type);

const isKnownAttachment = ({ kind }: StoredAttachment) => kind === 'file' || kind === 'image';

export function textOf(message: AssistantMessage): string {
  let text = '';
  for (const part of message.content) if (part.type === 'text') text += part.text;
  return text;
}

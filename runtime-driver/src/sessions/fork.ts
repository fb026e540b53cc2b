import type { ForkOptions } from '../types.ts';
import type { SessionEntry } from './entries.ts';
import { isListedMessage } from './transcript.ts';

export interface ForkPoint {
  /** What the new thread begins with. */
  entries: SessionEntry[];
  /** The prompt that the fork takes back, to be written anew. */
  selectedText?: string;
}

/** Cuts a branch at a message. Throws when there is no such message. */
export function forkPointOf(branch: readonly SessionEntry[], options: ForkOptions): ForkPoint {
  const at = placeOf(branch, options);
  const entry = branch[at];
  if (!entry) throw new Error('This message is no longer part of the conversation. Open the conversation again.');
  const position = options.position ?? (options.userMessageIndex === undefined ? 'after' : 'before');
  if (position === 'before') {
    const text = entry.type === 'message' && entry.message.role === 'user' ? entry.message.text : undefined;
    return { entries: branch.slice(0, at), ...(text === undefined ? {} : { selectedText: text }) };
  }
  return { entries: branch.slice(0, endOfAnswer(branch, at) + 1) };
}

/** The results of an answer's calls belong to it: without them it would look as if they had been cut off. */
export function endOfAnswer(entries: readonly SessionEntry[], at: number): number {
  let end = at;
  let last = entries[at]?.id;
  for (let next = at + 1; next < entries.length; next++) {
    const entry = entries[next];
    if (!entry || entry.parentId !== last) continue;
    if (isToolResult(entry)) end = next;
    else if (entry.type === 'message' || isListedMessage(entry)) break;
    // Something else, such as another model, was chosen between two results.
    last = entry.id;
  }
  return end;
}

function placeOf(branch: readonly SessionEntry[], options: ForkOptions): number {
  if (options.sourceMessageId !== undefined) return branch.findIndex((entry) => entry.id === options.sourceMessageId);
  const isUserMessage = (entry: SessionEntry) => entry.type === 'message' && entry.message.role === 'user';
  const counted = options.userMessageIndex === undefined ? isListedMessage : isUserMessage;
  const index = options.userMessageIndex ?? options.sourceMessageIndex;
  const places = branch.flatMap((entry, place) => (counted(entry) ? [place] : []));
  return (index === undefined ? places.at(-1) : places[index]) ?? -1;
}

function isToolResult(entry: SessionEntry): boolean {
  return entry.type === 'message' && entry.message.role === 'toolResult';
}

/** "Lease (2)" for a fork of "Lease", "Lease (3)" for a fork of that. */
export function forkTitle(title: string): string {
  const numbered = /^(.*) \((\d+)\)$/.exec(title);
  return numbered ? `${numbered[1]} (${Number(numbered[2]) + 1})` : `${title} (2)`;
}

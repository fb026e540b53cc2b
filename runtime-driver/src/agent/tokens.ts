import { contextOf, readableResult } from './conversation.ts';
import type { AssistantMessage, MessageEntry, SessionEntry } from '../sessions/entries.ts';

const PICTURE_TOKENS = 1500;

/** Close enough for Chinese, English, tables and code; "length / 4" would give a third of the truth for Chinese. */
export function estimateTokens(written: string): number {
  // Models read the beginning of a long identifier instead of all of it.
  const text = written.replace(/([\da-f]{8})(?:-[\da-f]{4}){3}-[\da-f]{12}/gi, '$1');
  let tokens = 0;
  let letters = 0;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    const isLetter = (code | 32) >= 97 && (code | 32) <= 122;
    if (isLetter) {
      letters++;
      tokens += letters === 1 ? 1.1 : letters > 6 ? 0.1 : 0;
      continue;
    }
    letters = 0;
    if (code > 127) tokens += 0.75;
    else if (code >= 48 && code <= 57) tokens += 0.8;
    else if (code > 32) tokens += 0.7;
  }
  return Math.ceil(tokens);
}

export function estimateEntry(entry: SessionEntry, contextWindow: number): number {
  if (entry.type === 'compaction' || entry.type === 'branch_summary') return estimateTokens(entry.summary);
  return entry.type === 'message' ? estimateMessage(entry, contextWindow) : 0;
}

function estimateMessage({ message }: MessageEntry, contextWindow: number): number {
  if (message.role === 'user') {
    const pictures = message.attachments?.filter((attachment) => attachment.kind === 'image').length ?? 0;
    return estimateTokens(message.expanded ?? message.text) + pictures * PICTURE_TOKENS + 4;
  }
  if (message.role === 'toolResult') {
    return (
      estimateTokens(readableResult(message, contextWindow)) + (message.pictures?.length ?? 0) * PICTURE_TOKENS + 8
    );
  }
  return message.content.reduce(
    (sum, part) => sum + estimateTokens(part.type === 'toolCall' ? part.arguments : part.text) + 4,
    0,
  );
}

/**
 * What the next request will hold: the provider's own count of the last answer, and an estimate of what came since.
 * `fixed` is what goes along with every request; a count from before a compaction says nothing any more.
 */
export function contextTokens(branch: readonly SessionEntry[], fixed: string, contextWindow: number): number {
  const compaction = branch.findLastIndex((entry) => entry.type === 'compaction');
  const answer = branch.findLastIndex((entry) => usageOf(entry) !== undefined);
  const counted = answer > compaction ? usageOf(branch[answer]) : undefined;
  if (!counted) return estimateRequest(branch, fixed, contextWindow);
  const known = counted.input + counted.output + sizeOf(branch.slice(answer + 1), contextWindow);
  const words = estimateTokens(fixed) + sizeOf(contextOf(branch).map(wordsOf), contextWindow);
  // Some servers count only what they hadn't read before.
  return known < words / 2 ? estimateRequest(branch, fixed, contextWindow) : known;
}

/** Without what many services count for little or nothing: the thoughts behind earlier answers, and pictures. */
function wordsOf(entry: SessionEntry): SessionEntry {
  if (entry.type !== 'message') return entry;
  const { message } = entry;
  if (message.role === 'user') return { ...entry, message: { ...message, attachments: [] } };
  if (message.role === 'toolResult') return { ...entry, message: { ...message, pictures: [] } };
  const content = message.content.filter(({ type }) => type !== 'reasoning');
  return { ...entry, message: { ...message, content } };
}

/** The same without anybody's count. */
export function estimateRequest(branch: readonly SessionEntry[], fixed: string, contextWindow: number): number {
  return estimateTokens(fixed) + sizeOf(contextOf(branch), contextWindow);
}

function sizeOf(entries: readonly SessionEntry[], contextWindow: number): number {
  return entries.reduce((sum, entry) => sum + estimateEntry(entry, contextWindow), 0);
}

function usageOf(entry: SessionEntry | undefined): AssistantMessage['usage'] {
  return entry?.type === 'message' && entry.message.role === 'assistant' ? entry.message.usage : undefined;
}

import { estimateEntry } from './tokens.ts';
import type { MessageEntry, SessionEntry, UserMessage } from '../sessions/entries.ts';

/** Which part of a conversation gives way to minutes, and what stays word for word. */
export interface Shortening {
  summedUp: readonly SessionEntry[];
  /** Where the part begins that stays whole; null when nothing does. */
  firstKeptId: string | null;
  /** Questions from before that part which stay too: the next answer must rest on what was said last. */
  askedIds: readonly string[];
}

/** So much of a model's window the minutes may take, in tokens. */
export function roomForMinutes(contextWindow: number): number {
  return Math.min(8000, Math.floor(contextWindow / 8));
}

/** Beside them stand the user's own words. */
export function roomForWords(contextWindow: number): number {
  return roomForMinutes(contextWindow) / 2;
}

function roomForBeginning(contextWindow: number): number {
  return roomForMinutes(contextWindow) + roomForWords(contextWindow);
}

/**
 * The last messages stay, up to a fifth of the window, and whatever of the user still waits for its answer. Nothing
 * when that would free no more than `least` tokens. What stays begins with a question, so that no work loses its first
 * half; only the work on a single question that fills the window is cut. A result never stays without the call it belongs
 * to. `fixed` is what every request holds besides the conversation.
 */
export function planShortening(
  context: readonly SessionEntry[],
  contextWindow: number,
  fixed: number,
  least: number,
): Shortening | undefined {
  const sizeOf = (entry: SessionEntry) => estimateEntry(entry, contextWindow);
  const usual = Math.min(20_000, contextWindow / 5);
  const asked = staying(unansweredIn(context), usual, sizeOf);
  const taken = [...asked].reduce((sum, entry) => sum + sizeOf(entry), fixed + roomForBeginning(contextWindow));
  const free = contextWindow * 0.8 - taken;
  const firstKept = (mayBegin: (entry: SessionEntry) => boolean) => {
    let kept = context.length;
    let tokens = 0;
    for (let at = context.length - 1; at >= 0; at--) {
      const entry = context[at];
      if (!entry || entry.type === 'compaction') break;
      if (!asked.has(entry)) tokens += sizeOf(entry);
      // What was read a moment ago is what the next step needs: it may take more.
      if (tokens > Math.min(kept === context.length ? contextWindow * 0.4 : usual, free)) break;
      if (mayBegin(entry)) kept = at;
    }
    return kept;
  };
  const question = firstKept(isQuestion);
  const whole = question < context.length ? planFrom(context, question, asked, sizeOf, contextWindow) : undefined;
  if (whole && whole.freed > least) return whole.plan;
  const message = firstKept((entry) => entry.type === 'message' && entry.message.role !== 'toolResult');
  const { plan, freed } = planFrom(context, message, asked, sizeOf, contextWindow);
  return freed > least ? plan : undefined;
}

function planFrom(
  context: readonly SessionEntry[],
  kept: number,
  asked: ReadonlySet<SessionEntry>,
  sizeOf: (entry: SessionEntry) => number,
  contextWindow: number,
): { plan: Shortening; freed: number } {
  const before = context.slice(0, kept);
  const summedUp = before.filter((entry) => !asked.has(entry));
  const freed = summedUp.reduce((sum, entry) => {
    // Earlier minutes are written anew, and take their room again.
    const stays = entry.type === 'compaction' ? roomForBeginning(contextWindow) : 0;
    return sum + Math.max(0, sizeOf(entry) - stays);
  }, 0);
  const askedIds = before.filter((entry) => asked.has(entry)).map((entry) => entry.id);
  return { plan: { summedUp, firstKeptId: context[kept]?.id ?? null, askedIds }, freed };
}

/** What the user said since the last complete answer. */
export function unansweredIn(context: readonly SessionEntry[]): Question[] {
  const answered = context.findLastIndex((entry) => entry.type === 'message' && isAnswer(entry));
  return context.slice(answered + 1).filter(isQuestion);
}

type Question = MessageEntry & { message: UserMessage };

function isQuestion(entry: SessionEntry): entry is Question {
  return entry.type === 'message' && entry.message.role === 'user';
}

function isAnswer({ message }: MessageEntry): boolean {
  if (message.role !== 'assistant') return false;
  // Nobody waits for it any more.
  if (message.isGivenUp) return true;
  if (message.stopReason === 'aborted' || message.stopReason === 'error') return false;
  return message.content.every((part) => part.type !== 'toolCall');
}

/** The last question in any case; of those before it the ones that find room. */
function staying(
  questions: readonly SessionEntry[],
  room: number,
  sizeOf: (entry: SessionEntry) => number,
): ReadonlySet<SessionEntry> {
  const asked = new Set<SessionEntry>();
  let tokens = 0;
  for (const entry of questions.toReversed()) {
    if (asked.size > 0) tokens += sizeOf(entry);
    if (tokens > room) break;
    asked.add(entry);
  }
  return asked;
}

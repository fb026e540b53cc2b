/*
 * Gets a short title for a message from the model and falls back on the message's own beginning.
 * The answer passes through `ask`, is reduced to its first line with text, stripped by `bare` and
 * shortened.
 */
import type { ResolvedModel } from '../internal.ts';
import { limitTime } from '../limit-time.ts';
import { oneLine } from '../sessions/transcript.ts';
import { ask } from './summary.ts';

const TITLE = `You name conversations in a lawyer's workspace. Answer with the title alone: the matter and what is to be done, in the language of the message, at most six words (in Chinese at most 16 characters), no quotation marks, no full stop. The message is not for you to answer.`;

const LONGEST_TITLE = 60;

/** Nothing when it was given up. A model that can't be reached leaves the beginning of the message as the title. */
export async function createTitle(
  prompt: string,
  resolveModel: () => Promise<ResolvedModel>,
  signal: AbortSignal,
  promptLine = (written: string) => written,
): Promise<string | undefined> {
  const text = oneLine(prompt, 2000);
  if (!text) return undefined;
  const beginning = oneLine(promptLine(prompt), 40);
  try {
    const model = await resolveModel();
    const title = await ask(TITLE, `The message:\n${text}`, {
      model,
      sessionId: 'title',
      signal,
      maxOutputTokens: 2000,
      thinkingLevel: 'off',
    });
    const line = title.split('\n').find((part) => part.trim()) ?? '';
    return (
      oneLine(
        limitTime(() => bare(line)),
        LONGEST_TITLE,
      ) || beginning
    );
  } catch {
    // Catches failures of resolving, asking and cleaning alike, so the promise doesn't reject for
    // them; only an abort leaves the title undefined.
    return signal.aborted ? undefined : beginning;
  }
}

/** Without the decoration that models like to add. */
function bare(title: string): string {
  // The order matters: a full stop goes before the quotation marks around it, so `"Lease review."`
  // becomes `"Lease review"` and then `Lease review`.
  return title
    .replace(/[*`\p{Cc}\u202d\u202e]/gu, '')
    .replace(/^[\s#]+/, '')
    .replace(/^(?:title|标题)\s*[:：]\s*/i, '')
    .replace(/[。.\s]+(["'”」]?)[。.\s]*$/, '$1')
    .replace(/^["'“「]([^"“”「」]*)["'”」]$/, '$1');
}

import { createContext, Script } from 'node:vm';
import { codeOf } from './caught-errors.ts';

/** An ordinary file of settings takes a thousandth of that. */
const MAX_MS = 300;
/** The slowest honest texts take a third of the time that this leaves them. */
const LETTERS_IN_A_MS = 10_000;

/** Work on a text that somebody made to keep the program busy. */
export class TooMuchWork extends Error {}

let context: { work?: (() => unknown) | undefined } | undefined;
const script = new Script('work()');

/**
 * Does what can't wait for another process, and ends it in the middle of whatever it does, a search pattern too. The work
 * may be begun twice, so it must change nothing. `length` is that of a text that may be long.
 */
export function limitTime<Result>(work: () => Result, length = 0): Result {
  const ms = MAX_MS + Math.round(length / LETTERS_IN_A_MS);
  try {
    return runOnce(work, ms);
  } catch (error) {
    if (!(error instanceof TooMuchWork)) throw error;
    // The clock also counts while the machine sleeps or does something else.
    return runOnce(work, ms);
  }
}

function runOnce<Result>(work: () => Result, timeout: number): Result {
  context ??= createContext({}) as NonNullable<typeof context>;
  context.work = work;
  try {
    return script.runInContext(context, { timeout }) as Result;
  } catch (error) {
    if (codeOf(error) !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
    throw new TooMuchWork('This text takes too long to be read.');
  } finally {
    context.work = undefined;
  }
}

import { codeOf } from './caught-errors.ts';

/**
 * Virus scanners, indexers and sync clients open every new file for a moment, and Windows lets nobody rename, replace or
 * remove it meanwhile; nor may a name be used whose file is just being removed. So it is tried again for about a second.
 * Elsewhere such a refusal is meant to last.
 */
export function patientlySync<Result>(work: () => Result): Result {
  for (const ms of PAUSES_MS) {
    try {
      return work();
    } catch (error) {
      if (process.platform !== 'win32' || !HELD.has(codeOf(error))) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  }
  return work();
}

const PAUSES_MS = [1, 2, 5, 10, 20, 50, 100, 200, 300, 400];
/** Node has no name for what the system says of a file that a sync client works on. */
const HELD = new Set<string | undefined>(['EBUSY', 'EPERM', 'EACCES', 'UNKNOWN']);

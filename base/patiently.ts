import { setTimeout as pause } from 'node:timers/promises';
import { hasCode } from './has-code.ts';

/**
 * Virus scanners, indexers and sync clients open every new file for a moment, and Windows lets nobody rename, replace or
 * remove it meanwhile. Whatever does that to files, or opens one that was just made, goes through here: it is tried again
 * for about a second. Elsewhere such a refusal is meant to last.
 */
export async function patiently<Result>(work: () => Promise<Result> | Result): Promise<Result> {
  for (const ms of pausesMs) {
    try {
      return await work();
    } catch (error) {
      if (!mayBeHeld(error)) throw error;
    }
    await pause(ms);
  }
  return work();
}

/** For threads and processes of their own, which may stand still. */
export function patientlySync<Result>(work: () => Result): Result {
  for (const ms of pausesMs) {
    try {
      return work();
    } catch (error) {
      if (!mayBeHeld(error)) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  }
  return work();
}

const pausesMs = [1, 2, 5, 10, 20, 50, 100, 200, 300, 400];

/** Node has no name for what the system says of a file that a sync client works on. */
function mayBeHeld(error: unknown): boolean {
  return process.platform === 'win32' && hasCode(error, 'EBUSY', 'EPERM', 'EACCES', 'UNKNOWN');
}

import { randomUUID } from 'node:crypto';
import { open, rename, rm } from 'node:fs/promises';
import { syncDirectory } from './atomic-json.ts';

/**
 * Puts a new file into the place of `target`, which keeps its old contents until the new ones are complete and flushed:
 * a full disk or a crash destroys nothing. `write` makes the file under the name that it is given.
 */
export async function replaceFile(target: string, write: (path: string) => Promise<unknown>): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    await write(temporary);
    const file = await open(temporary, process.platform === 'win32' ? 'r+' : 'r');
    await file.sync().finally(() => file.close());
    await rename(temporary, target);
  } finally {
    // Some systems need a moment until a file that was being written can go.
    await rm(temporary, { force: true, maxRetries: 5 });
  }
  await syncDirectory(target);
}

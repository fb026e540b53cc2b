import { randomUUID } from 'node:crypto';
import { open, rename, rm } from 'node:fs/promises';
import { syncDirectory } from './atomic-json.ts';
import { patiently } from './patiently.ts';

/**
 * Puts a new file into the place of `target`, which keeps its old contents until the new ones are complete and flushed:
 * a full disk or a crash destroys nothing. `write` makes the file under the name that it is given.
 */
export async function replaceFile(target: string, write: (path: string) => Promise<unknown>): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    await write(temporary);
    await flushFile(temporary);
    await patiently(() => rename(temporary, target));
  } finally {
    await patiently(() => rm(temporary, { force: true }));
  }
  await syncDirectory(target);
}

/** Makes a file's contents survive a power cut. */
export async function flushFile(path: string): Promise<void> {
  const file = await patiently(() => open(path, process.platform === 'win32' ? 'r+' : 'r'));
  await file.sync().finally(() => file.close());
}

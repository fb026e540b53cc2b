import { copyFileSync, existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { backup, DatabaseSync, type DatabaseSyncInstance as Database } from '@photostructure/sqlite';
import { syncDirectory } from '../base/atomic-json.ts';
import { patientlySync } from '../base/patiently.ts';
import { flushFile } from '../base/replace-file.ts';
import { copyOf } from './copy-path.ts';

/** All cases of an owner lie in one file, so a sound copy of it lies beside it, a few minutes old at most. */

const pagesAtOnce = 512;
const nextTurn = () => new Promise((resolve) => setImmediate(resolve));

/** When the copy was made, in milliseconds; 0 when there is none. */
export const copiedAt = (path: string): number => statSync(copyOf(path), { throwIfNoEntry: false })?.mtimeMs ?? 0;

/** Copies the database while it is in use. A copy with a fault in it doesn't take the place of the last sound one. */
export async function copyDatabase(database: Database, path: string): Promise<void> {
  const unfinished = `${copyOf(path)}.new`;
  try {
    rmSync(unfinished, { force: true });
    await backup(database, unfinished, { rate: pagesAtOnce });
    await requireSound(unfinished);
    patientlySync(() => renameSync(unfinished, copyOf(path)));
    await syncDirectory(path);
  } finally {
    for (const end of ['', '-wal', '-shm', '-journal']) rmSync(unfinished + end, { force: true });
  }
}

/** Puts the copy into the place of a database that is damaged or gone, which is kept. Answers from when the copy is. */
export async function comeBackFromCopy(path: string): Promise<Date | undefined> {
  const at = copiedAt(path);
  if (at === 0) return undefined;
  const unfinished = `${path}.new`;
  copyFileSync(copyOf(path), unfinished);
  await flushFile(unfinished);
  // Otherwise a crash came when the damaged one had been set aside just now.
  const isThere = existsSync(path);
  for (const end of ['', '-wal']) {
    if (isThere) rmSync(`${path}.damaged${end}`, { force: true });
    if (existsSync(path + end)) patientlySync(() => renameSync(path + end, `${path}.damaged${end}`));
  }
  rmSync(`${path}-shm`, { force: true });
  patientlySync(() => renameSync(unfinished, path));
  await syncDirectory(path);
  return new Date(at);
}

/** Table by table: whoever asks for something meanwhile needn't wait for all of them. */
async function requireSound(path: string): Promise<void> {
  const copy = new DatabaseSync(path);
  try {
    // Without this the copy would bring files of its own, and come back without them.
    copy.exec('PRAGMA journal_mode = DELETE');
    const tables = copy.prepare(`SELECT name FROM sqlite_schema WHERE type = 'table'`).all() as { name: string }[];
    for (const { name } of tables) {
      await nextTurn();
      const found = copy.prepare(`PRAGMA quick_check("${name}")`).get() as { quick_check: string };
      if (found.quick_check !== 'ok') throw new Error(found.quick_check);
    }
  } finally {
    copy.close();
  }
}

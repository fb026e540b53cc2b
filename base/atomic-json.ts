import { randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, readFile, rename, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasCode } from './has-code.ts';
import { patiently } from './patiently.ts';
import { SerialQueues } from './serial-queues.ts';

const writesByPath = new SerialQueues();

/**
 * Replaces a file by complete, flushed contents, after every earlier write to the same path. The previous contents
 * stay beside it as `.bak`, and `readJsonWithBackup` finds them whenever this is interrupted.
 */
export function writeFileAtomicQueued(path: string, contents: string | readonly Uint8Array[]): Promise<void> {
  return writesByPath.run(path, () => writeFileAtomic(path, contents));
}

/** Removes a file for good, after every earlier write to it. Its backup goes first, or a kill in between would bring that back. */
export function removeFileQueued(path: string): Promise<void> {
  return writesByPath.run(path, async () => {
    await remove(`${path}.bak`);
    await remove(path);
    await syncDirectory(path);
  });
}

/** What can't be read may still be of use to somebody; the next write would take its place. */
export async function setDamagedFileAside(path: string): Promise<void> {
  await replace(path, `${path}.damaged`).catch((error: unknown) => {
    console.error(`A damaged file could not be set aside: ${path}`, error);
  });
}

async function writeFileAtomic(path: string, contents: string | readonly Uint8Array[]): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const temporaryPath = `${path}.${process.pid}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporaryPath, 'w');
    try {
      if (typeof contents === 'string') await file.writeFile(contents, 'utf8');
      else await writePieces(file, contents);
      await file.sync();
    } finally {
      await file.close();
    }
    await replace(path, `${path}.bak`).catch(ignoreMissing);
    try {
      await replace(temporaryPath, path);
    } catch (error) {
      // Nobody should find the file missing.
      await replace(`${path}.bak`, path).catch(() => undefined);
      throw error;
    }
  } catch (error) {
    await remove(temporaryPath).catch(() => undefined);
    throw error;
  }
  await syncDirectory(path);
}

async function writePieces(file: FileHandle, pieces: readonly Uint8Array[]): Promise<void> {
  const { bytesWritten } = await file.writev(pieces);
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  // A full disk takes a part of them without complaint. Writing the rest fails as it should.
  if (bytesWritten < length) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
}

const replace = (from: string, to: string) => patiently(() => rename(from, to));
const remove = (path: string) => patiently(() => unlink(path)).catch(ignoreMissing);

/** Makes a new name in the folder of `filePath` survive a power cut, where the system can do that. */
export async function syncDirectory(filePath: string): Promise<void> {
  try {
    const directory = await open(dirname(filePath), 'r');
    await directory.sync().finally(() => directory.close());
  } catch {
    // Not every system opens directories; the file's own contents are flushed already.
  }
}

interface JsonReading {
  /** Absent when neither the file nor its backup could be used. */
  value?: unknown;
  /** The file itself exists but can't be used, whatever the backup gave. */
  corrupted: boolean;
  /** The value is the previous one, from the backup. */
  recovered: boolean;
  /** Why the file can't even be opened now. It may be sound, and newer than the value. */
  locked?: unknown;
}

type ParseJson = (bytes: Buffer) => unknown;

const parseWhole: ParseJson = (bytes) => JSON.parse(bytes.toString('utf8'));

/** Never fails: the caller decides what corruption means. Large files may bring a `parse` of their own, which may wait. */
export async function readJsonWithBackup(path: string, parse: ParseJson = parseWhole): Promise<JsonReading> {
  const file = await readJson(path, parse);
  if (file.kind === 'ok') return { value: file.value, corrupted: false, recovered: false };
  const corrupted = file.kind === 'corrupt';
  const locked = corrupted && hasCode(file.error, 'EBUSY', 'EPERM', 'EACCES', 'EMFILE', 'ENFILE', 'UNKNOWN');
  const state = { corrupted, ...(locked && { locked: file.error }) };
  const backup = await readJson(`${path}.bak`, parse);
  if (backup.kind === 'ok') return { ...state, value: backup.value, recovered: true };
  return { ...state, recovered: false };
}

type JsonFile = { kind: 'ok'; value: unknown } | { kind: 'missing' } | { kind: 'corrupt'; error: unknown };

async function readJson(path: string, parse: ParseJson): Promise<JsonFile> {
  try {
    return { kind: 'ok', value: await parse(await patiently(() => readFile(path))) };
  } catch (error) {
    return hasCode(error, 'ENOENT') ? { kind: 'missing' } : { kind: 'corrupt', error };
  }
}

function ignoreMissing(error: unknown): void {
  if (!hasCode(error, 'ENOENT')) throw error;
}

import { createHash, randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, readdir, readFile, rename, rm, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hasCode } from './has-code.ts';
import { SerialQueues } from './serial-queues.ts';

const writesByPath = new SerialQueues();

/**
 * Replaces a file by complete, flushed contents, after every earlier write to the same path. The previous contents
 * stay beside it as `.bak`, and `readJsonWithBackup` finds them whenever this is interrupted.
 */
export function writeFileAtomicQueued(path: string, contents: string | readonly Uint8Array[]): Promise<void> {
  return writesByPath.run(path, () => writeFileAtomic(path, contents));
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
    await renameReplace(path, `${path}.bak`).catch(ignoreMissing);
    await renameReplace(temporaryPath, path);
  } catch (error) {
    await unlink(temporaryPath).catch(ignoreMissing);
    throw error;
  }
  await flushDirectory(dirname(path));
}

async function writePieces(file: FileHandle, pieces: readonly Uint8Array[]): Promise<void> {
  const { bytesWritten } = await file.writev(pieces);
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  // A full disk takes a part of them without complaint. Writing the rest fails as it should.
  if (bytesWritten < length) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
}

/** Some systems refuse to rename onto an existing file. */
async function renameReplace(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if (!hasCode(error, 'EEXIST') && !hasCode(error, 'EPERM')) throw error;
    await unlink(to).catch(ignoreMissing);
    await rename(from, to);
  }
}

/** Makes the rename itself survive a power cut, where the system can do that. */
async function flushDirectory(path: string): Promise<void> {
  try {
    const directory = await open(path, 'r');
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
  const locked = corrupted && hasCode(file.error, 'EBUSY', 'EPERM', 'EACCES', 'EMFILE', 'ENFILE');
  const state = { corrupted, ...(locked && { locked: file.error }) };
  const backup = await readJson(`${path}.bak`, parse);
  if (backup.kind === 'ok') return { ...state, value: backup.value, recovered: true };
  return { ...state, recovered: false };
}

type JsonFile = { kind: 'ok'; value: unknown } | { kind: 'missing' } | { kind: 'corrupt'; error: unknown };

async function readJson(path: string, parse: ParseJson): Promise<JsonFile> {
  try {
    return { kind: 'ok', value: await parse(await readFile(path)) };
  } catch (error) {
    return hasCode(error, 'ENOENT') ? { kind: 'missing' } : { kind: 'corrupt', error };
  }
}

interface StoredEntry {
  version: 1;
  key: string;
  data: unknown;
}

/** One JSON file for each key, in a folder of the user-data directory. */
export class JsonFileStore {
  private readonly directory: string;
  private readonly fileNames = new Map<string, string>();

  constructor(userDataDir: string, subdirectory: string) {
    this.directory = join(userDataDir, subdirectory);
  }

  async read(key: string): Promise<unknown> {
    const entry = await readJsonWithBackup(this.entryPath(key));
    if (entry.corrupted) this.reportCorruption('corrupt entry', key, entry.recovered);
    if (entry.value !== undefined) return validateEntry(entry.value, key).data;
    const legacyName = legacyFileName(key);
    if (entry.corrupted || !legacyName) return undefined;
    const legacy = await readJsonWithBackup(join(this.directory, legacyName));
    if (legacy.corrupted) this.reportCorruption('corrupt legacy entry', key, legacy.recovered);
    return legacy.value;
  }

  async write(key: string, data: unknown): Promise<void> {
    const entry: StoredEntry = { version: 1, key, data };
    await writeFileAtomicQueued(this.entryPath(key), `${JSON.stringify(entry, undefined, 2)}\n`);
  }

  /** The keys of all entries but the known ones, whose files then needn't be read. */
  async listKeys(known: Iterable<string> = []): Promise<string[]> {
    const names = await readdir(this.directory).catch(() => []);
    const knownNames = new Set<string>();
    if (names.length > 0) for (const key of known) knownNames.add(this.entryFileName(key));
    const others = names.filter((name) => name.endsWith('.json') && !knownNames.has(name));
    const keys = await Promise.all(others.map((name) => this.keyOfFile(name)));
    return [...new Set(keys.filter((key) => key !== undefined))];
  }

  /** Removing an unknown key succeeds. */
  async remove(key: string): Promise<void> {
    const legacyName = legacyFileName(key);
    const paths = [this.entryPath(key), ...(legacyName ? [join(this.directory, legacyName)] : [])];
    for (const path of paths.flatMap((path) => [path, `${path}.bak`])) {
      await rm(path, { force: true }).catch(() => undefined);
    }
  }

  private async keyOfFile(name: string): Promise<string | undefined> {
    try {
      if (!/^sha256-[0-9a-f]{64}\.json$/.test(name)) return decodeURIComponent(name.slice(0, -'.json'.length));
      const { value } = await readJsonWithBackup(join(this.directory, name));
      if (value === undefined) return undefined;
      const { key } = validateEntry(value);
      if (this.entryFileName(key) !== name) throw new Error('Entry key does not match its filename.');
      return key;
    } catch (error) {
      console.error(`[json-file-store] skipping invalid entry "${name}" in ${this.directory}`, error);
      return undefined;
    }
  }

  private entryPath(key: string): string {
    return join(this.directory, this.entryFileName(key));
  }

  private entryFileName(key: string): string {
    let name = this.fileNames.get(key);
    if (!name) {
      name = `sha256-${createHash('sha256').update(key, 'utf8').digest('hex')}.json`;
      this.fileNames.set(key, name);
    }
    return name;
  }

  private reportCorruption(what: string, key: string, recovered: boolean): void {
    const outcome = recovered ? 'recovered from backup' : 'no usable backup, treating as empty';
    console.error(`[json-file-store] ${what} for "${key}" in ${this.directory} — ${outcome}`);
  }
}

/** Early versions named the file after the key itself, which fails for long keys. */
function legacyFileName(key: string): string | undefined {
  const name = `${encodeURIComponent(key)}.json`;
  return name.length <= 255 ? name : undefined;
}

function validateEntry(value: unknown, expectedKey?: string): StoredEntry {
  const entry = value as Partial<StoredEntry> | null;
  const isValid =
    typeof entry === 'object' &&
    entry !== null &&
    entry.version === 1 &&
    typeof entry.key === 'string' &&
    Object.hasOwn(entry, 'data') &&
    (expectedKey === undefined || entry.key === expectedKey);
  if (!isValid) throw new Error('Invalid stored attachment entry.');
  return entry as StoredEntry;
}

function ignoreMissing(error: unknown): void {
  if (!hasCode(error, 'ENOENT')) throw error;
}

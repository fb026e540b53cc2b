/*
 * Keeps one JSON value for each key in a file named by the key's SHA-256, wrapped with a version
 * and the key itself. Reading turns to the older file, named after the key, only when the hashed
 * one is missing; writing uses the hashed name alone. The key inside lets listing get back from a
 * hash to a key. Entries that are damaged or of a newer version go to the report callback and read
 * as undefined.
 */
import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readJsonWithBackup, removeFileQueued, writeFileAtomicQueued } from '../../base/atomic-json.ts';
import { readStoredFile } from '../../base/stored-file.ts';
import { isRecord } from '../../common/read-json.ts';

const VERSION = 1;

/** One JSON file for each key, in a folder of the user-data directory. */
export class JsonFileStore {
  private readonly directory: string;
  private readonly fileNames = new Map<string, string>();

  private readonly report: (problem: string) => void;

  /** `report` tells the user what can't be read. */
  constructor(userDataDir: string, subdirectory: string, report: (problem: string) => void = () => undefined) {
    this.directory = join(userDataDir, subdirectory);
    this.report = report;
  }

  async read(key: string): Promise<unknown> {
    const entry = await this.readEntry(key);
    if (entry.state === 'sound') {
      // The data is still returned, with a warning that some may be missing.
      if (entry.isEarlier) this.report(PARTLY_DAMAGED);
      return entry.value.data;
    }
    if (entry.state === 'newer') this.report(NEWER);
    if (entry.state === 'damaged') this.report(DAMAGED);
    const legacyName = legacyFileName(key);
    // After a newer or damaged entry the older file is not tried: its list would pass for the
    // current one.
    if (entry.state !== 'missing' || !legacyName) return undefined;
    const legacy = await readJsonWithBackup(join(this.directory, legacyName));
    if (legacy.corrupted && !legacy.recovered) this.report(DAMAGED);
    return legacy.value;
  }

  /** What a newer version has written stays as it is. */
  async write(key: string, data: unknown): Promise<void> {
    // The caller gets no error here; the next read() reports it.
    if ((await this.readEntry(key)).state === 'newer') return;
    const entry: StoredEntry = { version: VERSION, key, data };
    await writeFileAtomicQueued(this.entryPath(key), `${JSON.stringify(entry, undefined, 2)}\n`);
  }

  /** The keys of all entries but the known ones, whose files then needn't be read. */
  async listKeys(known: Iterable<string> = []): Promise<string[]> {
    const names = await readdir(this.directory).catch(() => []);
    const knownNames = new Set<string>();
    if (names.length > 0) for (const key of known) knownNames.add(this.entryFileName(key));
    // Older names are never among the known ones, so a known key can still come back through such
    // a file.
    const others = names.filter((name) => name.endsWith('.json') && !knownNames.has(name));
    const keys = await Promise.all(others.map((name) => this.keyOfFile(name)));
    // A key with files of both forms is found twice.
    return [...new Set(keys.filter((key) => key !== undefined))];
  }

  /** Removing an unknown key succeeds. */
  async remove(key: string): Promise<void> {
    const legacyName = legacyFileName(key);
    // Both forms must go, or read() would fall back to the older file and bring the entry back.
    const paths = [this.entryPath(key), ...(legacyName ? [join(this.directory, legacyName)] : [])];
    for (const path of paths) await removeFileQueued(path).catch(() => undefined);
  }

  private async keyOfFile(name: string): Promise<string | undefined> {
    try {
      // The older form holds the key in its name: w%3A1.json gives w:1. A malformed escape throws,
      // and the file is skipped.
      if (!/^sha256-[0-9a-f]{64}\.json$/.test(name)) return decodeURIComponent(name.slice(0, -'.json'.length));
      const { value } = await readJsonWithBackup(join(this.directory, name));
      if (value === undefined) return undefined;
      const { key } = Object(value) as StoredEntry;
      // A copied file still holds the key of its original, which read() would look for under
      // another name.
      if (this.entryFileName(key) !== name) throw new Error('Entry key does not match its filename.');
      return key;
    } catch (error) {
      console.error(`[json-file-store] skipping invalid entry "${name}" in ${this.directory}`, error);
      return undefined;
    }
  }

  private readEntry(key: string) {
    // A sound entry must also hold the key asked for, not just the right shape.
    const isSound = (value: unknown): value is StoredEntry => isStoredEntry(value) && value.key === key;
    return readStoredFile(this.entryPath(key), { version: VERSION, isSound });
  }

  private entryPath(key: string): string {
    return join(this.directory, this.entryFileName(key));
  }

  /**
   * The name has 76 characters however long the key is, and each key is hashed once.
   */
  private entryFileName(key: string): string {
    let name = this.fileNames.get(key);
    if (!name) {
      name = `sha256-${createHash('sha256').update(key, 'utf8').digest('hex')}.json`;
      this.fileNames.set(key, name);
    }
    return name;
  }
}

const NEWER =
  'Files attached to a draft were saved by a newer version of Corvelane. They are not shown, and stay as they are until it runs again.';
const DAMAGED =
  'The list of files attached to a draft could not be read. Attach them again; the damaged list was kept in the folder "attachments".';

/** Also where single files of such a list say nothing. */
export const PARTLY_DAMAGED =
  'The list of files attached to a draft was damaged, and some of them may be missing. Check what is attached there.';

interface StoredEntry {
  version: typeof VERSION;
  key: string;
  data: unknown;
}

/** Early versions named the file after the key itself, which fails for long keys. */
function legacyFileName(key: string): string | undefined {
  // Encoding lengthens the key: w:1 becomes w%3A1.json. The limit applies to the encoded name with
  // its ending.
  const name = `${encodeURIComponent(key)}.json`;
  return name.length <= 255 ? name : undefined;
}

function isStoredEntry(value: unknown): value is StoredEntry {
  // It is enough that data is there, even as null; its content is left to the caller.
  return isRecord(value) && value['version'] === VERSION && typeof value['key'] === 'string' && 'data' in value;
}

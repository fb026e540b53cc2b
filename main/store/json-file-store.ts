import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  readJsonWithBackup,
  removeFileQueued,
  setDamagedFileAside,
  writeFileAtomicQueued,
} from '../../base/atomic-json.ts';
import { isRecord } from '../../common/read-json.ts';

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
    const entry = await readJsonWithBackup(this.entryPath(key));
    if (entry.corrupted) this.reportCorruption('corrupt entry', key, entry.recovered);
    if (isFromNewerVersion(entry.value)) {
      this.report(NEWER);
      return undefined;
    }
    if (entry.corrupted && !entry.recovered && !entry.locked) {
      this.report(DAMAGED);
      await setDamagedFileAside(this.entryPath(key));
    }
    if (entry.value !== undefined) return validateEntry(entry.value, key).data;
    const legacyName = legacyFileName(key);
    if (entry.corrupted || !legacyName) return undefined;
    const legacy = await readJsonWithBackup(join(this.directory, legacyName));
    if (legacy.corrupted) this.reportCorruption('corrupt legacy entry', key, legacy.recovered);
    return legacy.value;
  }

  /** What a newer version has written stays as it is. */
  async write(key: string, data: unknown): Promise<void> {
    if (isFromNewerVersion((await readJsonWithBackup(this.entryPath(key))).value)) return;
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
    for (const path of paths) await removeFileQueued(path).catch(() => undefined);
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

const NEWER =
  'Files attached to a draft were saved by a newer version of Corvelane. They are not shown, and stay as they are until it runs again.';
const DAMAGED =
  'The list of files attached to a draft could not be read. Attach them again; the damaged list was kept in the folder "attachments".';

function isFromNewerVersion(value: unknown): boolean {
  return isRecord(value) && typeof value['version'] === 'number' && value['version'] > 1;
}

interface StoredEntry {
  version: 1;
  key: string;
  data: unknown;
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

import { mkdir, readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomicQueued } from '../../../base/atomic-json.ts';
import { compareTexts } from '../../../base/compare-texts.ts';
import { readStoredFile } from '../../../base/stored-file.ts';
import { patiently } from '../../../base/patiently.ts';
import { isRecord } from '../../../common/read-json.ts';
import { caseEntry, type CaseEntry, entryOfUnknownForm } from './case-entry.ts';
import { fileStamp, readLatestJson } from './json-file-cache.ts';
import type { CaseRecords } from './case-records.ts';

/** With the state of the case's file that it was made from; a case in the graph has none. */
type KnownCase = CaseEntry & { stamp?: string };

interface StoredList {
  version: typeof VERSION;
  cases: readonly unknown[];
}

const VERSION = 1;

const caseFolder = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/**
 * What a list shows of each case, remembered for as long as the case's file stays the same, also from one run to the
 * next: records grow for years, and reading them all would hold up the first request by seconds.
 *
 * A case whose record can't be read stands here as it was last known, and one of a later version with what can be told of
 * any record. So it keeps its folder, where otherwise a new and empty case would take its place, and whoever opens it
 * learns what is the matter; the other cases aren't touched by it.
 */
export class CaseList {
  private readonly store: CaseRecords;
  private loading: Promise<Map<string, KnownCase>> | undefined;
  private hasNews = false;
  /** A later version of the program has written the list, and finds it again as it was. */
  private isKept = false;
  private readonly caseByFolder = new Map<string, string>();
  /** The cases that somebody was told of. */
  private readonly unreadable = new Set<string>();

  constructor(store: CaseRecords) {
    this.store = store;
  }

  /** All cases, the last changed first. */
  async read(): Promise<CaseEntry[]> {
    const known = await this.known();
    const stored = (await this.store.graph?.listMatters()) ?? [];
    const entries: CaseEntry[] = stored.map((entry) => this.remember(known, entry));
    const listed = new Set(entries.map(({ id }) => id));
    for (const id of await this.folders()) {
      const entry = listed.has(id) ? undefined : await this.readEntry(known, id);
      if (entry) entries.push(entry);
    }
    return entries.sort((one, other) => compareTexts(other.summary.updatedAt, one.summary.updatedAt));
  }

  async findByFolder(folder: string): Promise<string | undefined> {
    const remembered = this.caseByFolder.get(folder);
    if (remembered) {
      const matter = await this.store.get(remembered).catch(() => undefined);
      if (matter?.projectPath === folder) return remembered;
    }
    const id = (await this.read()).find(({ projectPath }) => projectPath === folder)?.id;
    if (id) this.caseByFolder.set(folder, id);
    else this.caseByFolder.delete(folder);
    return id;
  }

  /**
   * Removes what a crash left half written. A case that was being created then has no record yet, and nobody was told of
   * it: its folder goes too.
   */
  async removeUnfinished(): Promise<void> {
    for (const id of await this.folders()) {
      const directory = this.store.directory(id);
      try {
        const names = await readdir(directory);
        const unfinished = names.filter((name) => /\.json\..+\.tmp$/.test(name));
        for (const name of unfinished) await patiently(() => rm(join(directory, name), { force: true }));
        if (unfinished.length === names.length) await rmdir(directory);
      } catch (error) {
        console.error(`[case-list] what a crash left in ${directory} could not be removed`, error);
      }
    }
  }

  /**
   * A case learns when it is opened which folder is its own, under whatever name. For those that nobody has opened since an
   * earlier version of the program had them, the list knows it: a folder that is renamed before that takes its case along.
   */
  async identifyFolders(identify: (folders: readonly string[]) => Promise<ReadonlyMap<string, string>>): Promise<void> {
    const unknown = (await this.read()).filter(({ folderId }) => folderId === undefined);
    const found = await identify(unknown.flatMap(({ projectPath }) => projectPath ?? []));
    if (found.size === 0) return;
    const known = await this.known();
    for (const { id, projectPath = '' } of unknown) {
      const entry = known.get(id);
      const folderId = found.get(projectPath);
      if (folderId === undefined || entry?.projectPath !== projectPath || entry.folderId !== undefined) continue;
      known.set(id, { ...entry, folderId });
      this.hasNews = true;
    }
    await this.save();
  }

  /** Keeps the list for the next start. */
  async save(): Promise<void> {
    try {
      await this.read();
      if (!this.hasNews || this.isKept) return;
      this.hasNews = false;
      const list: StoredList = { version: VERSION, cases: [...(await this.known()).values()] };
      await writeFileAtomicQueued(this.path, JSON.stringify(list));
    } catch (error) {
      this.hasNews = true;
      console.error('[case-list] the list could not be kept; the next start reads all cases instead', error);
    }
  }

  private get path(): string {
    return join(this.store.root, 'case-list.json');
  }

  private known(): Promise<Map<string, KnownCase>> {
    return (this.loading ??= this.load());
  }

  /** The list only saves time: what it lacks is read from the cases themselves. */
  private async load(): Promise<Map<string, KnownCase>> {
    const reading = await readStoredFile(this.path, { version: VERSION, isSound: isStoredList }).catch(() => undefined);
    this.isKept = reading?.state === 'newer';
    const cases = reading?.state === 'sound' ? reading.value.cases.filter(isKnownCase) : [];
    return new Map(cases.map((entry) => [entry.id, entry]));
  }

  private async folders(): Promise<string[]> {
    await mkdir(this.store.root, { recursive: true });
    const entries = await readdir(this.store.root, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() && caseFolder.test(entry.name)).map(({ name }) => name);
  }

  private async readEntry(known: Map<string, KnownCase>, id: string): Promise<CaseEntry | undefined> {
    const stamp = await fileStamp(this.store.recordPath(id));
    const last = known.get(id);
    if (last && stamp !== undefined && last.stamp === stamp) return last;
    try {
      const entry = this.remember(known, caseEntry(await this.store.get(id)), stamp);
      this.unreadable.delete(id);
      return entry;
    } catch (error) {
      if (!this.unreadable.has(id)) console.error(`[case-list] the case ${id} can't be read`, error);
      this.unreadable.add(id);
      return last ?? (await this.readUnknownForm(id));
    }
  }

  private async readUnknownForm(id: string): Promise<CaseEntry | undefined> {
    const reading = await readLatestJson(this.store.recordPath(id)).catch(() => undefined);
    return entryOfUnknownForm(id, reading?.value);
  }

  private remember(known: Map<string, KnownCase>, given: CaseEntry, stamp?: string): KnownCase {
    const last = known.get(given.id);
    const isSameFolder = last?.projectPath === given.projectPath;
    const folderId = given.folderId ?? (isSameFolder ? last?.folderId : undefined);
    const entry = { ...given, ...(folderId !== undefined && { folderId }), ...(stamp !== undefined && { stamp }) };
    known.set(entry.id, entry);
    if (!last || last.stamp !== stamp || !isSameFolder) this.hasNews = true;
    return entry;
  }
}

function isStoredList(value: unknown): value is StoredList {
  return isRecord(value) && value['version'] === VERSION && Array.isArray(value['cases']);
}

function isKnownCase(value: unknown): value is KnownCase {
  if (!isRecord(value) || !isRecord(value['summary'])) return false;
  return typeof value['id'] === 'string' && typeof value['summary']['updatedAt'] === 'string';
}

import { mkdir, readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Matter, MatterSummary } from '../../../common/case.ts';
import { readJsonWithBackup, writeFileAtomicQueued } from '../../../base/atomic-json.ts';
import { compareTexts } from '../../../base/compare-texts.ts';
import { fileStamp } from './json-file-cache.ts';
import type { MatterStore } from './matter-store.ts';

interface CaseEntry {
  id: string;
  summary: MatterSummary;
  projectPath?: string;
  /** Something was being read or run when the record was saved. */
  isBusy: boolean;
}

interface StoredList {
  version: 1;
  cases: (CaseEntry & { stamp: string })[];
}

const caseFolder = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/**
 * What a list shows of each case, remembered for as long as the case's file stays the same, also from one run to the
 * next: records grow for years, and reading them all would hold up the first request by seconds.
 */
export class CaseList {
  private readonly store: MatterStore;
  private known: Map<string, StoredList['cases'][number]> | undefined;
  private hasNews = false;
  private readonly caseByFolder = new Map<string, string>();

  constructor(store: MatterStore) {
    this.store = store;
  }

  /** All cases, the last changed first. */
  async read(): Promise<CaseEntry[]> {
    const entries = ((await this.store.graph?.listMatters()) ?? []).map(entryOf);
    const listed = new Set(entries.map(({ id }) => id));
    for (const id of await this.folders()) if (!listed.has(id)) entries.push(await this.readEntry(id));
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
      const names = await readdir(directory);
      const unfinished = names.filter((name) => /\.json\..+\.tmp$/.test(name));
      for (const name of unfinished) await rm(join(directory, name), { force: true });
      if (unfinished.length === names.length) await rmdir(directory);
    }
  }

  /** Keeps the list for the next start. */
  async save(): Promise<void> {
    if (this.store.graph) return;
    try {
      await this.read();
      if (!this.hasNews || !this.known) return;
      this.hasNews = false;
      const list: StoredList = { version: 1, cases: [...this.known.values()] };
      await writeFileAtomicQueued(this.path, JSON.stringify(list));
    } catch (error) {
      console.error('[case-list] the list could not be kept; the next start reads all cases instead', error);
    }
  }

  private get path(): string {
    return join(this.store.root, 'case-list.json');
  }

  private async folders(): Promise<string[]> {
    await mkdir(this.store.root, { recursive: true });
    const entries = await readdir(this.store.root, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() && caseFolder.test(entry.name)).map(({ name }) => name);
  }

  private async readEntry(id: string): Promise<CaseEntry> {
    this.known ??= await readStoredList(this.path);
    const stamp = await fileStamp(this.store.recordPath(id));
    const known = this.known.get(id);
    if (known && known.stamp === stamp) return known;
    const entry = entryOf(await this.store.get(id));
    if (stamp) {
      this.known.set(id, { ...entry, stamp });
      this.hasNews = true;
    }
    return entry;
  }
}

async function readStoredList(path: string): Promise<Map<string, StoredList['cases'][number]>> {
  const list = (await readJsonWithBackup(path)).value as StoredList | undefined;
  return new Map(list?.version === 1 ? list.cases.map((entry) => [entry.id, entry]) : []);
}

function entryOf(matter: Matter): CaseEntry {
  const { id, name, position, updatedAt, synthetic, projectPath } = matter;
  const counts = { documents: matter.documents.length, artifacts: matter.artifacts.length };
  return {
    id,
    summary: { id, name, position, updatedAt, ...counts, synthetic },
    ...(projectPath !== undefined && { projectPath }),
    isBusy: isBusy(matter),
  };
}

function isBusy(matter: Matter): boolean {
  return (
    matter.runs.some((run) => run.status === 'running') ||
    matter.documents.some((document) => document.status === 'processing')
  );
}

import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  currentVersion,
  type CaseFile,
  type FileHistory,
  type Matter,
  type OrganizationTask,
} from '../../../../common/case.ts';
import { setDamagedFileAside } from '../../../../base/atomic-json.ts';
import { compareTexts } from '../../../../base/compare-texts.ts';
import { now } from '../../../../base/now.ts';
import { exists } from '../../record/file-identity.ts';
import { JsonFileCache, readLatestJson } from '../../record/json-file-cache.ts';
import type { MatterStore, ReportMatter } from '../../record/matter-store.ts';
import { filesByPath } from '../registered-files.ts';
import { encodeRecord, parseRecord } from '../../record/record-encoding.ts';
import type { FileManifestEntry, GitCheckpointInput } from './checkpoints.ts';
import { branch, isCommit, objectName } from './git-objects.ts';
import {
  findLaterGitHead,
  publishPrivateGitHead,
  storePrivateGitVersions,
  writePrivateGitCheckpoint,
} from './git-worker.ts';
import { eventsOf, type RecordContext } from './history-events.ts';
import { emptyState, type FileHistoryState } from './history-state.ts';
import { RestorePlans } from './restore-plan-list.ts';

/**
 * What happened to the files of each case: which version lay where, since when and by whose hand. The files' states are
 * commits of a repository beside the case; `file-history.json` tells the events and names the last commit.
 *
 * The order of every step matters. The commit is on disk before the state names it, and the branch moves only after
 * that, so a crash leaves at worst a branch that is one step behind. All calls for a case come from its queue in
 * `CaseFiles`.
 */
export class FileTrail {
  readonly store: MatterStore;
  readonly publish: ReportMatter;
  readonly plans = new RestorePlans();
  /** The cases whose tasks from an earlier run of the program were ended. */
  readonly recovered = new Set<string>();

  private readonly states = new JsonFileCache<FileHistoryState>(20);
  private readonly publishedHeads = new Map<string, string>();
  /** The files that were found to be as a checkpoint has them: at most calls nothing has happened since the last one. */
  private readonly recorded = new WeakMap<readonly FileManifestEntry[], Matter['files']>();
  /** For each case the objects that were written before their checkpoint, by the hash of their bytes. */
  private readonly storedAhead = new Map<string, Map<string, Promise<string | undefined>>>();

  constructor(store: MatterStore, publish: ReportMatter = () => undefined) {
    this.store = store;
    this.publish = publish;
  }

  path(id: string): string {
    return join(this.store.directory(id), 'file-history.json');
  }

  gitdir(id: string): string {
    return join(this.store.directory(id), 'versions.git');
  }

  async load(id: string): Promise<FileHistoryState> {
    return this.states.read(this.path(id), async () => {
      const { value, corrupted } = await readLatestJson(this.path(id), parseRecord);
      if (value !== undefined) return checkedState(value);
      if (corrupted) await setDamagedFileAside(this.path(id));
      // The commits are there still, and so are all versions. A new trail says since when it tells the story.
      const isLost = corrupted || (await exists(join(this.gitdir(id), branch))) !== undefined;
      return { ...emptyState(), ...(isLost && { breaks: [now()] }) };
    });
  }

  async save(id: string, state: FileHistoryState): Promise<void> {
    await this.states.write(this.path(id), state, [...(await encodeRecord(state)), Buffer.from('\n')]);
  }

  /** Saves what `change` makes of the state, and gives it back. */
  async update(id: string, change: (state: FileHistoryState) => FileHistoryState): Promise<FileHistoryState> {
    const state = change(await this.load(id));
    await this.save(id, state);
    return state;
  }

  /** Starts to write a new version to the repository, so that an import needn't wait for all of them in the end. */
  storeAhead(id: string, source: string, hash: string): void {
    const stored = this.storedAhead.get(id) ?? new Map<string, Promise<string | undefined>>();
    this.storedAhead.set(id, stored);
    const storing = storePrivateGitVersions({ gitdir: this.gitdir(id), versions: [{ source, hash }] });
    // The checkpoint tries again what fails here, and then it is told.
    stored.set(
      hash,
      storing.then(
        ([oid]) => oid,
        () => undefined,
      ),
    );
  }

  /** Makes a checkpoint when the case's files are not as they were at the last one. Gives back the current commit. */
  async record(id: string, context: RecordContext = {}): Promise<string> {
    const matter = await this.store.get(id);
    const state = await this.load(id);
    const lost = await this.lostHead(id, state);
    const later = lost === undefined ? await this.laterHead(id, state) : undefined;
    const isWhole = lost === undefined && later === undefined;
    const isKnown = isWhole && matter.files !== undefined && this.recorded.get(state.manifest) === matter.files;
    const entries = isKnown ? [] : await this.currentFiles(matter, state);
    if (state.head !== undefined && isWhole && (isKnown || isSameManifest(state.manifest, entries))) {
      this.recorded.set(state.manifest, matter.files);
      await this.publishHead(id, state.head);
      await this.linkGraph(id, state, state.head);
      return state.head;
    }

    const at = now();
    const parent = later ?? state.head;
    const { oid, files } = await writePrivateGitCheckpoint({
      gitdir: this.gitdir(id),
      ...(parent !== undefined && { parent }),
      entries,
      message: messageFor(state, context),
      at,
      ...(lost !== undefined && { lost }),
    });
    const events = eventsOf(matter, state, { ...context, at, oid, files });
    const next = {
      ...state,
      manifest: files,
      entries: [...state.entries, ...events],
      head: oid,
      ...(lost !== undefined && { breaks: [...(state.breaks ?? []), at] }),
    };
    await this.save(id, next);
    this.storedAhead.delete(id);
    await this.publishHead(id, oid);
    await this.linkGraph(id, next, oid);
    return oid;
  }

  /** The last commit, when the repository doesn't hold it any more: a new one on top would pass for the whole story. */
  private async lostHead(id: string, { head }: FileHistoryState): Promise<string | undefined> {
    if (head === undefined || this.publishedHeads.get(id) === head) return undefined;
    if (isCommit(join(this.gitdir(id), objectName(head)))) return undefined;
    // Somebody's own git program put the objects together, where they are safe.
    const packs = await readdir(join(this.gitdir(id), 'objects', 'pack')).catch(() => []);
    if (packs.length > 0) return undefined;
    console.error(`[file-history] commit ${head} of the case ${id} is missing or damaged; its history begins anew`);
    return head;
  }

  /** The trail was damaged, and its copy is always one step behind: the next commit comes after those that are there. */
  private async laterHead(id: string, { head }: FileHistoryState): Promise<string | undefined> {
    if (head !== undefined && this.publishedHeads.get(id) === head) return undefined;
    return findLaterGitHead(this.gitdir(id), head);
  }

  async publishHead(id: string, oid: string): Promise<void> {
    if (this.publishedHeads.get(id) === oid) return;
    await publishPrivateGitHead(this.gitdir(id), oid);
    this.publishedHeads.set(id, oid);
  }

  /** Names the commit in the case graph, and the graph's commit in the entries. A failed attempt is made up for later. */
  async linkGraph(id: string, state: FileHistoryState, oid: string): Promise<void> {
    if (!this.store.graph) return;
    const entries = state.entries.filter(({ gitCommit }) => gitCommit === oid);
    if (entries.every(({ graphCaseCommit }) => graphCaseCommit !== undefined)) return;
    const fileTaskId = entries.find(({ taskId }) => taskId !== undefined)?.taskId;
    const graphCaseCommit = await this.store.graph.recordFileHistory(id, {
      gitCommit: oid,
      ...(fileTaskId !== undefined && { fileTaskId }),
      fileIds: [...new Set(entries.map(({ fileId }) => fileId))],
      restored: entries.some(({ kind }) => kind === 'restored'),
    });
    await this.save(id, {
      ...state,
      entries: state.entries.map((entry) => (entry.gitCommit === oid ? { ...entry, graphCaseCommit } : entry)),
    });
  }

  /** The newest first; with a file, only what happened to it. */
  async history(id: string, filter: { fileId?: string } = {}): Promise<FileHistory> {
    const { entries, tasks, breaks } = await this.load(id);
    const concerns = ({ fileId }: { fileId: string }) => filter.fileId === undefined || fileId === filter.fileId;
    return {
      entries: entries.filter(concerns).sort((one, other) => compareTexts(other.at, one.at)),
      ...(breaks && { breaks: [...breaks] }),
      tasks: tasks
        .filter((task) => filter.fileId === undefined || task.changes.some(concerns))
        .map(shownTask)
        .reverse(),
    };
  }

  private async currentFiles(matter: Matter, state: FileHistoryState): Promise<GitCheckpointInput['entries']> {
    const earlier = new Map(state.manifest.map((entry) => [entry.fileId, entry]));
    const documents = new Map(matter.documents.map((document) => [document.id, document]));
    const places = filesByPath(matter.files);
    const entries: GitCheckpointInput['entries'] = [];
    for (const file of matter.files ?? []) {
      const isPlaced = file.relativePath === undefined || places.get(file.relativePath) === file;
      const entry = manifestEntry(file, Boolean(file.missing) || !isPlaced);
      const document = entry && documents.get(entry.versionId);
      if (!entry || !document) continue;
      const source = this.store.originalPath(matter.id, document);
      const known = earlier.get(file.id);
      const blobOid =
        known?.hash === entry.hash ? known.blobOid : await this.storedAhead.get(matter.id)?.get(entry.hash);
      if (blobOid !== undefined) entries.push({ ...entry, blobOid, source });
      // A lost copy can't be recorded; it must not keep all the other files from being recorded too.
      else if (await exists(source)) entries.push({ ...entry, source });
    }
    return entries.sort((one, other) => compareTexts(one.fileId, other.fileId));
  }
}

function manifestEntry(file: CaseFile, missing: boolean): FileManifestEntry | undefined {
  const version = currentVersion(file);
  if (!version) return undefined;
  return {
    fileId: file.id,
    versionId: version.id,
    hash: version.hash,
    ...(file.relativePath !== undefined && { path: file.relativePath }),
    ...(missing && { missing }),
  };
}

function isSameManifest(one: readonly FileManifestEntry[], other: readonly FileManifestEntry[]): boolean {
  const isSame = (entry: FileManifestEntry, index: number) => {
    const { fileId, versionId, hash, path, missing } = other[index]!;
    return (
      entry.fileId === fileId &&
      entry.versionId === versionId &&
      entry.hash === hash &&
      entry.path === path &&
      Boolean(entry.missing) === Boolean(missing)
    );
  };
  return one.length === other.length && one.every(isSame);
}

function messageFor(state: FileHistoryState, { taskId }: RecordContext): string {
  if (taskId !== undefined) return `File operation ${taskId}`;
  return state.head === undefined ? 'Existing file baseline' : 'Record file changes';
}

function checkedState(value: unknown): FileHistoryState {
  const state = value as Partial<FileHistoryState> | null;
  const lists = [state?.tasks, state?.entries, state?.manifest, state?.receipts];
  if (state?.schemaVersion !== 1 || !lists.every(Array.isArray)) throw new Error('不支持的文件历史格式');
  return state as FileHistoryState;
}

function shownTask(task: OrganizationTask): FileHistory['tasks'][number] {
  const { createdDirectories: _, runId: _run, origin: _origin, changes, ...shown } = task;
  return {
    ...shown,
    changes: changes.map(({ hash: _hash, versionId: _version, stagingPath: _path, published: _done, ...move }) => move),
  };
}

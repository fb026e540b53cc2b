import type {
  EditFileResult,
  FileDetails,
  FileHistory,
  FilePreview,
  FileRef,
  HistoricalReference,
  Matter,
  OpenFileRef,
  OrganizationTask,
  ProjectEntryMutation,
  RestorePreview,
  RestoreResult,
  WorkpaperInput,
} from '../../../common/case.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { requireId } from '../record/required.ts';
import { editFile, type FileChange } from './edit-file.ts';
import { AgentFiles } from './agent-files.ts';
import { applyWaiting } from './apply-waiting.ts';
import { reviewFile, updateFile } from './file-details.ts';
import * as references from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { type Handoff, prepareHandoff } from './handoff.ts';
import { FileVersionHistory } from './history/file-version-history.ts';
import type { OrganizeContext, OrganizeOperation } from './history/organize-files.ts';
import { type ImportFailure, type ImportSource, receiveFiles, referenceBatch } from './import-file.ts';
import type { MatterStore, ReportMatter } from '../record/matter-store.ts';
import { type EntryMoved, ProjectEntryOperations } from './project-entries.ts';
import { resolveFile } from './resolve-file.ts';
import { restoreVersion } from './restore-version.ts';
import { scan, scanAnyway, ScanNotice } from './scan-folder.ts';
import { finishReplacing } from './working-copies.ts';
import { workingPath } from './working-path.ts';
import { saveWorkpaper } from './workpapers.ts';

const filesByStore = new WeakMap<MatterStore, CaseFiles>();

/** The files of a store's cases. Whoever asks first says who is told of changes. */
export function caseFiles(store: MatterStore, publish?: ReportMatter): CaseFiles {
  let files = filesByStore.get(store);
  if (!files) {
    files = new CaseFiles(store, publish);
    filesByStore.set(store, files);
  }
  return files;
}

/**
 * The files of each case and their versions, kept in step with the case folder.
 *
 * What changes files runs on a queue for each case, and after whatever an earlier run left half done. An operation on
 * that queue must not call one that queues itself: `sync`, `history`, `receive`, `update`, `review`, `edit` and those of
 * organising, restoring and the project's tree.
 */
export class CaseFiles implements FilesContext {
  readonly store: MatterStore;
  readonly publish: ReportMatter;
  readonly versions: FileVersionHistory;
  readonly agentFiles = new AgentFiles();
  readonly leftOut = new Map<string, ReadonlySet<string>>();
  readonly projectEntries: ProjectEntryOperations;
  /** Told when an entry of the project's tree was moved. */
  projectEntryMoved: EntryMoved | undefined;

  private readonly queues = new SerialQueues();
  /** The cases in which nothing is left that a crash caught being written. */
  private readonly tidied = new Set<string>();

  constructor(store: MatterStore, publish: ReportMatter = () => undefined) {
    this.store = store;
    this.publish = publish;
    this.versions = new FileVersionHistory(store, publish);
    this.projectEntries = new ProjectEntryOperations(store, publish, (matter, fromPath, toPath) =>
      this.projectEntryMoved?.(matter, fromPath, toPath),
    );
  }

  /** Runs an operation after all earlier ones of the case, and records what it did to the files, even when it fails. */
  async serial<Result>(id: string, operation: () => Promise<Result>): Promise<Result> {
    return this.queues.run(requireId(id), async () => {
      if (!this.tidied.has(id) && (await finishReplacing(this, id))) this.tidied.add(id);
      await this.projectEntries.recover(id);
      await this.versions.recover(id);
      try {
        return await operation();
      } finally {
        await this.versions.record(id);
      }
    });
  }

  /** Waits for every operation that is queued now. */
  async drain(): Promise<void> {
    await this.queues.settled();
  }

  locate(id: string, ref: OpenFileRef): Promise<references.LocatedFile> {
    return references.locate(this, id, ref);
  }

  bytes(id: string, ref: OpenFileRef): Promise<references.LocatedFile & { bytes: Buffer }> {
    return references.readBytes(this, id, ref);
  }

  preview(id: string, ref: OpenFileRef): Promise<FilePreview> {
    return references.preview(this, id, ref);
  }

  resolveHistoricalReference(id: string, reference: unknown): Promise<HistoricalReference> {
    return references.resolveHistoricalReference(this, id, reference);
  }

  resolveFile(id: string, text: string): Promise<FileRef> {
    return resolveFile(this, id, text, {
      scan: () => this.serial(id, () => scanAnyway(this, id)),
      receive: (path) => this.receive(id, path, referenceBatch),
    });
  }

  workingPath(id: string, ref: OpenFileRef): Promise<string> {
    return workingPath(this, id, ref);
  }

  scan(id: string): Promise<Matter> {
    return scan(this, id);
  }

  /** Fails with a `ScanNotice` when the lawyer should know something, though the case is up to date then. */
  sync(id: string): Promise<Matter> {
    return this.serial(id, () => scan(this, id));
  }

  /** The same for those who need the case in any case. They may pass on what the notice says. */
  async syncAnyway(id: string): Promise<{ matter: Matter; notice?: ScanNotice }> {
    try {
      return { matter: await this.sync(id) };
    } catch (error) {
      if (error instanceof ScanNotice) return { matter: error.matter, notice: error };
      throw error;
    }
  }

  receive(id: string, sourcePath: string, batch: string, nestedPath?: string): Promise<Matter> {
    const source = { path: sourcePath, ...(nestedPath !== undefined && { nestedPath }) };
    return this.serial(id, async () => {
      const [failure] = await receiveFiles(this, id, [source], batch);
      if (failure) throw failure.error;
      return this.store.get(id);
    });
  }

  /** Imports many files, much faster than one after another. Those that can't be imported don't keep out the others. */
  receiveAll(
    id: string,
    sources: readonly ImportSource[],
    batch: string,
  ): Promise<{ matter: Matter; failures: ImportFailure[] }> {
    return this.serial(id, async () => {
      const failures = await receiveFiles(this, id, sources, batch);
      return { matter: await this.store.get(id), failures };
    });
  }

  edit(
    id: string,
    ref: OpenFileRef,
    quote: string,
    replacement: string,
    cancelled?: () => boolean,
  ): Promise<EditFileResult> {
    return this.editAll(id, ref, [{ quote, replacement }], cancelled);
  }

  /** Several changes become one version. */
  editAll(
    id: string,
    ref: OpenFileRef,
    changes: readonly FileChange[],
    cancelled: () => boolean = () => false,
  ): Promise<EditFileResult> {
    return this.serial(id, () => editFile(this, id, ref, changes, cancelled));
  }

  applyWaiting(id: string, ref: FileRef): Promise<EditFileResult> {
    return this.serial(id, () => applyWaiting(this, id, ref));
  }

  update(id: string, fileId: string, details: FileDetails): Promise<Matter> {
    return this.serial(id, () => updateFile(this, id, fileId, details));
  }

  review(id: string, ref: OpenFileRef, action: 'review' | 'deliver'): Promise<Matter> {
    return this.serial(id, () => reviewFile(this, id, ref, action));
  }

  saveWorkpaper(id: string, input: WorkpaperInput): Promise<Matter> {
    return saveWorkpaper(this.store, id, input);
  }

  handoff(id: string, refs: readonly OpenFileRef[]): Promise<Handoff> {
    return prepareHandoff(this, id, refs);
  }

  history(id: string, filter?: { fileId?: string }): Promise<FileHistory> {
    return this.serial(id, async () => {
      await this.versions.record(id);
      return this.versions.history(id, filter);
    });
  }

  organize(id: string, operations: readonly OrganizeOperation[], context: OrganizeContext): Promise<OrganizationTask> {
    return this.serial(id, async () => {
      await scanAnyway(this, id);
      await this.versions.record(id);
      return this.versions.organize(id, operations, context);
    });
  }

  closeOrganization(id: string, taskId: string, cancelled = false): Promise<void> {
    return this.serial(id, async () => {
      await this.versions.closeTask(id, taskId, cancelled);
      this.publish(await this.store.get(id));
    });
  }

  previewRestore(id: string, ref: FileRef): Promise<RestorePreview> {
    return this.serial(id, async () => {
      await scanAnyway(this, id);
      return this.versions.previewFile(id, ref);
    });
  }

  previewUndo(id: string, taskId: string): Promise<RestorePreview> {
    return this.serial(id, async () => {
      await scanAnyway(this, id);
      return this.versions.previewUndo(id, taskId);
    });
  }

  applyRestore(id: string, token: string, fileIds?: readonly string[]): Promise<RestoreResult> {
    return this.serial(id, async () => {
      await scanAnyway(this, id);
      await this.versions.record(id);
      return this.versions.apply(id, token, fileIds, (ref) => restoreVersion(this, id, ref));
    });
  }

  /** Changes an entry of the project's tree; `trash` moves a path to the system's trash. */
  mutateProjectEntry(
    id: string,
    mutation: ProjectEntryMutation,
    trash: (path: string) => Promise<void>,
  ): Promise<Matter> {
    return this.serial(id, async () => {
      await scanAnyway(this, id);
      // What others did before isn't the lawyer's.
      await this.versions.record(id);
      await this.projectEntries.apply(id, mutation, trash);
      await scanAnyway(this, id);
      const matter = await this.store.mutate(id, () => undefined);
      await this.versions.record(id, { origin: 'user' });
      this.publish(matter);
      return matter;
    });
  }
}

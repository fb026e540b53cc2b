import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  currentVersion,
  type CaseFile,
  type DocumentRecord,
  type FileRef,
  type FileVersion,
  type FileVersionOrigin,
  type Matter,
} from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { syncDirectory } from '../../../base/atomic-json.ts';
import { writeImmutableVersion } from '../../../base/workspace-paths.ts';
import { applyOutcome, parseOutcome, type ParseOutcome } from '../record/case-documents.ts';
import type { FilesContext } from './files-context.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { parseDocument } from '../documents/parse-document.ts';
import { hash, maxFileBytes } from '../record/file-identity.ts';
import { formatOf } from '../documents/file-format.ts';
import { copyFlushed } from './folder-entries.ts';

/** Registering the bytes of a file as a version that is kept for good. */

export interface VersionOptions extends Partial<
  Pick<FileVersion, 'sources' | 'artifactId' | 'reviewedAt' | 'restoredFromVersionId'>
> {
  /** The order to write the version into the case folder, where the case graph does that. */
  publication?: { relativePath: string; expectedHash?: string };
  cancelled?: () => boolean;
  /** Keeps the version beside the current one. */
  conflict?: boolean;
}

/** The bytes of a version to be, complete and flushed, and what is being read from them. */
export interface Original {
  id: string;
  format: string;
  hash: string;
  outcome: Promise<ParseOutcome>;
}

export interface NewVersion {
  /** A registered file, or the record of one to be registered. */
  file: CaseFile;
  original: Original;
  /** What was read from it, when that is known already. */
  outcome?: ParseOutcome | undefined;
  origin: FileVersionOrigin;
  options?: VersionOptions;
}

/** `content` is the bytes themselves, or the path of a file that holds them. */
export async function storeOriginal(
  { store }: Pick<FilesContext, 'store'>,
  id: string,
  name: string,
  content: Uint8Array | string,
): Promise<Original> {
  const original = { id: randomUUID(), format: formatOf(name) };
  const path = store.originalPath(id, original);
  await mkdir(dirname(path), { recursive: true });
  if (typeof content === 'string') {
    await copyFlushed(content, path);
    await syncDirectory(path);
  } else {
    await writeImmutableVersion(path, content);
  }
  // The hash of what was kept, not of what was read: somebody may be writing to the source.
  const digest = typeof content === 'string' ? await documentJobs.hash(path) : await hash(content);
  return { ...original, hash: digest, outcome: parseOutcome(() => parseDocument(path, original.id)) };
}

/**
 * Adds versions to the case in one save, with whatever else `change` does to it. What is still being read from them
 * follows in a second save, for which `read` waits, so that the windows show the files at once.
 */
export async function registerVersions(
  files: FilesContext,
  id: string,
  versions: readonly NewVersion[],
  change?: (matter: Matter) => void,
): Promise<{ read: Promise<void> }> {
  const matter = await files.store.mutate(id, (matter) => {
    for (const version of versions) addVersion(matter, version);
    change?.(matter);
  });
  files.publish(matter);
  const unread = versions.filter(({ outcome }) => !outcome);
  const read = unread.length > 0 ? saveOutcomes(files, id, unread) : Promise.resolve();
  // A failure is for whoever waits, who may come to that only later.
  read.catch(() => undefined);
  return { read };
}

async function saveOutcomes(files: FilesContext, id: string, versions: readonly NewVersion[]): Promise<void> {
  const outcomes = new Map<string, ParseOutcome>();
  for (const { original } of versions) outcomes.set(original.id, await original.outcome);
  const matter = await files.store.mutate(id, (matter) => {
    for (const document of matter.documents) {
      const outcome = outcomes.get(document.id);
      if (outcome) applyOutcome(document, outcome);
    }
  });
  files.publish(matter);
}

function addVersion(matter: Matter, { file, original, outcome, origin, options = {} }: NewVersion): void {
  const { publication, cancelled, conflict, ...fields } = options;
  if (cancelled?.()) throw new Error('任务已取消，文件版本未登记。');
  const { id, format, hash } = original;
  matter.files ??= [];
  let registered = matter.files.find((one) => one.id === file.id);
  if (!registered) {
    registered = { ...file, versions: [] };
    matter.files.push(registered);
  }
  const createdAt = now();
  const sources = currentVersion(registered)?.sources;
  registered.versions.push({
    id,
    documentId: id,
    hash,
    createdAt,
    origin,
    ...(sources && { sources }),
    ...fields,
    ...(conflict && { conflict }),
  });
  const result = matter.artifacts.find((artifact) => artifact.id === fields.artifactId);
  if (result) result.fileId = registered.id;
  if (!conflict) {
    registered.currentVersionId = id;
    delete registered.missing;
  }
  const document: DocumentRecord = {
    id,
    fileId: file.id,
    name: file.name,
    hash,
    format,
    status: 'processing',
    importedAt: createdAt,
    anchors: [],
    ...(file.category && { category: file.category }),
    ...outcome,
  };
  matter.documents.push(document);
  if (publication) {
    matter.graphPublications ??= [];
    const order = { id: randomUUID(), fileId: file.id, versionId: id, ...publication, status: 'pending' as const };
    matter.graphPublications.push(order);
  }
  if (file.role === 'material') matter.revision++;
}

export async function snapshot(
  files: FilesContext,
  id: string,
  file: CaseFile,
  bytes: Uint8Array,
  origin: FileVersionOrigin,
  options: VersionOptions = {},
): Promise<FileRef> {
  if (options.cancelled?.()) throw new Error('任务已取消，文件版本未登记。');
  if (bytes.length > maxFileBytes) throw new Error('每份材料须不超过 50 MB');
  const original = await storeOriginal(files, id, file.name, bytes);
  if (options.cancelled?.()) throw new Error('任务已取消，工作文件未改变。');
  const { read } = await registerVersions(files, id, [{ file, original, origin, options }]);
  await read;
  const ref = { fileId: file.id, versionId: original.id };
  if (options.publication && files.store.graph) await publishOrdered(files, id, [ref], options.cancelled);
  return ref;
}

/** Has the case graph write the versions into the case folder, and marks those whose file somebody had changed there. */
export async function publishOrdered(
  files: FilesContext,
  id: string,
  refs: readonly FileRef[],
  cancelled?: () => boolean,
): Promise<void> {
  let matter = await files.store.graph!.publishPendingForCase(id, cancelled);
  const ordered = new Set(refs.map(({ versionId }) => versionId));
  const conflicts = (matter.graphPublications ?? []).filter(
    ({ versionId, status }) => ordered.has(versionId) && status === 'conflict',
  );
  if (conflicts.length > 0) {
    const conflicting = new Set(conflicts.map(({ versionId }) => versionId));
    matter = await files.store.mutate(id, (matter) => {
      for (const { versions } of matter.files ?? []) {
        for (const version of versions) if (conflicting.has(version.id)) version.conflict = true;
      }
    });
  }
  files.publish(matter);
}

import { randomUUID } from 'node:crypto';
import { mkdir, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  type CaseFile,
  type DocumentRecord,
  type EditFileResult,
  type FileVersion,
  type FileVersionOrigin,
  type Matter,
  ordersOf,
} from '../../../common/case.ts';
import { forerunnerOf } from '../../../common/version-line.ts';
import { now } from '../../../base/now.ts';
import { syncDirectory } from '../../../base/atomic-json.ts';
import { writeImmutableVersion } from '../../../base/workspace-paths.ts';
import { applyOutcome, parseOutcome, type ParseOutcome } from '../record/case-documents.ts';
import type { FilesContext } from './files-context.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { parseDocument } from '../documents/parse-document.ts';
import { hash, maxFileBytes } from '../record/file-identity.ts';
import { formatOfFile } from '../documents/format-of-file.ts';
import { copyFlushed } from './folder-entries.ts';
import { mayBeWritten } from './may-be-written.ts';
import { withRoomForPassages } from './passage-room.ts';
import { assertRoomOnDisk } from './room-on-disk.ts';
import { keptBeside, lookAt, orderVersion, textsOf, writeOwed } from './write-owed.ts';

/** Registering the bytes of a file as a version that is kept for good. */

export interface VersionOptions extends Partial<
  Pick<FileVersion, 'sources' | 'sentences' | 'artifactId' | 'madeFrom' | 'reviewedAt' | 'restoredFromVersionId'>
> {
  /** The case folder is to get the version. Otherwise it has it already. */
  isOrdered?: boolean;
  /** Keeps the version beside the current one. */
  conflict?: boolean;
  cancelled?: () => boolean;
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
  const original = { id: randomUUID(), format: await formatOfFile(content, name) };
  const path = store.originalPath(id, original);
  await mkdir(dirname(path), { recursive: true });
  if (typeof content === 'string') {
    await assertRoomOnDisk(dirname(path), (await stat(content)).size);
    await copyFlushed(content, path);
    await syncDirectory(path);
  } else {
    await writeImmutableVersion(path, content);
  }
  // The hash of what was kept, not of what was read: somebody may be writing to the source.
  const digest = typeof content === 'string' ? await documentJobs.hash(path) : await hash(content);
  // What this program has written itself is always read.
  const read =
    typeof content === 'string'
      ? () => withRoomForPassages(store, id, (take) => parseDocument(path, original.id, undefined, undefined, take))
      : () => parseDocument(path, original.id);
  return { ...original, hash: digest, outcome: parseOutcome(read) };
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
  const { isOrdered, conflict, cancelled, ...fields } = options;
  if (cancelled?.()) throw new Error('任务已取消，文件版本未登记。');
  const { id, format, hash } = original;
  matter.files ??= [];
  let registered = matter.files.find((one) => one.id === file.id);
  // The program itself may have written it since the folder was looked at.
  if (registered && !isOrdered && !conflict && textsOf(matter, registered).has(hash)) return;
  if (!registered) {
    registered = { ...file, versions: [] };
    matter.files.push(registered);
  }
  const createdAt = now();
  // What was found in the folder replaces what lay there, not what the folder was still to get.
  const owed = new Set(ordersOf(matter).map(({ versionId }) => versionId));
  const isFound = !isOrdered && !conflict;
  const lying = isFound && registered.versions.findLast((one) => !one.conflict && !owed.has(one.id));
  const version: FileVersion = {
    id,
    documentId: id,
    hash,
    createdAt,
    origin,
    ...(lying && { madeFrom: lying.id }),
    ...fields,
    ...(conflict && { conflict }),
  };
  registered.versions.push(version);
  // What a document rests on passes from version to version.
  const sources = fields.sources ?? forerunnerOf(matter, registered, version)?.sources;
  if (sources) version.sources = sources;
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
  if (isOrdered) orderVersion(matter, registered, version);
  if (file.role === 'material') matter.revision++;
}

/** What came of a version: `message` is for a person. */
export interface SavedVersion extends EditFileResult {
  isWritten: boolean;
}

/**
 * Registers a version that this program made, and writes it into the case folder. Where that may not be, the version is
 * kept beside the file, and the answer says why.
 */
export async function saveVersion(
  files: FilesContext,
  id: string,
  file: CaseFile,
  bytes: Uint8Array,
  origin: FileVersionOrigin,
  options: VersionOptions = {},
): Promise<SavedVersion> {
  const { cancelled, ...fields } = options;
  if (cancelled?.()) throw new Error('任务已取消，文件版本未登记。');
  if (bytes.length > maxFileBytes) throw new Error('每份材料须不超过 50 MB');
  const original = await storeOriginal(files, id, file.name, bytes);
  if (cancelled?.()) throw new Error('任务已取消，工作文件未改变。');

  const version = { id: original.id, documentId: original.id, hash: original.hash, createdAt: '', origin, ...fields };
  const before = await files.store.get(id);
  const answer = mayBeWritten(
    before,
    { ...file, versions: [...file.versions, version] },
    version,
    await lookAt(files.store, before, file),
  );
  const isBeside = answer === 'changed' || answer === 'open';
  const how = isBeside ? { conflict: true } : { isOrdered: true };
  const { read } = await registerVersions(files, id, [{ file, original, origin, options: { ...options, ...how } }]);
  await read;
  const ref = { fileId: file.id, versionId: original.id };
  if (isBeside) return { ...ref, conflict: true, isWritten: false, message: keptBeside[answer] };

  const matter = await writeOwed(files.store, id, { isLookedThrough: true, ...(cancelled && { cancelled }) });
  files.publish(matter);
  if (cancelled?.()) throw new Error('任务已取消，已登记的版本仍保留，工作副本未继续发布。');
  const { status, error } = matter.graphPublications?.find(({ versionId }) => versionId === original.id) ?? {};
  if (status === 'conflict') return { ...ref, conflict: true, isWritten: false, message: error! };
  const isWritten = status === 'synced';
  const message = isWritten ? '已保存文件，供律师复核。' : '文件版本已保存，工作副本尚未同步；请预览登记的准确版本。';
  return { ...ref, conflict: false, isWritten, message };
}

import { availablePath, folderProblem, workingFolder } from './available-path.ts';
import { locate } from './file-references.ts';
import { snapshot } from './register-version.ts';
import { commitWorking, copyIntoFolder, stageVersion } from './working-copies.ts';
import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { dirname, isAbsolute, posix, relative } from 'node:path';
import {
  currentVersion,
  type ArtifactRecord,
  type CaseFile,
  type DocumentRecord,
  type Matter,
} from '../../../common/case.ts';
import { actualHash, resolveExistingWorkspacePath, resolveWorkspacePath } from '../../../base/workspace-paths.ts';
import type { FilesContext } from './files-context.ts';
import { makeFolder } from './folder-entries.ts';
import { citedIds } from '../documents/citations.ts';
import { artifactRootIdentity } from '../record/case-results.ts';
import { createDocx } from '../documents/create-docx.ts';
import { exists, portable, safeName } from '../record/file-identity.ts';
import { isOpenElsewhere } from './open-elsewhere.ts';
import { writeFailure } from './write-failure.ts';

/** A result or a document that has no file yet, because none could be made. */
export interface WaitingRecord {
  /** The id of the artifact or the document. */
  id: string;
  name: string;
  reason: string;
}

/**
 * Gives a file to what exists only as a record: documents from before there were case files, and every saved version of
 * a result. What has a file already is passed over, so this runs before each scan and costs nothing then.
 *
 * What can't be written now waits for the next time: the case's other files, and whoever asks about them, don't.
 */
export async function registerRecords(
  files: FilesContext,
  id: string,
): Promise<{ matter: Matter; waiting: WaitingRecord[] }> {
  let matter = await linkResults(files, await files.store.get(id));
  const waiting: WaitingRecord[] = [];
  const unwritten = files.store.graph ? [] : (matter.files ?? []).filter(isUnwritten);
  const unregistered = recordsWithoutFile(matter);
  if (unregistered.length === 0 && unwritten.length === 0) return { matter, waiting };

  const problem = await folderProblem(matter);
  for (const file of unwritten) {
    const reason = problem ?? (await writeUnwritten(files, matter, file).then(() => undefined, writeFailure));
    if (reason !== undefined) waiting.push({ id: file.versions[0]!.artifactId!, name: file.name, reason });
  }
  for (const record of unregistered) {
    const name = 'body' in record ? record.title : record.name;
    // Without its parent, the next version of a result would become a file of its own.
    const parent = 'body' in record ? waiting.find(({ id }) => id === record.parentId) : undefined;
    const known = problem ?? parent?.reason;
    try {
      if (known !== undefined) waiting.push({ id: record.id, name, reason: known });
      else if ('body' in record) matter = await registerArtifact(files, matter, record);
      else matter = await registerDocument(files, matter, record);
    } catch (error) {
      waiting.push({ id: record.id, name, reason: writeFailure(error) });
      matter = await files.store.get(id);
    }
  }
  return { matter, waiting };
}

/** Results whose file was registered just before a crash, and which didn't learn of it any more. */
async function linkResults({ store }: FilesContext, matter: Matter): Promise<Matter> {
  const isUnlinked = ({ id, fileId }: ArtifactRecord) => fileId === undefined && fileOfArtifact(matter, id);
  if (!matter.artifacts.some(isUnlinked)) return matter;
  return store.mutate(matter.id, (matter) => {
    for (const artifact of matter.artifacts) artifact.fileId ??= fileOfArtifact(matter, artifact.id)!.id;
  });
}

function recordsWithoutFile(matter: Matter): (DocumentRecord | ArtifactRecord)[] {
  const versions = (matter.files ?? []).flatMap((file) => file.versions);
  const documents = new Set(versions.map(({ documentId }) => documentId));
  const artifacts = new Set(versions.map(({ artifactId }) => artifactId));
  return [
    ...matter.documents.filter(({ id }) => !documents.has(id)),
    ...matter.artifacts.filter(({ id }) => !artifacts.has(id)),
  ];
}

/** The file of a new result that no scan has seen in the folder yet. */
function isUnwritten(file: CaseFile): boolean {
  const [version, ...others] = file.versions;
  const isUnseen = !file.observed && !file.missing && file.relativePath !== undefined;
  return isUnseen && others.length === 0 && version?.artifactId !== undefined;
}

/**
 * A crash or a full disk can come between the registering of a new result and the writing of its file. One that was
 * moved since had been written: whoever deleted it doesn't want it back.
 */
async function writeUnwritten(files: FilesContext, matter: Matter, file: CaseFile): Promise<void> {
  const path = resolveWorkspacePath(workingFolder(files.store, matter), file.relativePath!);
  const original = files.store.originalPath(matter.id, { id: file.currentVersionId, format: 'docx' });
  if ((await exists(path)) || !(await exists(original))) return;
  const { tasks } = await files.versions.load(matter.id);
  if (tasks.some(({ changes }) => changes.some(({ fileId }) => fileId === file.id))) return;
  await makeFolder(dirname(path));
  await commitWorking(path, await readFile(original));
}

async function registerDocument(files: FilesContext, matter: Matter, document: DocumentRecord): Promise<Matter> {
  const place = await placeFor(files, matter, document);
  const file: CaseFile = {
    id: document.id,
    name: document.name,
    ...(place.relativePath !== undefined && { relativePath: place.relativePath }),
    role: 'material',
    ...(document.category !== undefined && { category: document.category }),
    ...(document.batch !== undefined && { batch: document.batch }),
    currentVersionId: document.id,
    versions: [
      {
        id: document.id,
        documentId: document.id,
        hash: document.hash,
        createdAt: document.importedAt,
        origin: 'legacy',
      },
    ],
  };
  const saved = await files.store.mutate(matter.id, (matter) => {
    matter.files ??= [];
    if (matter.files.some((file) => file.versions.some(({ documentId }) => documentId === document.id))) return;
    matter.files.push(file);
    if (!place.isOrdered) return;
    const order = { id: randomUUID(), fileId: file.id, versionId: file.id, relativePath: place.relativePath! };
    (matter.graphPublications ??= []).push({ ...order, status: 'pending' });
  });
  if (!place.isOrdered || !files.store.graph) return saved;
  await files.store.graph.publishPendingForCase(matter.id);
  return files.store.get(matter.id);
}

/** Where the document lies in the case folder, or a copy of it that is put there. */
async function placeFor(
  files: FilesContext,
  matter: Matter,
  document: DocumentRecord,
): Promise<{ relativePath?: string; isOrdered?: boolean }> {
  if (matter.projectPath === undefined) return {};
  if (document.sourcePath !== undefined) {
    const path = portable(relative(matter.projectPath, document.sourcePath));
    if (path !== '' && !path.startsWith('..') && !isAbsolute(path)) return { relativePath: path };
  }
  const original = files.store.originalPath(matter.id, document);
  if (!(await exists(original))) return {};
  const { path, relativePath } = await availablePath(files.store, matter, `材料/${document.name}`);
  if (!files.store.graph) {
    await copyIntoFolder(original, path);
    return { relativePath };
  }
  if ((await actualHash(original)) !== document.hash) {
    throw new Error('材料副本与登记版本不一致，未发布到工作文件夹。');
  }
  return { relativePath, isOrdered: true };
}

async function registerArtifact(files: FilesContext, matter: Matter, artifact: ArtifactRecord): Promise<Matter> {
  const { store } = files;
  const parent = artifact.parentId === undefined ? undefined : fileOfArtifact(matter, artifact.parentId);
  const target = parent ?? (await newResultFile(files, matter, artifact));
  const bytes = await createDocx(matter, artifact);
  const path = await workingPathOf(files, matter, target, parent !== undefined);

  const current = parent && currentVersion(parent);
  const isOutdated =
    parent !== undefined &&
    path !== undefined &&
    (current?.artifactId !== artifact.parentId ||
      !(await exists(path))?.isFile() ||
      (await actualHash(path)) !== current?.hash ||
      (await isOpenElsewhere(path)));
  const expected = current && { expectedHash: current.hash };
  const isOrdered = store.graph !== undefined && path !== undefined && !isOutdated;
  // Before anything is registered: where this fails, the result waits as a whole.
  const staged = store.graph || path === undefined || isOutdated ? undefined : await stageVersion(path, bytes);
  let observed: CaseFile['observed'];
  const written = (now: CaseFile['observed']) => (observed = now);
  try {
    const ref = await snapshot(files, matter.id, target, bytes, artifact.fileId === undefined ? 'legacy' : 'agent', {
      artifactId: artifact.id,
      sources: citedIds(artifact.body),
      ...(artifact.reviewedAt !== undefined && { reviewedAt: artifact.reviewedAt }),
      // Without the graph the version becomes the current one only once the working file holds it.
      conflict: store.graph ? isOutdated : parent !== undefined,
      ...(isOrdered && { publication: { relativePath: target.relativePath!, ...expected } }),
    });
    const isConflict =
      isOutdated ||
      (store.graph
        ? (await locate(files, matter.id, ref)).version.conflict === true
        : path !== undefined && !(await commitWorking(path, bytes, current?.hash, undefined, { staged, written })));
    return await store.mutate(matter.id, (matter) => {
      const file = matter.files?.find(({ id }) => id === ref.fileId);
      const version = file?.versions.find(({ id }) => id === ref.versionId);
      if (!file || !version) return;
      if (isConflict) {
        version.conflict = true;
        return;
      }
      delete version.conflict;
      file.currentVersionId = version.id;
      if (observed) file.observed = observed;
    });
  } finally {
    if (staged !== undefined) await rm(staged, { force: true }).catch(() => undefined);
  }
}

function fileOfArtifact(matter: Matter, artifactId: string): CaseFile | undefined {
  return matter.files?.find((file) => file.versions.some((version) => version.artifactId === artifactId));
}

async function newResultFile(files: FilesContext, matter: Matter, artifact: ArtifactRecord): Promise<CaseFile> {
  const isDraft = artifact.kind === 'draft';
  const desired = `${isDraft ? '文书' : '工作底稿'}/${safeName(artifact.title)}.docx`;
  const { relativePath } = await availablePath(files.store, matter, desired);
  return {
    id: artifact.fileId ?? (files.store.graph ? artifactRootIdentity(matter, artifact) : randomUUID()),
    name: posix.basename(relativePath),
    relativePath,
    role: isDraft ? 'document' : 'workpaper',
    currentVersionId: '',
    versions: [],
  };
}

async function workingPathOf(
  files: FilesContext,
  matter: Matter,
  file: CaseFile,
  isRegistered: boolean,
): Promise<string | undefined> {
  if (file.relativePath === undefined) return undefined;
  const root = workingFolder(files.store, matter);
  const path = resolveWorkspacePath(root, file.relativePath);
  if (!isRegistered) return path;
  if (matter.projectPath === undefined) return undefined;
  // A file that somebody took away has changed too. The scan, which may find it elsewhere, is still to come.
  return (await exists(path)) ? resolveExistingWorkspacePath(root, path) : path;
}

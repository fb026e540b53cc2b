import { randomUUID } from 'node:crypto';
import { posix, relative } from 'node:path';
import type { ArtifactRecord, CaseFile, DocumentRecord, Matter } from '../../../common/case.ts';
import { actualHash, isInside } from '../../../base/workspace-paths.ts';
import { citedIds } from '../../../common/links.ts';
import { createDocx } from '../documents/create-docx.ts';
import { artifactRootIdentity } from '../record/case-results.ts';
import { exists, nameOfTitle, portable } from '../record/file-identity.ts';
import { availablePath, folderProblem } from './available-path.ts';
import type { FilesContext } from './files-context.ts';
import { folderOfRole } from './own-papers.ts';
import { saveVersion } from './register-version.ts';
import { copyIntoFolder } from './working-copies.ts';
import { writeFailure } from './write-failure.ts';
import { orderVersion, writeOwed } from './write-owed.ts';

/**
 * Gives a file to what exists only as a record. What has one already is passed over, which costs nothing. What can't be
 * written now waits for the next time: the case's other files, and whoever asks about them, don't.
 */

/** A result or a document that isn't in the case folder yet. */
export interface WaitingRecord {
  /** The id of the artifact or the document. */
  id: string;
  name: string;
  reason: string;
}

export interface RegisteredRecords {
  matter: Matter;
  waiting: readonly WaitingRecord[];
}

/** Documents from before there were case files. A scan would take those that lie in the folder for new ones. */
export async function registerDocuments(files: FilesContext, id: string): Promise<RegisteredRecords> {
  const matter = await files.store.get(id);
  const known = new Set(versionsOf(matter).map(({ documentId }) => documentId));
  const documents = matter.documents.filter((document) => !known.has(document.id));
  return registerAll(files, matter, documents, ({ name }) => name, registerDocument);
}

/** The saved versions of results, each as the next version of its Word file. */
export async function registerResults(files: FilesContext, id: string): Promise<RegisteredRecords> {
  const matter = await linkResults(files, await files.store.get(id));
  const known = new Set(versionsOf(matter).map(({ artifactId }) => artifactId));
  const results = matter.artifacts.filter((artifact) => !known.has(artifact.id));
  return registerAll(files, matter, results, ({ title }) => title, registerArtifact);
}

const versionsOf = ({ files = [] }: Matter) => files.flatMap(({ versions }) => versions);

async function registerAll<Item extends DocumentRecord | ArtifactRecord>(
  files: FilesContext,
  given: Matter,
  records: readonly Item[],
  nameOf: (record: Item) => string,
  register: (files: FilesContext, matter: Matter, record: Item) => Promise<Matter>,
): Promise<RegisteredRecords> {
  const waiting: WaitingRecord[] = [];
  if (records.length === 0) return { matter: given, waiting };
  let matter = given;
  const problem = await folderProblem(matter);
  for (const record of records) {
    // Without its parent, the next version of a result would become a file of its own.
    const parent = 'parentId' in record ? waiting.find(({ id }) => id === record.parentId) : undefined;
    const wait = (reason: string) => waiting.push({ id: record.id, name: nameOf(record), reason });
    const known = problem ?? parent?.reason;
    if (known !== undefined) {
      wait(known);
      continue;
    }
    try {
      matter = await register(files, matter, record);
    } catch (error) {
      wait(writeFailure(error));
      matter = await files.store.get(matter.id);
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
    if (place.isOrdered) orderVersion(matter, file, file.versions[0]!);
  });
  return place.isOrdered ? writeOwed(files.store, matter.id) : saved;
}

/** Where the document lies in the case folder, or a copy of it that is put there. */
async function placeFor(
  files: FilesContext,
  matter: Matter,
  document: DocumentRecord,
): Promise<{ relativePath?: string; isOrdered?: boolean }> {
  if (matter.projectPath === undefined) return {};
  if (document.sourcePath !== undefined) {
    const relativePath = portable(relative(matter.projectPath, document.sourcePath));
    if (relativePath !== '' && isInside(matter.projectPath, document.sourcePath)) return { relativePath };
  }
  const original = files.store.originalPath(matter.id, document);
  if (!(await exists(original))) return {};
  const { path, relativePath } = await availablePath(files.store, matter, `${folderOfRole.material}/${document.name}`);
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
  const parent = artifact.parentId === undefined ? undefined : fileOfArtifact(matter, artifact.parentId);
  const file = parent ?? (await newResultFile(files, matter, artifact));
  const bytes = await createDocx(matter, artifact);
  await saveVersion(files, matter.id, file, bytes, artifact.fileId === undefined ? 'legacy' : 'agent', {
    artifactId: artifact.id,
    sources: citedIds(artifact.body),
    ...(artifact.reviewedAt !== undefined && { reviewedAt: artifact.reviewedAt }),
  });
  return files.store.get(matter.id);
}

export function fileOfArtifact(matter: Matter, artifactId: string): CaseFile | undefined {
  return matter.files?.find((file) => file.versions.some((version) => version.artifactId === artifactId));
}

async function newResultFile(files: FilesContext, matter: Matter, artifact: ArtifactRecord): Promise<CaseFile> {
  const role = artifact.kind === 'draft' ? 'document' : 'workpaper';
  const desired = `${folderOfRole[role]}/${nameOfTitle(artifact.title)}.docx`;
  const { relativePath } = await availablePath(files.store, matter, desired);
  return {
    id: artifact.fileId ?? (files.store.graph ? artifactRootIdentity(matter, artifact) : randomUUID()),
    name: posix.basename(relativePath),
    relativePath,
    role,
    currentVersionId: '',
    versions: [],
  };
}

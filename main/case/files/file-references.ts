/*
 * Turns a reference into the records it names, and those into the version's bytes. locate finds
 * the records, storedCopy finds the bytes and restores them from the case folder when they are
 * gone, and readBytes and preview build on both. resolveHistoricalReference works apart from
 * these: it searches the given case first, then the other listed ones, and accepts only a single
 * target.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type {
  CaseFile,
  DocumentRecord,
  FilePreview,
  FileRef,
  FileVersion,
  HistoricalReference,
  Matter,
  OpenFileRef,
} from '../../../common/case.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { actualHash, resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { exists } from '../record/file-identity.ts';
import { requireId } from '../record/required.ts';
import { workingFolder } from './available-path.ts';
import type { FilesContext } from './files-context.ts';
import { copyFlushed } from './folder-entries.ts';

/** From a reference in a text or a request to the exact version it means. */

export interface LocatedFile {
  matter: Matter;
  file: CaseFile;
  version: FileVersion;
  document: DocumentRecord;
}

export async function locate(files: FilesContext, id: string, ref: OpenFileRef): Promise<LocatedFile> {
  const matter = await files.store.get(id);
  const file = matter.files?.find((file) => file.id === ref.fileId);
  // Without a versionId the file's current version is meant. One that is given but not found among
  // this file's versions leads to the error below, not to the current version.
  const version = file?.versions.find((version) => version.id === (ref.versionId ?? file.currentVersionId));
  const document = version && matter.documents.find((document) => document.id === version.documentId);
  if (!file || !version || !document) throw new Error('文件版本不属于当前案件');
  return { matter, file, version, document };
}

/** Where the version's own bytes lie, which nobody changes. */
export async function storedCopy({ store }: FilesContext, located: LocatedFile): Promise<string> {
  const { matter, file, version, document } = located;
  const path = store.originalPath(matter.id, document);
  // Only a missing copy is restored, and the hash is compared on that path alone; a copy that is
  // present is returned by its path.
  if (!(await exists(path))) await bringBack(path, workingFolder(store, matter), file, version);
  return path;
}

/** A virus scanner, or half a backup, takes stored copies away. The case folder may hold the same bytes. */
async function bringBack(path: string, root: string, { relativePath }: CaseFile, { hash }: FileVersion): Promise<void> {
  const gone = '此版本保存的副本已丢失，请检查杀毒软件的隔离区，或从备份恢复案件数据。';
  // A failed lookup counts as no file there, so the user reads what to do about the lost copy and
  // not a path error.
  const lying = await resolveExistingWorkspacePath(root, relativePath ?? '').catch(() => undefined);
  if (relativePath === undefined || lying === undefined) throw new Error(gone);
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, async (copy) => {
    await copyFlushed(lying, copy);
    // The copy is hashed, not the file in the case folder: a person may have edited that one, and
    // may still change it while it is being copied.
    if ((await actualHash(copy)) !== hash) throw new Error(gone);
  });
}

export async function readBytes(
  files: FilesContext,
  id: string,
  ref: OpenFileRef,
): Promise<LocatedFile & { bytes: Buffer }> {
  const located = await locate(files, id, ref);
  // The records found once serve for the bytes as well, so both belong to the same version even if
  // another becomes current meanwhile. The whole file is held in memory.
  return { ...located, bytes: await readFile(await storedCopy(files, located)) };
}

export async function preview(files: FilesContext, id: string, ref: OpenFileRef): Promise<FilePreview> {
  const { file, version, document, bytes } = await readBytes(files, id, ref);
  return { file, version, document, data: bytes.toString('base64') };
}

type Reference = { anchorId: string } | FileRef;

/**
 * What a citation in an older text named: that passage or that version, in whichever case of the owner. Nothing newer
 * or similar is taken instead.
 */
export async function resolveHistoricalReference(
  files: FilesContext,
  id: string,
  value: unknown,
): Promise<HistoricalReference> {
  const { store } = files;
  const current = await store.get(id);
  const reference = checkedReference(value);
  const found = targetsIn(current, reference);
  if (found.length > 1) throw new Error('历史引用对应多个文件版本，无法确定原始目标。');
  // A target in the given case ends the search, even if another case holds the same ids.
  if (found[0]) return found[0];

  const elsewhere: HistoricalReference[] = [];
  for (const other of await store.list()) {
    // What can't be read has no say in where the others lie.
    const matter = other.id === id ? undefined : await store.get(other.id).catch(() => undefined);
    if (matter) elsewhere.push(...targetsIn(matter, reference));
    // Checked within the loop, so no further case is read once the answer is ambiguous. Two
    // targets in one other case fail here just as one target in each of two cases does.
    if (elsewhere.length > 1) throw new Error('历史引用对应多个案件，无法确定原始目标。');
  }
  if (!elsewhere[0]) throw new Error('引用的原始版本在当前账号中不可用，未替换为其他文件或新版本。');
  return elsewhere[0];
}

function checkedReference(value: unknown): Reference {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('历史引用必须提供明确的来源标识或文件与版本标识。');
  }
  const { anchorId, fileId, versionId } = value as Record<string, unknown>;
  // targetsIn compares both ids exactly, so no current version stands in for an absent one as it
  // does in locate. An object with anchorId: undefined beside a file and a version doesn't take
  // this path; it is refused below for naming both.
  if (!('anchorId' in value)) return { fileId: requireId(fileId), versionId: requireId(versionId) };
  // That the names are there counts, not what stands behind them.
  if ('fileId' in value || 'versionId' in value) throw new Error('历史引用不能同时指定来源与文件版本。');
  return { anchorId: requireId(anchorId) };
}

/**
 * Yields at most one target for each version, and none for a version whose document is absent. Two
 * versions that share a document both match an anchor in it, which the caller then reports as
 * ambiguous.
 */
function targetsIn(matter: Matter, reference: Reference): HistoricalReference[] {
  const documents = new Map(matter.documents.map((document) => [document.id, document]));
  const targets: HistoricalReference[] = [];
  for (const file of matter.files ?? []) {
    for (const version of file.versions) {
      const document = documents.get(version.documentId);
      const base = {
        matterId: matter.id,
        matterName: matter.name,
        fileName: file.name,
        ref: { fileId: file.id, versionId: version.id },
      };
      if ('anchorId' in reference) {
        const anchor = document?.anchors.find((anchor) => anchor.id === reference.anchorId);
        if (anchor) targets.push({ ...base, anchor });
      } else if (document && file.id === reference.fileId && version.id === reference.versionId) {
        targets.push(base);
      }
    }
  }
  return targets;
}

import { randomUUID } from 'node:crypto';
import { copyFile, link, mkdir, rename, rm, unlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { EditFileResult, FileRef, Matter, OpenFileRef } from '../../../common/case.ts';
import {
  actualHash,
  resolveExistingWorkspacePath,
  syncDirectory,
  writeImmutableVersion,
} from '../../threads/workspace-paths.ts';
import type { CaseFiles } from './case-files.ts';
import { hasCode, hash, refusesLinks } from './file-identity.ts';
import { copyFlushed, linkOrCopy } from './folder-entries.ts';
import { SerialQueues } from './serial-queues.ts';

/**
 * Writing into the case folder, where the lawyer and other programs write too. A working file is replaced only while it
 * holds what the new version was made from; whatever anybody else wrote stays.
 */

export type Published = 'published' | 'conflict';

const never = () => false;

/** The publications of each working file, by its absolute path, whichever case or owner asks. */
export const queues = new SerialQueues();

/** Without `expectedHash` the file must not exist yet. */
export async function publishWorkingVersion(
  path: string,
  bytes: Uint8Array,
  expectedHash?: string,
  cancelled: () => boolean = never,
): Promise<Published> {
  const file = resolve(path);
  return queues.run(file, () => publish(file, bytes, expectedHash, cancelled));
}

export async function publish(
  path: string,
  bytes: Uint8Array,
  expectedHash: string | undefined,
  cancelled: () => boolean,
): Promise<Published> {
  const refuseCancelled = () => {
    if (cancelled()) throw new Error('任务已取消，工作文件未改变。');
  };
  refuseCancelled();
  const desired = await hash(bytes);
  if ((await actualHash(path)) === desired) return 'published';
  const staging = stagingPath(path);
  await writeImmutableVersion(staging, bytes);
  refuseCancelled();
  // Only now, when nothing but one step is left to do.
  const actual = await actualHash(path);
  if (actual === desired) return 'published';
  if (expectedHash !== undefined) {
    if (actual !== expectedHash) return 'conflict';
    refuseCancelled();
    if (!(await replace(staging, path, expectedHash, desired))) return 'conflict';
  } else {
    refuseCancelled();
    try {
      await linkOrCopy(staging, path);
    } catch (error) {
      if (!hasCode(error, 'EEXIST')) throw error;
      return (await actualHash(path)) === desired ? 'published' : 'conflict';
    }
  }
  await syncDirectory(path);
  return 'published';
}

/**
 * Puts the staged file in the place of one that holds `expectedHash`. Between looking and replacing somebody may save, so
 * the replaced file keeps a second name until it is certain that nothing of theirs was in it.
 */
async function replace(staging: string, path: string, expectedHash: string, stagedHash: string): Promise<boolean> {
  const replaced = stagingPath(path);
  try {
    await link(path, replaced);
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return false;
    if (!refusesLinks(error)) throw error;
    await rename(staging, path);
    return true;
  }
  try {
    await rename(staging, path);
  } catch (error) {
    await unlink(replaced);
    throw error;
  }
  const replacedHash = await actualHash(replaced);
  if (replacedHash === expectedHash) {
    await unlink(replaced);
    return true;
  }
  // Their text goes back, unless they saved once more and thereby replaced ours.
  if (replacedHash !== undefined) await replace(replaced, path, stagedHash, replacedHash);
  return false;
}

const maxNameBytes = 255;

/** A name beside the file that listings hide. It stays there: nothing in a case folder is ever deleted. */
function stagingPath(path: string): string {
  const ending = `.corvelane-${randomUUID()}.tmp`;
  const letters = Array.from(basename(path));
  while (Buffer.byteLength(letters.join('') + ending) > maxNameBytes) letters.pop();
  return join(dirname(path), letters.join('') + ending);
}

/** Copies a file from elsewhere to a free name of the case folder, where it appears only when it is complete. */
export async function copyIntoFolder(source: string, target: string): Promise<void> {
  const staging = stagingPath(target);
  try {
    await copyFlushed(source, staging);
    await linkOrCopy(staging, target);
  } finally {
    await rm(staging, { force: true });
  }
  await syncDirectory(target);
}

/** Answers false when somebody else changed the working file. */
export async function commitWorking(
  path: string,
  bytes: Uint8Array,
  expectedHash?: string,
  cancelled?: () => boolean,
): Promise<boolean> {
  const outcome = await publishWorkingVersion(path, bytes, expectedHash, cancelled);
  if (outcome === 'conflict' && expectedHash === undefined) {
    throw new Error('工作文件名已被其他内容占用，原文件未覆盖。');
  }
  return outcome === 'published';
}

/** A file to open for one version: the working file itself, when it is that version, else a copy. */
export async function workingPath(files: CaseFiles, id: string, ref: OpenFileRef): Promise<string> {
  const { matter, file, version, path } = await files.locate(id, ref);
  const isLive =
    file.relativePath !== undefined &&
    matter.projectPath !== undefined &&
    version.id === file.currentVersionId &&
    !version.conflict &&
    !isUnpublished(matter, file.id, version.id);
  if (isLive) {
    const live = resolveExistingWorkspacePath(matter.projectPath!, file.relativePath!);
    if (!files.store.graph) return live;
    const found = await live.catch(() => undefined);
    if (found !== undefined && (await actualHash(found)) === version.hash) return found;
  }
  const folder = join(files.store.directory(id), 'opened-copies', randomUUID());
  await mkdir(folder, { recursive: true });
  const copy = join(folder, file.name);
  await copyFile(path, copy);
  return copy;
}

/** True while the case graph still owes the working folder this version. */
export function isUnpublished(matter: Matter, fileId: string, versionId: string): boolean {
  const isOpen = (job: { fileId: string; versionId: string; status: string }) =>
    job.fileId === fileId && job.versionId === versionId && job.status !== 'synced';
  return (matter.graphPublications ?? []).some(isOpen);
}

/** What came of an edit whose new version the case graph publishes. */
export async function publishedEdit(
  files: CaseFiles,
  id: string,
  ref: FileRef,
  cancelled: () => boolean = never,
): Promise<EditFileResult> {
  const matter = await files.store.get(id);
  if (cancelled()) throw new Error('任务已取消，已登记的版本仍保留，工作副本未继续发布。');
  const status = matter.graphPublications?.find(
    (job) => job.fileId === ref.fileId && job.versionId === ref.versionId,
  )?.status;
  return { ...ref, conflict: status === 'conflict', message: editMessage(status) };
}

function editMessage(status: string | undefined): string {
  if (status === 'synced') return '已保存文件，供律师复核。';
  if (status === 'conflict') return '工作文件已有变化；新版本候选已保留，未覆盖工作文件。';
  return '文件版本已保存，工作副本尚未同步；请预览登记的准确版本。';
}

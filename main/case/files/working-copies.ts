import { isFolder, workingFolder } from './available-path.ts';
import { locate } from './file-references.ts';
import { randomUUID } from 'node:crypto';
import { linkSync, renameSync, statSync } from 'node:fs';
import { copyFile, mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { CaseFile, EditFileResult, FileRef, Matter, OpenFileRef } from '../../../common/case.ts';
import { hasCode } from '../../../base/has-code.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { syncDirectory } from '../../../base/atomic-json.ts';
import { actualHash, resolveExistingWorkspacePath, writeImmutableVersion } from '../../../base/workspace-paths.ts';
import type { FilesContext } from './files-context.ts';
import { exists, hash, observationOf, refusesLinks } from '../record/file-identity.ts';
import { copyFlushed, linkOrCopy, removeSecondName } from './folder-entries.ts';
import { fileStamp, stampOf } from '../record/json-file-cache.ts';
import { filesByPath } from './registered-files.ts';

/**
 * Writing into the case folder, where the lawyer and other programs write too. A working file is replaced only while it
 * holds what the new version was made from; whatever anybody else wrote stays.
 */

export type Published = 'published' | 'conflict';

const never = () => false;

/** The publications of each working file, by its absolute path, whichever case or owner asks. */
export const queues = new SerialQueues();

export interface PublishOptions {
  /** What `stageVersion` made of the bytes before. */
  staged?: string | undefined;
  /**
   * Told how the written file looks. Whoever puts that into the file's record as `observed` saves the next scan from
   * reading it again.
   */
  written?: (observed: NonNullable<CaseFile['observed']>) => void;
}

/** Without `expectedHash` the file must not exist yet. */
export async function publishWorkingVersion(
  path: string,
  bytes: Uint8Array,
  expectedHash?: string,
  cancelled: () => boolean = never,
  options: PublishOptions = {},
): Promise<Published> {
  const file = resolve(path);
  return queues.run(file, () => publish(file, bytes, expectedHash, cancelled, options));
}

/** Writes new contents beside the working file, under a name that listings hide. */
export async function stageVersion(path: string, bytes: Uint8Array): Promise<string> {
  const staging = hiddenName(path);
  try {
    await writeImmutableVersion(staging, bytes);
  } catch (error) {
    await rm(staging, { force: true }).catch(() => undefined);
    throw error;
  }
  return staging;
}

/** The same for a version that is kept in a file already: large ones needn't pass through the memory. */
export async function publishStoredVersion(
  path: string,
  stored: { path: string; hash: string },
  expectedHash?: string,
  cancelled: () => boolean = never,
  options: PublishOptions = {},
): Promise<Published> {
  const file = resolve(path);
  const stage = async () => {
    const staging = hiddenName(file);
    await copyFlushed(stored.path, staging);
    return staging;
  };
  return queues.run(file, () => publishStaged(file, stored.hash, stage, expectedHash, cancelled, options));
}

export async function publish(
  path: string,
  bytes: Uint8Array,
  expectedHash: string | undefined,
  cancelled: () => boolean,
  options: PublishOptions = {},
): Promise<Published> {
  const stage = async () => options.staged ?? stageVersion(path, bytes);
  return publishStaged(path, await hash(bytes), stage, expectedHash, cancelled, options);
}

async function publishStaged(
  path: string,
  desired: string,
  stage: () => Promise<string>,
  expectedHash: string | undefined,
  cancelled: () => boolean,
  { written }: PublishOptions,
): Promise<Published> {
  const refuseCancelled = () => {
    if (cancelled()) throw new Error('任务已取消，工作文件未改变。');
  };
  refuseCancelled();
  if ((await actualHash(path)) === desired) return 'published';
  const staging = await stage();
  const ours = await stat(staging);
  refuseCancelled();
  // Only now, when nothing but one step is left to do.
  const seen = await fileStamp(path);
  const actual = await actualHash(path);
  if (actual === desired) return 'published';
  if (expectedHash !== undefined) {
    if (actual !== expectedHash) return 'conflict';
    refuseCancelled();
    if (!(await replace(staging, path, expectedHash, desired, seen))) return 'conflict';
  } else {
    refuseCancelled();
    try {
      await linkOrCopy(staging, path);
    } catch (error) {
      if (!hasCode(error, 'EEXIST')) throw error;
      return (await actualHash(path)) === desired ? 'published' : 'conflict';
    }
    await removeSecondName(staging, path);
  }
  await syncDirectory(path);
  const theirs = await stat(path).catch(() => undefined);
  // Somebody may have saved since.
  const isOurs = theirs?.ino === ours.ino && theirs.mtimeMs === ours.mtimeMs && theirs.size === ours.size;
  if (isOurs) written?.(observationOf(theirs));
  return 'published';
}

/**
 * Puts the staged file in the place of one that holds `expectedHash`. Somebody may save between the looking and the
 * replacing, so the old file is taken away under a hidden name first, and looked at once more when the new one is there.
 * After a crash in between, `returnTaken` brings it back.
 */
async function replace(
  staged: string,
  path: string,
  expectedHash: string,
  stagedHash: string,
  seen?: string,
): Promise<boolean> {
  const taken = hiddenName(path, takenMark);
  // Nothing else gets a turn between these, so nobody finds the file missing for longer than a moment. Who saved since the
  // file was looked at is found out before anything moves: an editor that reads it now would get our text for his.
  try {
    if (seen !== undefined && stampOf(statSync(path, { bigint: true })) !== seen) return false;
    renameSync(path, taken);
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return false;
    throw error;
  }
  const isReplaced = takePlace(staged, path, taken);
  const takenHash = await actualHash(taken);
  if (takenHash === expectedHash) {
    // Both are second names of what is kept elsewhere; one that can't be removed now does no harm.
    await rm(taken).catch(() => undefined);
    if (isReplaced) await rm(staged, { force: true }).catch(() => undefined);
    return isReplaced;
  }
  // It was their text. It goes back, unless they have saved once more by now.
  const kept = hiddenName(path);
  await rename(taken, kept);
  if (isReplaced && takenHash !== undefined) await replace(kept, path, stagedHash, takenHash);
  return false;
}

/** Answers false when somebody saved in that very moment; what was taken is older then. */
function takePlace(staged: string, path: string, taken: string): boolean {
  try {
    linkSync(staged, path);
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return false;
    // A file system without second names can only do it the plain way.
    renameSync(refusesLinks(error) ? staged : taken, path);
    if (!refusesLinks(error)) throw error;
  }
  return true;
}

const takenMark = '.taken';
const maxNameBytes = 255;

/** A name beside the file that listings hide. */
function hiddenName(path: string, mark = '', id: string = randomUUID()): string {
  const ending = `${mark}.corvelane-${id}.tmp`;
  const letters = Array.from(basename(path));
  while (Buffer.byteLength(letters.join('') + ending) > maxNameBytes) letters.pop();
  return join(dirname(path), letters.join('') + ending);
}

/**
 * Puts back the files that were taken away when a crash came. Until then their names look free. Answers false when the
 * folder isn't there to be looked at.
 */
export async function returnTaken(files: FilesContext, id: string): Promise<boolean> {
  const matter = await files.store.get(id);
  const root = workingFolder(files.store, matter);
  if (matter.projectPath !== undefined && !(await isFolder(root))) return false;
  const paths = (matter.files ?? []).flatMap(({ relativePath }) => relativePath ?? []).map((path) => join(root, path));
  for (const folder of new Set(paths.map((path) => dirname(path)))) {
    for (const name of await readdir(folder).catch(() => [])) {
      const [, id] = /\.taken\.corvelane-([0-9a-f-]{36})\.tmp$/.exec(name) ?? [];
      if (id === undefined) continue;
      const taken = join(folder, name);
      const path = paths.find((path) => hiddenName(path, takenMark, id) === taken);
      if (path !== undefined && !(await exists(path))) await linkOrCopy(taken, path);
      // Without the mark it is only kept: a file that somebody deletes later must not come back.
      await rename(taken, hiddenName(path ?? taken));
    }
  }
  return true;
}

/** Copies a file from elsewhere to a free name of the case folder, where it appears only when it is complete. */
export async function copyIntoFolder(source: string, target: string): Promise<void> {
  const staging = hiddenName(target);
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
  options?: PublishOptions,
): Promise<boolean> {
  const outcome = await publishWorkingVersion(path, bytes, expectedHash, cancelled, options);
  if (outcome === 'conflict' && expectedHash === undefined) {
    throw new Error('工作文件名已被其他内容占用，原文件未覆盖。');
  }
  return outcome === 'published';
}

/** A file to open for one version: the working file itself, when it is that version, else a copy. */
export async function workingPath(files: FilesContext, id: string, ref: OpenFileRef): Promise<string> {
  const { matter, file, version, path } = await locate(files, id, ref);
  const isLive =
    matter.projectPath !== undefined &&
    filesByPath(matter.files).get(file.relativePath ?? '') === file &&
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
  files: FilesContext,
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

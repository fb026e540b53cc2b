import { constants } from 'node:fs';
import { chmod, copyFile, link, mkdir, stat, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { hasCode } from '../../../base/has-code.ts';
import { patiently } from '../../../base/patiently.ts';
import { flushFile } from '../../../base/replace-file.ts';
import { actualHash, resolveExistingWorkspacePath, resolveWorkspacePath } from '../../../base/workspace-paths.ts';
import { exists, type FileIdentity, fileIdentity, refusesLinks, same } from '../record/file-identity.ts';
import { fileStamp } from '../record/json-file-cache.ts';
import { isOpenElsewhere } from './open-elsewhere.ts';

/** The files of a case folder, looked at before and while they change places. Paths are relative to the folder. */

/** A name that all systems take, and none that git or this program use for themselves. */
export function isPlainName(name: string): boolean {
  return (
    name !== '' &&
    !/^\.\.?$/.test(name) &&
    !/^\.git$/i.test(name) &&
    !/^\.corvelane-/i.test(name) &&
    // oxlint-disable-next-line no-control-regex -- control characters are refused
    !/[<>:"|?*\u0000-\u001f]/.test(name) &&
    !/[. ]$/.test(name) &&
    !/^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i.test(name)
  );
}

export function validateRelative(value: unknown): string {
  if (typeof value !== 'string' || !value.trim() || value.length > 2000 || /^(\/|[a-z]:)/i.test(value)) {
    throw new Error('目标须为项目内的相对文件路径');
  }
  const parts = value.replaceAll('\\', '/').split('/');
  if (!parts.every(isPlainName)) throw new Error('目标包含不安全或跨平台不可用的名称');
  return parts.join('/');
}

interface FoundFile {
  /** With all links resolved. */
  path: string;
  identity: FileIdentity;
}

/** A regular file of the folder; nothing when no entry is there. */
export async function findFile(root: string, path: string): Promise<FoundFile | undefined> {
  const entry = await exists(join(root, path));
  if (!entry) return undefined;
  if (entry.isSymbolicLink()) throw new Error('不能移动符号链接，请选择项目内的普通文件');
  try {
    const real = await resolveExistingWorkspacePath(root, path);
    if (!entry.isFile()) throw new Error('只支持项目内的普通文件');
    return { path: real, identity: fileIdentity(entry) };
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

export async function present(root: string, path: string): Promise<(FoundFile & { hash: string }) | undefined> {
  const file = await findFile(root, path);
  const hash = file && (await actualHash(file.path));
  return hash === undefined ? undefined : { ...file!, hash };
}

/** Fails when the nearest existing folder above the path lies outside the root. */
export async function checkParent(root: string, path: string): Promise<void> {
  for (let folder = dirname(resolveWorkspacePath(root, path)); ; folder = dirname(folder)) {
    try {
      await resolveExistingWorkspacePath(root, folder);
      return;
    } catch (error) {
      if (!hasCode(error, 'ENOENT', 'ENOTDIR') || folder === resolveWorkspacePath(root, '.')) throw error;
    }
  }
}

export const sourceMissing = '源文件不存在，请刷新文件列表';
/** Whoever saves there would find no file any more at the place that the other program knows. */
export const openElsewhere = '文件正在其他程序中打开，请在那里保存并关闭后再移动';

/** Why a file can't go from one place to the other; nothing when it can. */
export async function destinationConflict(root: string, from: string, to: string): Promise<string | undefined> {
  await checkParent(root, to);
  const source = await findFile(root, from);
  if (!source) return sourceMissing;
  if (await isOpenElsewhere(join(root, from))) return openElsewhere;
  const target = await findFile(root, to);
  if (!target) return undefined;
  // Where letter case doesn't count, the file itself answers to its new name.
  const isNewCase = from.toLowerCase() === to.toLowerCase() && same(source.identity, target.identity);
  return isNewCase && process.platform !== 'linux' ? undefined : '目标位置已有文件，请选择其他名称';
}

/** Makes a folder with all those above it, and says the real reason when that fails. */
export async function makeFolder(path: string): Promise<void> {
  try {
    await mkdir(path, { recursive: true });
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) throw error;
    // So Node speaks of a folder on a read-only disk. Only the first one that is missing tells why.
    let missing = path;
    while (dirname(missing) !== missing && !(await exists(dirname(missing)))) missing = dirname(missing);
    await mkdir(missing);
    await mkdir(path, { recursive: true });
  }
}

/** Copies a file to a name that must be free. The copy can be written to, as one from a disc could not, and is flushed. */
export async function copyFlushed(source: string, target: string): Promise<void> {
  // Where the file system can let both share their bytes until one changes, this takes neither time nor room.
  await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  await chmod(target, (await stat(target)).mode | 0o200);
  await flushFile(target);
}

/** Gives a complete file a second name, which must be free; a copy, where the file system has no second names. */
export async function linkOrCopy(source: string, target: string): Promise<void> {
  try {
    await patiently(() => link(source, target));
  } catch (error) {
    if (!refusesLinks(error)) throw error;
    await copyFlushed(source, target);
  }
}

/**
 * Removes the hidden name under which a file waited, once it is only a second name of the file at its place: whoever gets
 * the folder would find it there, and later an older text than the file's own.
 */
export async function removeSecondName(hidden: string, path: string): Promise<void> {
  try {
    const [one, other] = [await exists(hidden), await exists(path)];
    if (one && other && same(fileIdentity(one), fileIdentity(other))) await patiently(() => unlink(hidden));
  } catch {
    // The file is where it belongs; a name that can't be removed now does no harm.
  }
}

/** Removes a file that was put into the case folder and couldn't be registered, unless somebody wrote to it since. */
export async function takeBack(path: string, stamp: string | undefined): Promise<void> {
  if (stamp !== undefined && (await fileStamp(path)) === stamp)
    await patiently(() => unlink(path)).catch(console.error);
}

/** What a person can do about a file error. */
export function errorText(error: unknown): string {
  if (hasCode(error, 'EACCES', 'EPERM', 'EBUSY')) {
    return '文件无法移动，请关闭占用它的编辑器或检查目录权限；已有内容和恢复副本仍保留';
  }
  if (hasCode(error, 'EEXIST', 'EISDIR', 'ENOTDIR')) {
    return '目标位置被其他文件或目录占用，请选择其他位置；已有内容未覆盖';
  }
  if (hasCode(error, 'ENOSPC')) return '磁盘空间不足，请释放空间后重试；文件版本和已完成的整理记录仍保留';
  return error instanceof Error ? error.message : String(error);
}

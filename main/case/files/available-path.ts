import { mkdir, opendir, stat } from 'node:fs/promises';
import { join, posix, relative } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Matter } from '../../../common/case.ts';
import { hasCode } from '../../../base/has-code.ts';
import { resolveExistingWorkspacePath, resolveWorkspacePath } from '../../../base/workspace-paths.ts';
import { readDrives } from '../../store/drive-of.ts';
import { exists, portable, safeName } from '../record/file-identity.ts';
import { checkParent, makeFolder } from './folder-entries.ts';
import type { MatterStore } from '../record/matter-store.ts';

export interface AvailablePath {
  path: string;
  relativePath: string;
}

/** Where a case's files lie: in its folder, or beside its record as long as it has none. */
export function workingFolder(store: MatterStore, matter: Pick<Matter, 'id' | 'projectPath'>): string {
  return matter.projectPath ?? join(store.directory(matter.id), 'workspace');
}

/** Why nothing can be read or written in the case folder now, if that is so. */
export async function folderProblem({ projectPath }: Pick<Matter, 'projectPath'>): Promise<string | undefined> {
  if (projectPath === undefined) return undefined;
  const state = await stateOf(projectPath);
  if (state === 'there') return undefined;
  if (state !== 'forbidden') {
    return `无法访问案件文件夹：${projectPath}。它可能已被移动或删除，或者所在磁盘未连接。`;
  }
  const isMac = process.platform === 'darwin';
  return isMac
    ? `系统不允许本程序读取案件文件夹：${projectPath}。请在“系统设置 › 隐私与安全性 › 文件与文件夹”中允许，然后重新打开本程序。`
    : `系统不允许本程序读取案件文件夹：${projectPath}。请检查该文件夹的访问权限。`;
}

/** Which of these folders were moved or deleted. Of one that can't be asked now, and of those behind it, nobody knows. */
export async function goneFolders(folders: readonly string[]): Promise<ReadonlySet<string>> {
  const gone = new Set<string>();
  // One after the other, since all of them may lie on a drive that doesn't answer.
  for (const folder of folders) {
    const state = await stateOf(folder);
    if (state === 'silent') break;
    if (state === 'gone') gone.add(folder);
  }
  return gone;
}

/**
 * Tells a folder from every other one, also after it was renamed or moved; nothing where the system can't, or the folder
 * can't be asked now. A number alone is given to the next folder when one is deleted.
 */
export async function folderIdentity(folder: string): Promise<string | undefined> {
  if ((await stateOf(folder)) !== 'there') return undefined;
  const { ino, birthtimeNs } = await stat(folder, { bigint: true });
  return ino > 0n && birthtimeNs > 0n ? `${ino}:${birthtimeNs}` : undefined;
}

/** The same of many, by their paths. Where one folder doesn't answer, the others on its drive aren't asked. */
export async function folderIdentities(folders: readonly string[]): Promise<ReadonlyMap<string, string>> {
  const identities = new Map<string, string>();
  const driveOf = await readDrives();
  const silentDrives = new Set<string>();
  for (const folder of folders) {
    const identity = silentDrives.has(driveOf(folder)) ? undefined : await folderIdentity(folder);
    if (identity !== undefined) identities.set(folder, identity);
    else if (silent.has(folder)) silentDrives.add(driveOf(folder));
  }
  return identities;
}

type FolderState = 'there' | 'gone' | 'forbidden' | 'silent';

const PATIENCE_MS = 5000;
/** Folders whose drives don't answer. Each look there keeps one of the program's few threads until they do. */
const silent = new Set<string>();

async function stateOf(folder: string): Promise<FolderState> {
  if (silent.has(folder)) return 'silent';
  const look = readState(folder).finally(() => silent.delete(folder));
  const state = await Promise.race([look, delay(PATIENCE_MS, 'silent' as const, { ref: false })]);
  if (state === 'silent') silent.add(folder);
  return state;
}

async function readState(folder: string): Promise<FolderState> {
  try {
    // Some systems show a folder to programs that may not look into it: it would pass for an empty one.
    await (await opendir(folder)).close();
    return 'there';
  } catch (error) {
    return hasCode(error, 'EACCES', 'EPERM') ? 'forbidden' : 'gone';
  }
}

/**
 * Answers false when the disk takes nothing now. Whoever writes there makes the folder then; meanwhile a draft for a court's
 * disc or a full one is registered, and can be read and sent.
 */
async function makeFolderNow(folder: string): Promise<boolean> {
  try {
    await makeFolder(folder);
    return true;
  } catch (error) {
    if (hasCode(error, 'EACCES', 'EPERM', 'EROFS', 'ENOSPC', 'EDQUOT')) return false;
    throw error;
  }
}

/**
 * A name close to the desired one that is free now, and that nobody else is to get. Whoever writes there must still refuse
 * to replace anything.
 */
export async function availablePath(
  store: MatterStore,
  matter: Matter,
  desired: string,
  isPromised: (relativePath: string) => boolean = () => false,
): Promise<AvailablePath> {
  const root = workingFolder(store, matter);
  const folder = resolveWorkspacePath(root, posix.dirname(portable(desired)));
  // A folder made anew in the place of an unplugged drive would be covered by it later, with all that was written there.
  const problem = await folderProblem(matter);
  if (problem !== undefined) throw new Error(problem);
  if (matter.projectPath === undefined) await mkdir(root, { recursive: true });
  await checkParent(root, join(folder, 'any'));
  if (await makeFolderNow(folder)) await resolveExistingWorkspacePath(root, folder);

  const name = safeName(posix.basename(portable(desired)));
  const extension = posix.extname(name);
  const stem = name.slice(0, name.length - extension.length);
  for (let number = 0; number < 10_000; number++) {
    const path = join(folder, number === 0 ? name : `${stem} (${number})${extension}`);
    const relativePath = portable(relative(root, path));
    if (!isPromised(relativePath) && !(await exists(path))) return { path, relativePath };
  }
  throw new Error('文件名冲突过多，请调整名称');
}

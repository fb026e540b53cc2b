import { lstat, readdir, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { readRegularFile } from './read-regular-file.ts';
import { isInside } from './workspace-paths.ts';

/** A checkout and where git keeps what belongs to it. All are real paths. */
export interface Repository {
  top: string;
  gitFolder: string;
  /** What all checkouts of one repository share. */
  commonFolder: string;
}

/**
 * The repository that a folder belongs to, found without starting git and without reading any settings: those of a
 * received folder may send git to files of the lawyer's. Such a folder is refused unless it is `trusted`.
 */
export async function findRepository(folder: string, { trusted = false } = {}): Promise<Repository | undefined> {
  for (let top = await realpath(folder); ; top = dirname(top)) {
    const found = await repositoryAt(top);
    if (found) {
      if (!trusted) await refuseForeign(found);
      return found;
    }
    if (top === dirname(top)) return undefined;
  }
}

const looks = new Map<string, Promise<Repository | undefined>>();

/** Hundreds of projects are looked at together, and most lie in one folder: who asks meanwhile gets the same answer. */
function repositoryAt(top: string): Promise<Repository | undefined> {
  const running = looks.get(top);
  if (running) return running;
  const look = lookAt(top).finally(() => looks.delete(top));
  looks.set(top, look);
  return look;
}

async function lookAt(top: string): Promise<Repository | undefined> {
  const place = join(top, '.git');
  const stats = await lstat(place).catch(() => undefined);
  if (!stats) return undefined;
  const named = stats.isFile() ? await readLine(place, 'gitdir: ') : place;
  const gitFolder = named && (await realpath(resolve(top, named)).catch(() => undefined));
  // An empty folder of this name is none to git, either.
  if (!gitFolder || !(await lstat(join(gitFolder, 'HEAD')).catch(() => undefined))) return undefined;
  const shared = await readLine(join(gitFolder, 'commondir'));
  return { top, gitFolder, commonFolder: shared ? await realpath(resolve(gitFolder, shared)) : gitFolder };
}

async function refuseForeign(repository: Repository): Promise<void> {
  const { top, gitFolder, commonFolder } = repository;
  const isOwn = [gitFolder, commonFolder].every((folder) => isInside(top, folder));
  if (!isOwn && !(await isKnownThere(repository))) throw new Error('Path escapes workspace');
  for (const folder of new Set([gitFolder, commonFolder])) await refuseLinksOut(folder, [top, gitFolder, commonFolder]);
  // It may also name another repository's store as a part of its own.
  const stores = await readRegularFile(join(commonFolder, 'objects', 'info', 'alternates')).catch(() => '');
  if (stores.toString().trim() !== '') throw new Error('Path escapes workspace');
}

/** A repository that lies elsewhere knows its checkouts: a folder can name it, but can't make it agree. */
async function isKnownThere({ top, gitFolder, commonFolder }: Repository): Promise<boolean> {
  const place = join(top, '.git');
  if (commonFolder !== gitFolder) {
    if (dirname(gitFolder) !== join(commonFolder, 'worktrees')) return false;
    const back = await readLine(join(gitFolder, 'gitdir'));
    return back !== undefined && (await realpath(resolve(gitFolder, back)).catch(() => undefined)) === place;
  }
  // That of a repository inside another one names its folder in its settings.
  const settings = await readRegularFile(join(gitFolder, 'config')).catch(() => '');
  const back = /^\s*worktree\s*=\s*"?(.+?)"?\s*$/m.exec(settings.toString())?.[1];
  return back !== undefined && (await realpath(resolve(gitFolder, back)).catch(() => undefined)) === top;
}

/** Programs that never run, other repositories, and files named after their contents, of which there are thousands. */
const passedOver = /^(hooks|modules|lfs|annex|pack|[0-9a-f]{2})$/;

/** Git would read or write what a link leads to as if it were its own, and wait for a pipe. */
async function refuseLinksOut(folder: string, allowed: readonly string[]): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink() && entry.name !== 'hooks') {
      const target = await realpath(path).catch(() => undefined);
      if (!target || !allowed.some((root) => isInside(root, target))) throw new Error('Path escapes workspace');
    } else if (entry.isFIFO() || entry.isCharacterDevice()) throw new Error(`${path} is no ordinary file.`);
    else if (entry.isDirectory() && !passedOver.test(entry.name)) await refuseLinksOut(path, allowed);
  }
}

async function readLine(path: string, start = ''): Promise<string | undefined> {
  const text = await readRegularFile(path, 64 * 1024).catch(() => undefined);
  const line = text?.toString().trim();
  return line?.startsWith(start) ? line.slice(start.length) : undefined;
}

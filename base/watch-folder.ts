import { type FSWatcher, watch } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { hasCode } from './has-code.ts';

export interface FolderWatcher {
  close(): void;
}

interface FolderListener {
  /** Says of a folder, by its name and its whole path, that it is left out, with all that lies in it. */
  isIgnored?: (name: string, path: string) => boolean;
  /** Says of the name of a file that its coming and going is no change. */
  isPassing?: (name: string) => boolean;
  /** Something changed, wherever it was: look at the whole folder soon. */
  onChange: () => void;
  /** The folder is gone, or can't be watched any longer. Called at most once, and not after `close`. */
  onEnd: (reason?: unknown) => void;
}

/**
 * Watches a folder with all folders in it. Fails when that can't be begun.
 *
 * Linux has no watch for a tree, and the one that Node builds there loses a file for ever once a program saved it by
 * renaming, as office programs do. There each folder gets a watch of its own.
 */
export function watchFolder(root: string, listener: FolderListener): FolderWatcher {
  return process.platform === 'linux' ? watchEachFolder(root, listener) : watchTree(root, listener);
}

function watchTree(root: string, { isIgnored, isPassing, onChange, onEnd }: FolderListener): FolderWatcher {
  const watcher = watch(root, { recursive: true, persistent: false }, (_, name) => {
    const parts = name?.split(sep) ?? [];
    const isLeftOut = parts.some((part, index) => isIgnored?.(part, join(root, ...parts.slice(0, index + 1))));
    if (isLeftOut || (name !== null && isPassing?.(basename(name)))) return;
    onChange();
  });
  watcher.once('error', (error) => {
    watcher.close();
    onEnd(error);
  });
  return watcher;
}

function watchEachFolder(root: string, { isIgnored, isPassing, onChange, onEnd }: FolderListener): FolderWatcher {
  const watchers = new Map<string, FSWatcher>();
  let isClosed = false;

  function close(): void {
    isClosed = true;
    for (const watcher of watchers.values()) watcher.close();
    watchers.clear();
  }

  function end(reason?: unknown): void {
    if (isClosed) return;
    close();
    onEnd(reason);
  }

  function forget(folder: string): void {
    for (const [path, watcher] of watchers) {
      if (path !== folder && !path.startsWith(folder + sep)) continue;
      watcher.close();
      watchers.delete(path);
    }
  }

  function add(folder: string): void {
    const watcher = watch(folder, { persistent: false }, (event, name) => {
      if (name !== null && isPassing?.(name)) return;
      onChange();
      if (event === 'rename') void follow(folder, name).catch(end);
    });
    watcher.once('error', end);
    watchers.set(folder, watcher);
  }

  /** A name has come or gone. The listing begins after the watch, so nothing made in between is lost. */
  async function follow(parent: string, name: string | null): Promise<void> {
    // A folder that goes says so under its own name. There may be another one in its place already.
    const isOwn = parent === root && (name === null || name === basename(root));
    if (isOwn) {
      const there = await identityOf(root);
      // It may have gone before it was looked at for the first time.
      if (there === undefined || there !== (await watched)) return end();
    }
    if (name === null) return;
    const path = join(parent, name);
    if (isIgnored?.(name, path)) return;
    const isThere = await isFolder(path);
    if (isClosed) return;
    // Under the same name there may be another folder than before.
    forget(path);
    if (isThere) await include(path);
  }

  async function include(folder: string): Promise<void> {
    try {
      add(folder);
    } catch (error) {
      // It may be closed to this user, or gone again; then nobody reads it either.
      if (hasCode(error, 'EACCES', 'EPERM') || !(await isFolder(folder))) return;
      throw error;
    }
    await includeFoldersOf(folder);
  }

  async function includeFoldersOf(folder: string): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (isClosed) return;
      const path = join(folder, entry.name);
      if (entry.isDirectory() && !isIgnored?.(entry.name, path)) await include(path);
    }
    if (entries.length > 0) onChange();
  }

  add(root);
  const watched = identityOf(root);
  includeFoldersOf(root).catch(end);
  return { close };
}

/** Nothing when no folder is there. */
async function identityOf(folder: string): Promise<string | undefined> {
  const stats = await stat(folder, { bigint: true }).catch(() => undefined);
  return stats?.isDirectory() ? `${stats.dev}:${stats.ino}` : undefined;
}

/** Links don't count: what they lead to lies elsewhere. */
async function isFolder(path: string): Promise<boolean> {
  return lstat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}

import type { WorkspaceDirectoryEntry } from '../../../common/workspace-files.ts';
import type { Listings } from './use-folder-listings.ts';

/** Paths of a project folder have "/" between their parts; the folder itself is the empty path. */

export const parentOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')));

export const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1);

export const inFolder = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name);

const isWithin = (path: string, folder: string): boolean => path === folder || path.startsWith(`${folder}/`);

/** Where a path lies after `from`, which it is or lies in, has become `to`. */
export const afterMove = (path: string, from: string, to: string): string =>
  isWithin(path, from) ? to + path.slice(from.length) : path;

/** The folders around a file, the outermost first. */
export function ancestorsOf(path: string): string[] {
  const folders = path.split('/').slice(0, -1);
  return folders.map((_name, index) => folders.slice(0, index + 1).join('/'));
}

/** The known folders that an entry could be moved to: not itself, what it contains, or where it is already. */
export function moveTargets(listings: Listings, path: string): string[] {
  const known = [...listings.values()]
    .flatMap(({ entries = [] }) => entries)
    .flatMap((entry) => (entry.kind === 'directory' ? [entry.path] : []));
  return [...new Set(['', ...known])].filter((folder) => !isWithin(folder, path) && folder !== parentOf(path));
}

/** One line of the tree as it is shown. */
export type TreeLine = { level: number } & (
  | { kind: 'entry'; entry: WorkspaceDirectoryEntry; expanded: boolean }
  | { kind: 'loading' | 'empty'; folder: string }
  | { kind: 'error'; folder: string; message: string }
);

export function treeLines(listings: Listings, expanded: readonly string[]): TreeLine[] {
  const open = new Set(expanded);
  const linesOf = (folder: string, level: number): TreeLine[] => {
    const { entries, error } = listings.get(folder) ?? {};
    const lines: TreeLine[] = [];
    if (!entries && !error) lines.push({ kind: 'loading', folder, level });
    if (error) lines.push({ kind: 'error', folder, level, message: error });
    if (entries?.length === 0) lines.push({ kind: 'empty', folder, level });
    for (const entry of entries ?? []) {
      const isOpen = entry.kind === 'directory' && open.has(entry.path);
      lines.push({ kind: 'entry', entry, expanded: isOpen, level });
      if (isOpen) lines.push(...linesOf(entry.path, level + 1));
    }
    return lines;
  };
  return linesOf('', 1);
}

export interface FileTreeNode {
  name: string;
  /** From the top of the folder. */
  path: string;
  kind: 'directory' | 'file';
  children: readonly FileTreeNode[];
}

/** Folders come first, then files, each by name. A folder and a file of the same name are two. */
export function buildFileTree(paths: readonly string[]): readonly FileTreeNode[] {
  interface Folder {
    folders: Map<string, Folder>;
    files: Set<string>;
  }
  const newFolder = (): Folder => ({ folders: new Map(), files: new Set() });
  const top = newFolder();
  for (const path of paths) {
    const parts = path.split('/').filter(Boolean);
    const file = parts.pop();
    if (file === undefined) continue;
    let folder = top;
    for (const part of parts) {
      const next = folder.folders.get(part) ?? newFolder();
      folder.folders.set(part, next);
      folder = next;
    }
    folder.files.add(file);
  }

  const byName = new Intl.Collator().compare;
  const nodesOf = ({ folders, files }: Folder, parent: string): FileTreeNode[] => [
    ...[...folders]
      .sort(([one], [other]) => byName(one, other))
      .map(([name, folder]): FileTreeNode => {
        const path = parent + name;
        return { name, path, kind: 'directory', children: nodesOf(folder, `${path}/`) };
      }),
    ...[...files].sort(byName).map((name): FileTreeNode => ({ name, path: parent + name, kind: 'file', children: [] })),
  ];
  return nodesOf(top, '');
}

/** The rows of a tree whose folders are all open. */
export function treeRows(nodes: readonly FileTreeNode[], level = 1): { node: FileTreeNode; level: number }[] {
  const rows: { node: FileTreeNode; level: number }[] = [];
  for (const node of nodes) {
    rows.push({ node, level });
    for (const row of treeRows(node.children, level + 1)) rows.push(row);
  }
  return rows;
}

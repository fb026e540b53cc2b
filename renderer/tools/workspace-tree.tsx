/*
 * Draws file paths as a tree with every folder open. The paths become a flat list of rows, and
 * `WindowedRows` asks for each row by its index. Folders are plain rows without any action; files
 * are buttons that hand their path to the owner's callbacks. No state is held here: the selected
 * path comes in from the owner.
 */
import { useMemo, type CSSProperties } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { FileIcon, FolderIcon } from '../ui/icons.tsx';
import { WindowedRows } from '../ui/windowed-rows.tsx';
import { buildFileTree, treeRows } from './file-tree.ts';

interface WorkspaceTreeProps {
  files: readonly string[];
  selectedPath: string | undefined;
  onSelect: (path: string) => void;
  onOpen: (path: string) => void;
  onReveal: (path: string) => void;
}

/** All files of one folder, with every folder in it open. */
export function WorkspaceTree({ files, selectedPath, onSelect, onOpen, onReveal }: WorkspaceTreeProps) {
  const { t } = useI18n();
  // Built again only when `files` is another array, so an owner that passes a new array at every
  // drawing pays for the whole tree each time.
  const rows = useMemo(() => treeRows(buildFileTree(files)), [files]);
  if (rows.length === 0) return <p className="empty">{t('No indexed files')}</p>;
  return (
    <WindowedRows rowSelector="button.tree-row" count={rows.length}>
      {(index) => {
        const { node, level } = rows[index]!;
        const { kind, name, path } = node;
        const place = { '--level': level } as CSSProperties;
        // The slash at the end keeps a folder's key apart from that of a file.
        if (kind === 'directory')
          return (
            <div key={`${path}/`} className="tree-row" style={place}>
              <FolderIcon />
              <span className="one-line">{name}</span>
            </div>
          );
        // A double click is also two clicks, so `onSelect` runs before `onOpen`.
        return (
          <button
            key={path}
            type="button"
            className="tree-row"
            style={place}
            aria-current={path === selectedPath || undefined}
            title={t('Double-click to open · Right-click to show in Finder')}
            onClick={() => onSelect(path)}
            onDoubleClick={() => onOpen(path)}
            onContextMenu={(event) => {
              // Keeps the platform's own context menu from opening.
              event.preventDefault();
              onReveal(path);
            }}
          >
            <FileIcon />
            <span className="one-line">{name}</span>
          </button>
        );
      }}
    </WindowedRows>
  );
}

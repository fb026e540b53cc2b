/*
 * Draws one entry as a button with the treeitem role and no handlers of its own. A directory tells
 * assistive technology whether it is expanded, anything else whether it is selected. Through
 * `memo`, a row with unchanged props is skipped when the mark or the tab stop moves elsewhere.
 */
import { memo, type CSSProperties } from 'react';
import type { WorkspaceDirectoryEntry } from '../../../common/workspace-files.ts';
import { FileIcon, FolderIcon } from '../../ui/icons.tsx';

interface TreeRowProps {
  entry: WorkspaceDirectoryEntry;
  level: number;
  expanded: boolean;
  selected: boolean;
  /** The row that the Tab key reaches. */
  isTabStop: boolean;
  isDropTarget: boolean;
  /**
   * Off while a change runs. A symlink cannot be dragged even when this is on.
   */
  canDrag: boolean;
}

/** What is done with a row is handled by the tree around it, which finds it by `data-path`. */
export const TreeRow = memo(function TreeRow(props: TreeRowProps) {
  const { entry, level, expanded } = props;
  const isFolder = entry.kind === 'directory';
  return (
    <button
      type="button"
      role="treeitem"
      className={props.isDropTarget ? 'tree-row is-drop-target' : 'tree-row'}
      style={levelStyle(level)}
      aria-label={entry.name}
      aria-level={level}
      aria-expanded={isFolder ? expanded : undefined}
      aria-selected={isFolder ? undefined : props.selected}
      tabIndex={props.isTabStop ? 0 : -1}
      title={entry.path}
      data-path={entry.path}
      draggable={props.canDrag && entry.kind !== 'symlink'}
    >
      <span aria-hidden="true">{isFolder && (expanded ? '⌄' : '›')}</span>
      {isFolder ? <FolderIcon /> : <FileIcon />}
      <span className="one-line">{entry.name}</span>
      {entry.kind === 'symlink' && <span aria-hidden="true">↗</span>}
    </button>
  );
});

/**
 * The cast is needed because `CSSProperties` does not know custom properties. Message lines use
 * this too, so they carry the level of their folder's entries.
 */
export const levelStyle = (level: number): CSSProperties => ({ '--level': level }) as CSSProperties;

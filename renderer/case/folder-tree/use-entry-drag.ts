/*
 * Supplies the drag handlers for the tree and the folder that would receive a drop. A dragged row
 * carries its project, path and kind as JSON under a type of its own, and that type decides
 * whether a drag concerns the tree. Dropping reads the JSON back and calls `onDrop` only for a
 * file of the same project. The move itself is left to the caller.
 */
import { useState, type DragEvent } from 'react';
import { isRecord, parseJson } from '../../../common/read-json.ts';
import type { WorkspaceDirectoryEntry } from '../../../common/workspace-files.ts';
import { workspaceFileDragType } from '../case-resource.ts';
import { parentOf } from './folder-paths.ts';

interface EntryDragOptions {
  workspaceId: string;
  /** The entry below the pointer, if it is over a row. */
  entryAt: (target: EventTarget) => WorkspaceDirectoryEntry | undefined;
  onDrop: (path: string, folder: string) => void;
  onUnreadable: () => void;
}

/** Rows are dragged into folders, and out to the open documents. */
export function useEntryDrag({ workspaceId, entryAt, onDrop, onUnreadable }: EntryDragOptions) {
  const [dropFolder, setDropFolder] = useState<string>();

  // Over 'Letters/a.txt' this is 'Letters', over a directory the directory itself, and beside the
  // rows ''.
  const folderAt = (target: EventTarget) => {
    const entry = entryAt(target);
    return entry && entry.kind !== 'directory' ? parentOf(entry.path) : (entry?.path ?? '');
  };
  // Looks at the types alone, since browsers withhold the data itself until the drop.
  const isOurs = (event: DragEvent) => event.dataTransfer.types.includes(workspaceFileDragType);

  return {
    /** The empty path is the project folder. */
    dropFolder,
    handlers: {
      onDragStart: (event: DragEvent) => {
        const entry = entryAt(event.target);
        if (!entry) return;
        const { path, kind } = entry;
        event.dataTransfer.setData(workspaceFileDragType, JSON.stringify({ workspaceId, path, kind }));
        event.dataTransfer.setData('text/plain', path);
        event.dataTransfer.effectAllowed = 'copyMove';
      },
      onDragOver: (event: DragEvent) => {
        if (!isOurs(event)) return;
        // Without this the browser would not allow a drop here.
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        setDropFolder(folderAt(event.target));
      },
      onDragLeave: (event: DragEvent) => {
        // The event also fires between rows inside the tree. Only leaving it clears the mark, and
        // so does a null target, as when the pointer leaves the window.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDropFolder(undefined);
      },
      onDragEnd: () => setDropFolder(undefined),
      onDrop: (event: DragEvent) => {
        setDropFolder(undefined);
        if (!isOurs(event)) return;
        event.preventDefault();
        const dragged = readDragged(event.dataTransfer.getData(workspaceFileDragType));
        // Unreadable data is reported, but a file from another project is passed over silently.
        if (!dragged) onUnreadable();
        else if (dragged['workspaceId'] === workspaceId && typeof dragged['path'] === 'string')
          onDrop(dragged['path'], folderAt(event.target));
      },
    },
  };
}

function readDragged(text: string): Readonly<Record<string, unknown>> | undefined {
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}

import { useEffect, useMemo, useState, type DragEvent } from 'react';
import { isRecord, parseJson } from '../../../common/read-json.ts';
import { workspaceFileDragType } from '../case-resource.ts';
import type { Edge } from './split-tree.ts';

/** The type under which a dragged tab travels: its id. */
export const tabDragType = 'application/x-corvelane-tab';

export interface DropTarget {
  groupId: string;
  /** Where a new pane would stand; none for the pane itself. */
  edge?: Edge | undefined;
}

export type ResourceDrag = ReturnType<typeof useResourceDrag>;

/** A tab or a file of the folder on its way. Meanwhile every pane lies under a surface, or a Word frame takes the events. */
export function useResourceDrag() {
  const [isDragging, setDragging] = useState(false);
  const [target, setTarget] = useState<DropTarget>();

  useEffect(() => {
    const begin = (event: globalThis.DragEvent) => {
      // Later, because a browser ends a drag whose start changes the page beneath it.
      if (carriesResource(event.dataTransfer)) setTimeout(() => setDragging(true));
    };
    const end = () => {
      setDragging(false);
      setTarget(undefined);
    };
    window.addEventListener('dragstart', begin);
    for (const name of ['dragend', 'drop', 'blur']) window.addEventListener(name, end);
    return () => {
      window.removeEventListener('dragstart', begin);
      for (const name of ['dragend', 'drop', 'blur']) window.removeEventListener(name, end);
    };
  }, []);

  return useMemo(
    () => ({
      isDragging,
      target,
      /** Accepts what is dragged over a pane or a tab. */
      over: (event: DragEvent, at: DropTarget) => {
        if (!carriesResource(event.dataTransfer)) return;
        event.preventDefault();
        event.stopPropagation();
        event.dataTransfer.dropEffect = event.dataTransfer.types.includes(tabDragType) ? 'move' : 'copy';
        setTarget((held) => (held?.groupId === at.groupId && held.edge === at.edge ? held : at));
      },
      leave: (event: DragEvent) => {
        const { relatedTarget } = event;
        if (!(relatedTarget instanceof Node) || !event.currentTarget.contains(relatedTarget)) setTarget(undefined);
      },
      end: () => {
        setDragging(false);
        setTarget(undefined);
      },
    }),
    [isDragging, target],
  );
}

function carriesResource(data: DataTransfer | null): boolean {
  return data !== null && (data.types.includes(tabDragType) || data.types.includes(workspaceFileDragType));
}

/** What was dropped: a tab, or the path of a file of this project. */
export function droppedResource(
  data: DataTransfer,
  workspaceId: string,
): { tabId: string } | { path: string } | undefined {
  const tabId = data.getData(tabDragType);
  if (tabId) return { tabId };
  const file = parseJson(data.getData(workspaceFileDragType));
  if (!isRecord(file) || file['workspaceId'] !== workspaceId || file['kind'] === 'directory') return undefined;
  return typeof file['path'] === 'string' ? { path: file['path'] } : undefined;
}

/** The edge of a pane that a point lies at; left and right come first, so the corners belong to them. */
export function edgeAt({ clientX, clientY }: { clientX: number; clientY: number }, pane: DOMRect): Edge | undefined {
  const x = (clientX - pane.x) / pane.width;
  const y = (clientY - pane.y) / pane.height;
  if (x < 0.18) return 'left';
  if (x > 0.82) return 'right';
  if (y < 0.18) return 'top';
  return y > 0.82 ? 'bottom' : undefined;
}

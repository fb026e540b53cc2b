import { useDraggable } from '@dnd-kit/core';
import { useSortable } from '@dnd-kit/sortable';
import { CSS } from '@dnd-kit/utilities';
import { memo, useMemo, type CSSProperties } from 'react';
import { sessionThreadKey } from './thread-groups.ts';
import { ThreadSessionRow, type ThreadSessionRowProps } from './thread-session-row.tsx';

type DraggableRowProps = Omit<ThreadSessionRowProps, 'style' | 'dragging' | 'dragListeners' | 'ref'>;

// Thin on purpose: every one of these is drawn again while anything is dragged, the rows inside only when they change.
// The toolkit's accessibility attributes are left out; they would call a row disabled that can still be chosen.

export const DraggableThreadRow = memo(function DraggableThreadRow(props: DraggableRowProps) {
  const { thread, moving = false } = props;
  const { setNodeRef, listeners, isDragging } = useDraggable({
    id: `conversation:${sessionThreadKey(thread)}`,
    disabled: thread.session.status === 'running' || moving,
  });
  // It keeps its place; the copy under the pointer moves.
  const style = useDragStyle(undefined, undefined, isDragging);
  return <ThreadSessionRow {...props} ref={setNodeRef} style={style} dragging={isDragging} dragListeners={listeners} />;
});

export function SortablePinnedThreadRow({ id, ...props }: DraggableRowProps & { id: string }) {
  const { thread, moving = false } = props;
  const fixed = thread.session.status === 'running' || moving;
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({
    id,
    disabled: { draggable: fixed, droppable: fixed },
  });
  const style = useDragStyle(CSS.Translate.toString(transform), transition, isDragging);
  return (
    <ThreadSessionRow
      {...props}
      showContext
      ref={setNodeRef}
      style={style}
      dragging={isDragging}
      dragListeners={listeners}
    />
  );
}

/** Undefined at rest, so that rows at rest keep equal props. */
export function useDragStyle(
  transform: string | undefined,
  transition: string | undefined,
  isDragging: boolean,
): CSSProperties | undefined {
  return useMemo(
    () => (transform || isDragging ? { transform, transition, opacity: isDragging ? 0.3 : undefined } : undefined),
    [transform, transition, isDragging],
  );
}

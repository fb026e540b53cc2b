/*
 * Makes one project's section sortable with dnd-kit and leaves its content to
 * WorkspaceGroupContent, which gets the drag listeners for its handle.
 */
import { useSortable } from '@dnd-kit/sortable';
import { CSS } from '@dnd-kit/utilities';
import { memo } from 'react';
import { useDragStyle } from './draggable-thread-rows.tsx';
import { heightUntilSeen, WorkspaceGroupContent, type WorkspaceGroupProps } from './workspace-group.tsx';

/** A project that can be given another place among the projects. */
export const SortableWorkspaceGroup = memo(function SortableWorkspaceGroup({
  draggable,
  ...props
}: WorkspaceGroupProps & { draggable: boolean }) {
  const { id, name } = props.group.rootWorkspace;
  // While its name is edited, the project can neither be dragged nor serve as a drop target, and
  // the handle gets no listeners.
  const isRenamed = props.wsMenu.workspaceRenameId === id;
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({
    id: `project:${id}`,
    disabled: { draggable: isRenamed, droppable: isRenamed },
  });
  // Translate leaves out the scale, which would stretch projects of unequal height.
  const style = useDragStyle(CSS.Translate.toString(transform), transition, isDragging);
  return (
    <section ref={setNodeRef} className="project" aria-label={name} style={{ ...heightUntilSeen(props), ...style }}>
      <WorkspaceGroupContent {...props} dragHandleProps={draggable && !isRenamed ? listeners : undefined} />
    </section>
  );
});

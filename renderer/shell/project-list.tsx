/*
 * Draws the project part of the sidebar inside one drag context: a hint, the pinned threads, the
 * sortable projects, then the groups whose root isn't of kind `primary`. What is being dragged,
 * the order and the drop target come from `drag`, while `wsMenu` says what is collapsed. Projects
 * are drawn in full only as far as `useFirstProjects` allows; the others are empty sections of the
 * expected height. The copy under the pointer is drawn separately in the overlay.
 */
import { DndContext, DragOverlay, PointerSensor, useSensor, useSensors, type DndContextProps } from '@dnd-kit/core';
import { SortableContext, verticalListSortingStrategy } from '@dnd-kit/sortable';
import type { WorktreeRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { headerCollision } from './header-collision.ts';
import { PinnedThreadsSection } from './pinned-threads-section.tsx';
import { SortableWorkspaceGroup } from './sortable-workspace-group.tsx';
import type { ThreadActions } from './thread-actions.ts';
import type { Selection, ThreadEntry, ThreadGroup } from './thread-groups.ts';
import { ThreadSessionRow } from './thread-session-row.tsx';
import { useFirstProjects } from './use-first-projects.ts';
import type { useSidebarDrag } from './use-sidebar-drag.ts';
import { threadMenuWithin, type ThreadMenuController } from './use-thread-menu.ts';
import { projectMenuFor, type WorkspaceMenuState } from './use-workspace-menu.ts';
import { heightUntilSeen, projectHeight, WorkspaceGroupContent, type WorkspaceGroupProps } from './workspace-group.tsx';

interface ProjectListProps extends ThreadActions, Selection {
  /**
   * Read here just for the groups that aren't `primary`. The sortable projects come from
   * `drag.rootGroups` instead, whose order has to match `drag.projectIds`.
   */
  threadGroups: readonly ThreadGroup[];
  pinnedThreads: readonly ThreadEntry[];
  linkedWorktreeByWorkspaceId: ReadonlyMap<string, WorktreeRecord>;
  wsMenu: WorkspaceMenuState;
  threadMenu: ThreadMenuController;
  drag: ReturnType<typeof useSidebarDrag>;
  onNewThread: WorkspaceGroupProps['onNewThread'];
  onNotice: (text: string) => void;
}

/** The sidebar speaks for itself in its own live region. */
const silent: NonNullable<DndContextProps['accessibility']> = {
  restoreFocus: false,
  screenReaderInstructions: { draggable: '' },
  announcements: {
    // Returning undefined leaves the toolkit with nothing to announce. Leaving the handlers out
    // would bring back its default English messages beside the sidebar's own.
    onDragStart: () => undefined,
    onDragOver: () => undefined,
    onDragEnd: () => undefined,
    onDragCancel: () => undefined,
  },
};

/** Kept outside: with new options the toolkit gives every row new listeners, and every row is drawn again. */
const pressesStayClicks = { activationConstraint: { distance: 5 } };

/** The projects with their threads, above them what is pinned. All of it can be dragged. */
export function ProjectList(props: ProjectListProps) {
  const { pinnedThreads, threadMenu, wsMenu, drag, selectedWorkspace } = props;
  const { t } = useI18n();
  // The pointer has to travel 5 pixels before a drag starts. A press that moves 3 pixels is still
  // a click and selects the thread.
  const sensors = useSensors(useSensor(PointerSensor, pressesStayClicks));
  // A worktree is traced back to its root, so with `w2` selected under `w1` this gives `w1`. A
  // workspace without a root stands for itself.
  const currentId = selectedWorkspace?.rootWorkspaceId || selectedWorkspace?.id;
  // The second comparison is for a selected workspace that has a group of its own although it
  // names a root: with `w2` under `w1`, a group for either one counts as current.
  const isCurrent = ({ rootWorkspace: { id } }: ThreadGroup) => id === currentId || id === selectedWorkspace?.id;
  // A project with no entry counts as open.
  const isCollapsed = ({ rootWorkspace: { id } }: ThreadGroup) => wsMenu.collapsedWorkspaces[id] ?? false;
  // Heights and drawing decisions go by index, so `heights[i]` must belong to
  // `drag.rootGroups[i]`. Filtering or sorting one without the other would give placeholders the
  // height of another project.
  const heights = drag.rootGroups.map((group) => projectHeight({ group, collapsed: isCollapsed(group) }));
  // The index is -1 when no group is current, for instance when nothing is selected.
  const { isDrawn, isInView } = useFirstProjects(heights, drag.rootGroups.findIndex(isCurrent));

  // Nothing that changes with another project: each is drawn again only for what it shows.
  const groupProps = (group: ThreadGroup, isShown = true): WorkspaceGroupProps => ({
    group,
    isInView: isShown,
    selectedWorkspace: isCurrent(group) ? selectedWorkspace : undefined,
    selectedSession: isCurrent(group) ? props.selectedSession : undefined,
    linkedWorktree: props.linkedWorktreeByWorkspaceId.get(group.rootWorkspace.id),
    wsMenu: projectMenuFor(wsMenu, group.rootWorkspace.id),
    collapsed: isCollapsed(group),
    archiveOpen: wsMenu.expandedArchivedByWorkspace[group.rootWorkspace.id] ?? false,
    threadMenu: threadMenuWithin(threadMenu, group),
    onArchiveSession: props.onArchiveSession,
    onUnarchiveSession: props.onUnarchiveSession,
    onSelectSession: props.onSelectSession,
    onSetSessionPinned: props.onSetSessionPinned,
    onNewThread: props.onNewThread,
    onNotice: props.onNotice,
    conversationDragActive: Boolean(drag.dragged),
    draggedFromWorkspaceId: drag.dragged?.workspaceId,
    dropTargetWorkspaceId: drag.dropTargetWorkspaceId,
    movingSessionKey: drag.movingSessionKey,
  });

  // A placeholder is a plain section with its expected height, so the list keeps its length, but
  // it can't be dragged or dropped on until it is drawn. Projects get `draggable` only when there
  // are at least two, as one alone has no other place to go. The overlay's project copy turns off
  // `conversationDragActive` and `movingSessionKey`, so it doesn't take on the marks of a
  // conversation drag.
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={headerCollision}
      accessibility={silent}
      onDragStart={drag.onDragStart}
      onDragOver={drag.onDragOver}
      onDragCancel={drag.onDragCancel}
      onDragEnd={drag.onDragEnd}
    >
      <p className={drag.dragged ? 'hint sidebar-hint is-active' : 'hint sidebar-hint'}>
        {t(
          drag.dragged ? 'Choose a project for this conversation' : 'Drag a conversation onto a project to organize it',
        )}
      </p>
      {pinnedThreads.length > 0 && <PinnedThreadsSection {...props} />}
      <SortableContext items={drag.projectIds} strategy={verticalListSortingStrategy}>
        {drag.rootGroups.map((group, index) =>
          isDrawn(index) ? (
            <SortableWorkspaceGroup
              key={group.rootWorkspace.id}
              {...groupProps(group, isInView(index))}
              draggable={drag.rootGroups.length > 1}
            />
          ) : (
            <section key={group.rootWorkspace.id} className="project" style={{ height: heights[index] }} />
          ),
        )}
      </SortableContext>
      {props.threadGroups
        .filter(({ rootWorkspace }) => rootWorkspace.kind !== 'primary')
        .map((group) => (
          <section
            key={group.rootWorkspace.id}
            className="project"
            aria-label={group.rootWorkspace.name}
            style={heightUntilSeen({ group, collapsed: isCollapsed(group) })}
          >
            <WorkspaceGroupContent {...groupProps(group)} />
          </section>
        ))}
      <DragOverlay dropAnimation={null}>
        {drag.dragged && (
          <ThreadSessionRow
            thread={drag.dragged}
            active={false}
            showContext
            overlay
            onAction={ignore}
            onSelect={ignore}
            onTogglePinned={ignore}
          />
        )}
        {drag.draggedProject && (
          // A context of its own: what the copy registers must not take the place of the original.
          <DndContext accessibility={silent}>
            <section className="project is-overlay">
              <WorkspaceGroupContent
                {...groupProps(drag.draggedProject)}
                conversationDragActive={false}
                movingSessionKey={undefined}
              />
            </section>
          </DndContext>
        )}
      </DragOverlay>
    </DndContext>
  );
}

/**
 * Fills the row's handlers in the overlay, where the copy is there just to be seen. As one
 * function outside the component it also keeps its identity between renders.
 */
function ignore(): void {}

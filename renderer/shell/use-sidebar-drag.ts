/*
 * Turns the drag events of the sidebar into one of two kinds of request: moving a conversation to
 * another project, or storing a new order of pinned threads or projects. The prefixes of the ids
 * decide which. A target that starts with "project-drop:" receives a conversation, while "pinned:"
 * and "project:" ids are looked up in the two lists that the hook returns. Along the way it keeps
 * the active id, the project under the pointer, the conversation being moved and a text to
 * announce.
 */
import type { DragEndEvent, DragOverEvent, DragStartEvent } from '@dnd-kit/core';
import { arrayMove } from '@dnd-kit/sortable';
import { useState } from 'react';
import type { MoveConversationInput } from '../../common/requests/threads.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { failureMessage } from '../ui/failure-message.ts';
import type { Translate } from '../ui/i18n.tsx';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import { sessionKeyFromDragId } from './header-collision.ts';
import { sameMembers, sessionThreadKey, type ThreadEntry, type ThreadGroup } from './thread-groups.ts';

interface SidebarDragOptions {
  threadGroups: readonly ThreadGroup[];
  pinnedThreads: readonly ThreadEntry[];
  onMoveConversation: (input: MoveConversationInput) => Promise<DesktopAppState>;
  t: Translate;
}

/** Threads onto other projects, pinned threads and projects into another order. */
export function useSidebarDrag(options: SidebarDragOptions) {
  const { threadGroups, pinnedThreads, onMoveConversation, t } = options;
  const { change } = useRequests();
  const [activeId, setActiveId] = useState<string>();
  const [dropTargetWorkspaceId, setDropTarget] = useState<string>();
  const [movingSessionKey, setMovingKey] = useState<string>();
  const [announcement, setAnnouncement] = useState('');

  const rootGroups = threadGroups.filter(({ rootWorkspace }) => rootWorkspace.kind === 'primary');
  // The same handlers receive pinned rows and projects, so the prefix tells the two apart. It is
  // cut off again before an order is sent.
  const pinnedIds = useUnchangedList(pinnedThreads.map((thread) => `pinned:${sessionThreadKey(thread)}`));
  const projectIds = useUnchangedList(rootGroups.map(({ rootWorkspace }) => `project:${rootWorkspace.id}`));
  const dragged = findThread(threadGroups, activeId);

  // Moving to the workspace the thread is already in does nothing, and a running conversation is
  // refused with an announcement alone. A failed request ends as an announcement too, not as a
  // rejection.
  const move = async (thread: ThreadEntry, targetWorkspaceId: string) => {
    if (!targetWorkspaceId || targetWorkspaceId === thread.workspaceId) return;
    const conversation = thread.session.title;
    if (thread.session.status === 'running') {
      setAnnouncement(t('Wait for this conversation to finish before moving it.'));
      return;
    }
    setMovingKey(sessionThreadKey(thread));
    setAnnouncement(t('Moving “{conversation}”…', { conversation }));
    try {
      const { lastError } = await onMoveConversation({
        sourceWorkspaceId: thread.workspaceId,
        sourceSessionId: thread.session.id,
        targetWorkspaceId,
      });
      const project = rootGroups.find(({ rootWorkspace }) => rootWorkspace.id === targetWorkspaceId);
      // The request can succeed and still bring a lastError, which then takes the place of the
      // success message.
      setAnnouncement(
        lastError ||
          t('Moved “{conversation}” to {project}.', { conversation, project: project?.rootWorkspace.name ?? '' }),
      );
    } catch (error) {
      setAnnouncement(t("Couldn't move “{conversation}”: {reason}", { conversation, reason: failureMessage(error) }));
    } finally {
      // Runs after success and failure alike, else the row would stay marked as moving.
      setMovingKey(undefined);
    }
  };

  return {
    activeId,
    dropTargetWorkspaceId,
    movingSessionKey,
    announcement,
    pinnedIds,
    projectIds,
    rootGroups,
    dragged,
    draggedProject: rootGroups.find(({ rootWorkspace }) => `project:${rootWorkspace.id}` === activeId),

    onDragStart: ({ active }: DragStartEvent) => {
      setActiveId(String(active.id));
      if (sessionKeyFromDragId(String(active.id))) setAnnouncement(t('Drag onto a project to move this conversation.'));
    },
    onDragOver: ({ over }: DragOverEvent) => setDropTarget(dropProject(over)),
    onDragCancel: () => {
      setActiveId(undefined);
      setDropTarget(undefined);
    },
    onDragEnd: ({ active, over }: DragEndEvent) => {
      setActiveId(undefined);
      setDropTarget(undefined);
      const id = String(active.id);
      const target = dropProject(over);
      if (!over) return;
      // A project as drop target goes before reordering, so a pinned row released there never
      // reaches the code below. If no thread belongs to the dragged id, nothing is sent.
      if (target !== undefined) {
        const thread = findThread(threadGroups, id);
        if (thread) move(thread, target).catch(reportRequest);
        return;
      }
      const isPinned = id.startsWith('pinned:');
      const ids = isPinned ? pinnedIds : projectIds;
      // Both ends must be in the same list. A pinned row released over a "project:" id gives -1
      // for the target and changes nothing.
      const [from, to] = [ids.indexOf(id), ids.indexOf(String(over.id))];
      if (from < 0 || to < 0 || from === to) return;
      // Cuts at the first colon only, so colons inside the key survive. With a, b, c pinned,
      // dragging "pinned:a" over "pinned:c" goes from 0 to 2 and sends b, c, a.
      const order = arrayMove(ids, from, to).map((one) => one.slice(one.indexOf(':') + 1));
      (isPinned
        ? change((app) => app.reorderPinnedSessions(order), { pinnedSessionOrder: order })
        : change((app) => app.reorderWorkspaces(order), { workspaceOrder: order })
      ).catch(reportRequest);
    },
  };
}

/** The list from before while it says the same: for another one the toolkit draws every project again. */
function useUnchangedList(list: string[]): string[] {
  const [held, setHeld] = useState(list);
  if (sameMembers(held, list)) return held;
  // Setting state while rendering makes React run the component again at once. That second pass
  // must find both lists the same, or it would repeat without end.
  setHeld(list);
  return list;
}

function findThread(groups: readonly ThreadGroup[], dragId: string | undefined): ThreadEntry | undefined {
  const key = dragId && sessionKeyFromDragId(dragId);
  if (!key) return undefined;
  // Pinned and other threads are searched together, so a row is found from either section.
  const threads = groups.flatMap((group) => [...group.pinnedThreads, ...group.threads]);
  return threads.find((thread) => sessionThreadKey(thread) === key);
}

function dropProject(over: DragOverEvent['over']): string | undefined {
  const prefix = 'project-drop:';
  // No target becomes an empty id, which lacks the prefix and gives undefined. "project-drop:p1"
  // gives "p1", and the bare prefix gives an empty string, which move ignores.
  const id = String(over?.id ?? '');
  return id.startsWith(prefix) ? id.slice(prefix.length) : undefined;
}

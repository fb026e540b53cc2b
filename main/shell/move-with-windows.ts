/*
 * Moves conversations between projects and keeps the windows that show them on the same
 * conversation. Both exported functions hand a list of conversations and the actual move to one
 * helper. It notes the watching windows, silences them during the move, then points them to the
 * target project and publishes the new state and transcript to them. Last, the notifications
 * service is told the new place.
 */
import type { MoveConversationInput, RemoveWorktreeInput } from '../../common/requests/threads.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { Desktop } from './desktop.ts';
import { publishStateToWindow, startPublishingTranscript } from './state-publishing.ts';
import { canPublishToWindow, windowForWebContentsId } from './window-views.ts';
import { moveConversation } from '../threads/move-conversation.ts';
import { conversationsOfCopy, removeWorktree } from '../threads/worktrees.ts';

export const moveConversationWithWindows = (desktop: Desktop, input: MoveConversationInput) =>
  moveWithWindows(desktop, [input], () => moveConversation(desktop.store, input));

/** Its conversations go to its project. */
export const removeWorktreeWithWindows = async (desktop: Desktop, input: RemoveWorktreeInput) =>
  moveWithWindows(desktop, await conversationsOfCopy(desktop.store, input), () => removeWorktree(desktop.store, input));

/**
 * Moves conversations to another project, inside the queue. The windows that show one hear nothing meanwhile, so none
 * of them jumps to another thread, and go with it when it has moved.
 */
async function moveWithWindows(
  desktop: Desktop,
  conversations: readonly MoveConversationInput[],
  move: () => Promise<DesktopAppState>,
): Promise<DesktopAppState> {
  // Chosen before the move, since afterwards the source ids in the views may name a thread that is
  // gone.
  const followers = [...desktop.windowViews].flatMap(([pageId, view]) => {
    const shown = conversations.find(
      ({ sourceWorkspaceId, sourceSessionId }) =>
        view.selectedWorkspaceId === sourceWorkspaceId && view.selectedSessionId === sourceSessionId,
    );
    return shown ? [{ pageId, view, shown }] : [];
  });
  for (const { pageId } of followers) desktop.movingSessionWindows.add(pageId);
  let state: DesktopAppState;
  try {
    state = await move();
  } finally {
    // Also when the move throws, or these windows would stay marked as moving. The error then
    // passes on and nothing below runs.
    for (const { pageId } of followers) desktop.movingSessionWindows.delete(pageId);
  }

  const holds = (workspaceId: string, sessionId: string) =>
    state.workspaces.some(
      (workspace) => workspace.id === workspaceId && workspace.sessions.some((session) => session.id === sessionId),
    );
  // Judged by the resulting state, not by the request: the session must be gone from the source
  // and present in the target. With several conversations, some may have moved and others not.
  const hasMoved = ({ sourceWorkspaceId, sourceSessionId, targetWorkspaceId }: MoveConversationInput) =>
    !holds(sourceWorkspaceId, sourceSessionId) && holds(targetWorkspaceId, sourceSessionId);
  for (const { pageId, view, shown } of followers) {
    // A window may have closed while the move was awaited. Setting its view now would bring back
    // an entry for a page that is gone.
    if (!desktop.windowViews.has(pageId)) continue;
    if (hasMoved(shown)) {
      desktop.windowViews.set(pageId, {
        ...view,
        selectedWorkspaceId: shown.targetWorkspaceId,
        selectedSessionId: shown.sourceSessionId,
      });
    }
    const window = windowForWebContentsId(desktop, pageId);
    if (!window || !canPublishToWindow(window)) continue;
    // Sent to a follower whose conversation stayed where it was as well.
    publishStateToWindow(desktop, window, state);
    startPublishingTranscript(desktop, window);
  }
  for (const { sourceWorkspaceId, sourceSessionId, targetWorkspaceId } of conversations.filter(hasMoved)) {
    desktop.services.notifications?.relocateSession(
      { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId },
      targetWorkspaceId,
    );
  }
  return state;
}

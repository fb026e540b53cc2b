import type { MoveConversationInput } from '../../common/requests/threads.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { Desktop } from './desktop.ts';
import { publishStateToWindow, startPublishingTranscript } from './state-publishing.ts';
import { canPublishToWindow, windowForWebContentsId } from './window-views.ts';
import { moveConversation } from '../threads/move-conversation.ts';

/**
 * Moves a conversation to another project, inside the queue. The windows that show it hear nothing meanwhile, so none
 * of them jumps to another thread, and go with it when it has moved.
 */
export async function moveConversationWithWindows(
  desktop: Desktop,
  input: MoveConversationInput,
): Promise<DesktopAppState> {
  const { sourceWorkspaceId, sourceSessionId, targetWorkspaceId } = input;
  const followers = [...desktop.windowViews].filter(
    ([, view]) => view.selectedWorkspaceId === sourceWorkspaceId && view.selectedSessionId === sourceSessionId,
  );
  for (const [pageId] of followers) desktop.movingSessionWindows.add(pageId);
  let state: DesktopAppState;
  try {
    state = await moveConversation(desktop.store, input);
  } finally {
    for (const [pageId] of followers) desktop.movingSessionWindows.delete(pageId);
  }

  const holds = (workspaceId: string) =>
    state.workspaces.some(
      (workspace) =>
        workspace.id === workspaceId && workspace.sessions.some((session) => session.id === sourceSessionId),
    );
  const hasMoved = !holds(sourceWorkspaceId) && holds(targetWorkspaceId);
  for (const [pageId, view] of followers) {
    if (!desktop.windowViews.has(pageId)) continue;
    if (hasMoved) {
      desktop.windowViews.set(pageId, {
        ...view,
        selectedWorkspaceId: targetWorkspaceId,
        selectedSessionId: sourceSessionId,
      });
    }
    const window = windowForWebContentsId(desktop, pageId);
    if (!window || !canPublishToWindow(window)) continue;
    publishStateToWindow(desktop, window, state);
    startPublishingTranscript(desktop, window);
  }
  if (hasMoved) {
    desktop.services.notifications?.relocateSession(
      { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId },
      targetWorkspaceId,
    );
  }
  return state;
}

import type { OrchestrationChild } from '../../common/orchestration.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from './store.ts';
import { ensureComposerAttachmentsLoaded } from './session-loading.ts';
import { persistUiState } from './persistence.ts';
import { removeAttachments, writeAttachments } from './stored-attachments.ts';

/** Before the driver moves a session: nothing of it may still be under way. */
export async function prepareSessionMove(store: DesktopAppStore, session: SessionRef): Promise<void> {
  store.clearPendingAutoTitle(session);
  await store.sessionEventQueues.settled(sessionKey(session));
  await persistUiState(store);
}

/**
 * Gives a moved session its draft, attachments, marks and place under its new key. The old attachment file goes last:
 * wherever this is interrupted, the next start finds the attachments.
 */
export async function migrateMovedSessionState(
  store: DesktopAppStore,
  source: SessionRef,
  target: SessionRef,
): Promise<void> {
  const sourceKey = sessionKey(source);
  const targetKey = sessionKey(target);
  await ensureComposerAttachmentsLoaded(store, source);
  const attachments = store.sessions.at(sourceKey).attachments;
  if (attachments?.length) {
    // In memory first: a rebuild that runs meanwhile takes files of unknown sessions for leftovers.
    store.sessions.at(targetKey).attachments = attachments;
    await writeAttachments(store, targetKey, attachments);
  }
  store.sessions.move(sourceKey, targetKey);
  const selection = store.isSelectedSession(source)
    ? { selectedWorkspaceId: target.workspaceId, selectedSessionId: target.sessionId }
    : {};
  store.changeState({
    ...selection,
    orchestrationChildren: store.state.orchestrationChildren.map((child) => withMovedSession(child, source, target)),
  });
  await persistUiState(store);
  await removeAttachments(store, sourceKey);
}

function withMovedSession(child: OrchestrationChild, source: SessionRef, target: SessionRef): OrchestrationChild {
  const isParent = child.parentWorkspaceId === source.workspaceId && child.parentSessionId === source.sessionId;
  const isChild = child.childWorkspaceId === source.workspaceId && child.childSessionId === source.sessionId;
  if (!isParent && !isChild) return child;
  return {
    ...child,
    ...(isParent ? { parentWorkspaceId: target.workspaceId, parentSessionId: target.sessionId } : {}),
    ...(isChild ? { childWorkspaceId: target.workspaceId, childSessionId: target.sessionId } : {}),
  };
}

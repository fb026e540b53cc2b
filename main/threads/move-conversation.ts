/*
 * Moves a thread to another workspace and keeps its state with it. The checks come first and
 * refuse a thread that still has work or a target that is no primary project. Then the store and
 * the driver carry out the move in fixed steps, which end with a new address for the thread. That
 * address, and no longer the old one, is used to select the thread, load it and refresh the state.
 */
import type { MoveConversationInput } from '../../common/requests/threads.ts';
import { type DesktopAppState, type SessionRef } from '../../common/state.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { composerContentsOf } from './composer-drafts.ts';
import { requireWorkspace } from './workspaces.ts';
import { refreshState } from '../store/rebuild.ts';
import { ensureSessionReady, reloadTranscriptFromDriver } from '../store/session-loading.ts';
import { migrateMovedSessionState, prepareSessionMove } from '../store/session-moves.ts';
import { cancelPendingDialogsForSession } from '../store/extension-ui.ts';
import { withErrorHandling } from '../store/errors.ts';

/** Moves a thread to another project, or from a separate copy into its own one. */
export async function moveConversation(store: DesktopAppStore, input: MoveConversationInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const { workspaces } = store.state;
    const source: SessionRef = { workspaceId: input.sourceWorkspaceId, sessionId: input.sourceSessionId };
    const record = store.findSessionRecord(source);
    if (!record) throw new Error('This conversation is no longer in the list.');
    const target = workspaces.find((workspace) => workspace.id === input.targetWorkspaceId);
    // A missing target fails here too, since its kind is then undefined.
    if (target?.kind !== 'primary') throw new Error(`Unknown project: ${input.targetWorkspaceId}`);
    // A move to where the thread already is changes nothing. It is answered before the checks for
    // work, so even a running thread gets no error for it.
    if (source.workspaceId === target.id) return store.state;
    if (record.status === 'running') {
      throw new Error('Wait for this conversation to finish before moving it to another project.');
    }
    // A running thread was refused above with a message of its own. What is caught here is a
    // thread at rest with queued messages or a pending command.
    if (isAtWork(store, source)) {
      throw new Error('Wait for this conversation and its queued messages to finish before moving it.');
    }
    return moveSession(store, source, requireWorkspace(store, target.id));
  });
}

/** It runs, or has something to do next. */
export function isAtWork(store: DesktopAppStore, session: SessionRef): boolean {
  const { queue, pendingCommand } = store.sessions.of(session).live;
  // A thread without a record counts as not running, but its queue or pending command can still
  // keep it at work.
  return store.findSessionRecord(session)?.status === 'running' || queue.length > 0 || pendingCommand !== undefined;
}

/**
 * The driver keeps the move open until it is told to finish, and the application saves first what it knows under the
 * new address: a crash at any point is made good at the next start.
 */
export async function relocateSession(
  store: DesktopAppStore,
  source: SessionRef,
  target: WorkspaceRef,
): Promise<SessionRef> {
  // Open questions are cancelled while the thread still has the address under which they were
  // asked.
  await cancelPendingDialogsForSession(store, source);
  await prepareSessionMove(store, source);
  const { ref, config } = await store.driver.moveSession(source, target);
  // This has to come before `finishSessionMove`. Once the driver has closed the move, a crash
  // could no longer be made good from it if the state still lay under the old address.
  await migrateMovedSessionState(store, source, ref);
  store.updateSessionConfig(ref, config);
  await store.driver.finishSessionMove(source);
  return ref;
}

async function moveSession(store: DesktopAppStore, source: SessionRef, target: WorkspaceRef): Promise<DesktopAppState> {
  const ref = await relocateSession(store, source, target);
  // The draft has moved along with the thread and is read under its new address. The refresh at
  // the end is given no draft, so the text is put into the state here.
  store.changeState({
    selectedWorkspaceId: ref.workspaceId,
    selectedSessionId: ref.sessionId,
    composerDraft: composerContentsOf(store, ref).draft,
  });
  await ensureSessionReady(store, ref);
  await reloadTranscriptFromDriver(store, ref);
  return refreshState(store, {
    selectedWorkspaceId: ref.workspaceId,
    selectedSessionId: ref.sessionId,
    composerDraftSyncSource: 'selection',
    clearLastError: true,
    activeView: 'threads',
  });
}

import type { ComposerAttachment, ComposerDraftSyncSource, QueuedComposerMessage } from '../../common/composer.ts';
import { sessionKey } from '../../common/state.ts';
import type { DesktopAppStore } from './store.ts';

/**
 * What the state shows of one session's composer. Every projection takes the ids of a selection, either of which may
 * be empty for none.
 */

/** Above every nonce handed out before, so that a page always notices a new draft. */
export function allocateComposerDraftSyncNonce(
  store: DesktopAppStore,
  base: number = store.state.composerDraftSyncNonce,
): number {
  store.composerDraftProjectionNonce = Math.max(store.composerDraftProjectionNonce, base) + 1;
  return store.composerDraftProjectionNonce;
}

/** The session's draft. A draft that is given becomes it; an empty one takes the stored one away. */
export function resolveComposerDraft(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
  draft?: string,
): string {
  const key = selectionKey(workspaceId, sessionId);
  const drafts = store.sessionState.composerDraftsBySession;
  if (draft === undefined) return (key && drafts.get(key)) || '';
  if (key && draft) drafts.set(key, draft);
  else if (key) drafts.delete(key);
  return draft;
}

export function resolveComposerDraftSync(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
  given: ComposerDraftSyncSource | undefined,
): { source: ComposerDraftSyncSource; nonce: number } {
  const { selectedWorkspaceId, selectedSessionId, composerDraftSyncSource, composerDraftSyncNonce } = store.state;
  const hasMoved = workspaceId !== selectedWorkspaceId || sessionId !== selectedSessionId;
  const source = given ?? (hasMoved ? 'selection' : undefined);
  if (source) return { source, nonce: allocateComposerDraftSyncNonce(store) };
  return { source: composerDraftSyncSource, nonce: composerDraftSyncNonce };
}

export function resolveComposerAttachments(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
): readonly ComposerAttachment[] {
  const key = selectionKey(workspaceId, sessionId);
  return (key && store.sessionState.composerAttachmentsBySession.get(key)) || none;
}

/** Follow-ups only: a steering message shows as a row of the transcript. */
export function resolveQueuedComposerMessages(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
): readonly QueuedComposerMessage[] {
  const key = selectionKey(workspaceId, sessionId);
  const queue = key && store.sessionState.queuedComposerMessagesBySession.get(key);
  return queue ? followUpsOf(queue) : none;
}

const none: readonly never[] = [];
const followUps = new WeakMap<readonly QueuedComposerMessage[], readonly QueuedComposerMessage[]>();

/** The same list for the same queue, so that windows see that nothing changed. */
function followUpsOf(queue: readonly QueuedComposerMessage[]): readonly QueuedComposerMessage[] {
  const known = followUps.get(queue) ?? queue.filter((message) => message.mode === 'followUp');
  followUps.set(queue, known);
  return known;
}

export function resolveEditingQueuedMessageId(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
): string | undefined {
  const key = selectionKey(workspaceId, sessionId);
  return key ? store.sessionState.queuedComposerEditsBySession.get(key)?.messageId : undefined;
}

export function resolveSelectedSessionError(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
  clear = false,
): string | undefined {
  const key = selectionKey(workspaceId, sessionId);
  if (!key) return undefined;
  if (clear) store.sessionState.sessionErrorsBySession.delete(key);
  return store.sessionState.sessionErrorsBySession.get(key);
}

function selectionKey(workspaceId: string, sessionId: string): string | undefined {
  return workspaceId && sessionId ? sessionKey({ workspaceId, sessionId }) : undefined;
}

import type { ComposerAttachment, ComposerDraftSyncSource, QueuedComposerMessage } from '../../common/composer.ts';
import type { SessionRef } from '../../common/state.ts';
import type { SessionQueuedMessage } from '../../runtime-driver/src/types.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import { mergeQueuedComposerMessages } from './composer-conversions.ts';
import type { SessionMemory } from './session-memory.ts';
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
  const memory = memoryOf(store, workspaceId, sessionId);
  if (draft === undefined) return memory?.draft ?? '';
  if (memory) memory.draft = draft;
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
  return memoryOf(store, workspaceId, sessionId)?.attachments ?? none;
}

/** Follow-ups only: a steering message shows as a row of the transcript. */
export function resolveQueuedComposerMessages(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
): readonly QueuedComposerMessage[] {
  const queue = memoryOf(store, workspaceId, sessionId)?.live.queue;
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
  return memoryOf(store, workspaceId, sessionId)?.live.queuedEdit?.messageId;
}

export function resolveSelectedSessionError(
  store: DesktopAppStore,
  workspaceId: string,
  sessionId: string,
  clear = false,
): string | undefined {
  const memory = memoryOf(store, workspaceId, sessionId);
  if (memory && clear) memory.error = undefined;
  return memory?.error?.message;
}

function memoryOf(store: DesktopAppStore, workspaceId: string, sessionId: string): SessionMemory | undefined {
  return workspaceId && sessionId ? store.sessions.of({ workspaceId, sessionId }) : undefined;
}

/** Takes over the queue as the driver reports it: a report without a queue says that it is empty. */
export function updateQueuedComposerMessages(
  store: DesktopAppStore,
  session: SessionRef,
  reported: readonly SessionQueuedMessage[] | undefined,
): void {
  const memory = store.sessions.of(session);
  const { live } = memory;
  const steered = new Set(live.queue.filter(({ mode }) => mode === 'steer').map(({ id }) => id));
  live.queue = reuseUnchanged(live.queue, mergeQueuedComposerMessages(live.queue, reported));
  // A run that ended before it heard them leaves them waiting: they were shown as said, and are not.
  const unheard = new Set(live.queue.flatMap(({ id, mode }) => (mode === 'followUp' && steered.has(id) ? [id] : [])));
  if (unheard.size > 0) memory.transcript = memory.transcript.filter((row) => !unheard.has(row.id));
}

import type { ComposerAttachment, DeliveryMode, QueuedComposerMessage } from '../../common/composer.ts';
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import {
  cloneComposerAttachments,
  mergeQueuedComposerMessages,
  toSessionQueuedMessages,
} from '../store/composer-conversions.ts';
import type { QueuedComposerEditState } from '../store/session-memory.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { appendQueuedUserMessage } from '../store/timeline.ts';
import {
  type ComposerContents,
  composerContentsOf,
  EMPTY_COMPOSER,
  replaceComposerContents,
  setComposerContents,
} from './composer-drafts.ts';
import { withSessionError } from '../store/errors.ts';
import { refreshState } from '../store/rebuild.ts';
import { publishSelectedTranscriptFor } from '../store/publishing.ts';
import { ensureComposerAttachmentsLoaded, ensureSessionSubscription } from '../store/session-loading.ts';

/**
 * What the user said while the agent was still running. The queue belongs to the runtime driver: the actions here hand
 * it the whole queue they want, and the store's copy changes when the driver reports it.
 */

export function buildQueuedComposerMessage(options: {
  existing?: QueuedComposerMessage | undefined;
  text: string;
  mode: DeliveryMode;
  attachments: readonly ComposerAttachment[];
  fromAgent?: true | undefined;
}): QueuedComposerMessage {
  const now = new Date().toISOString();
  return {
    id: options.existing?.id ?? crypto.randomUUID(),
    text: options.text,
    mode: options.mode,
    attachments: cloneComposerAttachments(options.attachments),
    ...(options.fromAgent && { fromAgent: options.fromAgent }),
    createdAt: options.existing?.createdAt ?? now,
    updatedAt: now,
  };
}

export function replaceQueuedComposerMessage(
  messages: readonly QueuedComposerMessage[],
  messageId: string,
  replacement: QueuedComposerMessage,
): QueuedComposerMessage[] {
  return messages.map((message) => (message.id === messageId ? replacement : message));
}

/**
 * Lets `change` hand over another queue than the one it is given. One change after the other, because each replaces the
 * whole queue: of two at the same time one would be lost.
 */
export function changeQueue<Result>(
  store: DesktopAppStore,
  session: SessionRef,
  change: (queue: readonly QueuedComposerMessage[]) => Promise<Result>,
): Promise<Result> {
  return store.queuedMessageChanges.run(sessionKey(session), async () => {
    await ensureSessionSubscription(store, session);
    return change(newestQueue(store, session));
  });
}

/** Also what the driver has reported and no window shows yet: it would be lost, or said twice. */
function newestQueue(store: DesktopAppStore, session: SessionRef): readonly QueuedComposerMessage[] {
  const shown = store.sessions.of(session).live.queue;
  const reported = store.sessions.of(session).waitingSnapshot;
  return reported ? mergeQueuedComposerMessages(shown, reported.queuedMessages) : shown;
}

/** Hands the queue over. A steering message is shown at once, and taken back when the driver refuses. */
export async function replaceQueue(
  store: DesktopAppStore,
  session: SessionRef,
  queue: readonly QueuedComposerMessage[],
  steered?: QueuedComposerMessage,
): Promise<void> {
  const messages = toSessionQueuedMessages(queue);
  const shown = messages.find((message) => message.id === steered?.id);
  if (shown) {
    appendQueuedUserMessage(store.sessions.of(session), shown);
    publishSelectedTranscriptFor(store, session);
  }
  try {
    await store.driver.replaceQueuedMessages(session, messages);
  } catch (error) {
    if (shown) removeOptimisticQueuedUserMessage(store, session, shown.id);
    throw error;
  }
}

/** Takes a row back that was shown before the driver accepted its message. */
export function removeOptimisticQueuedUserMessage(
  store: DesktopAppStore,
  session: SessionRef,
  messageId: string,
): void {
  const memory = store.sessions.of(session);
  memory.transcript = memory.transcript.filter((item) => item.id !== messageId);
  publishSelectedTranscriptFor(store, session);
}

/**
 * A message that was being edited has been sent in its old words: the composer gets back what it held before, and what
 * was changed since stays below, so that Enter doesn't say the same twice.
 */
export async function endEditOfSentMessage(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const { queue, queuedEdit: edit } = store.sessions.of(session).live;
  if (!edit || queue.some((message) => message.id === edit.messageId)) return;
  await leaveEdit(store, session);
  await store.driver.holdQueuedMessages(session);
}

/** Its message waits in the thread's file. */
export async function endEditOfClosedSession(store: DesktopAppStore, session: SessionRef): Promise<void> {
  if (store.sessions.of(session).live.queuedEdit) await leaveEdit(store, session);
}

async function leaveEdit(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const memory = store.sessions.of(session);
  const { draft, attachments = [] } = memory.contentsAfterEdit();
  memory.live.queuedEdit = undefined;
  // Like another window's words, they are merged with what is being typed.
  await replaceComposerContents(store, session, { draft, attachments }, 'remote-persist');
}

/**
 * A correction was refused. While its message waits in its old words it goes on, and what has been written since waits
 * behind it. False when it is over.
 */
export function resumeEdit(store: DesktopAppStore, session: SessionRef, edit: QueuedComposerEditState): boolean {
  const { live } = store.sessions.of(session);
  if (live.queuedEdit || !newestQueue(store, session).some(({ id }) => id === edit.messageId)) return false;
  const { draft, attachments } = composerContentsOf(store, session);
  live.queuedEdit = { ...edit, restoreDraft: draft, restoreAttachments: attachments };
  setComposerContents(store, session, EMPTY_COMPOSER, 'state');
  return true;
}

/** Puts a queued message into the composer. It stays in the queue until its new text is submitted. */
export async function editQueuedComposerMessage(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  messageId: string,
  currentDraft = '',
): Promise<DesktopAppState> {
  await store.initialize();
  const message = session && store.sessions.of(session).live.queue.find((queued) => queued.id === messageId);
  if (!session || !message) return store.emit();
  await store.driver.holdQueuedMessages(session, messageId);
  await ensureComposerAttachmentsLoaded(store, session);
  const memory = store.sessions.of(session);
  if (currentDraft) memory.draft = currentDraft;
  // Another message may have been in the composer until now.
  const { draft, attachments = [] } = memory.contentsAfterEdit();
  memory.live.queuedEdit = {
    messageId,
    text: message.text,
    restoreDraft: draft,
    restoreAttachments: cloneComposerAttachments(attachments),
  };
  return showInComposer(store, session, { draft: message.text, attachments: message.attachments });
}

export async function cancelQueuedComposerEdit(
  store: DesktopAppStore,
  session: SessionRef | undefined,
): Promise<DesktopAppState> {
  await store.initialize();
  const edit = session && store.sessions.of(session).live.queuedEdit;
  if (!session || !edit) return store.emit();
  store.sessions.of(session).live.queuedEdit = undefined;
  const state = await showInComposer(store, session, contentsBefore(edit));
  await store.driver.holdQueuedMessages(session);
  return state;
}

/** What the composer held before the edit began. */
export function contentsBefore(edit: QueuedComposerEditState): ComposerContents {
  return { draft: edit.restoreDraft, attachments: edit.restoreAttachments };
}

async function showInComposer(
  store: DesktopAppStore,
  session: SessionRef,
  contents: ComposerContents,
): Promise<DesktopAppState> {
  await replaceComposerContents(store, session, contents, 'queued-message-edit');
  return refreshState(store, { clearLastError: true, markSelectedSessionViewed: false });
}

export async function removeQueuedComposerMessage(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  messageId: string,
): Promise<DesktopAppState> {
  await store.initialize();
  if (!session) return store.emit();
  const { live } = store.sessions.of(session);
  const edit = live.queuedEdit?.messageId === messageId ? live.queuedEdit : undefined;
  // It ends with its message, whatever the driver reports meanwhile.
  if (edit) live.queuedEdit = undefined;
  const withoutMessage = (queue: readonly QueuedComposerMessage[]) => queue.filter(({ id }) => id !== messageId);
  try {
    await changeQueue(store, session, (queue) => replaceQueue(store, session, withoutMessage(queue)));
  } catch (error) {
    live.queuedEdit ??= edit;
    throw error;
  }
  if (!edit) return refreshState(store, { clearLastError: true, markSelectedSessionViewed: false });
  await store.driver.holdQueuedMessages(session);
  return showInComposer(store, session, contentsBefore(edit));
}

/** Turns a message that waits for the run's end into one that redirects the run. */
export async function steerQueuedComposerMessage(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  messageId: string,
): Promise<DesktopAppState> {
  await store.initialize();
  if (!session) return store.emit();
  try {
    const isKnown = await changeQueue(store, session, async (queue) => {
      const message = queue.find((queued) => queued.id === messageId);
      if (!message) return false;
      const steered: QueuedComposerMessage = { ...message, mode: 'steer', updatedAt: new Date().toISOString() };
      await replaceQueue(store, session, replaceQueuedComposerMessage(queue, messageId, steered), steered);
      // Whoever sends it on its way while it is being corrected means it as it stands.
      if (store.sessions.of(session).live.queuedEdit?.messageId === messageId)
        await store.driver.holdQueuedMessages(session);
      return true;
    });
    if (!isKnown) return store.emit();
    return await refreshState(store, { clearLastError: true, markSelectedSessionViewed: false });
  } catch (error) {
    return withSessionError(store, session, error);
  }
}

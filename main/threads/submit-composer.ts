import { setTimeout as delay } from 'node:timers/promises';
import type { ComposerAttachment, QueuedComposerMessage, SubmitComposerOptions } from '../../common/composer.ts';
import type { SessionCommand } from '../../common/runtime.ts';
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { findRuntimeSlashCommand, runComposerCommand } from './composer-commands.ts';
import {
  type ComposerContents,
  composerContentsOf,
  EMPTY_COMPOSER,
  giveBack,
  joinContents,
  replaceComposerContents,
  saveAttachments,
  saveUntilAccepted,
  setComposerContents,
  typedByOthers,
} from './composer-drafts.ts';
import {
  buildQueuedComposerMessage,
  changeQueue,
  contentsBefore,
  replaceQueue,
  replaceQueuedComposerMessage,
  resumeEdit,
} from './queued-messages.ts';
import { reportRunFailure, sendMessageToSession, type StartedRun } from './send-message.ts';
import { refreshSessionCommands } from '../store/session-commands.ts';
import {
  finishRuntimeCommandExecution,
  getLearnedRuntimeCommandCompatibility,
} from '../store/command-compatibility.ts';
import { refreshState } from '../store/rebuild.ts';
import { withError, withErrorHandling, withSessionError } from '../store/errors.ts';
import type { QueuedComposerEditState } from '../store/session-memory.ts';

/**
 * A run may take its time to start, and a message that finds another run waits for it. All windows share one queue of
 * requests, and one of those behind may be the user's wish to stop.
 */
const LONGEST_HOLD_MS = 250;

type MessageToDeliver = Pick<QueuedComposerMessage, 'text' | 'attachments' | 'mode'>;

/** Sends what the user wrote in the session. */
export async function submitComposer(
  store: DesktopAppStore,
  shown: SessionRef | undefined,
  text: string,
  options: SubmitComposerOptions = {},
): Promise<DesktopAppState> {
  await store.initialize();
  const session = options.thread ? store.whereIsNow(options.thread) : shown;
  const attachments = session ? composerContentsOf(store, session).attachments : [];
  if (!text.trim() && attachments.length === 0) return store.emit();
  if (!session) return withError(store, new Error('Start or choose a conversation first.'));
  return submitComposerToSession(store, session, text, attachments, options);
}

/**
 * A text is, in this order: a command of the agent's skills or extensions, a command of the application, a message for
 * the queue while the agent runs, or a message that starts a run.
 */
async function submitComposerToSession(
  store: DesktopAppStore,
  session: SessionRef,
  typedText: string,
  attachments: readonly ComposerAttachment[],
  options: SubmitComposerOptions = {},
): Promise<DesktopAppState> {
  const typed: ComposerContents = { draft: typedText, attachments };
  const text = typedText.trim();
  if (options.allowCommands !== false) {
    const isCommand = text.startsWith('/');
    const command = isCommand ? await findRuntimeSlashCommand(store, session, text) : undefined;
    // In place of a message that waits, a skill's command is delivered as that message.
    const isCorrection = store.sessions.of(session).live.queuedEdit && command?.source === 'skill';
    if (command && !isCorrection) return submitRuntimeCommand(store, session, typed, command, options.leaving);
    const answer = isCommand ? await runComposerCommand(store, session, text) : undefined;
    if (answer) return answer;
  }
  const message = { text, attachments, mode: options.deliverAs ?? 'followUp' };
  const edit = store.sessions.of(session).live.queuedEdit;
  return submitWith(store, session, typed, options.leaving, () => deliverMessage(store, session, message, edit), edit);
}

/**
 * Hands the text over. From here on the composer holds what comes next: what other windows have written, and after the
 * correction of a queued message what stood there before it. What can't be sent is given back.
 */
async function submitWith(
  store: DesktopAppStore,
  session: SessionRef,
  typed: ComposerContents,
  leaving: string | undefined,
  deliver: () => Promise<void>,
  edit?: QueuedComposerEditState,
): Promise<DesktopAppState> {
  const others = leaving === undefined ? EMPTY_COMPOSER : typedByOthers(store, session, leaving);
  const next = edit ? joinContents(contentsBefore(edit), others) : others;
  if (edit) store.sessions.of(session).live.queuedEdit = undefined;
  // Before, not afterwards: a run may fail as soon as it has begun.
  store.clearSessionError(session);
  // Other windows take what was sent out of what is being typed there.
  setComposerContents(store, session, next, 'remote-persist');
  const delivery = saveUntilAccepted(store, session, typed.draft, deliver)
    .catch(async (error: unknown) => {
      const isOver = edit && !resumeEdit(store, session, edit);
      await giveBack(store, session, typed, error);
      if (isOver) await store.driver.holdQueuedMessages(session, store.sessions.of(session).live.queuedEdit?.messageId);
    })
    .then(() => saveAttachments(store, session));
  return withErrorHandling(store, async () => {
    await Promise.race([delivery, delay(LONGEST_HOLD_MS, undefined, { ref: false })]);
    return refreshState(store, { markSelectedSessionViewed: false });
  });
}

/** The new text of a queued message that was taken into the composer takes its place. */
async function deliverMessage(
  store: DesktopAppStore,
  session: SessionRef,
  message: MessageToDeliver,
  edit: QueuedComposerEditState | undefined,
): Promise<void> {
  // Whether the agent runs, and what it has been told, is known by its events: those that wait are applied first.
  await store.sessionEventQueues.settled(sessionKey(session));
  const wasSent = edit !== undefined && !store.sessions.of(session).live.queue.some(({ id }) => id === edit.messageId);
  if (!wasSent || edit.text.trim() !== message.text) await deliver(store, session, message, edit?.messageId);
  if (edit) await store.driver.holdQueuedMessages(session);
}

/** The message goes into the queue of a running agent, in the place of the one that it replaces, or to the agent itself. */
async function deliver(
  store: DesktopAppStore,
  session: SessionRef,
  { text, attachments, mode }: MessageToDeliver,
  replacedId: string | undefined,
): Promise<void> {
  const isQueued = await changeQueue(store, session, async (queue) => {
    const existing = queue.find((queued) => queued.id === replacedId);
    // Only the agent knows a skill that is new, or gone: in the queue its command would become an ordinary message.
    if (store.findSessionRecord(session)?.status !== 'running' || text.startsWith('/skill:')) {
      // A run that was stopped leaves its queue: the message goes now, and must not follow once more in its old words.
      if (existing) await replaceQueue(store, session, queue.toSpliced(queue.indexOf(existing), 1));
      return false;
    }
    const message = buildQueuedComposerMessage({ existing, text, mode, attachments });
    const nextQueue = existing ? replaceQueuedComposerMessage(queue, existing.id, message) : [...queue, message];
    await replaceQueue(store, session, nextQueue, mode === 'steer' ? message : undefined);
    return true;
  });
  if (!isQueued) reportRunFailure(store, session, await sendMessageToSession(store, session, { text, attachments }));
}

/** Goes to the agent at once, also while it runs. The request is answered when the command has started. */
async function submitRuntimeCommand(
  store: DesktopAppStore,
  session: SessionRef,
  typed: ComposerContents,
  command: SessionCommand,
  leaving: string | undefined,
): Promise<DesktopAppState> {
  const learned = getLearnedRuntimeCommandCompatibility(store, session.workspaceId, command);
  if (learned?.status === 'terminal-only') {
    await replaceComposerContents(store, session, typed, 'command');
    return withError(store, new Error(learned.message));
  }
  return submitWith(store, session, typed, leaving, async () => {
    store.sessions.of(session).live.pendingCommand = { command };
    try {
      const message = { text: typed.draft.trim(), attachments: typed.attachments };
      const run = await sendMessageToSession(store, session, message);
      void finishRuntimeCommand(store, session, run, command)
        .catch((error: unknown) => withSessionError(store, session, error))
        .catch((error: unknown) => console.error('[app-store] failed to report a failed command', error));
    } catch (error) {
      finishRuntimeCommandExecution(store, session, 'failed');
      throw error;
    }
  });
}

/** Learns from the command's end whether it works here, and shows what it changed. */
async function finishRuntimeCommand(
  store: DesktopAppStore,
  session: SessionRef,
  run: StartedRun,
  command: SessionCommand,
): Promise<void> {
  const failure = await run.completion.then(
    () => undefined,
    (error: unknown) => ({ error }),
  );
  // Another command may have been sent since: then its own end tells about it.
  const isLatest = store.sessions.of(session).live.pendingCommand?.command === command;
  const finished = isLatest
    ? finishRuntimeCommandExecution(store, session, failure ? 'failed' : 'completed')
    : undefined;
  if (failure && !finished?.blockedMessage) await withSessionError(store, session, failure.error);
  await refreshSessionCommands(store, session);
  await refreshState(store, { markSelectedSessionViewed: false });
}

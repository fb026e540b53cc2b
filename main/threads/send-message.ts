import { refreshState } from '../store/rebuild.ts';
import { withErrorHandling, withSessionError } from '../store/errors.ts';
import { ensureSessionReady, ensureSessionSubscription } from '../store/session-loading.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';
import type { ComposerAttachment, QueuedComposerMessage } from '../../common/composer.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import { toSessionAttachments } from '../store/composer-conversions.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { appendUserMessage, clearActiveAssistantMessage } from '../store/timeline.ts';
import {
  buildQueuedComposerMessage,
  changeQueue,
  removeOptimisticQueuedUserMessage,
  replaceQueue,
} from './queued-messages.ts';
import { publishSelectedTranscriptFor } from '../store/publishing.ts';

/** A run that was started; whoever started it says what happens when it ends or fails. */
export interface StartedRun {
  completion: Promise<void>;
}

interface OutgoingMessage {
  text: string;
  attachments: readonly ComposerAttachment[];
  fromAgent?: true | undefined;
}

/** Puts a message into the session's timeline; answers the row's id. */
function showUserMessage(store: DesktopAppStore, session: SessionRef, message: OutgoingMessage): string {
  const { text, attachments, fromAgent } = message;
  const memory = store.sessions.of(session);
  // It is being sent again, or something else instead.
  memory.dropRefusedRows();
  // The page tells a failure that doesn't end the timeline as news: the old one goes first.
  if (store.isSelectedSession(session) && store.state.lastError !== memory.error?.message) {
    store.changeState({ lastError: memory.error?.message });
    store.emit();
  }
  const rowId = appendUserMessage(memory, text, toSessionAttachments(attachments), fromAgent);
  publishSelectedTranscriptFor(store, session);
  return rowId;
}

/**
 * Shows a message in the session's timeline, unless its caller has done so with the row `rowId`, and starts a run with
 * it. The composer of the session is left alone.
 */
export async function sendMessageToSession(
  store: DesktopAppStore,
  session: SessionRef,
  message: OutgoingMessage,
  options: { rowId?: string | undefined; whenShown?: () => Promise<void> } = {},
): Promise<StartedRun> {
  refuseSilentFolder(store, session);
  if (!store.sessions.of(session).isTranscriptLoaded) await ensureSessionReady(store, session);
  // A window may have read the timeline of a thread that nobody has opened yet.
  else await ensureSessionSubscription(store, session);
  if (store.findSessionRecord(session)?.archivedAt) await store.driver.unarchiveSession(session);

  const sentAt = new Date().toISOString();
  const isRunning = store.findSessionRecord(session)?.status === 'running';
  if (!isRunning) clearActiveAssistantMessage(store.sessions.of(session));
  store.clearSessionError(session);
  const rowId = options.rowId ?? showUserMessage(store, session, message);
  try {
    const { text, fromAgent } = message;
    const sent = { text, attachments: toSessionAttachments(message.attachments), ...(fromAgent && { fromAgent }) };
    // What is said next must not overtake it while the disk is busy, nor wait until the agent has taken it.
    const { begun } = await store.queuedMessageChanges.run(sessionKey(session), async () => {
      await options.whenShown?.();
      return { begun: store.driver.beginUserMessage(session, sent) };
    });
    const run = await begun;
    if (isRunning) {
      // Only what the agent says from here on is an answer to this message.
      await store.sessionEventQueues.settled(sessionKey(session));
      clearActiveAssistantMessage(store.sessions.of(session));
    }
    // Another program has written to the thread: its timeline is being read anew.
    if (!store.sessions.of(session).isTranscriptLoaded) await store.sessionEventQueues.settled(sessionKey(session));
    // That may have been before the driver knew of the message.
    const isShown = store.sessions
      .of(session)
      .transcript.some(
        (item) => item.id === rowId || (item.kind === 'message' && item.role === 'user' && item.createdAt >= sentAt),
      );
    if (!isShown) showUserMessage(store, session, message);
    return run;
  } catch (error) {
    if (options.rowId === undefined) removeOptimisticQueuedUserMessage(store, session, rowId);
    throw error;
  }
}

/** Shows the failure of a run that nobody waits for with its session. */
export function reportRunFailure(store: DesktopAppStore, session: SessionRef, run: StartedRun): void {
  void run.completion
    .catch((error: unknown) => withSessionError(store, session, error))
    .catch((error: unknown) => console.error('[app-store] failed to report a failed run', error));
}

/**
 * Sends a message that another thread wrote: it waits for the run in progress, or starts one. The user's own draft,
 * attachments and edits in that session stay as they are. A failure is recorded with the session and passed on.
 */
export async function sendThreadMessage(
  store: DesktopAppStore,
  session: SessionRef,
  text: string,
  fromAgent?: true,
): Promise<{ queuedMessages: readonly QueuedComposerMessage[] }> {
  let queuedMessages = store.sessions.of(session).live.queue;
  try {
    if (store.findSessionRecord(session)?.status === 'running') {
      const message = buildQueuedComposerMessage({ text, mode: 'followUp', attachments: [], fromAgent });
      queuedMessages = await changeQueue(store, session, async (queue) => {
        await replaceQueue(store, session, [...queue, message]);
        return [...queue, message];
      });
    } else {
      reportRunFailure(
        store,
        session,
        await sendMessageToSession(store, session, { text, attachments: [], fromAgent }),
      );
    }
  } catch (error) {
    await withSessionError(store, session, error);
    throw error;
  }
  // The message is on its way: a rebuild that fails is shown to the user, and is no reason to send it again.
  await withErrorHandling(store, () => refreshState(store, { markSelectedSessionViewed: false }));
  return { queuedMessages };
}

import { updateQueuedComposerMessages } from './composer-projections.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import { storedAttachments } from './kept-pictures.ts';
import { persistComposerAttachments } from './persistence.ts';
import { readAttachments } from './stored-attachments.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import type { SessionMemory } from './session-memory.ts';
import { refuseSilentFolder } from './silent-folders.ts';
import type { DesktopAppStore } from './store.ts';
import { timelineFromDriverTranscript } from './timeline.ts';
import { recordSelectedTranscriptFileStat } from './file-times.ts';
import { publishSelectedTranscriptFor } from './publishing.ts';
import { ensureSessionSubscribed } from './session-subscriptions.ts';
import { refreshSessionCommands } from './session-commands.ts';

/** Loads all that a session needs to be shown and used. */
export async function ensureSessionReady(store: DesktopAppStore, session: SessionRef): Promise<void> {
  await ensureTranscriptLoaded(store, session);
  await ensureSessionSubscription(store, session);
  await refreshSessionCommands(store, session);
}

/** Opens and follows a session, without showing it. */
export async function ensureSessionSubscription(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const isFollowed = () => store.sessions.of(session).live.unsubscribe !== undefined;
  if (isFollowed()) return;
  refuseSilentFolder(store, session);
  const snapshot = await store.driver.openSession(session);
  // Another caller may have been faster, and events have told more since.
  if (isFollowed()) return;
  store.updateSessionConfig(session, snapshot.config);
  updateQueuedComposerMessages(store, session, snapshot.queuedMessages);
  ensureSessionSubscribed(store, session);
}

/** Events keep a loaded timeline current, so it is read once, however many windows and states ask meanwhile. */
export async function ensureTranscriptLoaded(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const memory = store.sessions.of(session);
  if (memory.isTranscriptLoaded) return;
  memory.transcriptLoad ??= loadTranscript(store, session).finally(() => (memory.transcriptLoad = undefined));
  await memory.transcriptLoad;
}

export async function reloadTranscriptFromDriver(store: DesktopAppStore, session: SessionRef): Promise<void> {
  await loadTranscript(store, session);
  publishSelectedTranscriptFor(store, session);
}

async function loadTranscript(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const memory = store.sessions.of(session);
  const { assistantRow, workingRow } = memory.run;
  // The rows of the run that lasts may still change here.
  const rowsBefore = new Set(
    memory.transcript.map((row) => row.id).filter((id) => id !== assistantRow && id !== workingRow),
  );
  const stored = timelineFromDriverTranscript(await store.driver.getTranscript(session));

  // The message being written is known to both; the row here grows with the events. What was said meanwhile is only here.
  const current = memory.transcript;
  if (isBeingWritten(memory, stored.at(-1))) stored.pop();
  const storedRows = new Set(stored.map((row) => row.id));
  const newest = current.filter((row) => !rowsBefore.has(row.id) && !storedRows.has(row.id));
  memory.transcript = reuseUnchanged(current, [...stored, ...newest]);
  memory.isTranscriptLoaded = true;
  await recordSelectedTranscriptFileStat(store, session);
}

/** True for the driver's version of the row that is being streamed, one of which may be a few words ahead. */
function isBeingWritten({ run, transcript }: SessionMemory, last: TranscriptItem | undefined): boolean {
  const row = run.assistantRow && transcript.findLast((item) => item.id === run.assistantRow);
  if (!row || row.kind !== 'message' || last?.kind !== 'message' || last.role !== 'assistant') return false;
  return last.text.startsWith(row.text) || row.text.startsWith(last.text);
}

/** Before attachments are added to a session, or the stored ones would be overwritten. */
export async function ensureComposerAttachmentsLoaded(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const memory = store.sessions.of(session);
  if (memory.attachments) return;
  const stored = await readAttachments(store, sessionKey(session));
  const attachments = await storedAttachments(store, stored.attachments);
  if (memory.attachments) return;
  memory.attachments = attachments;
  if (stored.isOfEarlierVersion) await persistComposerAttachments(store, sessionKey(session), attachments);
}

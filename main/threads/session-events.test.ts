/*
 * Session events are sent at a store with two threads, and what the store then holds, publishes
 * and saves is compared. Events sent with `driver.emit` pass through the subscription and the
 * session's queue, so their effects come later and the tests wait with `vi.waitFor` or
 * `sessionEventQueues.settled`. `emitTestSessionEvent` goes past that queue and can simply be
 * awaited, also for a thread the store doesn't know. Each test starts from `startWithTwoThreads`,
 * and several replace a driver method to make it fail or to slip an event in at a chosen moment.
 */
import { readFile } from 'node:fs/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import { holdCatalog } from '../store/testing/start-store.ts';
import { createThreadStore } from './testing/open-store.ts';
import { refreshState } from '../store/rebuild.ts';
import { editQueuedComposerMessage } from './queued-messages.ts';
import { emitTestSessionEvent } from './session-events.ts';
import { subscribe, subscribeToSessionEvents } from '../store/publishing.ts';
import { selectSessionFast } from '../store/selection.ts';

// A console or store spy left in place would reach into the next test. Methods replaced by plain
// assignment are not restored by this.
afterEach(() => {
  vi.restoreAllMocks();
});

const timestamp = '2026-01-01T00:00:00.000Z';
const delta = (sessionRef: SessionRef, text: string): SessionEvent => ({
  type: 'assistantDelta',
  sessionRef,
  timestamp,
  text,
});

/** Two threads of one project, the first selected. */
async function startWithTwoThreads() {
  const { store, driver, folder } = await createThreadStore();
  driver.addWorkspace(folder);
  const [shown, other] = [driver.addSession(folder), driver.addSession(folder)];
  // Both threads are selected once, so that events of the unselected one reach the store as well;
  // the last call decides which stays selected.
  await selectSessionFast(store, other);
  await selectSessionFast(store, shown);
  // Messages are told by their text and other rows by their label; a row with neither becomes an
  // empty string, so it still counts in comparisons.
  const rows = (session: SessionRef) =>
    store.sessions
      .of(session)
      .transcript.map((row) => (row.kind === 'message' ? row.text : 'label' in row ? row.label : ''));
  return { store, driver, folder, shown, other, rows };
}

test('an event that can’t be applied is published all the same, and the next one is applied', async () => {
  const { store, driver, shown, rows } = await startWithTwoThreads();
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const order: string[] = [];
  // The listener takes its time on purpose: if the queue didn't wait for it, "toolStarted begins"
  // would come before "assistantDelta ends".
  subscribeToSessionEvents(store, async (event) => {
    order.push(`${event.type} begins`);
    await new Promise((resolve) => setTimeout(resolve, 5));
    order.push(`${event.type} ends`);
  });
  // A listener that throws must keep neither the slow one from finishing nor the next event from
  // being applied.
  subscribeToSessionEvents(store, () => {
    throw new Error('listener');
  });
  // Looking up the record is an early step of applying an event, so the first event fails before
  // its text is appended. The mock works once; the second event finds the real method again.
  vi.spyOn(store, 'findSessionRecord').mockImplementationOnce(() => {
    throw new Error('broken');
  });
  driver.emit(delta(shown, 'lost'));
  driver.emit({ type: 'toolStarted', sessionRef: shown, timestamp, callId: 'c', toolName: 'read' });
  await vi.waitFor(() => expect(order).toHaveLength(4));
  expect(order).toEqual(['assistantDelta begins', 'assistantDelta ends', 'toolStarted begins', 'toolStarted ends']);
  // "lost" is missing because its event failed before reaching the timeline, while the tool's row
  // shows that the queue went on.
  expect(rows(shown)).toEqual(['Read a file']);
  expect(report).toHaveBeenCalledWith(
    expect.stringContaining('failed to apply session event assistantDelta'),
    expect.anything(),
  );
});

test('a failed run shows its error only with its own thread', async () => {
  const { store, driver, shown, other } = await startWithTwoThreads();
  const seen: (string | undefined)[] = [];
  for (const session of [other, shown]) {
    await driver.beginUserMessage(session, { text: 'Go' });
    driver.endRun(session, `no answer for ${session === other ? 'other' : 'shown'}`);
    await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('failed'));
    // The status can already read "failed" while the rest of the event is still being applied;
    // `lastError` is read once the queue is through.
    await store.sessionEventQueues.settled(sessionKey(session));
    seen.push(store.state.lastError);
  }
  expect(seen).toEqual([undefined, 'no answer for shown']);
  // The message goes straight to the driver, past `sendMessageToSession`, which would clear the
  // error itself. Here it is the completed run that clears it.
  await driver.beginUserMessage(shown, { text: 'Again' });
  driver.endRun(shown);
  await vi.waitFor(() => expect(store.state.lastError).toBeUndefined());
});

test('the end of a run is applied and saved although its commands can’t be read', async () => {
  const { store, driver, folder, shown, rows } = await startWithTwoThreads();
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  await driver.beginUserMessage(shown, { text: 'Go' });
  // The draft is set in memory only, so finding it in the file below shows that a save took it up.
  store.sessions.of(shown).draft = 'Next';
  // Applying `runCompleted` waits for the commands before it touches the timeline and saves. If
  // this failure were passed on, both later steps would be skipped.
  driver.getSessionCommands = async () => {
    throw new Error('no commands');
  };
  driver.endRun(shown);
  await vi.waitFor(() => expect(rows(shown)).toEqual(['Worked for 1s']));
  // The row appears before the save is done, so the file may only be read when the queue has
  // settled.
  await store.sessionEventQueues.settled(sessionKey(shown));
  expect(await readFile(`${folder}/ui-state.json`, 'utf8')).toContain('"Next"');
});

test('between two runs the message that is about to be said still waits in the queue', async () => {
  const { store, driver, shown } = await startWithTwoThreads();
  const message = { id: 'q', mode: 'followUp', text: 'Then', createdAt: timestamp, updatedAt: timestamp } as const;
  await driver.beginUserMessage(shown, { text: 'Go' });
  await driver.replaceQueuedMessages(shown, [message]);
  await store.sessionEventQueues.settled(sessionKey(shown));
  const seen: string[] = [];
  subscribe(store, (state) => {
    seen.push(`${store.findSessionRecord(shown)?.status}, ${state.queuedComposerMessages.length} waiting`);
  });
  const ended = { ...driver.snapshot(shown), status: 'idle' } as const;
  // This snapshot is still running but has its queue taken out, which is how the store learns that
  // nothing waits any more. `ended` keeps the queue and changes just the status.
  const { queuedMessages: _, ...begun } = driver.snapshot(shown);
  driver.emit({ type: 'runCompleted', sessionRef: shown, timestamp, snapshot: ended });
  driver.emit({ type: 'queuedMessageStarted', sessionRef: shown, timestamp, message });
  driver.emit({ type: 'sessionUpdated', sessionRef: shown, timestamp, snapshot: begun });
  await store.sessionEventQueues.settled(sessionKey(shown));
  // `queuedMessageStarted` leaves the queue alone; the message goes with the `sessionUpdated` that
  // also sets the thread running. No published state may therefore say "idle, 0 waiting", in which
  // the message would be nowhere to be seen.
  expect(seen).toEqual(['running, 1 waiting', 'idle, 1 waiting', 'idle, 1 waiting', 'running, 0 waiting']);
});

test('a closed thread keeps its timeline and loses what lived with the driver’s session', async () => {
  const { store, driver, shown } = await startWithTwoThreads();
  const message = { id: 'q', mode: 'followUp', text: 'Then', createdAt: timestamp, updatedAt: timestamp } as const;
  await driver.replaceQueuedMessages(shown, [message]);
  await vi.waitFor(() => expect(store.state.queuedComposerMessages).toHaveLength(1));
  // Editing puts the new text into the composer and remembers the message's id. Closing the thread
  // drops the id, as the queued message is gone, but the typed words stay as the draft.
  await editQueuedComposerMessage(store, shown, 'q', 'Unsent');
  driver.emit({ type: 'sessionClosed', sessionRef: shown, timestamp });
  await vi.waitFor(() => expect(store.state.queuedComposerMessages).toEqual([]));
  expect(store.state.editingQueuedMessageId).toBeUndefined();
  expect(store.state.composerDraft).toBe('Unsent');
  expect(store.sessions.of(shown).live.unsubscribe !== undefined).toBe(false);
  expect(store.state.sessionCommandsBySession).not.toHaveProperty(sessionKey(shown));
});

test('a thread that another program started appears; a tool of an unknown thread rebuilds nothing', async () => {
  const { store, driver, folder } = await startWithTwoThreads();
  const session = driver.addSession(folder, { title: 'From outside' });
  // Reading the session list is taken as the sign of a rebuild. `toolStarted` is not among the
  // events that make an unknown thread worth one, whereas `sessionOpened` below is.
  const rebuild = vi.spyOn(driver, 'listSessions');
  await emitTestSessionEvent(store, {
    type: 'toolStarted',
    sessionRef: session,
    timestamp,
    callId: 'c',
    toolName: 'x',
  });
  expect(rebuild).not.toHaveBeenCalled();
  const snapshot = driver.snapshot(session);
  await emitTestSessionEvent(store, { type: 'sessionOpened', sessionRef: session, timestamp, snapshot });
  expect(store.findSessionRecord(session)?.title).toBe('From outside');
});

test('the selection follows a thread whose events arrive under a new key', async () => {
  const { store, driver, folder, shown } = await startWithTwoThreads();
  const target = driver.addWorkspace(`${folder}/target`);
  // Taken before the move, because the function is handed over to the new key and cleared under
  // the old one.
  const unsubscribe = store.sessions.of(shown).live.unsubscribe;
  const { ref: moved } = await driver.moveSession(shown, target);
  // The driver reports under the listener it was given.
  const oldKey = sessionKey(shown);
  const snapshot = driver.snapshot(moved);
  // The cast reaches the fake driver's own map of listeners. Calling those of the old key with the
  // new reference gives the handler two different keys, which is how it recognises a move.
  const listeners = driver as unknown as { listeners: Map<string, Set<(event: SessionEvent) => void>> };
  for (const listener of listeners.listeners.get(oldKey) ?? []) {
    listener({ type: 'sessionUpdated', sessionRef: moved, timestamp, snapshot });
  }
  await vi.waitFor(() => expect(store.selectedSessionRef()).toEqual(moved));
  // It has to be the same function, not merely some subscription: the existing one is carried over
  // to the new key.
  expect(store.sessions.of(moved).live.unsubscribe).toBe(unsubscribe);
});

test('a running thread that is shown for the first time keeps the answer that is being written', async () => {
  const { store, driver, folder, shown, rows } = await startWithTwoThreads();
  const session = driver.addSession(folder);
  await driver.beginUserMessage(session, { text: 'Go' });
  await refreshState(store);
  const report = (event: SessionEvent) => emitTestSessionEvent(store, event);
  await report({ type: 'sessionUpdated', sessionRef: session, timestamp, snapshot: driver.snapshot(session) });
  // These words arrive before the thread has been selected, so they are in memory when its
  // transcript is first read.
  await report(delta(session, 'The lease '));
  const read = driver.getTranscript.bind(driver);
  // The transcript already holds "The lease ", and "ends " arrives after it was read but before it
  // is handed over. Putting the transcript in place of the timeline would lose "ends "; adding the
  // two together would show "The lease " twice.
  driver.getTranscript = async (ref) => {
    const transcript = await read(ref);
    transcript.push({ kind: 'message', id: 'w', role: 'assistant', text: 'The lease ', createdAt: timestamp });
    await report(delta(session, 'ends '));
    return transcript;
  };
  await selectSessionFast(store, session);
  await report(delta(session, 'in May.'));
  expect(rows(session)).toEqual(['Go', 'Working…', 'The lease ends in May.']);
  expect(rows(shown)).toEqual([]);
});

test('a selection and the end of a run during a rebuild are not undone by it', async () => {
  const { store, driver, shown, other } = await startWithTwoThreads();
  await driver.beginUserMessage(shown, { text: 'Go' });
  await vi.waitFor(() => expect(store.findSessionRecord(shown)?.status).toBe('running'));

  const release = holdCatalog(driver);
  // Deliberately not awaited: the rebuild hangs on the held catalog until `release()`, and both
  // changes below happen meanwhile.
  const rebuild = refreshState(store);
  await selectSessionFast(store, other);
  driver.endRun(shown);
  await vi.waitFor(() => expect(store.findSessionRecord(shown)?.status).toBe('idle'));
  release();
  // The rebuild began with `shown` selected and running; its answer must carry the later
  // selection, and the record must stay idle.
  expect((await rebuild).selectedSessionId).toBe(other.sessionId);
  expect(store.findSessionRecord(shown)?.status).toBe('idle');
});

test('the UI state, with everything of years, is not written out for the words of an answer', async () => {
  const { store, driver, shown, rows } = await startWithTwoThreads();
  // The spy is set after the threads were opened, so whatever that scheduled doesn't count.
  const schedule = vi.spyOn(store.uiStateWriter, 'schedule');
  for (const text of ['The lease ', 'ends ', 'in May.']) driver.emit(delta(shown, text));
  await vi.waitFor(() => expect(rows(shown)).toEqual(['The lease ends in May.']));
  expect(schedule).not.toHaveBeenCalled();
});

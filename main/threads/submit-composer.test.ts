/*
 * Runs the sending of composer text end to end on a store from openStore, with a driver whose
 * methods the tests overwrite to delay, refuse or fail. A test types or attaches something, calls
 * submitComposer, and compares the returned or current state with the thread's messages and with
 * what the driver was called with or holds in its queue. Ending a run through the driver decides
 * the next path: while a run is active an ordinary message is queued, and afterwards it starts a
 * new run. submitComposer answers after at most 250 ms even if delivery is still open, so later
 * outcomes are awaited with vi.waitFor.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ComposerAttachment } from '../../common/composer.ts';
import { sessionKey } from '../../common/state.ts';
import { readPersistedUiState } from '../store/ui-state-file.ts';
import { sendThreadMessage } from './send-message.ts';
import { messagesOf, openStore, timelineOf } from './testing/open-store.ts';
import { setSessionModel } from './composer-commands.ts';
import { cancelCurrentRun } from './cancel-run.ts';
import {
  cancelQueuedComposerEdit,
  editQueuedComposerMessage,
  removeQueuedComposerMessage,
  steerQueuedComposerMessage,
} from './queued-messages.ts';
import { selectSession } from './sessions.ts';
import { forgetErrors } from '../store/errors.ts';
import { persistUiState } from '../store/persistence.ts';
import { refreshState } from '../store/rebuild.ts';
import { submitComposer } from './submit-composer.ts';
import { addComposerAttachments, updateComposerDraft } from './composer-drafts.ts';

/**
 * The tests share this object, so it must stay unmodified. Its id is the composer's own and does
 * not travel with the message.
 */
const contract: ComposerAttachment = {
  id: 'a1',
  kind: 'file',
  name: '合同.pdf',
  mimeType: 'application/octet-stream',
  fsPath: '/cases/合同.pdf',
};

test('a message is shown and sent, and the composer is empty afterwards', async () => {
  const { store, driver, session } = await openStore();
  await addComposerAttachments(store, session, [contract]);
  await updateComposerDraft(store, session, '请审查');
  // The spaces are trimmed from what is sent. No `leaving` is passed, so the earlier draft 请审查
  // counts as replaced and nothing of it stays in the composer.
  const state = await submitComposer(store, session, '  请审查这份合同 ');
  expect(state).toMatchObject({ composerDraft: '', composerAttachments: [] });
  expect(messagesOf(store, session)).toEqual(['user: 请审查这份合同']);
  // The driver is to receive the attachment without its id, so the expected call is built from the
  // remaining fields.
  const { id: _id, ...attachment } = contract;
  expect(driver.calls).toContainEqual([
    'beginUserMessage',
    session,
    { text: '请审查这份合同', attachments: [attachment] },
  ]);
  // Attachments are saved again once delivery has settled. Left on disk, the sent file would
  // reappear at the next start.
  expect(await store.attachmentStore.read(sessionKey(session))).toEqual([]);
});

test('words that another window typed into a draft stay when it is sent, and what was sent does not come back', async () => {
  const { store, driver, session } = await openStore();
  // `madeFrom` is the text that the typing window started from. With it the store can tell the
  // window's own change from what happened to the draft in between.
  const type = async (text: string, madeFrom: string) =>
    (await updateComposerDraft(store, session, text, madeFrom)).composerDraft;
  // This is the text both windows know. The next call lengthens it to 请审查合同，并列出 while the first
  // window still shows the short form.
  await type('请审查合同', '');
  // Before and after the first window has pressed Enter, which has heard of neither.
  await type('请审查合同，并列出', '请审查合同');
  // `leaving` names the text that the sending window saw. Taking 请审查合同 away from the stored
  // 请审查合同，并列出 leaves ，并列出, which becomes the new draft.
  expect(await submitComposer(store, session, '请审查合同', { leaving: '请审查合同' })).toMatchObject({
    composerDraft: '，并列出',
  });
  // The second window still holds the whole sentence. Compared with its `madeFrom` only 期限 is new,
  // so that is added to the stored ，并列出 and the sent words stay away.
  expect(await type('请审查合同，并列出期限', '请审查合同，并列出')).toBe('，并列出期限');
  expect(messagesOf(store, session)).toEqual(['user: 请审查合同']);

  // With the run still active the next message would go into the queue, and the failing
  // beginUserMessage below would not be reached.
  driver.endRun(session);
  driver.beginUserMessage = async () => {
    throw new Error('no model');
  };
  // Sending ，并列出 out of ，并列出期限 leaves 期限. The refused text is then put back in front of it, with a
  // blank line between the two.
  const refused = await submitComposer(store, session, '，并列出', { leaving: '，并列出' });
  expect(refused.composerDraft).toBe('，并列出\n\n期限');
});

test('what could not be sent comes back as it was typed', async () => {
  const { store, driver, session } = await openStore();
  await addComposerAttachments(store, session, [contract]);
  // A rejection at once lets the delivery, including the giving back, finish within the 250 ms
  // hold. The returned state therefore already shows the outcome and no waiting is needed.
  driver.beginUserMessage = async () => {
    throw new Error('no model');
  };
  const state = await submitComposer(store, session, ' 请审查 ');
  // The trimmed text is for the agent only. What comes back is the typed form, spaces and
  // attachment included.
  expect(state).toMatchObject({ composerDraft: ' 请审查 ', composerAttachments: [contract], lastError: 'no model' });
  // The message shown in the thread while it was being sent has to go again, or the words would
  // stand both there and in the composer.
  expect(messagesOf(store, session)).toEqual([]);
});

test('a refusal stands in its thread, wherever the user is, until something is sent or the reason is gone', async () => {
  const { store, driver, session, project } = await openStore();
  await submitComposer(store, session, 'hello');
  driver.endRun(session);
  // The new session exists only in the driver until refreshState has read it, so the refresh must
  // come before the selection.
  const elsewhere = driver.addSession(project.workspaceId);
  await refreshState(store);
  await selectSession(store, elsewhere);
  // Emits the refusal as an event of the first thread while another one is selected. Events are
  // applied asynchronously, hence the wait for the row to appear.
  const refuse = (code: string) => {
    const about = { sessionRef: session, timestamp: new Date().toISOString() };
    driver.emit({ ...about, type: 'runFailed', error: { message: `No: ${code}`, code }, isRefusal: true });
    return vi.waitFor(() => expect(reasons()).toContain(`No: ${code}`));
  };
  // Reads the rows of the first thread directly rather than those on display, and keeps the
  // activity rows that carry a tone.
  const reasons = () =>
    store.sessions.of(session).transcript.flatMap((row) => (row.kind === 'activity' && row.tone ? [row.label] : []));
  // Two different codes, so that the second refusal has to stand beside the first instead of
  // replacing it.
  await refuse('signIn');
  await refuse('credits');
  expect(store.findSessionRecord(session)).toMatchObject({ status: 'failed' });
  await selectSession(store, session);
  expect(reasons()).toEqual(['No: signIn', 'No: credits']);
  // Errors are forgotten by code: when the reason `signIn` is gone, the refusal about credits must
  // remain.
  forgetErrors(store, 'signIn');
  expect(reasons()).toEqual(['No: credits']);
  await submitComposer(store, session, 'again');
  expect(reasons()).toEqual([]);
});

test('a run that is slow to start holds nobody up', async () => {
  const { store, driver, session } = await openStore();
  // The placeholder keeps the variable callable for the type checker until the first pending
  // promise puts its own reject function here.
  let refuse = (_error: Error) => {};
  // The promise stays open until the test rejects it. A later call overwrites `refuse`, so it
  // belongs to the message sent last.
  driver.beginUserMessage = () => new Promise((_accept, reject) => (refuse = reject));
  // Delivery is still pending here, so the timer wins the race and the request is answered with an
  // emptied composer.
  expect((await submitComposer(store, session, 'hello')).composerDraft).toBe('');
  expect(messagesOf(store, session)).toEqual(['user: hello']);
  refuse(new Error('no model'));
  // Delivery goes on after the answer. A late rejection still gives the text back and reports the
  // error, which has to be awaited.
  await vi.waitFor(() => expect(store.state).toMatchObject({ composerDraft: 'hello', lastError: 'no model' }));
  expect(messagesOf(store, session)).toEqual([]);

  await submitComposer(store, session, 'again');
  // Typed between sending and refusal. The returned text must be joined to these words and must
  // not overwrite them: "again", a blank line, "something new".
  await updateComposerDraft(store, session, 'something new');
  refuse(new Error('still no model'));
  await vi.waitFor(() => expect(store.state.lastError).toBe('still no model'));
  expect(store.state.composerDraft).toBe('again\n\nsomething new');
  expect(messagesOf(store, session)).toEqual([]);

  await submitComposer(store, session, 'once more');
  // The same case with a file added meanwhile instead of text: the composer is no longer empty
  // when the refused words return.
  await addComposerAttachments(store, session, [contract]);
  refuse(new Error('no model at all'));
  await vi.waitFor(() => expect(store.state.lastError).toBe('no model at all'));
  expect(store.state.composerDraft).toContain('once more');
  expect(messagesOf(store, session)).toEqual([]);
});

test('of messages that the user and another thread queue at the same moment none is lost', async () => {
  const { store, driver, session } = await openStore();
  // Starts a run, so that both messages below meet a running agent and have to be queued.
  await submitComposer(store, session, 'first');
  const replace = driver.replaceQueuedMessages.bind(driver);
  // The pause widens the gap between reading the queue and writing it back. If both senders read
  // the same queue, the later write would drop the message of the earlier one.
  driver.replaceQueuedMessages = async (...change) => {
    await new Promise((resolve) => setTimeout(resolve, 10));
    return replace(...change);
  };
  await Promise.all([
    submitComposer(store, session, 'from the user'),
    sendThreadMessage(store, session, 'from a thread'),
  ]);
  // Which of the two comes first is not promised, so the texts are sorted before they are
  // compared.
  expect(
    driver
      .session(session)
      .queue.map(({ text }) => text)
      .toSorted(),
  ).toEqual(['from a thread', 'from the user']);
});

test('a message that the driver has not taken yet outlives a crash', async () => {
  const { store, driver, session, home } = await openStore();
  await addComposerAttachments(store, session, [contract]);
  let accept = () => {};
  // Stands for a driver that has not answered yet. Calling `accept` hands over a run whose
  // completion is already settled.
  driver.beginUserMessage = () => new Promise((resolve) => (accept = () => resolve({ completion: Promise.resolve() })));
  await submitComposer(store, session, '请审查');
  await updateComposerDraft(store, session, '还有');
  expect(store.state).toMatchObject({ composerDraft: '还有', composerAttachments: [] });
  /** What the next start would show. */
  const saved = async () => {
    // The draft is read from the written file and the attachments from their own store, since a
    // restart has both places to restore from.
    await persistUiState(store);
    const { composerDraftsBySession } = await readPersistedUiState(join(home, 'ui-state.json'));
    return [composerDraftsBySession?.[sessionKey(session)], await store.attachmentStore.read(sessionKey(session))];
  };
  // On disk the unaccepted message still stands before the new draft, with its file, although the
  // composer on screen shows only 还有 and no attachment.
  expect(await saved()).toEqual(['请审查\n\n还有', [contract]]);
  accept();
  // Acceptance is what takes the message off the disk. That happens asynchronously, so saving and
  // reading are repeated until only 还有 is left.
  await vi.waitFor(async () => expect(await saved()).toEqual(['还有', []]));
});

test('a refusal stays readable until somebody types, also when the page saves the words it was given back', async () => {
  const { store, driver, session } = await openStore();
  driver.beginUserMessage = () => Promise.reject(new Error('No credits left'));
  await submitComposer(store, session, '货款多少？');
  await vi.waitFor(() =>
    expect(store.state).toMatchObject({ lastError: 'No credits left', composerDraft: '货款多少？' }),
  );
  // The page saves the words it was just given. The text equals the stored draft, so this does not
  // count as typing and the error stays.
  expect((await updateComposerDraft(store, session, '货款多少？')).lastError).toBe('No credits left');
  // One changed character or more is typing, and it takes the error away.
  expect((await updateComposerDraft(store, session, '货款还有多少？')).lastError).toBeUndefined();
});

test('a run that fails later is told with its own thread', async () => {
  const { store, driver, session, project } = await openStore();
  const other = driver.addSession(project.workspaceId);
  await submitComposer(store, session, 'hello');
  await selectSession(store, other);
  driver.endRun(session, 'Model overloaded');
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('failed'));
  // The state's lastError concerns the thread on display, and the failure belongs to the one the
  // user has left.
  expect(store.state.lastError).toBeUndefined();
  // The error is kept in the memory of its own session, and no entry turns up for the selected
  // one.
  expect(store.sessions.collect((memory) => memory.error?.message)).toEqual({
    [sessionKey(session)]: 'Model overloaded',
  });
});

test('what another program said in the thread is shown before what is said here', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  // The second message has to start a run of its own. If the first were still active, it would be
  // queued and the wrapper below would not be called.
  driver.endRun(session);
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('idle'));
  const begin = driver.beginUserMessage.bind(driver);
  // Slips a message from another program in between the user's sending and the actual start of the
  // run. Its time lies a minute back, and the event says that the thread was changed elsewhere.
  driver.beginUserMessage = async (...sent) => {
    const createdAt = new Date(Date.now() - 60_000).toISOString();
    driver.session(session).transcript.push({ kind: 'message', id: 'o', role: 'user', createdAt, text: 'elsewhere' });
    const snapshot = driver.snapshot(session);
    driver.emit({
      type: 'sessionUpdated',
      sessionRef: session,
      timestamp: createdAt,
      snapshot,
      changedElsewhere: true,
    });
    // Leaves time for the event to be handled while the user's own message is still on its way to
    // the agent.
    await new Promise((resolve) => setTimeout(resolve, 5));
    return begin(...sent);
  };
  await submitComposer(store, session, 'second');
  expect(messagesOf(store, session)).toEqual(['user: first', 'user: elsewhere', 'user: second']);
});

test('the next question never stands beside the failure before it', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'hello');
  driver.endRun(session, 'Model overloaded');
  await vi.waitFor(() => expect(store.state.lastError).toBe('Model overloaded'));
  const published: (string | undefined)[] = [];
  // Starts with the old error, so that a transcript published before the error is cleared would be
  // caught with it.
  let shownError: string | undefined = store.state.lastError;
  store.listeners.add((state) => (shownError = state.lastError));
  // Notes which error was on display each time the transcript was published.
  store.selectedTranscriptListeners.add(() => published.push(shownError));
  await submitComposer(store, session, 'again');
  // The set must hold exactly `undefined`. An old error would add a second value, and no
  // publication at all would leave the set empty, so both cases fail.
  expect(new Set(published)).toEqual(new Set([undefined]));
});

test('a run that fails at once leaves its reason', async () => {
  const { store, driver, session } = await openStore();
  const begin = driver.beginUserMessage.bind(driver);
  // The run fails before its start has even been reported. submitWith clears the old error ahead
  // of delivery for this reason: clearing afterwards would wipe out the new one.
  driver.beginUserMessage = async (...sent) => {
    const run = await begin(...sent);
    driver.endRun(session, 'No credit left');
    return run;
  };
  expect((await submitComposer(store, session, 'hello')).lastError).toBe('No credit left');
});

test('while the agent runs, messages wait in a queue or redirect the run', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'follow up');
  await submitComposer(store, session, 'steer', { deliverAs: 'steer' });
  // The driver holds both messages, each with its mode. Without `deliverAs` a message is a
  // followUp.
  expect(driver.session(session).queue.map(({ mode, text }) => `${mode}: ${text}`)).toEqual([
    'followUp: follow up',
    'steer: steer',
  ]);
  // The composer lists only the message that waits for its turn. The steering one already counts
  // as said and stands in the thread.
  expect(store.state.queuedComposerMessages.map(({ text }) => text)).toEqual(['follow up']);
  expect(messagesOf(store, session)).toEqual(['user: first', 'user: steer']);

  const [waiting] = store.state.queuedComposerMessages;
  await steerQueuedComposerMessage(store, session, waiting!.id);
  expect(store.state.queuedComposerMessages).toEqual([]);

  // From here the driver refuses any change of its queue, which is the path a steering message
  // takes while the agent runs.
  driver.replaceQueuedMessages = async () => {
    throw new Error('closed');
  };
  const refused = await submitComposer(store, session, 'steer again', { deliverAs: 'steer' });
  expect(refused).toMatchObject({ composerDraft: 'steer again', lastError: 'closed' });
  // "follow up" moved into the thread when it was steered, while the refused "steer again" has
  // left no trace there.
  expect(messagesOf(store, session)).toEqual(['user: first', 'user: steer', 'user: follow up']);
});

test('a queued message can be edited, and what was in the composer before comes back', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'one');
  await submitComposer(store, session, 'two');
  const [one] = store.state.queuedComposerMessages;
  await addComposerAttachments(store, session, [contract]);

  // The last argument is what the window holds at this moment. It is set aside together with the
  // attachments while the queued text takes over the composer.
  const editing = await editQueuedComposerMessage(store, session, one!.id, 'unsent thought');
  expect(editing).toMatchObject({ composerDraft: 'one', composerAttachments: [], editingQueuedMessageId: one!.id });
  const before = { composerDraft: 'unsent thought', composerAttachments: [contract] };
  expect(await cancelQueuedComposerEdit(store, session)).toMatchObject(before);

  await editQueuedComposerMessage(store, session, one!.id, 'unsent thought');
  // Submitting during an edit replaces the queued message and also brings back what was set aside.
  const submitted = await submitComposer(store, session, 'one, but better');
  expect(submitted).toMatchObject(before);
  expect(submitted.editingQueuedMessageId).toBeUndefined();
  // The corrected message keeps its id, its creation time and its place before "two", so the edit
  // costs it no turn.
  expect(driver.session(session).queue).toMatchObject([
    { id: one!.id, createdAt: one!.createdAt, text: 'one, but better' },
    { text: 'two' },
  ]);

  await editQueuedComposerMessage(store, session, one!.id, 'unsent thought');
  // Removing the very message that is being edited ends the edit too, and the composer must not be
  // left with its words.
  expect(await removeQueuedComposerMessage(store, session, one!.id)).toMatchObject(before);
  expect(driver.session(session).queue).toMatchObject([{ text: 'two' }]);

  // A stopped run leaves its queue: the edited message is sent now, and only once.
  await cancelCurrentRun(store, session);
  // Delivery chooses between queue and agent by the session's status, so the test waits until the
  // stop has been applied.
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('idle'));
  await editQueuedComposerMessage(store, session, store.state.queuedComposerMessages[0]!.id);
  expect(await submitComposer(store, session, 'two, but now')).toMatchObject(before);
  // With no run active, the old entry is taken out of the queue before the new text is sent. Left
  // there, "two" would follow later in its old words.
  expect(driver.session(session).queue).toEqual([]);
  expect(messagesOf(store, session)).toEqual(['user: first', 'user: two, but now']);
});

test('what stood in the composer outlasts the edit of one queued message after another, and the end of the program', async () => {
  const { store, session } = await openStore();
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'one');
  await submitComposer(store, session, 'two');
  const [one, two] = store.state.queuedComposerMessages.map(({ id }) => id);
  // Saves, then reads back what a restart would find. The draft of the open session is written in
  // two places, and they must agree.
  const kept = async () => {
    await persistUiState(store);
    const { composerDraft, composerDraftsBySession } = await readPersistedUiState(store.uiStateFilePath);
    expect(composerDraftsBySession).toEqual({ [sessionKey(session)]: composerDraft });
    return [composerDraft, await store.attachmentStore.read(sessionKey(session))];
  };
  await addComposerAttachments(store, session, [contract]);
  await editQueuedComposerMessage(store, session, one!, 'unsent thought');
  // During an edit the file keeps what stood in the composer before, not the queued text "one",
  // which is still safe in the queue.
  expect(await kept()).toEqual(['unsent thought', [contract]]);
  await updateComposerDraft(store, session, 'one, but better');
  // Going from one edit to the next without submitting: the changed words of the first message
  // have no other home, so they join what was set aside.
  await editQueuedComposerMessage(store, session, two!, 'one, but better');
  expect(await kept()).toEqual(['unsent thought\n\none, but better', [contract]]);
  expect(await cancelQueuedComposerEdit(store, session)).toMatchObject({
    composerDraft: 'unsent thought\n\none, but better',
    composerAttachments: [contract],
  });
});

test('a message that was sent while it was being edited gives the composer back, and is not said twice', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'one');
  await addComposerAttachments(store, session, [contract]);
  const before = { composerDraft: 'unsent thought', composerAttachments: [contract] };
  // A function, because the queue is different at each use and the first waiting message has to be
  // looked up anew.
  const edit = () =>
    editQueuedComposerMessage(store, session, store.state.queuedComposerMessages[0]!.id, 'unsent thought');
  // The run has ended: the driver takes the next message out of its queue.
  const sendNext = () => driver.replaceQueuedMessages(session, []);
  await edit();
  // By the time the correction is delivered, its message has left the queue. As the text is
  // unchanged there is nothing more to say, and delivery is skipped.
  const [submitted] = await Promise.all([submitComposer(store, session, 'one'), sendNext()]);
  expect(submitted).toMatchObject(before);
  // Emptying the fake's queue adds nothing to the thread, so a second "one" here could only come
  // from a repeated delivery.
  expect(messagesOf(store, session)).toEqual(['user: first']);

  await submitComposer(store, session, 'two');
  await edit();
  // This time the text was changed but not submitted. When the message leaves the queue, the edit
  // ends by itself and the changed words are kept behind the earlier draft.
  await updateComposerDraft(store, session, 'two, but better');
  await sendNext();
  await vi.waitFor(() => expect(store.state.composerDraft).toBe('unsent thought\n\ntwo, but better'));
  // A window that typed on meanwhile writes over nothing of it.
  const late = await updateComposerDraft(store, session, 'two, but better still', 'two, but better');
  // The window's change against its `madeFrom` is the word "still". It is added to the merged
  // draft, whose first part the window has not seen yet.
  expect(late.composerDraft).toBe('unsent thought\n\ntwo, but better still');
});

test('a waiting message that is slow to be sent, or refused, costs no word of what is being written', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'one');
  // Stopping leaves "one" in the queue with no run active, so its correction goes to
  // beginUserMessage instead of back into the queue.
  await cancelCurrentRun(store, session);
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('idle'));
  await addComposerAttachments(store, session, [contract]);
  let refuse = (_error: Error) => {};
  driver.beginUserMessage = () => new Promise((_accept, reject) => (refuse = reject));
  await editQueuedComposerMessage(store, session, store.state.queuedComposerMessages[0]!.id, 'unsent thought');
  // Answered while the sending is still pending: what was set aside is already back, so the user
  // can go on writing.
  expect(await submitComposer(store, session, 'one')).toMatchObject({
    composerDraft: 'unsent thought',
    composerAttachments: [contract],
  });
  await updateComposerDraft(store, session, 'unsent thought that goes on');
  refuse(new Error('no model'));
  await vi.waitFor(() => expect(store.state.lastError).toBe('no model'));
  // Whoever chooses another model finds the words where they were.
  await setSessionModel(store, session, 'openai', 'gpt');
  // Waits for outstanding events of the session, so that a late one that disturbed the composer
  // would show in the checks below.
  await store.sessionEventQueues.settled(sessionKey(session));
  // The refused message stands in front of the words that were typed on while it was pending, and
  // the file is there once, not twice.
  expect(store.state.composerDraft).toBe('one\n\nunsent thought that goes on');
  expect(store.state.composerAttachments).toEqual([contract]);
});

test('the last words before a stop belong to the answer before them', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'hello');
  const words = Array.from({ length: 50 }, (_, index) => `${index} `);
  // Sent in one go without waiting, so that many of the pieces can still be unapplied when the
  // stop arrives.
  for (const text of words) driver.emit({ type: 'assistantDelta', sessionRef: session, timestamp: '', text });
  await cancelCurrentRun(store, session);
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('idle'));
  // All fifty pieces have to end up in one answer and in order: "0 1 2 " and so on up to "49 ".
  expect(messagesOf(store, session)).toEqual(['user: hello', `assistant: ${words.join('')}`]);
});

test('what a stopped run never heard waits in the queue, where it can be seen and removed', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'not that one', { deliverAs: 'steer' });
  expect(messagesOf(store, session)).toEqual(['user: first', 'user: not that one']);
  const [message] = driver.session(session).queue;
  // Turns the unheard steering message into a followUp, the mode that the composer's list shows.
  await driver.replaceQueuedMessages(session, [{ ...message!, mode: 'followUp' }]);
  await cancelCurrentRun(store, session);
  await vi.waitFor(() => expect(store.state.queuedComposerMessages).toMatchObject([{ text: 'not that one' }]));
  // Once it waits again it counts as unsaid, so it must leave the thread and not be visible in
  // both places.
  expect(messagesOf(store, session)).toEqual(['user: first']);
});

test('a skill that the window does not know never waits as an ordinary message', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, 'first');
  // Replaced only after "first" has started its run, so an ordinary message would now be queued
  // and would not meet this error.
  driver.beginUserMessage = async () => {
    throw new Error('no such skill');
  };
  // Text that begins with "/skill:" skips the queue even while the agent runs. The agent itself
  // rejects the unknown skill, and the whole command comes back.
  const refused = await submitComposer(store, session, '/skill:gone the lease');
  expect(refused).toMatchObject({ composerDraft: '/skill:gone the lease', lastError: 'no such skill' });
  expect(driver.session(session).queue).toEqual([]);
});

test('a waiting message that is edited into the command of a skill does not go out in its old words, too', async () => {
  const { store, driver, session } = await openStore((fake) => {
    const sourceInfo = { path: '/x/SKILL.md', source: 'user', scope: 'user', origin: 'top-level' } as const;
    for (const known of fake.sessions.values())
      known.commands = [{ name: 'skill:review', source: 'skill', sourceInfo }];
  });
  await submitComposer(store, session, 'first');
  await submitComposer(store, session, 'the lease');
  await editQueuedComposerMessage(store, session, store.state.queuedComposerMessages[0]!.id);
  // As a queued message is being edited, the skill's command is treated as its correction and not
  // as a separate command. Delivery first removes "the lease" from the queue, then sends the
  // command directly.
  const state = await submitComposer(store, session, '/skill:review the lease');
  expect(state.editingQueuedMessageId).toBeUndefined();
  expect(driver.session(session).queue).toEqual([]);
  expect(messagesOf(store, session)).toEqual(['user: first', 'user: /skill:review the lease']);
});

test("an agent's command is answered when it has started, and learned from when it ends", async () => {
  // Registers the three commands both with the session and as parts of one extension that the
  // runtime reports.
  const { store, driver, session } = await openStore((fake) => {
    const names = ['compact', 'footer', 'broken'];
    const sourceInfo = { path: '/x/extension.ts', source: 'x', scope: 'user', origin: 'top-level' } as const;
    const [only] = fake.sessions.values();
    only!.commands = names.map((name) => ({ name, source: 'extension', sourceInfo }));
    const extension = { path: sourceInfo.path, displayName: 'x', enabled: true, commands: names, sourceInfo };
    const extensions = [{ ...extension, tools: [], flags: [], shortcuts: [], diagnostics: [] }];
    fake.runtimeSupervisor.contents = { ...fake.runtimeSupervisor.contents, extensions };
  });
  // Flattens what was learned in all workspaces into short lines such as "compact: supported".
  const learned = () =>
    Object.values(store.state.extensionCommandCompatibilityByWorkspace)
      .flat()
      .map(({ commandName, status }) => `${commandName}: ${status}`);

  // The agent's own "compact" goes before the application's.
  await submitComposer(store, session, '/compact now');
  expect(messagesOf(store, session)).toEqual(['user: /compact now']);
  expect(store.findSessionRecord(session)?.status).toBe('running');
  // A start proves nothing yet: the verdict is made when the run's completion settles.
  expect(learned()).toEqual([]);
  driver.endRun(session);
  await vi.waitFor(() => expect(learned()).toEqual(['compact: supported']));

  await submitComposer(store, session, '/footer');
  const issue = { capability: 'setFooter', message: 'no footer' };
  // The issue arrives while /footer is the pending command, and so the verdict on it becomes
  // terminal-only although the run ends without an error.
  driver.emit({ type: 'extensionCompatibilityIssue', sessionRef: session, timestamp: '', issue });
  driver.endRun(session);
  await vi.waitFor(() => expect(learned()).toEqual(['compact: supported', 'footer: terminal-only']));
  // The learned verdict is consulted before anything is sent. The text is put back into the
  // composer and the stored explanation is shown as the error.
  const refused = await submitComposer(store, session, '/footer again');
  expect(refused).toMatchObject({ composerDraft: '/footer again', lastError: expect.stringContaining('footer UI') });

  await submitComposer(store, session, '/broken');
  driver.endRun(session, 'it broke');
  await vi.waitFor(() => expect(store.state.lastError).toBe('it broke'));
  // The pending command is cleared when its end has been processed. Counting the verdicts earlier
  // could pass simply because nothing had been decided yet.
  await vi.waitFor(() => expect(store.sessions.of(session).live.pendingCommand).toBeUndefined());
  // A run that failed says nothing about whether the command works here, so "broken" gets no
  // verdict.
  expect(learned()).toHaveLength(2);
});

test('commands of the application never reach the agent', async () => {
  const { store, driver, session } = await openStore();
  await submitComposer(store, session, '/status');
  // The model's id may itself contain a colon: everything after "openai:" has to survive as
  // "gpt:4".
  await submitComposer(store, session, '/model openai:gpt:4');
  // Words after the level are ignored, so "high please" sets "high".
  await submitComposer(store, session, '/thinking high please');
  // Spaces at the ends are dropped and the double space inside becomes a single one.
  await submitComposer(store, session, '/name  租赁  纠纷 ');
  await submitComposer(store, session, '/session');
  expect(timelineOf(store, session).map((item) => 'label' in item && item.label)).toEqual([
    'This conversation uses the default model',
    'Model set to openai:gpt:4',
    'Thinking set to high',
    'Renamed to 租赁 纠纷',
    `Conversation 租赁 纠纷 · ID ${session.sessionId} · Project 张某诉王某`,
  ]);
  expect(driver.calls.some(([name]) => name === 'beginUserMessage')).toBe(false);

  // Without a choice the command cannot be carried out. It is answered with a hint and still not
  // passed on as a message.
  const hinted = await submitComposer(store, session, '/model');
  expect(hinted.lastError).toBe('Choose a provider and model from the slash menu before sending /model.');
  expect((await submitComposer(store, session, '/reload')).lastError).toBeUndefined();

  driver.setSessionModel = async () => {
    throw new Error('unknown model');
  };
  // A space separates provider and model as well as a colon does. Here the driver's own error is
  // what the user gets to see.
  expect((await submitComposer(store, session, '/model x y')).lastError).toBe('unknown model');

  // /status takes no further words, so a sentence that merely begins with it is an ordinary
  // message.
  await submitComposer(store, session, '/status of the claim?');
  expect(messagesOf(store, session)).toEqual(['user: /status of the claim?']);
});

test('a compaction holds nobody up and brings its summary when it is ready', async () => {
  const { store, driver, session } = await openStore();
  const compact = driver.compactSession.bind(driver);
  let finish = () => {};
  const summary = new Promise<void>((resolve) => (finish = resolve));
  // Holds the compaction back until `finish` is called, then lets the real fake do its work.
  driver.compactSession = async (ref, instructions) => {
    await summary;
    return compact(ref, instructions);
  };
  await submitComposer(store, session, '/compact 只留事实');
  await updateComposerDraft(store, session, 'next thought');
  // submitComposer has already answered, yet the thread must show nothing before the summary
  // exists.
  expect(timelineOf(store, session)).toEqual([]);
  finish();
  await vi.waitFor(() => expect(timelineOf(store, session)).toHaveLength(2));
  // What follows the command's name is handed over as instructions for the summary.
  expect(driver.calls).toContainEqual(['compactSession', session, '只留事实']);
  expect(store.state.composerDraft).toBe('next thought');
});

// Prose and the command of a known skill are kept. A piece of the application's own /model
// command, even unfinished, was typed to make this choice and is removed.
test.each([
  ['请审查这份合同', '请审查这份合同'],
  ['/review 请审查', '/review 请审查'],
  ['/mod', ''],
  ['/model openai ', ''],
])('choosing a model while the composer holds %j leaves %j', async (draft, left) => {
  const { store, driver, session } = await openStore((fake) => {
    const sourceInfo = { path: '/s', source: 's', scope: 'user', origin: 'top-level' } as const;
    // Makes /review a known command; the second row depends on it.
    [...fake.sessions.values()][0]!.commands = [{ name: 'review', source: 'skill', sourceInfo }];
  });
  await updateComposerDraft(store, session, draft);
  await addComposerAttachments(store, session, [contract]);
  const state = await setSessionModel(store, session, 'openai', 'gpt');
  expect(state.composerDraft).toBe(left);
  expect(state.composerAttachments).toHaveLength(1);
  expect(driver.session(session).config).toEqual({ provider: 'openai', modelId: 'gpt' });
  // Driver and store each hold the session's configuration, and both must name the new model.
  expect(store.findSessionRecord(session)?.config).toEqual({ provider: 'openai', modelId: 'gpt' });
});

test('while the firm’s service chooses the models, a thread keeps the one it has', async () => {
  const { store, driver, session } = await openStore();
  vi.stubEnv('CORVELANE_SERVICE_URL', 'https://firm.example');
  // Undoes the variable even when an expectation fails, so that it can't affect the tests that
  // follow.
  onTestFinished(() => void vi.unstubAllEnvs());
  expect((await setSessionModel(store, session, 'p', 'x')).lastError).toBe('模型由管理后台统一配置。');
  expect(driver.session(session).config).not.toMatchObject({ modelId: 'x' });
  // Written straight into the store, because setSessionModel refuses any choice while the variable
  // is set.
  store.updateSessionConfig(session, { provider: 'corvelane-managed-9b7c', modelId: 'managed' });
  await submitComposer(store, session, '/status');
  expect(timelineOf(store, session).at(-1)).toMatchObject({ label: 'Your administrator chooses the model' });
});

test('a command takes its own text away, not the files that wait for the next message', async () => {
  const { store, driver, session } = await openStore();
  await addComposerAttachments(store, session, [contract]);
  const state = await submitComposer(store, session, '/status');
  // The command's text has been used, but the file was meant for a message and none was sent.
  expect([state.composerDraft, state.composerAttachments.length]).toEqual(['', 1]);
  driver.compactSession = async () => {
    throw new Error('too short');
  };
  await submitComposer(store, session, '/compact');
  await vi.waitFor(() => expect(store.state.lastError).toBe('too short'));
  // When the command fails later, its text returns and the attachment, which stayed all along, is
  // not doubled.
  expect(store.state).toMatchObject({ composerDraft: '/compact', composerAttachments: [contract] });
});

/*
 * Checks how threads are started and forked, with a store from openStore and a fake driver whose
 * methods are replaced where a test needs a delay or a failure. startThread resolves before the
 * driver has taken the first message or a title has come, so what follows is awaited with
 * vi.waitFor. Results are looked up in the store's state, in the driver's sessions and calls, and
 * in the files on disk. Promises that a test resolves itself fix the order of events that would
 * otherwise race.
 */
import { execFileSync } from 'node:child_process';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newThreadDraftIn, newThreadPlace, wordsOfAttached, wordsOfNewThread } from '../../common/new-thread-draft.ts';
import { sessionKey } from '../../common/state.ts';
import { setProjectTrust } from '../store/configuration.ts';
import { HalfWrittenStore } from '../store/half-written-store.ts';
import { flushPersistence } from '../store/persistence.ts';
import { readAttachments } from '../store/stored-attachments.ts';
import { readPersistedUiState } from '../store/ui-state-file.ts';
import { updateComposerDraft } from './composer-drafts.ts';
import { submitComposer } from './submit-composer.ts';
import { messagesOf, openStore, type OpenStore } from './testing/open-store.ts';
import { removeWorktree } from './worktrees.ts';
import { refreshState } from '../store/rebuild.ts';
import { forkThread } from './fork-thread.ts';
import { renameSession, selectSession } from './sessions.ts';
import { startThread as start } from './start-thread.ts';

/** From its own view. */
const startThread: typeof start = (store, input) => {
  // startThread moves the selection to the new thread when this view is open at the time the
  // session is ready; in another view it keeps what is shown. selectedSession would then return
  // the old thread.
  store.changeState({ activeView: 'new-thread' });
  return start(store, input);
};
/**
 * Follows the selection, not a certain thread, so tests that start several keep each result in a
 * variable before going on.
 */
const selectedSession = ({ store }: OpenStore) => store.selectedSessionRef()!;

test('a new thread shows its first message and takes a title from it', async () => {
  const opened = await openStore();
  const { store, driver, project } = opened;
  let answerTitle: (title: string) => void = () => {};
  // Each call puts its own resolver into answerTitle, so the test decides when a title arrives,
  // and the later answer goes to the second thread.
  driver.generateThreadTitle = () => new Promise((resolve) => (answerTitle = resolve));
  const start = { rootWorkspaceId: project.workspaceId, environment: 'local', provider: 'openai' } as const;
  await startThread(store, { ...start, prompt: ' 起草起诉状 ', thinkingLevel: 'high' });
  const session = selectedSession(opened);
  // The row is there as soon as startThread resolves, because it is added while the session is
  // being shown. The blanks around the prompt are trimmed.
  expect(messagesOf(store, session)).toEqual(['user: 起草起诉状']);
  await vi.waitFor(() => expect(messagesOf(store, session)).toEqual(['user: 起草起诉状']));
  // A provider without a modelId chooses no model: startThread needs both or else takes the
  // default. So the thinking level is all that is expected here.
  expect(driver.session(session).config).toEqual({ thinkingLevel: 'high' });
  answerTitle('王某借款案');
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.title).toBe('王某借款案'));

  // The user is quicker than the model.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  await startThread(store, { ...start, prompt: 'second' });
  const second = selectedSession(opened);
  // Renaming withdraws the pending generated title before it calls the driver, so the answer below
  // comes too late.
  await renameSession(store, second, 'Mine');
  answerTitle('Generated');
  // The warning shows that the late title has been dealt with. Without waiting for it, the title
  // check below could pass before the answer had any chance to do harm.
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith(expect.stringContaining('auto-title skipped')));
  expect(store.findSessionRecord(second)?.title).toBe('Mine');
  warn.mockRestore();
});

test('whoever looks at another thread before a new one begins stays there', async () => {
  const { store, driver, project, session } = await openStore();
  // Gives the shown thread a draft of its own, to prove that the composer is not swapped when the
  // other thread begins.
  await updateComposerDraft(store, session, 'To another client');
  const input = { rootWorkspaceId: project.workspaceId, environment: 'local', prompt: 'What do these show?' } as const;
  // Calls `start` itself, not the wrapper above, so the new-thread view is not open and the
  // selection has to stay.
  const state = await start(store, input);
  expect(state).toMatchObject({ activeView: 'threads', composerDraft: 'To another client' });
  expect(store.selectedSessionRef()).toEqual(session);
  // The message is still sent although its thread is not shown. The session's id isn't at hand
  // here, so the call is matched by workspace and text.
  await vi.waitFor(() =>
    expect(driver.calls.at(-1)).toMatchObject([
      'beginUserMessage',
      { workspaceId: project.workspaceId },
      { text: 'What do these show?' },
    ]),
  );
});

test('what is added to a first question at once comes behind it, however slow the disk is', async () => {
  const opened = await openStore();
  const { store, driver, project } = opened;
  let goOn = () => {};
  const disk = new Promise<void>((resolve) => (goOn = resolve));
  const draft = newThreadPlace(project.workspaceId);
  // Holds up the saving of the new thread's draft and nothing else. The first message forgets that
  // draft on its way to the driver, so it is stuck until goOn() is called.
  vi.spyOn(store.halfWritten, 'save').mockImplementation(async (place) => (place === draft ? disk : undefined));
  await startThread(store, { rootWorkspaceId: project.workspaceId, environment: 'local', prompt: 'Draft a letter' });
  const session = selectedSession(opened);
  await vi.waitFor(() => expect(messagesOf(store, session)).toHaveLength(1));
  // Submitted while the first message is still held up. It must not overtake: once the disk goes
  // on, the first stands in the transcript and this one in the queue.
  await submitComposer(store, session, 'In English, please');
  goOn();
  await vi.waitFor(() => expect(driver.session(session).queue).toMatchObject([{ text: 'In English, please' }]));
  expect(driver.session(session).transcript).toMatchObject([{ text: 'Draft a letter' }]);
});

test('a picture that a draft only names is shown in the new thread', async () => {
  const opened = await openStore();
  const { store, driver, project } = opened;
  const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const kept = await driver.pictures.keep({ data: pixel });
  const named = { ...kept, id: 'scan', name: 'scan.png', data: '' };
  // There is no prompt: an attachment alone is enough for a first message, and no title is
  // generated for it.
  await startThread(store, { rootWorkspaceId: project.workspaceId, environment: 'local', attachments: [named] });
  const [first] = store.sessions.of(selectedSession(opened)).transcript;
  // The picture's data is read back from where pictures.keep put it; startThread does this before
  // it writes the row.
  expect(first).toMatchObject({ role: 'user', attachments: [{ name: 'scan.png', data: pixel }] });
});

test('a first message that cannot be sent stays readable, beside its error, and is there to be sent again', async () => {
  const opened = await openStore();
  const { store, driver, project } = opened;
  // Bound, so that the real method still works on the driver when it is put back for the second
  // try.
  const begin = driver.beginUserMessage.bind(driver);
  driver.beginUserMessage = async () => {
    throw new Error('No model is configured.');
  };
  const file = { id: 'f', kind: 'file', name: 'lease.pdf', mimeType: 'application/pdf', fsPath: '/lease.pdf' } as const;
  const start = { rootWorkspaceId: project.workspaceId, environment: 'local' } as const;
  await startThread(store, { ...start, prompt: 'hello', attachments: [file] });
  // startThread itself has succeeded by now: the thread exists, and the failure of its message
  // arrives later through the state.
  await vi.waitFor(() => expect(store.state.lastError).toBe('No model is configured.'));
  const session = selectedSession(opened);
  expect(messagesOf(store, session)).toEqual(['user: hello']);
  expect(store.state).toMatchObject({ composerDraft: 'hello', composerAttachments: [file] });
  // Read from the file and not from memory, so the words would also outlast a restart.
  const { composerDraftsBySession } = await readPersistedUiState(store.uiStateFilePath);
  expect(composerDraftsBySession?.[sessionKey(session)]).toBe('hello');

  driver.beginUserMessage = begin;
  await submitComposer(store, session, 'hello');
  // One row, not two: the refused row stays until the next try and is then replaced by it.
  await vi.waitFor(() => expect(messagesOf(store, session)).toEqual(['user: hello']));
});

test('threads work in their own checkouts, and a failed start leaves none behind', async () => {
  const opened = await openStore((fake) => {
    const [project] = fake.workspaces;
    const git = (...args: string[]) => execFileSync('git', args, { cwd: project!.path });
    git('init', '-q');
    // A worktree needs a commit to start from, and an empty one will do. Name and address are
    // passed along because the machine may have no git identity.
    git('-c', 'user.name=T', '-c', 'user.email=t@example.com', 'commit', '-qm', 'start', '--allow-empty');
  });
  const { store, driver, project, session } = opened;
  // The folder may not exist before the first checkout is made; that counts as no checkouts.
  const checkouts = async () => readdir(join(store.worktreeRoot, 'worktree')).catch(() => []);
  const start = { rootWorkspaceId: project.workspaceId, environment: 'worktree', prompt: '审查合同' } as const;

  await setProjectTrust(store, project.workspaceId, true);
  await startThread(store, start);
  const [folder] = await checkouts();
  // The thread belongs to the checkout's own workspace, not to the project's. That workspace is
  // named after the prompt, and its branch ends in the name of the folder.
  const started = store.state.workspaces.find((workspace) => workspace.id === selectedSession(opened).workspaceId);
  expect(started).toMatchObject({
    kind: 'worktree',
    rootWorkspaceId: project.workspaceId,
    name: '审查合同',
    branchName: `corvelane/${folder}`,
  });
  expect(store.state.worktreesByWorkspace[project.workspaceId]).toMatchObject([{ linkedWorkspaceId: started!.id }]);

  const source = { sourceWorkspaceId: session.workspaceId, sourceSessionId: session.sessionId };
  const fork = { ...source, rootWorkspaceId: project.workspaceId, environment: 'worktree' } as const;
  // Both ways of making a session fail here, which happens after the checkout has been created, so
  // there is something to clean up.
  const broken = (['createSession', 'forkSession'] as const).map((name) =>
    vi.spyOn(driver, name).mockRejectedValue(new Error('disk full')),
  );
  expect((await startThread(store, start)).lastError).toBe('disk full');
  expect((await forkThread(store, fork)).lastError).toBe('disk full');
  // Still the first checkout alone: the failed start and the failed fork have each taken theirs
  // away again. The refreshed list below shows no leftover workspace either.
  expect(await checkouts()).toEqual([folder]);
  expect((await refreshState(store)).workspaces.map(({ name }) => name)).toEqual([project.displayName, '审查合同']);
  // The fork below needs the real methods again.
  for (const method of broken) method.mockRestore();

  await forkThread(store, { ...fork, sourceMessageIndex: 0, position: 'after' });
  expect(await checkouts()).toHaveLength(2);
  const [, , options] = driver.calls.findLast(([name]) => name === 'forkSession')!;
  expect(options).toMatchObject({ sourceMessageIndex: 0, position: 'after' });

  // Its conversation goes to the project, once it has come to an end.
  const copy = { workspaceId: project.workspaceId, worktreeId: started!.path };
  const conversation = { workspaceId: started!.id, sessionId: started!.sessions[0]!.id };
  // A checkout can't be removed while a run is going on in it; the refusal is reported in
  // lastError and not thrown.
  expect((await removeWorktree(store, copy)).lastError).toContain('is still at work');
  driver.endRun(conversation);
  // The end of the run reaches the store through the session's event queue. Removing the checkout
  // before the queue is settled could be refused again.
  await store.sessionEventQueues.settled(sessionKey(conversation));
  const { worktreesByWorkspace, workspaces } = await removeWorktree(store, copy);
  // The conversation keeps its session id and is now found under the project's workspace. The one
  // worktree that is left is the fork's.
  expect(store.findSessionRecord({ ...conversation, workspaceId: project.workspaceId })).toBeDefined();
  expect(worktreesByWorkspace[project.workspaceId]).toHaveLength(1);
  expect(workspaces.some((workspace) => workspace.id === started!.id)).toBe(false);
});

test('a fork continues in the composer with the message it was made at', async () => {
  const { store, driver, session, project } = await openStore();
  const fork = driver.forkSession.bind(driver);
  // Adds to the fake's answer the text of the message at which the fork was made, which is what
  // the composer should open with.
  driver.forkSession = async (ref, options) => ({ ...(await fork(ref, options)), selectedText: '原来的问题' });
  const state = await forkThread(store, {
    sourceWorkspaceId: session.workspaceId,
    sourceSessionId: session.sessionId,
    rootWorkspaceId: project.workspaceId,
    environment: 'local',
  });
  expect(state.composerDraft).toBe('原来的问题');
  expect(state.selectedSessionId).not.toBe(session.sessionId);
  // The text belongs to the fork alone: back in the source thread, the composer is empty.
  expect((await selectSession(store, session)).composerDraft).toBe('');
});

test('a question that is being sent lies in one place only, wherever the program is killed', async () => {
  const opened = await openStore();
  const { store, driver, project } = opened;
  const place = newThreadPlace(project.workspaceId);
  const file = { id: 'f', kind: 'file', name: 'lease.pdf', mimeType: 'application/pdf', fsPath: '/lease.pdf' } as const;
  // Stands in the draft but is not sent below, so it has to stay there when the sent words are
  // taken out.
  const later = { ...file, id: 'later' };
  await store.halfWritten.change(place, {
    ...wordsOfNewThread({ prompt: 'Is it valid? ' }),
    ...wordsOfAttached([file, later], {}),
  });
  await flushPersistence(store);
  const begin = driver.beginUserMessage.bind(driver);
  let onDisk: unknown;
  // Looks at the disk at the moment the driver is asked to take the message. A kill here must
  // neither lose the question nor leave it in two places.
  driver.beginUserMessage = async (...message) => {
    // A second store over the same folder reads what a restarted program would find, not what the
    // running one has in memory.
    const stored = new HalfWrittenStore(store.userDataDir, console.error);
    const { composerDraftsBySession = {} } = await readPersistedUiState(store.uiStateFilePath);
    onDisk = {
      newThread: newThreadDraftIn((await stored.read(place)).words),
      thread: composerDraftsBySession[sessionKey(selectedSession(opened))],
      files: (await readAttachments(store, sessionKey(selectedSession(opened)))).attachments,
    };
    return begin(...message);
  };
  const start = { rootWorkspaceId: project.workspaceId, environment: 'local' } as const;
  await startThread(store, { ...start, prompt: 'Is it valid? ', attachments: [file] });
  // The new thread's draft has lost the prompt and the sent file but kept `later`. The thread has
  // both as its own draft, with the prompt trimmed by startThread.
  await vi.waitFor(() =>
    expect(onDisk).toMatchObject({
      newThread: { prompt: '', attachments: [later] },
      thread: 'Is it valid?',
      files: [file],
    }),
  );
  // Once the driver has accepted the message, the thread's stored attachments are overwritten with
  // the empty list from memory, so nothing is offered for sending twice.
  await vi.waitFor(async () => {
    const { attachments } = await readAttachments(store, sessionKey(selectedSession(opened)));
    expect(attachments).toEqual([]);
  });
  expect(store.state).toMatchObject({ composerDraft: '', composerAttachments: [] });
});

test('a fork begins at the message that was chosen, also when minutes were written meanwhile', async () => {
  const { store, driver, project, session } = await openStore();
  const row = { kind: 'message', createdAt: '2027-01-01T00:00:00.000Z' } as const;
  const said = (id: string, text: string) => ({ ...row, id, role: 'assistant', text }) as const;
  const minutes = { ...row, id: 'minutes', role: 'compactionSummary', text: 'The lease ends in May.' } as const;
  // The driver has a summary that the store below lacks, and its ids differ, so neither index nor
  // id carries over. "Yes." occurs twice, so the text alone doesn't settle it either.
  driver.session(session).transcript = [said('1', 'Yes.'), minutes, said('2', 'Yes.'), said('3', 'No.')];
  store.sessions.of(session).transcript = [said('a', 'Yes.'), said('b', 'Yes.'), said('c', 'No.')];
  const source = { sourceWorkspaceId: session.workspaceId, sourceSessionId: session.sessionId };
  const input = { ...source, rootWorkspaceId: project.workspaceId, environment: 'local', position: 'after' } as const;
  // Index 1 is the second "Yes." in the store, row b. In the driver's list index 1 would be the
  // summary, and the first equal text would be message 1; the right answer is message 2.
  await forkThread(store, { ...input, sourceMessageIndex: 1 });
  const [, , options] = driver.calls.find(([name]) => name === 'forkSession')!;
  expect(options).toMatchObject({ sourceMessageId: '2', position: 'after' });
});

/*
 * Plays an extension's part against a store with a test driver, and checks what the user would see
 * and what the driver is told. A helper opens one selected thread and hands back three small
 * functions: one sends a request as a session event, one reads the extension state of that thread,
 * one lists the answers that reached the driver. The later tests go past dialogs: they hold the
 * driver's command reads open to count them, and run commands to their end to see what is
 * remembered about each.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { SessionCommand } from '../../common/runtime.ts';
import type { HostUiRequest } from '../../runtime-driver/src/types.ts';
import { finishRuntimeCommandExecution, formatCapabilityLabel } from '../store/command-compatibility.ts';
import { createThreadStore } from './testing/open-store.ts';
import { refreshState } from '../store/rebuild.ts';
import { reloadConfiguration } from '../store/configuration.ts';
import { selectSession } from './sessions.ts';
import { respondToHostUiRequest } from './answer-extension.ts';
import { emitTestSessionEvent } from './session-events.ts';
import { selectSessionFast, setActiveView } from '../store/selection.ts';

// The dialog test swaps the clock halfway through. Should it fail before it puts the clock back,
// the tests after it would otherwise wait on timers that never fire.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The flag becomes the answer of `shouldKeepSessionDialogs`, which decides whether open questions
 * outlive the moment when this store turns to another view.
 */
async function startWithThread(isShownElsewhere = false) {
  const { store, driver, folder } = await createThreadStore({ shouldKeepSessionDialogs: () => isShownElsewhere });
  driver.addWorkspace(folder, { workspaceId: 'w' });
  const session = driver.addSession('w', { id: 's' });
  await selectSessionFast(store, session);
  const ask = (request: HostUiRequest) =>
    emitTestSessionEvent(store, { type: 'hostUiRequest', sessionRef: session, timestamp: '', request });
  // The key is made of workspace and session id, so it holds just for the ids 'w' and 's' given
  // above. It is a function because the state is to be read at the moment of each check.
  const shown = () => store.state.sessionExtensionUiBySession['w:s'];
  // A recorded call is its name followed by its arguments. The session comes second and is
  // skipped, the answer third.
  const answers = () =>
    driver.calls.filter(([name]) => name === 'respondToHostUiRequest').map(([, , answer]) => answer);
  return { store, driver, session, ask, shown, answers };
}

test('an extension’s status, widgets and title stand as it set them last, until it starts anew', async () => {
  const { ask, shown } = await startWithThread();
  await ask({ kind: 'status', key: 'a', text: 'one' });
  await ask({ kind: 'status', key: 'b', text: 'two' });
  await ask({ kind: 'status', key: 'a', text: 'three' });
  // A status without a text takes its entry away. Of 'a' and 'b' just 'a' remains, once, with its
  // later text 'three'.
  await ask({ kind: 'status', key: 'b' });
  await ask({ kind: 'widget', key: 'w', lines: ['x'], placement: 'aboveComposer' });
  await ask({ kind: 'title', title: 'Appeal' });
  expect(shown()).toEqual({
    statuses: [{ key: 'a', text: 'three' }],
    widgets: [{ key: 'w', lines: ['x'], placement: 'aboveComposer' }],
    pendingDialogs: [],
    title: 'Appeal',
  });
  // Starting anew removes the whole entry of the thread, rather than leaving one with empty lists.
  await ask({ kind: 'reset' });
  expect(shown()).toBeUndefined();
});

test('questions wait in order, expire without an answer, and are cancelled when nobody sees them', async () => {
  const { store, ask, shown, answers } = await startWithThread();
  // No more than these two are faked, and after the store has opened, so that its other
  // asynchronous work goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const questions = () => shown()?.pendingDialogs.map((dialog) => dialog.title);
  await ask({ kind: 'confirm', requestId: '1', title: 'First', timeoutMs: 50 });
  await ask({ kind: 'input', requestId: '2', title: 'Second', timeoutMs: 80 });
  // The same request id replaces the first question and goes to the end of the line, with a time
  // of its own. The timer of 50 ms must go with the question it belonged to: if it still fired, it
  // would take away the new one, which has the same id.
  await ask({ kind: 'confirm', requestId: '1', title: 'First again', timeoutMs: 100 });
  expect(questions()).toEqual(['Second', 'First again']);
  // 90 ms is past the 80 of 'Second' and short of the 100 of 'First again', so exactly one
  // question expires here.
  vi.advanceTimersByTime(90);
  expect(questions()).toEqual(['First again']);
  // An expired question leaves the list without a word to the driver.
  expect(answers()).toEqual([]);
  // The fake clock stops at 90 ms, so the question that is left cannot expire any more. If it
  // goes, the change of view has done it.
  vi.useRealTimers();
  await setActiveView(store, 'settings');
  expect(questions()).toEqual([]);
  // Request '2' is missing here because it had expired before the view changed.
  expect(answers()).toEqual([{ requestId: '1', cancelled: true }]);
});

test('questions of a thread that another window shows stay open; an answer reaches the extension', async () => {
  const { store, driver, session, ask, shown, answers } = await startWithThread(true);
  await ask({ kind: 'select', requestId: '1', title: 'Which?', options: ['a', 'b'] });
  // The same step that cancels questions in the test before leaves this one open, since the store
  // is told to keep them.
  await setActiveView(store, 'settings');
  expect(shown()?.pendingDialogs).toHaveLength(1);
  await respondToHostUiRequest(store, session, { requestId: '1', value: 'b' });
  expect(shown()?.pendingDialogs).toEqual([]);
  expect(answers()).toEqual([{ requestId: '1', value: 'b' }]);

  // By now the store may hold the selection of another window.
  await selectSession(store, driver.addSession('w', { id: 'other' }));
  // From here on the driver refuses answers. The failure belongs to thread 's', while 'other' is
  // selected.
  driver.respondToHostUiRequest = async () => {
    throw new Error('closed');
  };
  // The returned state shows no error, for it describes the selected thread. The message 'closed'
  // is kept in the memory of the thread that was answered, where the next check finds it.
  expect((await respondToHostUiRequest(store, session, { requestId: '2', value: 'b' })).lastError).toBeUndefined();
  expect(store.sessions.collect((memory) => memory.error?.message)).toEqual({ 'w:s': 'closed' });
});

test('a burst of reports during a command read causes one more read', async () => {
  const { store, driver, session } = await startWithThread();
  let reads = 0;
  let finish: () => void = () => undefined;
  // Each read hangs until `finish` is called, and each puts its own resolver there, so `finish`
  // releases the read that began last.
  driver.getSessionCommands = async () => {
    reads += 1;
    await new Promise<void>((resolve) => (finish = resolve));
    return [];
  };
  const report = () =>
    emitTestSessionEvent(store, {
      type: 'sessionUpdated',
      sessionRef: session,
      timestamp: '',
      snapshot: driver.snapshot(session),
    });
  // The first report starts a read that stays open. The nine others arrive meanwhile and are
  // gathered into a single later one, which makes two instead of ten.
  for (let count = 0; count < 10; count++) await report();
  finish();
  // The second read must have begun before `finish` is called again. Otherwise the call would
  // reach the resolver of the first read, and the second would hang.
  await vi.waitFor(() => expect(reads).toBe(2));
  finish();
  // The refresher goes away when nothing is left to read. Counting after that proves that no third
  // read follows.
  await vi.waitFor(() => expect(store.sessions.of(session).commandRefresher).toBeUndefined());
  expect(reads).toBe(2);
});

test('a command is learned as unusable here, as working, or, when it failed, not at all', async () => {
  const { store, driver, session } = await startWithThread();
  const command = (name: string): SessionCommand => ({
    name,
    source: 'extension',
    sourceInfo: { path: '/x.ts', source: 'x', scope: 'user', origin: 'top-level' },
  });
  // What was learned is kept by workspace. The lists are flattened to pairs of name and status,
  // which leaves out the details that don't matter here.
  const learned = () =>
    Object.values(store.state.extensionCommandCompatibilityByWorkspace)
      .flat()
      .map(({ commandName, status }) => [commandName, status]);
  const extension = { path: '/x.ts', displayName: 'x', enabled: true, tools: [], flags: [], shortcuts: [] };
  const sourceInfo = command('').sourceInfo;
  driver.runtimeSupervisor.contents.extensions = [
    { ...extension, commands: ['footer', 'ok', 'gone', 'broken'], diagnostics: [], sourceInfo },
  ];
  await reloadConfiguration(store);

  // The issue names no command, so it is laid to the one that is pending at that moment.
  store.sessions.of(session).live.pendingCommand = { command: command('footer:1') };
  const issue = { capability: 'setFooter', message: 'No footer' };
  await emitTestSessionEvent(store, { type: 'extensionCompatibilityIssue', sessionRef: session, timestamp: '', issue });
  const message =
    '/footer:1 requires terminal-only footer UI and is not supported in Corvelane yet. Use the agent CLI in the terminal for this command.';
  expect(store.state.lastError).toBe(message);
  // Although the command reports success, the block found on the way wins: the message comes back,
  // and the status stays 'terminal-only'.
  expect(finishRuntimeCommandExecution(store, session, 'completed')?.blockedMessage).toBe(message);
  for (const name of ['ok', 'gone', 'broken']) {
    store.sessions.of(session).live.pendingCommand = { command: command(name) };
    // A failure proves nothing about the command, so 'broken' is missing from what was learned,
    // while the two others count as supported.
    finishRuntimeCommandExecution(store, session, name === 'broken' ? 'failed' : 'completed');
  }
  await refreshState(store);
  expect(learned()).toEqual([
    ['footer:1', 'terminal-only'],
    ['gone', 'supported'],
    ['ok', 'supported'],
  ]);
  // The extension no longer offers 'gone', so what was known of it is dropped at the reload.
  // 'footer:1' stays although the list says 'footer': the number behind the colon doesn't make it
  // another command.
  driver.runtimeSupervisor.contents.extensions = [
    { ...extension, commands: ['footer', 'ok'], diagnostics: [], sourceInfo },
  ];
  await reloadConfiguration(store);
  expect(learned().map(([name]) => name)).toEqual(['footer:1', 'ok']);
  expect(formatCapabilityLabel('showCustomPanel')).toBe('show custom panel');
});

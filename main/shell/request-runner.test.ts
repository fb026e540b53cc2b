/*
 * Drives several windows of one desktop at once and checks that requests which share a single
 * store still act on, and answer with, what the asking window shows. Pages are opened on threads,
 * requests go through their `app`, and the outcome is read from a window's state, from the store
 * or from the calls that the fake driver recorded. Where order matters, `renameSlowly` holds one
 * request inside the queue while the test sends others, moves the focus or closes a window. Until
 * `release` is called, whatever is queued behind that request waits.
 */
import { expect, test, vi } from 'vitest';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { runWindowScopedForWindow } from './request-runner.ts';
import { openDesktop, type OpenPage } from './testing/open-desktop.ts';
import type { FakeDriver } from '../store/testing/fake-driver.ts';
import { refreshState } from '../store/rebuild.ts';

const shown = (state: DesktopAppState | undefined) => state?.selectedSessionId;

/** Lets the window rename its thread, which takes until the test releases it. */
function renameSlowly({ app }: OpenPage, driver: FakeDriver, thread: SessionRef) {
  // A promise runs its executor at once, so the real resolver has replaced this placeholder before
  // the function returns.
  let release = () => undefined as void;
  // Taken before the spy takes the method's place, and bound because it is later called without
  // the driver in front of it.
  const rename = driver.renameSession.bind(driver);
  const held = new Promise<void>((resolve) => (release = resolve));
  // Only the next rename is held; later ones go straight to the driver's own method.
  vi.spyOn(driver, 'renameSession').mockImplementationOnce(async (...args) => {
    await held;
    return rename(...args);
  });
  return { request: app.renameSession(thread, 'Renamed'), release };
}

test('two windows on two threads: each request acts on what its own window shows', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const [one, two] = threads;
  const a = await open(one);
  const b = await open(two);
  // With A in front, the store has a view to return to after B's request, which the last check
  // relies on.
  a.window.focus();
  const seenByA: DesktopAppState[] = [];
  const seenByB: DesktopAppState[] = [];
  a.app.onStateChanged((state) => seenByA.push(state));
  b.app.onStateChanged((state) => seenByB.push(state));

  // Both are sent before either is answered, so the second finds the store as the first one left
  // it and has to bring in its own window's view.
  const [fromA, fromB] = await Promise.all([a.app.submitComposer('for one'), b.app.submitComposer('for two')]);
  expect([shown(fromA), shown(fromB)]).toEqual(['one', 'two']);
  const sent = driver.calls.filter(([name]) => name === 'beginUserMessage').map(([, ref, message]) => [ref, message]);
  expect(sent).toEqual([
    [one, expect.objectContaining({ text: 'for one' })],
    [two, expect.objectContaining({ text: 'for two' })],
  ]);
  // What waits for a window is sent before an answer.
  await Promise.all([a, b].map(({ app }) => app.getState()));
  // A set ignores how many states were pushed, but still fails if none came or if one showed the
  // other window's thread.
  expect(new Set(seenByA.map(shown))).toEqual(new Set(['one']));
  expect(new Set(seenByB.map(shown))).toEqual(new Set(['two']));
  // The user works in A: that is what the store goes back to.
  expect(shown(desktop.store.state)).toBe('one');
});

test('a window in the background selects a thread for itself alone', async () => {
  const { desktop, open, threads } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  a.window.focus();
  expect(shown(await b.app.selectSession(threads[2]))).toBe('three');
  expect(shown(await a.app.getState())).toBe('one');
  expect(shown(await b.app.getState())).toBe('three');
  expect(shown(desktop.store.state)).toBe('one');
  // B was neither focused nor in the foreground, so its request had no right to make it the active
  // window.
  expect(desktop.mainWindow).toBe(a.window);
});

test('a request that fails holds up none behind it', async () => {
  const { desktop, open, threads } = await openDesktop();
  const { app, window } = await open(threads[0]);
  const fail = () => Promise.reject(new Error('The disk is full.'));
  // The failing action goes directly into the queue. The queue's tail drops the outcome, so the
  // next action starts, while the caller still gets the rejection; `allSettled` lets both be
  // examined.
  const [failed, next] = await Promise.allSettled([
    runWindowScopedForWindow(desktop, window, fail),
    app.setSidebarCollapsed(true),
  ]);
  expect(failed).toMatchObject({ status: 'rejected', reason: { message: 'The disk is full.' } });
  expect(next).toMatchObject({ status: 'fulfilled', value: { sidebarCollapsed: true } });
});

test('the window that the user turns to during a request gets the store after it; the last one wins', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const windows = [await open(threads[0]), await open(threads[1]), await open(threads[2])] as const;
  windows[0].window.focus();
  const { request, release } = renameSlowly(windows[0], driver, threads[0]);
  // The id is set just before the action runs. Turning to other windows earlier would test a
  // change of focus before the request, not during it.
  await vi.waitFor(() => expect(desktop.currentWindowScopedWebContentsId).toBeDefined());
  windows[1].window.focus();
  windows[2].window.focus();
  // The running request keeps the store on its own thread, although two other windows have had the
  // focus since.
  expect(shown(desktop.store.state)).toBe('one');
  release();
  expect(shown(await request)).toBe('one');
  // The change of window was put off until the request ended, and only the last one counts: three,
  // not two.
  expect(shown(desktop.store.state)).toBe('three');
  expect(desktop.mainWindow).toBe(windows[2].window);
});

test('what is typed and sent while another thread is being opened belongs to the thread that was still shown', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const [one, two] = threads;
  const a = await open(one);
  const b = await open(two);
  // Gives thread two a draft of its own, so that words from A landing there would show.
  await b.app.updateComposerDraft('begun in two');
  const { request, release } = renameSlowly(b, driver, threads[2]);
  await vi.waitFor(() => expect(desktop.currentWindowScopedWebContentsId).toBeDefined());
  // Not awaited: it waits behind the held rename, so A still shows thread one when the next four
  // requests are made.
  const opened = a.app.selectSession(two);
  const typed = [a.app.updateComposerDraft('for one'), a.app.submitComposer('for one'), a.app.cancelCurrentRun()];
  const next = a.app.updateComposerDraft('next for one');
  release();
  await Promise.all([request, opened, ...typed, next]);
  const told = driver.calls.filter(([name]) => name === 'beginUserMessage' || name === 'cancelCurrentRun');
  expect(told.map(([name, thread]) => [name, thread])).toEqual([
    ['beginUserMessage', one],
    ['cancelCurrentRun', one],
  ]);
  // A has arrived in thread two and finds that draft untouched; what was typed last is waiting in
  // thread one, not swept away by the message sent before it.
  expect((await a.app.getState()).composerDraft).toBe('begun in two');
  expect((await a.app.selectSession(one)).composerDraft).toBe('next for one');

  // A shows thread one again at this point, so a thread named in the request outranks the one on
  // display.
  await a.app.submitComposer('decided in two', { thread: two });
  expect(driver.calls.findLast(([name]) => name === 'beginUserMessage')?.[1]).toEqual(two);
});

test('what was typed in a window that has closed since is kept in the thread it was typed in', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  a.window.focus();
  const { request, release } = renameSlowly(a, driver, threads[0]);
  // The window is gone before an answer can be relied on; the catch keeps a rejection from
  // counting as unhandled.
  void b.app.updateComposerDraft('last words').catch(() => undefined);
  await vi.waitFor(() => expect(desktop.currentWindowScopedWebContentsId).toBeDefined());
  // The draft must be queued before its window is destroyed, because a destroyed window is no
  // longer heard. Nothing here signals its arrival, hence the short wait.
  await new Promise((resolve) => setTimeout(resolve, 20));
  b.window.destroy();
  release();
  await request;
  // The draft's own promise is not kept, so the end of the queue tells when it has been dealt
  // with.
  await desktop.windowScopedActionQueue;
  expect((await a.app.getState()).composerDraft).toBe('');
  expect((await a.app.selectSession(threads[1])).composerDraft).toBe('last words');
});

test('windows that show a moved conversation go with it, and stay where a move is refused', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const target = driver.addWorkspace('/other', { workspaceId: 'other' }).workspaceId;
  // The workspace was added through the driver; the rebuild lets the store learn of it before the
  // move.
  await refreshState(desktop.store);
  const a = await open(threads[0]);
  const b = await open(threads[0]);
  const other = await open(threads[1]);
  const seen: DesktopAppState[] = [];
  b.app.onStateChanged((state) => seen.push(state));

  const move = { sourceWorkspaceId: 'case', sourceSessionId: 'one', targetWorkspaceId: target };
  const moved = await a.app.moveConversation(move);
  expect([moved.selectedWorkspaceId, shown(moved)]).toEqual(['other', 'one']);
  const follower = await b.app.getState();
  expect([follower.selectedWorkspaceId, shown(follower)]).toEqual(['other', 'one']);
  // B was pushed no state with another thread or with none selected on the way.
  expect(new Set(seen.map(shown))).toEqual(new Set(['one']));
  expect(shown(await other.app.getState())).toBe('two');

  // The conversation now lives in the target, so that is the source here. A refused move still
  // resolves, with the reason in `lastError`.
  const refused = await a.app.moveConversation({ ...move, sourceWorkspaceId: target, targetWorkspaceId: 'nowhere' });
  expect(refused.lastError).toBeTruthy();
  expect([refused.selectedWorkspaceId, shown(refused)]).toEqual(['other', 'one']);
});

test('windows that show a conversation of a copy go with it when the copy is removed', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const { store } = desktop;
  driver.addWorkspace('/copy', { workspaceId: 'copy' });
  const conversation = driver.addSession('copy', { id: 'said-there' });
  const [worktreeId, time] = ['/copy', '2027-01-01'];
  const entry = {
    worktreeId,
    path: worktreeId,
    workspaceId: 'case',
    displayName: 'Copy',
    createdAt: time,
    updatedAt: time,
  };
  await driver.worktrees.upsertWorktree({ ...entry, kind: 'linked', status: 'ready' });
  // The removal succeeds without touching a disk; what counts is where the windows go afterwards.
  vi.spyOn(store.worktreeManager, 'removeWorktree').mockResolvedValue();
  await refreshState(store);
  const [a, b, other] = [await open(conversation), await open(conversation), await open(threads[1])];
  await a.app.removeWorktree({ workspaceId: 'case', worktreeId });
  for (const { app } of [a, b]) {
    const state = await app.getState();
    // The conversation keeps its id and only its workspace changes, from `copy` to `case`, for the
    // window that asked and for the one that looked on.
    expect([state.selectedWorkspaceId, shown(state), state.lastError]).toEqual(['case', 'said-there', undefined]);
  }
  expect(shown(await other.app.getState())).toBe('two');
});

test('closing a window leaves the questions open that another window shows while its request runs', async () => {
  const { desktop, open, threads, driver } = await openDesktop();
  const closing = await open(threads[0]);
  const asking = await open(threads[1]);
  await asking.app.selectSession(threads[1]);
  const question = { kind: 'confirm', requestId: 'question', title: 'Delete?' } as const;
  driver.emit({
    type: 'hostUiRequest',
    sessionRef: threads[1],
    timestamp: new Date().toISOString(),
    request: question,
  });
  const { request, release } = renameSlowly(asking, driver, threads[1]);
  await vi.waitFor(() => expect(desktop.currentWindowScopedWebContentsId).toBeDefined());
  // Closed while the other window's request is still running, so the clean-up meets a store that
  // shows thread two.
  closing.window.destroy();
  release();
  const state = await request;
  expect(state.sessionExtensionUiBySession['case:two']?.pendingDialogs).toMatchObject([{ requestId: 'question' }]);
});

test('a request beside the queue answers with the selection of its own window', async () => {
  const { open, threads } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  a.window.focus();
  // The store stays on A's thread one; the `two` in the answer comes from B's own view.
  expect(await b.app.setEnableTransparency(true)).toMatchObject({ enableTransparency: true, selectedSessionId: 'two' });
});

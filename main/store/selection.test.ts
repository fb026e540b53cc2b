/*
 * Runs the selection of threads and what surrounds it against a fake driver: late and failed
 * loads, what single windows see, read marks, pins and moves in the session tree. The tests start
 * from one workspace `w` with the sessions `a` and `b`, which appear as `w:a` and `w:b` where a
 * single key is needed. Races are staged by replacing driver methods with ones that wait, throw or
 * do something halfway. Where nothing may change, the tests compare state objects or the revision.
 */
import { expect, test, vi } from 'vitest';
import type { SessionTreeNavigationResult } from '../../common/session-tree.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { createTestStore } from './testing/start-store.ts';
import { applySessionTreeMove, moveInSessionTree } from './session-tree.ts';
import { reorderPinnedSessions, setSessionPinned } from './pins-and-orders.ts';
import { markSessionRead } from './read-marks.ts';
import { refreshState } from './rebuild.ts';
import { applyHostUiRequest } from './extension-ui.ts';
import { projectStateForView } from './state-for-view.ts';
import { getSelectedTranscript, getSelectedTranscriptForView } from './selected-transcript.ts';
import { selectSessionFast } from './selection.ts';

async function startWithThreads() {
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder, { workspaceId: 'w' });
  const [first, second] = [driver.addSession('w', { id: 'a' }), driver.addSession('w', { id: 'b' })];
  // The sessions are added before this, so the first state already lists both.
  await store.initialize();
  return { store, driver, first, second };
}

test('a thread is shown before it is loaded, and one that loads late changes nothing', async () => {
  const { store, driver, first, second } = await startWithThreads();
  await selectSessionFast(store, first);
  // Makes sure that selecting this thread has to read its transcript.
  store.sessions.of(second).isTranscriptLoaded = false;
  const read = driver.getTranscript.bind(driver);
  let finish: () => void = () => undefined;
  // Holds back every transcript read until `finish` is called, which leaves time to select
  // something else in between.
  const slow = new Promise<void>((resolve) => (finish = resolve));
  let reads = 0;
  driver.getTranscript = async (ref) => {
    reads += 1;
    await slow;
    return read(ref);
  };
  const states: DesktopAppState[] = [];
  store.listeners.add((state) => states.push(state));
  const selecting = selectSessionFast(store, second);
  // The transcript read is still blocked here, so this state can only come from the step that
  // shows a thread before loading it.
  await vi.waitFor(() => expect(states.at(-1)?.selectedSessionId).toBe('b'));
  // Every state that is published meanwhile asks for what its window shows.
  const shown = getSelectedTranscriptForView(store, { selectedWorkspaceId: 'w', selectedSessionId: 'b' });
  // Takes a new selection epoch, which makes the load of `second` stale before it has finished.
  await selectSessionFast(store, first);
  const revision = store.state.revision;
  finish();
  expect(await shown).toMatchObject({ sessionId: 'b' });
  // The selection and the window asked for the same transcript at the same time and shared one
  // read.
  expect(reads).toBe(1);
  // The answer is the store's state at the end of the load, not the one that this selection first
  // made.
  expect((await selecting).selectedSessionId).toBe('a');
  // The stale load publishes no new state, yet its transcript stays in memory for the next visit.
  expect(store.state.revision).toBe(revision);
  expect(store.sessions.of(second).isTranscriptLoaded).toBe(true);
});

test('a thread that can’t be opened shows its timeline and the reason', async () => {
  const { store, driver, second } = await startWithThreads();
  driver.session(second).transcript.push({ kind: 'message', id: 'm', role: 'user', text: 'Hi', createdAt: '' });
  driver.openSession = async () => {
    throw new Error('no access');
  };
  // The selection resolves although opening failed: the error ends up in `lastError`, and the
  // thread stays selected.
  expect(await selectSessionFast(store, second)).toMatchObject({ selectedSessionId: 'b', lastError: 'no access' });
  expect((await getSelectedTranscript(store))?.transcript).toHaveLength(1);
});

test('a window sees its own thread’s draft, queue and error, and falls back when its thread is gone', async () => {
  const { store, driver, first, second } = await startWithThreads();
  await selectSessionFast(store, first);
  // Draft and error go straight into the memory of `b` while the store still shows `a`, so only a
  // projection for `b` can bring them out.
  store.sessions.at('w:b').draft = 'Dear';
  store.sessions.at('w:b').error = { message: 'failed' };
  const view = { selectedWorkspaceId: 'w', selectedSessionId: 'b' };
  // The last argument is a view on `a`. With it the move to `b` counts as a selection and gets a
  // higher nonce; without it, as further below, the store's own nonce and the source `state`
  // remain.
  const shown = projectStateForView(store, view, store.state, { ...view, selectedSessionId: 'a' });
  expect(shown).toMatchObject({
    selectedSessionId: 'b',
    composerDraft: 'Dear',
    lastError: 'failed',
    composerDraftSyncSource: 'selection',
  });
  expect(shown.composerDraftSyncNonce).toBeGreaterThan(store.state.composerDraftSyncNonce);
  expect(projectStateForView(store, view)).toMatchObject({
    composerDraftSyncSource: 'state',
    composerDraftSyncNonce: store.state.composerDraftSyncNonce,
  });
  // Neither id exists, so the window gets the thread that the store has selected.
  expect(projectStateForView(store, { selectedWorkspaceId: 'gone', selectedSessionId: 'gone' })).toMatchObject({
    selectedSessionId: first.sessionId,
  });

  // An extension writes into a thread that the store does not show.
  applyHostUiRequest(store, second, { kind: 'editorText', text: 'From an extension' });
  // Both views are projected from the same store, so the source of a draft has to be kept per
  // thread: the extension's text must not show up as news in `a`.
  const sources = ['a', 'b'].map((selectedSessionId) => {
    const state = projectStateForView(store, { selectedWorkspaceId: 'w', selectedSessionId });
    return [state.composerDraft, state.composerDraftSyncSource];
  });
  expect(sources).toEqual([
    ['', 'state'],
    ['From an extension', 'extension-editor-text'],
  ]);
  // Setting the editor's text is no question, so the driver must not get an answer to it.
  expect(driver.calls.filter(([name]) => name === 'respondToHostUiRequest')).toEqual([]);
});

test('read marks reach the last activity, move forward only and cost no news when nothing changes', async () => {
  const { store, driver, first } = await startWithThreads();
  const future = '2999-01-01T00:00:00.000Z';
  // Activity later than the clock: a mark set to the present time would lie before it and leave
  // the thread unseen. The expected mark is therefore the time of the activity itself.
  driver.session(first).record = { ...driver.session(first).record, updatedAt: future };
  await refreshState(store);
  const state = await markSessionRead(store, first);
  expect(store.findSessionRecord(first)).toMatchObject({ lastViewedAt: future, hasUnseenUpdate: false });
  // The very same state object comes back, so the second call made no new state.
  expect(await markSessionRead(store, first)).toBe(state);
  // An unknown thread doesn't reject the call; the reason is in the state.
  const unknown = await markSessionRead(store, { workspaceId: 'w', sessionId: 'x' });
  expect(unknown.lastError).toBe('This conversation is no longer in the list.');
});

test('pins keep their time and order, and archived threads take none', async () => {
  const { store, driver, first, second } = await startWithThreads();
  await setSessionPinned(store, first, true);
  const pinned = await setSessionPinned(store, second, true);
  // The latest pin comes first.
  expect(pinned.pinnedSessionOrder).toEqual(['w:b', 'w:a']);
  // Pinning again gives back the same state, so neither time nor order was touched.
  expect(await setSessionPinned(store, second, true)).toBe(pinned);
  // The unknown `x` is dropped, and `w:b`, which the request leaves out, follows after the named
  // one.
  expect((await reorderPinnedSessions(store, ['x', 'w:a'])).pinnedSessionOrder).toEqual(['w:a', 'w:b']);
  expect((await setSessionPinned(store, first, false)).pinnedSessionOrder).toEqual(['w:b']);
  await driver.archiveSession(first);
  // The driver archived the thread directly, so the store learns of it by this rebuild.
  await refreshState(store);
  expect((await setSessionPinned(store, first, true)).lastError).toBe('Restore this conversation before you pin it.');
});

test('a move in the session tree loads the new branch; a cancelled one changes nothing', async () => {
  const { store, driver, first, second } = await startWithThreads();
  const navigate = async (navigation: SessionTreeNavigationResult) => {
    driver.navigation = navigation;
    // Moving and applying are two calls, as the selection may change between them.
    const result = await moveInSessionTree(store, second, 'entry', { summarize: true });
    return applySessionTreeMove(store, second, result);
  };
  await selectSessionFast(store, second);
  const before = store.state;
  expect(await navigate({ cancelled: true })).toEqual({ state: before, result: { cancelled: true } });
  // Replaced after `second` was selected, so the new message can only be seen if the move makes
  // the store read the transcript again.
  driver.session(second).transcript = [{ kind: 'message', id: 'm', role: 'user', text: 'Hi', createdAt: '' }];
  const { state, result } = await navigate({ editorText: 'Again' });
  expect([state.selectedSessionId, result.editorText]).toEqual(['b', 'Again']);
  expect((await getSelectedTranscript(store))?.transcript).toMatchObject([{ text: 'Hi' }]);

  // A summary takes its time: by then the user may look at another thread.
  await selectSessionFast(store, first);
  // The move applies to `second` while `first` is shown, and must not pull the user back.
  expect((await navigate({})).state.selectedSessionId).toBe('a');
});

test('what happens to a thread while it is loaded stays, and its waiting messages are shown', async () => {
  const { store, driver, first, second } = await startWithThreads();
  await selectSessionFast(store, first);
  const message = { id: 'q', mode: 'followUp', text: 'Then', createdAt: '', updatedAt: '' } as const;
  driver.session(second).queue = [message];
  const open = driver.openSession.bind(driver);
  driver.openSession = async (ref) => {
    // Puts the original back at the first call, so the rename happens just once.
    driver.openSession = open;
    const snapshot = await open(ref);
    // The snapshot was taken before the rename and still has the old title when it is returned.
    await driver.renameSession(ref, 'Renamed meanwhile');
    await refreshState(store);
    return snapshot;
  };
  const state = await selectSessionFast(store, second);
  // The newer title has to survive the merge of the older snapshot.
  expect(store.findSessionRecord(second)?.title).toBe('Renamed meanwhile');
  expect(state.queuedComposerMessages).toMatchObject([{ text: 'Then' }]);
});

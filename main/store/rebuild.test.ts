/*
 * Runs whole rebuilds against a test driver and checks what survives them: drafts, attachments,
 * pins, errors and the identity of unchanged fields. The tests change the driver's catalog or
 * replace one of its methods, call refreshState, and then compare the state, the session memories
 * and the stored attachments. Much depends on timing, such as a session created while the catalog
 * is held, or two rebuilds asked for at once. Those tests use the store's refreshStateDepth to see
 * how many rebuilds are under way.
 */
import { mkdir } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { sessionKey } from '../../common/state.ts';
import { createTestStore, holdCatalog, settled } from './testing/start-store.ts';
import { migrateMovedSessionState } from './session-moves.ts';
import { persistComposerAttachments } from './persistence.ts';
import { setSessionPinned } from './pins-and-orders.ts';
import { refreshState } from './rebuild.ts';

test('a thread that another process holds hides no project and tells its own error', async () => {
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder);
  // Running sessions are opened by each rebuild whether selected or not, so the leased one fails
  // even while the other is selected.
  const leased = driver.addSession(folder, { title: 'Leased', status: 'running' });
  const other = driver.addSession(folder, { title: 'Free', status: 'running' });
  const open = driver.openSession.bind(driver);
  driver.openSession = async (ref) => {
    if (ref.sessionId !== leased.sessionId) return open(ref);
    throw Object.assign(new Error('leased'), {
      code: 'SESSION_LEASED',
      holder: { surface: 'cli', pid: 7, hostname: 'desk' },
    });
  };
  await store.initialize();
  const sentence =
    'This conversation is open in another program (process 7 on desk). Close it there, or wait a few minutes.';

  const free = await refreshState(store, { selectedWorkspaceId: folder, selectedSessionId: other.sessionId });
  expect(free).toMatchObject({ selectedSessionId: other.sessionId, workspaces: [{ sessions: [{}, {}] }] });
  expect(free.lastError).toBeUndefined();
  // The old error is cleared before the sessions are opened. The sentence expected here therefore
  // comes from a fresh failure in this rebuild.
  const own = await refreshState(store, { selectedSessionId: leased.sessionId, clearLastError: true });
  expect(own).toMatchObject({ selectedSessionId: leased.sessionId, lastError: sentence });
});

test('what is kept for a thread that is created or moved during a rebuild stays', async () => {
  const { store, driver, folder } = await createTestStore();
  await mkdir(`${folder}/target`);
  const target = driver.addWorkspace(`${folder}/target`);
  const source = driver.addWorkspace(folder);
  const moving = driver.addSession(source.workspaceId);
  const gone = driver.addSession(source.workspaceId);
  await store.initialize();
  const file = { id: 'a', kind: 'file', name: 'a.pdf', mimeType: 'application/pdf', fsPath: '/a.pdf' } as const;
  for (const session of [moving, gone]) {
    store.sessions.of(session).draft = 'Dear';
    await persistComposerAttachments(store, sessionKey(session), [file]);
  }
  // Leaves the catalog while the store still holds its draft and attachment, so the rebuild has
  // something to forget.
  driver.sessions.delete(sessionKey(gone));
  // Only the driver knows of the move yet. The store keeps the draft under the old key, and the
  // rebuild must spare it because the session is still listed, under another workspace.
  const { ref: moved } = await driver.moveSession(moving, target);

  const release = holdCatalog(driver);
  const rebuild = refreshState(store);
  // A rebuild starts from the queue and not within the call, so the test waits until it is under
  // way before it adds a session.
  await vi.waitFor(() => expect(store.refreshStateDepth).toBe(1));
  const created = driver.addSession(source.workspaceId);
  Object.assign(store.sessions.of(created), { draft: 'New', attachments: [file] });
  // The stored file has a key that the running rebuild may not find in its list. What protects it
  // is that the store holds a memory for that key.
  await persistComposerAttachments(store, sessionKey(created), [file]);
  release();
  await rebuild;
  await migrateMovedSessionState(store, moving, moved);
  // Prunes once more after the move, when draft and file have to be found under the new key.
  await refreshState(store);

  // An empty draft counts as none, so only sessions with text are compared. The deleted session
  // must be missing here and among the stored files.
  expect(store.sessions.collect((memory) => memory.draft || undefined)).toEqual({
    [sessionKey(moved)]: 'Dear',
    [sessionKey(created)]: 'New',
  });
  expect((await store.attachmentStore.listKeys()).toSorted()).toEqual(
    [sessionKey(moved), sessionKey(created)].toSorted(),
  );
});

test('a project that leaves the list comes back with the drafts, files and pins of its threads', async () => {
  const { store, driver, folder } = await createTestStore();
  const { workspaceId } = driver.addWorkspace(folder);
  const thread = driver.addSession(workspaceId);
  const deleted = driver.addSession(workspaceId);
  // The file decides what happens to a session that leaves the catalog: with one its memory rests,
  // without one it is forgotten.
  driver.getSessionFilePath = async ({ sessionId }) => (sessionId === thread.sessionId ? '/thread.jsonl' : undefined);
  await store.initialize();
  const file = { id: 'a', kind: 'file', name: 'a.pdf', mimeType: 'application/pdf', fsPath: '/a.pdf' } as const;
  for (const session of [thread, deleted]) {
    store.sessions.of(session).draft = 'Dear';
    await persistComposerAttachments(store, sessionKey(session), [file]);
    await setSessionPinned(store, session, true);
  }
  // Copied before the clear, to put the same sessions back later.
  const sessions = [...driver.sessions];
  driver.sessions.clear();
  // The first round lays the thread to rest. The second meets it already resting and must neither
  // forget it nor remove its files.
  for (let round = 0; round < 2; round++) await refreshState(store);
  expect(store.sessions.keys()).toEqual([sessionKey(thread)]);
  expect(await store.attachmentStore.listKeys()).toEqual([sessionKey(thread)]);

  for (const [key, session] of sessions) driver.sessions.set(key, session);
  // Selecting the thread brings its draft and attachments back into the composer's fields.
  const state = await refreshState(store, { selectedWorkspaceId: workspaceId, selectedSessionId: thread.sessionId });
  expect(state).toMatchObject({ composerDraft: 'Dear', composerAttachments: [file] });
  expect(store.findSessionRecord(thread)?.pinnedAt).toBeDefined();
});

test('rebuilds run one after the other, and a failed one fails its caller only', async () => {
  const { store, driver } = await createTestStore();
  await settled(store);
  const depths: number[] = [];
  const list = driver.listWorkspaces.bind(driver);
  driver.listWorkspaces = async () => {
    depths.push(store.refreshStateDepth);
    // The length is read after the push, so only the very first listing fails, which belongs to
    // the first rebuild.
    if (depths.length === 1) throw new Error('catalog is broken');
    return list();
  };
  const [first, second] = await Promise.allSettled([refreshState(store), refreshState(store)]);
  expect([first.status, second.status]).toEqual(['rejected', 'fulfilled']);
  // Overlapping rebuilds would record a depth of 2, and so would a failed one that didn't lower
  // the count again.
  expect(new Set(depths)).toEqual(new Set([1]));
});

test('a rebuild that finds nothing new changes nothing but the revision', async () => {
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder);
  driver.addSession(folder);
  await store.initialize();
  const before = await refreshState(store);
  const after = await refreshState(store);
  const fields = Object.keys(after) as (keyof typeof after)[];
  // Compares by identity: an equal but newly built list or object would count as a change.
  expect(fields.filter((field) => after[field] !== before[field])).toEqual(['revision']);
});

test('the configuration revision tells of an unreadable credential file', async () => {
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder);
  driver.credentialStore = {
    read: () => {
      throw new Error('no access');
    },
  };
  // The parts are joined with colons: the configuration's revision, `invalid` for the credentials
  // that can't be read, and an empty text for the one runtime, which has no revision. That last
  // part explains the colon at the end.
  expect((await store.getState()).configurationRevision).toBe('configuration-0:invalid:');
});

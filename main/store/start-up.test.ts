/*
 * Checks what a store shows after it starts over remembered data: which thread is selected, whose
 * draft is in the composer, what is unread and which problems are told. What a run is to find goes
 * into a temporary folder's ui-state.json and into the fake driver before the first getState or
 * initialize, because the start reads both. The later steps then act on the started store, as a
 * user would who selects a thread or turns back to a window.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { sessionKey } from '../../common/state.ts';
import { FakeDriver } from './testing/fake-driver.ts';
import { createTestStore, temporaryFolder } from './testing/start-store.ts';
import { selectSessionFast, setActiveView } from './selection.ts';
import { refreshState } from './rebuild.ts';
import { reopenFoundFolders } from './start-up.ts';

// The function that is returned runs after each test. It undoes the console spies and also those a
// test sets itself, so a rejected read can't leak into the next test.
beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => undefined);
  return () => vi.restoreAllMocks();
});

/** A store that starts over what an earlier run left behind. */
async function restart(remembered: object, prepare: (driver: FakeDriver, folder: string) => void) {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  await writeFile(join(folder, 'ui-state.json'), JSON.stringify(remembered));
  // Has to come before the store is created, so that the start finds the workspaces and sessions
  // in the driver's catalog.
  prepare(driver, folder);
  return createTestStore({ userDataDir: folder, driver });
}

test('the draft of a thread that is gone is given to no other thread', async () => {
  // The single draft belongs to the selected thread, which the driver doesn't have; the table
  // holds the one of the thread that remains. It takes the folder because the workspace gets no id
  // of its own here and the path serves as one in the key.
  const remembered = (folder: string) => ({
    selectedWorkspaceId: folder,
    selectedSessionId: 'gone',
    composerDraft: 'to the gone one',
    composerDraftsBySession: { [`${folder}:kept`]: 'to the kept one' },
  });
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  driver.addWorkspace(folder);
  driver.addSession(folder, { id: 'kept' });
  await writeFile(join(folder, 'ui-state.json'), JSON.stringify(remembered(folder)));
  const { store } = await createTestStore({ userDataDir: folder, driver });
  expect(await store.getState()).toMatchObject({ selectedSessionId: 'kept', composerDraft: 'to the kept one' });
  // The whole table is compared: the lost draft must not survive under another key either.
  expect(store.sessions.collect((memory) => memory.draft || undefined)).toEqual({
    [`${folder}:kept`]: 'to the kept one',
  });
});

test('a draft that only an old file names is restored to its thread', async () => {
  const { store } = await restart(
    { selectedWorkspaceId: 'w', selectedSessionId: 's', composerDraft: 'Dear' },
    (driver, folder) => {
      driver.addWorkspace(folder, { workspaceId: 'w' });
      // A second thread gives the draft somewhere to go wrong.
      driver.addSession('w', { id: 'other' });
      driver.addSession('w', { id: 's' });
    },
  );
  expect(await store.getState()).toMatchObject({ selectedSessionId: 's', composerDraft: 'Dear' });
});

test('what can’t be opened is told until it is back, and the rest is shown', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  await writeFile(join(folder, 'file.txt'), '');
  await mkdir(join(folder, 'case'));
  driver.addWorkspace(join(folder, 'case'), { displayName: 'Acme' });
  // The blank path is dropped after trimming and the file fails the directory check. The last
  // path, once trimmed, equals the one in the catalog, so it is opened once and keeps the name
  // Acme.
  const { store } = await createTestStore({
    userDataDir: folder,
    driver,
    initialWorkspacePaths: [' ', join(folder, 'file.txt'), ` ${join(folder, 'case')} `],
  });
  const state = await store.getState();
  expect(state.workspaces.map((workspace) => workspace.name)).toEqual(['Acme']);
  expect(state.startupDiagnostics).toEqual([
    { scope: 'workspace', workspacePath: join(folder, 'file.txt'), message: 'Path is not a directory.' },
  ]);

  // The path still leads to a file, so nothing counts as found and the diagnostic stays.
  await reopenFoundFolders(store);
  expect(store.state.startupDiagnostics).toHaveLength(1);
  await rm(join(folder, 'file.txt'));
  await mkdir(join(folder, 'file.txt'));
  await reopenFoundFolders(store);
  expect(store.state.startupDiagnostics).toEqual([]);
  expect(store.state.workspaces).toHaveLength(2);
});

test('a start that can’t read the catalog completes and says why nothing is shown', async () => {
  const { store, driver } = await createTestStore();
  // The rejection ends the first showing before its diagnostics are handed over, so the catch in
  // startUp adds them and puts the same message into lastError.
  driver.listSessions = async () => {
    throw new Error('catalogs.json is locked');
  };
  expect(await store.getState()).toMatchObject({
    workspaces: [],
    lastError: 'catalogs.json is locked',
    startupDiagnostics: [{ scope: 'application', message: 'catalogs.json is locked' }],
  });
});

test('moves that a crash interrupted are completed after everything of them is saved', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  const target = driver.addWorkspace(folder, { workspaceId: 'target' });
  const source = driver.addSession('source', { id: 's' });
  // The driver has moved the session but finishSessionMove was not called: this is the state a
  // crash leaves, with the remembered file still naming source:s.
  const { ref: moved } = await driver.moveSession(source, target);
  // One table serves as drafts and as pins, since only its way from source:s to target:s matters
  // here.
  const draft = { [sessionKey(source)]: 'Dear' };
  const remembered = {
    selectedWorkspaceId: 'source',
    selectedSessionId: 's',
    composerDraftsBySession: draft,
    pinnedAtBySession: draft,
  };
  await writeFile(join(folder, 'ui-state.json'), JSON.stringify(remembered));
  const { store } = await createTestStore({ userDataDir: folder, driver });
  expect(await store.getState()).toMatchObject({ selectedWorkspaceId: 'target', composerDraft: 'Dear' });
  expect(store.findSessionRecord(moved)?.pinnedAt).toBe('Dear');
  // Empty only once finishSessionMove has run, which comes after the application's half was
  // migrated.
  expect(driver.unfinishedMoves).toEqual([]);
});

test('a move that can’t be completed hides nothing and is tried again', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  const target = driver.addWorkspace(folder, { workspaceId: 'target' });
  const source = driver.addSession('source', { id: 's' });
  await driver.moveSession(source, target);
  const { store } = await createTestStore({ userDataDir: folder, driver });
  // The migration fails at this read, so finishSessionMove is skipped and the move stays listed
  // for the next start. The thread is shown nevertheless, because the driver already has it in
  // target.
  vi.spyOn(store.attachmentStore, 'read').mockRejectedValueOnce(new Error('Invalid stored attachment entry.'));
  expect(await store.getState()).toMatchObject({
    workspaces: [{ id: 'target', sessions: [{ id: 's' }] }],
    startupDiagnostics: [{ scope: 'application', message: 'Invalid stored attachment entry.' }],
  });
  expect(driver.unfinishedMoves).toHaveLength(1);
});

test('the restored thread stays unread until the user selects it', async () => {
  // A visible, focused window, so that only the missing selection by the user can keep the thread
  // unread.
  const window = { isDestroyed: () => false, isMinimized: () => false, isVisible: () => true, isFocused: () => true };
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  driver.addWorkspace(folder, { workspaceId: 'w' });
  const session = driver.addSession('w', { id: 's', updatedAt: '2026-01-02' });
  // Last viewed a day before the session was updated, which makes it unread.
  const remembered = {
    selectedWorkspaceId: 'w',
    selectedSessionId: 's',
    lastViewedAtBySession: { 'w:s': '2026-01-01' },
  };
  await writeFile(join(folder, 'ui-state.json'), JSON.stringify(remembered));
  const { store } = await createTestStore({ userDataDir: folder, driver, getWindow: () => window });
  await store.initialize();
  // Neither a refresh nor a switch to the threads view counts as looking at a restored thread;
  // selecting it does, even though it is selected already.
  await refreshState(store);
  await setActiveView(store, 'threads');
  expect(store.findSessionRecord(session)?.hasUnseenUpdate).toBe(true);
  await selectSessionFast(store, session);
  expect(store.findSessionRecord(session)?.hasUnseenUpdate).toBe(false);
});

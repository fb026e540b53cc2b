/*
 * Checks that the user's state and the attachments of drafts survive a restart, damaged files,
 * full disks and the formats of earlier versions. Some tests write a file by hand and read it back
 * through readPersistedUiState; others save through one store and let a second one on the same
 * folder read the result. The second store stands for the next start, so what it shows must come
 * from the disk or from the driver that both may share.
 */
import { createCanvas } from '@napi-rs/canvas';
import { readFile, readdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { sessionKey } from '../../common/state.ts';
import type { OrchestrationChild } from '../../common/orchestration.ts';
import { readAttachments } from './stored-attachments.ts';
import { FakeDriver } from './testing/fake-driver.ts';
import { createTestStore, temporaryFolder } from './testing/start-store.ts';
import { readPersistedUiState } from './ui-state-file.ts';
import { flushPersistence, persistComposerAttachments, persistUiState, schedulePersistUiState } from './persistence.ts';
import { setSessionPinned } from './pins-and-orders.ts';
import { selectSessionFast, setActiveView, setSidebarCollapsed } from './selection.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * A child thread with the fields it can't do without. It is typed as a plain object, so that tests
 * can add values which the real type would forbid.
 */
const childOf = (changes: object): object => ({
  id: 'c',
  parentWorkspaceId: 'w',
  parentSessionId: 's',
  title: 'Search',
  goal: 'Find the lease',
  createdAt: '1',
  updatedAt: '2',
  ...changes,
});

async function readBack(contents: unknown) {
  const path = join(await temporaryFolder(), 'ui-state.json');
  await writeFile(path, JSON.stringify(contents));
  return readPersistedUiState(path);
}

test.each([
  [
    'wrong values',
    { composerDraftsBySession: { 'w:1': 'Dear', 'w:2': 7 } },
    { composerDraftsBySession: { 'w:1': 'Dear' } },
  ],
  ['something else', [], {}],
])('what a file with %s lacks is told, and the file is kept', async (_, contents, expected) => {
  // Wrong contents must cost neither the good values nor the file: "w:1" is read although "w:2"
  // holds a number, one problem is told, and a copy with the very same text lies beside the
  // original.
  const path = join(await temporaryFolder(), 'ui-state.json');
  const text = JSON.stringify(contents);
  await writeFile(path, text);
  const problems: string[] = [];
  expect(await readPersistedUiState(path, (problem) => problems.push(problem))).toMatchObject(expected);
  expect(problems).toEqual([expect.stringContaining('could not be read')]);
  expect(await readFile(`${path}.damaged`, 'utf8')).toBe(text);
});

// Each row is a list of arguments, so the first one passes an empty array.
test.each([[[]], [null], [3]])('a file that holds %j is empty', async (contents) => {
  expect(await readBack(contents)).toEqual({});
});

test('on a full disk everything goes on, with a word of it, and is saved as soon as there is room', async () => {
  const { store, driver, folder } = await createTestStore();
  const session = driver.addSession(driver.addWorkspace(folder).workspaceId);
  await selectSessionFast(store, session);
  // Only setTimeout is faked: the test can bring on the next attempt to save, while the file
  // system goes on working for real.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  const writes = [vi.spyOn(store.uiStateWriter, 'save'), vi.spyOn(store.attachmentStore, 'write')];
  // Both ways to the disk fail, the file of the state and the attachments, so each must be made up
  // for later.
  for (const write of writes) write.mockRejectedValue(full);

  // The action itself must succeed: the sidebar is collapsed in the state, and the failed write
  // shows up beside it as lastError.
  expect(await setSidebarCollapsed(store, true)).toMatchObject({ sidebarCollapsed: true, lastError: full.message });
  const file = { id: 'a', kind: 'file', name: 'a.pdf', mimeType: 'application/pdf', fsPath: '/a.pdf' } as const;
  await persistComposerAttachments(store, sessionKey(session), [file]);
  expect((await selectSessionFast(store, session)).sidebarCollapsed).toBe(true);

  // From here the disk has room again. No further action follows, so the saving has to come from
  // the store's own timer.
  for (const write of writes) write.mockRestore();
  await vi.advanceTimersByTimeAsync(5000);
  await vi.waitFor(() => expect(store.saveProblem).toBeUndefined());
  expect(store.state.lastError).toBeUndefined();
  // The attachments must be written too, not just the state; their failed write was the one of
  // persistComposerAttachments above.
  expect(await store.attachmentStore.read(sessionKey(session))).toEqual([file]);
  expect(await readFile(store.uiStateFilePath, 'utf8')).toContain('"sidebarCollapsed": true');
  report.mockRestore();
});

// An unknown version is no reason to throw the file away: each member is judged by itself. A wrong
// type or an unknown view drops the member, and within a list or a record just the bad entries go,
// as with the 5 in pinnedSessionOrder. Drafts with an empty key or an empty text go as well.
test('a bad member is left out and spoils no other, whatever the version', async () => {
  const compatibility = { extensionPath: '/x', message: '', capability: '', updatedAt: '', status: 'supported' };
  const contents = {
    version: 99,
    selectedSessionId: 3,
    activeView: 'elsewhere',
    composerDraftsBySession: { a: 'Dear', '': 'x', b: '', c: 4 },
    pinnedSessionOrder: ['a', 5],
    workspaceOrder: 'w',
    sidebarCollapsed: true,
    extensionCommandCompatibilityByWorkspace: {
      w: [{ ...compatibility, commandName: 'run', extra: 1 }, { ...compatibility }],
      v: [{}],
    },
  };
  // The first command loses its unknown field "extra", the second is dropped for want of a
  // commandName, and "v" disappears because nothing valid is left in it. composerDraft is there
  // although the file has none.
  expect(await readBack(contents)).toEqual({
    composerDraft: '',
    composerDraftsBySession: { a: 'Dear' },
    pinnedSessionOrder: ['a'],
    sidebarCollapsed: true,
    extensionCommandCompatibilityByWorkspace: { w: [{ ...compatibility, commandName: 'run' }] },
  });
});

// Three children go in and two come back: the one with an empty goal is dropped. An unknown status
// becomes "running", a missing childWorkspaceId becomes the parent's workspace, and a supervision
// loop with an interval of 0 is left out without costing its child.
test('child threads come back as far as their file makes sense', async () => {
  const message = { id: 'm', role: 'child', text: 'Found', createdAt: '1' };
  const evidence = { id: 'e', kind: 'command', source: 'command', status: 'passed', title: 't', createdAt: '1' };
  const loop = { id: 'l', status: 'monitoring', gate: 'continue', iterationCount: 0, lastCheckedAt: '1', reason: 'r' };
  const { orchestrationChildren } = await readBack({
    orchestrationChildren: [
      childOf({
        status: 'asleep',
        transcript: [...Array.from({ length: 50 }, (_, index) => ({ ...message, text: `${index}` })), { id: 'x' }],
        evidence: Array.from({ length: 100 }, (_, index) => ({ ...evidence, id: `${index}`, childThreadId: 'other' })),
        supervisionLoop: { ...loop, intervalMs: 60_000 },
      }),
      childOf({ id: 'd', supervisionLoop: { ...loop, intervalMs: 0 } }),
      childOf({ goal: '' }),
    ],
  });
  const [first, second, ...others] = orchestrationChildren ?? [];
  // latestTranscript is the text of the last valid message, "49"; the second child has no
  // messages, so its goal takes that place.
  expect(first).toMatchObject({ status: 'running', childWorkspaceId: 'w', latestTranscript: '49' });
  // Of the 50 valid messages the last 40 remain, 10 to 49. The entry without a text doesn't count
  // towards the limit.
  expect(first?.transcript.map(({ text }) => text)).toEqual(Array.from({ length: 40 }, (_, index) => `${index + 10}`));
  // Evidence is cut at the other end: of 100 entries the first 80 remain, 0 to 79. Their
  // childThreadId is set to the child that holds them, whatever the file says.
  expect([first?.evidence.length, first?.evidence.at(-1)?.id, first?.evidence[0]?.childThreadId]).toEqual([
    80,
    '79',
    'c',
  ]);
  expect(first?.supervisionLoop).toMatchObject({ iterationCount: 0, lastChildStatus: 'running' });
  expect(second).toMatchObject({ latestTranscript: 'Find the lease' });
  expect(second).not.toHaveProperty('supervisionLoop');
  expect(others).toEqual([]);
});

test('what is saved is what the next start begins with', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  driver.addWorkspace(folder, { workspaceId: 'w' });
  const session = driver.addSession('w', { id: 's' });
  const first = await createTestStore({ userDataDir: folder, driver });
  await selectSessionFast(first.store, session);
  await setSessionPinned(first.store, session, true);
  await setActiveView(first.store, 'skills');
  await setSidebarCollapsed(first.store, true);
  first.store.sessions.at('w:s').draft = 'Dear';
  const file = { id: 'a', kind: 'file', name: 'a', mimeType: 'm', fsPath: '/a' } as const;
  await persistComposerAttachments(first.store, 'w:s', [file]);
  first.store.changeState({
    orchestrationChildren: [childOf({ childSessionId: 's', transcript: [], evidence: [] }) as OrchestrationChild],
  });
  // The draft and the child threads were put into the store directly, so everything pending has to
  // be on the disk before the second store reads it.
  await flushPersistence(first.store);

  const second = await createTestStore({ userDataDir: folder, driver });
  await second.store.initialize();
  // The attachments have files of their own and may reach the state after initialize has resolved,
  // hence the wait.
  await vi.waitFor(() => expect(second.store.state.composerAttachments).toEqual([file]));
  expect(second.store.state).toMatchObject({
    activeView: 'threads', // whoever closes the program in Skills or the settings goes on with the conversation
    sidebarCollapsed: true,
    composerDraft: 'Dear',
    pinnedSessionOrder: ['w:s'],
    orchestrationChildren: [{ id: 'c', goal: 'Find the lease' }],
  });
});

// An early ui-state.json held the attachments itself. The start moves them out: the image, which
// had no kind yet, is read back as one of kind "image", the entry with nothing but an id is
// dropped, and the old file no longer mentions the picture.
test('attachments of an early file move into files of their own', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  driver.addWorkspace(folder, { workspaceId: 'w' });
  driver.addSession('w', { id: 's' });
  const image = { id: 'i', name: 'a.png', mimeType: 'image/png', data: 'AA==' };
  const contents = { composerAttachmentsBySession: { 'w:s': [image, { id: 'x' }] } };
  await writeFile(join(folder, 'ui-state.json'), JSON.stringify(contents));
  const { store } = await createTestStore({ userDataDir: folder, driver });
  await store.initialize();
  expect((await readAttachments(store, 'w:s')).attachments).toEqual([{ ...image, kind: 'image' }]);
  expect(await readFile(join(folder, 'ui-state.json'), 'utf8')).not.toContain('a.png');
});

test('the bytes of a picture leave the draft file of an earlier version, and the draft names them', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  driver.addWorkspace(folder, { workspaceId: 'w' });
  const session = driver.addSession('w', { id: 's' });
  // It has to be a real picture: keepImage fails for one that can't be opened, and withKeptImages
  // would then leave the bytes in the draft.
  const canvas = createCanvas(40, 30);
  const data = canvas.toBuffer('image/png').toString('base64');
  const image = { id: 'i', kind: 'image', name: 'a.png', mimeType: 'image/png' } as const;
  const first = await createTestStore({ userDataDir: folder, driver });
  await first.store.attachmentStore.write('w:s', [{ ...image, data }]);

  // Both stores are created before the first round, but each is initialized in its own. So the
  // first finds the bytes in the draft file and moves them out, and the second begins with what
  // the first has left.
  for (const { store } of [first, await createTestStore({ userDataDir: folder, driver })]) {
    await store.initialize();
    await selectSessionFast(store, session);
    const picture = expect.stringMatching(/^[0-9a-f]{64}$/) as string;
    // The state has the bytes to show and the name of the picture. On the disk the list of
    // attachments is empty, and readAttachments still finds the picture, now by its name alone.
    await vi.waitFor(() => expect(store.state.composerAttachments).toEqual([{ ...image, data, picture }]));
    await vi.waitFor(async () => {
      expect(await store.attachmentStore.read('w:s')).toEqual([]);
      expect((await readAttachments(store, 'w:s')).attachments).toEqual([{ ...image, picture, data: '' }]);
    });
  }
});

test('pictures of a draft are kept one by one, and outlive an earlier version that can only name files', async () => {
  const { store, folder } = await createTestStore();
  await store.initialize();
  // A letter from a to f repeated 64 times has the form of a picture's name, which tidyPictures
  // looks for as 64 hexadecimal digits.
  const picture = (id: string) =>
    ({ id, kind: 'image', name: `${id}.png`, mimeType: 'image/png', data: '', picture: id.repeat(64) }) as const;
  const file = (id: string) => ({ id, kind: 'file', name: id, mimeType: 'm', fsPath: `/${id}` }) as const;
  const files = join(folder, 'half-written');
  await persistComposerAttachments(store, 'w:s', [picture('a'), file('x'), picture('b')]);
  // The inode numbers tell whether a file was replaced. Adding a third picture must leave the
  // files of the first two as they are and create just one more.
  const before = await Promise.all((await readdir(files)).map(async (name) => (await stat(join(files, name))).ino));
  await persistComposerAttachments(store, 'w:s', [picture('a'), file('x'), picture('b'), picture('c')]);
  const after = await Promise.all((await readdir(files)).map(async (name) => (await stat(join(files, name))).ino));
  expect(after).toHaveLength(3);
  expect(after).toEqual(expect.arrayContaining(before));

  expect(await store.attachmentStore.read('w:s')).toEqual([file('x')]);
  // This is what an earlier version would do: it knows the list of files alone and writes it back
  // without the pictures, with a new file at the end.
  await store.attachmentStore.write('w:s', [file('x'), file('y')]);
  const next = await createTestStore({ userDataDir: folder });
  // The pictures return to their places around x, although the list that was written last says
  // nothing of them; y, which was added there, comes after them all.
  expect((await readAttachments(next.store, 'w:s')).attachments).toEqual([
    picture('a'),
    file('x'),
    picture('b'),
    picture('c'),
    file('y'),
  ]);
});

// Cutting off the last 20 characters leaves no valid JSON, so nothing can be shown. Putting a
// number in place of the path "/y" spoils that one entry, and x is still shown. In both cases the
// user is told once.
test.each<[string, (list: string) => string, readonly string[]]>([
  ['cut off', (list) => list.slice(0, -20), []],
  ['a file of another type', (list) => list.replace('"/y"', '7'), ['x']],
])('a damaged list of attached files (%s) is told, and what is whole is shown', async (_case, damage, shown) => {
  const { store, folder } = await createTestStore();
  await store.initialize();
  const file = (id: string) => ({ id, kind: 'file', name: id, mimeType: 'm', fsPath: `/${id}` }) as const;
  await persistComposerAttachments(store, 'w:s', []);
  await persistComposerAttachments(store, 'w:s', [file('x'), file('y')]);
  const [name] = (await readdir(join(folder, 'attachments'))).filter((one) => one.endsWith('.json'));
  const path = join(folder, 'attachments', name!);
  await writeFile(path, damage(await readFile(path, 'utf8')));
  const next = await createTestStore({ userDataDir: folder });
  expect((await readAttachments(next.store, 'w:s')).attachments.map(({ id }) => id)).toEqual(shown);
  const told = next.store.state.startupDiagnostics.map(({ message }) => message);
  expect(told).toEqual([expect.stringContaining('some of them may be missing')]);
});

test('a draft is saved although another thread streams without pause', async () => {
  const { store, folder } = await createTestStore();
  await store.initialize();
  store.sessions.at('w:s').draft = 'Dear';
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // 25 rounds of 100 ms ask for a save again before a quiet moment can come. If each request
  // merely put the save off, it would never take place; there has to be a limit to the waiting.
  for (let elapsed = 0; elapsed < 2500; elapsed += 100) {
    schedulePersistUiState(store);
    vi.advanceTimersByTime(100);
  }
  // A timer still pending on the fake clock doesn't fire any more after this, so the draft can
  // reach the file only through a save that began during the loop.
  vi.useRealTimers();
  await vi.waitFor(async () => expect(await readFile(join(folder, 'ui-state.json'), 'utf8')).toContain('Dear'));
});

// The state is the same at both calls. If the failed attempt were remembered as saved, the second
// call would find nothing to do and the collapsed sidebar would be lost.
test('a write that failed is made again, though nothing changed', async () => {
  const { store, folder } = await createTestStore();
  await store.initialize();
  store.changeState({ sidebarCollapsed: true });
  const path = store.uiStateFilePath;
  // ui-state.json is a file, so no path below it can be written, and the save fails for real,
  // without a mock.
  Object.assign(store, { uiStateFilePath: join(folder, 'ui-state.json', 'below-a-file') });
  await expect(persistUiState(store)).rejects.toThrow();
  Object.assign(store, { uiStateFilePath: path });
  await persistUiState(store);
  expect(await readFile(path, 'utf8')).toContain('"sidebarCollapsed": true');
});

/*
 * Projects and threads are added, renamed, archived, moved and removed through the same functions
 * that serve the window's requests, and the answered state is compared. A refused action doesn't
 * throw: it answers a state whose `lastError` says why. Most tests run on a store from `openStore`
 * with one project and one thread, and replace driver methods where a failure or an order of calls
 * matters. The choice of the next thread after archiving is tested on hand-made state alone.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import {
  createEmptyDesktopAppState,
  sessionKey,
  type SessionRecord,
  type WorkspaceRecord,
} from '../../common/state.ts';
import { archiveSession, createSession, renameSession, selectionAfterArchiving, selectSession } from './sessions.ts';
import { messagesOf, openStore } from './testing/open-store.ts';
import { moveConversation } from './move-conversation.ts';
import { submitComposer } from './submit-composer.ts';
import { setSessionPinned } from '../store/pins-and-orders.ts';
import { addWorkspace, removeWorkspace, renameWorkspace } from './workspaces.ts';
import { updateComposerDraft } from './composer-drafts.ts';

test('a project is added, renamed and removed, and nobody else loses a word', async () => {
  const { store, driver, home, project, session } = await openStore();
  await updateComposerDraft(store, session, 'half a sentence');
  const path = join(home, '第二个案件');
  await mkdir(path);
  // The spaces around the path are trimmed, as the id below shows. The new project has no thread,
  // so the selection is empty and the composer too: the draft belongs to the first thread.
  const added = await addWorkspace(store, ` ${path} `);
  expect(added.workspaces).toHaveLength(2);
  expect(added).toMatchObject({ selectedWorkspaceId: path, selectedSessionId: '', composerDraft: '' });
  expect((await addWorkspace(store, path)).workspaces).toHaveLength(2);
  await writeFile(join(home, 'a.pdf'), '');
  // A folder that doesn't exist, a file instead of a folder, and a relative path: each leaves the
  // two projects as they are, and the error names the path.
  for (const wrong of [join(home, 'nowhere'), join(home, 'a.pdf'), '第二个案件']) {
    const refused = await addWorkspace(store, wrong);
    expect([refused.workspaces.length, refused.lastError]).toEqual([2, expect.stringContaining(wrong)]);
  }
  expect((await renameWorkspace(store, path, ' 李某案 ')).workspaces[1]).toMatchObject({ name: '李某案' });
  expect((await renameWorkspace(store, path, '  ')).lastError).toBe('A project needs a name.');

  // The removed project was the selected one, so the selection falls back to the remaining thread,
  // whose draft must have survived.
  const removed = await removeWorkspace(store, path);
  expect(removed).toMatchObject({
    selectedWorkspaceId: project.workspaceId,
    selectedSessionId: session.sessionId,
    composerDraft: 'half a sentence',
  });
  expect(driver.workspaces).toHaveLength(1);
});

test('a project whose first thread another program holds is opened all the same', async () => {
  const { store, driver, home } = await openStore();
  const path = join(home, '第二个案件');
  await mkdir(path);
  // Adding the project finds a thread that is already there. `listSessions` answers those of all
  // projects, hence the filter by path.
  driver.syncWorkspace = async () => {
    const workspace = driver.addWorkspace(path);
    driver.addSession(path, { id: 'held' });
    return { workspace, sessions: (await driver.listSessions()).filter((session) => session.workspaceId === path) };
  };
  // Opening the found thread fails, but the project and the thread are still selected; the failure
  // is shown as `lastError`.
  driver.openSession = async () => {
    throw new Error('held elsewhere');
  };
  const contract = { id: 'a', kind: 'file', name: '合同.pdf', mimeType: 'application/pdf', fsPath: '/cases/合同.pdf' };
  // Stored before the project is added, under the thread's project and id, so the composer can
  // only have it from this store, although the thread itself could not be opened.
  await store.attachmentStore.write(`${path}:held`, [contract]);
  const added = await addWorkspace(store, path);
  expect(added).toMatchObject({ selectedWorkspaceId: path, selectedSessionId: 'held', lastError: 'held elsewhere' });
  // What was attached before stays attached, also when somebody tries to send it.
  expect(await submitComposer(store, store.selectedSessionRef(), '')).toMatchObject({
    composerAttachments: [contract],
  });
});

test('a thread is created, renamed, archived and brought back', async () => {
  const { store, project, session } = await openStore();
  // A title of nothing but spaces counts as none and gives "New thread".
  const created = await createSession(store, { workspaceId: project.workspaceId, title: '  ' });
  const ref = { workspaceId: project.workspaceId, sessionId: created.selectedSessionId };
  expect(store.findSessionRecord(ref)?.title).toBe('New thread');
  await renameSession(store, ref, ' 证据目录 ');
  expect(store.findSessionRecord(ref)?.title).toBe('证据目录');
  expect((await renameSession(store, { ...ref, sessionId: 'x' }, 'y')).lastError).toMatch(
    'This conversation is no longer in the list.',
  );

  // Pinned first, so that the empty order below shows that archiving also takes the pin away.
  await setSessionPinned(store, ref, true);
  const archived = await archiveSession(store, ref);
  expect(archived).toMatchObject({ selectedSessionId: session.sessionId, pinnedSessionOrder: [] });
  expect(store.findSessionRecord(ref)?.archivedAt).toBeDefined();
  await selectSession(store, ref);
  // Sending to an archived thread brings it back before the run starts, which is why `archivedAt`
  // is gone afterwards.
  await submitComposer(store, ref, 'still there?');
  expect(store.findSessionRecord(ref)?.archivedAt).toBeUndefined();
});

test('after archiving, the nearest thread is shown', () => {
  // `updatedAt` holds single digits here, a higher one being later; a third argument makes the
  // thread an archived one.
  const record = (id: string, updatedAt: string, archivedAt?: string): SessionRecord => ({
    id,
    title: id,
    updatedAt,
    preview: '',
    status: 'idle',
    hasUnseenUpdate: false,
    ...(archivedAt && { archivedAt }),
  });
  const workspace = (id: string, sessions: SessionRecord[], rootWorkspaceId?: string): WorkspaceRecord => ({
    id,
    name: id,
    path: `/${id}`,
    lastOpenedAt: '',
    kind: rootWorkspaceId ? 'worktree' : 'primary',
    ...(rootWorkspaceId && { rootWorkspaceId }),
    sessions,
  });
  const next = (selectedWorkspaceId: string, selectedSessionId: string, workspaces: WorkspaceRecord[]) => {
    const state = { ...createEmptyDesktopAppState(), workspaces, selectedWorkspaceId, selectedSessionId };
    const target = { workspaceId: selectedWorkspaceId, sessionId: selectedSessionId };
    const selection = selectionAfterArchiving(state, target);
    return `${selection.selectedWorkspaceId}/${selection.selectedSessionId}`;
  };
  // Leaving `a` gives `b` ("2"): `c` is later but archived, `d` is older, and `e` and `f` with "9"
  // lie in other workspaces. Leaving `e` empties the worktree, so its root project is searched and
  // gives `b` again. Leaving `f` finds nothing in `o`, which stays selected without a thread
  // rather than jumping to another project.
  const project = workspace('p', [record('a', '1'), record('b', '2'), record('c', '3', 'x'), record('d', '0')]);
  const tree = workspace('t', [record('e', '9')], 'p');
  const other = workspace('o', [record('f', '9')]);
  expect(next('p', 'a', [other, project, tree])).toBe('p/b');
  expect(next('t', 'e', [other, project, tree])).toBe('p/b');
  expect(next('o', 'f', [other, project, tree])).toBe('o/');
});

test('a thread moves to another project with everything that belongs to it', async () => {
  // The callback adds a second project to the driver before the test begins; it is the target of
  // the move.
  const { store, driver, home, project, session } = await openStore((fake, folder) => fake.addWorkspace(folder));
  await submitComposer(store, session, 'hello');
  const target = {
    sourceWorkspaceId: project.workspaceId,
    sourceSessionId: session.sessionId,
    targetWorkspaceId: home,
  };
  // The run started by "hello" has not ended yet, and a running thread is refused. The same move
  // succeeds below once the status is idle.
  expect((await moveConversation(store, target)).lastError).toMatch(/^Wait for this conversation to finish/);
  driver.endRun(session);
  await vi.waitFor(() => expect(store.findSessionRecord(session)?.status).toBe('idle'));
  await updateComposerDraft(store, session, 'draft');

  const saved: string[] = [];
  // The originals are bound and kept, so that the replacements can note the order of calls and
  // still do the real work.
  const [finish, persist] = [driver.finishSessionMove.bind(driver), store.uiStateWriter.save.bind(store.uiStateWriter)];
  store.uiStateWriter.save = async (...contents) => {
    saved.push(`saved ${store.state.selectedWorkspaceId === home ? 'target' : 'source'}`);
    await persist(...contents);
  };
  driver.finishSessionMove = async (source) => {
    saved.push('finished');
    await finish(source);
  };
  const moved = await moveConversation(store, target);
  expect(moved).toMatchObject({
    selectedWorkspaceId: home,
    selectedSessionId: session.sessionId,
    composerDraft: 'draft',
  });
  // The last save before the driver finishes the move must already have the target selected, so
  // that the saved state names the new place by then. With "finished" first in the list the slice
  // would be empty and the comparison would fail.
  expect(saved.slice(0, saved.indexOf('finished')).at(-1)).toBe('saved target');
  expect(messagesOf(store, { workspaceId: home, sessionId: session.sessionId })).toEqual(['user: hello']);
  expect(store.sessions.keys()).not.toContain(sessionKey(session));

  // Each entry changes the finished move: repeated as it was, the thread is no longer in the
  // source; from `home`, the target is unknown; the third goes from `home` to `home` and only has
  // to answer without throwing.
  const refusals: [Partial<typeof target>, string | undefined][] = [
    [{}, 'This conversation is no longer in the list.'],
    [{ sourceWorkspaceId: home, targetWorkspaceId: 'nowhere' }, 'Unknown project: nowhere'],
    [{ sourceWorkspaceId: home }, undefined],
  ];
  for (const [changes, message] of refusals) {
    const { lastError } = await moveConversation(store, { ...target, ...changes });
    if (message) expect(lastError).toBe(message);
  }
});

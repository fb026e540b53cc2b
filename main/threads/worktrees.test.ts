/*
 * Follows projects and their Git checkouts through the store: making a copy, trusting it, listing
 * it under its project, moving conversations and removing it again. Git is real here, while the
 * driver is a fake whose project ids are the folder paths, which is why paths are passed as ids.
 * The operations change shared store state and select what they made, so the steps within a test
 * depend on their order. Failures of createWorktree arrive as lastError in the returned state and
 * have to be looked for there.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { setProjectTrust } from '../store/configuration.ts';
import { openStore } from './testing/open-store.ts';
import { updateComposerDraft } from './composer-drafts.ts';
import { moveConversation } from './move-conversation.ts';
import { selectSession } from './sessions.ts';
import { removeWorkspace, selectWorkspace, syncCurrentWorkspace } from './workspaces.ts';
import { createWorktree, filesLostWithWorktree, papersNotInCopy, removeWorktree } from './worktrees.ts';

test('a project and its checkouts share one list, and a folder without a repository stands alone', async () => {
  const { store, driver, project, session, home } = await openStore((fake, folder) => {
    const { path } = fake.workspaces[0]!;
    const git = (...args: string[]) => execFileSync('git', args, { cwd: path });
    git('init', '-q', '-b', 'main');
    // A checkout needs a commit to start from, and an empty one will do. The identity is given on
    // the command line, so the test doesn't depend on the Git settings of the machine.
    git('-c', 'user.name=T', '-c', 'user.email=t@example.com', 'commit', '-qm', 'start', '--allow-empty');
    const plain = join(folder, '没有仓库');
    mkdirSync(plain);
    fake.addWorkspace(plain);
  });
  const plain = join(home, '没有仓库');
  await setProjectTrust(store, project.workspaceId, true);
  const created = await createWorktree(store, {
    workspaceId: project.workspaceId,
    fromSessionWorkspaceId: session.workspaceId,
    fromSessionId: session.sessionId,
  });
  const opened = created.workspaces.find((workspace) => workspace.id === created.selectedWorkspaceId);
  // The copy takes its name from the conversation it was made from, and a conversation of that
  // title is in it.
  expect(opened).toMatchObject({ kind: 'worktree', name: '起草起诉状', sessions: [{ title: '起草起诉状' }] });

  // Else its agent would lack the project's instructions, and keep to them when the project is no longer trusted.
  const isTrusted = () => driver.runtimeSupervisor.getProjectTrust(store.workspaceRefFromState(opened!.id)!).trusted;
  // Only the project was trusted, and that before the copy existed.
  expect(isTrusted()).toBe(true);
  await setProjectTrust(store, project.workspaceId, false);
  expect(isTrusted()).toBe(false);
  // The button may be pressed in the copy.
  await setProjectTrust(store, opened!.id, true);
  expect(driver.runtimeSupervisor.getProjectTrust(project).trusted).toBe(true);

  const { worktreesByWorkspace } = await syncCurrentWorkspace(store);
  // Neither the copy nor the folder without a repository gets a list of its own.
  expect(Object.keys(worktreesByWorkspace)).toEqual([project.workspaceId]);
  expect(worktreesByWorkspace[project.workspaceId]).toMatchObject([{ linkedWorkspaceId: opened!.id, status: 'ready' }]);

  expect((await createWorktree(store, { workspaceId: plain })).lastError).toMatch(/no Git records/);
  expect((await createWorktree(store, { workspaceId: 'nowhere' })).lastError).toBe(
    'This project is no longer in the list.',
  );

  // Who can't tell what lies in a checkout must not call it empty.
  const worktreeId = worktreesByWorkspace[project.workspaceId]![0]!.id;
  // Fails a single call; later ones reach the real method again.
  vi.spyOn(store.worktreeManager, 'listIgnored').mockRejectedValueOnce(new Error('git took too long'));
  // This function rejects instead of answering with a state, so the caller can't mistake the
  // failure for an empty list.
  const lost = filesLostWithWorktree(store, { workspaceId: project.workspaceId, worktreeId });
  await expect(lost).rejects.toThrow('git took too long');

  // The conversation that is shown goes to the project, and stays shown with what is being written there.
  await selectSession(store, session);
  await updateComposerDraft(store, session, 'half a sentence');
  // Selecting another project names no conversation, so the id of the one now shown in the copy is
  // taken from the returned state.
  const { selectedSessionId } = await selectWorkspace(store, opened!.id);
  await updateComposerDraft(store, { workspaceId: opened!.id, sessionId: selectedSessionId }, 'another one');
  const removed = await removeWorktree(store, { workspaceId: project.workspaceId, worktreeId: opened!.path });
  const { workspaceId: selectedWorkspaceId } = project;
  // The conversation keeps its id and only changes project. Its own draft comes along, not the
  // "half a sentence" left in the project's other conversation.
  expect(removed).toMatchObject({ selectedWorkspaceId, selectedSessionId, composerDraft: 'another one' });
  // With its last copy gone, the project has no entry at all, not even an empty list.
  expect(removed.worktreesByWorkspace).toEqual({});
});

/** A repository with the folders of two clients, each a project, and what has changed in them since the last commit. */
async function openOffice() {
  const opened = await openStore((fake, home) => {
    // Git reports resolved paths. Were the home folder reached through a link, ids built from the
    // unresolved path would not match them.
    const office = join(realpathSync(home), 'Office');
    for (const name of ['Jones', 'Smith']) {
      mkdirSync(join(office, name), { recursive: true });
      writeFileSync(join(office, name, 'lease.txt'), 'Rent: 2000\n');
      fake.addWorkspace(join(office, name));
    }
    const git = (...args: string[]) => execFileSync('git', args, { cwd: office });
    git('init', '-q', '-b', 'main');
    git('add', '-A');
    git('-c', 'user.name=T', '-c', 'user.email=t@example.com', 'commit', '-qm', 'start');
    // Ignores PDFs through the repository's private exclude file, so no .gitignore turns up among
    // the changed files.
    writeFileSync(join(office, '.git', 'info', 'exclude'), '*.pdf\n');
    // From here on nothing is committed: the lease is a changed tracked file, reply.pdf is
    // ignored, and the cache file and Jones's notice are untracked.
    writeFileSync(join(office, 'Smith', 'lease.txt'), 'Rent: 2500\n');
    mkdirSync(join(office, 'Smith', '.cache'));
    for (const path of ['Smith/reply.pdf', 'Smith/.cache/x.txt', 'Jones/notice.txt'])
      writeFileSync(join(office, path), 'x');
  });
  const { store, home } = opened;
  const [jones, smith] = ['Jones', 'Smith'].map((name) => join(realpathSync(home), 'Office', name)) as [string, string];
  for (const id of [jones, smith]) await setProjectTrust(store, id, true);
  const copy = async (workspaceId: string) => {
    const { lastError, selectedWorkspaceId } = await createWorktree(store, { workspaceId });
    // Stops at the real cause; otherwise the project selected before would be returned as if it
    // were the copy.
    expect(lastError).toBeUndefined();
    return store.state.workspaces.find(({ id }) => id === selectedWorkspaceId)!;
  };
  return { ...opened, jones, smith, copy };
}

test('each client of a repository has copies of its own folder, and only of that', async () => {
  const { store, jones, smith, copy } = await openOffice();
  const [ofSmith, ofJones] = [await copy(smith), await copy(jones)];
  // Git checks out the whole repository, but the project that opens is the client's folder within
  // it.
  expect(basename(ofSmith.path)).toBe('Smith');
  expect(ofSmith).toMatchObject({ kind: 'worktree', rootWorkspaceId: smith });
  expect(ofJones).toMatchObject({ kind: 'worktree', rootWorkspaceId: jones });
  const { worktreesByWorkspace } = await syncCurrentWorkspace(store);
  expect(worktreesByWorkspace).toMatchObject({
    [smith]: [{ linkedWorkspaceId: ofSmith.id }],
    [jones]: [{ linkedWorkspaceId: ofJones.id }],
  });
  // toMatchObject passes over additional keys, so the count is what shows that no copy is listed
  // under a third project as well.
  expect(Object.values(worktreesByWorkspace).flat()).toHaveLength(2);

  // What the copy was made without, the window says before and the agent afterwards.
  expect(await papersNotInCopy(store, smith)).toEqual(['lease.txt', 'reply.pdf']);
  // The -a option commits changes to tracked files only, so the lease is now in the repository and
  // the ignored PDF still isn't.
  execFileSync('git', ['-c', 'user.name=T', '-c', 'user.email=t@e.com', 'commit', '-qam', 'new rent'], { cwd: smith });
  expect(await papersNotInCopy(store, smith)).toEqual(['reply.pdf']);
  // Asked about the copy, the answer is still both papers: it was made from the first commit,
  // where the rent is 2000.
  expect(await papersNotInCopy(store, ofSmith.id)).toEqual(['lease.txt', 'reply.pdf']);
});

test('a project that is opened again is the project, whatever its copies were taken for meanwhile', async () => {
  const { store, driver, smith, copy } = await openOffice();
  const ofSmith = await copy(smith);
  await removeWorkspace(store, smith);
  // Alone it stands for itself.
  const alone = await syncCurrentWorkspace(store);
  expect(alone.workspaces.find(({ id }) => id === ofSmith.id)).toMatchObject({ kind: 'primary' });
  expect(alone.worktreesByWorkspace).toEqual({});
  // Goes straight to the driver, so the store learns of the project only through the sync that
  // follows. That sync has to turn the copy from primary back into a worktree.
  driver.addWorkspace(smith);
  const { workspaces, worktreesByWorkspace } = await syncCurrentWorkspace(store);
  expect(workspaces.find(({ id }) => id === smith)).toMatchObject({ kind: 'primary' });
  expect(workspaces.find(({ id }) => id === ofSmith.id)).toMatchObject({ kind: 'worktree', rootWorkspaceId: smith });
  expect(Object.keys(worktreesByWorkspace)).toEqual([smith]);
});

test('a conversation of a copy can be taken into its project', async () => {
  const { store, driver, smith, copy } = await openOffice();
  const ofSmith = await copy(smith);
  const { sessionId } = driver.addSession(ofSmith.id, { title: 'Look' });
  // The conversation was added behind the store's back, and the store has to list it before it can
  // be moved.
  await syncCurrentWorkspace(store);
  const input = { sourceWorkspaceId: ofSmith.id, sourceSessionId: sessionId, targetWorkspaceId: smith };
  expect(await moveConversation(store, input)).toMatchObject({
    selectedWorkspaceId: smith,
    selectedSessionId: sessionId,
  });
});

test('what earlier versions listed the wrong way round is put right, also without trust', async () => {
  const { store, driver, jones, smith, copy } = await openOffice();
  const ofSmith = await copy(smith);
  // A genuine entry serves as the pattern, so the false ones below differ from it only in owner,
  // kind and path.
  const [entry] = (await driver.worktrees.listWorktrees(smith)).worktrees;
  const listed = (workspaceId: string, path: string) =>
    driver.worktrees.replaceWorkspaceWorktrees(workspaceId, [
      { ...entry!, workspaceId, kind: 'linked', worktreeId: path, path },
    ]);
  // Trust is taken away after the copy is made and before the sync that has to correct the lists.
  await setProjectTrust(store, smith, false);
  await setProjectTrust(store, jones, false);
  // Turns the relation round: the project is entered as a checkout of its own copy.
  await listed(ofSmith.id, smith);
  // Enters the root of the repository, the folder above Jones, as a checkout of Jones.
  await listed(jones, join(jones, '..'));
  const { workspaces, worktreesByWorkspace } = await syncCurrentWorkspace(store);
  expect(workspaces.find(({ id }) => id === smith)).toMatchObject({ kind: 'primary' });
  // Jones never had a copy, so once the false entry is dropped no list remains.
  expect(worktreesByWorkspace[jones]).toBeUndefined();
  expect(worktreesByWorkspace[ofSmith.id]).toBeUndefined();
});

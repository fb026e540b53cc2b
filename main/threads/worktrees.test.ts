import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { setProjectTrust } from '../store/configuration.ts';
import { openStore } from './testing/open-store.ts';
import { updateComposerDraft } from './composer-drafts.ts';
import { selectSession } from './sessions.ts';
import { selectWorkspace, syncCurrentWorkspace } from './workspaces.ts';
import { createWorktree, filesLostWithWorktree, removeWorktree } from './worktrees.ts';

test('a project and its checkouts share one list, and a folder without a repository stands alone', async () => {
  const { store, driver, project, session, home } = await openStore((fake, folder) => {
    const { path } = fake.workspaces[0]!;
    const git = (...args: string[]) => execFileSync('git', args, { cwd: path });
    git('init', '-q', '-b', 'main');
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
  expect(opened).toMatchObject({ kind: 'worktree', name: '起草起诉状', sessions: [{ title: '起草起诉状' }] });

  // Else its agent would lack the project's instructions, and keep to them when the project is no longer trusted.
  const isTrusted = () => driver.runtimeSupervisor.getProjectTrust(store.workspaceRefFromState(opened!.id)!).trusted;
  expect(isTrusted()).toBe(true);
  await setProjectTrust(store, project.workspaceId, false);
  expect(isTrusted()).toBe(false);
  // The button may be pressed in the copy.
  await setProjectTrust(store, opened!.id, true);
  expect(driver.runtimeSupervisor.getProjectTrust(project).trusted).toBe(true);

  const { worktreesByWorkspace } = await syncCurrentWorkspace(store);
  expect(Object.keys(worktreesByWorkspace)).toEqual([project.workspaceId]);
  expect(worktreesByWorkspace[project.workspaceId]).toMatchObject([{ linkedWorkspaceId: opened!.id, status: 'ready' }]);

  expect((await createWorktree(store, { workspaceId: plain })).lastError).toMatch(/no Git records/);
  expect((await createWorktree(store, { workspaceId: 'nowhere' })).lastError).toBe(
    'This project is no longer in the list.',
  );

  // Who can't tell what lies in a checkout must not call it empty.
  const worktreeId = worktreesByWorkspace[project.workspaceId]![0]!.id;
  vi.spyOn(store.worktreeManager, 'listIgnored').mockRejectedValueOnce(new Error('git took too long'));
  const lost = filesLostWithWorktree(store, { workspaceId: project.workspaceId, worktreeId });
  await expect(lost).rejects.toThrow('git took too long');

  // The selection falls back to the project, whose draft nobody touches.
  await selectSession(store, session);
  await updateComposerDraft(store, session, 'half a sentence');
  await selectWorkspace(store, opened!.id);
  const removed = await removeWorktree(store, { workspaceId: project.workspaceId, worktreeId: opened!.path });
  expect(removed).toMatchObject({ selectedWorkspaceId: project.workspaceId, composerDraft: 'half a sentence' });
  expect(removed.worktreesByWorkspace).toEqual({});
});

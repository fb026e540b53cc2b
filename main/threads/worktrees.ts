import { existsSync } from 'node:fs';
import type { CreateWorktreeInput, RemoveWorktreeInput } from '../../common/requests/threads.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import type { WorktreeCreateOptions } from '../store/git-worktree-manager.ts';
import { requireWorkspace } from './workspaces.ts';
import { nameWorktree } from '../store/worktree-names.ts';
import { refreshState } from '../store/rebuild.ts';
import { withErrorHandling } from '../store/errors.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';
import { trustOf } from '../store/project-trust.ts';

/** Names a checkout of the project after the first prompt of its thread, else after the thread it continues. */
export function buildWorktreeOptions(
  store: DesktopAppStore,
  root: WorkspaceRef,
  named: { sourceWorkspaceId?: string | undefined; sourceSessionId?: string | undefined; titleHint?: string },
): WorktreeCreateOptions {
  const { sourceWorkspaceId: workspaceId, sourceSessionId: sessionId } = named;
  const source = workspaceId && sessionId ? store.findSessionRecord({ workspaceId, sessionId }) : undefined;
  return nameWorktree(store.worktreeRoot, root.path, named.titleHint?.trim() || source?.title || '');
}

/**
 * Makes a checkout, opens it as a workspace of its own and lets `fill` put a session into it. Until that is done the
 * checkout belongs to this action: any failure takes workspace, folder and branch back.
 */
export async function withNewWorktree<Result>(
  store: DesktopAppStore,
  root: WorkspaceRef,
  options: WorktreeCreateOptions,
  fill: (workspace: WorkspaceRef) => Promise<Result>,
): Promise<Result> {
  refuseSilentFolder(store, root);
  const worktree = await store.worktreeManager.createWorktree(root, options);
  let workspace: WorkspaceRef | undefined;
  try {
    ({ workspace } = await store.driver.syncWorkspace(worktree.path, worktree.displayName));
    // Or the agent would work there without the instructions and limits that the project brings.
    if (trustOf(store, root).trusted) await store.driver.runtimeSupervisor.setProjectTrust(workspace, true);
    return await fill(workspace);
  } catch (error) {
    if (workspace) await forgetWorkspace(store, workspace.workspaceId);
    await store.worktreeManager.destroyWorktree(root, options);
    throw error;
  }
}

/** The folder is gone either way; a workspace that stays listed can still be removed by hand. */
async function forgetWorkspace(store: DesktopAppStore, workspaceId: string): Promise<void> {
  await store.driver.removeWorkspace(workspaceId).catch((error: unknown) => {
    console.warn(`corvelane: the worktree ${workspaceId} is gone but still listed as a project:`, error);
  });
}

export async function createWorktree(store: DesktopAppStore, input: CreateWorktreeInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const root = requireWorkspace(store, input.workspaceId);
    const { fromSessionWorkspaceId, fromSessionId } = input;
    const options = buildWorktreeOptions(store, root, {
      sourceWorkspaceId: fromSessionWorkspaceId,
      sourceSessionId: fromSessionId,
    });
    const workspace = await withNewWorktree(store, root, options, async (created) => {
      if (fromSessionId) {
        const source = { workspaceId: fromSessionWorkspaceId ?? input.workspaceId, sessionId: fromSessionId };
        const title = store.findSessionRecord(source)?.title.trim();
        await store.driver.createSession(created, title ? { title } : {});
      }
      return created;
    });
    return refreshState(store, {
      selectedWorkspaceId: workspace.workspaceId,
      selectedSessionId: '',
      clearLastError: true,
      activeView: 'threads',
    });
  });
}

/**
 * What would be deleted with a checkout without a word: with other changes it is kept. Fails then, and when nobody can tell.
 */
export async function filesLostWithWorktree(
  store: DesktopAppStore,
  { workspaceId, worktreeId }: RemoveWorktreeInput,
): Promise<readonly string[]> {
  const project = requireWorkspace(store, workspaceId);
  refuseSilentFolder(store, project);
  const entry = await store.driver.worktrees.getWorktree(worktreeId);
  // A checkout that was deleted by hand holds nothing more.
  return entry && existsSync(entry.path) ? store.worktreeManager.listIgnored(entry.path, project) : [];
}

export async function removeWorktree(store: DesktopAppStore, input: RemoveWorktreeInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const root = requireWorkspace(store, input.workspaceId);
    const entry = await store.driver.worktrees.getWorktree(input.worktreeId);
    await store.worktreeManager.removeWorktree(root, input.worktreeId);

    const opened = store.state.workspaces.find((workspace) => workspace.path === entry?.path);
    if (opened) await forgetWorkspace(store, opened.id);
    const wasSelected = opened !== undefined && opened.id === store.state.selectedWorkspaceId;
    return refreshState(store, {
      ...(wasSelected && { selectedWorkspaceId: input.workspaceId, selectedSessionId: '' }),
      clearLastError: true,
    });
  });
}

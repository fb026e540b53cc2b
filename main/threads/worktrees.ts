import { existsSync } from 'node:fs';
import type { CreateWorktreeInput, MoveConversationInput, RemoveWorktreeInput } from '../../common/requests/threads.ts';
import type { DesktopAppState, SessionRef, WorkspaceRecord } from '../../common/state.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import type { WorktreeCreateOptions } from '../store/git-worktree-manager.ts';
import { isAtWork, relocateSession } from './move-conversation.ts';
import { requireWorkspace } from './workspaces.ts';
import { nameWorktree } from '../store/worktree-names.ts';
import { refreshState } from '../store/rebuild.ts';
import { withErrorHandling } from '../store/errors.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';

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
  const { runtimeSupervisor } = store.driver;
  const trustAsProject = (path: string) =>
    store.isTrusted(root.path) ? runtimeSupervisor.setProjectTrust({ workspaceId: '', path }, true) : undefined;
  // First, or a checkout that is left by a crash could never be cleared away.
  await trustAsProject(options.path);
  const worktree = await store.worktreeManager.createWorktree(root, options);
  let workspace: WorkspaceRef | undefined;
  try {
    ({ workspace } = await store.driver.syncWorkspace(worktree.path, worktree.displayName));
    // Or the agent would work there without the instructions and limits that the project brings.
    await trustAsProject(workspace.path);
    return await fill(workspace);
  } catch (error) {
    if (workspace) await forgetWorkspace(store, workspace.workspaceId);
    await store.worktreeManager.destroyWorktree(root, options);
    throw error;
  }
}

/** A workspace that stays listed can still be removed by hand. */
async function forgetWorkspace(store: DesktopAppStore, workspaceId: string): Promise<void> {
  await store.driver.removeWorkspace(workspaceId).catch((error: unknown) => {
    console.warn(`corvelane: the copy ${workspaceId} is still listed as a project:`, error);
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

/** What a copy of the project doesn't hold as it is now; for a copy, what that one doesn't. Nothing where git can't tell. */
export async function papersNotInCopy(store: DesktopAppStore, workspaceId: string): Promise<readonly string[]> {
  const workspace = store.state.workspaces.find(({ id }) => id === workspaceId);
  const project = store.workspaceRefFromState(workspace?.rootWorkspaceId ?? workspaceId);
  if (!project || !store.gitRecords.get(project.workspaceId)) return [];
  const copy = workspace?.rootWorkspaceId === undefined ? undefined : workspace.path;
  return store.worktreeManager.papersNotInCopy(project, copy).catch(() => []);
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
  return entry && existsSync(entry.worktreeId) ? store.worktreeManager.listIgnored(entry.worktreeId, project) : [];
}

/** The conversations of a copy, and where they go when it is removed. */
export async function conversationsOfCopy(
  store: DesktopAppStore,
  { workspaceId: targetWorkspaceId, worktreeId }: RemoveWorktreeInput,
): Promise<MoveConversationInput[]> {
  const copy = await openedCopy(store, worktreeId);
  return (copy?.sessions ?? []).map(({ id }) => ({
    sourceWorkspaceId: copy!.id,
    sourceSessionId: id,
    targetWorkspaceId,
  }));
}

async function openedCopy(store: DesktopAppStore, worktreeId: string): Promise<WorkspaceRecord | undefined> {
  const entry = await store.driver.worktrees.getWorktree(worktreeId);
  return store.state.workspaces.find((workspace) => workspace.path === entry?.path);
}

/**
 * What was said in the copy stays, in its project. Wherever this is interrupted, each conversation is in one of the two, and
 * a folder that is left can be removed again.
 */
export async function removeWorktree(store: DesktopAppStore, input: RemoveWorktreeInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const root = requireWorkspace(store, input.workspaceId);
    const copy = await openedCopy(store, input.worktreeId);
    const wasSelected = copy !== undefined && copy.id === store.state.selectedWorkspaceId;
    // Refuses what holds changes, before anything has moved.
    await filesLostWithWorktree(store, input);
    const conversations = (await conversationsOfCopy(store, input)).map(
      ({ sourceWorkspaceId, sourceSessionId }): SessionRef => ({
        workspaceId: sourceWorkspaceId,
        sessionId: sourceSessionId,
      }),
    );
    if (conversations.some((conversation) => isAtWork(store, conversation)))
      throw new Error(
        'A conversation in this copy is still at work. Stop it, or wait for its end, and remove the copy again.',
      );
    for (const conversation of conversations) await relocateSession(store, conversation, root);
    if (copy) await forgetWorkspace(store, copy.id);
    try {
      await store.worktreeManager.removeWorktree(root, input.worktreeId);
    } catch (error) {
      if (copy) await store.driver.syncWorkspace(copy.path, copy.name);
      throw error;
    }
    return refreshState(store, {
      ...(wasSelected && { selectedWorkspaceId: input.workspaceId }),
      clearLastError: true,
    });
  });
}

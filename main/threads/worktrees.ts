import type { CreateWorktreeInput, RemoveWorktreeInput } from '../../common/desktop-requests.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { CatalogWorkspace, WorkspaceRef, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import { describeStoreError } from '../store/errors.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { canonicalPath, type GitWorkspaceInspection, type WorktreeCreateOptions } from './git-worktree-manager.ts';
import { requireWorkspace } from './workspaces.ts';
import { nameWorktree } from './worktree-names.ts';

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
  const worktree = await store.worktreeManager.createWorktree(root, options);
  let workspace: WorkspaceRef | undefined;
  try {
    ({ workspace } = await store.driver.syncWorkspace(worktree.path, worktree.displayName));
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
  return store.withErrorHandling(async () => {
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
    return store.refreshState({
      selectedWorkspaceId: workspace.workspaceId,
      selectedSessionId: '',
      clearLastError: true,
      activeView: 'threads',
    });
  });
}

export async function removeWorktree(store: DesktopAppStore, input: RemoveWorktreeInput): Promise<DesktopAppState> {
  await store.initialize();
  return store.withErrorHandling(async () => {
    const root = requireWorkspace(store, input.workspaceId);
    const entry = await store.driver.worktrees.getWorktree(input.worktreeId);
    await store.worktreeManager.removeWorktree(root, input.worktreeId);

    const opened = store.state.workspaces.find((workspace) => workspace.path === entry?.path);
    if (opened) await forgetWorkspace(store, opened.id);
    const wasSelected = opened !== undefined && opened.id === store.state.selectedWorkspaceId;
    return store.refreshState({
      ...(wasSelected && { selectedWorkspaceId: input.workspaceId, selectedSessionId: '' }),
      clearLastError: true,
    });
  });
}

/**
 * Reads the checkouts of every repository that is open, once per repository: a project and its worktrees opened as
 * workspaces share one list, which one of them owns.
 */
export async function syncAndListWorktrees(
  store: DesktopAppStore,
  workspaces: readonly CatalogWorkspace[],
): Promise<WorktreeCatalogEntry[]> {
  const catalog = store.driver.worktrees;
  const { worktrees: stored } = await catalog.listWorktrees();
  const owners = new Set(stored.filter((entry) => entry.kind === 'primary').map((entry) => entry.workspaceId));
  const inspected = await Promise.all(
    workspaces.map(async (workspace) => ({
      workspace,
      isOwner: owners.has(workspace.workspaceId),
      ...(await store.worktreeManager.inspectWorkspace(workspace).catch(() => standsAlone(workspace))),
    })),
  );

  const repositories = new Map<string, typeof inspected>();
  for (const one of inspected) repositories.set(one.commonDir, [...(repositories.get(one.commonDir) ?? []), one]);
  await Promise.all(
    [...repositories.values()].flatMap((checkouts) => {
      const [owner, ...others] = checkouts.sort(compareOwners);
      return [
        owner && store.worktreeManager.refreshWorktrees(owner.workspace),
        ...others.map((other) => catalog.replaceWorkspaceWorktrees(other.workspace.workspaceId, [])),
      ].map((update) => Promise.resolve(update).catch(() => undefined));
    }),
  );
  return (await catalog.listWorktrees()).worktrees;
}

/** A folder without a repository, or one that git refuses to read. */
function standsAlone(workspace: CatalogWorkspace): GitWorkspaceInspection {
  return { canonicalPath: workspace.path, commonDir: `workspace:${workspace.workspaceId}` };
}

type PossibleOwner = GitWorkspaceInspection & { workspace: CatalogWorkspace; isOwner: boolean };

function compareOwners(a: PossibleOwner, b: PossibleOwner): number {
  const [first, second] = [a.workspace, b.workspace];
  const bothOrdered = first.sortOrder !== undefined && second.sortOrder !== undefined;
  return (
    Number(b.isOwner) - Number(a.isOwner) ||
    (bothOrdered ? first.sortOrder! - second.sortOrder! : 0) ||
    compareTexts(first.lastOpenedAt, second.lastOpenedAt) ||
    a.canonicalPath.length - b.canonicalPath.length ||
    first.displayName.localeCompare(second.displayName)
  );
}

/** Clears away, at start-up, the application's checkouts that nothing refers to any more. Never fails. */
export async function reconcileWorktrees(store: DesktopAppStore): Promise<void> {
  try {
    await store.worktreeManager.pruneOrphanedWorktrees({
      worktreeRoot: store.worktreeRoot,
      readReferencedPaths: async () => {
        const { worktrees } = await store.driver.worktrees.listWorktrees();
        const paths = [...worktrees, ...store.state.workspaces].map((entry) => entry.path).filter(Boolean);
        return new Set(await Promise.all(paths.map(canonicalPath)));
      },
    });
  } catch (error) {
    console.warn(`corvelane: worktree reconcile skipped: ${describeStoreError(error)}`);
  }
}

import { isDeepStrictEqual } from 'node:util';
import type { WorkspaceRecord } from '../../common/state.ts';
import type { CatalogWorkspace, WorkspaceRef, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import { hasGitRecords } from '../../base/run-git.ts';
import type { DesktopAppStore } from './store.ts';
import { canonicalPath, type GitWorkspaceInspection } from './git-worktree-manager.ts';
import { describeStoreError } from './describe-error.ts';

/** Looks at the checkouts of all projects. Answers whether windows have something new to show. */
export async function syncWorktrees(store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]): Promise<boolean> {
  const shown = async () => {
    const { worktrees } = await store.driver.worktrees.listWorktrees();
    return [worktrees, workspaces.map((workspace) => gitOf(store, workspace, worktrees))];
  };
  const before = await shown();
  await Promise.all(
    reachable(store, workspaces).map(async ({ workspaceId, path }) =>
      store.gitRecords.set(workspaceId, await hasGitRecords(path)),
    ),
  );
  await syncCheckouts(store, workspaces);
  return !isDeepStrictEqual(before, await shown());
}

/** What windows know of a project's Git records. Until somebody has looked, git's own list tells whether there are any. */
export function gitOf(
  store: DesktopAppStore,
  { workspaceId, path }: WorkspaceRef,
  worktrees: readonly WorktreeCatalogEntry[],
): Pick<WorkspaceRecord, 'hasGit' | 'gitNeedsTrust'> {
  const hasGit = store.gitRecords.get(workspaceId) ?? worktrees.some((entry) => entry.workspaceId === workspaceId);
  if (!hasGit) return {};
  // Of a drive that doesn't answer that is said first.
  const gitNeedsTrust = !store.silentFolders.has(path) && !store.isTrusted(path);
  return gitNeedsTrust ? { hasGit, gitNeedsTrust } : { hasGit };
}

/**
 * Reads the checkouts of every repository that is open, once per repository: a project and its worktrees opened as
 * workspaces share one list, which one of them owns.
 */
async function syncCheckouts(store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]): Promise<void> {
  const catalog = store.driver.worktrees;
  const { worktrees: stored } = await catalog.listWorktrees();
  const owners = new Set(stored.filter((entry) => entry.kind === 'primary').map((entry) => entry.workspaceId));
  const inspected = await Promise.all(
    reachable(store, workspaces).map(async (workspace) => {
      const inspection = await store.worktreeManager.inspectWorkspace(workspace).catch(() => undefined);
      // Without a repository or the user's trust, the list stays as git last told it.
      return inspection ? [{ workspace, isOwner: owners.has(workspace.workspaceId), ...inspection }] : [];
    }),
  );

  const repositories = new Map<string, PossibleOwner[]>();
  for (const one of inspected.flat())
    repositories.set(one.commonDir, [...(repositories.get(one.commonDir) ?? []), one]);
  await Promise.all(
    [...repositories.values()].flatMap((checkouts) => {
      const [owner, ...others] = checkouts.sort(compareOwners);
      return [
        owner && store.worktreeManager.refreshWorktrees(owner.workspace),
        ...others.map((other) => catalog.replaceWorkspaceWorktrees(other.workspace.workspaceId, [])),
      ].map((update) => Promise.resolve(update).catch(() => undefined));
    }),
  );
}

const reachable = (store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]) =>
  workspaces.filter(({ path }) => !store.silentFolders.has(path));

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
  // Which checkouts a folder refers to is known only when it answers.
  if (store.silentFolders.size > 0) return;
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

import { isDeepStrictEqual } from 'node:util';
import type { WorkspaceRecord } from '../../common/state.ts';
import type { CatalogWorkspace, WorkspaceRef, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { isInside } from '../../base/workspace-paths.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import { hasGitRecords } from '../../base/run-git.ts';
import type { DesktopAppStore } from './store.ts';
import { type Belongs, canonicalPath, type GitWorkspaceInspection } from './git-worktree-manager.ts';
import { groupBy } from '../../base/group-by.ts';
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
 * A project and its copies are the folders at one place of a repository. They share one list, which the project owns: the
 * one in the main checkout. While that isn't open, one of the copies stands for it.
 */
async function syncCheckouts(store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]): Promise<void> {
  await forgetMainCheckouts(store, workspaces);
  const { worktrees: stored } = await store.driver.worktrees.listWorktrees();
  const owners = new Set(stored.filter((entry) => entry.kind === 'primary').map((entry) => entry.workspaceId));
  const inspected = await Promise.all(
    reachable(store, workspaces).map(async (workspace) => {
      const inspection = await store.worktreeManager.inspectWorkspace(workspace).catch(() => undefined);
      // Without a repository or the user's trust, the list stays as git last told it.
      return inspection ? [{ workspace, isOwner: owners.has(workspace.workspaceId), ...inspection }] : [];
    }),
  );
  const repositories = groupBy(inspected.flat(), ({ commonDir }) => commonDir);
  await Promise.all([...repositories.values()].map((open) => syncRepository(store, open)));
}

/**
 * Earlier versions listed main checkouts as copies: of a copy that was open first, or of a project below them. Without the
 * user's trust git isn't asked, so these are known by their places alone.
 */
async function forgetMainCheckouts(store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]): Promise<void> {
  const { worktrees } = store.driver;
  const { worktrees: stored } = await worktrees.listWorktrees();
  for (const { workspaceId, path } of workspaces) {
    const listed = stored.filter((entry) => entry.workspaceId === workspaceId);
    const isCopy = isInside(store.worktreeRoot, path);
    const kept = listed.filter(
      (entry) =>
        entry.kind === 'primary' ||
        !(isInside(entry.path, path) || (isCopy && !isInside(store.worktreeRoot, entry.path))),
    );
    if (kept.length < listed.length) await worktrees.replaceWorkspaceWorktrees(workspaceId, kept);
  }
}

async function syncRepository(store: DesktopAppStore, open: readonly OpenFolder[]): Promise<void> {
  const families = [...groupBy(open, ({ place }) => place)].map(([place, family]) => {
    const [owner, ...copies] = family.toSorted(compareOwners);
    return { place, owner: owner!.workspace, copies };
  });
  const ownerIds = new Set(families.map(({ owner }) => owner.workspaceId));
  const placesIn = groupBy(open, ({ top }) => top);
  // One after the other, the outermost first: a checkout that nobody has opened or listed yet goes to the first one.
  for (const { place, owner, copies } of families.toSorted((a, b) => a.place.length - b.place.length)) {
    const belongs: Belongs = (top, listedBy) => {
      const opened = placesIn.get(top);
      if (opened) return opened.some((folder) => folder.place === place);
      return listedBy === undefined || listedBy === owner.workspaceId || !ownerIds.has(listedBy);
    };
    await store.worktreeManager.refreshWorktrees(owner, belongs).catch(() => undefined);
    for (const { workspace } of copies)
      await store.driver.worktrees.replaceWorkspaceWorktrees(workspace.workspaceId, []).catch(() => undefined);
  }
}

const reachable = (store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]) =>
  workspaces.filter(({ path }) => !store.silentFolders.has(path));

type OpenFolder = GitWorkspaceInspection & { workspace: CatalogWorkspace; isOwner: boolean };

function compareOwners(a: OpenFolder, b: OpenFolder): number {
  const [first, second] = [a.workspace, b.workspace];
  const bothOrdered = first.sortOrder !== undefined && second.sortOrder !== undefined;
  return (
    Number(b.isMain) - Number(a.isMain) ||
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

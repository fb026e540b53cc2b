/*
 * Computes workspace and worktree records from catalog data passed in as arguments; no state is
 * kept between calls. Both builders first ask resolveWorkspaceRoots which workspace owns each open
 * folder, so a folder counted as a worktree in one result has the same owner in the other.
 * Ownership rests on path equality between a workspace and a linked entry, with one shared ranking
 * for the case that several workspaces claim the folder. The two selection functions stand apart:
 * they turn a remembered id into one the catalog still has.
 */
import type { WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import type { CatalogSession, CatalogWorkspace, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { changed } from '../../common/changed.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import { groupBy } from '../../base/group-by.ts';
import type { SessionMemories } from './session-memory.ts';
import { buildSessionRecord } from './session-records.ts';

export interface Catalog {
  workspaces: readonly CatalogWorkspace[];
  sessions: readonly CatalogSession[];
  worktrees: readonly WorktreeCatalogEntry[];
}

export function buildWorkspaceRecords(
  catalog: Catalog,
  sessions: SessionMemories,
  gitOf: (workspace: CatalogWorkspace) => Pick<WorkspaceRecord, 'hasGit' | 'gitNeedsTrust'>,
): WorkspaceRecord[] {
  // Roots are worked out over the whole list before the mapping starts, because the owner of one
  // workspace depends on the others.
  const roots = resolveWorkspaceRoots(catalog.workspaces, catalog.worktrees);
  const sessionsByWorkspace = groupBy(catalog.sessions, (session) => session.workspaceId);
  return catalog.workspaces.map((workspace) => {
    const rootWorkspaceId = roots.get(workspace.workspaceId);
    const record: WorkspaceRecord = {
      id: workspace.workspaceId,
      name: workspace.displayName,
      path: workspace.path,
      lastOpenedAt: workspace.lastOpenedAt,
      kind: rootWorkspaceId ? 'worktree' : 'primary',
      sessions: (sessionsByWorkspace.get(workspace.workspaceId) ?? []).map((session) =>
        buildSessionRecord(session, sessions.find(session.sessionRef)),
      ),
    };
    // Git details are asked for only when the workspace has no root. A worktree gets its root's id
    // and a branch name instead.
    if (!rootWorkspaceId) return { ...record, ...gitOf(workspace) };
    // The same path may be listed by several workspaces, so the owner has to match too. Otherwise
    // the branch name could come from an entry that lost the choice of root.
    const entry = catalog.worktrees.find(
      ({ kind, path, workspaceId }) => kind === 'linked' && path === workspace.path && workspaceId === rootWorkspaceId,
    );
    return changed(record, { rootWorkspaceId, branchName: entry?.branchName });
  });
}

/** The linked worktrees of each owning workspace, newest first. */
export function buildWorktreeRecords(
  workspaces: readonly CatalogWorkspace[],
  worktrees: readonly WorktreeCatalogEntry[],
): Record<string, WorktreeRecord[]> {
  const roots = resolveWorkspaceRoots(workspaces, worktrees);
  const idByPath = new Map(workspaces.map((workspace) => [workspace.path, workspace.workspaceId]));
  const records = worktrees.flatMap((entry): WorktreeRecord[] => {
    if (entry.kind !== 'linked') return [];
    // Undefined means that the folder is not open as a workspace; its entry is then kept for
    // whoever lists it. If A and B list each other and A is preferred, A has no root, so B's entry
    // for A is dropped while A's entry for B stays.
    const linkedWorkspaceId = idByPath.get(entry.path);
    // An open folder has one owner, even when two workspaces list it.
    if (linkedWorkspaceId !== undefined && roots.get(linkedWorkspaceId) !== entry.workspaceId) return [];
    const record: WorktreeRecord = {
      id: entry.worktreeId,
      rootWorkspaceId: entry.workspaceId,
      name: entry.displayName,
      path: entry.path,
      status: entry.status,
      updatedAt: entry.updatedAt,
    };
    return [changed(record, { linkedWorkspaceId, branchName: entry.branchName })];
  });
  // A workspace without remaining linked entries gets no key at all, not an empty list.
  const groups = groupBy(records, (record) => record.rootWorkspaceId);
  return Object.fromEntries([...groups].map(([owner, group]) => [owner, group.toSorted(newestFirst)]));
}

function newestFirst(left: WorktreeRecord, right: WorktreeRecord): number {
  // The sides are swapped for the time, to put the later one first, but not for the name, which
  // breaks ties in ascending order.
  return compareTexts(right.updatedAt, left.updatedAt) || left.name.localeCompare(right.name);
}

/** The workspace that owns each workspace's folder as a linked git worktree; a workspace of its own has none. */
export function resolveWorkspaceRoots(
  workspaces: readonly CatalogWorkspace[],
  worktrees: readonly WorktreeCatalogEntry[],
): Map<string, string | undefined> {
  const byId = new Map(workspaces.map((workspace) => [workspace.workspaceId, workspace]));
  const linkedByPath = groupBy(
    worktrees.filter((entry) => entry.kind === 'linked'),
    (entry) => entry.path,
  );
  // This pass only collects each workspace's best claimant, leaving out itself. Whether two
  // workspaces claim each other can be seen only once all candidates are known.
  const candidates = new Map(
    workspaces.map(({ workspaceId, path }) => {
      const owners = (linkedByPath.get(path) ?? []).map((entry) => entry.workspaceId);
      return [
        workspaceId,
        pickPreferredWorkspaceId(
          owners.filter((owner) => owner !== workspaceId),
          byId,
        ),
      ];
    }),
  );
  return new Map(
    workspaces.map(({ workspaceId }) => {
      // With A at sortOrder 0 and B at 1, each listing the other, the candidates are A→B and B→A.
      // The pick between them is A, so A ends with no root and B keeps A.
      const root = candidates.get(workspaceId);
      // Two checkouts may list each other: one of them has to be the project.
      const isMutual = root !== undefined && candidates.get(root) === workspaceId;
      const isPrimary = isMutual && pickPreferredWorkspaceId([workspaceId, root], byId) === workspaceId;
      return [workspaceId, isPrimary ? undefined : root];
    }),
  );
}

/** The first in the user's order; then the one that was opened longest ago; then the shorter path. */
function pickPreferredWorkspaceId(
  workspaceIds: readonly string[],
  workspaces: ReadonlyMap<string, CatalogWorkspace>,
): string | undefined {
  // Duplicates are dropped first. An id that the catalog does not know still takes part, with its
  // id in place of a path; a missing sortOrder ranks behind any smaller one, and two missing ones
  // give 0 and leave the choice to the next rule.
  const candidates = [...new Set(workspaceIds)].map((id) => {
    const workspace = workspaces.get(id);
    return {
      id,
      sortOrder: workspace?.sortOrder ?? Number.MAX_SAFE_INTEGER,
      lastOpenedAt: workspace?.lastOpenedAt ?? '',
      path: workspace?.path ?? id,
    };
  });
  return candidates.toSorted(
    (left, right) =>
      left.sortOrder - right.sortOrder ||
      compareTexts(left.lastOpenedAt, right.lastOpenedAt) ||
      left.path.length - right.path.length ||
      left.path.localeCompare(right.path),
  )[0]?.id;
}

/** The preferred workspace, while the catalog has it; else the first. */
export function resolveSelectedWorkspaceIdFromCatalog(
  preferredId: string,
  workspaces: readonly CatalogWorkspace[],
): string {
  // When the preferred id is gone, catalog order decides. An empty catalog gives an empty id
  // rather than an error.
  const selected = workspaces.find((workspace) => workspace.workspaceId === preferredId) ?? workspaces[0];
  return selected?.workspaceId ?? '';
}

export function resolveSelectedSessionIdFromCatalog(
  workspaceId: string,
  preferredId: string,
  sessions: readonly CatalogSession[],
): string {
  // Filtering comes before the search, so a preferred session that belongs to another workspace is
  // not selected; the first one of this workspace is.
  const candidates = sessions.filter((session) => session.workspaceId === workspaceId);
  const selected = candidates.find((session) => session.sessionRef.sessionId === preferredId) ?? candidates[0];
  return selected?.sessionRef.sessionId ?? '';
}

import type { DesktopAppState, WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import { orphanWorktrees, resolveRepoWorkspaceId } from '../../common/workspace-family.ts';

/** Where the user is: the selected workspace, the repository it belongs to, and what can be chosen beside them. */
export interface WorkspaceContext {
  selectedWorkspace: WorkspaceRecord | undefined;
  rootWorkspace: WorkspaceRecord | undefined;
  /** The worktrees of the root workspace. */
  activeWorktrees: readonly WorktreeRecord[];
  linkedWorktreeByWorkspaceId: ReadonlyMap<string, WorktreeRecord>;
  rootWorkspaceOptions: readonly WorkspaceRecord[];
  /** The workspaces that are offered as projects. */
  visibleWorkspaces: readonly WorkspaceRecord[];
}

export function deriveWorkspaceContext(
  state?: Pick<DesktopAppState, 'workspaces' | 'worktreesByWorkspace' | 'selectedWorkspaceId'>,
): WorkspaceContext {
  const workspaces = state?.workspaces ?? [];
  const worktrees = state?.worktreesByWorkspace ?? {};
  const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
  const selectedWorkspace = byId.get(state?.selectedWorkspaceId ?? '') ?? workspaces[0];
  // Most projects have no worktrees, and looking for the families of hundreds takes a while.
  const related = new Set(workspaces.flatMap(({ id, rootWorkspaceId: root }) => (root ? [id, root] : [])));
  const rootOf = (workspace: WorkspaceRecord) =>
    related.has(workspace.id) ? byId.get(resolveRepoWorkspaceId(workspaces, workspace.id) ?? '') : workspace;
  const rootWorkspace = selectedWorkspace && (rootOf(selectedWorkspace) ?? selectedWorkspace);
  const primaries = workspaces.filter((workspace) => workspace.kind === 'primary');
  return {
    selectedWorkspace,
    rootWorkspace,
    activeWorktrees: (rootWorkspace && worktrees[rootWorkspace.id]) ?? [],
    linkedWorktreeByWorkspaceId: new Map(
      Object.values(worktrees)
        .flat()
        .flatMap((worktree) => (worktree.linkedWorkspaceId ? [[worktree.linkedWorkspaceId, worktree]] : [])),
    ),
    rootWorkspaceOptions: [...new Set(workspaces.map(rootOf))].filter((root) => root !== undefined),
    visibleWorkspaces: primaries.length ? [...primaries, ...orphanWorktrees(workspaces)] : workspaces,
  };
}

import type { WorkspaceRecord } from './state.ts';

type FamilyMember = Pick<WorkspaceRecord, 'id' | 'path' | 'rootWorkspaceId'>;

/**
 * The workspace that owns the settings of a repository: all workspaces that worktree links join, in whichever
 * direction, have the same owner. An unknown workspace owns itself.
 */
export function resolveRepoWorkspaceId(
  workspaces: readonly FamilyMember[],
  workspaceId: string | undefined,
): string | undefined {
  const start = workspaces.find((workspace) => workspace.id === workspaceId);
  if (!start) return workspaceId || undefined;
  return familyOf(workspaces, start).toSorted(ownerFirst)[0]?.id;
}

function familyOf(workspaces: readonly FamilyMember[], start: FamilyMember): FamilyMember[] {
  const family = new Set([start]);
  // A set's iteration also visits what is added on the way.
  for (const member of family) {
    for (const other of workspaces) {
      if (other.rootWorkspaceId === member.id || other.id === member.rootWorkspaceId) family.add(other);
    }
  }
  return [...family];
}

function ownerFirst(left: FamilyMember, right: FamilyMember): number {
  return (
    Number(Boolean(left.rootWorkspaceId)) - Number(Boolean(right.rootWorkspaceId)) ||
    left.path.length - right.path.length ||
    left.path.localeCompare(right.path)
  );
}

/** Copies whose project is not open: each stands for itself. */
export function orphanWorktrees(workspaces: readonly WorkspaceRecord[]): WorkspaceRecord[] {
  const ids = new Set(workspaces.map((workspace) => workspace.id));
  return workspaces.filter(({ kind, rootWorkspaceId }) => kind === 'worktree' && !ids.has(rootWorkspaceId ?? ''));
}

/*
 * Gives components the context derived from three fields of the app state. The latest result is
 * kept in module scope, so callers share one object until a field changes.
 */
import type { DesktopAppState } from '../../common/state.ts';
import { useAppState } from './app-state.tsx';
import { deriveWorkspaceContext, type WorkspaceContext } from './workspace-context.ts';

/** Where the user is, for any component. It is worked out once for all that ask. */
export function useWorkspaceContext(): WorkspaceContext {
  return useAppState(contextOf);
}

type Places = Pick<DesktopAppState, 'workspaces' | 'worktreesByWorkspace' | 'selectedWorkspaceId'>;
let last: (Places & { context: WorkspaceContext }) | undefined;

function contextOf({ workspaces, worktreesByWorkspace, selectedWorkspaceId }: Places): WorkspaceContext {
  // Compared by reference: a list changed in place would go unnoticed, and the old context would
  // be returned.
  const isSame =
    last?.workspaces === workspaces &&
    last.worktreesByWorkspace === worktreesByWorkspace &&
    last.selectedWorkspaceId === selectedWorkspaceId;
  if (last && isSame) return last.context;
  const places = { workspaces, worktreesByWorkspace, selectedWorkspaceId };
  last = { ...places, context: deriveWorkspaceContext(places) };
  return last.context;
}

import { resolve } from 'node:path';
import type { SessionRef } from '../../../common/state.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import type { MatterStore } from '../record/matter-store.ts';

/** Whose choice of how agents may work also holds for another case. */

/** Of a separate copy: that of the project it was made from. */
export async function casesAbove({ state }: DesktopAppStore, store: MatterStore, caseId: string): Promise<string[]> {
  const { projectPath } = await store.get(caseId);
  const own = state.workspaces.find(({ path }) => resolve(path) === projectPath);
  return own?.rootWorkspaceId === undefined ? [] : caseIn({ state }, store, own.rootWorkspaceId);
}

/** Of a thread that an agent has started: those in which the agents above it work. */
export async function casesOfParents(
  application: Pick<DesktopAppStore, 'state'>,
  store: MatterStore,
  sessionId: string,
): Promise<string[]> {
  const parentOf = (childId: string) =>
    application.state.orchestrationChildren.find(({ childSessionId }) => childSessionId === childId);
  const parents = new Map<string, SessionRef>();
  for (
    let child = parentOf(sessionId);
    child && !parents.has(child.childSessionId);
    child = parentOf(child.parentSessionId)
  )
    parents.set(child.childSessionId, { workspaceId: child.parentWorkspaceId, sessionId: child.parentSessionId });
  const workspaces = new Set([...parents.values()].map(({ workspaceId }) => workspaceId));
  return (await Promise.all([...workspaces].map((id) => caseIn(application, store, id)))).flat();
}

async function caseIn({ state }: Pick<DesktopAppStore, 'state'>, store: MatterStore, id: string): Promise<string[]> {
  const workspace = state.workspaces.find((workspace) => workspace.id === id);
  const found = workspace && (await store.caseOfFolder(resolve(workspace.path)));
  return found === undefined ? [] : [found];
}

import { openingOfProject } from '../../common/openings.ts';
import type { StartupDiagnostic } from '../../common/state.ts';
import type { CatalogWorkspace, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from './store.ts';

/**
 * Leaves out the projects that were being opened when the program stopped: they are looked through as soon as they are
 * shown, and the one that was shown last is shown again by itself. Until the user opens one all the same it is as if it had
 * been removed from the list, and nothing touches its folder.
 */
export function holdProjectsBack(store: DesktopAppStore, projects: readonly CatalogWorkspace[]): StartupDiagnostic[] {
  const held = projects.filter(({ workspaceId }) => store.openings.isHeld(openingOfProject(workspaceId)));
  for (const { path } of held) {
    store.heldProjects.add(path);
    store.silentFolders.add(path);
  }
  return held.map(({ path, displayName }) => ({
    scope: 'held',
    workspacePath: path,
    message: `Corvelane stopped while ${displayName} was being opened, so it was not opened again.`,
  }));
}

export function releaseProject(store: DesktopAppStore, { path, workspaceId }: WorkspaceRef): void {
  if (!store.heldProjects.delete(path)) return;
  store.silentFolders.delete(path);
  store.openings.release(openingOfProject(workspaceId));
  const isOther = (found: StartupDiagnostic) => found.scope !== 'held' || found.workspacePath !== path;
  store.changeState({ startupDiagnostics: store.state.startupDiagnostics.filter(isOther) });
}

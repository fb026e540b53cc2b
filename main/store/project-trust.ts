/*
 * Works out whether a workspace is trusted and which configuration layer is read for it, and
 * condenses both into a string that can be compared.
 */
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from './store.ts';

/** Changes when sessions of the workspace have to take up other skills or extensions. */
export function resourceConfigurationSignature(store: DesktopAppStore, workspace: WorkspaceRef): string {
  const { trusted } = trustOf(store, workspace);
  const { resources, builtin_skills } = store.driver.configStore.read(layerOf(workspace, trusted)).values;
  // Trust is part of the string, so a change of trust alone changes it.
  return JSON.stringify({ resources, builtin_skills, trusted });
}

export function trustOf(store: DesktopAppStore, workspace: WorkspaceRef | undefined) {
  // For silent folders the supervisor isn't asked, and no decision is requested.
  if (!workspace || store.silentFolders.has(workspace.path)) return { trusted: false, requiresDecision: false };
  return store.driver.runtimeSupervisor.getProjectTrust(workspace);
}

export function layerOf(workspace: WorkspaceRef | undefined, trusted: boolean) {
  return workspace ? { workspacePath: workspace.path, trusted } : {};
}

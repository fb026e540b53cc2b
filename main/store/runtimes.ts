import { openingOfProject } from '../../common/openings.ts';
import { resolveRepoWorkspaceId } from '../../common/workspace-family.ts';
import type { CatalogWorkspace, WorkspaceRef, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { describeStoreError } from './describe-error.ts';
import { enqueueWorkspaceReconcile, seedSettingsMtimeBaseline } from './file-times.ts';
import { settingsMembers } from './model-settings.ts';
import { resourceConfigurationSignature } from './project-trust.ts';
import type { DesktopAppStore } from './store.ts';

/** Reads what the agent runtime offers a project, unless that is known. Whoever asks meanwhile waits for the same answer. */
export async function ensureRuntimeLoaded(
  store: DesktopAppStore,
  workspaceId: string,
  catalog: readonly CatalogWorkspace[] = [],
): Promise<void> {
  if (store.runtimeByWorkspace.has(workspaceId)) return;
  const workspace =
    store.workspaceRefFromState(workspaceId) ?? catalog.find((entry) => entry.workspaceId === workspaceId);
  if (!workspace || store.silentFolders.has(workspace.path)) return;
  const { path, displayName } = workspace;
  const ref = { workspaceId, path, ...(displayName === undefined ? {} : { displayName }) };
  const loads = store.runtimeLoads;
  const load = loads.get(workspaceId) ?? loadRuntime(store, ref).finally(() => loads.delete(workspaceId));
  loads.set(workspaceId, load);
  await load;
}

async function loadRuntime(store: DesktopAppStore, workspace: WorkspaceRef): Promise<void> {
  const { workspaceId, path } = workspace;
  const opening = openingOfProject(workspaceId);
  store.openings.begin(opening, 'program');
  try {
    store.runtimeByWorkspace.set(workspaceId, await store.driver.runtimeSupervisor.getRuntimeSnapshot(workspace));
    store.resourceConfigurationSignatures.set(workspaceId, resourceConfigurationSignature(store, workspace));
    await seedSettingsMtimeBaseline(store, path);
  } finally {
    store.openings.end(opening, 'program');
  }
}

/** What the selected workspace needs: its own runtime, and that of the project whose model settings apply to it. */
export async function loadSelectedRuntime(
  store: DesktopAppStore,
  workspaces: readonly CatalogWorkspace[],
  worktrees: readonly WorktreeCatalogEntry[],
  selectedWorkspaceId: string,
): Promise<void> {
  const owner = resolveRepoWorkspaceId(settingsMembers(workspaces, worktrees), selectedWorkspaceId);
  const needed = new Set([selectedWorkspaceId, owner ?? selectedWorkspaceId]);
  await Promise.all([...needed].map((id) => ensureRuntimeLoaded(store, id, workspaces)));
}

/**
 * Reads the runtimes of all other workspaces beside everything else, one after the other: until then the user's own
 * stands for them. Those that can't be read are tried again by the next rebuild.
 */
export function loadOtherRuntimes(store: DesktopAppStore, showThem: () => Promise<unknown>): void {
  const missing = () =>
    store.state.workspaces.filter(
      ({ id, path }) => !store.runtimeByWorkspace.has(id) && !store.silentFolders.has(path),
    );
  if (missing().length === 0) return;
  enqueueWorkspaceReconcile(store, '__runtimes__', async () => {
    await store.whenCalm();
    let hasNews = false;
    for (const { id, path } of missing()) {
      try {
        await ensureRuntimeLoaded(store, id);
        hasNews = true;
      } catch (error) {
        console.warn(`[corvelane] Failed to preload runtime for ${path}: ${describeStoreError(error)}`);
      }
    }
    if (hasNews) await showThem();
  });
}

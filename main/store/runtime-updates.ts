/*
 * Changes a runtime setting for one project or for the user's own settings, then brings up to date
 * what depends on it. The exported setters choose a supervisor call and options, and
 * `withRuntimeUpdate` keeps the order: write, store the returned snapshot, reread other runtimes,
 * reload sessions, refresh commands, rebuild the state. Project snapshots live in
 * `store.runtimeByWorkspace`, that of the user's own settings in `store.state.userRuntime`.
 * Changes that the supervisor reports by itself come in through `followChangedRuntimes`.
 */
import { refreshState } from './rebuild.ts';
import { refreshSessionCommandsForWorkspace, reloadSessionsForWorkspace } from './session-commands.ts';
import type { RuntimeSnapshot } from '../../common/runtime.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { RuntimeSupervisor, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { forgetSelectedError, withErrorHandling } from './errors.ts';
import type { DesktopAppStore } from './store.ts';
import { describeStoreError } from './describe-error.ts';
import { isSilent, refuseSilentFolder } from './silent-folders.ts';
import { enqueueWorkspaceReconcile, recordSettingsSelfWrite } from './file-times.ts';

/**
 * The promise has to bring the snapshot as it is after the change, because the caller stores it as
 * the workspace's runtime without reading it again.
 */
export type RuntimeSetter = (supervisor: RuntimeSupervisor, workspace: WorkspaceRef) => Promise<RuntimeSnapshot>;

interface RuntimeUpdateOptions {
  /** Sessions take up changed skills and extensions only when they start anew. */
  reloadSessions?: boolean;
  /** The change concerns every workspace. */
  allWorkspaces?: boolean;
  /** False for a change that touches no slash command. */
  refreshCommands?: boolean;
}

/** Changes a setting of the runtime and shows what follows from it. An empty id means the user's own settings. */
export async function withRuntimeUpdate(
  store: DesktopAppStore,
  workspaceId: string,
  set: RuntimeSetter,
  { reloadSessions = false, allWorkspaces = false, refreshCommands = true }: RuntimeUpdateOptions = {},
): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    // An id that no longer resolves throws here, before `set` has written anything.
    const workspace = settingsWorkspace(store, workspaceId);
    const runtime = await set(store.driver.runtimeSupervisor, workspace);
    forgetSelectedError(store);
    await recordSettingsSelfWrite(store);
    if (workspaceId) store.runtimeByWorkspace.set(workspaceId, runtime);
    else store.state = { ...store.state, userRuntime: runtime };
    // The user's own settings count as a change for all projects. An empty id equals no workspace
    // id, so every runtime is reread then; with `allWorkspaces` and id `b`, all but `b` are.
    if (allWorkspaces || !workspaceId) await refreshOtherRuntimes(store, workspaceId);

    const allIds = store.state.workspaces.map(({ id }) => id).filter((id) => !isSilent(store, id));
    // With projects a, b and c, none of them silent, and id `b`: `allWorkspaces` gives a, b and c,
    // without it just b. An empty id without `allWorkspaces` gives an empty list, so no session is
    // reloaded.
    const touched = allWorkspaces ? allIds : workspaceId ? [workspaceId] : [];
    // One after the other and without a catch: a rejected reload skips the commands and the
    // rebuild, while the setting is already written.
    if (reloadSessions) for (const id of touched) await reloadSessionsForWorkspace(store, id);
    if (refreshCommands && allWorkspaces) await refreshCommandsEverywhere(store);
    else if (refreshCommands && workspaceId) await refreshSessionCommandsForWorkspace(store, workspaceId);
    return refreshState(store);
  });
}

/** The workspace of the state, or the user's own settings for an empty id. */
export function settingsWorkspace(store: DesktopAppStore, workspaceId: string): WorkspaceRef {
  refuseSilentFolder(store, { workspaceId });
  const workspace = workspaceId ? store.workspaceRefFromState(workspaceId) : store.userSettingsWorkspace();
  if (!workspace) throw new Error('This project is no longer in the list.');
  return workspace;
}

/** A workspace whose runtime can't be read keeps the one it has. */
async function refreshOtherRuntimes(store: DesktopAppStore, updatedId: string): Promise<void> {
  await inEveryWorkspace(store, 'refresh the runtime', async (id) => {
    const workspace = store.workspaceRefFromState(id);
    // The updated workspace already has the snapshot that its setter returned.
    if (!workspace || id === updatedId) return;
    // The entry is replaced only after the read has succeeded, so a rejection leaves the old one
    // standing.
    store.runtimeByWorkspace.set(id, await store.driver.runtimeSupervisor.getRuntimeSnapshot(workspace));
  });
}

/** What is shown of models follows by itself when a model server on this computer starts, or a provider's list arrives. */
export function followChangedRuntimes(store: DesktopAppStore): void {
  const { runtimeSupervisor } = store.driver;
  runtimeSupervisor.onChange?.(() => {
    // The key is the one under which `loadOtherRuntimes` queues its background reading of
    // runtimes.
    enqueueWorkspaceReconcile(store, '__runtimes__', async () => {
      await inEveryWorkspace(store, 'read the runtime', async (id) => {
        // Only runtimes that have been read before are read again. A project without one is left
        // to its first load, which then gets the new values anyway.
        const workspace = store.runtimeByWorkspace.has(id) ? store.workspaceRefFromState(id) : undefined;
        if (workspace) store.runtimeByWorkspace.set(id, await runtimeSupervisor.getRuntimeSnapshot(workspace));
      });
      // The user did nothing here, so the rebuild neither loads the selected session, nor marks it
      // as viewed, nor saves the state.
      await refreshState(store, {
        hydrateSelectedSession: false,
        markSelectedSessionViewed: false,
        persistState: false,
      });
    });
  });
}

async function refreshCommandsEverywhere(store: DesktopAppStore): Promise<void> {
  await inEveryWorkspace(store, 'refresh the session commands', (id) => refreshSessionCommandsForWorkspace(store, id));
}

/** Side by side; what fails is told and stops nothing. */
async function inEveryWorkspace(
  store: DesktopAppStore,
  task: string,
  run: (workspaceId: string) => Promise<void>,
): Promise<void> {
  // Each promise has its own catch, so one failed workspace can't reject the whole, and the caller
  // goes on only when all have finished.
  await Promise.all(
    store.state.workspaces
      .filter(({ path }) => !store.silentFolders.has(path))
      .map(({ id, path }) =>
        run(id).catch((error: unknown) => {
          console.warn(`[corvelane] Failed to ${task} for ${path}: ${describeStoreError(error)}`);
        }),
      ),
  );
}

export function setEnableSkillCommands(
  store: DesktopAppStore,
  workspaceId: string,
  enabled: boolean,
): Promise<DesktopAppState> {
  return withRuntimeUpdate(
    store,
    workspaceId,
    (supervisor, workspace) => supervisor.setEnableSkillCommands(workspace, enabled),
    { reloadSessions: true },
  );
}

export function setSkillEnabled(
  store: DesktopAppStore,
  workspaceId: string,
  filePath: string,
  enabled: boolean,
): Promise<DesktopAppState> {
  // Unlike the other two setters, this one reloads the sessions of all workspaces that aren't
  // silent, even when the id names a single project.
  return withRuntimeUpdate(
    store,
    workspaceId,
    (supervisor, workspace) => supervisor.setSkillEnabled(workspace, filePath, enabled),
    { reloadSessions: true, allWorkspaces: true },
  );
}

export function setExtensionEnabled(
  store: DesktopAppStore,
  workspaceId: string,
  path: string,
  enabled: boolean,
): Promise<DesktopAppState> {
  return withRuntimeUpdate(
    store,
    workspaceId,
    (supervisor, workspace) => supervisor.setExtensionEnabled(workspace, path, enabled),
    { reloadSessions: true },
  );
}

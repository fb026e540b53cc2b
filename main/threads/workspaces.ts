/*
 * Opens, renames, removes, selects and rereads the projects in the store. The exported operations
 * that return a state first await store.initialize(). Where the driver has something to do, that
 * comes before refreshState, which gets the selection to show and yields the state that is
 * returned. For a project already in the list, opening, selecting and rereading all meet in
 * syncWorkspace and differ only in the options they hand it.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import type { DesktopAppState } from '../../common/state.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { releaseProject } from '../store/held-projects.ts';
import { refreshState, type RefreshStateOptions } from '../store/rebuild.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { cancelPendingDialogsForSession } from '../store/extension-ui.ts';
import { withErrorHandling } from '../store/errors.ts';

/** Fails for a workspace that the state does not list. */
export function requireWorkspace(store: DesktopAppStore, workspaceId: string): WorkspaceRef {
  const workspace = store.workspaceRefFromState(workspaceId);
  if (!workspace) throw new Error('This project is no longer in the list.');
  return workspace;
}

/** Opens a folder as a project; one that is open already is read anew. */
export async function addWorkspace(store: DesktopAppStore, path: string): Promise<DesktopAppState> {
  await store.initialize();
  // A blank path is no error: the state goes out as it is.
  if (!path.trim()) return store.emit();
  return withErrorHandling(store, async () => {
    // Resolved inside the error handling, so a bad path is treated like any other failure of
    // opening. The comparison below needs the resolved form: /cases/Smith/ and /cases/./Smith both
    // become /cases/Smith and find the project that is already open.
    const folder = await resolveFolder(path);
    const known = store.state.workspaces.find((workspace) => workspace.path === folder);
    if (known) {
      return syncWorkspace(store, known.id, {
        selectedWorkspaceId: known.id,
        clearLastError: true,
        refreshWorktrees: true,
      });
    }
    const { workspace, sessions } = await store.driver.syncWorkspace(folder);
    releaseProject(store, workspace);
    // A project without conversations has no first one, hence the fallback below.
    const first = sessions[0]?.sessionRef;
    return refreshState(store, {
      selectedWorkspaceId: workspace.workspaceId,
      selectedSessionId: first?.sessionId ?? '',
      clearLastError: true,
      refreshWorktrees: true,
    });
  });
}

/** Only a folder that is there counts, by its whole path: the settings of a project create what is missing. */
async function resolveFolder(given: string): Promise<string> {
  const path = given.trim();
  if (!isAbsolute(path)) throw new Error(`A project is named by its whole path: ${path}`);
  // A name may end in a blank, as copied ones do on a Mac. Windows passes over it.
  if (process.platform !== 'win32' && (await isFolder(given))) return resolve(given);
  // Reached when the name as given, blanks included, is no folder: "/cases/Smith " then opens
  // /cases/Smith, if that exists.
  if (!(await isFolder(path))) throw new Error(`There is no folder at ${path}.`);
  return resolve(path);
}

/**
 * Whatever makes stat fail, be it a missing path or a lack of permission, counts as no folder.
 */
async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}

export async function renameWorkspace(
  store: DesktopAppStore,
  workspaceId: string,
  name: string,
): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const displayName = name.trim();
    // Thrown before the driver is asked, so a name of nothing but blanks changes nothing.
    if (!displayName) throw new Error('A project needs a name.');
    await store.driver.renameWorkspace(workspaceId, displayName);
    return refreshState(store, { clearLastError: true });
  });
}

/** Forgets a project; its folder stays as it is. */
export async function removeWorkspace(store: DesktopAppStore, workspaceId: string): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    await store.driver.removeWorkspace(workspaceId);
    // The selection is worked out from store.state before refreshState runs.
    return refreshState(store, fallbackSelectionAfterWorkspaceRemoval(store.state, workspaceId));
  });
}

function fallbackSelectionAfterWorkspaceRemoval(
  state: DesktopAppState,
  removedWorkspaceId: string,
): RefreshStateOptions {
  // The list may still hold the removed project, so it is skipped by id. With A, B and C listed,
  // removing A selects B, and removing C selects A along with its first conversation.
  const next = state.workspaces.find((workspace) => workspace.id !== removedWorkspaceId);
  return {
    selectedWorkspaceId: next?.id ?? '',
    selectedSessionId: next?.sessions[0]?.id ?? '',
    clearLastError: true,
  };
}

export async function selectWorkspace(store: DesktopAppStore, workspaceId: string): Promise<DesktopAppState> {
  await store.initialize();
  const { selectedWorkspaceId, selectedSessionId, workspaces } = store.state;
  if (!workspaces.some((workspace) => workspace.id === workspaceId)) return store.emit();
  const isSelected = workspaceId === selectedWorkspaceId;
  return withErrorHandling(store, async () => {
    // Read before the switch, while the selection still names the conversation that is being left.
    // Its open dialogs are cancelled only when the project really changes; selecting the same one
    // again leaves them, and the selected conversation, alone.
    const left = store.selectedSessionRef();
    if (left && !isSelected) await cancelPendingDialogsForSession(store, left);
    return syncWorkspace(store, workspaceId, {
      selectedWorkspaceId: workspaceId,
      selectedSessionId: isSelected ? selectedSessionId : '',
      clearLastError: true,
      refreshWorktrees: true,
      activeView: 'threads',
    });
  });
}

export async function syncCurrentWorkspace(store: DesktopAppStore): Promise<DesktopAppState> {
  await store.initialize();
  const options = { clearLastError: true, refreshWorktrees: true };
  const { selectedWorkspaceId } = store.state;
  // syncWorkspace brings its own error handling, so only the other branch needs it here. With no
  // project selected there is no folder to reread, and the state is just rebuilt.
  return selectedWorkspaceId
    ? syncWorkspace(store, selectedWorkspaceId, options)
    : withErrorHandling(store, () => refreshState(store, options));
}

/** Reads a project's folder anew. */
async function syncWorkspace(
  store: DesktopAppStore,
  workspaceId: string,
  options: RefreshStateOptions,
): Promise<DesktopAppState> {
  const workspace = store.workspaceRefFromState(workspaceId);
  // Unlike requireWorkspace, this takes an unlisted project quietly and sends out the state
  // unchanged.
  if (!workspace) return store.emit();
  return withErrorHandling(store, async () => {
    // The known name is handed along with the path, so that the driver has it when it rereads the
    // folder.
    await store.driver.syncWorkspace(workspace.path, workspace.displayName);
    return refreshState(store, options);
  });
}

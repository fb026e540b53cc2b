import { stat } from 'node:fs/promises';
import { sessionKey, type StartupDiagnostic } from '../../common/state.ts';
import { holdProjectsBack } from './held-projects.ts';
import { migrateLegacyPersistence, restorePersistedUiState } from './persistence.ts';
import { followPreferences } from './follow-preferences.ts';
import { importDesktopPreferences } from './preferences-import.ts';
import { followChangedRuntimes } from './runtime-updates.ts';
import { startSelectedSessionHydration } from './selection.ts';
import { findSilentFolders, noticeSilentDrives } from './silent-folders.ts';
import { migrateMovedSessionState } from './session-moves.ts';
import type { DesktopAppStore } from './store.ts';
import { type PersistedUiState, readPersistedUiState } from './ui-state-file.ts';
import { describeStoreError } from './describe-error.ts';
import { enqueueWorkspaceReconcile } from './file-times.ts';
import { reconcileWorktrees, syncWorktrees } from './worktree-catalog.ts';
import { watchConfigurationFiles } from './configuration.ts';
import { refreshState } from './rebuild.ts';

/** Brings the application to where the user left it. Whatever fails is told in the state; it never fails itself. */
export async function startUp(store: DesktopAppStore): Promise<void> {
  const diagnostics: StartupDiagnostic[] = [];
  const persisted = await readPersistedUiState(store.uiStateFilePath, (message) =>
    diagnostics.push({ scope: 'application', message }),
  );
  try {
    restorePersistedUiState(store, persisted);
    await importDesktopPreferences(store.driver.configStore, store.userDataDir, persisted);
    followPreferences(store);
  } catch (error) {
    console.warn('[app-store] ignoring malformed persisted UI state', error);
    const message = `Persisted UI state could not be fully restored: ${describeStoreError(error)}`;
    diagnostics.push({ scope: 'application', message });
  }
  try {
    await migrateLegacyPersistence(store, persisted);
  } catch (error) {
    console.warn('[app-store] ignoring malformed legacy UI state', error);
    const message = `Legacy UI state could not be fully migrated: ${describeStoreError(error)}`;
    diagnostics.push({ scope: 'application', message });
  }
  try {
    await showFirstState(store, persisted, diagnostics);
  } catch (error) {
    console.error('[app-store] startup recovery failed', error);
    diagnostics.push({ scope: 'application', message: describeStoreError(error) });
    store.changeState({ lastError: describeStoreError(error) });
    store.addDiagnostics(diagnostics);
    store.emit();
  }
  watchConfigurationFiles(store);
  followChangedRuntimes(store);
}

async function showFirstState(
  store: DesktopAppStore,
  persisted: PersistedUiState,
  diagnostics: StartupDiagnostic[],
): Promise<void> {
  diagnostics.push(...(await recoverSessionMoves(store)));
  await openWorkspaces(store, diagnostics);
  const { catalogProblem } = store.driver;
  if (catalogProblem) diagnostics.push({ scope: 'application', message: catalogProblem });
  // No draft is given: the table holds each thread's own, and the thread of the last selection may be gone.
  await refreshState(store, {
    clearLastError: true,
    hydrateSelectedSession: false,
    markSelectedSessionViewed: false,
  });
  // Git is asked for every project, which takes a while; until then the worktrees of the last run are shown.
  enqueueWorkspaceReconcile(store, '__worktrees__', () => refreshWorktrees(store));
  const selected = store.selectedSessionRef();
  if (selected && persisted.selectedWorkspaceId && persisted.selectedSessionId) {
    store.sessions.of(selected).awaitsSelection = true;
  }
  startSelectedSessionHydration(store, selected, { markViewed: false });
  store.addDiagnostics(diagnostics);
}

async function refreshWorktrees(store: DesktopAppStore): Promise<void> {
  await store.whenCalm();
  // First: what a crash has left of a copy would be listed as one.
  await reconcileWorktrees(store);
  if (await syncWorktrees(store, await store.driver.listWorkspaces())) {
    await refreshState(store, { hydrateSelectedSession: false, markSelectedSessionViewed: false });
  }
}

/**
 * Moves that an earlier run left half done: the driver has its half, the application's half follows. One that fails is
 * tried again by the next start.
 */
async function recoverSessionMoves(store: DesktopAppStore): Promise<StartupDiagnostic[]> {
  const diagnostics: StartupDiagnostic[] = [];
  for (const { sourceRef, targetRef } of await store.driver.recoverSessionMoves()) {
    try {
      await migrateMovedSessionState(store, sourceRef, targetRef);
      await store.driver.finishSessionMove(sourceRef);
    } catch (error) {
      console.error(`[app-store] failed to complete the move of ${sessionKey(sourceRef)}`, error);
      diagnostics.push({ scope: 'application', message: describeStoreError(error) });
    }
  }
  return diagnostics;
}

async function openWorkspaces(store: DesktopAppStore, diagnostics: StartupDiagnostic[]): Promise<void> {
  const listed = await store.driver.listWorkspaces();
  const known = new Map(listed.map((workspace) => [workspace.path, workspace.displayName]));
  const named = store.initialWorkspacePaths.map((path) => path.trim()).filter(Boolean);
  // Whoever names one at launch wants it open.
  diagnostics.push(
    ...holdProjectsBack(
      store,
      listed.filter(({ path }) => !named.includes(path)),
    ),
  );
  const paths = [...new Set([...named, ...known.keys()])].filter((path) => !store.heldProjects.has(path));
  const open = async (paths: readonly string[]) => {
    const outcomes = await Promise.all(paths.map((path) => openWorkspace(store, path, known.get(path))));
    diagnostics.push(...outcomes.filter((outcome) => outcome !== undefined));
  };
  await findSilentFolders(store, paths, async (late) => {
    await open(late);
    await showLateWorkspaces(store, late, diagnostics);
  });
  await open(paths.filter((path) => !store.silentFolders.has(path)));
}

/** Comes before each request: see `noticeSilentDrives`. */
export function noticeDrives(store: DesktopAppStore): Promise<void> {
  return noticeSilentDrives(store, (late) => showLateWorkspaces(store, late, []));
}

/** The folders have answered after all: what had to wait for them is read now. */
async function showLateWorkspaces(
  store: DesktopAppStore,
  paths: readonly string[],
  diagnostics: readonly StartupDiagnostic[],
): Promise<void> {
  await refreshState(store, { hydrateSelectedSession: false, markSelectedSessionViewed: false });
  store.addDiagnostics(diagnostics);
  watchConfigurationFiles(store);
  const selected = store.selectedSessionRef();
  if (selected && paths.includes(store.getWorkspacePath(selected.workspaceId) ?? '')) {
    startSelectedSessionHydration(store, selected, { markViewed: false });
  }
}

/** Comes when the user turns to a window: a folder that was missing may have been put back meanwhile. */
export async function reopenFoundFolders(store: DesktopAppStore): Promise<void> {
  const missing = store.state.startupDiagnostics.filter((one) => one.scope === 'workspace');
  const isThere = ({ workspacePath }: (typeof missing)[number]) =>
    stat(workspacePath).then(
      (folder) => folder.isDirectory(),
      () => false,
    );
  const answers = await Promise.all(missing.map(isThere));
  const found = missing.filter((_, index) => answers[index]);
  if (found.length === 0) return;
  const names = new Map((await store.driver.listWorkspaces()).map(({ path, displayName }) => [path, displayName]));
  const open = ({ workspacePath }: (typeof missing)[number]) =>
    openWorkspace(store, workspacePath, names.get(workspacePath));
  const stillWrong = (await Promise.all(found.map(open))).filter((outcome) => outcome !== undefined);
  const others = store.state.startupDiagnostics.filter((one) => !found.some((other) => other === one));
  store.changeState({ startupDiagnostics: [...others, ...stillWrong] });
  await refreshState(store, { hydrateSelectedSession: false, markSelectedSessionViewed: false });
}

/** Answers what is wrong with a folder that can't be opened. */
async function openWorkspace(
  store: DesktopAppStore,
  path: string,
  displayName: string | undefined,
): Promise<StartupDiagnostic | undefined> {
  try {
    if (!(await stat(path)).isDirectory()) throw new Error('Path is not a directory.');
    await store.driver.syncWorkspace(path, displayName);
    return undefined;
  } catch (error) {
    const message = describeStoreError(error);
    console.warn(`[app-store] workspace unavailable during startup: ${path}: ${message}`);
    return { scope: 'workspace', workspacePath: path, message };
  }
}

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from './store.ts';

/** Files may have changed while the user was in another program: what the workspace shows is read again. */
export function reconcileWorkspaceOnFocus(store: DesktopAppStore, workspaceId: string): void {
  enqueueWorkspaceReconcile(store, workspaceId, () => reconcileWorkspaceFromDisk(store, workspaceId));
}

/** Runs the work after all earlier work of the same id. Returns at once; the work may fail. */
export function enqueueWorkspaceReconcile(store: DesktopAppStore, id: string, work: () => Promise<unknown>): void {
  store.externalChangeQueues.run(id, work).catch((error: unknown) => {
    console.error(`[app-store] workspace reconcile failed for ${id}`, error);
  });
}

async function reconcileWorkspaceFromDisk(store: DesktopAppStore, workspaceId: string): Promise<void> {
  await store.driver.reconcileWorkspace(workspaceId);
  for (const key of store.sessionSchemaInfoCache.keys()) {
    if (key.startsWith(`${workspaceId}:`)) store.sessionSchemaInfoCache.delete(key);
  }
  await reloadConfigurationIfChanged(store, workspaceId);
  await store.refreshState({ persistState: false });
  await reloadSelectedTranscriptIfChanged(store, workspaceId);
}

async function reloadConfigurationIfChanged(store: DesktopAppStore, workspaceId: string): Promise<void> {
  const path = store.getWorkspacePath(workspaceId);
  if (path === undefined) return;
  let hasChanged = false;
  for (const file of settingsFiles(store, path)) {
    const known = store.settingsFileMtimes.get(file);
    const current = await modificationTime(file);
    hasChanged ||= known !== undefined && known !== current;
    store.settingsFileMtimes.set(file, current);
  }
  if (hasChanged) await store.reloadConfiguration();
}

/** Notes the settings files that were never looked at, so that only a later change counts. */
export async function seedSettingsMtimeBaseline(store: DesktopAppStore, workspacePath: string): Promise<void> {
  for (const file of settingsFiles(store, workspacePath)) {
    if (!store.settingsFileMtimes.has(file)) store.settingsFileMtimes.set(file, await modificationTime(file));
  }
}

export async function recordSettingsSelfWrite(store: DesktopAppStore): Promise<void> {
  for (const file of [...store.settingsFileMtimes.keys()]) {
    store.settingsFileMtimes.set(file, await modificationTime(file));
  }
}

function settingsFiles(store: DesktopAppStore, workspacePath: string): string[] {
  const { home } = store.driver.configStore;
  return [join(home, 'config.toml'), join(home, 'auth.json'), join(workspacePath, '.corvelane', 'config.toml')];
}

/** -1 for a missing file, so that its coming and going count as changes. */
async function modificationTime(path: string): Promise<number> {
  return stat(path).then(
    (file) => file.mtimeMs,
    () => -1,
  );
}

/** Another program may have continued the thread. While it runs here, its events are the truth. */
async function reloadSelectedTranscriptIfChanged(store: DesktopAppStore, workspaceId: string): Promise<void> {
  const selected = store.selectedSessionRef();
  if (selected?.workspaceId !== workspaceId) return;
  const key = sessionKey(selected);
  if (store.sessionState.runningSinceBySession.has(key)) return;
  const known = store.selectedTranscriptFileStats.get(key);
  const current = await transcriptFileStat(store, selected);
  if (!current || (known?.mtimeMs === current.mtimeMs && known.size === current.size)) return;
  await store.reloadTranscriptFromDriver(selected);
}

export async function recordSelectedTranscriptFileStat(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const current = await transcriptFileStat(store, session);
  if (current) store.selectedTranscriptFileStats.set(sessionKey(session), current);
  else store.selectedTranscriptFileStats.delete(sessionKey(session));
}

async function transcriptFileStat(
  store: DesktopAppStore,
  session: SessionRef,
): Promise<{ mtimeMs: number; size: number } | undefined> {
  try {
    const path = await store.driver.getSessionFilePath(session);
    if (!path) return undefined;
    const { mtimeMs, size } = await stat(path);
    return { mtimeMs, size };
  } catch {
    // A thread without a file has nothing to reload.
    return undefined;
  }
}

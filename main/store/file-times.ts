import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from './store.ts';

/** Runs the work after all earlier work of the same id. Returns at once; the work may fail. */
export function enqueueWorkspaceReconcile(store: DesktopAppStore, id: string, work: () => Promise<unknown>): void {
  store.externalChangeQueues.run(id, work).catch((error: unknown) => {
    console.error(`[app-store] workspace reconcile failed for ${id}`, error);
  });
}

/** Notes the settings files that were never looked at, so that only a later change counts. */
export async function seedSettingsMtimeBaseline(store: DesktopAppStore, workspacePath: string): Promise<void> {
  for (const file of settingsFiles(store, workspacePath)) {
    if (!store.settingsFileMtimes.has(file)) store.settingsFileMtimes.set(file, await modificationTime(file));
  }
}

export async function recordSettingsSelfWrite(
  store: DesktopAppStore,
  files: readonly string[] = [...store.settingsFileMtimes.keys()],
): Promise<void> {
  for (const file of files) {
    // A project's file lies in a folder of its own. Of a drive that doesn't answer nothing was written.
    if (store.silentFolders.has(dirname(dirname(file)))) continue;
    store.settingsFileMtimes.set(file, await modificationTime(file));
  }
}

export function settingsFiles(store: DesktopAppStore, workspacePath: string): string[] {
  const { home } = store.driver.configStore;
  return [join(home, 'config.toml'), join(home, 'auth.json'), join(workspacePath, '.corvelane', 'config.toml')];
}

/** -1 for a missing file, so that its coming and going count as changes. */
export async function modificationTime(path: string): Promise<number> {
  return stat(path).then(
    (file) => file.mtimeMs,
    () => -1,
  );
}

export async function recordSelectedTranscriptFileStat(store: DesktopAppStore, session: SessionRef): Promise<void> {
  store.sessions.of(session).file.stat = await transcriptFileStat(store, session);
}

export async function transcriptFileStat(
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

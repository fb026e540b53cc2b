/*
 * Brings a workspace in line with its files when the user returns to it. The work is queued by
 * workspace id and runs in a fixed order: driver, settings, state, then the selected transcript.
 * Settings files and transcript are compared with what the store noted about them earlier, so
 * their reload is skipped when nothing changed.
 */
import type { DesktopAppStore } from './store.ts';
import { enqueueWorkspaceReconcile, modificationTime, settingsFiles, transcriptFileStat } from './file-times.ts';
import { reloadTranscriptFromDriver } from './session-loading.ts';
import { reloadConfiguration } from './configuration.ts';
import { refreshState } from './rebuild.ts';
import { isSilent } from './silent-folders.ts';

/** Files may have changed while the user was in another program: what the workspace shows is read again. */
export function reconcileWorkspaceOnFocus(store: DesktopAppStore, workspaceId: string): void {
  if (isSilent(store, workspaceId)) return;
  enqueueWorkspaceReconcile(store, workspaceId, () => reconcileWorkspaceFromDisk(store, workspaceId));
}

async function reconcileWorkspaceFromDisk(store: DesktopAppStore, workspaceId: string): Promise<void> {
  await store.driver.reconcileWorkspace(workspaceId);
  store.sessions.askAgainForSchemas(workspaceId);
  await reloadConfigurationIfChanged(store, workspaceId);
  await refreshState(store, { persistState: false });
  await reloadSelectedTranscriptIfChanged(store, workspaceId);
}

async function reloadConfigurationIfChanged(store: DesktopAppStore, workspaceId: string): Promise<void> {
  const path = store.getWorkspacePath(workspaceId);
  // The workspace may have been removed while this work waited in the queue.
  if (path === undefined) return;
  let hasChanged = false;
  for (const file of settingsFiles(store, path)) {
    const known = store.settingsFileMtimes.get(file);
    const current = await modificationTime(file);
    // A file seen for the first time has no known time and doesn't count as changed. One that was
    // missing is known as -1, so its appearance does. Each new time is noted in any case, and
    // several changes lead to one reload.
    hasChanged ||= known !== undefined && known !== current;
    store.settingsFileMtimes.set(file, current);
  }
  if (hasChanged) await reloadConfiguration(store);
}

/** Another program may have continued the thread. While it runs here, its events are the truth. */
async function reloadSelectedTranscriptIfChanged(store: DesktopAppStore, workspaceId: string): Promise<void> {
  const selected = store.selectedSessionRef();
  if (selected?.workspaceId !== workspaceId) return;
  const { run, file } = store.sessions.of(selected);
  if (run.since !== undefined) return;
  const known = file.stat;
  const current = await transcriptFileStat(store, selected);
  // Without an earlier stat the comparison fails and the transcript is loaded. The size also
  // catches a write that left the modification time the same.
  if (!current || (known?.mtimeMs === current.mtimeMs && known.size === current.size)) return;
  await reloadTranscriptFromDriver(store, selected);
}

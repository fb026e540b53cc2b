import { type FSWatcher, watch } from 'node:fs';
import { join } from 'node:path';
import { enqueueWorkspaceReconcile } from './focus-reconcile.ts';
import type { DesktopAppStore } from './store.ts';

const PAUSE_MS = 150;
const watchedNames = new Set(['config.toml', 'auth.json', 'trust.json']);

/** Follows the user's configuration and that of every workspace; called again whenever the workspaces changed. */
export function watchConfigurationFiles(store: DesktopAppStore): void {
  const watchers = store.configurationWatchers;
  const directories = new Set([
    store.driver.configStore.home,
    ...store.state.workspaces.map((workspace) => join(workspace.path, '.corvelane')),
  ]);
  for (const [directory, watcher] of watchers) {
    if (directories.has(directory)) continue;
    watcher.close();
    watchers.delete(directory);
  }
  for (const directory of directories) {
    if (watchers.has(directory)) continue;
    const watcher = watchDirectory(directory, () => scheduleReload(store));
    if (!watcher) continue;
    watchers.set(directory, watcher);
    watcher.on('error', () => {
      watcher.close();
      if (watchers.get(directory) === watcher) watchers.delete(directory);
    });
  }
}

/** Nothing when the folder can't be watched, usually because it doesn't exist yet. */
function watchDirectory(directory: string, onChange: () => void): FSWatcher | undefined {
  try {
    return watch(directory, { persistent: false }, (_event, name) => {
      if (name && watchedNames.has(name)) onChange();
    });
  } catch {
    return undefined;
  }
}

/** An editor touches a file several times when it saves. */
function scheduleReload(store: DesktopAppStore): void {
  clearTimeout(store.configurationWatchTimer);
  store.configurationWatchTimer = setTimeout(() => {
    store.configurationWatchTimer = undefined;
    enqueueWorkspaceReconcile(store, '__configuration__', () =>
      store.withErrorHandling(() => store.reloadConfiguration()),
    );
  }, PAUSE_MS).unref();
}

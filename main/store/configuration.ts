/*
 * Reads, changes and follows the layered configuration: the user's files and those of each
 * project, which count according to the project's trust. Changes go through `updateConfiguration`
 * or `setProjectTrust` and end in one of two ways: a light one that only shows preferences, and
 * `reloadConfiguration`, which refreshes runtimes and, where needed, sessions. File watchers lead
 * to the same two ends after a short pause. The choice rests on `store.followedValues`, a text of
 * the user's settings apart from the preferences, which is compared with what the file says now.
 */
import { join } from 'node:path';
import { isRecord } from '../../common/read-json.ts';
import type { ConfigurationSnapshot, ConfigurationUpdateInput } from '../../common/configuration.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { forgetSelectedError, withErrorHandling } from './errors.ts';
import { isManagedMode, managedModelsError } from './managed-mode.ts';
import { followPreferences } from './follow-preferences.ts';
import { isSilent, refuseSilentFolder } from './silent-folders.ts';
import type { DesktopAppStore } from './store.ts';
import { validateTerminalShell } from './terminal-shell.ts';
import { text } from './value-readers.ts';
import { describeStoreError } from './describe-error.ts';
import { type FSWatcher, watch } from 'node:fs';
import { enqueueWorkspaceReconcile, recordSettingsSelfWrite } from './file-times.ts';
import { layerOf, resourceConfigurationSignature, trustOf } from './project-trust.ts';
import { refreshState } from './rebuild.ts';
import { refreshSessionCommandsForWorkspace, reloadSessionsForWorkspace } from './session-commands.ts';

export async function getConfiguration(store: DesktopAppStore, workspaceId?: string): Promise<ConfigurationSnapshot> {
  await store.initialize();
  const { configStore } = store.driver;
  const workspace = workspaceWithSettings(store, workspaceId);
  const trust = trustOf(store, workspace);
  // Trust is settled before reading, because the layer handed to the store depends on it.
  const reading = configStore.read(layerOf(workspace, trust.trusted));
  const managedModels = isManagedMode();
  // The section comes from a file that people edit, so it may be something other than a table. It
  // then counts as empty and the default service URL applies.
  const service = isRecord(reading.values['service']) ? reading.values['service'] : {};
  const serviceUrl = text(service['url']) ?? store.defaultServiceUrl;
  return {
    revision: reading.revision,
    userPath: join(configStore.home, 'config.toml'),
    ...(workspace ? { projectPath: join(workspace.path, '.corvelane', 'config.toml') } : {}),
    values: reading.values,
    userValues: reading.userValues,
    projectValues: reading.projectValues,
    diagnostics: [
      ...store.configurationDiagnostics,
      ...reading.diagnostics.map((diagnostic) => diagnostic.message),
      ...credentialProblems(store),
    ],
    projectTrusted: trust.trusted,
    requiresTrust: trust.requiresDecision,
    managedModels,
    restartRequired: managedModels && serviceUrl !== process.env['CORVELANE_SERVICE_URL'],
  };
}

/** Settings are read without waiting, so a folder that doesn't answer would hold up the whole program. */
function workspaceWithSettings(store: DesktopAppStore, workspaceId: string | undefined): WorkspaceRef | undefined {
  // A silent folder is treated like no chosen project, so callers must cope with undefined.
  return workspaceId && isSilent(store, workspaceId) ? undefined : store.workspaceRefFromState(workspaceId);
}

/**
 * A problem that the credential store reports and one that it throws end up alike, as a list with
 * one message. A broken credential file therefore can't stop the settings from being shown.
 */
function credentialProblems(store: DesktopAppStore): string[] {
  try {
    const { problem } = store.driver.credentialStore.read();
    return problem === undefined ? [] : [problem];
  } catch (error) {
    return [describeStoreError(error)];
  }
}

/**
 * Everything is checked first and written once, by the `patch` call; an error thrown before it
 * leaves the configuration unchanged. Errors inside the wrapper reach the caller as `lastError` of
 * the returned state, not as a rejection.
 */
export async function updateConfiguration(
  store: DesktopAppStore,
  input: ConfigurationUpdateInput,
): Promise<DesktopAppState> {
  const { scope, patch, expectedRevision } = input;
  // The presence of the section counts, not its content: an empty model section is refused in
  // managed mode, too.
  const touchesModels = Object.hasOwn(patch, 'model') || Object.hasOwn(patch, 'providers');
  await store.initialize();
  return withErrorHandling(store, async () => {
    if (touchesModels && isManagedMode()) throw managedModelsError();
    // Must come before the lookup below, which turns a silent folder into undefined. The user
    // would otherwise be told to select a project although one is selected.
    if (scope === 'project' && input.workspaceId) refuseSilentFolder(store, { workspaceId: input.workspaceId });
    const workspace = workspaceWithSettings(store, input.workspaceId);
    if (scope === 'project' && !workspace) throw new Error('Select a project to change its settings.');
    const { trusted } = trustOf(store, workspace);
    const shell = isRecord(patch['terminal']) ? text(patch['terminal']['shell']) : undefined;
    // The shell is tried out before anything is written, so a path that can't be started never
    // gets into the file by this way.
    if (shell !== undefined) await validateTerminalShell(shell);
    // The revision is passed on only if the caller gave one. With it, a file that changed since it
    // was read is refused; without it, the patch is applied to whatever is there.
    store.driver.configStore.patch(scope, patch, {
      ...layerOf(workspace, trusted),
      ...(expectedRevision === undefined ? {} : { expectedRevision }),
    });
    // Whoever changes a setting is told whether that succeeded, not what failed before it.
    forgetSelectedError(store);
    // A user patch of { appearance } takes the light way, { appearance, model } the full reload.
    // An empty user patch counts as preferences only, since `every` holds for an empty list.
    // Project changes take the full reload whatever they contain.
    if (scope === 'project' || !Object.keys(patch).every((section) => preferenceSections.has(section))) {
      return reloadConfiguration(store);
    }
    store.changeState({ lastError: undefined });
    return showPreferences(store);
  });
}

/** What a project may do, its separate copies may, too. */
export async function setProjectTrust(
  store: DesktopAppStore,
  workspaceId: string,
  trusted: boolean,
): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const { workspaces } = store.state;
    // Trust belongs to the project. The button may be pressed in a copy.
    const { rootWorkspaceId } = workspaces.find(({ id }) => id === workspaceId) ?? {};
    // An unknown id, or a project that is no copy, has no root; the given workspace itself is then
    // the project.
    const project = store.workspaceRefFromState(rootWorkspaceId) ?? store.workspaceRefFromState(workspaceId);
    if (!project) throw new Error('Select a project to change its trust.');
    const { runtimeSupervisor } = store.driver;
    // Reads the workspaces from the store on each run, so the second run also reaches copies that
    // became known in between.
    const decideForAll = async () => {
      await runtimeSupervisor.setProjectTrust(project, trusted);
      for (const { id, path, rootWorkspaceId: root } of store.state.workspaces)
        if (root === project.workspaceId) await runtimeSupervisor.setProjectTrust({ workspaceId: id, path }, trusted);
    };
    // Trust is granted before the worktrees are looked up, and then once more for the copies this
    // lookup adds. When trust is withdrawn, the one pass over the known copies is enough.
    await decideForAll();
    if (trusted) {
      // Now git tells which folders are copies of it.
      await refreshState(store, { refreshWorktrees: true });
      await decideForAll();
    }
    forgetSelectedError(store);
    return reloadConfiguration(store);
  });
}

/** The user asks for a fresh look at everything, whichever project is shown. */
export async function refreshRuntime(store: DesktopAppStore, _workspaceId?: string): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, () => {
    // This is where a refresh differs from a plain reload, which leaves the message standing.
    forgetSelectedError(store);
    return reloadConfiguration(store, true);
  });
}

/**
 * Takes up what the configuration files now say; what the user is being told stays. Sessions start anew only where their
 * skills or extensions moved.
 */
export async function reloadConfiguration(store: DesktopAppStore, reloadAllSessions = false): Promise<DesktopAppState> {
  await store.initialize();
  const { runtimeSupervisor } = store.driver;
  followPreferences(store);
  // Recorded before the first wait. If the user's file changes while runtimes are being refreshed,
  // its text differs from this one and the watcher's comparison leads to another reload.
  store.followedValues = valuesOfRuntimes(store);
  const userRuntime = await runtimeSupervisor.refreshRuntime(store.userSettingsWorkspace());
  // The state is spread after the wait, so changes made in the meantime are kept.
  store.state = { ...store.state, userRuntime };
  for (const { id } of store.state.workspaces) {
    const workspace = store.workspaceRefFromState(id);
    if (!workspace || store.silentFolders.has(workspace.path)) continue;
    const signature = resourceConfigurationSignature(store, workspace);
    const known = store.resourceConfigurationSignatures.get(id);
    // A workspace seen for the first time has no signature to compare with. Its signature is only
    // recorded, and its sessions go on.
    const hasChanged = known !== undefined && known !== signature;
    // The runtime is refreshed before the sessions, which are to start on the new one.
    store.runtimeByWorkspace.set(id, await runtimeSupervisor.refreshRuntime(workspace));
    if (reloadAllSessions || hasChanged) await reloadSessionsForWorkspace(store, id);
    // Stored only after the sessions were dealt with: if a step above throws, the old signature
    // remains and the next reload sees the difference again.
    store.resourceConfigurationSignatures.set(id, signature);
    await refreshSessionCommandsForWorkspace(store, id);
  }
  await recordSettingsSelfWrite(store);
  // The set of workspaces or their folders may have changed, so the watchers are brought in line
  // at the end.
  watchConfigurationFiles(store);
  return refreshState(store);
}

/**
 * The quiet time after the last event, in milliseconds. An event at 0 and another at 100 lead to
 * one reload, at about 250.
 */
const PAUSE_MS = 150;

/**
 * Directories are watched as a whole, so events for other files in them have to be sorted out by
 * name.
 */
const watchedNames = new Set(['config.toml', 'auth.json', 'trust.json']);

/** Follows the user's configuration and that of every workspace; called again whenever the workspaces changed. */
export function watchConfigurationFiles(store: DesktopAppStore): void {
  const watchers = store.configurationWatchers;
  const directories = new Set([
    store.driver.configStore.home,
    ...store.state.workspaces.flatMap(({ path }) => (store.silentFolders.has(path) ? [] : [join(path, '.corvelane')])),
  ]);
  store.followedValues ??= valuesOfRuntimes(store);
  for (const [directory, watcher] of watchers) {
    // Silent folders are missing from the wanted set, so a folder that has fallen silent loses its
    // watcher here, as does a removed workspace.
    if (directories.has(directory)) continue;
    watcher.close();
    watchers.delete(directory);
  }
  for (const directory of directories) {
    if (watchers.has(directory)) continue;
    const isUsers = directory === store.driver.configStore.home;
    // Only the user's config.toml can be compared by its text. Credentials, trust and project
    // files aren't part of that text, so a change to them counts as concerning the runtimes.
    const watcher = watchDirectory(directory, (name) => scheduleReload(store, !isUsers || name !== 'config.toml'));
    if (!watcher) continue;
    watchers.set(directory, watcher);
    // A failed watcher is dropped so that a later call can set up a new one. The comparison keeps
    // a late error from removing a successor for the same directory.
    watcher.on('error', () => {
      watcher.close();
      if (watchers.get(directory) === watcher) watchers.delete(directory);
    });
  }
}

/** Nothing when the folder can't be watched, usually because it doesn't exist yet. */
function watchDirectory(directory: string, onChange: (name: string) => void): FSWatcher | undefined {
  try {
    // Not persistent, so watching alone doesn't keep the process running. Node may leave out the
    // file name, and such an event is ignored.
    return watch(directory, { persistent: false }, (_event, name) => {
      if (name && watchedNames.has(name)) onChange(name);
    });
  } catch {
    return undefined;
  }
}

/** An editor touches a file several times when it saves. */
function scheduleReload(store: DesktopAppStore, concernsRuntimes: boolean): void {
  // Undefined never equals the text computed later, so the timer is sure to choose the full
  // reload. A following event for the user's config.toml doesn't take that back.
  if (concernsRuntimes) store.followedValues = undefined;
  clearTimeout(store.configurationWatchTimer);
  // The timer is unreferenced and doesn't hold up the end of the program. The work itself goes
  // into the queue for reconciling instead of running at once.
  store.configurationWatchTimer = setTimeout(() => {
    store.configurationWatchTimer = undefined;
    enqueueWorkspaceReconcile(store, '__configuration__', () =>
      withErrorHandling(store, async () => {
        // Compared when the queued work runs, not when the file changed. A write that a reload has
        // already taken up matches by then and only the preferences are shown again.
        if (valuesOfRuntimes(store) !== store.followedValues) return reloadConfiguration(store);
        return showPreferences(store);
      }),
    );
  }, PAUSE_MS).unref();
}

/**
 * The light end of a change: preferences are taken over and the state is sent out, with no runtime
 * or session touched. Only the user's config.toml is recorded as written here.
 */
async function showPreferences(store: DesktopAppStore): Promise<DesktopAppState> {
  followPreferences(store);
  await recordSettingsSelfWrite(store, [join(store.driver.configStore.home, 'config.toml')]);
  return store.emit();
}

/**
 * Decides both which updates take the light way and which sections the followed text leaves out. A
 * section that a runtime depends on must not be listed, or its changes would pass the runtimes by.
 */
const preferenceSections = new Set(['ui', 'appearance', 'notifications', 'terminal']);

/** What the user's configuration says beside the preferences: another language makes no runtime another one. */
function valuesOfRuntimes({ driver }: DesktopAppStore): string {
  const values = Object.entries(driver.configStore.read().userValues);
  // With ui and model sections the text holds just the model entry. The order of the sections is
  // part of it, so moving them in the file also counts as a change.
  return JSON.stringify(values.filter(([name]) => !preferenceSections.has(name)));
}

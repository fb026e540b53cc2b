import { join } from 'node:path';
import type { ConfigurationSnapshot, ConfigurationUpdateInput } from '../../common/configuration.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { watchConfigurationFiles } from './configuration-watch.ts';
import { describeStoreError, forgetSelectedError } from './errors.ts';
import { isManagedMode, managedModelsError } from './managed-mode.ts';
import { followPreferences } from './preferences.ts';
import type { DesktopAppStore } from './store.ts';
import { validateTerminalShell } from './terminal-shell.ts';
import { isRecord, text } from './value-readers.ts';

export function userSettingsWorkspace({ driver }: DesktopAppStore): WorkspaceRef {
  return { workspaceId: '__user_settings__', path: driver.configStore.home, displayName: 'User settings' };
}

export function workspaceRefFromState(
  { workspaces }: DesktopAppState,
  workspaceId: string | undefined,
): WorkspaceRef | undefined {
  const record = workspaces.find((workspace) => workspace.id === workspaceId);
  return record && { workspaceId: record.id, path: record.path, displayName: record.name };
}

export async function getConfiguration(store: DesktopAppStore, workspaceId?: string): Promise<ConfigurationSnapshot> {
  await store.initialize();
  const { configStore } = store.driver;
  const workspace = workspaceRefFromState(store.state, workspaceId);
  const trust = trustOf(store, workspace);
  const reading = configStore.read(layerOf(workspace, trust.trusted));
  const managedModels = isManagedMode();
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

function credentialProblems(store: DesktopAppStore): string[] {
  try {
    store.driver.credentialStore.read();
    return [];
  } catch (error) {
    return [describeStoreError(error)];
  }
}

export async function updateConfiguration(
  store: DesktopAppStore,
  input: ConfigurationUpdateInput,
): Promise<DesktopAppState> {
  const { scope, patch, expectedRevision } = input;
  const touchesModels = Object.hasOwn(patch, 'model') || Object.hasOwn(patch, 'providers');
  await store.initialize();
  return store.withErrorHandling(async () => {
    if (touchesModels && isManagedMode()) throw managedModelsError();
    const workspace = workspaceRefFromState(store.state, input.workspaceId);
    if (scope === 'project' && !workspace) throw new Error('Select a workspace to edit project settings.');
    const { trusted } = trustOf(store, workspace);
    const shell = isRecord(patch['terminal']) ? text(patch['terminal']['shell']) : undefined;
    if (shell !== undefined) await validateTerminalShell(shell);
    store.driver.configStore.patch(scope, patch, {
      ...layerOf(workspace, trusted),
      ...(expectedRevision === undefined ? {} : { expectedRevision }),
    });
    return reloadConfiguration(store);
  });
}

export async function setProjectTrust(
  store: DesktopAppStore,
  workspaceId: string,
  trusted: boolean,
): Promise<DesktopAppState> {
  await store.initialize();
  return store.withErrorHandling(async () => {
    const workspace = workspaceRefFromState(store.state, workspaceId);
    if (!workspace) throw new Error('Select a workspace to change project trust.');
    await store.driver.runtimeSupervisor.setProjectTrust(workspace, trusted);
    return reloadConfiguration(store);
  });
}

/** The user asks for a fresh look at everything, whichever project is shown. */
export async function refreshRuntime(store: DesktopAppStore): Promise<DesktopAppState> {
  await store.initialize();
  return store.withErrorHandling(() => reloadConfiguration(store, true));
}

/** Takes up what the configuration files now say. Sessions start anew only where their skills or extensions moved. */
export async function reloadConfiguration(store: DesktopAppStore, reloadAllSessions = false): Promise<DesktopAppState> {
  await store.initialize();
  const { runtimeSupervisor } = store.driver;
  forgetSelectedError(store);
  followPreferences(store);
  const userRuntime = await runtimeSupervisor.refreshRuntime(userSettingsWorkspace(store));
  store.state = { ...store.state, userRuntime };
  for (const { id } of store.state.workspaces) {
    const workspace = workspaceRefFromState(store.state, id);
    if (!workspace) continue;
    const signature = resourceConfigurationSignature(store, workspace);
    const hasChanged = store.resourceConfigurationSignatures.get(id) !== signature;
    store.runtimeByWorkspace.set(id, await runtimeSupervisor.refreshRuntime(workspace));
    if (reloadAllSessions || hasChanged) await store.reloadSessionsForWorkspace(id);
    store.resourceConfigurationSignatures.set(id, signature);
    await store.refreshSessionCommandsForWorkspace(id);
  }
  await store.recordSettingsSelfWrite();
  watchConfigurationFiles(store);
  return store.refreshState();
}

/** Changes when sessions of the workspace have to take up other skills or extensions. */
export function resourceConfigurationSignature(store: DesktopAppStore, workspace: WorkspaceRef): string {
  const { trusted } = trustOf(store, workspace);
  const { resources, builtin_skills } = store.driver.configStore.read(layerOf(workspace, trusted)).values;
  return JSON.stringify({ resources, builtin_skills, trusted });
}

function trustOf(store: DesktopAppStore, workspace: WorkspaceRef | undefined) {
  if (!workspace) return { trusted: false, requiresDecision: false };
  return store.driver.runtimeSupervisor.getProjectTrust(workspace);
}

function layerOf(workspace: WorkspaceRef | undefined, trusted: boolean) {
  return workspace ? { workspacePath: workspace.path, trusted } : {};
}

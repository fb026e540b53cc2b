/*
 * Signs in to and out of model providers and sets their keys. Signing in has its own sequence,
 * because a newly connected provider also gets models enabled; the other changes go through
 * changeProvider to withRuntimeUpdate. Both paths refuse in managed mode.
 */
import type { DesktopAppState } from '../../common/state.ts';
import type { LoginCallbacks } from '../../runtime-driver/src/types.ts';
import { forgetSelectedError, withError, withErrorHandling } from './errors.ts';
import { isManagedMode, managedModelsError } from './managed-mode.ts';
import { autoEnableModelsForConnectedProvider, resolveModelSettingsWorkspaceId } from './model-settings.ts';
import { type RuntimeSetter, settingsWorkspace, withRuntimeUpdate } from './runtime-updates.ts';
import type { DesktopAppStore } from './store.ts';
import { refreshState } from './rebuild.ts';
import { refreshSessionCommandsForWorkspace } from './session-commands.ts';
import { recordSettingsSelfWrite } from './file-times.ts';

/** Signs in to a provider, which takes as long as the user does. */
export async function loginProvider(
  store: DesktopAppStore,
  workspaceId: string,
  providerId: string,
  callbacks: LoginCallbacks,
): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    // Thrown inside the callback, so that withErrorHandling deals with it, and before the login
    // starts.
    if (isManagedMode()) throw managedModelsError();
    const { runtimeSupervisor } = store.driver;
    // The workspace whose model settings apply is resolved separately from the one used for the
    // login; the enabling below needs the former.
    const ownerId = resolveModelSettingsWorkspaceId(store, workspaceId);
    const workspace = settingsWorkspace(store, workspaceId);
    const { providers } = await runtimeSupervisor.getRuntimeSnapshot(workspace);
    // Has to be read before the login, since afterwards the provider would count as connected in
    // any case.
    const wasConnected = providers.some((provider) => provider.id === providerId && provider.hasAuth);
    const runtime = await runtimeSupervisor.login(workspace, providerId, callbacks);
    forgetSelectedError(store);
    await recordSettingsSelfWrite(store);
    // An empty workspace id has no entry of its own in the table.
    if (workspaceId) store.runtimeByWorkspace.set(workspaceId, runtime);
    // Only for a provider that wasn't connected before: signing in again leaves the user's choice
    // of models alone.
    if (!wasConnected) await autoEnableModelsForConnectedProvider(store, ownerId, providerId, runtime);
    await refreshSessionCommandsForWorkspace(store, workspaceId);
    // Rebuilt last, when the runtime, the models and the commands are all up to date.
    return refreshState(store);
  });
}

export function logoutProvider(
  store: DesktopAppStore,
  workspaceId: string,
  providerId: string,
): Promise<DesktopAppState> {
  return changeProvider(store, workspaceId, (supervisor, workspace) => supervisor.logout(workspace, providerId));
}

export function setProviderApiKey(
  store: DesktopAppStore,
  workspaceId: string,
  providerId: string,
  apiKey: string,
): Promise<DesktopAppState> {
  return changeProvider(store, workspaceId, (supervisor, workspace) =>
    supervisor.setProviderApiKey(workspace, providerId, apiKey),
  );
}

/** Refused while the firm's service chooses the models. */
export async function changeProvider(
  store: DesktopAppStore,
  workspaceId: string,
  set: RuntimeSetter,
  options: { allWorkspaces?: boolean } = {},
): Promise<DesktopAppState> {
  // Checked before the setter runs, so a refused change never reaches the supervisor.
  if (isManagedMode()) return withError(store, managedModelsError());
  return withRuntimeUpdate(store, workspaceId, set, options);
}

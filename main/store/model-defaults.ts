/*
 * Changes the default model, the default thinking level or the scoped model patterns, for the
 * whole application or for one repository. The three exported functions differ only in the pair of
 * supervisor calls that they hand to setModelDefault. That one waits for the start, turns the
 * change down in managed mode, finds the workspace that owns the settings and runs the fitting
 * call through withRuntimeUpdate. A refusal in managed mode comes back as a state that carries the
 * error, not as a rejected promise.
 */
import type { RuntimeSnapshot } from '../../common/runtime.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { RuntimeSupervisor, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { isManagedMode, managedModelsError } from './managed-mode.ts';
import { withRuntimeUpdate } from './runtime-updates.ts';
import type { DesktopAppStore } from './store.ts';
import { withError } from './errors.ts';
import { resolveModelSettingsWorkspaceId } from './model-settings.ts';

export function setDefaultModel(
  store: DesktopAppStore,
  workspaceId: string,
  provider: string,
  modelId: string,
): Promise<DesktopAppState> {
  const model = { provider, modelId };
  return setModelDefault(store, workspaceId, {
    everywhere: (supervisor, workspace) => supervisor.setDefaultModel(workspace, model),
    inProject: (supervisor, workspace) => supervisor.setProjectDefaultModel(workspace, model),
  });
}

export function setDefaultThinkingLevel(
  store: DesktopAppStore,
  workspaceId: string,
  level: string,
): Promise<DesktopAppState> {
  return setModelDefault(store, workspaceId, {
    everywhere: (supervisor, workspace) => supervisor.setDefaultThinkingLevel(workspace, level),
    inProject: (supervisor, workspace) => supervisor.setProjectDefaultThinkingLevel(workspace, level),
  });
}

export function setScopedModelPatterns(
  store: DesktopAppStore,
  workspaceId: string,
  patterns: readonly string[],
): Promise<DesktopAppState> {
  return setModelDefault(store, workspaceId, {
    everywhere: (supervisor, workspace) => supervisor.setScopedModelPatterns(workspace, patterns),
    inProject: (supervisor, workspace) => supervisor.setProjectScopedModelPatterns(workspace, patterns),
  });
}

type Setter = (supervisor: RuntimeSupervisor, workspace: WorkspaceRef) => Promise<RuntimeSnapshot>;

/** Writes a default where the user keeps them: for the whole application, or for the workspace's repository. */
async function setModelDefault(
  store: DesktopAppStore,
  workspaceId: string,
  setters: { everywhere: Setter; inProject: Setter },
): Promise<DesktopAppState> {
  // The scope mode and the list of workspaces are read from the state below, so the start has to
  // be over first.
  await store.initialize();
  if (isManagedMode()) return withError(store, managedModelsError());
  const ownerId = resolveModelSettingsWorkspaceId(store, workspaceId);
  // Without a workspace id there is no repository to write to, so the change goes to the whole
  // application even in per-repo mode.
  if (!workspaceId || store.state.modelSettingsScopeMode === 'app-global') {
    return withRuntimeUpdate(store, ownerId, setters.everywhere);
  }
  return withRuntimeUpdate(store, ownerId, setters.inProject, { refreshCommands: false });
}

import { useMemo } from 'react';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { PreferenceChanges } from '../../common/preferences.ts';
import type { CustomProviderInput } from '../../common/runtime.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { buildModelOptions, getEffectiveModelRuntime, type ModelOption } from './models/model-options.ts';
import type { SaveSetting } from './use-setting-writes.ts';

export type SettingHandlers = ReturnType<typeof settingHandlers>;

/** The same handlers for as long as they do the same: a section is drawn again only for what it shows. */
export function useSettingHandlers(save: SaveSetting, workspaceId: string): SettingHandlers {
  return useMemo(() => settingHandlers(save, workspaceId), [save, workspaceId]);
}

/**
 * What the sections can change. Each handler resolves to what went wrong, which the page shows in any case; without a
 * workspace (an empty id) it changes the user's own settings.
 */
function settingHandlers(save: SaveSetting, workspaceId: string) {
  /** Whoever connects a single model has chosen it: it becomes the default, unless there is one. */
  const connect = (action: (api: CorvelaneApp) => Promise<DesktopAppState>) =>
    save(async (api) => {
      const state = await action(api);
      const model = state.lastError ? undefined : onlyModel(state, workspaceId);
      return model ? api.setDefaultModel(workspaceId, model.providerId, model.modelId) : state;
    });
  return {
    onSetPreferences: (changes: PreferenceChanges) => save((api) => api.setPreferences(changes)),

    onSetDefaultModel: (provider: string, modelId: string) =>
      save((api) => api.setDefaultModel(workspaceId, provider, modelId)),
    onSetThinkingLevel: (level: string) => save((api) => api.setDefaultThinkingLevel(workspaceId, level)),
    onSetScopedModelPatterns: (patterns: readonly string[]) =>
      save((api) => api.setScopedModelPatterns(workspaceId, patterns)),

    onLoginProvider: (provider: string) => connect((api) => api.loginProvider(workspaceId, provider)),
    onLogoutProvider: (provider: string) => save((api) => api.logoutProvider(workspaceId, provider)),
    onSetProviderApiKey: (provider: string, key: string) =>
      connect((api) => api.setProviderApiKey(workspaceId, provider, key)),
    onRemoveProviderApiKey: (provider: string) => save((api) => api.logoutProvider(workspaceId, provider)),
    onSaveCustomProvider: (provider: CustomProviderInput) =>
      connect((api) => api.setCustomProvider(workspaceId, provider)),
    onDeleteCustomProvider: (provider: string) => save((api) => api.deleteCustomProvider(workspaceId, provider)),
  };
}

/** The model that can be chosen, where there is just one and no default. */
function onlyModel(state: DesktopAppState, workspaceId: string): ModelOption | undefined {
  const runtime = workspaceId ? getEffectiveModelRuntime(state, { id: workspaceId }) : state.userRuntime;
  const [model, ...others] = buildModelOptions(runtime);
  return others.length > 0 || runtime?.settings.defaultModelId ? undefined : model;
}

/** Sets the switch for skill commands in one layer of the configuration, or takes it back (no value). */
export function saveSkillCommands(
  save: SaveSetting,
  layer: { scope: ConfigurationScope; workspaceId: string; revision: string | undefined },
  enabled: boolean | undefined,
): Promise<string | undefined> {
  const { scope, workspaceId, revision } = layer;
  return save((api) =>
    api.updateConfiguration({
      scope,
      ...(workspaceId && { workspaceId }),
      ...(revision !== undefined && { expectedRevision: revision }),
      patch: { runtime: { enable_skill_commands: enabled } },
    }),
  );
}

import { useMemo } from 'react';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { PreferenceChanges } from '../../common/preferences.ts';
import type { CustomProviderInput } from '../../common/runtime.ts';
import type { DesktopAppState } from '../../common/state.ts';
import {
  buildModelOptions,
  choiceBecomesDefault,
  getEffectiveModelRuntime,
  type ModelOption,
} from './models/model-options.ts';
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
  const connect = (action: (app: CorvelaneApp) => Promise<DesktopAppState>) =>
    save(async (app) => {
      const state = await action(app);
      const model = state.lastError ? undefined : onlyModel(state, workspaceId);
      return model ? app.setDefaultModel(workspaceId, model.providerId, model.modelId) : state;
    });
  return {
    onSetPreferences: (changes: PreferenceChanges) => save((app) => app.setPreferences(changes)),

    onSetDefaultModel: (provider: string, modelId: string) =>
      save((app) => app.setDefaultModel(workspaceId, provider, modelId)),
    onSetThinkingLevel: (level: string) => save((app) => app.setDefaultThinkingLevel(workspaceId, level)),
    onSetScopedModelPatterns: (patterns: readonly string[]) =>
      save((app) => app.setScopedModelPatterns(workspaceId, patterns)),

    onLoginProvider: (provider: string) => connect((app) => app.loginProvider(workspaceId, provider)),
    onLogoutProvider: (provider: string) => save((app) => app.logoutProvider(workspaceId, provider)),
    onSetProviderApiKey: (provider: string, key: string) =>
      connect((app) => app.setProviderApiKey(workspaceId, provider, key)),
    onRemoveProviderApiKey: (provider: string) => save((app) => app.logoutProvider(workspaceId, provider)),
    onSaveCustomProvider: (provider: CustomProviderInput) =>
      connect((app) => app.setCustomProvider(workspaceId, provider)),
    onDeleteCustomProvider: (provider: string) => save((app) => app.deleteCustomProvider(workspaceId, provider)),
  };
}

/** The model that can be chosen, where there is just one and no default. */
function onlyModel(state: DesktopAppState, workspaceId: string): ModelOption | undefined {
  const runtime = getEffectiveModelRuntime(state, workspaceId ? { id: workspaceId } : undefined);
  const [model, ...others] = buildModelOptions(runtime);
  return others.length > 0 || !choiceBecomesDefault(state, runtime) ? undefined : model;
}

/** Sets the switch for skill commands in one layer of the configuration, or takes it back (no value). */
export function saveSkillCommands(
  save: SaveSetting,
  layer: { scope: ConfigurationScope; workspaceId: string; revision: string | undefined },
  enabled: boolean | undefined,
): Promise<string | undefined> {
  const { scope, workspaceId, revision } = layer;
  return save((app) =>
    app.updateConfiguration({
      scope,
      ...(workspaceId && { workspaceId }),
      ...(revision !== undefined && { expectedRevision: revision }),
      patch: { runtime: { enable_skill_commands: enabled } },
    }),
  );
}

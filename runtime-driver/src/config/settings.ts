import type { ConfigurationReading, ConfigurationTable, ModelSettingsSnapshot, WorkspaceRef } from '../types.ts';
import type { ResourceSettings } from '../resources/skills.ts';
import type { ConfigStore } from './config-store.ts';
import type { ProjectTrust } from './project-trust.ts';
import { isTable } from './toml-text.ts';

const UNTRUSTED_MODEL =
  'This project has a default model of its own, which counts only once you trust the project. Trust it in Settings > Models, or choose a model for this conversation.';

/** The configuration as it counts for one workspace. The user's own settings are a workspace too: the home. */
export class WorkspaceSettings {
  private readonly store: ConfigStore;
  private readonly trust: ProjectTrust;
  private readonly earlierSkillSettings: () => ConfigurationTable;

  /** `earlierSkillSettings`: those of built-in skills from before they moved into the configuration. */
  constructor(store: ConfigStore, trust: ProjectTrust, earlierSkillSettings: () => ConfigurationTable) {
    this.store = store;
    this.trust = trust;
    this.earlierSkillSettings = earlierSkillSettings;
  }

  read({ path }: WorkspaceRef): ConfigurationReading {
    return path === this.store.home
      ? this.store.read()
      : this.store.read({ workspacePath: path, trusted: this.trust.isTrusted(path) });
  }

  /** A project has model settings of its own only while the user wants them per repository. */
  modelsFor(workspace: WorkspaceRef): ModelSettingsSnapshot {
    const { values, userValues, projectValues } = this.read(workspace);
    if (tableIn(userValues, 'model')['settings_scope'] !== 'per-repo') return modelSettingsIn(userValues);
    const settings = modelSettingsIn(values);
    const own = modelSettingsIn(projectValues);
    const isSame = own.defaultProvider === settings.defaultProvider && own.defaultModelId === settings.defaultModelId;
    if (this.trust.isTrusted(workspace.path) || !own.defaultModelId || isSame) return settings;
    // Trust belongs to a path. A case that was kept to a model in the house must not leave it because its folder was renamed.
    const { defaultProvider: _provider, defaultModelId: _model, ...others } = settings;
    return { ...others, noDefaultBecause: UNTRUSTED_MODEL };
  }

  resourcesFor(workspace: WorkspaceRef): ResourceSettings {
    const { values, userValues, projectValues } = this.read(workspace);
    const trusted = this.trust.isTrusted(workspace.path);
    const { disabled } = tableIn(userValues, 'resources');
    return {
      trusted,
      enableSkillCommands: tableIn(values, 'runtime')['enable_skill_commands'] !== false,
      disabled: Array.isArray(disabled) ? disabled.filter(isText) : [],
      builtinSkills: { ...this.earlierSkillSettings(), ...tableIn(userValues, 'builtin_skills') },
      projectBuiltinSkills: trusted ? tableIn(projectValues, 'builtin_skills') : {},
    };
  }
}

function modelSettingsIn(values: ConfigurationTable): ModelSettingsSnapshot {
  const { default_provider, default_model, thinking, enabled_patterns } = tableIn(values, 'model');
  return {
    ...(isText(default_provider) ? { defaultProvider: default_provider } : {}),
    ...(isText(default_model) ? { defaultModelId: default_model } : {}),
    ...(isText(thinking) ? { defaultThinkingLevel: thinking } : {}),
    enabledModelPatterns: Array.isArray(enabled_patterns) ? enabled_patterns.filter(isText) : [],
  };
}

export function tableIn(values: ConfigurationTable, name: string): ConfigurationTable {
  const table = values[name];
  return isTable(table) ? table : {};
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/*
 * Carries old preferences from the saved UI state and two JSON files into the user layer of the
 * configuration. The values are first laid out by section and key as the configuration names them,
 * then reduced to those the user has not set, and written as one patch. A marker file in the
 * configuration's home ends the work for later starts.
 */
import { join } from 'node:path';
import { isRecord } from '../../common/read-json.ts';
import type { ModelSettingsSnapshot } from '../../common/runtime.ts';
import type { ConfigurationStore } from '../../runtime-driver/src/types.ts';
import { readJsonWithBackup, writeFileAtomicQueued } from '../../base/atomic-json.ts';
import type { PersistedUiState } from './ui-state-file.ts';

/**
 * Takes the preferences that earlier versions kept elsewhere into the configuration, once. What the user has set
 * there wins. A failure leaves no marker, so the next start tries again.
 */
export async function importDesktopPreferences(
  configStore: ConfigurationStore,
  userDataDir: string,
  persisted: PersistedUiState,
): Promise<void> {
  const marker = join(configStore.home, 'migrations', 'desktop-preferences.json');
  // Any readable value in the marker counts as done; its version is not compared.
  if ((await readJsonWithBackup(marker)).value !== undefined) return;

  const skills = (await readJsonWithBackup(join(userDataDir, 'builtin-skills.json'))).value;
  const service = (await readJsonWithBackup(join(userDataDir, 'service-connection.json'))).value;
  const { notificationPreferences: notifications, modelSettingsScopeMode: scope } = persisted;
  // Absent preferences stay undefined here and are filtered out below, so they never reach the
  // patch. Models are added only for the scope 'per-repo'.
  const candidates = {
    ui: { language: persisted.language },
    appearance: {
      mode: persisted.themeMode,
      preset: persisted.themePresetId,
      transparency: persisted.enableTransparency,
    },
    terminal: { shell: persisted.integratedTerminalShell },
    notifications: {
      background_completion: notifications?.backgroundCompletion,
      background_failure: notifications?.backgroundFailure,
      attention_needed: notifications?.attentionNeeded,
    },
    model: { settings_scope: scope, ...(scope === 'per-repo' ? formerModels(persisted.appGlobalModelSettings) : {}) },
    builtin_skills: isRecord(skills) ? skills : {},
    service: { url: isRecord(service) ? service['url'] : undefined },
  };
  const { userValues } = configStore.read();
  // Compared key by key, not by section: if the user has set appearance.mode and the old state
  // holds mode and transparency, only transparency is added. A null of the user's counts as set,
  // and a section with nothing to add is left out.
  const missing = Object.entries(candidates).flatMap(([section, values]) => {
    const own = isRecord(userValues[section]) ? userValues[section] : {};
    const added = Object.entries(values).filter(([key, value]) => value !== undefined && own[key] === undefined);
    return added.length > 0 ? [[section, Object.fromEntries(added)]] : [];
  });
  if (missing.length > 0) configStore.patch('user', Object.fromEntries(missing));
  // Written after the patch. If the program ends between the two, the next start finds the
  // imported values already set and skips them.
  await writeFileAtomicQueued(marker, JSON.stringify({ version: 1, completedAt: new Date().toISOString() }));
}

/** Elsewhere the driver holds the application's models already. */
function formerModels(settings: ModelSettingsSnapshot | undefined): Record<string, unknown> {
  if (!settings) return {};
  const { defaultProvider, defaultModelId, defaultThinkingLevel, enabledModelPatterns } = settings;
  // Without this check an empty pattern list would be imported as a setting, because [] is not
  // undefined.
  if (!defaultProvider && !defaultModelId && !defaultThinkingLevel && enabledModelPatterns.length === 0) return {};
  return {
    default_provider: defaultProvider,
    default_model: defaultModelId,
    thinking: defaultThinkingLevel,
    enabled_patterns: enabledModelPatterns,
  };
}

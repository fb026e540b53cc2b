import { isRecord } from '../../common/read-json.ts';
import type { ConfigurationValues } from '../../common/configuration.ts';
import {
  type AppLanguage,
  appLanguages,
  type DesktopAppState,
  isAppLanguage,
  isThemeMode,
  isThemePresetId,
  type NotificationPreferences,
  type ThemeMode,
  themeModes,
  type ThemePresetId,
  themePresetIds,
} from '../../common/state.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import type { DesktopAppStore } from './store.ts';
import { validateTerminalShell } from './terminal-shell.ts';
import { oneOf, present, text, texts } from './value-readers.ts';
import { withError, withErrorHandling } from './errors.ts';

/** The part of the state that follows the user's configuration. */
type DesktopPreferences = Pick<
  DesktopAppState,
  | 'language'
  | 'themeMode'
  | 'themePresetId'
  | 'enableTransparency'
  | 'integratedTerminalShell'
  | 'notificationPreferences'
  | 'modelSettingsScopeMode'
  | 'globalModelSettings'
> & { configurationRevision: string };

/** A value that is missing or makes no sense reads as its default. */
function configuredDesktopPreferences({ driver, defaultLanguage }: DesktopAppStore): DesktopPreferences {
  const { values, revision } = driver.configStore.read();
  const section = (name: string) => (isRecord(values[name]) ? values[name] : {});
  const appearance = section('appearance');
  const notifications = section('notifications');
  const model = section('model');
  return {
    language: oneOf(appLanguages, section('ui')['language']) ?? defaultLanguage,
    themeMode: oneOf(themeModes, appearance['mode']) ?? 'system',
    themePresetId: oneOf(themePresetIds, appearance['preset']) ?? 'default',
    enableTransparency: appearance['transparency'] === true,
    integratedTerminalShell: text(section('terminal')['shell']) ?? '',
    notificationPreferences: {
      backgroundCompletion: notifications['background_completion'] !== false,
      backgroundFailure: notifications['background_failure'] !== false,
      attentionNeeded: notifications['attention_needed'] !== false,
    },
    modelSettingsScopeMode: model['settings_scope'] === 'per-repo' ? 'per-repo' : 'app-global',
    globalModelSettings: present({
      defaultProvider: text(model['default_provider']),
      defaultModelId: text(model['default_model']),
      defaultThinkingLevel: text(model['thinking']),
      enabledModelPatterns: texts(model['enabled_patterns']) ?? [],
    }),
    configurationRevision: revision,
  };
}

/** Takes the preferences from the configuration into the state; the caller publishes. */
export function followPreferences(store: DesktopAppStore): void {
  store.state = { ...store.state, ...reuseUnchanged(store.state, configuredDesktopPreferences(store)) };
}

/** Writes into the user's own layer and shows the result. */
async function patchUserPreferences(store: DesktopAppStore, patch: ConfigurationValues): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    store.driver.configStore.patch('user', patch);
    followPreferences(store);
    store.changeState({ lastError: undefined });
    return store.emit();
  });
}

const notificationKeys = {
  backgroundCompletion: 'background_completion',
  backgroundFailure: 'background_failure',
  attentionNeeded: 'attention_needed',
} as const satisfies Record<keyof NotificationPreferences, string>;

export function setNotificationPreferences(
  store: DesktopAppStore,
  changes: Partial<NotificationPreferences>,
): Promise<DesktopAppState> {
  const names = Object.keys(notificationKeys) as (keyof NotificationPreferences)[];
  const given = names.filter((name) => changes[name] !== undefined);
  const notifications = Object.fromEntries(given.map((name) => [notificationKeys[name], changes[name]]));
  return patchUserPreferences(store, { notifications });
}

export async function setLanguage(store: DesktopAppStore, language: AppLanguage): Promise<DesktopAppState> {
  if (!isAppLanguage(language)) return refuse(store, `Unsupported language: ${String(language)}`);
  return patchUserPreferences(store, { ui: { language } });
}

export async function setThemeMode(store: DesktopAppStore, mode: ThemeMode): Promise<DesktopAppState> {
  if (!isThemeMode(mode)) return refuse(store, `Unsupported theme mode: ${String(mode)}`);
  return patchUserPreferences(store, { appearance: { mode } });
}

export async function setThemePresetId(store: DesktopAppStore, preset: ThemePresetId): Promise<DesktopAppState> {
  if (!isThemePresetId(preset)) return refuse(store, `Unsupported theme preset: ${String(preset)}`);
  return patchUserPreferences(store, { appearance: { preset } });
}

export function setEnableTransparency(store: DesktopAppStore, enabled: boolean): Promise<DesktopAppState> {
  return patchUserPreferences(store, { appearance: { transparency: enabled } });
}

export async function setIntegratedTerminalShell(store: DesktopAppStore, path: string): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const shell = path.trim();
    await validateTerminalShell(shell);
    return patchUserPreferences(store, { terminal: { shell } });
  });
}

async function refuse(store: DesktopAppStore, message: string): Promise<DesktopAppState> {
  await store.initialize();
  return withError(store, new Error(message));
}

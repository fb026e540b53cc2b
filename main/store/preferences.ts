/*
 * Turns each preference setter into a call of setPreferences with a single changed field. That
 * function translates the change with preferencePatch and passes it to updateConfiguration for the
 * user scope. No setter touches the state itself; each returns the state that comes back from
 * there.
 */
import { type PreferenceChanges, preferencePatch } from '../../common/preferences.ts';
import type {
  AppLanguage,
  DesktopAppState,
  ModelSettingsScopeMode,
  NotificationPreferences,
  ThemeMode,
  ThemePresetId,
} from '../../common/state.ts';
import { updateConfiguration } from './configuration.ts';
import { withErrorHandling } from './errors.ts';
import type { DesktopAppStore } from './store.ts';

/** Writes the user's preferences into their own layer of the configuration, from which the state follows. */
export async function setPreferences(store: DesktopAppStore, changes: PreferenceChanges): Promise<DesktopAppState> {
  // Awaited outside the error handling, so a failed initialization rejects to the caller.
  await store.initialize();
  // The patch is built inside the callback, so an error thrown while translating the changes is
  // handled like one from the update.
  return withErrorHandling(store, async () =>
    updateConfiguration(store, { scope: 'user', patch: preferencePatch(changes) }),
  );
}

/**
 * Takes any subset of the notification preferences and hands it on as it is, without filling in
 * the others from the state.
 */
export function setNotificationPreferences(
  store: DesktopAppStore,
  notificationPreferences: Partial<NotificationPreferences>,
): Promise<DesktopAppState> {
  return setPreferences(store, { notificationPreferences });
}

export function setLanguage(store: DesktopAppStore, language: AppLanguage): Promise<DesktopAppState> {
  return setPreferences(store, { language });
}

export function setThemeMode(store: DesktopAppStore, themeMode: ThemeMode): Promise<DesktopAppState> {
  return setPreferences(store, { themeMode });
}

export function setThemePresetId(store: DesktopAppStore, themePresetId: ThemePresetId): Promise<DesktopAppState> {
  return setPreferences(store, { themePresetId });
}

export function setEnableTransparency(store: DesktopAppStore, enableTransparency: boolean): Promise<DesktopAppState> {
  return setPreferences(store, { enableTransparency });
}

/**
 * The shell is passed on as given; nothing here checks that it exists.
 */
export function setIntegratedTerminalShell(
  store: DesktopAppStore,
  integratedTerminalShell: string,
): Promise<DesktopAppState> {
  return setPreferences(store, { integratedTerminalShell });
}

export function setModelSettingsScopeMode(
  store: DesktopAppStore,
  modelSettingsScopeMode: ModelSettingsScopeMode,
): Promise<DesktopAppState> {
  return setPreferences(store, { modelSettingsScopeMode });
}

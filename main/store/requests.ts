/*
 * Gathers the store's setting changes from their separate modules into one table, keyed by
 * function name. The entries are the imported functions themselves, without wrappers, so what each
 * does about initialising, errors and saving is decided in its own module.
 */
import type { Actions } from '../../common/requests/request.ts';
import type { settingRequests } from '../../common/requests/settings.ts';
import { refreshRuntime, setProjectTrust, updateConfiguration } from './configuration.ts';
import { deleteCustomProvider, setCustomProvider } from './custom-providers.ts';
import { setDefaultModel, setDefaultThinkingLevel, setScopedModelPatterns } from './model-defaults.ts';
import { reorderPinnedSessions, reorderWorkspaces, setSessionPinned } from './pins-and-orders.ts';
import {
  setIntegratedTerminalShell,
  setModelSettingsScopeMode,
  setNotificationPreferences,
  setThemePresetId,
} from './preferences.ts';
import { logoutProvider, setProviderApiKey } from './providers.ts';
import { markSessionRead } from './read-marks.ts';
import { setEnableSkillCommands, setExtensionEnabled, setSkillEnabled } from './runtime-updates.ts';
import { setActiveView, setSidebarCollapsed } from './selection.ts';
import type { DesktopAppStore } from './store.ts';

/**
 * `satisfies` checks the table against the request definitions at compile time, yet keeps the
 * precise type of each function. The shorthand keys tie request and function together: renaming an
 * imported function renames its key here too, and the check then no longer finds the request.
 */
export const settingActions = {
  updateConfiguration,
  setProjectTrust,
  refreshRuntime,
  setThemePresetId,
  setNotificationPreferences,
  setIntegratedTerminalShell,
  setActiveView,
  setSidebarCollapsed,
  reorderWorkspaces,
  markSessionRead,
  setSessionPinned,
  reorderPinnedSessions,
  setModelSettingsScopeMode,
  setDefaultModel,
  setDefaultThinkingLevel,
  setScopedModelPatterns,
  logoutProvider,
  setProviderApiKey,
  setCustomProvider,
  deleteCustomProvider,
  setEnableSkillCommands,
  setSkillEnabled,
  setExtensionEnabled,
} satisfies Actions<typeof settingRequests, [DesktopAppStore]>;

import type { ConfigurationUpdateInput } from '../configuration.ts';
import type { CustomProviderInput } from '../runtime.ts';
import type {
  AppView,
  DesktopAppState,
  ModelSettingsScopeMode,
  NotificationPreferences,
  SessionRef,
  ThemePresetId,
} from '../state.ts';
import { reply } from './request.ts';

/** What the user sets: preferences, configuration, models, providers, skills, and the order and marks of the sidebar. */
export const settingRequests = {
  updateConfiguration: reply<(input: ConfigurationUpdateInput) => DesktopAppState>(),
  setProjectTrust: reply<(workspaceId: string, trusted: boolean) => DesktopAppState>(),
  refreshRuntime: reply<(workspaceId: string) => DesktopAppState>(),
  setActiveView: reply<(view: AppView) => DesktopAppState>(),
  setSidebarCollapsed: reply<(collapsed: boolean) => DesktopAppState>(),
  reorderWorkspaces: reply<(workspaceIds: readonly string[]) => DesktopAppState>(),
  markSessionRead: reply<(ref: SessionRef) => DesktopAppState>(),
  setSessionPinned: reply<(ref: SessionRef, pinned: boolean) => DesktopAppState>(),
  reorderPinnedSessions: reply<(sessionKeys: readonly string[]) => DesktopAppState>(),
  setDefaultModel: reply<(workspaceId: string, provider: string, modelId: string) => DesktopAppState>(),
  setDefaultThinkingLevel: reply<(workspaceId: string, thinkingLevel: string) => DesktopAppState>(),
  setScopedModelPatterns: reply<(workspaceId: string, patterns: readonly string[]) => DesktopAppState>(),
  logoutProvider: reply<(workspaceId: string, providerId: string) => DesktopAppState>(),
  setProviderApiKey: reply<(workspaceId: string, providerId: string, apiKey: string) => DesktopAppState>(),
  setCustomProvider: reply<(workspaceId: string, input: CustomProviderInput) => DesktopAppState>(),
  deleteCustomProvider: reply<(workspaceId: string, providerId: string) => DesktopAppState>(),
  setSkillEnabled: reply<(workspaceId: string, filePath: string, enabled: boolean) => DesktopAppState>(),
  setExtensionEnabled: reply<(workspaceId: string, extensionPath: string, enabled: boolean) => DesktopAppState>(),

  // For callers outside the windows, which rely on them: no window asks these.
  setThemePresetId: reply<(presetId: ThemePresetId) => DesktopAppState>(),
  setNotificationPreferences: reply<(preferences: Partial<NotificationPreferences>) => DesktopAppState>(),
  setIntegratedTerminalShell: reply<(shell: string) => DesktopAppState>(),
  setModelSettingsScopeMode: reply<(mode: ModelSettingsScopeMode) => DesktopAppState>(),
  setEnableSkillCommands: reply<(workspaceId: string, enabled: boolean) => DesktopAppState>(),
};

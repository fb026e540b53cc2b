import type { ComposerAttachment, ComposerDraftSyncSource, QueuedComposerMessage } from './composer.ts';
import type { CommandCompatibilityRecord, ExtensionUiState } from './extension-ui.ts';
import type { OrchestrationChild } from './orchestration.ts';
import { type AppLanguage, type Preferences, readPreferences } from './preferences.ts';
import type { ModelSettingsSnapshot, RuntimeSnapshot, SessionCommand, SessionConfig } from './runtime.ts';
import type { SessionRef } from '../runtime-driver/src/records.ts';

export type { SessionRef } from '../runtime-driver/src/records.ts';
export type {
  AppLanguage,
  ModelSettingsScopeMode,
  NotificationPreferences,
  ThemeMode,
  ThemePresetId,
} from './preferences.ts';

/** Keys every per-session table; the page builds the same text. */
export function sessionKey(ref: SessionRef): string {
  return `${ref.workspaceId}:${ref.sessionId}`;
}

export const appViews = ['threads', 'new-thread', 'skills', 'extensions', 'connections', 'settings'] as const;
export type AppView = (typeof appViews)[number];

export type ResolvedTheme = 'light' | 'dark';

export type StartupDiagnostic =
  | { scope: 'application'; message: string }
  | { scope: 'workspace'; message: string; workspacePath: string }
  /** The program stopped while this project was being opened: it isn't listed until the user opens it all the same. */
  | { scope: 'held'; message: string; workspacePath: string };

/** "running", "idle" and "failed" are acted on; any other text of the runtime passes through. */
export type SessionStatus = 'running' | 'idle' | 'failed' | (string & {});

export interface SessionRecord {
  id: string;
  title: string;
  updatedAt: string;
  archivedAt?: string;
  pinnedAt?: string;
  lastViewedAt?: string;
  runningSince?: string;
  preview: string;
  status: SessionStatus;
  hasUnseenUpdate: boolean;
  config?: SessionConfig;
}

export interface WorkspaceRecord {
  id: string;
  name: string;
  path: string;
  lastOpenedAt: string;
  /** A worktree is a linked git worktree that another workspace owns. */
  kind: 'primary' | 'worktree';
  rootWorkspaceId?: string;
  branchName?: string;
  /** The folder lies in a git repository, without which it can have no worktrees. */
  hasGit?: boolean;
  /** The user hasn't trusted the folder: git works there only after he has. */
  gitNeedsTrust?: boolean;
  sessions: readonly SessionRecord[];
}

export interface WorktreeRecord {
  id: string;
  rootWorkspaceId: string;
  /** Present when the worktree's folder is itself an open workspace. */
  linkedWorkspaceId?: string;
  name: string;
  path: string;
  status: 'ready' | 'missing';
  branchName?: string;
  updatedAt: string;
}

/** The one record that the main process publishes. It is replaced, never changed in place. */
export interface DesktopAppState extends Preferences {
  workspaces: readonly WorkspaceRecord[];
  worktreesByWorkspace: Readonly<Record<string, readonly WorktreeRecord[]>>;
  selectedWorkspaceId: string;
  selectedSessionId: string;
  activeView: AppView;
  composerDraft: string;
  composerDraftSyncSource: ComposerDraftSyncSource;
  composerDraftSyncNonce: number;
  composerAttachments: readonly ComposerAttachment[];
  queuedComposerMessages: readonly QueuedComposerMessage[];
  editingQueuedMessageId?: string;
  runtimeByWorkspace: Readonly<Record<string, RuntimeSnapshot>>;
  userRuntime?: RuntimeSnapshot;
  sessionCommandsBySession: Readonly<Record<string, readonly SessionCommand[]>>;
  sessionExtensionUiBySession: Readonly<Record<string, ExtensionUiState>>;
  extensionCommandCompatibilityByWorkspace: Readonly<Record<string, readonly CommandCompatibilityRecord[]>>;
  orchestrationChildren: readonly OrchestrationChild[];
  lastViewedAtBySession: Readonly<Record<string, string>>;
  pinnedAtBySession: Readonly<Record<string, string>>;
  pinnedSessionOrder: readonly string[];
  workspaceOrder: readonly string[];
  globalModelSettings: ModelSettingsSnapshot;
  sidebarCollapsed: boolean;
  configurationRevision?: string;
  startupDiagnostics: readonly StartupDiagnostic[];
  lastError?: string;
  /** Rises with every change and every publication. */
  revision: number;
}

export function createEmptyDesktopAppState(language: AppLanguage = 'en'): DesktopAppState {
  return {
    ...readPreferences({}, language),
    workspaces: [],
    worktreesByWorkspace: {},
    selectedWorkspaceId: '',
    selectedSessionId: '',
    activeView: 'threads',
    composerDraft: '',
    composerDraftSyncSource: 'state',
    composerDraftSyncNonce: 0,
    composerAttachments: [],
    queuedComposerMessages: [],
    runtimeByWorkspace: {},
    sessionCommandsBySession: {},
    sessionExtensionUiBySession: {},
    extensionCommandCompatibilityByWorkspace: {},
    orchestrationChildren: [],
    lastViewedAtBySession: {},
    pinnedAtBySession: {},
    pinnedSessionOrder: [],
    workspaceOrder: [],
    globalModelSettings: { enabledModelPatterns: [] },
    sidebarCollapsed: false,
    startupDiagnostics: [],
    revision: 0,
  };
}

function getSelectedWorkspace(state: DesktopAppState): WorkspaceRecord | undefined {
  return state.workspaces.find((workspace) => workspace.id === state.selectedWorkspaceId);
}

export function getSelectedSession(state: DesktopAppState): SessionRecord | undefined {
  return getSelectedWorkspace(state)?.sessions.find((session) => session.id === state.selectedSessionId);
}

export function resolveAppLanguage(locale?: string): AppLanguage {
  return locale?.toLowerCase().startsWith('zh') ? 'zh-CN' : 'en';
}

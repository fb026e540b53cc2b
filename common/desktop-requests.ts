import type {
  ComposerAttachment,
  ComposerImageAttachment,
  ForkThreadInput,
  StartThreadInput,
  SubmitComposerOptions,
} from './composer.ts';
import type { ConfigurationScope, ConfigurationSnapshot, ConfigurationUpdateInput } from './configuration.ts';
import type { HostUiResponse } from './extension-ui.ts';
import type { CustomProviderEntry, CustomProviderInput, ProviderProbeInput, ProviderProbeResult } from './runtime.ts';
import type {
  ChangedFilesResult,
  NotificationPermissionStatus,
  TerminalRootSnapshot,
  TerminalSize,
  UpdateAction,
  UpdateState,
} from './services.ts';
import type { SessionTree, SessionTreeNavigationOptions, SessionTreeNavigationResult } from './session-tree.ts';
import type {
  AppLanguage,
  AppView,
  DesktopAppState,
  ModelSettingsScopeMode,
  NotificationPreferences,
  ResolvedTheme,
  SessionRef,
  ThemeMode,
  ThemePresetId,
} from './state.ts';
import type { SelectedTranscript } from './transcript.ts';
import type {
  FileApplication,
  WorkspaceDirectoryEntry,
  WorkspaceFilePreview,
  WorkspaceFileText,
} from './workspace-files.ts';

export type DesktopCommand = 'open-settings' | 'open-new-thread' | 'toggle-terminal' | 'toggle-sidebar';

export interface MoveConversationInput {
  sourceWorkspaceId: string;
  sourceSessionId: string;
  targetWorkspaceId: string;
}

export interface CreateWorktreeInput {
  workspaceId: string;
  fromSessionWorkspaceId?: string;
  fromSessionId?: string;
}

export interface RemoveWorktreeInput {
  workspaceId: string;
  worktreeId: string;
}

/**
 * Every request a page can make about the application, by the name both sides use, with what the main process answers.
 * A store action that fails answers a state that carries `lastError`; the others reject.
 */
export interface DesktopRequests {
  getState(): DesktopAppState;
  getSelectedTranscript(): SelectedTranscript | null;
  getConfiguration(workspaceId?: string): ConfigurationSnapshot;
  updateConfiguration(input: ConfigurationUpdateInput): DesktopAppState;
  setProjectTrust(workspaceId: string, trusted: boolean): DesktopAppState;
  openConfiguration(scope: ConfigurationScope, workspaceId?: string): void;

  getThemeMode(): ThemeMode;
  getResolvedTheme(): ResolvedTheme;
  setThemeMode(mode: ThemeMode): DesktopAppState;
  setThemePresetId(presetId: ThemePresetId): DesktopAppState;
  setEnableTransparency(enabled: boolean): DesktopAppState;
  setLanguage(language: AppLanguage): DesktopAppState;
  setNotificationPreferences(preferences: Partial<NotificationPreferences>): DesktopAppState;
  setIntegratedTerminalShell(shell: string): DesktopAppState;
  setActiveView(view: AppView): DesktopAppState;
  setSidebarCollapsed(collapsed: boolean): DesktopAppState;

  addWorkspacePath(path: string): DesktopAppState;
  pickWorkspace(): DesktopAppState;
  selectWorkspace(workspaceId: string): DesktopAppState;
  renameWorkspace(workspaceId: string, displayName: string): DesktopAppState;
  removeWorkspace(workspaceId: string): DesktopAppState;
  reorderWorkspaces(workspaceIds: readonly string[]): DesktopAppState;
  syncCurrentWorkspace(): DesktopAppState;
  openWorkspaceInFinder(workspaceId: string): void;
  createWorktree(input: CreateWorktreeInput): DesktopAppState;
  removeWorktree(input: RemoveWorktreeInput): DesktopAppState;

  selectSession(ref: SessionRef): DesktopAppState;
  renameSession(ref: SessionRef, title: string): DesktopAppState;
  archiveSession(ref: SessionRef): DesktopAppState;
  unarchiveSession(ref: SessionRef): DesktopAppState;
  markSessionRead(ref: SessionRef): DesktopAppState;
  setSessionPinned(ref: SessionRef, pinned: boolean): DesktopAppState;
  reorderPinnedSessions(sessionKeys: readonly string[]): DesktopAppState;
  moveConversation(input: MoveConversationInput): DesktopAppState;
  createSession(input: { workspaceId: string; title?: string }): DesktopAppState;
  startThread(input: StartThreadInput): DesktopAppState;
  forkThread(input: ForkThreadInput): DesktopAppState;
  cancelCurrentRun(): DesktopAppState;
  getSessionTree(ref: SessionRef): SessionTree;
  navigateSessionTree(
    ref: SessionRef,
    targetId: string,
    options: SessionTreeNavigationOptions,
  ): { state: DesktopAppState; result: SessionTreeNavigationResult };
  sendChildThreadFollowUp(input: { childThreadId: string; text: string }): DesktopAppState;
  setChildSupervisionLoop(input: { childThreadId: string; gate: 'continue' | 'stop' }): DesktopAppState;
  respondToHostUiRequest(workspaceId: string, sessionId: string, response: HostUiResponse): DesktopAppState;

  pickComposerAttachments(): DesktopAppState;
  readClipboardImage(): ComposerImageAttachment | null;
  addComposerAttachments(attachments: readonly ComposerAttachment[]): DesktopAppState;
  removeComposerAttachment(attachmentId: string): DesktopAppState;
  editQueuedComposerMessage(messageId: string, currentDraft: string): DesktopAppState;
  cancelQueuedComposerEdit(): DesktopAppState;
  removeQueuedComposerMessage(messageId: string): DesktopAppState;
  steerQueuedComposerMessage(messageId: string): DesktopAppState;
  updateComposerDraft(draft: string): DesktopAppState;
  submitComposer(text: string, options?: SubmitComposerOptions): DesktopAppState;

  refreshRuntime(workspaceId: string): DesktopAppState;
  setModelSettingsScopeMode(mode: ModelSettingsScopeMode): DesktopAppState;
  setDefaultModel(workspaceId: string, provider: string, modelId: string): DesktopAppState;
  setDefaultThinkingLevel(workspaceId: string, thinkingLevel: string): DesktopAppState;
  setSessionModel(workspaceId: string, sessionId: string, provider: string, modelId: string): DesktopAppState;
  setSessionThinkingLevel(workspaceId: string, sessionId: string, thinkingLevel: string): DesktopAppState;
  loginProvider(workspaceId: string, providerId: string): DesktopAppState;
  logoutProvider(workspaceId: string, providerId: string): DesktopAppState;
  setProviderApiKey(workspaceId: string, providerId: string, apiKey: string): DesktopAppState;
  listCustomProviders(): readonly CustomProviderEntry[];
  setCustomProvider(workspaceId: string, input: CustomProviderInput): DesktopAppState;
  deleteCustomProvider(workspaceId: string, providerId: string): DesktopAppState;
  probeCustomProviderModels(input: ProviderProbeInput): ProviderProbeResult;
  setEnableSkillCommands(workspaceId: string, enabled: boolean): DesktopAppState;
  setScopedModelPatterns(workspaceId: string, patterns: readonly string[]): DesktopAppState;
  setSkillEnabled(workspaceId: string, filePath: string, enabled: boolean): DesktopAppState;
  setExtensionEnabled(workspaceId: string, extensionPath: string, enabled: boolean): DesktopAppState;
  openSkillInFinder(workspaceId: string, filePath: string): void;
  openExtensionInFinder(workspaceId: string, extensionPath: string): void;

  listWorkspaceFiles(workspaceId: string, options?: { force?: boolean }): readonly string[];
  listWorkspaceDirectory(workspaceId: string, folder: string): readonly WorkspaceDirectoryEntry[];
  previewWorkspaceFile(workspaceId: string, filePath: string): WorkspaceFilePreview;
  readWorkspaceFile(workspaceId: string, filePath: string): WorkspaceFileText;
  openWorkspaceFile(workspaceId: string, filePath: string, applicationId?: string): void;
  workspaceFileApplications(workspaceId: string, filePath: string): readonly FileApplication[];
  revealWorkspaceFile(workspaceId: string, filePath: string): void;
  getChangedFiles(workspaceId: string): ChangedFilesResult;
  getFileDiff(workspaceId: string, filePath: string): string;
  stageFile(workspaceId: string, filePath: string, sourcePath?: string): void;

  ensureTerminalPanel(workspaceId: string, terminalScopeId: string, size: TerminalSize): TerminalRootSnapshot;
  createTerminalSession(workspaceId: string, terminalScopeId: string, size: TerminalSize): TerminalRootSnapshot;
  setActiveTerminalSession(workspaceId: string, terminalScopeId: string, terminalId: string): TerminalRootSnapshot;
  writeTerminal(terminalId: string, data: string): void;
  resizeTerminal(terminalId: string, size: TerminalSize): void;
  restartTerminalSession(terminalId: string, size?: TerminalSize): TerminalRootSnapshot;
  closeTerminalSession(terminalId: string): TerminalRootSnapshot | null;
  setTerminalTitle(terminalId: string, title: string): void;
  setTerminalFocused(focused: boolean): void;

  getNotificationPermissionStatus(): NotificationPermissionStatus;
  requestNotificationPermission(): NotificationPermissionStatus;
  openSystemNotificationSettings(): void;
  getUpdateState(): UpdateState;
  updateAction(action: UpdateAction): UpdateState;

  toggleWindowMaximize(): void;
  openExternal(address: string): void;
  ping(): string;
}

/** How a request travels: most answer later, one answers before the page goes on, one answers nothing. */
export type RequestKind = 'reply' | 'sync' | 'oneWay';

/** The one list of requests. The type makes a request that is declared above and missing here an error. */
export const desktopRequests = {
  getState: 'reply',
  getSelectedTranscript: 'reply',
  getConfiguration: 'reply',
  updateConfiguration: 'reply',
  setProjectTrust: 'reply',
  openConfiguration: 'reply',
  getThemeMode: 'reply',
  getResolvedTheme: 'reply',
  setThemeMode: 'reply',
  setThemePresetId: 'reply',
  setEnableTransparency: 'reply',
  setLanguage: 'reply',
  setNotificationPreferences: 'reply',
  setIntegratedTerminalShell: 'reply',
  setActiveView: 'reply',
  setSidebarCollapsed: 'reply',
  addWorkspacePath: 'reply',
  pickWorkspace: 'reply',
  selectWorkspace: 'reply',
  renameWorkspace: 'reply',
  removeWorkspace: 'reply',
  reorderWorkspaces: 'reply',
  syncCurrentWorkspace: 'reply',
  openWorkspaceInFinder: 'reply',
  createWorktree: 'reply',
  removeWorktree: 'reply',
  selectSession: 'reply',
  renameSession: 'reply',
  archiveSession: 'reply',
  unarchiveSession: 'reply',
  markSessionRead: 'reply',
  setSessionPinned: 'reply',
  reorderPinnedSessions: 'reply',
  moveConversation: 'reply',
  createSession: 'reply',
  startThread: 'reply',
  forkThread: 'reply',
  cancelCurrentRun: 'reply',
  getSessionTree: 'reply',
  navigateSessionTree: 'reply',
  sendChildThreadFollowUp: 'reply',
  setChildSupervisionLoop: 'reply',
  respondToHostUiRequest: 'reply',
  pickComposerAttachments: 'reply',
  readClipboardImage: 'sync',
  addComposerAttachments: 'reply',
  removeComposerAttachment: 'reply',
  editQueuedComposerMessage: 'reply',
  cancelQueuedComposerEdit: 'reply',
  removeQueuedComposerMessage: 'reply',
  steerQueuedComposerMessage: 'reply',
  updateComposerDraft: 'reply',
  submitComposer: 'reply',
  refreshRuntime: 'reply',
  setModelSettingsScopeMode: 'reply',
  setDefaultModel: 'reply',
  setDefaultThinkingLevel: 'reply',
  setSessionModel: 'reply',
  setSessionThinkingLevel: 'reply',
  loginProvider: 'reply',
  logoutProvider: 'reply',
  setProviderApiKey: 'reply',
  listCustomProviders: 'reply',
  setCustomProvider: 'reply',
  deleteCustomProvider: 'reply',
  probeCustomProviderModels: 'reply',
  setEnableSkillCommands: 'reply',
  setScopedModelPatterns: 'reply',
  setSkillEnabled: 'reply',
  setExtensionEnabled: 'reply',
  openSkillInFinder: 'reply',
  openExtensionInFinder: 'reply',
  listWorkspaceFiles: 'reply',
  listWorkspaceDirectory: 'reply',
  previewWorkspaceFile: 'reply',
  readWorkspaceFile: 'reply',
  openWorkspaceFile: 'reply',
  workspaceFileApplications: 'reply',
  revealWorkspaceFile: 'reply',
  getChangedFiles: 'reply',
  getFileDiff: 'reply',
  stageFile: 'reply',
  ensureTerminalPanel: 'reply',
  createTerminalSession: 'reply',
  setActiveTerminalSession: 'reply',
  writeTerminal: 'reply',
  resizeTerminal: 'reply',
  restartTerminalSession: 'reply',
  closeTerminalSession: 'reply',
  setTerminalTitle: 'reply',
  setTerminalFocused: 'oneWay',
  getNotificationPermissionStatus: 'reply',
  requestNotificationPermission: 'reply',
  openSystemNotificationSettings: 'reply',
  getUpdateState: 'reply',
  updateAction: 'reply',
  toggleWindowMaximize: 'reply',
  openExternal: 'reply',
  ping: 'reply',
} as const satisfies Record<keyof DesktopRequests, RequestKind>;

/** What the main process tells a page unasked, by the name under which the page subscribes. */
export interface DesktopEvents {
  onStateChanged: DesktopAppState;
  onSelectedTranscriptChanged: SelectedTranscript | null;
  onCommand: DesktopCommand;
  onWorkspacePicked: string;
  onClipboardImagePasted: ComposerImageAttachment;
  onUpdateState: UpdateState;
  onThemeChanged: ResolvedTheme;
  onNotificationPermissionStatusChanged: NotificationPermissionStatus;
  onTerminalData: { terminalId: string; data: string };
  onTerminalExit: { terminalId: string; exitCode?: number; signal?: number };
  onTerminalError: { terminalId: string; message: string };
  /** The payload is the id of the flush that the page acknowledges when its draft is safe. */
  onComposerDraftFlushRequested: string;
}

export const desktopEvents = {
  onStateChanged: true,
  onSelectedTranscriptChanged: true,
  onCommand: true,
  onWorkspacePicked: true,
  onClipboardImagePasted: true,
  onUpdateState: true,
  onThemeChanged: true,
  onNotificationPermissionStatusChanged: true,
  onTerminalData: true,
  onTerminalExit: true,
  onTerminalError: true,
  onComposerDraftFlushRequested: true,
} as const satisfies Record<keyof DesktopEvents, true>;

export type Unsubscribe = () => void;

type Asked<Table> = {
  [Name in keyof Table]: Table[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

type Subscriptions<Events> = { [Name in keyof Events]: (listener: (payload: Events[Name]) => void) => Unsubscribe };

/** The object through which a page asks the main process for everything but cases. */
export type CorvelaneApp = Asked<Omit<DesktopRequests, 'readClipboardImage'>> &
  Omit<Subscriptions<DesktopEvents>, 'onComposerDraftFlushRequested'> & {
    readClipboardImage(): ComposerImageAttachment | null;
    /** The flush is acknowledged when what the listener returns has settled. */
    onComposerDraftFlushRequested(listener: () => void | Promise<void>): Unsubscribe;
    /** True when the firm's managed service chooses the models. */
    readonly managedModels: boolean;
    readonly platform: string;
    readonly versions: Readonly<Record<string, string>>;
    /** Where a dropped or chosen file lies on disk; empty when it has no place there. */
    getPathForFile(file: Blob & { readonly name: string }): Promise<string>;
  };

export type { Asked, Subscriptions };

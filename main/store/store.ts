import { join } from 'node:path';
import type {
  ComposerAttachment,
  ComposerDraftSyncSource,
  ForkThreadInput,
  QueuedComposerMessage,
  StartThreadInput,
  SubmitComposerOptions,
} from '../../common/composer.ts';
import type { ConfigurationSnapshot, ConfigurationUpdateInput } from '../../common/configuration.ts';
import type { CreateWorktreeInput, MoveConversationInput, RemoveWorktreeInput } from '../../common/desktop-requests.ts';
import type { CommandCompatibilityRecord } from '../../common/extension-ui.ts';
import type {
  CustomProviderEntry,
  CustomProviderInput,
  RuntimeSnapshot,
  SessionCommand,
  SessionConfig,
} from '../../common/runtime.ts';
import type {
  SessionTree,
  SessionTreeNavigationOptions,
  SessionTreeNavigationResult,
} from '../../common/session-tree.ts';
import {
  type AppLanguage,
  type AppView,
  createEmptyDesktopAppState,
  type DesktopAppState,
  type ModelSettingsScopeMode,
  type NotificationPreferences,
  type SessionRecord,
  type SessionRef,
  sessionKey,
  type ThemeMode,
  type ThemePresetId,
} from '../../common/state.ts';
import type { SelectedTranscript, SessionSchemaInfo } from '../../common/transcript.ts';
import type {
  CatalogWorkspace,
  HostUiResponse,
  LoginCallbacks,
  RuntimeDriver,
  SessionEvent,
  SessionQueuedMessage,
  SessionSnapshot,
  WorkspaceRef,
} from '../../runtime-driver/src/types.ts';
import * as threads from '../threads/index.ts';
import { type Changes, changed } from './changed.ts';
import * as compatibility from './command-compatibility.ts';
import * as composer from './composer-projections.ts';
import * as customProviders from './custom-providers.ts';
import * as configuration from './configuration.ts';
import * as errors from './errors.ts';
import * as extensionUi from './extension-ui.ts';
import * as focus from './focus-reconcile.ts';
import { JsonFileStore } from './json-file-store.ts';
import * as modelSettings from './model-settings.ts';
import * as persistence from './persistence.ts';
import * as pins from './pins-and-orders.ts';
import * as preferences from './preferences.ts';
import * as providers from './providers.ts';
import * as publishing from './publishing.ts';
import * as readMarks from './read-marks.ts';
import { type RefreshStateOptions, refreshState } from './rebuild.ts';
import * as runtimeUpdates from './runtime-updates.ts';
import * as selection from './selection.ts';
import { SerialQueues } from '../../base/serial-queues.ts';
import * as commands from './session-commands.ts';
import * as events from './session-events.ts';
import * as loading from './session-loading.ts';
import * as moves from './session-moves.ts';
import { type PendingAutoTitle, type QueuedComposerEditState, SessionStateMap } from './session-state.ts';
import * as sessionTree from './session-tree.ts';
import { startUp } from './start-up.ts';
import * as supervision from './supervision.ts';
import * as views from './window-views.ts';

export type { RefreshStateOptions } from './rebuild.ts';
export type { WindowView } from './window-views.ts';

/** What the store asks of a window: whether the user can see it, and is looking at it. */
export interface StoreWindow {
  isDestroyed(): boolean;
  isMinimized(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
}

export interface DesktopAppStoreOptions {
  driver: RuntimeDriver;
  userDataDir: string;
  /** Folders named at launch. */
  initialWorkspacePaths: readonly string[];
  /** What went wrong while older settings were taken over; shown with the configuration. */
  configurationDiagnostics?: readonly string[];
  defaultLanguage?: AppLanguage;
  /** The managed service that a configuration without an address means. */
  defaultServiceUrl?: string;
  /** Names the git branches that earlier releases made for worktrees. */
  oldBranchPrefixes?: readonly string[];
  /** The application's active window. */
  getWindow?: () => StoreWindow | undefined;
  /** True while another window still shows the session: its extension dialogs then stay open. */
  shouldKeepSessionDialogs?: (session: SessionRef) => boolean;
  /**
   * Runs an action in the queue of requests that change the store. Work that waits for a model runs outside that
   * queue and applies its result through this.
   */
  runQueued?: RunQueued;
}

type RunQueued = <Result>(action: () => Promise<Result>) => Promise<Result>;
export type StateListener = (state: DesktopAppState) => void;
export type SelectedTranscriptListener = (transcript: SelectedTranscript | null) => void;
export type SessionEventListener = (event: SessionEvent, state: DesktopAppState) => void | Promise<void>;
export type Unsubscribe = () => void;

/**
 * The one owner of the application state. It drives the runtime driver, keeps what is known of every session, and
 * tells its listeners about each change.
 *
 * The class only holds the fields and names the operations; each operation is a function that takes the store first,
 * in the file of its subject. `state` and every record in it are replaced, never changed in place, so whoever was
 * handed one may keep it.
 */
export class DesktopAppStore {
  state: DesktopAppState;
  readonly driver: RuntimeDriver;

  readonly listeners = new Set<StateListener>();
  readonly selectedTranscriptListeners = new Set<SelectedTranscriptListener>();
  readonly sessionEventListeners = new Set<SessionEventListener>();
  /** The highest revision that listeners have seen. */
  publishRevision = 1;

  /** The tail of the chain of rebuilds; it never rejects. */
  refreshStateQueue: Promise<unknown> = Promise.resolve();
  /** How many rebuilds run now: an event of an unknown session starts none of its own meanwhile. */
  refreshStateDepth = 0;

  readonly sessionState = new SessionStateMap();
  /** Session events, by the key under which the session was subscribed. */
  readonly sessionEventQueues = new SerialQueues();
  /** Changes of what waits in a session's queue of messages, by session key. */
  readonly queuedMessageChanges = new SerialQueues();
  /** The driver's last word on a session, by session key, while its event waits for its turn. */
  readonly waitingSnapshots = new Map<string, SessionSnapshot>();
  /** First readings of timelines that are under way. */
  readonly transcriptLoads = new Map<string, Promise<void>>();
  readonly sessionCommandRefreshers = new Map<string, { dirty: boolean }>();
  readonly sessionSchemaInfoCache = new Map<string, SessionSchemaInfo>();
  readonly sessionSchemaInfoInFlight = new Set<string>();
  readonly selectedTranscriptFileStats = new Map<string, { mtimeMs: number; size: number }>();

  /** Reconciles, by workspace id or a pseudo id. */
  readonly externalChangeQueues = new SerialQueues();
  /** The modification times last seen, in ms; -1 for a missing file. */
  readonly settingsFileMtimes = new Map<string, number>();
  readonly configurationWatchers = new Map<string, { close(): void }>();
  configurationWatchTimer: NodeJS.Timeout | undefined;
  readonly resourceConfigurationSignatures = new Map<string, string>();

  readonly runtimeByWorkspace = new Map<string, RuntimeSnapshot>();
  readonly extensionCommandCompatibilityByWorkspace = new Map<string, Map<string, CommandCompatibilityRecord>>();
  readonly pendingRuntimeCommandsBySession = new Map<string, compatibility.PendingRuntimeCommand>();
  readonly reportedCompatibilityIssuesBySession = new Map<string, Set<string>>();
  readonly extensionDialogTimeoutTimers = new Map<string, NodeJS.Timeout>();

  readonly defaultLanguage: AppLanguage;
  readonly defaultServiceUrl: string;
  readonly userDataDir: string;
  readonly uiStateFilePath: string;
  readonly worktreeRoot: string;
  readonly attachmentStore: JsonFileStore;
  readonly worktreeManager: threads.GitWorktreeManager;
  readonly configurationDiagnostics: readonly string[];
  readonly initialWorkspacePaths: readonly string[];
  readonly getWindow: () => StoreWindow | undefined;
  readonly shouldKeepSessionDialogs: (session: SessionRef) => boolean;
  readonly runQueued: RunQueued;

  /** The session whose draft an extension set last. */
  composerDraftSyncTarget: SessionRef | undefined;
  /** The highest draft nonce handed out. */
  composerDraftProjectionNonce = 0;
  readonly uiStateWriter = new persistence.UiStateWriter();
  orchestrationSupervisionTimer: NodeJS.Timeout | undefined;
  scheduledOrchestrationSupervisionRunAt: string | undefined;
  /** The selection restored at start-up: being shown does not make it viewed until the user selects it. */
  readonly restoredSelectedSessionKeysAwaitingSelection = new Set<string>();
  /** Rises with every selection; a load that began under an older one changes nothing. */
  selectionEpoch = 0;

  private initialization: Promise<void> | undefined;

  /** Starts nothing and writes nothing: that begins with `initialize`. */
  constructor(options: DesktopAppStoreOptions) {
    this.driver = options.driver;
    this.userDataDir = options.userDataDir;
    this.configurationDiagnostics = options.configurationDiagnostics ?? [];
    this.state = createEmptyDesktopAppState(options.defaultLanguage);
    this.defaultLanguage = this.state.language;
    this.defaultServiceUrl = options.defaultServiceUrl ?? '';
    this.worktreeManager = new threads.GitWorktreeManager(options.driver.worktrees, options.oldBranchPrefixes);
    this.worktreeRoot = join(options.userDataDir, 'worktrees');
    this.uiStateFilePath = join(options.userDataDir, 'ui-state.json');
    this.attachmentStore = new JsonFileStore(options.userDataDir, 'attachments');
    this.initialWorkspacePaths = options.initialWorkspacePaths;
    this.getWindow = options.getWindow ?? (() => undefined);
    this.shouldKeepSessionDialogs = options.shouldKeepSessionDialogs ?? (() => false);
    this.runQueued = options.runQueued ?? ((action) => action());
  }

  /** The first call starts the application's state; every call waits for that one start. It never fails. */
  initialize(): Promise<void> {
    this.initialization ??= startUp(this);
    return this.initialization;
  }

  // Reading

  async getState(): Promise<DesktopAppState> {
    await this.initialize();
    return this.state;
  }

  async getStateForView(view: views.WindowView): Promise<DesktopAppState> {
    await this.initialize();
    return this.projectStateForView(view);
  }

  getSelectedTranscript(): Promise<SelectedTranscript | null> {
    return publishing.getSelectedTranscript(this);
  }

  getSelectedTranscriptForView(view: views.WindowView): Promise<SelectedTranscript | null> {
    return publishing.getSelectedTranscriptForView(this, view);
  }

  getWorkspacePath(workspaceId: string): string | undefined {
    return this.state.workspaces.find((workspace) => workspace.id === workspaceId)?.path;
  }

  /** The path itself, when a loaded skill of the workspace lies there: only such a path is opened for a page. */
  getSkillFilePath(workspaceId: string, filePath: string): string | undefined {
    return this.runtimeByWorkspace.get(workspaceId)?.skills.find((skill) => skill.filePath === filePath)?.filePath;
  }

  getExtensionFilePath(workspaceId: string, filePath: string): string | undefined {
    return this.runtimeByWorkspace.get(workspaceId)?.extensions.find((extension) => extension.path === filePath)?.path;
  }

  selectedSessionRef(): SessionRef | undefined {
    const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = this.state;
    return workspaceId && sessionId ? { workspaceId, sessionId } : undefined;
  }

  /** Empty when no session is selected. */
  currentSelectedSessionKey(): string {
    const selected = this.selectedSessionRef();
    return selected ? sessionKey(selected) : '';
  }

  /** Whatever view is shown. */
  isSelectedSession(session: SessionRef): boolean {
    const { selectedWorkspaceId, selectedSessionId } = this.state;
    return selectedWorkspaceId === session.workspaceId && selectedSessionId === session.sessionId;
  }

  findSessionRecord(session: SessionRef): SessionRecord | undefined {
    return this.state.workspaces
      .find((workspace) => workspace.id === session.workspaceId)
      ?.sessions.find((record) => record.id === session.sessionId);
  }

  selectedSessionRefForView(view: views.WindowView): SessionRef | undefined {
    return views.selectedSessionRefForView(this, view);
  }

  // Changing

  /** Replaces the state by a changed copy of the next revision. A field given as `undefined` is taken away. */
  changeState(changes: Changes<DesktopAppState>): void {
    this.state = changed(this.state, { ...changes, revision: this.state.revision + 1 });
  }

  async saveAndEmit(changes: Changes<DesktopAppState>): Promise<DesktopAppState> {
    this.changeState(changes);
    await this.persistUiState();
    return this.emit();
  }

  // Publishing

  subscribe(listener: StateListener): Unsubscribe {
    return publishing.subscribe(this, listener);
  }

  subscribeToSelectedTranscript(listener: SelectedTranscriptListener): Unsubscribe {
    return publishing.subscribeToSelectedTranscript(this, listener);
  }

  subscribeToSessionEvents(listener: SessionEventListener): Unsubscribe {
    return publishing.subscribeToSessionEvents(this, listener);
  }

  emit(): DesktopAppState {
    return publishing.emit(this);
  }

  publishSelectedTranscript(): void {
    publishing.publishSelectedTranscript(this);
  }

  publishSelectedTranscriptFor(session: SessionRef): void {
    publishing.publishSelectedTranscriptFor(this, session);
  }

  emitSessionEvent(event: SessionEvent, state: DesktopAppState): Promise<void> {
    return publishing.emitSessionEvent(this, event, state);
  }

  // Errors

  withError(error: unknown): Promise<DesktopAppState> {
    return errors.withError(this, error);
  }

  withSessionError(session: SessionRef, error: unknown): Promise<DesktopAppState> {
    return errors.withSessionError(this, session, error);
  }

  /** Store actions run in it: a page gets a state that tells the error, not a failed request. */
  withErrorHandling(action: () => Promise<DesktopAppState>): Promise<DesktopAppState> {
    return errors.withErrorHandling(this, action);
  }

  clearSessionError(session: SessionRef): void {
    this.sessionState.sessionErrorsBySession.delete(sessionKey(session));
  }

  // Rebuilding and loading

  refreshState(options: RefreshStateOptions = {}): Promise<DesktopAppState> {
    return refreshState(this, options);
  }

  ensureSessionReady(session: SessionRef): Promise<void> {
    return loading.ensureSessionReady(this, session);
  }

  ensureSessionSubscription(session: SessionRef): Promise<void> {
    return loading.ensureSessionSubscription(this, session);
  }

  ensureSessionSubscribed(session: SessionRef): void {
    events.ensureSessionSubscribed(this, session);
  }

  ensureTranscriptLoaded(session: SessionRef): Promise<void> {
    return loading.ensureTranscriptLoaded(this, session);
  }

  reloadTranscriptFromDriver(session: SessionRef): Promise<void> {
    return loading.reloadTranscriptFromDriver(this, session);
  }

  ensureComposerAttachmentsLoaded(session: SessionRef): Promise<void> {
    return loading.ensureComposerAttachmentsLoaded(this, session);
  }

  ensureRuntimeLoaded(workspaceId: string, catalog?: readonly CatalogWorkspace[]): Promise<void> {
    return loading.ensureRuntimeLoaded(this, workspaceId, catalog);
  }

  // Saving

  /** Saves now what the application remembers between runs. */
  persistUiState(): Promise<void> {
    return persistence.persistUiState(this);
  }

  schedulePersistUiState(): void {
    persistence.schedulePersistUiState(this);
  }

  persistComposerAttachments(key: string, attachments: readonly ComposerAttachment[]): Promise<void> {
    return persistence.persistComposerAttachments(this, key, attachments);
  }

  async flushPersistence(): Promise<void> {
    await this.initialize();
    await this.persistUiState();
  }

  // Selection and window views

  selectSessionFast(target: SessionRef): Promise<DesktopAppState> {
    return selection.selectSessionFast(this, target);
  }

  projectStateForView(
    view: views.WindowView,
    state: DesktopAppState = this.state,
    previousView?: views.WindowView,
  ): DesktopAppState {
    return views.projectStateForView(this, view, state, previousView);
  }

  setActiveView(activeView: AppView): Promise<DesktopAppState> {
    return selection.setActiveView(this, activeView);
  }

  setSidebarCollapsed(collapsed: boolean): Promise<DesktopAppState> {
    return selection.setSidebarCollapsed(this, collapsed);
  }

  handleWindowActivation(): void {
    selection.handleWindowActivation(this);
  }

  syncDerivedSessionState(state: DesktopAppState, session: SessionRef): DesktopAppState {
    return selection.syncDerivedSessionState(this, state, session);
  }

  markSessionRead(target: SessionRef): Promise<DesktopAppState> {
    return readMarks.markSessionRead(this, target);
  }

  setSessionPinned(target: SessionRef, pinned: boolean): Promise<DesktopAppState> {
    return pins.setSessionPinned(this, target, pinned);
  }

  /** The order is one of session keys. */
  reorderPinnedSessions(order: readonly string[]): Promise<DesktopAppState> {
    return pins.reorderPinnedSessions(this, order);
  }

  reorderWorkspaces(order: readonly string[]): Promise<DesktopAppState> {
    return pins.reorderWorkspaces(this, order);
  }

  getSessionTree(target: SessionRef): Promise<SessionTree> {
    return sessionTree.getSessionTree(this, target);
  }

  /** May wait for a model's summary, so it runs outside the request queue; its result is applied inside. */
  moveInSessionTree(
    target: SessionRef,
    entryId: string,
    options: SessionTreeNavigationOptions,
  ): Promise<SessionTreeNavigationResult> {
    return sessionTree.moveInSessionTree(this, target, entryId, options);
  }

  applySessionTreeMove(
    target: SessionRef,
    result: SessionTreeNavigationResult,
  ): Promise<{ state: DesktopAppState; result: SessionTreeNavigationResult }> {
    return sessionTree.applySessionTreeMove(this, target, result);
  }

  // Session events

  /** For automation: applies an event as if the driver had sent it, past the session's queue. */
  async emitTestSessionEvent(event: SessionEvent): Promise<void> {
    await this.initialize();
    await events.handleSessionEvent(this, event);
  }

  migrateMovedSessionState(source: SessionRef, target: SessionRef): Promise<void> {
    return moves.migrateMovedSessionState(this, source, target);
  }

  prepareSessionMove(session: SessionRef): Promise<void> {
    return moves.prepareSessionMove(this, session);
  }

  // The composer of a session

  allocateComposerDraftSyncNonce(base?: number): number {
    return composer.allocateComposerDraftSyncNonce(this, base);
  }

  resolveComposerDraft(workspaceId: string, sessionId: string, draft?: string): string {
    return composer.resolveComposerDraft(this, workspaceId, sessionId, draft);
  }

  resolveComposerDraftSync(
    workspaceId: string,
    sessionId: string,
    options: RefreshStateOptions,
  ): { source: ComposerDraftSyncSource; nonce: number } {
    return composer.resolveComposerDraftSync(this, workspaceId, sessionId, options);
  }

  resolveComposerAttachments(workspaceId: string, sessionId: string): readonly ComposerAttachment[] {
    return composer.resolveComposerAttachments(this, workspaceId, sessionId);
  }

  resolveQueuedComposerMessages(workspaceId: string, sessionId: string): readonly QueuedComposerMessage[] {
    return composer.resolveQueuedComposerMessages(this, workspaceId, sessionId);
  }

  resolveEditingQueuedMessageId(workspaceId: string, sessionId: string): string | undefined {
    return composer.resolveEditingQueuedMessageId(this, workspaceId, sessionId);
  }

  resolveSelectedSessionError(workspaceId: string, sessionId: string, clear = false): string | undefined {
    return composer.resolveSelectedSessionError(this, workspaceId, sessionId, clear);
  }

  updateQueuedComposerMessages(session: SessionRef, messages: readonly SessionQueuedMessage[] | undefined): void {
    this.sessionState.updateQueuedComposerMessages(sessionKey(session), messages);
  }

  getQueuedComposerMessages(session: SessionRef): readonly QueuedComposerMessage[] {
    return this.sessionState.queuedComposerMessagesBySession.get(sessionKey(session)) ?? [];
  }

  setQueuedComposerEditState(session: SessionRef, edit: QueuedComposerEditState | undefined): void {
    const edits = this.sessionState.queuedComposerEditsBySession;
    if (edit) edits.set(sessionKey(session), edit);
    else edits.delete(sessionKey(session));
  }

  getQueuedComposerEditState(session: SessionRef): QueuedComposerEditState | undefined {
    return this.sessionState.queuedComposerEditsBySession.get(sessionKey(session));
  }

  /** Keeps only a configuration that says something. */
  updateSessionConfig(session: SessionRef, config: SessionConfig | undefined): void {
    const configs = this.sessionState.sessionConfigBySession;
    if (config?.provider || config?.modelId || config?.thinkingLevel) configs.set(sessionKey(session), config);
    else configs.delete(sessionKey(session));
  }

  setPendingAutoTitle(session: SessionRef, title: PendingAutoTitle): void {
    this.clearPendingAutoTitle(session);
    this.sessionState.pendingAutoTitleBySession.set(sessionKey(session), title);
  }

  getPendingAutoTitle(session: SessionRef): PendingAutoTitle | undefined {
    return this.sessionState.pendingAutoTitleBySession.get(sessionKey(session));
  }

  clearPendingAutoTitle(session: SessionRef): void {
    const pending = this.getPendingAutoTitle(session);
    this.sessionState.pendingAutoTitleBySession.delete(sessionKey(session));
    pending?.cancel();
  }

  // Extensions and commands

  respondToHostUiRequest(session: SessionRef, response: HostUiResponse): Promise<DesktopAppState> {
    return extensionUi.respondToHostUiRequest(this, session, response);
  }

  cancelPendingDialogsForSession(session: SessionRef, options?: { force?: boolean }): Promise<void> {
    return extensionUi.cancelPendingDialogsForSession(this, session, options);
  }

  cancelPendingDialogsWithoutVisibleWindow(isShown: (session: SessionRef) => boolean): Promise<void> {
    return extensionUi.cancelPendingDialogsWithoutVisibleWindow(this, isShown);
  }

  clearExtensionUiForSession(session: SessionRef): void {
    extensionUi.clearExtensionUiForSession(this, session);
  }

  refreshSessionCommands(session: SessionRef): Promise<void> {
    return commands.refreshSessionCommands(this, session);
  }

  refreshSessionCommandsForWorkspace(workspaceId: string): Promise<void> {
    return commands.refreshSessionCommandsForWorkspace(this, workspaceId);
  }

  reloadSessionsForWorkspace(workspaceId: string): Promise<void> {
    return commands.reloadSessionsForWorkspace(this, workspaceId);
  }

  getLearnedRuntimeCommandCompatibility(
    workspaceId: string,
    command: SessionCommand,
  ): CommandCompatibilityRecord | undefined {
    return compatibility.getLearnedCommandCompatibility(
      this.extensionCommandCompatibilityByWorkspace,
      workspaceId,
      command,
    );
  }

  beginRuntimeCommandExecution(session: SessionRef, command: SessionCommand): void {
    this.pendingRuntimeCommandsBySession.set(sessionKey(session), { command });
  }

  finishRuntimeCommandExecution(
    session: SessionRef,
    outcome: 'completed' | 'failed',
    timestamp?: string,
  ): compatibility.PendingRuntimeCommand | undefined {
    return compatibility.finishRuntimeCommandExecution(this, session, outcome, timestamp);
  }

  // Preferences and configuration

  setNotificationPreferences(changes: Partial<NotificationPreferences>): Promise<DesktopAppState> {
    return preferences.setNotificationPreferences(this, changes);
  }

  setIntegratedTerminalShell(shell: string): Promise<DesktopAppState> {
    return preferences.setIntegratedTerminalShell(this, shell);
  }

  setLanguage(language: AppLanguage): Promise<DesktopAppState> {
    return preferences.setLanguage(this, language);
  }

  setEnableTransparency(enabled: boolean): Promise<DesktopAppState> {
    return preferences.setEnableTransparency(this, enabled);
  }

  setThemeMode(mode: ThemeMode): Promise<DesktopAppState> {
    return preferences.setThemeMode(this, mode);
  }

  setThemePresetId(presetId: ThemePresetId): Promise<DesktopAppState> {
    return preferences.setThemePresetId(this, presetId);
  }

  /** Stands for the user's own settings wherever the driver wants a workspace. */
  userSettingsWorkspace(): WorkspaceRef {
    return configuration.userSettingsWorkspace(this);
  }

  workspaceRefFromState(workspaceId: string): WorkspaceRef | undefined {
    return configuration.workspaceRefFromState(this.state, workspaceId);
  }

  getConfiguration(workspaceId?: string): Promise<ConfigurationSnapshot> {
    return configuration.getConfiguration(this, workspaceId);
  }

  updateConfiguration(input: ConfigurationUpdateInput): Promise<DesktopAppState> {
    return configuration.updateConfiguration(this, input);
  }

  setProjectTrust(workspaceId: string, trusted: boolean): Promise<DesktopAppState> {
    return configuration.setProjectTrust(this, workspaceId, trusted);
  }

  reloadConfiguration(reloadAllSessions = false): Promise<DesktopAppState> {
    return configuration.reloadConfiguration(this, reloadAllSessions);
  }

  refreshRuntime(_workspaceId: string): Promise<DesktopAppState> {
    return configuration.refreshRuntime(this);
  }

  /** Notes the settings files as they are now, so that the application's own write is not taken for an outside edit. */
  recordSettingsSelfWrite(): Promise<void> {
    return focus.recordSettingsSelfWrite(this);
  }

  // Models, skills and providers

  setModelSettingsScopeMode(mode: ModelSettingsScopeMode): Promise<DesktopAppState> {
    return this.updateConfiguration({ scope: 'user', patch: { model: { settings_scope: mode } } });
  }

  setSessionModel(session: SessionRef, provider: string, modelId: string): Promise<DesktopAppState> {
    return modelSettings.setSessionModel(this, session, provider, modelId);
  }

  setSessionThinkingLevel(session: SessionRef, level: string): Promise<DesktopAppState> {
    return modelSettings.setSessionThinkingLevel(this, session, level);
  }

  setDefaultModel(workspaceId: string, provider: string, modelId: string): Promise<DesktopAppState> {
    return modelSettings.setDefaultModel(this, workspaceId, provider, modelId);
  }

  setDefaultThinkingLevel(workspaceId: string, level: string): Promise<DesktopAppState> {
    return modelSettings.setDefaultThinkingLevel(this, workspaceId, level);
  }

  setScopedModelPatterns(workspaceId: string, patterns: readonly string[]): Promise<DesktopAppState> {
    return modelSettings.setScopedModelPatterns(this, workspaceId, patterns);
  }

  /** The model and thinking level with which a new session of the workspace starts. */
  buildCreateSessionOptions(workspaceId: string): Promise<modelSettings.CreateSessionOptions | undefined> {
    return modelSettings.buildCreateSessionOptions(this, workspaceId);
  }

  setEnableSkillCommands(workspaceId: string, enabled: boolean): Promise<DesktopAppState> {
    return runtimeUpdates.setEnableSkillCommands(this, workspaceId, enabled);
  }

  setSkillEnabled(workspaceId: string, filePath: string, enabled: boolean): Promise<DesktopAppState> {
    return runtimeUpdates.setSkillEnabled(this, workspaceId, filePath, enabled);
  }

  setExtensionEnabled(workspaceId: string, path: string, enabled: boolean): Promise<DesktopAppState> {
    return runtimeUpdates.setExtensionEnabled(this, workspaceId, path, enabled);
  }

  /** May wait for the user for minutes: never inside the request queue. */
  loginProvider(workspaceId: string, providerId: string, callbacks: LoginCallbacks): Promise<DesktopAppState> {
    return providers.loginProvider(this, workspaceId, providerId, callbacks);
  }

  logoutProvider(workspaceId: string, providerId: string): Promise<DesktopAppState> {
    return providers.logoutProvider(this, workspaceId, providerId);
  }

  setProviderApiKey(workspaceId: string, providerId: string, apiKey: string): Promise<DesktopAppState> {
    return providers.setProviderApiKey(this, workspaceId, providerId, apiKey);
  }

  listCustomProviders(): Promise<readonly CustomProviderEntry[]> {
    return customProviders.listCustomProviders(this);
  }

  setCustomProvider(workspaceId: string, input: CustomProviderInput): Promise<DesktopAppState> {
    return customProviders.setCustomProvider(this, workspaceId, input);
  }

  deleteCustomProvider(workspaceId: string, providerId: string): Promise<DesktopAppState> {
    return customProviders.deleteCustomProvider(this, workspaceId, providerId);
  }

  // Projects and threads

  addWorkspace(path: string): Promise<DesktopAppState> {
    return threads.addWorkspace(this, path);
  }

  renameWorkspace(workspaceId: string, name: string): Promise<DesktopAppState> {
    return threads.renameWorkspace(this, workspaceId, name);
  }

  removeWorkspace(workspaceId: string): Promise<DesktopAppState> {
    return threads.removeWorkspace(this, workspaceId);
  }

  selectWorkspace(workspaceId: string): Promise<DesktopAppState> {
    return threads.selectWorkspace(this, workspaceId);
  }

  syncCurrentWorkspace(): Promise<DesktopAppState> {
    return threads.syncCurrentWorkspace(this);
  }

  createWorktree(input: CreateWorktreeInput): Promise<DesktopAppState> {
    return threads.createWorktree(this, input);
  }

  removeWorktree(input: RemoveWorktreeInput): Promise<DesktopAppState> {
    return threads.removeWorktree(this, input);
  }

  createSession(input: { workspaceId: string; title?: string }): Promise<DesktopAppState> {
    return threads.createSession(this, input);
  }

  selectSession(target: SessionRef): Promise<DesktopAppState> {
    return threads.selectSession(this, target);
  }

  renameSession(target: SessionRef, title: string): Promise<DesktopAppState> {
    return threads.renameSession(this, target, title);
  }

  archiveSession(target: SessionRef): Promise<DesktopAppState> {
    return threads.archiveSession(this, target);
  }

  unarchiveSession(target: SessionRef): Promise<DesktopAppState> {
    return threads.unarchiveSession(this, target);
  }

  moveConversation(input: MoveConversationInput): Promise<DesktopAppState> {
    return threads.moveConversation(this, input);
  }

  startThread(input: StartThreadInput): Promise<DesktopAppState> {
    return threads.startThread(this, input);
  }

  forkThread(input: ForkThreadInput): Promise<DesktopAppState> {
    return threads.forkThread(this, input);
  }

  // Saying something

  updateComposerDraft(draft: string): Promise<DesktopAppState> {
    return threads.updateComposerDraft(this, draft);
  }

  addComposerAttachments(attachments: readonly ComposerAttachment[]): Promise<DesktopAppState> {
    return threads.addComposerAttachments(this, attachments);
  }

  removeComposerAttachment(attachmentId: string): Promise<DesktopAppState> {
    return threads.removeComposerAttachment(this, attachmentId);
  }

  submitComposer(text: string, options: SubmitComposerOptions = {}): Promise<DesktopAppState> {
    return threads.submitComposer(this, text, options);
  }

  editQueuedComposerMessage(messageId: string, currentDraft?: string): Promise<DesktopAppState> {
    return threads.editQueuedComposerMessage(this, messageId, currentDraft);
  }

  cancelQueuedComposerEdit(): Promise<DesktopAppState> {
    return threads.cancelQueuedComposerEdit(this);
  }

  removeQueuedComposerMessage(messageId: string): Promise<DesktopAppState> {
    return threads.removeQueuedComposerMessage(this, messageId);
  }

  steerQueuedComposerMessage(messageId: string): Promise<DesktopAppState> {
    return threads.steerQueuedComposerMessage(this, messageId);
  }

  /** Ends the run of the selected session and, before it, those of its child threads. */
  async cancelCurrentRun(): Promise<DesktopAppState> {
    const selected = this.selectedSessionRef();
    if (selected) await threads.cancelChildRunsForParent(this, selected);
    return threads.cancelCurrentRun(this);
  }

  // Child threads

  async sendChildThreadFollowUp(input: { childThreadId: string; text: string }): Promise<DesktopAppState> {
    const state = await threads.sendChildThreadFollowUp(this, input);
    this.scheduleOrchestrationSupervision();
    return state;
  }

  async setChildSupervisionLoop(input: { childThreadId: string; gate: 'continue' | 'stop' }): Promise<DesktopAppState> {
    const state = await threads.setChildSupervisionLoopGate(this, input);
    this.scheduleOrchestrationSupervision();
    return state;
  }

  scheduleOrchestrationSupervision(): void {
    supervision.scheduleOrchestrationSupervision(this);
  }

  runOrchestrationSupervisionTick(): Promise<void> {
    return supervision.runOrchestrationSupervisionTick(this);
  }
}

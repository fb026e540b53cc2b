/** What a program that uses the driver sees. Times are ISO texts, every list is in display order. */

import type {
  FailureHelp,
  CustomProviderEntry,
  CustomProviderInput,
  ExtensionDialogRequest,
  ExtensionWidget,
  HostUiResponse,
  ModelSettingsSnapshot,
  RuntimeModel,
  RuntimeSnapshot,
  SessionAttachment,
  SessionCommand,
  SessionConfig,
  SessionRef,
  SessionTree,
  SessionTreeNavigationResult,
  WorkspaceRef,
} from './records.ts';

export type * from './records.ts';

export function sessionKey(ref: SessionRef): string {
  return `${ref.workspaceId}:${ref.sessionId}`;
}

export interface CatalogWorkspace {
  workspaceId: string;
  path: string;
  displayName: string;
  lastOpenedAt: string;
  sortOrder?: number;
}

export interface CatalogSession {
  sessionRef: SessionRef;
  workspaceId: string;
  title: string;
  updatedAt: string;
  archivedAt?: string;
  previewSnippet?: string;
  status: string;
}

/** One checkout of a repository. */
export interface WorktreeCatalogEntry {
  /** The canonical path of the checkout. */
  worktreeId: string;
  /** The workspace that owns the repository's entries. */
  workspaceId: string;
  path: string;
  displayName: string;
  kind: 'primary' | 'linked';
  status: 'ready' | 'missing';
  headSha?: string;
  branchName?: string;
  createdAt: string;
  updatedAt: string;
  pinned?: boolean;
}

export interface WorktreeCatalog {
  listWorktrees(workspaceId?: string): Promise<{ worktrees: WorktreeCatalogEntry[] }>;
  replaceWorkspaceWorktrees(workspaceId: string, entries: readonly WorktreeCatalogEntry[]): Promise<void>;
  upsertWorktree(entry: WorktreeCatalogEntry): Promise<void>;
  getWorktree(worktreeId: string): Promise<WorktreeCatalogEntry | undefined>;
}

export interface SessionQueuedMessage {
  id: string;
  mode: 'followUp' | 'steer';
  text: string;
  attachments?: readonly SessionAttachment[];
  fromAgent?: true;
  createdAt: string;
  updatedAt: string;
}

export interface SessionSnapshot {
  ref: SessionRef;
  status: string;
  runningRunId?: string;
  updatedAt: string;
  title: string;
  archivedAt?: string;
  preview?: string;
  config?: SessionConfig;
  /** Always the whole queue: who receives a snapshot without it has an empty queue. */
  queuedMessages?: readonly SessionQueuedMessage[];
}

export interface UserMessageInput {
  text: string;
  attachments?: readonly SessionAttachment[];
  /** The agent of another thread wrote it, and agents write Markdown. */
  fromAgent?: true;
}

export type DriverTranscriptItem =
  | {
      kind: 'message';
      id: string;
      role: 'user' | 'assistant' | 'branchSummary' | 'compactionSummary';
      text: string;
      attachments?: readonly SessionAttachment[];
      fromAgent?: true;
      createdAt: string;
    }
  | {
      kind: 'tool';
      callId: string;
      toolName: string;
      status: 'running' | 'success' | 'error';
      input?: unknown;
      output?: unknown;
      createdAt: string;
    }
  /** How a run ended that gave no answer, so that a thread opened days later still says why. */
  | { kind: 'activity'; id: string; label: string; tone?: 'error'; help?: FailureHelp; createdAt: string };

/** What an extension asks of the window that shows its session. */
export type HostUiRequest =
  | { kind: 'reset' }
  | { kind: 'editorText'; text: string }
  /** What `passes` is only true until the agent goes on. */
  | { kind: 'notify'; message: string; passes?: true }
  | { kind: 'status'; key: string; text?: string }
  | { kind: 'widget'; key: string; lines?: readonly string[]; placement: ExtensionWidget['placement'] }
  | { kind: 'title'; title: string }
  | ExtensionDialogRequest;

export interface ExtensionCompatibilityIssue {
  capability: string;
  extensionPath?: string;
  eventName?: string;
  message: string;
}

export interface RunFailure {
  message: string;
  code?: string;
  help?: FailureHelp;
}

export type SessionEvent = { sessionRef: SessionRef; timestamp: string } & (
  | { type: 'sessionOpened'; snapshot: SessionSnapshot }
  /** `changedElsewhere`: another program has written to the thread, whose transcript must be read anew. */
  | { type: 'sessionUpdated'; snapshot: SessionSnapshot; changedElsewhere?: true }
  | {
      type: 'queuedMessageStarted';
      message: Pick<SessionQueuedMessage, 'id' | 'text' | 'createdAt' | 'attachments' | 'fromAgent'>;
    }
  | { type: 'assistantDelta'; text: string }
  /** An extension changed the message that was just streamed: this is its whole text now. */
  | { type: 'assistantReplaced'; text: string }
  | { type: 'toolStarted'; callId: string; toolName: string; input?: unknown }
  | { type: 'toolUpdated'; callId: string; text?: string; progress?: number }
  | { type: 'toolFinished'; callId: string; success: boolean; output?: unknown }
  | { type: 'runCompleted'; snapshot: SessionSnapshot; runId?: string; isCancelled?: boolean }
  /** After a refusal the message has not been taken: it was never part of the conversation. */
  | { type: 'runFailed'; error: RunFailure; isRefusal?: true }
  | { type: 'sessionClosed'; reason?: string }
  | { type: 'hostUiRequest'; request: HostUiRequest }
  | { type: 'extensionCompatibilityIssue'; issue: ExtensionCompatibilityIssue }
);

export type SessionEventListener = (event: SessionEvent) => void;

export interface ForkOptions {
  targetWorkspace: WorkspaceRef;
  sourceMessageId?: string;
  sourceMessageIndex?: number;
  userMessageIndex?: number;
  position?: 'before' | 'after';
}

export interface LoginCallbacks {
  onAuth(request: { url: string; instructions?: string }): Promise<void>;
  /** Rejects with "Login cancelled." when the user gives up. */
  onPrompt(request: { message: string; placeholder?: string; allowEmpty?: boolean }): Promise<string>;
}

/** Settings, models, skills and extensions of one workspace, or of the user when the workspace is the configuration home. */
export interface RuntimeSupervisor {
  /** Cached: cheap enough to ask for on every rebuild. */
  getRuntimeSnapshot(workspace: WorkspaceRef): Promise<RuntimeSnapshot>;
  refreshRuntime(workspace: WorkspaceRef): Promise<RuntimeSnapshot>;
  /** Tells when snapshots changed by themselves: a model server on this computer was started, a provider's list arrived. */
  onChange?(listener: () => void): () => void;
  /** The user-level settings that apply where no project has its own. */
  getModelSettings(userSettings: WorkspaceRef): Promise<ModelSettingsSnapshot>;

  // Each of these writes its file and answers a new snapshot.
  setDefaultModel(workspace: WorkspaceRef, model: { provider: string; modelId: string }): Promise<RuntimeSnapshot>;
  setProjectDefaultModel(
    workspace: WorkspaceRef,
    model: { provider: string; modelId: string },
  ): Promise<RuntimeSnapshot>;
  setDefaultThinkingLevel(workspace: WorkspaceRef, level: string): Promise<RuntimeSnapshot>;
  setProjectDefaultThinkingLevel(workspace: WorkspaceRef, level: string): Promise<RuntimeSnapshot>;
  setScopedModelPatterns(workspace: WorkspaceRef, patterns: readonly string[]): Promise<RuntimeSnapshot>;
  setProjectScopedModelPatterns(workspace: WorkspaceRef, patterns: readonly string[]): Promise<RuntimeSnapshot>;
  setEnableSkillCommands(workspace: WorkspaceRef, enabled: boolean): Promise<RuntimeSnapshot>;
  setSkillEnabled(workspace: WorkspaceRef, filePath: string, enabled: boolean): Promise<RuntimeSnapshot>;
  setExtensionEnabled(workspace: WorkspaceRef, path: string, enabled: boolean): Promise<RuntimeSnapshot>;
  login(workspace: WorkspaceRef, providerId: string, callbacks: LoginCallbacks): Promise<RuntimeSnapshot>;
  logout(workspace: WorkspaceRef, providerId: string): Promise<RuntimeSnapshot>;
  setProviderApiKey(workspace: WorkspaceRef, providerId: string, apiKey: string): Promise<RuntimeSnapshot>;
  setCustomProvider(workspace: WorkspaceRef, input: CustomProviderInput): Promise<RuntimeSnapshot>;
  deleteCustomProvider(workspace: WorkspaceRef, providerId: string): Promise<RuntimeSnapshot>;
  listCustomProviders(): readonly CustomProviderEntry[];

  /** For the one request that lists an endpoint's models. Never hand the answer to a page. */
  resolveProviderApiKey(providerId: string): string | undefined;

  getProjectTrust(workspace: WorkspaceRef): { trusted: boolean; requiresDecision: boolean };
  isProjectTrusted(workspace: Pick<WorkspaceRef, 'path'>): boolean;
  setProjectTrust(workspace: WorkspaceRef, trusted: boolean): Promise<void>;
}

export type ConfigurationTable = { readonly [key: string]: unknown };

export interface ConfigurationReading {
  values: ConfigurationTable;
  userValues: ConfigurationTable;
  projectValues: ConfigurationTable;
  revision: string;
  diagnostics: readonly { severity: 'error' | 'warning'; message: string }[];
}

export interface ConfigurationLayer {
  workspacePath?: string;
  trusted?: boolean;
}

export interface ConfigurationStore {
  readonly home: string;
  read(layer?: ConfigurationLayer): ConfigurationReading;
  /** A key given without a value is removed from the layer; an empty patch creates a missing file. */
  patch(
    scope: 'user' | 'project',
    changes: ConfigurationTable,
    options?: ConfigurationLayer & { expectedRevision?: string },
  ): void;
}

export interface NewSessionOptions {
  title?: string;
  /** The workspace's defaults when absent. */
  initialModel?: { provider: string; modelId: string };
  initialThinkingLevel?: string;
}

export interface TitleRequest {
  /** The message that the thread begins with. */
  prompt: string;
  signal?: AbortSignal;
  model?: { provider: string; modelId: string };
  thinkingLevel?: string;
}

export type SessionPicture = Extract<SessionAttachment, { kind: 'image' }>;

/** Pictures that are about to be said. What names one says it without its bytes. */
export interface PictureKeeping {
  /** Takes one in, by its file or its bytes in base64, and gives it as windows show it. Fails when it can't be opened. */
  keep(source: { path: string } | { data: string }): Promise<SessionPicture>;
  /** The same for one that was kept before. */
  show(kept: { picture: string; mimeType: string; name?: string }): SessionPicture;
  /** Deletes those that were kept long ago and that neither a thread names nor `isNamed`. */
  tidy(isNamed: (picture: string) => boolean): Promise<void>;
}

/** Everything the application asks of the driver; `CorvelaneSdkDriver` is the real one. */
export interface RuntimeDriver {
  readonly configStore: ConfigurationStore;
  /** Throws while the credential file can't be read. */
  readonly credentialStore: { read(): { readonly revision: string; readonly problem?: string } };
  readonly runtimeSupervisor: RuntimeSupervisor;
  readonly worktrees: WorktreeCatalog;
  readonly pictures: PictureKeeping;
  /** What the user has to know of a list of projects that was damaged. */
  readonly catalogProblem?: string | undefined;

  listWorkspaces(): Promise<CatalogWorkspace[]>;
  /** All sessions, archived ones and those of folders that can't be reached included. */
  listSessions(): Promise<CatalogSession[]>;
  syncWorkspace(path: string, displayName?: string): Promise<{ workspace: WorkspaceRef; sessions: CatalogSession[] }>;
  reconcileWorkspace(workspaceId: string): Promise<void>;
  renameWorkspace(workspaceId: string, displayName: string): Promise<void>;
  /** Ends the workspace's runs and forgets it; no file of the folder is touched. */
  removeWorkspace(workspaceId: string): Promise<void>;

  createSession(workspace: WorkspaceRef, options?: NewSessionOptions): Promise<SessionSnapshot>;
  openSession(ref: SessionRef): Promise<SessionSnapshot>;
  setSessionModel(ref: SessionRef, model: { provider: string; modelId: string }): Promise<void>;
  setSessionThinkingLevel(ref: SessionRef, level: string): Promise<void>;
  renameSession(ref: SessionRef, title: string): Promise<void>;
  archiveSession(ref: SessionRef): Promise<void>;
  unarchiveSession(ref: SessionRef): Promise<void>;
  reloadSession(ref: SessionRef): Promise<void>;
  /**
   * Closes a thread until it is needed again: whoever listens hears no more of it. One that is at work stays open, and
   * the answer is nothing then.
   */
  restSession(ref: SessionRef): Promise<void> | undefined;
  compactSession(ref: SessionRef, customInstructions?: string): Promise<void>;
  getSessionCommands(ref: SessionRef): Promise<SessionCommand[]>;
  getSessionFilePath(ref: SessionRef): Promise<string | undefined>;
  getSessionSchemaInfo(ref: SessionRef): Promise<{ writtenByNewerRuntime: boolean }>;
  generateThreadTitle(workspace: WorkspaceRef, request: TitleRequest): Promise<string | undefined>;

  getTranscript(ref: SessionRef): Promise<DriverTranscriptItem[]>;
  /** Resolves when the run has started; `completion` rejects when it fails. */
  beginUserMessage(ref: SessionRef, message: UserMessageInput): Promise<{ completion: Promise<void> }>;
  sendUserMessage(ref: SessionRef, message: UserMessageInput): Promise<void>;
  replaceQueuedMessages(ref: SessionRef, messages: readonly SessionQueuedMessage[]): Promise<void>;
  /** This message and those behind it wait, whatever ends, until the call is made without one. */
  holdQueuedMessages(ref: SessionRef, from?: string): Promise<void>;
  cancelCurrentRun(ref: SessionRef): Promise<void>;
  respondToHostUiRequest(ref: SessionRef, response: HostUiResponse): Promise<void>;
  subscribe(ref: SessionRef, listener: SessionEventListener): () => void;

  validateForkSession(ref: SessionRef, options: ForkOptions): Promise<void>;
  forkSession(ref: SessionRef, options: ForkOptions): Promise<{ snapshot: SessionSnapshot; selectedText?: string }>;
  moveSession(ref: SessionRef, target: WorkspaceRef): Promise<{ ref: SessionRef; config?: SessionConfig }>;
  finishSessionMove(source: SessionRef): Promise<void>;
  recoverSessionMoves(): Promise<{ sourceRef: SessionRef; targetRef: SessionRef }[]>;
  getSessionTree(ref: SessionRef): Promise<SessionTree>;
  navigateSessionTree(
    ref: SessionRef,
    targetId: string,
    options: { summarize: boolean; customInstructions?: string },
  ): Promise<SessionTreeNavigationResult>;

  /** Ends every run and closes every session. */
  close(): Promise<void>;
}

// Extensions: one factory call per agent session.

export interface ToolResult {
  content: { type: 'text'; text: string }[];
  details?: unknown;
  /** True ends the agent's turn after this result. */
  terminate?: boolean;
}

export interface ToolDefinition {
  name: string;
  label: string;
  description: string;
  /** The tool in one line. The model isn't told it beside the description. */
  promptSnippet?: string;
  promptGuidelines?: readonly string[];
  /** A plain JSON Schema object. */
  parameters: Record<string, unknown>;
  /** False hands the arguments over as the model sent them, for tools that read aliases. */
  checkArguments?: boolean;
  execute(
    toolCallId: string,
    params: unknown,
    signal: AbortSignal,
    onUpdate: (update: { text?: string; progress?: number }) => void,
    context: ExtensionContext,
  ): Promise<ToolResult>;
}

export interface ExtensionContext {
  /** The session's working folder: exactly its workspace's path. */
  readonly cwd: string;
  readonly sessionId: string;
  readonly sessionManager: { getSessionId(): string; getCwd(): string };
  readonly hasUI: boolean;
  readonly mode: string;
  isIdle(): boolean;
  isTrusted(): boolean;
  hasPendingMessages(): boolean;
  getContextUsage(): { tokens: number; contextWindow: number } | undefined;
  getSystemPrompt(): string;
  findModel(provider: string, modelId: string): RuntimeModel | undefined;
  /** Absent while no run is going on. */
  readonly signal: AbortSignal | undefined;
  abort(): void;
  shutdown(): void;
  compact(customInstructions?: string): Promise<void>;
  readonly ui: ExtensionUi;
}

export interface ExtensionUi {
  confirm(title: string, message?: string, options?: { timeoutMs?: number }): Promise<boolean>;
  input(
    title: string,
    options?: { placeholder?: string; initialValue?: string; timeoutMs?: number },
  ): Promise<string | undefined>;
  editor(title: string, options?: { initialValue?: string; timeoutMs?: number }): Promise<string | undefined>;
  select(title: string, choices: readonly string[], options?: { timeoutMs?: number }): Promise<string | undefined>;
  notify(message: string): void;
  setStatus(key: string, text?: string): void;
  setWidget(key: string, lines?: readonly string[], placement?: ExtensionWidget['placement']): void;
  setTitle(title: string): void;
  setEditorText(text: string): void;
}

export interface AgentMessage {
  role: string;
  content: readonly { type: string; [key: string]: unknown }[];
  /** Of an answer. After "length", "aborted" and "error" its end is missing. */
  stopReason?: string;
}

type Answer<T> = T | void | Promise<T | void>;

/** When an extension is asked, and what its answer does. */
export interface ExtensionHooks {
  session_start(event: object, context: ExtensionContext): Answer<never>;
  before_agent_start(event: { systemPrompt: string }, context: ExtensionContext): Answer<{ systemPrompt: string }>;
  tool_call(
    /** Extensions of the user may take names that the application's own tools bear. */
    event: { toolCallId: string; toolName: string; addedBy: 'application' | 'extension'; input: unknown },
    context: ExtensionContext,
  ): Answer<{ block: true; reason: string }>;
  tool_result(
    event: {
      toolCallId: string;
      toolName: string;
      details?: unknown;
      content: ToolResult['content'];
      isError: boolean;
    },
    context: ExtensionContext,
  ): Answer<{ isError: true }>;
  message_end(event: { message: AgentMessage }, context: ExtensionContext): Answer<{ message: AgentMessage }>;
  agent_end(event: object, context: ExtensionContext): Answer<never>;
  session_shutdown(event: object, context: ExtensionContext): Answer<never>;
}

export interface ProviderModelConfig {
  id: string;
  name?: string;
  reasoning?: boolean;
  input?: readonly ('text' | 'image')[];
  contextWindow?: number;
  maxTokens?: number;
  cost?: { input: number; output: number; cacheRead: number; cacheWrite: number };
}

export interface ProviderConfig {
  baseUrl: string;
  apiKey?: string;
  /**
   * A key that ends while a session works: gives another for one that was refused. A failure with a code is final; after
   * any other the question is asked again.
   */
  renewApiKey?: (refused: string) => Promise<string>;
  headers?: Record<string, string>;
  /** The wire form: a text that names the messages, responses or chat-completions form. */
  api: string;
  models: readonly ProviderModelConfig[];
}

export interface ExtensionApi {
  on<Name extends keyof ExtensionHooks>(name: Name, handler: ExtensionHooks[Name]): void;
  registerTool(tool: ToolDefinition): void;
  registerCommand(
    name: string,
    command: { description?: string; handler(args: string, context: ExtensionContext): void | Promise<void> },
  ): void;
  getActiveTools(): string[];
  setActiveTools(names: readonly string[]): void;
  registerProvider(name: string, config: ProviderConfig): void;
  /** False when the session can't find the model. */
  setModel(model: { provider: string; modelId: string }): Promise<boolean>;
  setThinkingLevel(level: string): void;
}

export type ExtensionFactory = (api: ExtensionApi) => void | Promise<void>;

/** What `beforePrompt` is told about the session that is about to run. */
export interface PromptedSession {
  readonly sessionId: string;
  readonly cwd: string;
  registerProvider(name: string, config: ProviderConfig): void;
  setModel(model: { provider: string; modelId: string }): Promise<boolean>;
  setThinkingLevel(level: string): void;
  /** Tells the user what the prompt is waiting for. */
  notify(message: string): void;
}

export interface BuiltinSkill {
  id: string;
  name: string;
  displayName?: string;
  description: string;
  filePath: string;
  version?: string;
  jurisdiction?: string;
  dependencies?: readonly string[];
}

export type RunStatus = 'completed' | 'failed' | 'cancelled';
export type EndOfRun = (status: RunStatus) => void | Promise<void>;

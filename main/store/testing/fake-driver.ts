import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type {
  CatalogSession,
  CatalogWorkspace,
  ConfigurationStore,
  ConfigurationTable,
  DriverTranscriptItem,
  ForkOptions,
  ModelSettingsSnapshot,
  RuntimeDriver,
  RuntimeSnapshot,
  RuntimeSupervisor,
  SessionCommand,
  SessionConfig,
  SessionEvent,
  SessionEventListener,
  SessionQueuedMessage,
  SessionRef,
  SessionSnapshot,
  SessionTree,
  SessionTreeNavigationResult,
  UserMessageInput,
  WorkspaceRef,
  WorktreeCatalog,
  WorktreeCatalogEntry,
} from '../../../runtime-driver/src/types.ts';
import { sessionKey } from '../../../runtime-driver/src/types.ts';

interface FakeSession {
  record: CatalogSession;
  config: SessionConfig;
  transcript: DriverTranscriptItem[];
  queue: readonly SessionQueuedMessage[];
  commands: SessionCommand[];
  run?: { id: string; end: PromiseWithResolversLike };
}

interface PromiseWithResolversLike {
  resolve(): void;
  reject(error: Error): void;
}

/**
 * A runtime driver in memory that keeps the promises of the real one: its catalog is always complete, a report
 * follows every change, a run ends when the test says so. A test that needs a fault replaces the method.
 */
export class FakeDriver implements RuntimeDriver {
  readonly configStore: FakeConfigStore;
  credentialStore = { read: () => ({ revision: 'credentials-1' }) };
  readonly runtimeSupervisor: FakeSupervisor;
  readonly worktrees: WorktreeCatalog = createWorktreeCatalog();

  workspaces: CatalogWorkspace[] = [];
  readonly sessions = new Map<string, FakeSession>();
  readonly unfinishedMoves: { sourceRef: SessionRef; targetRef: SessionRef }[] = [];
  /** What the driver was asked to do to its sessions, in order. */
  readonly calls: [name: string, ...args: unknown[]][] = [];
  tree: SessionTree = { roots: [] };
  navigation: SessionTreeNavigationResult = {};
  private readonly listeners = new Map<string, Set<SessionEventListener>>();

  constructor(home: string) {
    this.configStore = new FakeConfigStore(home);
    this.runtimeSupervisor = new FakeSupervisor();
  }

  // What a test sets up and makes happen

  /** The folder's path is the workspace's id. */
  addWorkspace(path: string, changes: Partial<CatalogWorkspace> = {}): WorkspaceRef {
    const workspace = { workspaceId: path, path, displayName: basename(path), lastOpenedAt: now(), ...changes };
    this.workspaces.push(workspace);
    return { workspaceId: workspace.workspaceId, path, displayName: workspace.displayName };
  }

  addSession(workspaceId: string, changes: Partial<CatalogSession> & { id?: string } = {}): SessionRef {
    const { id: sessionId = randomUUID(), ...given } = changes;
    const sessionRef = { workspaceId, sessionId };
    const record = { sessionRef, workspaceId, title: 'New thread', updatedAt: now(), status: 'idle', ...given };
    this.sessions.set(sessionKey(sessionRef), { record, config: {}, transcript: [], queue: [], commands: [] });
    return sessionRef;
  }

  session(ref: SessionRef): FakeSession {
    const session = this.sessions.get(sessionKey(ref));
    if (!session) throw new Error(`Unknown session: ${sessionKey(ref)}`);
    return session;
  }

  emit(event: SessionEvent): void {
    for (const listener of this.listeners.get(sessionKey(event.sessionRef)) ?? []) listener(event);
  }

  /** The session's run ends; with an error text it fails. */
  endRun(ref: SessionRef, error?: string): void {
    const session = this.session(ref);
    const { run } = session;
    if (!run) return;
    delete session.run;
    session.record = { ...session.record, status: error === undefined ? 'idle' : 'failed', updatedAt: now() };
    const about = { sessionRef: ref, timestamp: now() };
    if (error === undefined) {
      this.emit({ ...about, type: 'runCompleted', snapshot: this.snapshot(ref), runId: run.id });
      run.end.resolve();
    } else {
      this.emit({ ...about, type: 'runFailed', error: { message: error } });
      run.end.reject(new Error(error));
    }
  }

  snapshot(ref: SessionRef): SessionSnapshot {
    const { record, config, queue, run } = this.session(ref);
    return {
      ref,
      status: record.status,
      updatedAt: record.updatedAt,
      title: record.title,
      config,
      queuedMessages: queue,
      ...(run ? { runningRunId: run.id } : {}),
      ...(record.archivedAt ? { archivedAt: record.archivedAt } : {}),
    };
  }

  private report(ref: SessionRef): void {
    this.emit({ type: 'sessionUpdated', sessionRef: ref, timestamp: now(), snapshot: this.snapshot(ref) });
  }

  private change(ref: SessionRef, changes: Partial<CatalogSession>): void {
    const session = this.session(ref);
    session.record = { ...session.record, ...changes, updatedAt: now() };
    this.report(ref);
  }

  // The interface

  async listWorkspaces(): Promise<CatalogWorkspace[]> {
    return [...this.workspaces];
  }

  async listSessions(): Promise<CatalogSession[]> {
    return [...this.sessions.values()].map((session) => session.record);
  }

  async syncWorkspace(path: string, displayName?: string) {
    const known = this.workspaces.find((workspace) => workspace.path === path);
    const workspace = known
      ? { workspaceId: known.workspaceId, path, displayName: known.displayName }
      : this.addWorkspace(path, displayName === undefined ? {} : { displayName });
    const sessions = (await this.listSessions()).filter((session) => session.workspaceId === workspace.workspaceId);
    return { workspace, sessions };
  }

  async reconcileWorkspace(workspaceId: string): Promise<void> {
    this.calls.push(['reconcileWorkspace', workspaceId]);
  }

  async renameWorkspace(workspaceId: string, displayName: string): Promise<void> {
    this.workspaces = this.workspaces.map((workspace) =>
      workspace.workspaceId === workspaceId ? { ...workspace, displayName } : workspace,
    );
  }

  async removeWorkspace(workspaceId: string): Promise<void> {
    this.workspaces = this.workspaces.filter((workspace) => workspace.workspaceId !== workspaceId);
    for (const [key, { record }] of this.sessions) if (record.workspaceId === workspaceId) this.sessions.delete(key);
  }

  async createSession(
    workspace: WorkspaceRef,
    options: {
      title?: string;
      initialModel?: { provider: string; modelId: string };
      initialThinkingLevel?: string;
    } = {},
  ): Promise<SessionSnapshot> {
    this.calls.push(['createSession', workspace, options]);
    const ref = this.addSession(workspace.workspaceId, { title: options.title ?? 'New thread' });
    const { initialThinkingLevel: thinkingLevel } = options;
    this.session(ref).config = { ...options.initialModel, ...(thinkingLevel ? { thinkingLevel } : {}) };
    return this.snapshot(ref);
  }

  async openSession(ref: SessionRef): Promise<SessionSnapshot> {
    this.calls.push(['openSession', ref]);
    return this.snapshot(ref);
  }

  async setSessionModel(ref: SessionRef, model: { provider: string; modelId: string }): Promise<void> {
    this.calls.push(['setSessionModel', ref, model]);
    this.session(ref).config = { ...this.session(ref).config, ...model };
    this.report(ref);
  }

  async setSessionThinkingLevel(ref: SessionRef, thinkingLevel: string): Promise<void> {
    this.calls.push(['setSessionThinkingLevel', ref, thinkingLevel]);
    this.session(ref).config = { ...this.session(ref).config, thinkingLevel };
    this.report(ref);
  }

  async renameSession(ref: SessionRef, title: string): Promise<void> {
    this.change(ref, { title });
  }

  async archiveSession(ref: SessionRef): Promise<void> {
    this.change(ref, { archivedAt: now() });
  }

  async unarchiveSession(ref: SessionRef): Promise<void> {
    const session = this.session(ref);
    const { archivedAt: _archivedAt, ...record } = session.record;
    session.record = record;
    this.report(ref);
  }

  async reloadSession(ref: SessionRef): Promise<void> {
    this.calls.push(['reloadSession', ref]);
  }

  async compactSession(ref: SessionRef, customInstructions?: string): Promise<void> {
    this.calls.push(['compactSession', ref, customInstructions]);
    const summary = { kind: 'message', role: 'compactionSummary', text: 'Summary', id: randomUUID() } as const;
    this.session(ref).transcript.push({ ...summary, createdAt: now() });
  }

  async getSessionCommands(ref: SessionRef): Promise<SessionCommand[]> {
    return [...this.session(ref).commands];
  }

  async getSessionFilePath(_ref: SessionRef): Promise<string | undefined> {
    return undefined;
  }

  async getSessionSchemaInfo(_ref: SessionRef): Promise<{ writtenByNewerRuntime: boolean }> {
    return { writtenByNewerRuntime: false };
  }

  async generateThreadTitle(): Promise<string | undefined> {
    return undefined;
  }

  async getTranscript(ref: SessionRef): Promise<DriverTranscriptItem[]> {
    return [...this.session(ref).transcript];
  }

  async beginUserMessage(ref: SessionRef, message: UserMessageInput): Promise<{ completion: Promise<void> }> {
    this.calls.push(['beginUserMessage', ref, message]);
    const session = this.session(ref);
    session.transcript.push({ kind: 'message', id: randomUUID(), role: 'user', createdAt: now(), ...message });
    const completion = new Promise<void>((resolve, reject) => {
      session.run = { id: randomUUID(), end: { resolve, reject } };
    });
    completion.catch(() => undefined);
    this.change(ref, { status: 'running' });
    return { completion };
  }

  async sendUserMessage(ref: SessionRef, message: UserMessageInput): Promise<void> {
    const { completion } = await this.beginUserMessage(ref, message);
    await completion;
  }

  async replaceQueuedMessages(ref: SessionRef, messages: readonly SessionQueuedMessage[]): Promise<void> {
    this.calls.push(['replaceQueuedMessages', ref, messages]);
    this.session(ref).queue = messages;
    this.report(ref);
  }

  async cancelCurrentRun(ref: SessionRef): Promise<void> {
    this.calls.push(['cancelCurrentRun', ref]);
    this.endRun(ref);
  }

  async respondToHostUiRequest(ref: SessionRef, response: unknown): Promise<void> {
    this.calls.push(['respondToHostUiRequest', ref, response]);
  }

  subscribe(ref: SessionRef, listener: SessionEventListener): () => void {
    const key = sessionKey(ref);
    const listeners = this.listeners.get(key) ?? new Set();
    this.listeners.set(key, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  async validateForkSession(ref: SessionRef): Promise<void> {
    this.session(ref);
  }

  async forkSession(ref: SessionRef, options: ForkOptions): Promise<{ snapshot: SessionSnapshot }> {
    this.calls.push(['forkSession', ref, options]);
    const source = this.session(ref);
    const fork = this.addSession(options.targetWorkspace.workspaceId, { title: source.record.title });
    this.session(fork).transcript.push(...source.transcript);
    return { snapshot: this.snapshot(fork) };
  }

  async moveSession(ref: SessionRef, target: WorkspaceRef): Promise<{ ref: SessionRef; config?: SessionConfig }> {
    const session = this.session(ref);
    const targetRef = { workspaceId: target.workspaceId, sessionId: ref.sessionId };
    session.record = { ...session.record, sessionRef: targetRef, workspaceId: target.workspaceId };
    this.sessions.delete(sessionKey(ref));
    this.sessions.set(sessionKey(targetRef), session);
    this.unfinishedMoves.push({ sourceRef: ref, targetRef });
    return { ref: targetRef, config: session.config };
  }

  async finishSessionMove(source: SessionRef): Promise<void> {
    this.calls.push(['finishSessionMove', source]);
    const index = this.unfinishedMoves.findIndex((move) => sessionKey(move.sourceRef) === sessionKey(source));
    if (index >= 0) this.unfinishedMoves.splice(index, 1);
  }

  async recoverSessionMoves(): Promise<{ sourceRef: SessionRef; targetRef: SessionRef }[]> {
    return [...this.unfinishedMoves];
  }

  async getSessionTree(_ref: SessionRef): Promise<SessionTree> {
    return this.tree;
  }

  async navigateSessionTree(ref: SessionRef, entryId: string): Promise<SessionTreeNavigationResult> {
    this.calls.push(['navigateSessionTree', ref, entryId]);
    return this.navigation;
  }

  async close(): Promise<void> {
    this.listeners.clear();
  }
}

/** The user's configuration and each project's, in memory. */
export class FakeConfigStore implements ConfigurationStore {
  readonly home: string;
  userValues: Record<string, Record<string, unknown>> = {};
  readonly projectValues = new Map<string, Record<string, Record<string, unknown>>>();
  private changes = 0;

  constructor(home: string) {
    this.home = home;
  }

  read(layer: { workspacePath?: string; trusted?: boolean } = {}) {
    const projectValues = this.projectValues.get(layer.workspacePath ?? '') ?? {};
    const values = layer.trusted ? { ...this.userValues, ...projectValues } : this.userValues;
    const revision = `configuration-${this.changes}`;
    return { values, userValues: this.userValues, projectValues, revision, diagnostics: [] };
  }

  patch(
    scope: 'user' | 'project',
    changes: ConfigurationTable,
    options: { workspacePath?: string; trusted?: boolean; expectedRevision?: string } = {},
  ): void {
    if (options.expectedRevision !== undefined && options.expectedRevision !== `configuration-${this.changes}`) {
      throw new Error('The configuration has changed since it was read.');
    }
    this.changes += 1;
    const path = options.workspacePath ?? '';
    const layer = scope === 'user' ? this.userValues : (this.projectValues.get(path) ?? {});
    const next = { ...layer };
    for (const [section, values] of Object.entries(changes)) {
      const merged = { ...next[section], ...(values as Record<string, unknown>) };
      next[section] = Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== undefined));
    }
    if (scope === 'user') this.userValues = next;
    else this.projectValues.set(path, next);
  }
}

/** Runtimes that hold what they are given; user-wide settings are shared by all. */
export class FakeSupervisor implements RuntimeSupervisor {
  settings: ModelSettingsSnapshot & { enableSkillCommands: boolean } = {
    enabledModelPatterns: [],
    enableSkillCommands: true,
  };
  readonly projectSettings = new Map<string, Partial<ModelSettingsSnapshot>>();
  /** What is shown of every workspace beside its settings. */
  contents: Pick<RuntimeSnapshot, 'providers' | 'models' | 'skills' | 'extensions'> = {
    providers: [],
    models: [],
    skills: [],
    extensions: [],
  };
  readonly trusted = new Set<string>();
  readonly calls: [name: string, workspaceId: string][] = [];
  private readonly snapshots = new Map<string, RuntimeSnapshot>();
  private readonly listeners = new Set<() => void>();

  /** As when a model server is started on this computer. */
  changeByItself(contents: Partial<FakeSupervisor['contents']>): void {
    this.contents = { ...this.contents, ...contents };
    this.snapshots.clear();
    for (const listener of this.listeners) listener();
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  async getRuntimeSnapshot(workspace: WorkspaceRef): Promise<RuntimeSnapshot> {
    return this.snapshots.get(workspace.workspaceId) ?? this.refreshRuntime(workspace);
  }

  async refreshRuntime(workspace: WorkspaceRef): Promise<RuntimeSnapshot> {
    this.calls.push(['refreshRuntime', workspace.workspaceId]);
    const settings = { ...this.settings, ...this.projectSettings.get(workspace.workspaceId) };
    const snapshot = { workspace, settings, ...this.contents };
    this.snapshots.set(workspace.workspaceId, snapshot);
    return snapshot;
  }

  async getModelSettings(): Promise<ModelSettingsSnapshot> {
    const { enableSkillCommands: _commands, ...settings } = this.settings;
    return settings;
  }

  private set(workspace: WorkspaceRef, name: string, changes: Partial<FakeSupervisor['settings']>) {
    this.calls.push([name, workspace.workspaceId]);
    this.settings = { ...this.settings, ...changes };
    return this.refreshRuntime(workspace);
  }

  private setInProject(workspace: WorkspaceRef, name: string, changes: Partial<ModelSettingsSnapshot>) {
    this.calls.push([name, workspace.workspaceId]);
    const own = this.projectSettings.get(workspace.workspaceId);
    this.projectSettings.set(workspace.workspaceId, { ...own, ...changes });
    return this.refreshRuntime(workspace);
  }

  setDefaultModel(workspace: WorkspaceRef, model: { provider: string; modelId: string }) {
    const changes = { defaultProvider: model.provider, defaultModelId: model.modelId };
    return this.set(workspace, 'setDefaultModel', changes);
  }

  setProjectDefaultModel(workspace: WorkspaceRef, model: { provider: string; modelId: string }) {
    const changes = { defaultProvider: model.provider, defaultModelId: model.modelId };
    return this.setInProject(workspace, 'setProjectDefaultModel', changes);
  }

  setDefaultThinkingLevel(workspace: WorkspaceRef, level: string) {
    return this.set(workspace, 'setDefaultThinkingLevel', { defaultThinkingLevel: level });
  }

  setProjectDefaultThinkingLevel(workspace: WorkspaceRef, level: string) {
    return this.setInProject(workspace, 'setProjectDefaultThinkingLevel', { defaultThinkingLevel: level });
  }

  setScopedModelPatterns(workspace: WorkspaceRef, patterns: readonly string[]) {
    return this.set(workspace, 'setScopedModelPatterns', { enabledModelPatterns: patterns });
  }

  setProjectScopedModelPatterns(workspace: WorkspaceRef, patterns: readonly string[]) {
    return this.setInProject(workspace, 'setProjectScopedModelPatterns', { enabledModelPatterns: patterns });
  }

  setEnableSkillCommands(workspace: WorkspaceRef, enabled: boolean) {
    return this.set(workspace, 'setEnableSkillCommands', { enableSkillCommands: enabled });
  }

  setSkillEnabled(workspace: WorkspaceRef) {
    return this.set(workspace, 'setSkillEnabled', {});
  }

  setExtensionEnabled(workspace: WorkspaceRef) {
    return this.set(workspace, 'setExtensionEnabled', {});
  }

  login(workspace: WorkspaceRef, providerId: string) {
    const providers = this.contents.providers.map((provider) =>
      provider.id === providerId ? { ...provider, hasAuth: true } : provider,
    );
    this.contents = { ...this.contents, providers };
    return this.set(workspace, 'login', {});
  }

  logout(workspace: WorkspaceRef) {
    return this.set(workspace, 'logout', {});
  }

  setProviderApiKey(workspace: WorkspaceRef) {
    return this.set(workspace, 'setProviderApiKey', {});
  }

  setCustomProvider(workspace: WorkspaceRef) {
    return this.set(workspace, 'setCustomProvider', {});
  }

  deleteCustomProvider(workspace: WorkspaceRef) {
    return this.set(workspace, 'deleteCustomProvider', {});
  }

  listCustomProviders() {
    return [];
  }

  resolveProviderApiKey(_providerId: string): string | undefined {
    return undefined;
  }

  getProjectTrust(workspace: WorkspaceRef) {
    return { trusted: this.trusted.has(workspace.path), requiresDecision: false };
  }

  async setProjectTrust(workspace: WorkspaceRef, trusted: boolean): Promise<void> {
    if (trusted) this.trusted.add(workspace.path);
    else this.trusted.delete(workspace.path);
  }
}

function createWorktreeCatalog(): WorktreeCatalog {
  let entries: WorktreeCatalogEntry[] = [];
  return {
    async listWorktrees(workspaceId) {
      return { worktrees: entries.filter((entry) => !workspaceId || entry.workspaceId === workspaceId) };
    },
    async replaceWorkspaceWorktrees(workspaceId, next) {
      entries = [...entries.filter((entry) => entry.workspaceId !== workspaceId), ...next];
    },
    async upsertWorktree(next) {
      const isSame = (entry: WorktreeCatalogEntry) =>
        entry.worktreeId === next.worktreeId && entry.workspaceId === next.workspaceId;
      entries = [...entries.filter((entry) => !isSame(entry)), next];
    },
    async getWorktree(worktreeId) {
      return entries.find((entry) => entry.worktreeId === worktreeId);
    },
  };
}

function now(): string {
  return new Date().toISOString();
}

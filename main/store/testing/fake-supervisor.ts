/*
 * Keeps model settings, workspace contents and project trust in memory and answers with snapshots
 * built from them. User-wide setters go through `set`, which drops every cached snapshot; project
 * setters go through `setInProject`, which replaces only the snapshot of their own workspace. Both
 * end in `refreshRuntime`, the one place where a snapshot is built and cached. Listeners hear of
 * `changeByItself` alone, not of the setters.
 */
import type {
  ModelSettingsSnapshot,
  RuntimeSnapshot,
  RuntimeSupervisor,
  WorkspaceRef,
} from '../../../runtime-driver/src/types.ts';

/** Runtimes that hold what they are given; user-wide settings are shared by all. */
export class FakeSupervisor implements RuntimeSupervisor {
  settings: ModelSettingsSnapshot & { enableSkillCommands: boolean } = {
    enabledModelPatterns: [],
    enableSkillCommands: true,
  };
  /**
   * Keyed by workspace id. An entry holds just the fields set for that project; the rest fall
   * through to the user-wide settings.
   */
  readonly projectSettings = new Map<string, Partial<ModelSettingsSnapshot>>();
  /** What is shown of every workspace beside its settings. */
  contents: Pick<RuntimeSnapshot, 'providers' | 'models' | 'skills' | 'extensions'> = {
    providers: [],
    models: [],
    skills: [],
    extensions: [],
  };
  readonly trusted = new Set<string>();
  /**
   * A setter adds its own name before the refresh it causes: `setDefaultModel` on "w" leaves
   * ['setDefaultModel', 'w'], then ['refreshRuntime', 'w']. Trust changes and plain reads of the
   * settings leave no entry.
   */
  readonly calls: [name: string, workspaceId: string][] = [];
  /**
   * Assigning `settings` or `contents` directly does not touch this cache, so a workspace already
   * read keeps its old snapshot until it is refreshed.
   */
  private readonly snapshots = new Map<string, RuntimeSnapshot>();
  private readonly listeners = new Set<() => void>();

  /** As when a model server is started on this computer. */
  changeByItself(contents: Partial<FakeSupervisor['contents']>): void {
    this.contents = { ...this.contents, ...contents };
    // Cleared before the listeners run, so that one which asks for a snapshot at once gets the new
    // contents.
    this.snapshots.clear();
    for (const listener of this.listeners) listener();
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  async getRuntimeSnapshot(workspace: WorkspaceRef): Promise<RuntimeSnapshot> {
    // Only a cache miss reaches `refreshRuntime`, so a second read in a row adds nothing to
    // `calls`.
    return this.snapshots.get(workspace.workspaceId) ?? this.refreshRuntime(workspace);
  }

  async refreshRuntime(workspace: WorkspaceRef): Promise<RuntimeSnapshot> {
    this.calls.push(['refreshRuntime', workspace.workspaceId]);
    // The project's fields are spread last and win: with model "a" user-wide and "b" in the
    // project, the snapshot says "b". Without an entry the spread of undefined adds nothing.
    const settings = { ...this.settings, ...this.projectSettings.get(workspace.workspaceId) };
    const snapshot = { workspace, settings, ...this.contents };
    this.snapshots.set(workspace.workspaceId, snapshot);
    return snapshot;
  }

  async getModelSettings(): Promise<ModelSettingsSnapshot> {
    // Gives the user-wide settings alone; project overrides show up only in snapshots.
    const { enableSkillCommands: _commands, ...settings } = this.settings;
    return settings;
  }

  private set(workspace: WorkspaceRef, name: string, changes: Partial<FakeSupervisor['settings']>) {
    this.calls.push([name, workspace.workspaceId]);
    this.settings = { ...this.settings, ...changes };
    // Every workspace builds on the user-wide settings, so all snapshots go. The given one is
    // rebuilt now, the others when they are next read.
    this.snapshots.clear();
    return this.refreshRuntime(workspace);
  }

  private setInProject(workspace: WorkspaceRef, name: string, changes: Partial<ModelSettingsSnapshot>) {
    this.calls.push([name, workspace.workspaceId]);
    const own = this.projectSettings.get(workspace.workspaceId);
    // Merged into the earlier entry, so setting a thinking level keeps a model chosen before.
    // Other workspaces do not read this entry, and their snapshots stay cached.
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
    // No changes are passed: the call is recorded and the snapshot rebuilt, but settings and
    // contents stay as they are.
    return this.set(workspace, 'setSkillEnabled', {});
  }

  setExtensionEnabled(workspace: WorkspaceRef) {
    return this.set(workspace, 'setExtensionEnabled', {});
  }

  login(workspace: WorkspaceRef, providerId: string) {
    const providers = this.contents.providers.map((provider) =>
      provider.id === providerId ? { ...provider, hasAuth: true } : provider,
    );
    // Must come before `set`, which builds the returned snapshot from `contents`. An unknown
    // provider id changes no provider, yet the call is still recorded.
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

  isProjectTrusted({ path }: Pick<WorkspaceRef, 'path'>): boolean {
    return this.trusted.has(path);
  }

  /**
   * Trust is kept by path, not by workspace id, and changing it neither refreshes a snapshot nor
   * calls a listener.
   */
  async setProjectTrust(workspace: WorkspaceRef, trusted: boolean): Promise<void> {
    if (trusted) this.trusted.add(workspace.path);
    else this.trusted.delete(workspace.path);
  }
}

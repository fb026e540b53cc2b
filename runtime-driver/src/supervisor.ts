/*
 * Builds the runtime supervisor together with the model and resource sources that read through the
 * same settings, and turns disk contents, configuration and stored keys into one snapshot per
 * workspace. Most changes follow one path: check the input, write to the configuration or
 * credential store, then build a new snapshot from what is now stored. Skills and extensions are
 * looked up once per workspace and kept until a refresh, a failure or a change in trust or
 * disabled paths. Equal parts are shared between workspaces, so a consumer can compare them by
 * identity. When models are managed there is no provider catalog, and whatever depends on one
 * yields nothing or throws.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ConfigStore, CredentialStore } from './config.ts';
import { checkedKey } from './config/checked-key.ts';
import { createFileReader } from './config/file-reader.ts';
import { ProjectTrust } from './config/project-trust.ts';
import { tableIn, WorkspaceSettings } from './config/settings.ts';
import type { ModelSource, ResourceSource } from './internal.ts';
import { signInWithBrowser } from './models/browser-sign-in.ts';
import { checkCustomProvider, listCustomProviders, toProviderTable } from './models/custom-providers.ts';
import { KeyRefusedError, ModelLists } from './models/model-lists.ts';
import { createModelSource, isEnabled, toModelInfo } from './models/model-source.ts';
import { ProviderCatalog } from './models/provider-catalog.ts';
import { PROVIDERS } from './models/provider-table.ts';
import type { Provider } from './models/provider.ts';
import { type ReadingWork, readingWork } from './reading-work.ts';
import { fromApplication, inspectExtension } from './resources/extensions.ts';
import type { FoundExtension } from './resources/extensions.ts';
import { findResources, findUserResources } from './resources/resource-files.ts';
import type { FoundResources } from './resources/resource-files.ts';
import { createResourceSource } from './resources/resource-source.ts';
import { arrangeSkills } from './resources/skills.ts';
import type {
  BuiltinSkill,
  ConfigurationTable,
  CustomProviderEntry,
  CustomProviderInput,
  ExtensionFactory,
  LoginCallbacks,
  ModelSettingsSnapshot,
  RuntimeExtension,
  RuntimeModel,
  RuntimeProvider,
  RuntimeSnapshot,
  RuntimeSupervisor,
  WorkspaceRef,
} from './types.ts';

export interface SupervisorOptions {
  configStore: ConfigStore;
  credentialStore: CredentialStore;
  builtinSkills: readonly BuiltinSkill[];
  /** Settings of built-in skills from before they moved into the configuration, which wins over them. */
  builtinSkillSettingsPath: string;
  /** An administrator chooses the models: nothing that is configured here counts. */
  managedModels: boolean;
  extensionFactories?: readonly ExtensionFactory[];
  inlineExtensionMetadata?: readonly { displayName: string; description: string }[];
  /**
   * Left out, the imported readingWork is used; the supervisor and the resource source get the
   * same one either way.
   */
  readingWork?: ReadingWork;
}

/** Starts nothing and writes nothing until it is asked. */
export function createRuntimeSupervisor(options: SupervisorOptions): {
  supervisor: RuntimeSupervisor;
  models: ModelSource;
  resources: ResourceSource;
} {
  const { configStore, credentialStore, builtinSkills, managedModels, readingWork: reading = readingWork } = options;
  const { home } = configStore;
  // One trust object serves both the settings and the supervisor, so a decision recorded through
  // setProjectTrust is the one the settings consult.
  const trust = new ProjectTrust(home);
  const settings = new WorkspaceSettings(
    configStore,
    trust,
    createFileReader(options.builtinSkillSettingsPath, parseObject),
  );
  const lists = new ModelLists(join(home, 'cache', 'model-lists.json'));
  // Undefined stands for managed models. Snapshots then list no providers or models, and login and
  // setProviderApiKey fail with "Unknown provider" before any key is stored.
  const catalog = managedModels ? undefined : new ProviderCatalog(configStore, credentialStore, lists);
  const ownExtensions = fromApplication(options.extensionFactories ?? [], options.inlineExtensionMetadata ?? []);
  return {
    supervisor: new Supervisor({
      configStore,
      credentialStore,
      builtinSkills,
      trust,
      settings,
      lists,
      catalog,
      ownExtensions,
      reading,
    }),
    models: createModelSource(catalog, (workspace) => settings.modelsFor(workspace)),
    resources: createResourceSource({
      home,
      builtinSkills,
      ownExtensions,
      // Passed as a function, so the settings are asked for when the source needs them and not
      // fixed at creation.
      settingsOf: (workspace) => settings.resourcesFor(workspace),
      reading,
    }),
  };
}

/**
 * Everything here is made or received once in createRuntimeSupervisor. The settings and catalog
 * must be the same objects that the model and resource sources hold, or those would not follow
 * what the supervisor changes.
 */
interface Parts {
  configStore: ConfigStore;
  credentialStore: CredentialStore;
  builtinSkills: readonly BuiltinSkill[];
  trust: ProjectTrust;
  settings: WorkspaceSettings;
  lists: ModelLists;
  catalog: ProviderCatalog | undefined;
  ownExtensions: readonly FoundExtension[];
  reading: ReadingWork;
}

/** What lies on the disk for one workspace, and what its extensions offer. */
interface Findings {
  resources: FoundResources;
  extensions: readonly RuntimeExtension[];
}

type Model = { provider: string; modelId: string };

class Supervisor implements RuntimeSupervisor {
  private readonly parts: Parts;
  /**
   * Keyed by workspace path. It holds the promise and not its result, so calls that overlap wait
   * for one look at the disk. The settings string tells under which trust and disabled paths that
   * look was made.
   */
  private readonly findings = new Map<string, { settings: string; found: Promise<Findings> }>();
  /**
   * The last snapshot for each workspace path, with the inputs it was built from. It is reused
   * only while those inputs are identical.
   */
  private readonly snapshots = new Map<string, { from: readonly unknown[]; snapshot: RuntimeSnapshot }>();
  /**
   * The last snapshot built for whichever workspace came last; sharing() compares the next one
   * with it.
   */
  private newest: RuntimeSnapshot | undefined;
  /**
   * Inspected at the first look and then kept for the supervisor's lifetime, since no workspace
   * setting enters into it.
   */
  private ownExtensions: Promise<RuntimeExtension[]> | undefined;
  /** What lies in the user's own folder, found once for all workspaces. */
  private userResources: Promise<FoundResources> | undefined;
  private readonly shownProviders = madeOnce((providers: readonly Provider[]) => providers.map(toRuntimeProvider));
  private readonly shownModels = madeOnce(toRuntimeModels);
  private readonly shownSkills = madeOnce(arrangeSkills);

  constructor(parts: Parts) {
    this.parts = parts;
  }

  /**
   * After the one await the rest runs without a pause, so settings, providers and problem belong
   * to the same moment and no other call can change the newest snapshot in between.
   */
  async getRuntimeSnapshot(workspace: WorkspaceRef): Promise<RuntimeSnapshot> {
    const { settings, catalog } = this.parts;
    const findings = await this.find(workspace);
    const reading = settings.read(workspace);
    const providers = catalog?.providers() ?? [];
    const problem = catalog?.problem;
    // Compared with === below, so an input counts as unchanged only if its owner hands out the
    // same object again. The workspace is represented by its id and name, because callers may pass
    // a new object each time. With a new displayName alone, a new snapshot is built, yet its equal
    // models and skills are still the old objects.
    const from = [findings, reading, providers, problem, workspace.workspaceId, workspace.displayName];
    const known = this.snapshots.get(workspace.path);
    if (known && from.every((part, index) => part === known.from[index])) return known.snapshot;
    const models = settings.modelsFor(workspace);
    const resources = settings.resourcesFor(workspace);
    const snapshot = this.sharing({
      workspace,
      ...(problem !== undefined && { problem }),
      settings: { ...models, enableSkillCommands: resources.enableSkillCommands, configRevision: reading.revision },
      providers: this.shownProviders(providers),
      models: this.shownModels(providers, models.enabledModelPatterns),
      skills: this.shownSkills(findings.resources.skills, resources),
      extensions: findings.extensions,
    });
    this.snapshots.set(workspace.path, { from, snapshot });
    return snapshot;
  }

  /** Hundreds of projects have the same models and skills: what equals a part of the last snapshot is that part. */
  private sharing(snapshot: RuntimeSnapshot): RuntimeSnapshot {
    // The first snapshot is compared with itself, which leaves all its parts as they are.
    const before = this.newest ?? snapshot;
    const same = <Name extends keyof RuntimeSnapshot>(name: Name): RuntimeSnapshot[Name] =>
      isDeepStrictEqual(before[name], snapshot[name]) ? before[name] : snapshot[name];
    // The workspace and the problem come from the new snapshot, as they belong to this call. Only
    // the five named parts may be replaced by older equals.
    this.newest = {
      ...snapshot,
      settings: same('settings'),
      providers: same('providers'),
      models: same('models'),
      skills: same('skills'),
      extensions: same('extensions'),
    };
    return this.newest;
  }

  /**
   * Dropping the findings is enough to invalidate the snapshot too: the next look gives a new
   * findings object, which no longer matches the one remembered with it. Other workspaces keep
   * their findings.
   */
  refreshRuntime(workspace: WorkspaceRef): Promise<RuntimeSnapshot> {
    this.findings.delete(workspace.path);
    // Once for all workspaces: whoever refreshes them all begins with the user's own settings.
    if (workspace.path === this.parts.configStore.home) {
      // Must happen before the snapshot is asked for, since the look it starts would otherwise
      // reuse the old promise.
      this.userResources = undefined;
      this.parts.catalog?.lookAround();
    }
    return this.getRuntimeSnapshot(workspace);
  }

  onChange(listener: () => void): () => void {
    return this.parts.lists.onChange(listener);
  }

  /**
   * Answers from the settings alone, without looking for skills and extensions as a snapshot does.
   */
  async getModelSettings(userSettings: WorkspaceRef): Promise<ModelSettingsSnapshot> {
    return this.parts.settings.modelsFor(userSettings);
  }

  /**
   * Provider and model go into one patch, so the stored pair always belongs together. The pair
   * isn't checked against the catalog here.
   */
  setDefaultModel(workspace: WorkspaceRef, { provider, modelId }: Model): Promise<RuntimeSnapshot> {
    return this.patchUser(workspace, { model: { default_provider: provider, default_model: modelId } });
  }

  setProjectDefaultModel(workspace: WorkspaceRef, { provider, modelId }: Model): Promise<RuntimeSnapshot> {
    return this.patchProject(workspace, { model: { default_provider: provider, default_model: modelId } });
  }

  setDefaultThinkingLevel(workspace: WorkspaceRef, level: string): Promise<RuntimeSnapshot> {
    return this.patchUser(workspace, { model: { thinking: level } });
  }

  setProjectDefaultThinkingLevel(workspace: WorkspaceRef, level: string): Promise<RuntimeSnapshot> {
    return this.patchProject(workspace, { model: { thinking: level } });
  }

  setScopedModelPatterns(workspace: WorkspaceRef, patterns: readonly string[]): Promise<RuntimeSnapshot> {
    return this.patchUser(workspace, { model: { enabled_patterns: patterns } });
  }

  setProjectScopedModelPatterns(workspace: WorkspaceRef, patterns: readonly string[]): Promise<RuntimeSnapshot> {
    return this.patchProject(workspace, { model: { enabled_patterns: patterns } });
  }

  setEnableSkillCommands(workspace: WorkspaceRef, enabled: boolean): Promise<RuntimeSnapshot> {
    return this.patchUser(workspace, { runtime: { enable_skill_commands: enabled } });
  }

  /**
   * A skill with an id is switched by that id in the builtin_skills table, one without by its path
   * in the list of disabled resources. The path must equal a found one exactly; otherwise this
   * throws and writes nothing.
   */
  async setSkillEnabled(workspace: WorkspaceRef, filePath: string, enabled: boolean): Promise<RuntimeSnapshot> {
    const { resources } = await this.find(workspace);
    const skill = resources.skills.find((found) => found.filePath === filePath);
    if (!skill) throw new Error(`Unknown skill: ${filePath}`);
    if (skill.id === undefined) return this.switchPath(workspace, filePath, enabled);
    return this.patchUser(workspace, { builtin_skills: { [skill.id]: enabled } });
  }

  /**
   * The path is checked against the findings first, so the disabled list takes in no path that
   * wasn't found.
   */
  async setExtensionEnabled(workspace: WorkspaceRef, path: string, enabled: boolean): Promise<RuntimeSnapshot> {
    const { resources } = await this.find(workspace);
    if (!resources.extensions.some((extension) => extension.path === path))
      throw new Error(`Unknown extension: ${path}`);
    return this.switchPath(workspace, path, enabled);
  }

  async login(workspace: WorkspaceRef, providerId: string, callbacks: LoginCallbacks): Promise<RuntimeSnapshot> {
    const { name, catalog } = this.provider(providerId);
    if (!PROVIDERS.some((row) => row.id === providerId && row.signIn))
      throw new Error(`${name} offers no sign-in. Enter a key instead.`);
    const key = await signInWithBrowser(callbacks);
    // There is one record per provider, so signing in replaces a key that was entered by hand, and
    // entering a key replaces a sign-in.
    this.parts.credentialStore.transaction((data) => void (data.providers[providerId] = { type: 'oauth', key }));
    // Without the list the sign-in is still good; it is asked for again later.
    await catalog.ask(providerId, key).catch(() => {});
    return this.getRuntimeSnapshot(workspace);
  }

  async logout(workspace: WorkspaceRef, providerId: string): Promise<RuntimeSnapshot> {
    this.parts.credentialStore.transaction((data) => delete data.providers[providerId]);
    return this.getRuntimeSnapshot(workspace);
  }

  /**
   * Here the provider is asked before the key is stored, so a refused key leaves the earlier
   * record untouched. Any other failure, such as a lost connection, still stores it.
   */
  async setProviderApiKey(workspace: WorkspaceRef, providerId: string, apiKey: string): Promise<RuntimeSnapshot> {
    const { name, catalog } = this.provider(providerId);
    const key = checkedKey(apiKey);
    try {
      await catalog.ask(providerId, key);
    } catch (error) {
      if (error instanceof KeyRefusedError)
        throw new Error(`${name} doesn't accept this key. Check that all of it was copied.`);
      // Out of reach at the moment: its models appear once it answers.
    }
    this.parts.credentialStore.transaction((data) => void (data.providers[providerId] = { type: 'api_key', key }));
    return this.getRuntimeSnapshot(workspace);
  }

  async setCustomProvider(workspace: WorkspaceRef, input: CustomProviderInput): Promise<RuntimeSnapshot> {
    const { configStore, credentialStore } = this.parts;
    const { providerId, credentialAction } = input;
    checkCustomProvider(input);
    // Checked before the first write, so a bad key can't leave a changed endpoint behind. For
    // actions other than "replace", an apiKey in the input is ignored.
    const key = credentialAction === 'replace' ? checkedKey(input.apiKey ?? '') : undefined;
    // Fails before anything is written when the keys can't be.
    credentialStore.read();
    // The user's present table for this endpoint, handed to toProviderTable together with the new
    // input; undefined for a new endpoint.
    const before = tableIn(configStore.read().userValues, 'providers')[providerId];
    configStore.patch('user', { providers: { [providerId]: toProviderTable(input, before) } });
    credentialStore.transaction((data) => {
      // With an action that is neither "replace" nor "remove", both conditions are false and the
      // stored key stays.
      if (key !== undefined) data.providers[providerId] = { type: 'api_key', key };
      if (credentialAction === 'remove') delete data.providers[providerId];
    });
    // What its models can do shows when it answers.
    this.parts.catalog?.ask(providerId).catch(() => {});
    return this.getRuntimeSnapshot(workspace);
  }

  async deleteCustomProvider(workspace: WorkspaceRef, providerId: string): Promise<RuntimeSnapshot> {
    const { configStore, credentialStore } = this.parts;
    if (!this.listCustomProviders().some((entry) => entry.providerId === providerId)) {
      throw new Error(`There is no endpoint "${providerId}" any more.`);
    }
    // The key goes first. If that fails, the endpoint is still listed and the call can be
    // repeated; in the other order a repeat would stop at the check above and the key would
    // remain.
    credentialStore.transaction((data) => delete data.providers[providerId]);
    configStore.patch('user', { providers: { [providerId]: undefined } });
    return this.getRuntimeSnapshot(workspace);
  }

  listCustomProviders(): CustomProviderEntry[] {
    const { configStore, catalog } = this.parts;
    return listCustomProviders(catalog?.providers() ?? [], configStore.read().userValues);
  }

  /**
   * Undefined when the models are managed, the provider is unknown or it has no key.
   */
  resolveProviderApiKey(providerId: string): string | undefined {
    return this.parts.catalog?.find(providerId)?.key;
  }

  getProjectTrust({ path }: WorkspaceRef): { trusted: boolean; requiresDecision: boolean } {
    const { trust } = this.parts;
    return { trusted: trust.isTrusted(path), requiresDecision: trust.requiresDecision(path) };
  }

  /** The same without a look into the folder, which may lie on a slow drive. */
  isProjectTrusted({ path }: Pick<WorkspaceRef, 'path'>): boolean {
    return this.parts.trust.isTrusted(path);
  }

  async setProjectTrust({ path }: WorkspaceRef, trusted: boolean): Promise<void> {
    this.parts.trust.decide(path, trusted);
  }

  /**
   * Being async, it turns an error thrown by the patch into a rejected promise, and no snapshot is
   * built then.
   */
  private async patchUser(workspace: WorkspaceRef, changes: ConfigurationTable): Promise<RuntimeSnapshot> {
    this.parts.configStore.patch('user', changes);
    return this.getRuntimeSnapshot(workspace);
  }

  private async patchProject(workspace: WorkspaceRef, changes: ConfigurationTable): Promise<RuntimeSnapshot> {
    const { configStore, trust } = this.parts;
    // The trust is looked up at the moment of writing and passed along, so the store gets the
    // current decision.
    configStore.patch('project', changes, { workspacePath: workspace.path, trusted: trust.isTrusted(workspace.path) });
    return this.getRuntimeSnapshot(workspace);
  }

  private switchPath(workspace: WorkspaceRef, path: string, enabled: boolean): Promise<RuntimeSnapshot> {
    // Taking the path out first means that disabling it twice doesn't list it twice. With ["/a",
    // "/b"], enabling "/a" leaves ["/b"]; enabling "/b" after that leaves nothing, and undefined
    // is written in place of an empty list.
    const others = this.parts.settings.resourcesFor(workspace).disabled.filter((other) => other !== path);
    const disabled = enabled ? others : [...others, path];
    return this.patchUser(workspace, { resources: { disabled: disabled.length > 0 ? disabled : undefined } });
  }

  /**
   * Returns the catalog along with the name, so callers needn't check again that there is one.
   */
  private provider(providerId: string): { name: string; catalog: ProviderCatalog } {
    const { catalog } = this.parts;
    const provider = catalog?.find(providerId);
    if (!catalog || !provider) throw new Error(`Unknown provider: ${providerId}`);
    return { name: provider.name, catalog };
  }

  /** Looks at the disk once, and again when other extensions may run. */
  private find(workspace: WorkspaceRef): Promise<Findings> {
    const { trusted, disabled } = this.parts.settings.resourcesFor(workspace);
    // A text makes the comparison one of content: trust withheld and "/a" disabled give
    // [false,["/a"]], and granting trust changes it to [true,["/a"]], which leads to a new look.
    // The order of the disabled paths counts as well.
    const settings = JSON.stringify([trusted, disabled]);
    const known = this.findings.get(workspace.path);
    if (known?.settings === settings) return known.found;
    const found = this.look(workspace, trusted, disabled);
    this.findings.set(workspace.path, { settings, found });
    // A failure is no finding: the next one who asks looks again.
    found.catch(() => {
      this.findings.delete(workspace.path);
      // The shared promise may be the one that failed. If it were kept, later looks in other
      // workspaces would fail with it.
      this.userResources = undefined;
    });
    return found;
  }

  private async look(workspace: WorkspaceRef, trusted: boolean, disabled: readonly string[]): Promise<Findings> {
    const { configStore, builtinSkills, ownExtensions, reading } = this.parts;
    this.ownExtensions ??= Promise.all(ownExtensions.map((extension) => inspectExtension(extension, true, false)));
    // The promise is stored before it settles, so workspaces looked at in parallel share one
    // search of the user's folder.
    this.userResources ??= findUserResources(configStore.home, builtinSkills);
    const resources = await findResources(configStore.home, workspace, builtinSkills, reading, this.userResources);
    // Each extension is passed two answers: whether its path is enabled, and whether it is held
    // back because it belongs to a project that isn't trusted. Extensions from other scopes are
    // never held back for that reason.
    const extensions = resources.extensions.map((extension) =>
      inspectExtension(
        extension,
        !disabled.includes(extension.path),
        extension.sourceInfo.scope === 'project' && !trusted,
      ),
    );
    return { resources, extensions: [...(await this.ownExtensions), ...(await Promise.all(extensions))] };
  }
}

/** Hundreds of projects are asked about in a row, and most are like the one before: they share its answer. */
function madeOnce<Parts extends readonly unknown[], Result>(
  make: (...parts: Parts) => Result,
): (...parts: Parts) => Result {
  // Only the last call is remembered. Inputs A, B, A run make three times, while A, A, B run it
  // twice.
  let last: { parts: Parts; result: Result } | undefined;
  return (...parts) => {
    const result = last && isDeepStrictEqual(last.parts, parts) ? last.result : make(...parts);
    // The newest parts and the oldest equal result: whoever compares next finds the same objects, and needs no look inside.
    last = { parts, result: last && isDeepStrictEqual(last.result, result) ? last.result : result };
    return last.result;
  };
}

function toRuntimeModels(providers: readonly Provider[], enabledPatterns: readonly string[]): RuntimeModel[] {
  return providers.flatMap((provider) =>
    provider.models.map((model) => {
      // Takes the two limits out, so that they don't reach the snapshot; the renamed variables
      // serve no other purpose.
      const { contextWindow: _window, maxOutputTokens: _limit, ...shown } = toModelInfo(provider, model);
      return { ...shown, enabled: isEnabled(enabledPatterns, provider.id, model.id) };
    }),
  );
}

/**
 * A local provider has authType "none" and no key setup. One whose row in PROVIDERS has signIn
 * shows "oauth" but still supports a key, so both ways are open; the remaining ones show
 * "api_key".
 */
function toRuntimeProvider({ id, name, kind, connected, keySource }: Provider): RuntimeProvider {
  const signIn = PROVIDERS.some((row) => row.id === id && row.signIn);
  return {
    id,
    name,
    authType: kind === 'local' ? 'none' : signIn ? 'oauth' : 'api_key',
    hasAuth: connected,
    authSource: keySource,
    oauthSupported: signIn,
    apiKeySetupSupported: kind !== 'local',
  };
}

/**
 * Never throws: absent text, broken JSON, null and plain values such as 42 all give an empty
 * table.
 */
function parseObject(text: string | undefined): ConfigurationTable {
  try {
    const value: unknown = JSON.parse(text ?? '{}');
    return typeof value === 'object' && value !== null ? (value as ConfigurationTable) : {};
  } catch {
    return {};
  }
}

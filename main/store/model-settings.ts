/*
 * Works out which model settings apply to a workspace and lays them over the runtime snapshots. In
 * app-global mode a snapshot counts as it is; per repository, a worktree takes the settings of its
 * repository's owner. The owners' settings are gathered from the supervisor first, and
 * serializeEffectiveRuntimeState then combines them with store.runtimeByWorkspace without changing
 * that map. autoEnableModelsForConnectedProvider is the one that writes: it saves a longer list of
 * patterns and replaces the owner's entry in the map.
 */
import type { ModelSettingsSnapshot, RuntimeSnapshot } from '../../common/runtime.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { resolveRepoWorkspaceId } from '../../common/workspace-family.ts';
import type { CatalogWorkspace, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { changed } from '../../common/changed.ts';
import type { DesktopAppStore } from './store.ts';
import { resolveWorkspaceRoots } from './workspace-records.ts';

export interface CreateSessionOptions {
  initialModel?: { provider: string; modelId: string };
  initialThinkingLevel?: string;
}

/** The workspace whose model settings apply to this one. */
export function resolveModelSettingsWorkspaceId({ state }: DesktopAppStore, workspaceId: string): string {
  if (state.modelSettingsScopeMode === 'app-global') return workspaceId;
  // A workspace for which no repository is found owns its settings itself, so the result is always
  // an id, though not necessarily one that the state knows.
  return resolveRepoWorkspaceId(state.workspaces, workspaceId) ?? workspaceId;
}

export async function loadEffectiveModelSettingsForWorkspace(
  store: DesktopAppStore,
  workspaceId: string,
): Promise<ModelSettingsSnapshot | undefined> {
  const owner = store.workspaceRefFromState(resolveModelSettingsWorkspaceId(store, workspaceId));
  // An owner that isn't in the state gives undefined, and the supervisor isn't asked.
  return owner && (await store.driver.runtimeSupervisor.getRuntimeSnapshot(owner)).settings;
}

export async function buildCreateSessionOptions(
  store: DesktopAppStore,
  workspaceId: string,
): Promise<CreateSessionOptions | undefined> {
  const settings = await loadEffectiveModelSettingsForWorkspace(store, workspaceId);
  return settings && sessionOptionsOf(settings);
}

export function sessionOptionsOf(settings: ModelSettingsSnapshot): CreateSessionOptions {
  // A default model needs both halves: a provider without a model id, or the reverse, gives no
  // initialModel. Missing values leave their key out, so the result may be an empty object.
  const { defaultProvider: provider, defaultModelId: modelId, defaultThinkingLevel: level } = settings;
  return {
    ...(provider && modelId ? { initialModel: { provider, modelId } } : {}),
    ...(level ? { initialThinkingLevel: level } : {}),
  };
}

/** The settings of repositories by their owner; absent while one set serves the whole application. */
type SettingsByOwner = ReadonlyMap<string, ModelSettingsSnapshot>;

/**
 * settingsByOwner is undefined in app-global mode, which is not the same as an empty map: that one
 * means per-repo mode with no runtime known yet.
 */
export interface LoadedModelSettings {
  globalModelSettings: ModelSettingsSnapshot;
  settingsByOwner: SettingsByOwner | undefined;
}

export async function loadModelSettings(
  store: DesktopAppStore,
  workspaces: readonly CatalogWorkspace[],
  worktrees: readonly WorktreeCatalogEntry[],
): Promise<LoadedModelSettings> {
  const globalModelSettings = await store.driver.runtimeSupervisor.getModelSettings(store.userSettingsWorkspace());
  if (store.state.modelSettingsScopeMode === 'app-global') return { globalModelSettings, settingsByOwner: undefined };
  const members = settingsMembers(workspaces, worktrees);
  return { globalModelSettings, settingsByOwner: await loadSettingsByOwner(store, members) };
}

type SettingsMember = Pick<WorkspaceRecord, 'id' | 'path' | 'name' | 'rootWorkspaceId'>;

/** As much of the workspaces as tells whose model settings apply to each. */
export function settingsMembers(
  workspaces: readonly CatalogWorkspace[],
  worktrees: readonly WorktreeCatalogEntry[],
): SettingsMember[] {
  // A workspace without a root gets no rootWorkspaceId key at all, rather than one that holds
  // undefined.
  const roots = resolveWorkspaceRoots(workspaces, worktrees);
  return workspaces.map(({ workspaceId, path, displayName }) => {
    const rootWorkspaceId = roots.get(workspaceId);
    return { id: workspaceId, path, name: displayName, ...(rootWorkspaceId ? { rootWorkspaceId } : {}) };
  });
}

/** Of those workspaces whose runtime is known; the others are read when there is time. */
async function loadSettingsByOwner(
  store: DesktopAppStore,
  workspaces: readonly SettingsMember[],
): Promise<SettingsByOwner> {
  const known = workspaces.filter(({ id }) => store.runtimeByWorkspace.has(id));
  // Several worktrees of one repository share an owner, so the set spares repeated reads. The
  // owner's own runtime needn't be known: if only a worktree's is, its project is still asked. An
  // undefined id in the set matches no workspace and does no harm.
  const ownerIds = new Set(known.map(({ id }) => resolveRepoWorkspaceId(workspaces, id)));
  const owners = workspaces.filter(({ id }) => ownerIds.has(id));
  const entries = await Promise.all(
    owners.map(async ({ id, path, name }) => {
      const workspace = { workspaceId: id, path, displayName: name };
      return [id, (await store.driver.runtimeSupervisor.getRuntimeSnapshot(workspace)).settings] as const;
    }),
  );
  return new Map(entries);
}

/**
 * The runtimes as they apply: each with the model settings of its repository's owner. Where a runtime isn't read yet the
 * user's own stands for it, which most projects add nothing to.
 */
export function serializeEffectiveRuntimeState(
  { runtimeByWorkspace, state: { userRuntime } }: DesktopAppStore,
  workspaces: readonly WorkspaceRecord[],
  settingsByOwner: SettingsByOwner | undefined,
): Record<string, RuntimeSnapshot> {
  const runtimes: Record<string, RuntimeSnapshot> = {};
  for (const { id, path, name } of workspaces) {
    // The user's runtime is given the identity of this workspace, so that a reader can't take it
    // for another's. If neither runtime is there, the workspace is missing from the result.
    const standIn = userRuntime && { ...userRuntime, workspace: { workspaceId: id, path, displayName: name } };
    const runtime = runtimeByWorkspace.get(id) ?? standIn;
    if (runtime) runtimes[id] = runtime;
  }
  if (!settingsByOwner) return runtimes;
  for (const { id } of workspaces) {
    const ownerId = resolveRepoWorkspaceId(workspaces, id) ?? id;
    const runtime = runtimeByWorkspace.get(id);
    const settings = settingsByOwner.get(ownerId);
    if (!runtime || !settings) continue;
    // For the owner itself, or while its runtime isn't read yet, the models keep their own enabled
    // flags; the settings are laid over in either case.
    const owner = ownerId === id ? undefined : runtimeByWorkspace.get(ownerId);
    const effective = applyModelSettingsSnapshot(runtime, settings);
    runtimes[id] = owner ? { ...effective, models: withEnabledFlagsOf(owner, runtime) } : effective;
  }
  return runtimes;
}

function withEnabledFlagsOf(owner: RuntimeSnapshot, runtime: RuntimeSnapshot): RuntimeSnapshot['models'] {
  // Models are matched by provider and id together, since two providers may offer the same id. One
  // that the owner doesn't list comes out as disabled: with x enabled at the owner and x and y
  // here, y becomes false.
  const enabled = new Map(owner.models.map((model) => [modelPattern(model), model.enabled]));
  return runtime.models.map((model) => ({ ...model, enabled: enabled.get(modelPattern(model)) ?? false }));
}

export async function serializeRuntimeStateForCurrentWorkspaces(
  store: DesktopAppStore,
): Promise<Record<string, RuntimeSnapshot>> {
  const isPerRepo = store.state.modelSettingsScopeMode === 'per-repo';
  const settingsByOwner = isPerRepo ? await loadSettingsByOwner(store, store.state.workspaces) : undefined;
  return serializeEffectiveRuntimeState(store, store.state.workspaces, settingsByOwner);
}

/**
 * The settings are merged into the runtime's own, so fields not named here are kept. An empty
 * default turns into undefined, and with it a default of this runtime can't linger where the owner
 * has none.
 */
function applyModelSettingsSnapshot(runtime: RuntimeSnapshot, settings: ModelSettingsSnapshot): RuntimeSnapshot {
  return {
    ...runtime,
    settings: changed(runtime.settings, {
      defaultProvider: settings.defaultProvider || undefined,
      defaultModelId: settings.defaultModelId || undefined,
      defaultThinkingLevel: settings.defaultThinkingLevel || undefined,
      enabledModelPatterns: settings.enabledModelPatterns,
      noDefaultBecause: settings.noDefaultBecause,
    }),
  };
}

/**
 * A provider that was just connected brings its models into the list of enabled ones. An empty list stays empty: it
 * means every model.
 */
export async function autoEnableModelsForConnectedProvider(
  store: DesktopAppStore,
  ownerId: string,
  providerId: string,
  runtime: RuntimeSnapshot,
): Promise<void> {
  const { enabledModelPatterns } = runtime.settings;
  // Models of the provider that aren't available are not enabled on the user's behalf.
  const added = runtime.models.filter((model) => model.providerId === providerId && model.available).map(modelPattern);
  const patterns = mergeEnabledModelPatterns(enabledModelPatterns, added);
  const owner = store.workspaceRefFromState(ownerId);
  // The merge only appends, so an equal length means that nothing new came. With an empty list,
  // writing would turn "every model" into just those of the new provider.
  if (!owner || enabledModelPatterns.length === 0 || patterns.length === enabledModelPatterns.length) return;
  const { runtimeSupervisor } = store.driver;
  const updated =
    store.state.modelSettingsScopeMode === 'app-global'
      ? await runtimeSupervisor.setScopedModelPatterns(owner, patterns)
      : await runtimeSupervisor.setProjectScopedModelPatterns(owner, patterns);
  // Only the map gets the new snapshot; store.state isn't touched here, so showing the change is
  // left to the caller.
  store.runtimeByWorkspace.set(ownerId, updated);
}

function mergeEnabledModelPatterns(existing: readonly string[], added: readonly string[]): string[] {
  // The existing patterns keep their order and the new ones follow without duplicates: ["p/x"]
  // with "q/y", "q/z" and "p/x" gives ["p/x", "q/y", "q/z"].
  return [...existing, ...new Set(added.filter((pattern) => !existing.includes(pattern)))];
}

function modelPattern({ providerId, modelId }: { providerId: string; modelId: string }): string {
  return `${providerId}/${modelId}`;
}

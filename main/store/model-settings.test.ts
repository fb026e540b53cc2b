/*
 * Checks whose model settings a workspace shows and changes, with a project and its git worktree
 * in a store on a fake driver. The tests change something through the store's functions or in the
 * fake supervisor, then look at the resulting state and at the calls the supervisor noted. They
 * cover both scopes, the models that a newly connected provider brings along, and the refusals in
 * managed mode.
 */
import { mkdir } from 'node:fs/promises';
import { afterEach, expect, test, vi } from 'vitest';
import type { RuntimeModel } from '../../common/runtime.ts';
import { createTestStore, settled } from './testing/start-store.ts';
import { setSkillEnabled } from './runtime-updates.ts';
import { deleteCustomProvider, listCustomProviders } from './custom-providers.ts';
import { setModelSettingsScopeMode } from './preferences.ts';
import { loginProvider, setProviderApiKey } from './providers.ts';
import { buildCreateSessionOptions } from './model-settings.ts';
import { refreshState } from './rebuild.ts';
import { setDefaultModel, setDefaultThinkingLevel, setScopedModelPatterns } from './model-defaults.ts';

// isManagedMode reads the environment at each call, so a stubbed variable left behind would make
// the tests that follow run in managed mode.
afterEach(() => {
  vi.unstubAllEnvs();
});

const model = (providerId: string, modelId: string, enabled = true): RuntimeModel => ({
  providerId,
  providerName: providerId,
  modelId,
  label: modelId,
  available: true,
  enabled,
});

/** A project and its git worktree. */
async function startWithWorktree(scope: 'app-global' | 'per-repo') {
  // Both workspaces and the folder of the tree have to be there before the store settles, and the
  // scope is set by then so that the start picks it up.
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder, { workspaceId: 'project' });
  driver.addWorkspace(`${folder}/tree`, { workspaceId: 'tree' });
  await mkdir(`${folder}/tree`);
  driver.configStore.userValues = { model: { settings_scope: scope } };
  driver.runtimeSupervisor.contents.models = [model('p', 'x'), model('p', 'y')];
  await settled(store);
  // After the start, which looks at the folders themselves and finds no repository.
  await driver.worktrees.upsertWorktree({
    worktreeId: 't',
    workspaceId: 'project',
    path: `${folder}/tree`,
    displayName: 'tree',
    kind: 'linked',
    status: 'ready',
    createdAt: '',
    updatedAt: '',
  });
  // The worktree was entered behind the store's back; the refresh makes the state link "tree" to
  // "project".
  await refreshState(store);
  return { store, driver };
}

test('models of a server that was started meanwhile are shown without being asked for', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  driver.runtimeSupervisor.changeByItself({ models: [model('local', 'qwen')] });
  await settled(store);
  const { runtimeByWorkspace, userRuntime } = store.state;
  // In app-global mode the project, the worktree and the user's own runtime must all follow the
  // change, though no action of the store asked for it.
  for (const runtime of [runtimeByWorkspace['project'], runtimeByWorkspace['tree'], userRuntime]) {
    expect(runtime?.models.map(({ modelId }) => modelId)).toEqual(['qwen']);
  }
});

test('per repository, a worktree shows and changes the settings of its project', async () => {
  const { store, driver } = await startWithWorktree('per-repo');
  const state = await setDefaultModel(store, 'tree', 'p', 'x');
  // The change was asked for "tree", but resolveModelSettingsWorkspaceId leads to "project", and
  // that is the workspace the supervisor must be called with.
  expect(driver.runtimeSupervisor.calls).toContainEqual(['setProjectDefaultModel', 'project']);
  const defaults = ['project', 'tree'].map((id) => state.runtimeByWorkspace[id]?.settings.defaultModelId);
  expect(defaults).toEqual(['x', 'x']);
  expect(await buildCreateSessionOptions(store, 'tree')).toEqual({ initialModel: { provider: 'p', modelId: 'x' } });

  // The project now knows x alone, and as disabled, while the tree's own runtime still lists x and
  // y. The flags come from the owner, and a model that the owner lacks counts as disabled, so both
  // end up false.
  driver.runtimeSupervisor.contents.models = [model('p', 'x', false)];
  await driver.runtimeSupervisor.refreshRuntime(
    store.workspaceRefFromState('project') ?? store.userSettingsWorkspace(),
  );
  // Without its entry in the map the project's runtime has to be read anew, instead of being
  // served as it was before the change.
  store.runtimeByWorkspace.delete('project');
  const models = (await refreshState(store)).runtimeByWorkspace['tree']?.models;
  expect(models?.map((entry) => [entry.modelId, entry.enabled])).toEqual([
    ['x', false],
    ['y', false],
  ]);
  // An unknown workspace resolves to its own id, and the failure arrives as lastError in the
  // state; the promise doesn't reject.
  expect((await setDefaultModel(store, 'gone', 'p', 'x')).lastError).toBe('This project is no longer in the list.');
});

test('for the whole application, a change without a project concerns them all', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  await setDefaultThinkingLevel(store, 'tree', 'low');
  expect(driver.runtimeSupervisor.calls).toContainEqual(['setDefaultThinkingLevel', 'tree']);
  // The empty id takes the application-wide way in setModelDefault, so the level must reach the
  // user's runtime and both workspaces.
  const state = await setDefaultThinkingLevel(store, '', 'high');
  expect(state.userRuntime?.settings.defaultThinkingLevel).toBe('high');
  const levels = ['project', 'tree'].map((id) => state.runtimeByWorkspace[id]?.settings.defaultThinkingLevel);
  expect(levels).toEqual(['high', 'high']);
  // No default model was set, so sessionOptionsOf leaves out initialModel altogether. For a
  // workspace that isn't in the state there are no options at all.
  expect(await buildCreateSessionOptions(store, 'tree')).toEqual({ initialThinkingLevel: 'high' });
  expect(await buildCreateSessionOptions(store, 'gone')).toBeUndefined();
});

test('a provider that is connected for the first time brings its models into the chosen ones', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  const provider = { id: 'q', name: 'q', authType: 'oauth', hasAuth: false, authSource: 'none' } as const;
  driver.runtimeSupervisor.contents = {
    ...driver.runtimeSupervisor.contents,
    providers: [{ ...provider, oauthSupported: true, apiKeySetupSupported: false }],
    models: [model('p', 'x'), model('q', 'y'), model('q', 'z')],
  };
  const callbacks = { onAuth: async () => undefined, onPrompt: async () => '' };
  const patterns = () => driver.runtimeSupervisor.settings.enabledModelPatterns;
  // The list must hold something beforehand: an empty one means every model and would be left
  // alone.
  await setScopedModelPatterns(store, 'project', ['p/x']);
  await loginProvider(store, 'project', 'q', callbacks);
  expect(patterns()).toEqual(['p/x', 'q/y', 'q/z']);
  // The user narrows the list again after the first login. The second login must respect that and
  // not bring q/y and q/z back.
  await setScopedModelPatterns(store, 'project', ['p/x']);
  await loginProvider(store, 'project', 'q', callbacks);
  expect(patterns()).toEqual(['p/x']);
});

test('while the firm’s service chooses the models, only skills and extensions can be changed', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  vi.stubEnv('CORVELANE_SERVICE_URL', 'https://firm.example');
  // The count is compared after the refusals: a call to the supervisor made before the check for
  // managed mode would raise it.
  const before = driver.runtimeSupervisor.calls.length;
  const refused = [
    setDefaultModel(store, 'tree', 'p', 'x'),
    setScopedModelPatterns(store, '', []),
    setModelSettingsScopeMode(store, 'per-repo'),
    setProviderApiKey(store, '', 'p', 'key'),
    deleteCustomProvider(store, '', 'p'),
  ];
  const errors = (await Promise.all(refused)).map((state) => state.lastError);
  // Five refusals shrink to a set of one, which proves that they all carry the same message.
  expect(new Set(errors)).toEqual(new Set(['模型由管理后台统一配置。']));
  expect(driver.runtimeSupervisor.calls).toHaveLength(before);
  expect((await setSkillEnabled(store, 'tree', '/s', false)).lastError).toBeUndefined();
  expect(await listCustomProviders(store)).toEqual([]);
});

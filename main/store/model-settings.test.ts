import { mkdir } from 'node:fs/promises';
import { afterEach, expect, test, vi } from 'vitest';
import type { RuntimeModel } from '../../common/runtime.ts';
import { createTestStore, settled } from './testing/start-store.ts';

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
  await store.refreshState();
  return { store, driver };
}

test('models of a server that was started meanwhile are shown without being asked for', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  driver.runtimeSupervisor.changeByItself({ models: [model('local', 'qwen')] });
  await settled(store);
  const { runtimeByWorkspace, userRuntime } = store.state;
  for (const runtime of [runtimeByWorkspace['project'], runtimeByWorkspace['tree'], userRuntime]) {
    expect(runtime?.models.map(({ modelId }) => modelId)).toEqual(['qwen']);
  }
});

test('per repository, a worktree shows and changes the settings of its project', async () => {
  const { store, driver } = await startWithWorktree('per-repo');
  const state = await store.setDefaultModel('tree', 'p', 'x');
  expect(driver.runtimeSupervisor.calls).toContainEqual(['setProjectDefaultModel', 'project']);
  const defaults = ['project', 'tree'].map((id) => state.runtimeByWorkspace[id]?.settings.defaultModelId);
  expect(defaults).toEqual(['x', 'x']);
  expect(await store.buildCreateSessionOptions('tree')).toEqual({ initialModel: { provider: 'p', modelId: 'x' } });

  driver.runtimeSupervisor.contents.models = [model('p', 'x', false)];
  await driver.runtimeSupervisor.refreshRuntime(
    store.workspaceRefFromState('project') ?? store.userSettingsWorkspace(),
  );
  store.runtimeByWorkspace.delete('project');
  const models = (await store.refreshState()).runtimeByWorkspace['tree']?.models;
  expect(models?.map((entry) => [entry.modelId, entry.enabled])).toEqual([
    ['x', false],
    ['y', false],
  ]);
  expect((await store.setDefaultModel('gone', 'p', 'x')).lastError).toBe('Unknown workspace: gone');
});

test('for the whole application, a change without a project concerns them all', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  await store.setDefaultThinkingLevel('tree', 'low');
  expect(driver.runtimeSupervisor.calls).toContainEqual(['setDefaultThinkingLevel', 'tree']);
  const state = await store.setDefaultThinkingLevel('', 'high');
  expect(state.userRuntime?.settings.defaultThinkingLevel).toBe('high');
  const levels = ['project', 'tree'].map((id) => state.runtimeByWorkspace[id]?.settings.defaultThinkingLevel);
  expect(levels).toEqual(['high', 'high']);
  expect(await store.buildCreateSessionOptions('tree')).toEqual({ initialThinkingLevel: 'high' });
  expect(await store.buildCreateSessionOptions('gone')).toBeUndefined();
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
  await store.setScopedModelPatterns('project', ['p/x']);
  await store.loginProvider('project', 'q', callbacks);
  expect(patterns()).toEqual(['p/x', 'q/y', 'q/z']);
  await store.setScopedModelPatterns('project', ['p/x']);
  await store.loginProvider('project', 'q', callbacks);
  expect(patterns()).toEqual(['p/x']);
});

test('while the firm’s service chooses the models, only skills and extensions can be changed', async () => {
  const { store, driver } = await startWithWorktree('app-global');
  vi.stubEnv('CORVELANE_SERVICE_URL', 'https://firm.example');
  const before = driver.runtimeSupervisor.calls.length;
  const refused = [
    store.setDefaultModel('tree', 'p', 'x'),
    store.setScopedModelPatterns('', []),
    store.setModelSettingsScopeMode('per-repo'),
    store.setProviderApiKey('', 'p', 'key'),
    store.setSessionModel({ workspaceId: 'tree', sessionId: 's' }, 'p', 'x'),
    store.deleteCustomProvider('', 'p'),
  ];
  const errors = (await Promise.all(refused)).map((state) => state.lastError);
  expect(new Set(errors)).toEqual(new Set(['模型由管理后台统一配置。']));
  expect(driver.runtimeSupervisor.calls).toHaveLength(before);
  expect((await store.setSkillEnabled('tree', '/s', false)).lastError).toBeUndefined();
  expect(await store.listCustomProviders()).toEqual([]);
});

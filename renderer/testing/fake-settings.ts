/*
 * Answers the settings requests from memory. The configuration and the custom providers live in
 * variables of this closure, while the runtimes and the configuration revision the page sees
 * belong to the shared state. Handlers that alter something end in `change`, so the page is told
 * and the caller gets the new state back.
 */
import type { ConfigurationSnapshot } from '../../common/configuration.ts';
import type { DesktopRequests } from '../../common/desktop-requests.ts';
import type { CustomProviderEntry, RuntimeProvider, RuntimeSnapshot } from '../../common/runtime.ts';
import type { FakeState } from './fake-state.ts';

/** What the settings ask and change, over the state in memory. */
export function fakeSettings({ getState, change }: FakeState, managedModels: boolean) {
  let endpoints: readonly CustomProviderEntry[] = [];
  let configuration: ConfigurationSnapshot = {
    revision: '1',
    userPath: '/home/ann/.config/corvelane/config.toml',
    values: {},
    userValues: {},
    projectValues: {},
    diagnostics: [],
    projectTrusted: true,
    requiresTrust: false,
    managedModels,
    restartRequired: false,
  };

  // Applies one update to the runtimes of all workspaces, which is why the handlers ignore the
  // workspace id they receive. `update` gives back just the fields it changes; the spread keeps
  // the rest.
  const changeRuntimes = (update: (runtime: RuntimeSnapshot) => Partial<RuntimeSnapshot>) => {
    const { runtimeByWorkspace } = getState();
    return change({
      runtimeByWorkspace: Object.fromEntries(
        Object.entries(runtimeByWorkspace).map(([id, runtime]) => [id, { ...runtime, ...update(runtime) }]),
      ),
    });
  };
  // Carries a changed `hasAuth` over to `available` on the provider's models so that both agree:
  // logging out of `lumen` makes its two sample models unavailable and leaves `north-2` alone.
  const changeProvider = (id: string, changes: Partial<RuntimeProvider>) =>
    changeRuntimes(({ providers, models }) => ({
      providers: providers.map((provider) => (provider.id === id ? { ...provider, ...changes } : provider)),
      models: models.map((model) =>
        model.providerId === id && changes.hasAuth !== undefined ? { ...model, available: changes.hasAuth } : model,
      ),
    }));
  // `revision` comes after the spread, so `changes` cannot set it. It is a number held as text:
  // '1' becomes '2'.
  const configure = (changes: Partial<ConfigurationSnapshot>) => {
    configuration = { ...configuration, ...changes, revision: String(Number(configuration.revision) + 1) };
    return change({ configurationRevision: configuration.revision });
  };

  return {
    getConfiguration: (workspaceId) => {
      // The project path is added on reading because one configuration serves all workspaces. An
      // unknown id gets the configuration without it.
      const path = getState().workspaces.find(({ id }) => id === workspaceId)?.path;
      return path ? { ...configuration, projectPath: `${path}/.corvelane/config.toml` } : configuration;
    },
    // Leaving out `expectedRevision` lets the write through. A caller still holding '1' when the
    // revision is '2' gets `lastError` in the state, and its patch is dropped.
    updateConfiguration: ({ scope, patch, expectedRevision = configuration.revision }) =>
      expectedRevision === configuration.revision
        ? configure(scope === 'user' ? { userValues: patch } : { projectValues: patch })
        : change({ lastError: 'These settings were changed elsewhere in the meantime.' }),
    setModelSettingsScopeMode: (modelSettingsScopeMode) => {
      configure({});
      return change({ modelSettingsScopeMode });
    },
    setProjectTrust: (_workspaceId, projectTrusted) => configure({ projectTrusted }),
    openConfiguration: () => undefined,

    loginProvider: (_workspaceId, id) => changeProvider(id, { hasAuth: true, authSource: 'oauth' }),
    logoutProvider: (_workspaceId, id) => changeProvider(id, { hasAuth: false, authSource: 'none' }),
    setProviderApiKey: (_workspaceId, id) => changeProvider(id, { hasAuth: true, authSource: 'auth_file' }),
    listCustomProviders: () => endpoints,
    setCustomProvider: (_workspaceId, { providerId, baseUrl, apiKey, models }) => {
      const entry = { providerId, baseUrl, hasCredential: apiKey !== undefined, authSource: 'none' as const, models };
      // Filtering first keeps one entry per id, so saving a known provider replaces it and moves
      // it to the end. The entry records whether a key came, not the key.
      endpoints = [...endpoints.filter((one) => one.providerId !== providerId), entry];
      return configure({});
    },
    deleteCustomProvider: (_workspaceId, providerId) => {
      endpoints = endpoints.filter((one) => one.providerId !== providerId);
      return configure({});
    },
    probeCustomProviderModels: () => ({ ok: true, models: ['qwen3-32b', 'qwen3-8b', 'deepseek-r1-distill-70b'] }),

    setSkillEnabled: (_workspaceId, path, enabled) =>
      changeRuntimes(({ skills }) => ({
        skills: skills.map((skill) => (skill.filePath === path ? { ...skill, enabled } : skill)),
      })),
    setExtensionEnabled: (_workspaceId, path, enabled) =>
      changeRuntimes(({ extensions }) => ({
        extensions: extensions.map((extension) => (extension.path === path ? { ...extension, enabled } : extension)),
      })),
    openSkillInFinder: () => undefined,
    openExtensionInFinder: () => undefined,
  } satisfies { [Name in keyof DesktopRequests]?: DesktopRequests[Name] };
}

/*
 * Runs the settings code against real temporary folders and a fake configuration store, so that
 * files, trust and session reloads can be observed without a real runtime. Most tests start from
 * two projects with one session each, change a setting through a store function, and then look at
 * the returned state or at the driver's recorded calls. Others work on the import of earlier
 * preferences and on the terminal shell check, which need no store at all. Environment variables
 * stand for the managed service and are put back after each test.
 */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { importDesktopPreferences } from './preferences-import.ts';
import { validateTerminalShell } from './terminal-shell.ts';
import { FakeConfigStore } from './testing/fake-config-store.ts';
import { createTestStore, temporaryFolder } from './testing/start-store.ts';
import { readPersistedUiState } from './ui-state-file.ts';
import { selectSessionFast } from './selection.ts';
import {
  getConfiguration,
  refreshRuntime,
  reloadConfiguration,
  setProjectTrust,
  updateConfiguration,
} from './configuration.ts';
import { withSessionError } from './errors.ts';
import { setNotificationPreferences, setThemeMode } from './preferences.ts';
import { ensureSessionReady } from './session-loading.ts';
import { projectStateForView } from './state-for-view.ts';

afterEach(() => {
  // The stubbed service URL decides whether the models are managed, so a value left behind would
  // change the outcome of the tests that follow.
  vi.unstubAllEnvs();
});

/**
 * Gives projects "a" and "b" with the sessions a1 and b1. The returned `reloaded` filters the
 * driver's calls anew each time it is called, so its list grows through a test and is never reset.
 */
async function startWithProjects() {
  const { store, driver, folder } = await createTestStore({ defaultLanguage: 'zh-CN' });
  for (const id of ['a', 'b']) {
    driver.addWorkspace(join(folder, id), { workspaceId: id });
    await mkdir(join(folder, id));
    await ensureSessionReady(store, driver.addSession(id, { id: `${id}1` }));
  }
  await store.initialize();
  const reloaded = () => driver.calls.filter(([name]) => name === 'reloadSession').map(([, ref]) => ref);
  return { store, driver, folder, reloaded };
}

test('values that make no sense read as the defaults', async () => {
  const { store, driver } = await startWithProjects();
  // Written straight into the fake store, past every check, as if a user had edited the file by
  // hand.
  driver.configStore.userValues = {
    ui: { language: 'fr' },
    appearance: { mode: 'dim', preset: 'nord', transparency: 'yes' },
    notifications: { background_failure: false, attention_needed: 'no' },
    model: { settings_scope: 'everywhere', enabled_patterns: ['a/b', 3] },
  };
  // Each value is judged alone: "fr" gives way to the default language zh-CN, "dim" to system,
  // "yes" to false and "no" to true, while the valid preset and the valid `false` survive. Of the
  // patterns, the number 3 is dropped and "a/b" stays.
  expect(await setNotificationPreferences(store, { backgroundCompletion: false })).toMatchObject({
    language: 'zh-CN',
    themeMode: 'system',
    themePresetId: 'nord',
    enableTransparency: false,
    notificationPreferences: { backgroundCompletion: false, backgroundFailure: false, attentionNeeded: true },
    modelSettingsScopeMode: 'app-global',
    globalModelSettings: { enabledModelPatterns: ['a/b'] },
  });
  // The cast gets the wrong mode past the type checker, so that the check at run time is reached.
  // The refusal is told in the state, and the "dim" already in the file is left as it was.
  const refused = await setThemeMode(store, 'dim' as never);
  expect([refused.lastError, driver.configStore.userValues['appearance']?.['mode']]).toEqual([
    'Unsupported theme mode: dim',
    'dim',
  ]);
});

test('threads start anew only where their skills, extensions or trust changed', async () => {
  const { store, driver, folder, reloaded } = await startWithProjects();
  // Appearance is one of the preference sections, so this change ends without going through the
  // sessions.
  await updateConfiguration(store, { scope: 'user', patch: { appearance: { mode: 'dark' } } });
  expect(reloaded()).toEqual([]);
  // Patching the store directly reloads nothing yet. The reload that follows the trust decision
  // finds that only b's resource signature differs from the remembered one.
  driver.configStore.patch('project', { resources: { skills: ['x'] } }, { workspacePath: join(folder, 'b') });
  await setProjectTrust(store, 'b', true);
  expect(reloaded()).toEqual([{ workspaceId: 'b', sessionId: 'b1' }]);
  // A refresh reloads the sessions of both projects although only "a" is named: one reload from
  // before plus a1 and b1 makes three.
  await refreshRuntime(store, 'a');
  expect(reloaded()).toHaveLength(3);

  // The change holds, and the thread that can't take it up says why.
  await selectSessionFast(store, { workspaceId: 'a', sessionId: 'a1' });
  // From here on b1 fails as well, but the answer has to carry the message of a1, the selected
  // thread.
  driver.reloadSession = async ({ sessionId }) => {
    throw new Error(`The extension of ${sessionId} doesn't load.`);
  };
  expect((await refreshRuntime(store, 'a')).lastError).toBe("The extension of a1 doesn't load.");
});

// A project change needs a project, and a stale revision is refused. With a service set, the model
// section is closed to the user while the runtime section still goes through.
test.each([
  [{ scope: 'project', patch: {} }, '', 'Select a project to change its settings.'],
  [{ scope: 'user', patch: {}, expectedRevision: 'old' }, '', 'The configuration has changed since it was read.'],
  [{ scope: 'user', patch: { model: { thinking: 'low' } } }, 'https://firm.example', '模型由管理后台统一配置。'],
  [{ scope: 'user', patch: { runtime: { enable_skill_commands: false } } }, 'https://firm.example', undefined],
] as const)('the change %j with the service "%s": %s', async (input, service, error) => {
  const { store } = await startWithProjects();
  // Set after the store has started, which works because the managed mode is asked for anew on
  // each update.
  vi.stubEnv('CORVELANE_SERVICE_URL', service);
  expect((await updateConfiguration(store, input)).lastError).toBe(error);
});

test('the configuration tells its files, its problems and whether a restart is due', async () => {
  const { store, driver, folder } = await startWithProjects();
  vi.stubEnv('CORVELANE_SERVICE_URL', 'https://firm.example');
  // Even a store that throws must not keep the configuration from being read; its message joins
  // the diagnostics.
  driver.credentialStore = {
    read: () => {
      throw new Error('auth.json is broken');
    },
  };
  expect(await getConfiguration(store, 'a')).toMatchObject({
    userPath: join(folder, 'home', 'config.toml'),
    projectPath: join(folder, 'a', '.corvelane', 'config.toml'),
    diagnostics: ['auth.json is broken'],
    managedModels: true,
    restartRequired: true,
  });
  // For an unknown project the key is absent altogether.
  expect(await getConfiguration(store, 'gone')).not.toHaveProperty('projectPath');
});

test('preferences of earlier versions are taken over once, and the user’s own win', async () => {
  const folder = await temporaryFolder();
  const config = new FakeConfigStore(join(folder, 'home'));
  // The mode is already chosen here, so the "dark" of the former state must not replace it.
  config.userValues = { appearance: { mode: 'light' } };
  const former = {
    themeMode: 'dark',
    themePresetId: 'nord',
    language: 'zh-CN',
    modelSettingsScopeMode: 'app-global',
    appGlobalModelSettings: { defaultProvider: 'p', enabledModelPatterns: [] },
  };
  await writeFile(join(folder, 'ui-state.json'), JSON.stringify(former));
  await writeFile(join(folder, 'service-connection.json'), '{"url": "https://firm.example"}');
  const persisted = await readPersistedUiState(join(folder, 'ui-state.json'));
  await importDesktopPreferences(config, folder, persisted);
  // The light mode stays, and the missing values are filled in from the two files. The former
  // default provider "p" doesn't appear among them.
  const expected = {
    appearance: { mode: 'light', preset: 'nord' },
    ui: { language: 'zh-CN' },
    model: { settings_scope: 'app-global' },
    service: { url: 'https://firm.example' },
  };
  expect(config.userValues).toEqual(expected);
  // Emptying the values shows that the second import does nothing: had it run again, the preset
  // and the language would be back. The file under migrations is what remains of the first run.
  config.userValues = {};
  await importDesktopPreferences(config, folder, persisted);
  expect(config.userValues).toEqual({});
  expect(await readFile(join(folder, 'home/migrations/desktop-preferences.json'), 'utf8')).toContain('"version":1');
});

test('a terminal shell must be a program that can be started', async () => {
  const folder = await temporaryFolder();
  const shell = join(folder, 'shell.exe');
  await writeFile(shell, '');
  // A newly written file has no execute permission, so the path is right and still refused.
  await expect(validateTerminalShell(shell)).rejects.toThrow('EACCES');
  await chmod(shell, 0o755);
  // Surrounding spaces are tolerated, so a pasted path works.
  await expect(validateTerminalShell(` ${shell} `)).resolves.toBeUndefined();
  await expect(validateTerminalShell('')).resolves.toBeUndefined();
  await expect(validateTerminalShell(folder)).rejects.toThrow('must be an executable file');
  await expect(validateTerminalShell('zsh')).rejects.toThrow('must be an absolute path');
  // With platform and environment passed in, the Windows lookup can be tested on another system.
  // "shell" is found as shell.exe by way of the second extension, whereas "shell.com" names a file
  // that isn't there.
  const windows = { PATH: folder, PATHEXT: '.com;.exe' };
  await expect(validateTerminalShell('shell', 'win32', windows)).resolves.toBeUndefined();
  await expect(validateTerminalShell('shell.com', 'win32', windows)).rejects.toThrow('was not found: shell.com');
});

test('a reason that is being read stays when the program itself writes to the configuration', async () => {
  const { store } = await startWithProjects();
  const session = { workspaceId: 'a', sessionId: 'a1' };
  await selectSessionFast(store, session);
  // A sign-in that was revoked is taken out of auth.json, which is being watched.
  await withSessionError(store, session, new Error('Sign in with your browser.'));
  // A plain reload keeps the message on display; only the refresh that the user asks for clears
  // it.
  expect((await reloadConfiguration(store)).lastError).toBe('Sign in with your browser.');
  expect((await refreshRuntime(store)).lastError).toBeUndefined();
});

test('a changed setting is answered without the older failure of the thread that the window shows', async () => {
  const { store } = await startWithProjects();
  const thread = { workspaceId: 'a', sessionId: 'a1' };
  await selectSessionFast(store, thread);
  await withSessionError(store, thread, new Error('No credit is left.'));
  // The failure belongs to the very thread that the window shows, so projecting the answer for
  // that window could bring it back. It must not.
  const answer = await setThemeMode(store, 'dark');
  const shown = { selectedWorkspaceId: 'a', selectedSessionId: 'a1' };
  expect(projectStateForView(store, shown, answer).lastError).toBeUndefined();
});

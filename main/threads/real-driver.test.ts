/*
 * Runs the application's store over the real driver and a scripted model server, and checks what
 * survives a restart and what a configuration file edited by hand sets off. For a restart, a
 * second store is started on the same folder after the first was stopped or its process killed.
 * Answers and file changes arrive asynchronously, so the tests poll for the expected state before
 * they go on. An answer has to be scripted before the message that it replies to is sent.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import { buildNodeScript } from '../../tests/support/node-script.ts';
import { connectModelServer, startRealStore } from './testing/real-store.ts';
import { settled, temporaryFolder } from '../store/testing/start-store.ts';
import { setThemeMode } from '../store/preferences.ts';
import { updateComposerDraft } from './composer-drafts.ts';
import { getSelectedTranscript } from '../store/selected-transcript.ts';
import { submitComposer } from './submit-composer.ts';
import { flushPersistence } from '../store/persistence.ts';

/** The application's store over the real driver, stopped as the program stops it. */
function start(folder: string) {
  const { store, driver } = startRealStore(folder);
  // The order matters: pending work settles first so that the flush includes its changes, and the
  // driver closes last, after the watchers.
  const stop = async () => {
    await settled(store);
    await flushPersistence(store);
    for (const watcher of store.configurationWatchers.values()) watcher.close();
    await driver.close();
  };
  return { store, driver, stop };
}

test('a thread with its draft comes back after a restart', async () => {
  const folder = await temporaryFolder();
  await mkdir(join(folder, 'case'));
  const server = await startModelServer();
  onTestFinished(() => server.close());
  server.script('The lease ends in May.');
  const first = start(folder);
  await first.store.initialize();
  await connectModelServer(first.store, server.baseUrl);
  const sent = await submitComposer(first.store, first.store.selectedSessionRef(), 'When does the lease end?');
  expect(sent.lastError).toBeUndefined();
  await vi.waitFor(async () => {
    // A row without text is represented by its kind, which is how `summary` gets into the expected
    // list.
    const rows = (await getSelectedTranscript(first.store))?.transcript.map((row) =>
      'text' in row ? row.text : row.kind,
    );
    expect(rows).toEqual(['When does the lease end?', 'The lease ends in May.', 'summary']);
  }, 5000);
  await updateComposerDraft(first.store, first.store.selectedSessionRef(), 'And the');
  await first.stop();

  const second = start(folder);
  const state = await second.store.getState();
  expect(state).toMatchObject({ composerDraft: 'And the', startupDiagnostics: [] });
  // One row fewer than the three seen before the restart.
  expect((await getSelectedTranscript(second.store))?.transcript).toHaveLength(2);
  await second.stop();
  expect(await readFile(join(folder, 'ui-state.json'), 'utf8')).not.toContain('key');
});

test('a setting changed by hand shows without a restart, once; a preference has no runtime read again', async () => {
  const folder = await temporaryFolder();
  await mkdir(join(folder, 'case'));
  await mkdir(join(folder, 'home'));
  const { store, stop } = start(folder);
  await settled(store);
  const refresh = vi.spyOn(store.driver.runtimeSupervisor, 'refreshRuntime');
  // Counts the reloads of the user settings alone; the spy records refreshes of other workspaces
  // too.
  const reloads = () =>
    refresh.mock.calls.filter(([workspace]) => workspace.workspaceId === '__user_settings__').length;
  const config = join(folder, 'home', 'config.toml');
  await writeFile(config, '[appearance]\nmode = "dark"\n');
  await vi.waitFor(() => expect(store.state.themeMode).toBe('dark'), 3000);
  await setThemeMode(store, 'light');
  // An absence can't be polled for, so the pause gives a late reload time to show up before the
  // count is taken.
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(reloads()).toBe(0);
  // One write changes both the mode and the thinking level. The count after the next pause must be
  // exactly one, so a second reload for the same write would be noticed.
  await writeFile(config, '[appearance]\nmode = "dark"\n[model]\nthinking = "low"\n');
  await vi.waitFor(() => expect(store.state.userRuntime?.settings.defaultThinkingLevel).toBe('low'), 3000);
  await new Promise((resolve) => setTimeout(resolve, 600));
  expect(reloads()).toBe(1);
  await stop();
});

test('what was said and typed outlives a killed process, and no thread goes on running', async () => {
  const folder = await temporaryFolder();
  await mkdir(join(folder, 'case'));
  const server = await startModelServer();
  onTestFinished(() => server.close());
  // This answer never ends by itself, which keeps the run going until the process is killed.
  server.script({ pieces: ['The lease '], endless: 'ends ' });
  // Absolute paths keep the imports independent of where the built script lies, and
  // `JSON.stringify` makes each a valid string literal.
  const place = (module: string) => JSON.stringify(join(import.meta.dirname, module));
  const script = await buildNodeScript(`
    import { connectModelServer, startRealStore } from ${place('testing/real-store.ts')};
    import { updateComposerDraft } from ${place('composer-drafts.ts')};
    import { submitComposer } from ${place('submit-composer.ts')};
    const { store } = startRealStore(${JSON.stringify(folder)});
    await connectModelServer(store, ${JSON.stringify(server.baseUrl)});
    await submitComposer(store, store.selectedSessionRef(), 'When does the lease end?');
    await updateComposerDraft(store, store.selectedSessionRef(), 'And the rent');
  `);
  onTestFinished(() => script.remove());
  const child = spawn(process.execPath, [script.path], { stdio: 'inherit' });
  // Listened for before the kill: an exit that came before this call would be missed, and the wait
  // below would never end.
  const ended = once(child, 'exit');
  // Until the child process has saved something the file may not exist; empty text lets the
  // polling go on.
  const remembered = () => readFile(join(folder, 'ui-state.json'), 'utf8').catch(() => '');
  await vi.waitFor(async () => expect(await remembered()).toContain('And the rent'), 8000);
  // One answer still open shows that the kill hits a thread in the middle of its run.
  expect(server.openAnswers()).toBe(1);
  // `SIGKILL` can't be caught, so no shutdown code runs in the child and the next store has only
  // what was already saved.
  child.kill('SIGKILL');
  await ended;

  const { store, stop } = start(folder);
  const state = await store.getState();
  expect(state).toMatchObject({ composerDraft: 'And the rent', startupDiagnostics: [] });
  expect(state.workspaces.flatMap((workspace) => workspace.sessions).map((session) => session.status)).toEqual([
    'idle',
  ]);
  expect((await getSelectedTranscript(store))?.transcript[0]).toMatchObject({ text: 'When does the lease end?' });
  // The interrupted thread must also accept a new message and show its answer.
  server.script('In May.');
  expect((await submitComposer(store, store.selectedSessionRef(), 'Go on')).lastError).toBeUndefined();
  await vi.waitFor(() => expect(store.state.workspaces[0]?.sessions[0]?.preview).toBe('In May.'), 5000);
  await stop();
});

/*
 * Brings a window to the front after files have changed, and counts what the store reads anew. The
 * helper's `activate` triggers one activation, waits for the queued work and answers with two
 * numbers, for configuration and transcript. The first two tests collect one number per
 * activation, so the order of file changes and activations is what they examine. The last one
 * starts two activations at once and looks at how their work is lined up.
 */
import { mkdir, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createThreadStore } from './testing/open-store.ts';
import { reloadTranscriptFromDriver } from '../store/session-loading.ts';
import { recordSettingsSelfWrite } from '../store/file-times.ts';
import { handleWindowActivation, selectSessionFast } from '../store/selection.ts';

async function startWithProject() {
  const { store, driver, folder } = await createThreadStore();
  driver.addWorkspace(folder, { workspaceId: 'w' });
  const session = driver.addSession('w', { id: 's' });
  await mkdir(join(folder, '.corvelane'));
  await mkdir(join(folder, 'home'));
  await selectSessionFast(store, session);
  // They see the same changes a moment later, which may fall into any activation.
  for (const watcher of store.configurationWatchers.values()) watcher.close();
  /** A window comes to the front; answers what was read anew. */
  const activate = async () => {
    // The spies let the real calls through and are set up afresh for each activation, so the
    // counts start at zero and reads between activations are left out.
    const refresh = vi.spyOn(driver.runtimeSupervisor, 'refreshRuntime');
    const read = vi.spyOn(driver, 'getTranscript');
    handleWindowActivation(store);
    // The activation returns before its work is done. Counting without this wait could find zero
    // for a reload that is still to come.
    await store.externalChangeQueues.settled();
    // Refreshes for other workspaces are left out, so that one reload counts once, however many
    // projects it touches.
    const reloads = refresh.mock.calls.filter(([workspace]) => workspace.workspaceId === '__user_settings__');
    const outcome = { configuration: reloads.length, transcript: read.mock.calls.length };
    refresh.mockRestore();
    read.mockRestore();
    return outcome;
  };
  return { store, driver, folder, session, activate };
}

test('the configuration is read anew when a file of it came, changed or went, and only then', async () => {
  const { store, folder, activate } = await startWithProject();
  const file = join(folder, '.corvelane', 'config.toml');
  const counts = [(await activate()).configuration];
  await writeFile(file, '');
  // The new file causes one reload. The second activation finds nothing further to do.
  counts.push((await activate()).configuration, (await activate()).configuration);
  // The content stays the same and the time goes back to 1970. That still counts as a change, so a
  // check for later times alone would miss it.
  await utimes(file, 1, 1);
  counts.push((await activate()).configuration);
  await rm(file);
  counts.push((await activate()).configuration, (await activate()).configuration);
  await writeFile(join(folder, 'home', 'auth.json'), '');
  // This notes the store's own write to `auth.json`. The activation after it must not take that
  // for someone else's change, hence the last 0.
  await recordSettingsSelfWrite(store);
  counts.push((await activate()).configuration);
  expect(counts).toEqual([0, 1, 0, 1, 1, 0, 0]);
});

test('a thread that another program continued is read anew, unless it runs here', async () => {
  const { store, driver, folder, session, activate } = await startWithProject();
  const file = join(folder, 's.jsonl');
  driver.getSessionFilePath = async () => file;
  await writeFile(file, 'one');
  // This first read gives the store something to compare the file with, so the activation that
  // follows reads nothing.
  await reloadTranscriptFromDriver(store, session);
  const counts = [(await activate()).transcript];
  await writeFile(file, 'one two');
  counts.push((await activate()).transcript, (await activate()).transcript);
  await driver.beginUserMessage(session, { text: 'Go' });
  // The store has to know of the run before the file grows, or the change would look like another
  // program's.
  await vi.waitFor(() => expect(store.sessions.of(session).run.since).toBeDefined());
  await writeFile(file, 'one two three');
  counts.push((await activate()).transcript);
  driver.endRun(session);
  await vi.waitFor(() => expect(store.sessionEventQueues.size).toBe(0));
  // What was written during the run is not read at the first activation after its end either.
  counts.push((await activate()).transcript);
  expect(counts).toEqual([0, 1, 0, 0, 0]);
});

test('reconciles of one project follow each other, also after one that failed', async () => {
  const { store, driver } = await startWithProject();
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const order: string[] = [];
  driver.reconcileWorkspace = async () => {
    // Work that overlapped would give 'begin', 'begin'. The pause before 'end' leaves room for
    // that to show.
    order.push('begin');
    await new Promise((resolve) => setTimeout(resolve, 2));
    order.push('end');
    // Two entries are there just at the end of the first pass, so that one fails and the second,
    // with four, succeeds.
    if (order.length === 2) throw new Error('disk');
  };
  handleWindowActivation(store);
  handleWindowActivation(store);
  await vi.waitFor(() => expect(store.externalChangeQueues.size).toBe(0));
  expect(order).toEqual(['begin', 'end', 'begin', 'end']);
  expect(report).toHaveBeenCalledOnce();
  report.mockRestore();
});

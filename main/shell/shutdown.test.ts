/*
 * Checks in which order things are saved and closed when the program quits, restarts or opens an
 * installer. The function run opens a desktop, replaces the saving and closing with functions that
 * add a name to one shared list, and connects the shell's events to the handlers under test. The
 * tests then act on the shell and read that list, the exit code or what the shell has recorded.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createLocalAccount } from '../case/account/case-account.ts';
import type { LegalBridge } from '../case/legal-bridge.ts';
import { onBeforeQuit, onSecondInstance, onWindowAllClosed, openInstaller, restartForActivation } from './shutdown.ts';
import { openDesktop } from './testing/open-desktop.ts';

// Without this, a test's fake clock or its changed environment would reach the tests after it.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

async function run() {
  const opened = await openDesktop();
  const steps: string[] = [];
  // A step is noted when its function is called, not when its promise settles, so the list shows
  // the order of the calls.
  const note = (step: string) => async () => void steps.push(step);
  vi.spyOn(opened.desktop.store.uiStateWriter, 'save').mockImplementation(note('store saved'));
  vi.spyOn(opened.driver, 'close').mockImplementation(note('agents ended'));
  const assertIdle = vi.fn(note('idle'));
  const closeCases = vi.fn(note('cases closed'));
  const legalBridge: LegalBridge = {
    firm: undefined,
    account: createLocalAccount(),
    assertIdleForUpdate: assertIdle,
    close: closeCases,
    prepareSession: async () => undefined,
    forPath: () => Promise.reject(new Error('There is no case.')),
  };
  const application = { desktop: opened.desktop, legalBridge, stops: [note('services stopped') as () => void] };
  opened.shell.onBeforeQuit((event) => onBeforeQuit(application, event));
  opened.shell.onSecondInstance(() => onSecondInstance(application));
  opened.shell.onAllWindowsClosed(() => onWindowAllClosed(application, 'linux'));
  return { ...opened, application, assertIdle, closeCases, steps };
}

test('quitting saves the drafts of all windows, then the state and the cases', async () => {
  const { shell, open, steps } = await run();
  for (const name of ['a', 'b']) {
    const { app } = await open();
    app.onComposerDraftFlushRequested(() => void steps.push(`draft ${name}`));
    await app.getState();
  }
  shell.quit();
  // This one arrives while the first is still saving. It is held as well, but finalFlush is
  // already set, so nothing is saved twice.
  shell.quit();
  expect(shell.exitCode).toBeUndefined();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
  // The services are stopped within the quit event itself, before any draft is asked for.
  expect(steps.slice(0, 3)).toEqual(['services stopped', 'draft a', 'draft b']);
  // A save that was planned before may come in between.
  expect(new Set(steps.slice(3, -1))).toEqual(new Set(['cases closed', 'store saved']));
  expect(steps.at(-1)).toBe('agents ended');
});

test('nothing holds up a quit for longer than five seconds', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { shell, closeCases } = await run();
  // With a closing that never settles, flushEverything can't finish, and only the timer can win
  // the race.
  closeCases.mockReturnValue(new Promise(() => undefined));
  // Must come before the quit, which sets the five-second timer; one set on the real clock would
  // not move with the fake one.
  vi.useFakeTimers();
  shell.quit();
  await vi.advanceTimersByTimeAsync(4999);
  expect(shell.exitCode).toBeUndefined();
  await vi.advanceTimersByTimeAsync(1);
  expect(shell.exitCode).toBe(0);
  expect(warned).toHaveBeenCalledWith('corvelane: persistence flush timed out during quit; quitting anyway.');
});

test('started once more, the program shows its window, or comes back when it is ending', async () => {
  const { shell, open } = await run();
  const { window } = await open();
  window.minimize();
  shell.startSecondInstance();
  expect([window.isFocused(), shell.willRelaunch]).toEqual([true, false]);
  shell.quit();
  // The quit above has already set finalFlush, so this start asks for a relaunch instead of
  // showing the window.
  shell.startSecondInstance();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
  expect(shell.willRelaunch).toBe(true);
});

test('the last window ends the program, except on macOS', async () => {
  const { shell, open, application } = await run();
  // The empty environment keeps a test mode in the real one from changing the result. The handler
  // returns before it stops anything, so the one stop stays in the list.
  onWindowAllClosed(application, 'darwin', {});
  expect(application.stops).toHaveLength(1);
  (await open()).window.close();
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
});

test('a restart happens only when everything is saved and the check holds twice', async () => {
  const { shell, open, application, steps } = await run();
  const { app } = await open();
  let draftIsSafe = false;
  app.onComposerDraftFlushRequested(() => {
    if (!draftIsSafe) throw new Error('The draft could not be saved.');
  });
  await app.getState();
  const ready = () => void steps.push('ready');
  await expect(restartForActivation(application, ready)).rejects.toThrow('The draft could not be saved.');
  // The failed draft ends the attempt before the store is saved or the readiness is checked.
  expect(steps).toEqual([]);

  draftIsSafe = true;
  let checks = 0;
  // The first check passes, the cases close, and the second check throws before the relaunch is
  // requested.
  const secondFails = () => {
    if (++checks === 2) throw new Error('账号已切换，已取消自动重启。');
  };
  await expect(restartForActivation(application, secondFails)).rejects.toThrow('账号已切换');
  expect(shell.willRelaunch).toBe(false);

  steps.length = 0;
  await restartForActivation(application, ready);
  expect(steps).toEqual(['store saved', 'ready', 'cases closed', 'ready']);
  expect(shell.willRelaunch).toBe(true);
  // The quit comes 50 ms after the restart is requested and passes at once, because
  // quittingAfterStoreFlush is already set.
  await vi.waitFor(() => expect(shell.exitCode).toBe(0));
});

test('an installer opens only while nothing runs', async () => {
  const { shell, application, assertIdle } = await run();
  // Only the first check fails. Its own message is replaced by 'busy', which the dialog goes by.
  assertIdle.mockRejectedValueOnce(new Error('请先停止正在运行的任务。'));
  await expect(openInstaller(application, '/updates/setup')).rejects.toThrow(/^busy$/);
  expect(shell.openedPaths).toEqual([]);

  await openInstaller(application, '/updates/setup');
  expect(shell.openedPaths).toEqual(['/updates/setup']);
  shell.openPathError = 'No program opens this.';
  await expect(openInstaller(application, '/updates/setup')).rejects.toThrow('No program opens this.');
  // openPathError is still set, so this call succeeds only because the file is revealed and not
  // opened.
  vi.stubEnv('PORTABLE_EXECUTABLE_FILE', 'D:\\Corvelane.exe');
  await openInstaller(application, '/updates/setup');
  expect(shell.revealedPaths).toEqual(['/updates/setup']);
});

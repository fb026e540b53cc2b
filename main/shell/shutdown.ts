import { CodedError } from '../../base/coded-error.ts';
import type { QuitEvent } from '@corvelane/desktop-shell';
import type { LegalBridge } from '../case/legal-bridge.ts';
import { openPath } from '../services/open-path.ts';
import { readAppTestMode } from './test-mode.ts';
import type { Desktop } from './desktop.ts';
import { flushAllComposerDrafts } from './draft-flush.ts';
import { getForegroundAppWindow } from './window-views.ts';
import { saveWindowPlace } from './window-places.ts';
import { createAppWindow, presentWindowForUser } from './windows.ts';
import { flushPersistence } from '../store/persistence.ts';

/** The longest that a quit waits for what must be saved. */
const QUIT_FLUSH_TIMEOUT_MS = 5000;
const QUIT_DRAFT_TIMEOUT_MS = 2000;
/** For what must not go on with an unsaved draft. */
const STRICT_DRAFT_TIMEOUT_MS = 5000;
/** Lets the answer to the request that restarts the application reach its page. */
const RESTART_DELAY_MS = 50;

/** What runs from start-up to the end, and how it is ended. */
export interface RunningApplication {
  desktop: Desktop;
  /** Present once the case side is there. */
  legalBridge?: LegalBridge;
  /** Ends what was started beside the windows, newest first. Each is ended once. */
  stops: (() => void)[];
  /** The saving of everything before the end, once it has begun. */
  finalFlush?: Promise<void>;
}

/** Requests to quit are held until everything is saved, also those of an impatient user; then one passes. */
export function onBeforeQuit(application: RunningApplication, event: QuitEvent): void {
  const { desktop } = application;
  stopServices(application);
  if (desktop.quittingAfterStoreFlush) return;
  event.preventDefault();
  if (application.finalFlush) return;
  application.finalFlush = Promise.race([flushEverything(application), warnOfTimeout()]);
  const quit = () => {
    desktop.quittingAfterStoreFlush = true;
    desktop.shell.quit();
  };
  application.finalFlush.then(quit, quit);
}

/** On macOS an application goes on without windows; automation wants it to end everywhere. */
export function onWindowAllClosed(
  application: RunningApplication,
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): void {
  if (platform === 'darwin' && !readAppTestMode(env)) return;
  stopServices(application);
  application.desktop.shell.quit();
}

/** Somebody has started the program once more: its window comes forward. One that is ending comes back afterwards. */
export function onSecondInstance({ desktop, finalFlush }: RunningApplication): void {
  if (finalFlush) return desktop.shell.relaunch();
  const window = getForegroundAppWindow(desktop);
  if (window) return presentWindowForUser(window);
  createAppWindow(desktop).catch((error: unknown) => console.error('corvelane: no window could be opened:', error));
}

function stopServices({ desktop, stops }: RunningApplication): void {
  while (stops.length > 0) stops.pop()?.();
  desktop.terminalService?.dispose();
  desktop.terminalService = undefined;
}

/** Never fails: what could not be saved is told, and the rest goes on. */
export async function flushEverything({ desktop, legalBridge }: RunningApplication): Promise<void> {
  const { store } = desktop;
  await Promise.all([flushAllComposerDrafts(desktop, QUIT_DRAFT_TIMEOUT_MS), saveWindowPlace(desktop)]);
  const results = await Promise.allSettled([flushPersistence(store), legalBridge?.close()]);
  // Last, because it may take a while: a command that an agent runs would go on without the program.
  results.push(...(await Promise.allSettled([store.driver.close()])));
  for (const result of results) {
    if (result.status === 'rejected') {
      console.error('corvelane: persistence flush failed during quit:', result.reason);
    }
  }
}

function warnOfTimeout(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(() => {
      console.warn('corvelane: persistence flush timed out during quit; quitting anyway.');
      resolve();
    }, QUIT_FLUSH_TIMEOUT_MS);
  });
}

/**
 * Restarts the application so that the case graph is switched on. The readiness is checked before and after the case
 * side closes, because closing it takes a while; any failure leaves the application running.
 */
export async function restartForActivation(
  { desktop, legalBridge }: RunningApplication,
  assertReady: () => void | Promise<void>,
): Promise<void> {
  await flushDraftsOrFail(desktop);
  await flushPersistence(desktop.store);
  await assertReady();
  await legalBridge?.close();
  await assertReady();
  desktop.shell.relaunch();
  desktop.quittingAfterStoreFlush = true;
  setTimeout(() => desktop.shell.quit(), RESTART_DELAY_MS);
}

/** Hands a downloaded installer to the system once nothing can be lost. */
export async function openInstaller(application: RunningApplication, path: string): Promise<void> {
  const { desktop } = application;
  await assertIdle(application);
  await flushDraftsOrFail(desktop);
  await flushPersistence(desktop.store);
  await assertIdle(application);
  if (process.env['PORTABLE_EXECUTABLE_FILE']) {
    await desktop.shell.revealInFolder(path);
    return;
  }
  await openPath(desktop.shell, path);
}

async function assertIdle({ legalBridge }: RunningApplication): Promise<void> {
  try {
    await legalBridge?.assertIdleForUpdate();
  } catch {
    // By this the update dialog knows why it has to wait.
    throw new CodedError('BUSY', 'busy');
  }
}

async function flushDraftsOrFail(desktop: Desktop): Promise<void> {
  const flushes = await flushAllComposerDrafts(desktop, STRICT_DRAFT_TIMEOUT_MS);
  const failed = flushes.find((flush) => flush.status === 'rejected');
  if (failed) throw failed.reason;
}

import type { ShellWindow, WindowPlace } from '@corvelane/desktop-shell';
import type { Desktop } from './desktop.ts';
import { readSavedPlace, usualSize, writeSavedPlace } from './saved-place.ts';
import { getForegroundAppWindow } from './window-views.ts';

/** Where a new window opens: beside the one that is there, else where the last one stood. */
export async function placeForNewWindow(desktop: Desktop): Promise<Partial<WindowPlace> & typeof usualSize> {
  const before = desktop.appWindows.size > 0 ? getForegroundAppWindow(desktop) : undefined;
  // A window that is closing can't tell any more.
  const place = before ? await before.placeBeside().catch(() => undefined) : readSavedPlace(desktop.store.userDataDir);
  return place ?? usualSize;
}

/** Remembers the place for the next start. Never fails: a window is worth less than the words that are saved with it. */
export async function saveWindowPlace(desktop: Desktop, window = getForegroundAppWindow(desktop)): Promise<void> {
  const place = window && (await placeOf(window));
  if (!place) return;
  await writeSavedPlace(desktop.store.userDataDir, place).catch((error: unknown) => {
    console.error('corvelane: the place of the window could not be saved:', error);
  });
}

/** A window that is closing can't tell any more. */
const placeOf = (window: ShellWindow) => window.readPlace().catch(() => undefined);

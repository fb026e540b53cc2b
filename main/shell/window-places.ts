import { join } from 'node:path';
import type { ShellWindow, WindowPlace } from '@corvelane/desktop-shell';
import { readJsonWithBackup, writeFileAtomicQueued } from '../../base/atomic-json.ts';
import type { Desktop } from './desktop.ts';
import { getForegroundAppWindow } from './window-views.ts';

const usual = { width: 1480, height: 980 };
/** So far a further window lies from the one it was opened from: exactly over it, nothing would seem to have happened. */
const STEP = 32;

/** Where a new window opens: beside the one that is there, else where the last one stood. */
export async function placeForNewWindow(desktop: Desktop): Promise<Partial<WindowPlace> & typeof usual> {
  const before = desktop.appWindows.size > 0 ? getForegroundAppWindow(desktop) : undefined;
  const place = before ? await placeOf(before) : await readSavedPlace(desktop);
  if (!place) return usual;
  return before ? { ...place, x: place.x + STEP, y: place.y + STEP, isMaximized: false } : place;
}

/** Remembers the place for the next start. Never fails: a window is worth less than the words that are saved with it. */
export async function saveWindowPlace(desktop: Desktop, window = getForegroundAppWindow(desktop)): Promise<void> {
  const place = window && (await placeOf(window));
  if (!place) return;
  await writeFileAtomicQueued(fileOf(desktop), `${JSON.stringify(place)}\n`).catch((error: unknown) => {
    console.error('corvelane: the place of the window could not be saved:', error);
  });
}

const fileOf = ({ store }: Desktop) => join(store.userDataDir, 'window.json');

/** A window that is closing can't tell any more. */
const placeOf = (window: ShellWindow) => window.readPlace().catch(() => undefined);

async function readSavedPlace(desktop: Desktop): Promise<WindowPlace | undefined> {
  const { value } = await readJsonWithBackup(fileOf(desktop));
  const { x, y, width, height, isMaximized } = (value ?? {}) as Partial<Record<keyof WindowPlace, unknown>>;
  const numbers = [x, y, width, height];
  if (!numbers.every((number) => Number.isFinite(number))) return undefined;
  return { x, y, width, height, isMaximized: isMaximized === true } as WindowPlace;
}

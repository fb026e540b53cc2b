import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WindowPlace } from '@corvelane/desktop-shell';
import { writeFileAtomicQueued } from '../../base/atomic-json.ts';

export const usualSize = { width: 1480, height: 980 };

const fileIn = (userDataDir: string) => join(userDataDir, 'window.json');

/** Nothing when it can't be read: the window then opens where the system puts it. */
export function readSavedPlace(userDataDir: string): WindowPlace | undefined {
  const { x, y, width, height, isMaximized } = readFields(fileIn(userDataDir));
  const numbers = [x, y, width, height];
  if (!numbers.every((number) => Number.isFinite(number))) return undefined;
  return { x, y, width, height, isMaximized: isMaximized === true } as WindowPlace;
}

/** Without waiting: the browser starts at this very moment. */
function readFields(path: string): Partial<Record<keyof WindowPlace, unknown>> {
  try {
    return Object(JSON.parse(readFileSync(path, 'utf8'))) as object;
  } catch {
    return {};
  }
}

export const writeSavedPlace = (userDataDir: string, place: WindowPlace): Promise<void> =>
  writeFileAtomicQueued(fileIn(userDataDir), `${JSON.stringify(place)}\n`);

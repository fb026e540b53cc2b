/*
 * Checks which papers are held back, now and after the next start, depending on how their opening
 * ended. Each case begins a paper in the first page, lets something happen to it, and then
 * compares the running Openings with a new one on the same folder.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Openings } from './openings.ts';

const [first, second] = [1, 2];

test.each<[string, (openings: Openings) => void, { now: boolean; afterStart: boolean }]>([
  ['stops the program', () => undefined, { now: false, afterStart: true }],
  ['is seen', (openings) => openings.end('paper', first), { now: false, afterStart: false }],
  ['stops its window', (openings) => openings.lose(first), { now: true, afterStart: true }],
  ['is loading while its window is closed', (openings) => openings.close(first), { now: false, afterStart: false }],
  [
    'stops one window, and is seen in another',
    (openings) => {
      // Losing the first page holds the paper back at once, and the proper end in the second page
      // doesn't lift that or remove the note.
      openings.begin('paper', second);
      openings.lose(first);
      openings.end('paper', second);
    },
    { now: true, afterStart: true },
  ],
  [
    'stops its window, and is wanted all the same',
    (openings) => {
      // The release deletes the note that the lost page left; begin writes a new one, and end
      // removes it again.
      openings.lose(first);
      openings.release('paper');
      openings.begin('paper', first);
      openings.end('paper', first);
    },
    { now: false, afterStart: false },
  ],
])('a paper that %s', async (_name, happen, isHeld) => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-openings-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const openings = new Openings(join(folder, 'opening'));
  openings.begin('paper', first);
  openings.begin('other', first);
  openings.end('other', first);
  happen(openings);
  // The constructor reads the notes in the folder, so a second instance sees what a next start
  // would.
  const next = new Openings(join(folder, 'opening'));
  expect({ now: openings.isHeld('paper'), afterStart: next.isHeld('paper') }).toEqual(isHeld);
  expect(next.isHeld('other')).toBe(false);
});

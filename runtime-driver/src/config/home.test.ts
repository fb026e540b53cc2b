/*
 * Checks on real folders that `keepPrivate` sets mode 700.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { keepPrivate } from './home.ts';

test.runIf(process.platform !== 'win32')('only its owner can look into the home, also into one that is there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-home-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  chmodSync(folder, 0o755);
  // For the folder that exists, `chmodSync` has to do it, since `mkdirSync` leaves its mode alone;
  // the nested one is created.
  for (const home of [folder, join(folder, 'new/home')]) {
    keepPrivate(home);
    expect(statSync(home).mode & 0o777).toBe(0o700);
  }
});

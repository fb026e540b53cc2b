import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import { patience, type RunningApp } from './app.ts';

/** Waits until these half-written words are on disk, where a kill can't take them any more. */
export async function waitForKeptWords({ userDataDir }: RunningApp, words: string): Promise<void> {
  const folder = join(userDataDir, 'half-written');
  await vi.waitFor(async () => {
    // What is still being written isn't there yet.
    const names = (await readdir(folder)).filter((name) => name.endsWith('.json'));
    const files = await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')));
    expect(files.join('')).toContain(words);
  }, patience);
}

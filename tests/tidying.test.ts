/*
 * Renames, trashes and restores one text file of the English sample case through the window, and
 * holds each step against the folder on disk. The bytes read at the start are the measure: they
 * must stand under the new name after the rename and again after the restore. Each step needs the
 * one before it, and the history can only show both names because the rename comes first.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { patience, startApp } from './support/app.ts';
import { pressNamed } from './support/press.ts';
import { copySampleCase } from './support/sample-case.ts';

test('a paper is renamed, thrown away and brought back, and its history tells of it', async () => {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-tidying-'));
  const folder = await copySampleCase('en', root);
  // What is thrown away lands in a trash of its own.
  const app = await startApp({ workspaces: [folder], env: { XDG_DATA_HOME: join(root, 'share') } });
  onTestFinished(async () => {
    await app.stop();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  const page = await app.page();
  await page.setViewport({ width: 1480, height: 980 });
  const click = (name: string, role?: string) => pressNamed(page, name, role);
  const focusedPath = () => page.evaluate(() => document.activeElement?.getAttribute('data-path'));
  // `readdir` promises no order; sorting makes it the same file in each run.
  const [name] = (await readdir(folder)).filter((one) => one.endsWith('.txt')).toSorted();
  const bytes = await readFile(join(folder, name!));

  await click('Workbench');
  await click('Materials', 'tab');
  await page.locator(`::-p-aria([name="Select ${name}"])`).wait();
  await click('File tree');
  await page.locator(`[data-path="${name}"]`).wait();
  await page.focus(`[data-path="${name}"]`);
  await page.keyboard.press('F2');
  await page.locator('[role="dialog"] input').wait();
  // The `\n` at the end is typed as Enter and confirms the dialog.
  await page.keyboard.type('Messages.txt\n');
  // Delete goes to whatever has the focus, so the renamed row must have it before the key is
  // pressed.
  await vi.waitFor(async () => expect(await focusedPath()).toBe('Messages.txt'), patience);
  expect(await readFile(join(folder, 'Messages.txt'))).toEqual(bytes);

  await page.keyboard.press('Delete');
  await click('Move to Trash');
  await vi.waitFor(async () => expect(await readdir(folder)).not.toContain('Messages.txt'), patience);
  await click('Collapse project files');
  await click('Versions · Version history: Messages.txt');
  const history = () => page.$eval('.history', ({ textContent }) => textContent);
  await vi.waitFor(async () => expect(await history()).toContain(`${name} → Messages.txt`), patience);
  expect(await history()).toContain('· Missing');
  await click('Restore as new version');
  await click('Confirm restore as new version');
  // The restore runs on after the click; reading the file before this text appears could come too
  // early.
  await page.locator('::-p-text(Completed 1 item)').wait();
  expect(await readFile(join(folder, 'Messages.txt'))).toEqual(bytes);
});

/*
 * Starts the program three times on one data directory and one home. The first run is killed with
 * two openings still under way, the second must hold the project back until a button is pressed,
 * and the third must remember that choice. Workspaces are handed over at the first start alone, so
 * the later lists come from what the program stored.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { openingOfFile, openingOfProject } from '../common/openings.ts';
import { patience, startApp } from './support/app.ts';
import { pressNamed } from './support/press.ts';

declare const corvelaneApp: CorvelaneApp;

test('what was being opened when the program was killed is not opened again by itself', async () => {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-held-'));
  const [bad, good] = ['Harbour', 'Market'].map((name) => join(root, name)) as [string, string];
  for (const folder of [bad, good]) await mkdir(folder);
  await writeFile(join(bad, 'letter.txt'), 'Dear Sir');
  const places = { userDataDir: join(root, 'data'), home: join(root, 'home') };
  let app = await startApp({ ...places, workspaces: [bad, good] });
  onTestFinished(async () => {
    await app.stop();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });

  let page = await app.page();
  const { workspaces } = await page.evaluate(() => corvelaneApp.getState());
  const { id } = workspaces.find(({ path }) => path === bad)!;
  const openings = [openingOfProject(id), openingOfFile(id, 'letter.txt')];
  // Nothing here reports an end to these two, so the kill finds both still under way.
  for (const opening of openings) await page.evaluate((what) => corvelaneApp.beginOpening(what), opening);
  await app.kill();

  app = await startApp(places);
  page = await app.page();
  const names = () => page.evaluate(async () => (await corvelaneApp.getState()).workspaces.map(({ name }) => name));
  expect(await names()).toEqual(['Market']);
  // The file was being opened at the kill as well, so beginning it again is answered with false.
  expect(await page.evaluate((what) => corvelaneApp.beginOpening(what), openings[1]!)).toBe(false);
  await pressNamed(page, 'Open it all the same');
  await vi.waitFor(async () => expect((await names()).toSorted()).toEqual(['Harbour', 'Market']), patience);
  // Ended in the regular way, so that the next start has no interrupted opening to hold back.
  await app.stop();

  app = await startApp(places);
  page = await app.page();
  expect((await names()).toSorted()).toEqual(['Harbour', 'Market']);
});

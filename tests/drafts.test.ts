import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { patience, startApp } from './support/app.ts';

declare const corvelaneApp: CorvelaneApp;

const composer = 'textarea[aria-label="Composer"]';
const draftOf = (page: Page) => page.$eval(composer, (field) => (field as HTMLTextAreaElement).value);

test('two windows write one draft at the same time, 1,000 keys, and no letter is lost', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-drafts-'));
  const workspace = join(folder, 'case');
  await mkdir(workspace);
  const app = await startApp({
    userDataDir: join(folder, 'data'),
    home: join(folder, 'home'),
    workspaces: [workspace],
  });
  onTestFinished(async () => {
    await app.stop();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const first = await app.page();
  await first.evaluate(async () => {
    const { selectedWorkspaceId: workspaceId } = await corvelaneApp.getState();
    await corvelaneApp.createSession({ workspaceId, title: 'thread' });
  });
  await first.waitForSelector(composer);
  await first.keyboard.down('Control');
  await first.keyboard.press('n');
  await first.keyboard.up('Control');
  const second = await app.page(1);
  await second.waitForSelector(composer);

  const type = async (page: Page, letter: string) => {
    await page.focus(composer);
    for (let count = 0; count < 500; count++) {
      await page.keyboard.type(letter);
      // Now and then a thought, long enough for the draft to be written.
      if (count % 100 === 99) await new Promise((resolve) => setTimeout(resolve, 450));
    }
  };
  await Promise.all([type(first, 'a'), type(second, 'b')]);
  await vi.waitFor(async () => {
    const [one, other] = [await draftOf(first), await draftOf(second)];
    expect(one).toBe(other);
    expect(one.replaceAll('b', '')).toHaveLength(500);
    expect(one.replaceAll('a', '')).toHaveLength(500);
  }, patience);
});

test('what was written for a new conversation is there when the program starts again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-drafts-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const workspace = join(folder, 'case');
  await mkdir(workspace);
  const run = { userDataDir: join(folder, 'data'), home: join(folder, 'home'), workspaces: [workspace] };
  const prompt = 'textarea[aria-label="New conversation prompt"]';

  const before = await startApp(run);
  onTestFinished(() => before.stop());
  await (await before.page()).waitForSelector(prompt);
  await (await before.page()).type(prompt, 'Is the notice valid?');
  await before.stop();

  const after = await startApp(run);
  onTestFinished(() => after.stop());
  const page = await after.page();
  await page.waitForSelector(prompt);
  await page.waitForFunction(
    (field) => (document.querySelector(field) as HTMLTextAreaElement).value === 'Is the notice valid?',
    {},
    prompt,
  );
});

import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { patience, startApp } from './support/app.ts';
import { ask } from './support/case-window.ts';
import { startManagedService } from './support/managed-service.ts';
import { outsideBrowser } from './support/outside-browser.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

/** The program of a firm with a managed service, and one case. */
async function start() {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-firm-'));
  const folder = join(root, '买卖合同纠纷');
  await mkdir(folder);
  await writeFile(join(folder, '合同.txt'), '货款五万元。');
  const service = await startManagedService();
  const browser = await outsideBrowser(join(root, 'browser'));
  const app = await startApp({
    workspaces: [folder],
    env: { ...browser.env, CORVELANE_SERVICE_URL: service.url },
  });
  onTestFinished(async () => {
    await app.stop();
    await service.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  return { root, folder, service, browser, app, page: await app.page() };
}

const account = (page: Page) => page.evaluate(async () => (await legalApp.bootstrap()).account);

async function signIn(page: Page) {
  await page.evaluate(() => legalApp.beginBrowserLogin());
  await vi.waitFor(async () => expect((await account(page)).authorization.status).toBe('success'), patience);
}

const newThread = (page: Page) =>
  page.evaluate(async () => {
    const { workspaces } = await corvelaneApp.getState();
    await corvelaneApp.createSession({ workspaceId: workspaces[0]!.id });
  });

test('A lawyer signs in with the browser and asks; the firm’s model answers and the run is paid for once', async () => {
  const { service, page, browser } = await start();
  await signIn(page);
  expect(await browser.page()).toContain('授权已收到，请返回 Corvelane。');
  expect(await account(page)).toMatchObject({ user: { name: '林律师', firmName: '恒信律师事务所', used: 0 } });
  await newThread(page);
  service.models.script('货款为五万元。');
  expect(await ask(page, '货款多少？')).toBe('货款为五万元。');
  await vi.waitFor(() => expect(service.runs).toMatchObject([{ kind: 'conversation', ends: ['completed'] }]), patience);
  expect((await account(page)).user).toMatchObject({ used: 1 });
});

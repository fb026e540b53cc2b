/*
 * Starts the program on temporary case folders with a scripted model server and checks that work
 * in progress can be stopped. One test keeps three model answers open at once and withdraws the
 * agent's rights in one case; the other stops a question while sixty PDFs wait to be read. The
 * server's view, its open answers and received requests, is compared with what the conversation
 * reports. A scripted reply depends on whether a request offers tools: those without get a title.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { makePdf } from '../main/case/testing/make-pdf.ts';
import { patience, startApp } from './support/app.ts';
import { ask, openCaseThread, readConversation } from './support/case-window.ts';
import { startModelServer } from './support/model-server.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

/** The program with a scripted model and these projects. */
async function start(names: readonly string[]) {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-stops-'));
  const folders = names.map((name) => join(root, name));
  for (const folder of folders) await mkdir(folder);
  const server = await startModelServer();
  const app = await startApp({ workspaces: folders });
  // The program stops before the server and the folder go, so nothing still asks for answers or
  // writes files while they are removed.
  onTestFinished(async () => {
    await app.stop();
    await server.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  return { folders, server, page: await app.page() };
}

const submit = (page: Page, text: string) => page.evaluate((text) => corvelaneApp.submitComposer(text), text);

test('“Read only” in the composer stops the agent and the analysis of that case, and no other', async () => {
  const { server, page, folders } = await start(['甲案', '乙案']);
  for (const folder of folders) await writeFile(join(folder, '合同.txt'), '月租金五千元。');
  // An endless answer stays open until the program breaks it off, so the number of open answers
  // equals the work still going on.
  server.respond(({ tools }) => (tools.length > 0 ? { endless: '继续。' } : '标题'));
  await openCaseThread(page, server.baseUrl, '乙案');
  await submit(page, '写下去');
  // 甲案 is opened last and stays in the window, so the choice in the composer below applies to it
  // while 乙案 works on in the background.
  await openCaseThread(page, server.baseUrl, '甲案');
  await submit(page, '写下去');
  await page.evaluate(async () => {
    const { workspaces } = await corvelaneApp.getState();
    const { id } = await legalApp.project(workspaces.find(({ name }) => name === '甲案')!.id);
    await legalApp.syncFiles(id);
    // This has to return while the analysis is still going, because the model's answer to it never
    // ends.
    await legalApp.run(id, 'analyze', '分析');
  });
  // Two agents and one analysis make three. Choosing “Read only” before all three are open could
  // pass without having stopped anything.
  await vi.waitFor(() => expect(server.openAnswers()).toBe(3), patience);

  await page.select('select[aria-label="What the agent may do in this case"]', 'read-only');
  // Three less the agent and the analysis of 甲案 leaves one, the agent of 乙案.
  await vi.waitFor(() => expect(server.openAnswers()).toBe(1), patience);
  await vi.waitFor(async () => expect((await readConversation(page)).running).toBe(1), patience);
  // Reads the newest run of 甲案 afresh at each call, so it can be polled until the cancellation is
  // recorded.
  const runStatus = () =>
    page.evaluate(async () => {
      const [matter] = (await legalApp.list()).filter(({ name }) => name === '甲案');
      return (await legalApp.get(matter!.id)).runs.at(-1)?.status;
    });
  await vi.waitFor(async () => expect(await runStatus()).toBe('cancelled'), patience);
});

test('The first question of a large folder can be stopped while its documents are read', async () => {
  const { server, page, folders } = await start(['大案']);
  // Forty pages of forty lines, written sixty times, give 2400 pages to read, which leaves time to
  // press the button.
  const pages = Array.from({ length: 40 }, (_, page) =>
    Array.from({ length: 40 }, () => `第 ${page} 页：租金五千元。`),
  );
  const pdf = makePdf(pages);
  for (let number = 0; number < 60; number++) await writeFile(join(folders[0]!, `${number}.pdf`), pdf);
  server.respond(({ tools }) => (tools.length > 0 ? '看过了。' : '标题'));
  await openCaseThread(page, server.baseUrl, '大案');
  await submit(page, '租金多少？');
  const running = async () => (await readConversation(page)).running;
  // At once: a real click waits until the button stands still, and by then a busy machine may have read them all.
  const stop = await page.waitForSelector('::-p-aria([name="Stop run"][role="button"])', patience);
  await stop!.evaluate((button) => (button as HTMLElement).click());
  await vi.waitFor(async () => expect(await running()).toBe(0), { timeout: 10_000, interval: 20 });
  // No request with tools means that the stop came before the question reached the model. The
  // request for a title may have arrived and is left out.
  expect(server.requests.filter(({ tools }) => tools.length > 0)).toEqual([]);
  // The stopped thread has to stay usable: the next question gets its normal answer.
  expect(await ask(page, '那么押金呢？')).toBe('看过了。');
});

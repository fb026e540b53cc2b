/*
 * Follows one case through the graph view by pressing what a person would press. A scripted model
 * draws the flow, then searches the papers and saves an opinion that cites a passage. The
 * opinion's card goes from awaiting review to reviewed, and then to a warning once a paper has
 * changed. The steps build on each other, so their order matters. At the end the program is killed
 * in the middle of a drag and started again on the same data.
 */
import { appendFile, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { patience, type RunningApp, startApp } from './support/app.ts';
import { openCaseThread, readConversation } from './support/case-window.ts';
import { type ModelServer, startModelServer } from './support/model-server.ts';
import { pressNamed as press } from './support/press.ts';
import { copySampleCase } from './support/sample-case.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

/** Draws the flow when it is asked for one, else writes an opinion on what it finds about the delivery. */
function workLikeAnAgent(server: ModelServer): void {
  server.respond(({ messages, tools }) => {
    if (tools.length === 0) return '标题';
    // Only tool results after the last user message count. They tell how far the present turn has
    // come, and earlier turns do not disturb the script.
    const results = messages
      .slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
      .filter(({ role }) => role === 'tool');
    if (tools.includes('save_case_flow')) {
      if (results.length > 0) return '流程已保存。';
      const stages = [
        { title: '查明交货', tasks: [{ title: '核对到货日期' }, { title: '核对付款' }] },
        { title: '起诉', after: [0], tasks: [{ title: '起草起诉状' }] },
      ];
      return { pieces: [{ tool: 'save_case_flow', arguments: { stages } }] };
    }
    // Without a result it searches, with one it saves the opinion, and with two it closes the
    // turn.
    if (results.length === 0) return { pieces: [{ tool: 'case_search', arguments: { query: '正在卸' } }] };
    if (results.length > 1) return '意见已保存。';
    // Takes the first passage that was found. The pattern fits ids such as 1a2b3c4d-ab and
    // 1a2b3c4d-5e6f-ab. A search without a hit makes this throw, as there is nothing to cite.
    const id = /"id":"([\da-f]{8}(?:-[\da-f]{4})?-[a-z]+)"/.exec(results[0]!.text)![1]!;
    const artifacts = [{ kind: 'analysis', title: '到货日期意见', body: `两台设备于 4 月 18 日到货[[${id}]]。` }];
    return { pieces: [{ tool: 'save_result', arguments: { facts: [], artifacts } }] };
  });
}

/**
 * Line breaks and runs of spaces become one space, so a card's text can be compared whatever its
 * layout.
 */
const cards = (page: Page) =>
  page.$$eval('.node', (nodes) => nodes.map((node) => (node as HTMLElement).innerText.replaceAll(/\s+/g, ' ')));
/**
 * Polls until a card contains the text and returns the whole text of that card, so callers can go
 * on to check its state.
 */
const findCard = (page: Page, text: string) =>
  vi.waitFor(async () => {
    const found = (await cards(page)).find((card) => card.includes(text));
    expect(found, `a card with "${text}" among ${(await cards(page)).join(' | ')}`).toBeDefined();
    return found!;
  }, patience);
const select = async (page: Page, title: string) => {
  await findCard(page, title);
  // What a card opens beside the graph takes room from the canvas.
  await press(page, '适应窗口');
  await page.locator(`.react-flow__node[aria-label*="${title}"]`).click();
  // Waiting for the title beside the graph makes sure that the buttons pressed next belong to this
  // card and not to the one selected before.
  await page.locator(`.inspector ::-p-text(${title})`).wait();
};

test('a case becomes a flow: drawn by the agent, corrected, worked on, reviewed, and warned of when its papers change', async () => {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-graph-view-'));
  const folder = await copySampleCase('zh-CN', root);
  const server = await startModelServer();
  workLikeAnAgent(server);
  // Both starts share these folders; what is still there after the kill can only come from them.
  const places = { userDataDir: join(root, 'data'), home: join(root, 'home') };
  const env = { CORVELANE_CASE_GRAPH_ENABLED: '1', CORVELANE_LANGUAGE: 'zh-CN' };
  let app: RunningApp | undefined = await startApp({ ...places, workspaces: [folder], env });
  onTestFinished(async () => {
    // Stops whichever program is current, as the variable is set again after the kill.
    await app?.stop();
    await server.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  let page = await app.page();
  await page.setViewport({ width: 1480, height: 980 });
  await openCaseThread(page, server.baseUrl, '恒岳诉沐泽 设备买卖纠纷');
  const caseId = await page.evaluate(async () => {
    const { workspaces } = await corvelaneApp.getState();
    const { id } = await legalApp.project(workspaces[0]!.id);
    // The papers are registered before the flow is drawn and searched for.
    await legalApp.syncFiles(id);
    return id;
  });
  await press(page, '工作台');
  await press(page, '办理图', 'tab');

  await press(page, '生成办理流程');
  await page.locator('::-p-aria([name="办案目标与要求"])').fill('追回剩余货款');
  await press(page, '生成可编辑流程');
  await findCard(page, '核对到货日期');

  await select(page, '查明交货');
  await press(page, '编辑');
  await page.locator('::-p-aria([name="名称"][role="textbox"])').fill('查明交货与验收');
  await press(page, '保存版本');
  await findCard(page, '查明交货与验收');

  await select(page, '核对到货日期');
  // This only puts the words into the composer. The turn begins with the Enter below.
  await press(page, '交给 Agent');
  await page.locator('.composer ::-p-text(请办理这个事项: 核对到货日期)').wait();
  // It takes the focus a frame after the words.
  await page.waitForSelector('.composer textarea:focus');
  await page.keyboard.press('Enter');
  // The three values are compared as one object, so a failure shows the last answer, the running
  // count and the error together.
  await vi.waitFor(async () => {
    const { answers, running, error } = await readConversation(page);
    expect({ last: answers.at(-1), running, error }).toEqual({ last: '意见已保存。', running: 0, error: undefined });
  }, patience);
  // An opinion from the agent starts as not reviewed; only the press below changes that.
  expect(await findCard(page, '到货日期意见')).toContain('待复核');
  await select(page, '到货日期意见');
  await press(page, '确认复核');
  await vi.waitFor(async () => expect(await findCard(page, '到货日期意见')).toContain('已复核'), patience);

  // The chat record is found by its number, so its full name need not be written here.
  const chat = (await readdir(folder)).find((name) => name.startsWith('04'))!;
  await appendFile(join(folder, chat), '\n（补充导出）\n');
  // The change is on disk only until the files are synced; then the reviewed opinion has to show
  // that its basis has changed.
  await page.evaluate((id) => legalApp.syncFiles(id), caseId);
  await vi.waitFor(async () => expect(await findCard(page, '到货日期意见')).toContain('依据已变化'), patience);

  // Killed with a card in the hand.
  const card = await page.$('.react-flow__node[aria-label*="核对付款"]');
  // The card is gripped 30 by 10 pixels inside its corner and moved 60 to the right and 50 down.
  // The button is never let go, so the kill falls into an unfinished drag.
  const { x, y } = (await card!.boundingBox())!;
  await page.mouse.move(x + 30, y + 10);
  await page.mouse.down();
  await page.mouse.move(x + 90, y + 60, { steps: 5 });
  await app.kill();
  app = await startApp({ ...places, workspaces: [folder], env });
  page = await app.page();
  // The corrected title shows that the saved version outlived the kill.
  await findCard(page, '查明交货与验收');
  // Nothing was selected since the start, so the opinion beside the graph is the selection from
  // before the kill.
  await page.locator('.inspector ::-p-text(到货日期意见)').wait();
});

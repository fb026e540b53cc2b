/*
 * Asks one question about the sample case and works with the citations in its answer. Pressing a
 * number must show the right document with the right words marked, even after the files have
 * changed and the program was restarted. The other two tests write a replacement for a marked
 * passage, in one window and in two, and kill the program. They wait for the words to be kept
 * before the kill, since only kept words can come back.
 */
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { patience } from './support/app.ts';
import { answerWithCitations } from './support/cited-answer.ts';
import { waitForKeptWords } from './support/half-written.ts';
import { prepareSampleProgram, type SampleProgram } from './support/sample-program.ts';

declare const corvelaneApp: CorvelaneApp;

const searches = ['验收合格', '签收', '月底前', '催款', '来电'];
/**
 * Four citations in the order of the passages below, so the button with number 1 belongs to the
 * first entry.
 */
const answer = `合同[01: 验收合格之日起 30 日内]、送货单[02: 签收日期]、聊天[04: 收到，月底前安排付款。 #2]、催款函[05: 催款函]。`;

/** What each number has to show. The passages of a PDF are its pages. */
const passages = [
  { tab: '01 设备买卖合同.docx', words: '验收合格之日起 30 日内' },
  { tab: '02 送货单 20250418.pdf', words: '签收日期' },
  { tab: '04 与沐泽陈立的聊天记录.txt', words: '收到，月底前安排付款。', before: '2025-07-14 14:02' },
  { tab: '05 催款函 20250815.docx', words: '催款函' },
];

/** In the page: the shown tab, the words that are marked in it and the text before them. */
function shownPassage() {
  // This function is sent to the page as text, so it may use only what it declares itself and what
  // the page has. A panel that is inert is not the one being shown.
  const panel = document.querySelector('.document-panel:not([inert])');
  // A document may be shown in a frame with its own document. The marks are then looked for in
  // there, not in the panel.
  const frame = panel?.querySelector('iframe')?.contentDocument;
  const marks = [...((frame ?? panel)?.querySelectorAll('[data-citation], mark') ?? [])];
  const [mark] = marks;
  // Stays empty unless a mark is found outside a frame, and then gives empty text. Otherwise it
  // runs from the start of the mark's parent up to the mark.
  const range = document.createRange();
  if (mark && !frame) {
    range.setStart(mark.parentElement!, 0);
    range.setEndBefore(mark);
  }
  return {
    tab: document.querySelector('.document-tab.is-active')?.textContent ?? '',
    words: marks.map(({ textContent }) => textContent).join(''),
    before: range.toString().slice(-60),
  };
}

async function expectPassages(page: Page) {
  for (const [index, { tab, words, before = '' }] of passages.entries()) {
    // The numbers start at 1 and the index at 0. The text must match exactly, so 1 would not find
    // 10.
    await page.locator(`::-p-xpath(//button[contains(@class, "citation")][.="${index + 1}"])`).click();
    // The document opens some time after the press, so tab, marks and preceding text are read anew
    // until they all fit.
    await vi.waitFor(async () => {
      const shown = await page.evaluate(shownPassage);
      expect(shown.tab).toContain(tab);
      expect(shown.words).toContain(words);
      // The words alone would not tell where in the chat the mark stands; the time before them
      // does.
      expect(shown.before).toContain(before);
    }, patience);
  }
}

/** The Chinese sample case in the program, with an answer that cites its papers. */
async function askAboutCase(): Promise<SampleProgram & { page: Page }> {
  const program = await prepareSampleProgram();
  const { server, start } = program;
  server.respond(answerWithCitations(searches, answer, '付款'));
  const page = await start();
  // Runs in the page and can't see this file's variables, so the address of the scripted server is
  // passed in.
  await page.evaluate(async (baseUrl) => {
    const models = [{ id: 'scripted' }];
    const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
    await corvelaneApp.setCustomProvider('', provider);
    // The provider has to exist before its model can be made the default, and the thread started
    // below needs that default.
    await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
    const { workspaces } = await corvelaneApp.setActiveView('new-thread');
    await corvelaneApp.startThread({ rootWorkspaceId: workspaces[0]!.id, environment: 'local', prompt: '欠款？' });
  }, server.baseUrl);
  return { ...program, page };
}

test('each number of an answer opens its passage, also after the files were moved and replaced and the program was started again', async () => {
  const { start, running, folder, page } = await askAboutCase();
  await expectPassages(page);

  // The chat now holds the cited sentence alone, without the time that has to stand before it. The
  // passage can therefore only come from the version the answer was based on.
  await writeFile(join(folder, '04 与沐泽陈立的聊天记录.txt'), '收到，月底前安排付款。');
  await mkdir(join(folder, '往来函件'));
  // The letter keeps its name but lies in another folder, so its old path no longer leads to it.
  await rename(join(folder, '05 催款函 20250815.docx'), join(folder, '往来函件', '05 催款函 20250815.docx'));
  await running().stop();
  const next = await start();
  await next.setViewport({ width: 1100, height: 800 });
  // The document that was read last is there before anything is pressed.
  await vi.waitFor(async () => expect((await next.evaluate(shownPassage)).tab).toContain('05 催款函'), patience);
  // The same expectations as before the changes, now in a program that was started anew.
  await expectPassages(next);
});

test('a half-written replacement is there again after the program was killed', async () => {
  const { start, running, page } = await askAboutCase();
  await page.locator('::-p-xpath(//button[contains(@class, "citation")][.="3"])').click();
  const mark = await page.waitForSelector('mark');
  // Three clicks select the whole line around the mark, and a selection is what the button for a
  // replacement works on.
  await mark!.click({ count: 3 });
  await page.locator('::-p-xpath(//button[.="修改选段"])').click();
  await page.locator('.passage-editor textarea').fill('收到，八月十五日前付清。');
  // Without this wait the kill could come before the words were kept, and the test would fail by
  // chance.
  await waitForKeptWords(running(), '收到，八月十五日前付清。');
  await running().kill();
  const next = await start();
  // Gives undefined while there is no editor yet, so the polling goes on until it is back with its
  // text.
  const typed = () =>
    next.evaluate(() => document.querySelector<HTMLTextAreaElement>('.passage-editor textarea')?.value);
  await vi.waitFor(async () => expect(await typed()).toBe('收到，八月十五日前付清。'), patience);
});

test('two windows write on one replacement, and it comes back after a kill', async () => {
  const { start, running, page: first } = await askAboutCase();
  // The answer must be there before the second window opens, as both windows press its third
  // number.
  await first.waitForSelector('.citation');
  await first.keyboard.down('Control');
  await first.keyboard.press('n');
  await first.keyboard.up('Control');
  // Pages are counted from 0, so 1 is the window that the keys have just opened.
  const second = await running().page(1);
  await second.setViewport({ width: 1480, height: 980 });
  const words = '.passage-editor textarea';
  const replaceMarked = async (page: Page) => {
    await page.locator('::-p-xpath(//button[contains(@class, "citation")][.="3"])').click();
    await (await page.waitForSelector('mark'))!.click({ count: 3 });
    await page.locator('::-p-xpath(//button[.="修改选段"])').click();
  };
  // A missing field makes the read throw, which counts as one more failed try, so this waits for
  // the editor as well as for its text.
  const expectWords = (page: Page, text: string) =>
    vi.waitFor(async () => {
      expect(await page.$eval(words, (field) => (field as HTMLTextAreaElement).value)).toBe(text);
    }, patience);
  await replaceMarked(first);
  await first.locator(words).fill('收到，八月十五日前付清。');
  // The first window's words are kept before the second opens the same passage, so it has
  // something to find.
  await waitForKeptWords(running(), '收到，八月十五日前付清。');
  await replaceMarked(second);
  await expectWords(second, '收到，八月十五日前付清。');
  // Typing adds to the text, where filling would replace it. The expected text is thus the words
  // of both windows.
  await second.type(words, '谢谢。');
  // Nothing is pressed in the first window: the words typed in the second have to arrive there by
  // themselves.
  await expectWords(first, '收到，八月十五日前付清。谢谢。');
  await waitForKeptWords(running(), '收到，八月十五日前付清。谢谢。');
  await running().kill();
  // The new window must open the editor by itself, with what both had written.
  await expectWords(await start(), '收到，八月十五日前付清。谢谢。');
});

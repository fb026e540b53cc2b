/*
 * Plays a lawyer's work on the Chinese sample case up to a sudden end of the program, with a model
 * whose replies are worked out from each request. `clause` ties the first half together: the
 * answer cites it, the citation opens its document, and the marked passage must contain it. The
 * pleading then goes from a tool call into a file, is changed there and has to be shown anew.
 * Last, `readWindow` is taken before the kill and compared as a whole with what the next start
 * shows.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import { readDocxBody } from '../main/case/documents/docx-package.ts';
import { patchDocx } from '../main/case/documents/patch-docx.ts';
import { patience } from './support/app.ts';
import { openCaseThread, readConversation } from './support/case-window.ts';
import { answerWithCitations } from './support/cited-answer.ts';
import type { ModelServer } from './support/model-server.ts';
import { prepareSampleProgram } from './support/sample-program.ts';

const clause = '验收合格之日起 30 日内';
const name = '民事起诉状.docx';

/** Answers the first question with citations; asked for the pleading, saves it and links its file. */
function workLikeAnAgent(server: ModelServer): void {
  const answer = answerWithCitations(['验收合格'], `货款已经到期[01: ${clause}]。`, '货款');
  const draft = answerWithCitations([], `被告应付货款 716,000 元[01: ${clause}]。`, '');
  server.respond((request) => {
    const last = request.messages.at(-1)!;
    // The result of `save_result` comes back as the last message, and this check has to come
    // first: otherwise the request would be answered like a question, and the link that the test
    // clicks would not appear.
    if (last.role === 'tool' && last.text.includes('"outputs"')) {
      const { outputs } = JSON.parse(last.text) as { outputs: { name: string; url: string }[] };
      return outputs.map((output) => `[${output.name}](${output.url})`).join('\n');
    }
    // A request without tools gets the plain answer even when it speaks of 起草, because
    // `save_result` can only be called where tools are offered.
    if (request.tools.length === 0 || !last.text.includes('起草')) return answer(request);
    const artifacts = [{ kind: 'draft', title: '民事起诉状', body: draft(request) }];
    return { pieces: [{ tool: 'save_result', arguments: { facts: [], artifacts } }] };
  });
}

async function askByHand(page: Page, question: string): Promise<void> {
  // The count from before is needed below: right after Enter nothing may be running yet, so
  // `running: 0` alone could already hold before the question is taken up. With one answer before,
  // there must be two.
  const { answers } = await readConversation(page);
  await page.locator('.composer textarea').fill(question);
  await page.keyboard.press('Enter');
  await vi.waitFor(async () => {
    const now = await readConversation(page);
    expect(now).toMatchObject({ running: 0, error: undefined });
    expect(now.answers.length).toBeGreaterThan(answers.length);
  }, patience);
}

/** Without a mouse, from the composer upwards. */
async function goBackTo(page: Page, selector: string): Promise<void> {
  const isThere = () => page.evaluate((sought) => document.activeElement?.matches(sought), selector);
  await page.keyboard.down('Shift');
  // Stops after 20 steps without an error if nothing matches; the test then fails at its next
  // wait. Shift stays down throughout, which makes each Tab go backwards.
  for (let step = 0; step < 20 && !(await isThere()); step++) await page.keyboard.press('Tab');
  await page.keyboard.up('Shift');
}

/** What a lawyer sees of the work: the answers, the open documents, the marked passage and what is being typed. */
const readWindow = (page: Page) =>
  page.evaluate(() => ({
    answers: [...document.querySelectorAll('.timeline .prose')].map((answer) => answer.textContent),
    tabs: [...document.querySelectorAll('.document-tab')].map((tab) => tab.textContent),
    shown: document.querySelector('.document-panel:not([inert]) iframe')?.getAttribute('srcdoc') ?? '',
    draft: document.querySelector<HTMLTextAreaElement>('.composer textarea')?.value,
  }));

test('a lawyer asks, reads the cited passage, has a pleading drafted and corrects it in Word; after a kill all stands where it stood', async () => {
  const { folder, server, start, running } = await prepareSampleProgram();
  workLikeAnAgent(server);
  const page = await start();
  await openCaseThread(page, server.baseUrl, '恒岳诉沐泽 设备买卖纠纷');

  await askByHand(page, '沐泽欠款到期了吗？');
  await goBackTo(page, '.citation');
  await page.keyboard.press('Enter');
  const markedText = () =>
    page.evaluate(() => {
      const frame = document.querySelector<HTMLIFrameElement>('.document-panel:not([inert]) iframe');
      return frame?.contentDocument?.querySelector('[data-citation]')?.textContent;
    });
  await vi.waitFor(async () => expect(await markedText()).toContain(clause), patience);
  // The quotation above the document, which a screen reader speaks.
  await page.waitForSelector('.cited-text:focus');
  // Escape has to lead back to the citation, so that somebody without a mouse can read on where
  // they left the answer.
  await page.keyboard.press('Escape');
  await page.waitForSelector('.citation:focus');

  await askByHand(page, '请起草起诉状。');
  await page.locator(`.timeline ::-p-text(${name})`).click();
  await vi.waitFor(async () => expect((await readWindow(page)).shown).toContain('716,000'), patience);
  const file = join(folder, '文书', name);
  // The window has shown the sum; this reads it from the saved file as well, so a view that ran
  // ahead of the disk would not pass.
  expect(await readDocxBody(await readFile(file))).toContain('716,000');

  // Somebody corrects the pleading in an office program; what the lawyer reads follows.
  await writeFile(file, await patchDocx(await readFile(file), [{ quote: '716,000', replacement: '715,000' }]));
  await page.locator('::-p-xpath(//button[.="刷新查看最新内容"])').click();
  await vi.waitFor(async () => expect((await readWindow(page)).shown).toContain('715,000'), patience);

  await page.locator('.composer textarea').fill('接下来准备证据');
  // What was typed is saved within 600 ms.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  // Taken after the refresh, so `shown` holds 715,000 and not the sum that was drafted. An old
  // copy of the pleading after the restart would therefore be noticed.
  const before = await readWindow(page);
  expect(before).toMatchObject({ draft: '接下来准备证据' });
  await running().kill();
  // Runs over the same folders and takes the place of the killed program, so the clean-up at the
  // end stops this one.
  const next = await start();
  await vi.waitFor(async () => expect(await readWindow(next)).toEqual(before), patience);
});

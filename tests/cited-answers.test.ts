/*
 * Follows citations from the model's answer back to the passages they were read from. Four papers
 * in four formats are searched by a scripted agent, which reads what it found and cites it,
 * together with one source that it made up. The previews opened right after the answer are the
 * measure for later ones: they must be equal after files were changed and moved, and again after a
 * restart.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import type { SourcePreview } from '../common/case.ts';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { buildDocx } from '../main/case/documents/build-docx.ts';
import { makePdf } from '../main/case/testing/make-pdf.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { ask, openCaseThread, readConversation } from './support/case-window.ts';
import { type ModelServer, startModelServer } from './support/model-server.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

/**
 * Each text contains 租金, the word the agent searches for, so four papers give four passages to
 * cite.
 */
const materials = {
  '租赁合同.pdf': '租赁合同约定月租金五千元，按月支付。',
  '催告函.docx': '出租人于三月五日催告承租人支付租金。',
  '付款记录.csv': '2026-02-01,租金,5000',
  '沟通记录.txt': '承租人称租金已经付清。',
};

/** Searches for the rent, reads every passage that was found, and cites each of them in an answer. */
function workLikeAnAgent(server: ModelServer): void {
  server.respond(({ messages, tools }) => {
    if (tools.length === 0) return '租金';
    // Cut at the last user message, so the second question goes through search, reading and answer
    // once more.
    const results = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
    const found = results.find(({ role }) => role === 'tool');
    if (!found) return { pieces: [{ tool: 'case_search', arguments: { query: '租金' } }] };
    // The ids come from the search result, the first tool result of the turn, even when the
    // passages have been read since.
    const ids = [...found.text.matchAll(/"id":"([\da-f]{8}(?:-[\da-f]{4})?-[a-z]+)"/g)].map((match) => match[1]!);
    // One tool result means that only the search is done. The four passages are then asked for in
    // a single reply, which brings the count to five and leads to the answer.
    if (results.filter(({ role }) => role === 'tool').length === 1) {
      return { pieces: ids.map((sourceId) => ({ tool: 'read_source', arguments: { sourceId } })) };
    }
    // An id with one more letter, such as 1a2b3c4d-abz for 1a2b3c4d-ab, still has the right form.
    // Only looking it up shows that it does not exist.
    const invented = `${ids[0]}z`;
    return `${ids.map((id, index) => `依据${index + 1}[[${id}]]`).join('；')}；臆造[[${invented}]]。`;
  });
}

/**
 * The previews come back in the order of the ids, even if they load at different speeds, so two
 * lists can be compared directly.
 */
function openSources(page: Page, ids: readonly string[]): Promise<SourcePreview[]> {
  return page.evaluate(async (ids) => {
    const { workspaces } = await corvelaneApp.getState();
    const { id } = await legalApp.project(workspaces[0]!.id);
    return Promise.all(ids.map((anchorId) => legalApp.source(id, anchorId)));
  }, ids);
}

test('every citation of an answer opens the passage it was read from, also after the file changed and a restart', async () => {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-cited-'));
  const folder = join(root, '租赁纠纷');
  await mkdir(folder);
  // Object entries keep the order in which the names were written above, which is what gives these
  // four their meaning.
  const [contract, letter, payments, chat] = Object.entries(materials);
  await writeFile(join(folder, contract![0]), makePdf([[contract![1]]]));
  await writeFile(
    join(folder, letter![0]),
    await buildDocx({ title: '催告函', subtitle: '', body: letter![1], platform: 'linux' }),
  );
  for (const [name, text] of [payments!, chat!]) await writeFile(join(folder, name), text);
  const server = await startModelServer();
  workLikeAnAgent(server);
  const places = { userDataDir: join(root, 'data'), home: join(root, 'home') };
  let app: RunningApp | undefined = await startApp({ ...places, workspaces: [folder] });
  onTestFinished(async () => {
    await app?.stop();
    await server.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  let page = await app.page();
  await openCaseThread(page, server.baseUrl, '租赁纠纷');

  const answer = await ask(page, '租金有哪些依据？');
  // Collects the ids that are still in the shown answer. The model cited five, so four means that
  // the made-up one was taken out.
  const ids = [...answer.matchAll(/\[\[([^\]]+)\]\]/g)].map((match) => match[1]!);
  expect(ids).toHaveLength(4);
  expect(answer).toContain('臆造（无此来源）。');
  const sources = await openSources(page, ids);
  // Compared as sets, because the order in which the search finds the papers is not what matters
  // here.
  expect(new Set(sources.map(({ anchor }) => anchor.text))).toEqual(new Set(Object.values(materials)));
  expect(sources.find(({ document }) => document.format === 'pdf')?.preview).toMatch(/^data:image\/png;base64,/);

  // One cited text now says the opposite, and the contract gets both a new name and a new folder.
  await writeFile(join(folder, '沟通记录.txt'), '承租人改称租金没有付。');
  await mkdir(join(folder, '证据'));
  await rename(join(folder, '租赁合同.pdf'), join(folder, '证据', '合同.pdf'));
  await ask(page, '材料变了吗？');
  // The old citations must give the old texts and previews, not the present contents of the files.
  expect(await openSources(page, ids)).toEqual(sources);

  await app.stop();
  app = await startApp({ ...places, workspaces: [folder] });
  page = await app.page();
  // The same ids once more in a new process, which can only answer from what is on disk.
  expect(await openSources(page, ids)).toEqual(sources);
  // What was said stands on disk without the invented source.
  expect((await readConversation(page)).answers.at(-1)).toContain('臆造（无此来源）。');
});

/*
 * Starts the built program on a generated case and leaves its window at the list of materials,
 * ready to be measured. The files are written before the start, then the page itself syncs them
 * and creates a session, and the workbench is opened by clicks as a user would. The caller gets
 * the page and the id of one passage, and must call `end` to stop the program and delete its
 * folder.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import type { LegalApp } from '../common/requests/case.ts';
import { makePdf } from '../main/case/testing/make-pdf.ts';
import { startApp } from '../tests/support/app.ts';
import { offerUntilPainted } from './until-painted.ts';
import { photograph } from './case-documents.ts';
import { writeTexts } from './large-case.ts';

declare const corvelaneApp: CorvelaneApp;
declare const legalApp: LegalApp;

export const judgment = '判决书.pdf';
export const scan = '扫描件.pdf';

/** 250 pages, as a bundle of judgments has them. */
export const judgmentBytes = () =>
  makePdf(
    Array.from({ length: 250 }, (_, page) =>
      Array.from({ length: 34 }, (_, line) => `第 ${page + 1} 页第 ${line + 1} 行：本院认为，原告的诉讼请求于法有据。`),
    ),
  );

export interface LargeWorkbench {
  /** The program's window, with the workbench open at the case's materials. */
  page: Page;
  /** The passage of the judgment's page 200. */
  passage: string;
  end: () => Promise<void>;
}

/** The built program with a case of 500 files and 100,000 passages, a scan of almost 50 MB among them. */
export async function openLargeWorkbench(): Promise<LargeWorkbench> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const folder = join(root, 'case');
  // Creates the folder too, so it must run before the two PDFs are written, which bring the files
  // to 500.
  await writeTexts(folder, 498);
  await writeFile(join(folder, judgment), judgmentBytes());
  const jpeg = photograph(1240, 1754, 1);
  // As many copies of one picture as fit into 49 million bytes: one of 500,000 bytes would give 98
  // pages.
  const pages = Math.floor(49_000_000 / jpeg.length);
  const scanned = makePdf(Array.from({ length: pages }, () => ({ jpeg, width: 1240, height: 1754 })));
  await writeFile(join(folder, scan), scanned);
  const app = await startApp({
    userDataDir: join(root, 'data'),
    home: join(root, 'home'),
    workspaces: [folder],
    env: { CORVELANE_LANGUAGE: 'zh-CN' },
  });
  const page = await app.page();
  await page.setViewport({ width: 1480, height: 980 });
  // The function runs in the page, where this module's constants don't exist, so the name is
  // passed in.
  const passage = await page.evaluate(async (name) => {
    const { workspaces } = await corvelaneApp.getState();
    const workspaceId = workspaces[0]!.id;
    const { id } = await legalApp.project(workspaceId);
    const { documents } = await legalApp.syncFiles(id);
    await corvelaneApp.createSession({ workspaceId });
    // Counted from zero, so this is the 200th anchor. It is undefined when the judgment isn't
    // listed or has fewer.
    return documents.find((document) => document.name === name)?.anchors[199]?.id;
  }, judgment);
  if (passage === undefined) throw new Error('The judgment has no passages.');
  await page.waitForSelector('[aria-controls], .topbar');
  await page.locator('::-p-xpath(//button[.="工作台"])').click();
  await page.locator('::-p-xpath(//*[@role="tab"][.="材料"])').click();
  await page.waitForSelector('.file-row');
  await offerUntilPainted(page);
  return {
    page,
    passage,
    end: async () => {
      await app.stop();
      await rm(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

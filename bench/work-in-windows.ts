import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CDPSession, Page } from 'puppeteer-core';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { type RunningApp, startApp } from '../tests/support/app.ts';
import { answerWithCitations } from '../tests/support/cited-answer.ts';
import { startModelServer } from '../tests/support/model-server.ts';
import { copySampleCase } from '../tests/support/sample-case.ts';
import { pause } from './page-work.ts';

declare const corvelaneApp: CorvelaneApp;

const WINDOWS = 3;
/** A thread that has grown this long is left, and the oldest put away, as lawyers do. */
const ASKED_IN_A_THREAD = 6;
const OPEN_THREADS = 12;

const searches = ['验收合格', '签收', '月底前'];
const cited = '合同[01: 验收合格之日起 30 日内]、送货单[02: 签收日期]、聊天[04: 收到，月底前安排付款。 #2]。';

/** What was pressed and how long it took until the window had painted its answer. */
export interface Press {
  what: string;
  ms: number;
  /** As much of it as the page was busy, with this or something else; the rest went into painting. */
  busy: number;
}

export interface WorkedWindows {
  app: RunningApp;
  pages: readonly Page[];
  /** Megabytes that each window's page still needs, after it has thrown away the rest. */
  pageHeaps: () => Promise<number[]>;
  /** Those that took longer than 50 ms since the last call. */
  slowPresses: () => Promise<Press[]>;
  /** Until what each window does at the moment is done. */
  work: (minutes: number) => Promise<number>;
  end: () => Promise<void>;
}

/** The program over a sample case, in whose three windows a scripted lawyer works without a pause. */
export async function openWorkedWindows(env: Record<string, string> = {}): Promise<WorkedWindows> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-work-'));
  const folder = await copySampleCase('zh-CN', root);
  const server = await startModelServer();
  const answer = answerWithCitations(searches, cited, '付款');
  server.respond((request) => {
    // Only the last question and what was found for it belong to this answer.
    const asked = request.messages.findLastIndex(({ role }) => role === 'user');
    const text = answer({ ...request, messages: request.messages.slice(asked) });
    server.requests.length = 0;
    if (typeof text !== 'string' || request.tools.length === 0) return text;
    return { pieces: [text, ...longAnswer.flatMap((piece) => [piece, { wait: 8 }])] };
  });
  const places = { userDataDir: join(root, 'data'), home: join(root, 'home'), workspaces: [folder] };
  const app = await startApp({ ...places, env: { CORVELANE_LANGUAGE: 'zh-CN', ...env } });
  const first = await app.page();
  await first.waitForSelector('.shell');
  await first.evaluate(async (baseUrl) => {
    const models = [{ id: 'scripted' }];
    const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
    await corvelaneApp.setCustomProvider('', provider);
    await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
  }, server.baseUrl);
  const pages = [first];
  while (pages.length < WINDOWS) {
    await first.keyboard.down('Control');
    await first.keyboard.press('n');
    await first.keyboard.up('Control');
    pages.push(await app.page(pages.length));
  }
  const sessions: CDPSession[] = [];
  for (const page of pages) {
    await page.setViewport({ width: 1480, height: 980 });
    await page.waitForSelector('.shell');
    await page.evaluate(notePresses);
    sessions.push(await page.createCDPSession());
  }
  return {
    app,
    pages,
    pageHeaps: () =>
      Promise.all(
        sessions.map(async (session) => {
          await session.send('HeapProfiler.collectGarbage');
          return (await session.send('Runtime.getHeapUsage')).usedSize / 1e6;
        }),
      ),
    slowPresses: async () => (await Promise.all(pages.map((page) => page.evaluate(takePresses)))).flat(),
    async work(minutes) {
      const until = Date.now() + minutes * 60_000;
      const rounds = await Promise.all(pages.map((page, index) => workIn(page, index, folder, until)));
      return rounds.reduce((sum, one) => sum + one, 0);
    },
    async end() {
      await app.stop();
      await server.close();
      await rm(root, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

const longAnswer = Array.from({ length: 300 }, (_, at) =>
  at % 12 === 0
    ? `\n\n## 第 ${at / 12 + 1} 点\n\n| 项目 | 金额 |\n|---|---|\n| 货款 | 716,000 元 |\n\n`
    : `**第 ${at} 句**：本院认为，原告的诉讼请求于法有据，应予支持；被告的抗辩与合同约定不符。\n${at % 4 === 0 ? '\n- ' : ''}`,
);

/** One window's share of the work: ask, and while the answer is written read sources, look elsewhere and type. */
async function workIn(page: Page, index: number, folder: string, until: number): Promise<number> {
  let rounds = 0;
  while (Date.now() < until) {
    if (rounds % ASKED_IN_A_THREAD === 0) await page.evaluate(beginThread, OPEN_THREADS);
    await pressComposer(page);
    const asked = await page.evaluate(async () => (await corvelaneApp.getState()).selectedSessionId);
    await page.keyboard.type(`第 ${rounds} 个问题：欠款到期了吗？`);
    await page.keyboard.press('Enter');
    await writeFile(join(folder, `记录 ${index}.txt`), `第 ${rounds} 次通话：对方答应付款。\n`);
    await pause(300);
    await pressOne(page, '.citation', rounds);
    await pressOne(page, '.thread-row button, [data-session-id] button', rounds);
    await pressComposer(page);
    await page.keyboard.type('边看边写的几句话');
    await pressOne(page, '.citation', rounds + 1);
    await pressOne(page, '.document-tab [role=tab]', rounds);
    if (rounds % 3 === 2) await pressOne(page, '.document-tab button[aria-label]', 0);
    await page.evaluate(async () => {
      const field = document.querySelector<HTMLTextAreaElement>('.composer textarea');
      field?.select();
    });
    await page.keyboard.press('Delete');
    await page.waitForFunction(hasAnswered, { timeout: 120_000, polling: 200 }, asked);
    rounds++;
  }
  return rounds;
}

/** Not by a locator: each field that one ever found would stay in the page's memory. */
async function pressComposer(page: Page): Promise<void> {
  const field = await page.waitForSelector('.composer textarea', { visible: true });
  // Another thread may have taken its place meanwhile.
  const isPressed = await field?.click().then(
    () => true,
    () => false,
  );
  await field?.dispose();
  if (!isPressed) await pressComposer(page);
}

/** Presses the nth of these, if there is one, with the mouse. */
async function pressOne(page: Page, selector: string, number: number): Promise<void> {
  const found = await page.$$(selector);
  const one = found[number % Math.max(found.length, 1)];
  // What is there now may be gone a moment later, as for any hand.
  await one?.click().catch(() => undefined);
  for (const element of found) await element.dispose();
  await pause(100);
}

async function hasAnswered(sessionId: string): Promise<boolean> {
  const { workspaces } = await corvelaneApp.getState();
  return !workspaces.some(({ sessions }) =>
    sessions.some(({ id, status }) => id === sessionId && status === 'running'),
  );
}

async function beginThread(most: number): Promise<void> {
  const { workspaces } = await corvelaneApp.getState();
  const { id: workspaceId, sessions } = workspaces[0]!;
  const open = sessions.filter((session) => !session.archivedAt && session.status !== 'running');
  const oldest = open.toSorted((one, other) => one.updatedAt.localeCompare(other.updatedAt))[0];
  if (oldest && open.length >= most) await corvelaneApp.archiveSession({ workspaceId, sessionId: oldest.id });
  await corvelaneApp.createSession({ workspaceId });
}

declare const presses: Press[];

function notePresses(): void {
  const notes: Press[] = [];
  Object.assign(globalThis, { presses: notes });
  new PerformanceObserver((list) => {
    for (const entry of list.getEntries() as PerformanceEventTiming[]) {
      const target = entry.target instanceof Element ? entry.target : undefined;
      const place = target ? `${target.localName}.${target.getAttribute('class') ?? ''}` : '';
      const busy = entry.processingEnd - entry.startTime;
      notes.push({ what: `${entry.name} ${place}`, ms: entry.duration, busy });
    }
  }).observe({ type: 'event', durationThreshold: 50 } as PerformanceObserverInit);
}

function takePresses(): Press[] {
  return presses.splice(0);
}

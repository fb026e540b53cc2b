import type { Page } from 'puppeteer-core';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { startModelServer } from '../tests/support/model-server.ts';
import { openLongThread } from './long-thread.ts';
import { pause, untilIdle } from './page-work.ts';

declare const corvelaneApp: CorvelaneApp;

export const EVERY_MS = 33;

export interface StreamedAnswer {
  /** The program's window, with its long thread. */
  page: Page;
  /** An empty page of the same browser, which only appends text. */
  bare: Page;
  /** Asks for an answer in these pieces, one every 33 ms or at once, and is there when it has begun. */
  ask: (pieces: readonly string[], every?: number) => Promise<void>;
  /** Until the answer is complete. */
  finished: () => Promise<void>;
  end: () => Promise<void>;
}

/** The program with a scripted model, and what its streamed answers are compared to. */
export async function startStreaming(options: Parameters<typeof openLongThread>[0]): Promise<StreamedAnswer> {
  const server = await startModelServer();
  const { page, long, end } = await openLongThread(options);
  await page.evaluate(
    async (baseUrl, sessionId) => {
      const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace' } as const;
      await corvelaneApp.setCustomProvider('', { ...provider, models: [{ id: 'scripted' }] });
      const { workspaces } = await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
      const workspace = workspaces.find(({ sessions }) => sessions.some(({ id }) => id === sessionId));
      const workspaceId = workspace?.id ?? '';
      await corvelaneApp.selectSession({ workspaceId, sessionId });
      await corvelaneApp.setSessionModel(workspaceId, sessionId, 'firm', 'scripted');
    },
    server.baseUrl,
    long,
  );
  const bare = await page.browser().newPage();
  await bare.setContent('<div style="height: 100vh; overflow: auto; white-space: pre-wrap"></div>');
  await page.bringToFront();
  await untilIdle(page);
  return {
    page,
    bare,
    async ask(pieces, every = EVERY_MS) {
      server.script({ pieces: every > 0 ? pieces.flatMap((piece) => [piece, { wait: every }]) : [...pieces] });
      await page.bringToFront();
      await page.evaluate((text) => corvelaneApp.submitComposer(text), 'Go on');
      await pause(700);
    },
    finished: async () => {
      // The page isn't asked before: with thousands of threads that would cost it as much as the answer.
      while (server.openAnswers() > 0) await pause(100);
      await page.waitForFunction(
        () => corvelaneApp.getState().then((state) => !JSON.stringify(state.workspaces).includes('"running"')),
        { timeout: 120_000, polling: 300 },
      );
    },
    async end() {
      await end();
      await server.close();
    },
  };
}

/** Runs in a page: the share of frames, in percent, that came later than the screen could have shown them. */
export async function lateFrames(seconds: number): Promise<number> {
  const frame = () => new Promise<number>(requestAnimationFrame);
  const start = await frame();
  let [before, frames, late] = [start, 0, 0];
  while (before - start < seconds * 1000) {
    const now = await frame();
    frames++;
    if (now - before > 17.5) late++;
    before = now;
  }
  return (late / frames) * 100;
}

/** Runs in the bare page. */
export function appendText(pieces: readonly string[], every: number): void {
  const box = document.querySelector('div')!;
  let at = 0;
  const timer = setInterval(() => {
    if (at === pieces.length) return clearInterval(timer);
    box.append(pieces[at++]!);
    box.scrollTop = box.scrollHeight;
  }, every);
}

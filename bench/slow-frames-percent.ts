import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { startModelServer } from '../tests/support/model-server.ts';
import { openLongThread } from './long-thread.ts';

declare const corvelaneApp: CorvelaneApp;

const PIECE = ' and clause 7.1 of the lease **binds** both parties,';
const EVERY_MS = 33;
const ROUNDS = 5;
const SECONDS = 3;

/**
 * How many more frames come late while an answer arrives in a thread of 3,000 rows than in a page that only appends
 * the same text. Both are measured by turns, so that whatever else the machine does counts for both.
 */
export async function measure(): Promise<number> {
  const server = await startModelServer();
  const { page, long, end } = await openLongThread();
  try {
    await page.evaluate(
      async (baseUrl, sessionId) => {
        const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace' } as const;
        await corvelaneApp.setCustomProvider('', { ...provider, models: [{ id: 'scripted' }] });
        const { selectedWorkspaceId: workspaceId } = await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
        await corvelaneApp.selectSession({ workspaceId, sessionId });
        await corvelaneApp.setSessionModel(workspaceId, sessionId, 'firm', 'scripted');
      },
      server.baseUrl,
      long,
    );
    const pause = { wait: EVERY_MS };
    const bare = await page.browser().newPage();
    await bare.setContent('<div style="height: 100vh; overflow: auto; white-space: pre-wrap"></div>');
    const late = { thread: 0, bare: 0 };
    for (let round = 0; round < ROUNDS; round++) {
      const pieces = Array.from({ length: ((SECONDS + 1) * 1000) / EVERY_MS }, () => [PIECE, pause]).flat();
      server.script({ pieces });
      await page.bringToFront();
      await page.evaluate((text) => corvelaneApp.submitComposer(text), 'Go on');
      await new Promise((resolve) => setTimeout(resolve, 700));
      late.thread += await page.evaluate(lateFrames, SECONDS);
      await page.waitForFunction(() =>
        corvelaneApp.getState().then((state) => !JSON.stringify(state.workspaces).includes('"running"')),
      );
      await bare.bringToFront();
      await bare.evaluate(appendText, PIECE, EVERY_MS, (SECONDS + 1) * 1000);
      late.bare += await bare.evaluate(lateFrames, SECONDS);
    }
    console.error(`slow-frames-percent: ${late.thread / ROUNDS} % against ${late.bare / ROUNDS} %`);
    return (late.thread - late.bare) / ROUNDS;
  } finally {
    await end();
    await server.close();
  }
}

/** Runs in a page: the share of frames, in percent, that came later than the screen could have shown them. */
async function lateFrames(seconds: number): Promise<number> {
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
function appendText(piece: string, every: number, duration: number): void {
  const box = document.querySelector('div')!;
  const timer = setInterval(() => {
    box.append(piece);
    box.scrollTop = box.scrollHeight;
  }, every);
  setTimeout(() => clearInterval(timer), duration);
}

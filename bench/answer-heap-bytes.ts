/*
 * Streams a long answer into a page and divides the growth of its script heap by the answer's
 * length, so what the page held beforehand drops out.
 */
import { pause } from './page-work.ts';
import { startStreaming } from './streamed-answer.ts';

const PARAGRAPH = 'The notice names **no door**, and the tenant had fourteen days to answer it. It fails for both.\n\n';
const LENGTH = 500_000;

/** What the page's scripts keep for each character of an answer of 500 KB that was streamed. */
export async function measure(): Promise<number> {
  const { page, ask, finished, end } = await startStreaming({ rows: 8 });
  try {
    const session = await page.createCDPSession();
    const heap = async () => {
      // The pause lets pending work settle, and the collection then leaves only what is still
      // reachable.
      await pause(2000);
      await session.send('HeapProfiler.collectGarbage');
      return (await session.send('Runtime.getHeapUsage')).usedSize;
    };
    const before = await heap();
    // A paragraph has 97 characters, so the length comes to 1288.66 and is cut to 1288 pieces of
    // 388 characters, 499,744 in all.
    const pieces = Array.from({ length: LENGTH / PARAGRAPH.length / 4 }, () => PARAGRAPH.repeat(4));
    await ask(pieces, 8);
    await finished();
    await page.waitForFunction(
      (length) => (document.querySelector('.timeline-pane')?.textContent.length ?? 0) > length * 0.9,
      { timeout: 120_000, polling: 500 },
      LENGTH,
    );
    return ((await heap()) - before) / LENGTH;
  } finally {
    await end();
  }
}

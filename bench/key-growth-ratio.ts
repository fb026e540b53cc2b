/*
 * Starts the built program twice, one run after the other, types the same 60 keys into the
 * composer of a 40-row thread, and divides the median work per key under a long list by that under
 * a short one. A result near 1 means that the length of the list costs a key nothing.
 */
import { openLongThread, openThread } from './long-thread.ts';
import { pause, watchWork } from './page-work.ts';
import { median } from './median.ts';

const KEYS = 60;

/** What the page computes for a key in the composer, with 2,000 threads in the list against two. */
export async function measure(): Promise<number> {
  const [few, many] = [await keyWork(0), await keyWork(200)];
  console.error(`key-growth-ratio: ${many.toFixed(1)} ms against ${few.toFixed(1)} ms`);
  return many / few;
}

async function keyWork(projects: number): Promise<number> {
  const { page, long, end } = await openLongThread({ rows: 40, projects });
  try {
    const work = await watchWork(page);
    await page.evaluate(openThread, long, 'End of turn 9.');
    await page.focus('.composer textarea');
    await pause(1000);
    const times: number[] = [];
    for (let key = 0; key < KEYS; key++) {
      const before = await work();
      await page.keyboard.press(key % 6 ? 'a' : 'Space');
      await page.evaluate(async () => {
        await new Promise(requestAnimationFrame);
        // A task queued from a frame callback runs after that frame, so the key's rendering is
        // counted too.
        await new Promise((resolve) => setTimeout(resolve));
      });
      times.push((await work()) - before);
    }
    return median(times);
  } finally {
    await end();
  }
}

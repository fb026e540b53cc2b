import { openLongThread, openThread } from './long-thread.ts';
import { pause, watchWork } from './page-work.ts';
import { median } from './median.ts';

const CLICKS = 12;

/** What the page computes for a click on a thread of some 40 rows, with 2,000 threads in the list against two. */
export async function measure(): Promise<number> {
  const [few, many] = [await clickWork(0), await clickWork(200)];
  console.error(`click-growth-ratio: ${many.toFixed(0)} ms against ${few.toFixed(0)} ms`);
  return many / few;
}

async function clickWork(projects: number): Promise<number> {
  const { page, long, short, end } = await openLongThread({ rows: 40, projects });
  try {
    const work = await watchWork(page);
    const times: number[] = [];
    for (let round = 0; round < CLICKS; round++) {
      const before = await work();
      await page.evaluate(
        openThread,
        ...((round % 2 ? [short, 'End of turn 1.'] : [long, 'End of turn 9.']) as [string, string]),
      );
      // The first time of each the main process reads the thread's file.
      if (round > 1) times.push((await work()) - before);
      await pause(300);
    }
    return median(times);
  } finally {
    await end();
  }
}

import { openLongThread, openThread } from './long-thread.ts';

const ROUNDS = 9;

/** From the click on a thread of 3,000 rows that was open before to the painted end of it. */
export async function measure(): Promise<number> {
  const { page, long, short, end } = await openLongThread();
  try {
    const times: number[] = [];
    for (let round = 0; round <= ROUNDS; round++) {
      await page.evaluate(openThread, short, 'End of turn 1.');
      await new Promise((resolve) => setTimeout(resolve, 500));
      const time = await page.evaluate(openThread, long, 'End of turn 749.');
      // The first time the main process reads the thread's file.
      if (round > 0) times.push(time);
      await new Promise((resolve) => setTimeout(resolve, 2000));
    }
    return times.toSorted((one, other) => one - other)[ROUNDS >> 1] ?? NaN;
  } finally {
    await end();
  }
}

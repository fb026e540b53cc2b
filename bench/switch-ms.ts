import { openLongThread, openThread } from './long-thread.ts';

const SWITCHES = 20;

/** From the press on a thread of some 40 rows to its painted rows, with 1,000 threads in the list. */
export async function measure(): Promise<number> {
  const { page, long, short, end } = await openLongThread({ rows: 40, others: 1000 });
  try {
    const times: number[] = [];
    for (let round = 0; round <= SWITCHES; round++) {
      const time = await page.evaluate(
        openThread,
        ...(round % 2 ? [short, 'End of turn 1.'] : [long, 'End of turn 9.']),
      );
      // The first time the main process reads the thread's file.
      if (round > 1) times.push(time);
      await new Promise((resolve) => setTimeout(resolve, 300));
    }
    return times.toSorted((one, other) => one - other)[times.length >> 1] ?? NaN;
  } finally {
    await end();
  }
}

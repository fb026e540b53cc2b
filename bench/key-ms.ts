import { openLongThread, openThread } from './long-thread.ts';

const KEYS = 50;

/**
 * What the page computes for the slowest of 50 keys, with 1,000 threads in the list and an unsent draft left behind in
 * another one. The processor time of its thread: what else the machine does doesn't count.
 */
export async function measure(): Promise<number> {
  const { page, long, short, end } = await openLongThread({ rows: 40, others: 1000 });
  try {
    const session = await page.createCDPSession();
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    const busy = async () => {
      const { metrics } = await session.send('Performance.getMetrics');
      return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN) * 1000;
    };
    await page.evaluate(openThread, short, 'End of turn 1.');
    await page.type('.composer textarea', 'The notice of 4 March is ');
    await page.evaluate(openThread, long, 'End of turn 9.');
    await page.focus('.composer textarea');
    await new Promise((resolve) => setTimeout(resolve, 1000));

    let slowest = 0;
    for (let key = 0; key < KEYS; key++) {
      const before = await busy();
      await page.keyboard.press(key % 6 ? 'a' : 'Space');
      await page.evaluate(async () => {
        await new Promise(requestAnimationFrame);
        await new Promise((resolve) => setTimeout(resolve));
      });
      slowest = Math.max(slowest, (await busy()) - before);
    }
    return slowest;
  } finally {
    await end();
  }
}

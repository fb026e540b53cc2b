import type { Page } from 'puppeteer-core';

/**
 * What the page's thread has computed by now, in milliseconds: everything else that the machine does doesn't count.
 */
export async function watchWork(page: Page): Promise<() => Promise<number>> {
  const session = await page.createCDPSession();
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? NaN) * 1000;
  };
}

/** Until the page has done what follows its start: a long list of projects is drawn bit by bit. */
export async function untilIdle(page: Page): Promise<void> {
  const work = await watchWork(page);
  let [before, now] = [-Infinity, await work()];
  while (now - before > 20) {
    await pause(1000);
    [before, now] = [now, await work()];
  }
}

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

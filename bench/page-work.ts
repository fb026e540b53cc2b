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

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

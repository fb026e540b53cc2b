import type { Page } from 'puppeteer-core';

/** Gives the page the function by which it measures itself. */
export const offerUntilPainted = (page: Page) => page.evaluate(`window.untilPainted = ${untilPainted.toString()}`);

declare global {
  interface Window {
    /** Does something, and answers the milliseconds until what it leads to is painted. */
    untilPainted: typeof untilPainted;
  }
}

async function untilPainted(act: () => void, isThere: () => boolean): Promise<number> {
  const start = performance.now();
  act();
  for (;;) {
    await new Promise(requestAnimationFrame);
    // The frame is painted when the next task runs.
    await new Promise((resolve) => setTimeout(resolve));
    if (isThere()) return performance.now() - start;
    if (performance.now() - start > 30_000) throw new Error('What was asked for did not appear.');
  }
}

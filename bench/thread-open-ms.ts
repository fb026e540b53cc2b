import { openLongThread } from './long-thread.ts';

const ROUNDS = 9;

/** From the click on a thread of 3,000 rows that was open before to the painted end of it. */
export async function measure(): Promise<number> {
  const { page, long, short, end } = await openLongThread();
  try {
    const times: number[] = [];
    for (let round = 0; round <= ROUNDS; round++) {
      await page.evaluate(open, short, 'End of turn 1.');
      await new Promise((resolve) => setTimeout(resolve, 500));
      const time = await page.evaluate(open, long, 'End of turn 749.');
      // The first time the main process reads the thread's file.
      if (round > 0) times.push(time);
      await new Promise((resolve) => setTimeout(resolve, 2000));
    }
    return times.toSorted((one, other) => one - other)[ROUNDS >> 1] ?? NaN;
  } finally {
    await end();
  }
}

/** Runs in the page. */
async function open(sessionId: string, lastWords: string): Promise<number> {
  const start = performance.now();
  document.querySelector<HTMLElement>(`[data-session-id="${sessionId}"] button`)?.click();
  for (;;) {
    await new Promise(requestAnimationFrame);
    // The frame is painted when the next task runs.
    await new Promise((resolve) => setTimeout(resolve));
    const pane = document.querySelector('.timeline-pane');
    const rows = pane?.querySelectorAll('[data-message-id]') ?? [];
    const isAtEnd = pane && pane.scrollHeight - pane.scrollTop - pane.clientHeight <= 1;
    if (isAtEnd && rows[rows.length - 1]?.textContent.includes(lastWords)) return performance.now() - start;
    if (performance.now() - start > 20_000) throw new Error('The thread did not open.');
  }
}

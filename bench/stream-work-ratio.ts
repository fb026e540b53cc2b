/*
 * Sends the same 300 pieces through the program's streamed answer and through a page that only
 * appends them, one page after the other, and returns the ratio of the computing time of both page
 * threads.
 */
import { pause, watchWork } from './page-work.ts';
import { appendText, EVERY_MS, startStreaming } from './streamed-answer.ts';

const PIECES = 300;

/** What the page computes for a streamed answer of some pages, against a page that only appends its text. */
export async function measure(): Promise<number> {
  const { page, bare, ask, finished, end } = await startStreaming({ rows: 40, projects: 200 });
  try {
    const [work, bareWork] = [await watchWork(page), await watchWork(bare)];
    // Pieces 0, 9, 18 and so on end a paragraph, so the answer grows to 34 of them.
    const pieces = Array.from(
      { length: PIECES },
      (_, at) => ` clause ${at} of the lease **binds** both${at % 9 ? '' : '.\n\n'}`,
    );
    const before = await work();
    await ask(pieces);
    await finished();
    const streamed = (await work()) - before;
    await bare.bringToFront();
    const bareBefore = await bareWork();
    await bare.evaluate(appendText, pieces, EVERY_MS);
    // `appendText` returns as soon as its timer is set, so this waits 300 × 33 + 1000 = 10,900 ms.
    await pause(PIECES * EVERY_MS + 1000);
    const appended = (await bareWork()) - bareBefore;
    console.error(`stream-work-ratio: ${streamed.toFixed(0)} ms against ${appended.toFixed(0)} ms`);
    return streamed / appended;
  } finally {
    await end();
  }
}

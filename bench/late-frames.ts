/*
 * Streams the same pieces into a thread and into a bare page, and gives how many percentage points
 * more frames come late in the thread, as a mean of five rounds.
 */
import type { openLongThread } from './long-thread.ts';
import { appendText, EVERY_MS, lateFrames, startStreaming } from './streamed-answer.ts';

const PIECE = ' and clause 7.1 of the lease **binds** both parties,';
const ROUNDS = 5;
const SECONDS = 3;

/** Both pages are measured by turns, so that whatever else the machine does counts for both. */
export async function lateFramesOfAnswer(
  figure: string,
  options: Parameters<typeof openLongThread>[0],
): Promise<number> {
  const { page, bare, ask, finished, end } = await startStreaming(options);
  try {
    // Enough for one second more than is measured, so the stream doesn't run dry: at 20 ms a
    // piece, 200 pieces.
    const pieces = Array.from({ length: ((SECONDS + 1) * 1000) / EVERY_MS }, () => PIECE);
    const late = { thread: 0, bare: 0 };
    for (let round = 0; round < ROUNDS; round++) {
      await ask(pieces);
      late.thread += await page.evaluate(lateFrames, SECONDS);
      await finished();
      // A page in the background gets hardly any frames.
      await bare.bringToFront();
      await bare.evaluate(appendText, pieces, EVERY_MS);
      late.bare += await bare.evaluate(lateFrames, SECONDS);
    }
    console.error(`${figure}: ${late.thread / ROUNDS} % against ${late.bare / ROUNDS} %`);
    return (late.thread - late.bare) / ROUNDS;
  } finally {
    await end();
  }
}

/*
 * Starts endless answers one after another in a single thread, cancels each once it is under way,
 * and returns the longest cancellation in milliseconds.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { createTestDriver, partsFor } from '../runtime-driver/src/testing/test-driver.ts';
import { startModelServer } from '../tests/support/model-server.ts';

/** From "Stop" in the middle of an answer until the thread is free again: the slowest of twenty. */
export async function measure(): Promise<number> {
  const server = await startModelServer();
  const { driver, startThread, end } = await createTestDriver(partsFor(server, 'chat'));
  const { ref, events } = await startThread();
  const times: number[] = [];
  while (times.length < 20) {
    server.script({ endless: 'more ' });
    const told = events.length;
    await driver.beginUserMessage(ref, { text: 'Tell me everything' });
    // `events` grows over all rounds, so the count starts from this round's `told`; five new
    // events show that the run is going before it is cancelled.
    while (events.length < told + 5) await pause(2);
    const before = performance.now();
    await driver.cancelCurrentRun(ref);
    times.push(performance.now() - before);
  }
  await end();
  await server.close();
  return Math.max(...times);
}

import { createTestDriver, partsFor } from '../runtime-driver/src/testing/test-driver.ts';
import { startModelServer } from '../tests/support/model-server.ts';

/** Processor time of an answer that comes in 20,000 pieces, from the wire to the last event. */
export async function measure(): Promise<number> {
  const server = await startModelServer();
  const { driver, startThread, end } = await createTestDriver(partsFor(server, 'chat'));
  server.script('Warm.', { pieces: Array.from({ length: 20_000 }, (_, index) => `word ${index} `) });
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Hello' });
  const before = process.cpuUsage();
  await driver.sendUserMessage(ref, { text: 'Tell me everything' });
  const { user, system } = process.cpuUsage(before);
  await end();
  await server.close();
  return (user + system) / 1e6;
}

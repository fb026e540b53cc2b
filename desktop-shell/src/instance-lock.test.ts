import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { lockInstance } from './instance-lock.ts';

let folder: string;
beforeEach(async () => (folder = await mkdtemp(join(tmpdir(), 'lock-test-'))));
afterEach(() => rm(folder, { recursive: true, force: true }));

/** What a killed process leaves: a socket at which nobody listens. */
async function leaveStaleSocket() {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(join(folder, 'other.sock'), resolve));
  const { renameSync } = await import('node:fs');
  renameSync(join(folder, 'other.sock'), join(folder, 'instance.sock'));
  await new Promise((resolve) => server.close(resolve));
}

test('of many that start at once beside a killed one, exactly one wins and hears of the others', async () => {
  await leaveStaleSocket();
  const onSecondInstance = vi.fn();
  const locks = await Promise.all(Array.from({ length: 12 }, () => lockInstance(folder, onSecondInstance)));
  expect(locks.filter((lock) => lock !== undefined)).toHaveLength(1);
  await vi.waitFor(() => expect(onSecondInstance).toHaveBeenCalledTimes(11));
  locks.forEach((lock) => lock?.release());
});

test('a successor waits until its predecessor has ended', async () => {
  const onSecondInstance = vi.fn();
  const first = await lockInstance(folder, onSecondInstance);
  const second = lockInstance(folder, () => undefined, 10_000);
  setTimeout(() => first?.release(), 200);
  expect(await second).toBeDefined();
  expect(onSecondInstance).not.toHaveBeenCalled();
  (await second)?.release();
});

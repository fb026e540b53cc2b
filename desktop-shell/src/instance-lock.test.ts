import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type InstanceLock, lockInstance } from './instance-lock.ts';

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
  const start = () => lockInstance(folder, { build: 'this build', onSecondInstance });
  const instances = await Promise.all(Array.from({ length: 12 }, start));
  const locks = instances.filter((instance) => 'release' in instance);
  expect(locks).toHaveLength(1);
  await vi.waitFor(() => expect(onSecondInstance).toHaveBeenCalledTimes(11));
  const others = instances.filter((instance) => 'runningBuild' in instance);
  expect(new Set(others.map(({ runningBuild }) => runningBuild))).toEqual(new Set(['this build']));
  locks.forEach((lock) => lock.release());
});

test('a successor waits until its predecessor has ended', async () => {
  const onSecondInstance = vi.fn();
  const instance = { build: '', onSecondInstance };
  const first = (await lockInstance(folder, instance)) as InstanceLock;
  const second = lockInstance(folder, instance, 10_000);
  setTimeout(() => first.release(), 200);
  const lock = (await second) as InstanceLock;
  lock.release();
  expect(onSecondInstance).not.toHaveBeenCalled();
});

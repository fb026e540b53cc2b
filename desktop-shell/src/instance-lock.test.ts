/*
 * Runs the lock against real sockets in a temporary folder, made anew for each test. The cases
 * cover a crowded start beside a stale socket, a path too long for a socket address, and a
 * handover from one holder to the next.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type InstanceLock, lockInstance } from './instance-lock.ts';
import { greetInstance } from './running-instance.mjs';

/**
 * Stays the outermost folder, which is what gets removed; `folder` may be moved to one inside it.
 */
let root: string;
let folder: string;
beforeEach(async () => (folder = root = await mkdtemp(join(tmpdir(), 'lock-test-'))));
afterEach(() => rm(root, { recursive: true, force: true }));

/** What a killed process leaves: a socket at which nobody listens. */
async function leaveStaleSocket() {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(join(folder, 'other.sock'), resolve));
  const { renameSync } = await import('node:fs');
  // Closing a server removes the socket at the path where it listened. Renamed beforehand, the
  // file survives the close.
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
  // Twelve starts make one winner, which is told once by each of the eleven others.
  await vi.waitFor(() => expect(onSecondInstance).toHaveBeenCalledTimes(11));
  const others = instances.filter((instance) => 'runningBuild' in instance);
  expect(new Set(others.map(({ runningBuild }) => runningBuild))).toEqual(new Set(['this build']));
  locks.forEach((lock) => lock.release());
});

test.skipIf(process.platform === 'win32')(
  'a folder with a long path has its lock in itself, where nobody else can take it',
  async () => {
    // Five characters of three bytes each, nine times, are 135 bytes in UTF-8, more than a Unix
    // socket address can hold.
    folder = join(root, '张某诉王某'.repeat(9));
    const cwd = process.cwd();
    expect(await greetInstance(folder)).toBeUndefined();
    const onSecondInstance = vi.fn();
    const first = (await lockInstance(folder, { build: 'this build', onSecondInstance })) as InstanceLock;
    expect(await readdir(folder)).toEqual(['instance.sock']);
    expect(await lockInstance(folder, { build: '', onSecondInstance })).toEqual({ runningBuild: 'this build' });
    first.release();
    expect(await readdir(folder)).toEqual([]);
    // The long path must not be reached at the price of a changed working directory.
    expect(process.cwd()).toBe(cwd);
  },
);

test('a successor waits until its predecessor has ended', async () => {
  const onSecondInstance = vi.fn();
  const instance = { build: '', onSecondInstance };
  const first = (await lockInstance(folder, instance)) as InstanceLock;
  // Within its patience it tries again every 50 milliseconds without greeting the holder, so the
  // release after 200 lets it in and `onSecondInstance` stays uncalled.
  const second = lockInstance(folder, instance, 10_000);
  setTimeout(() => first.release(), 200);
  const lock = (await second) as InstanceLock;
  lock.release();
  expect(onSecondInstance).not.toHaveBeenCalled();
});

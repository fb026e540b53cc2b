/*
 * Tests the client of the database process against real processes, each with a database in a
 * temporary folder of its own. Signals freeze, kill or wake the process at chosen moments, which
 * shows what becomes of calls that were still waiting. The process id tells whether the client has
 * started a new one.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { GraphWorkerClient } from './graph-worker-client.ts';

async function openClient(timeoutMs?: number): Promise<GraphWorkerClient> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-graph-'));
  const client = new GraphWorkerClient(join(folder, 'cases.lbug'), timeoutMs);
  onTestFinished(async () => {
    await client.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  return client;
}

// The returned function runs after each test and gives `console.error` back.
beforeEach(() => {
  const told = vi.spyOn(console, 'error').mockReturnValue();
  return () => told.mockRestore();
});

const pidOf = (client: GraphWorkerClient) => client['child']?.pid;

test('A failed request doesn’t stop the next one', async () => {
  const client = await openClient();
  const failing = client.call('nothing' as 'listMatters', []);
  const next = client.call('listMatters', []);
  await expect(failing).rejects.toThrow('无效的案件图命令');
  expect(await next).toEqual({ entries: [], damaged: [] });
});

test('What was asked of a process that ended is answered by the next one, but not asked for ever', async () => {
  const client = await openClient();
  await client.call('listMatters', []);
  const pid = pidOf(client)!;
  // A frozen process can't answer, so all three calls are surely still waiting when it is killed.
  process.kill(pid, 'SIGSTOP');
  const calls = [1, 2, 3].map(() => client.call('listMatters', []));
  process.kill(pid, 'SIGKILL');
  for (const answer of await Promise.all(calls)) expect(answer).toEqual({ entries: [], damaged: [] });
  const second = pidOf(client)!;
  expect(second).not.toBe(pid);

  process.kill(second, 'SIGSTOP');
  const lost = client.call('listMatters', []).catch((error: unknown) => error);
  process.kill(second, 'SIGKILL');
  // Waits until the repeated call has started a third process; killing that one uses up the only
  // repetition.
  await expect.poll(() => ![undefined, second].includes(pidOf(client))).toBe(true);
  process.kill(pidOf(client)!, 'SIGKILL');
  expect(await lost).toEqual(new Error('案件图进程已退出；提交结果需按命令标识确认'));
  await client.call('listMatters', []);
});

test('An answer that comes too late finds nobody', async () => {
  const client = await openClient(300);
  // This call only gets the process started; it may itself run out of its 300 ms.
  await client.call('listMatters', []).catch(() => undefined);
  process.kill(pidOf(client)!, 'SIGSTOP');
  await expect(client.call('listMatters', [])).rejects.toThrow('案件图命令超时；提交结果需按命令标识确认');
  process.kill(pidOf(client)!, 'SIGCONT');
  // The woken process still answers the old call. Were that taken for this one, a list of matters
  // would arrive instead of undefined.
  await expect.poll(() => client.call('getLayout', ['none']).catch(() => 'late')).toBeUndefined();
});

test('Closing waits for earlier calls, and later ones wait for the closing', async () => {
  const client = await openClient();
  await client.close();
  expect(pidOf(client)).toBeUndefined();

  const earlier = client.call('listMatters', []);
  // The process is started within the call itself, so its id is known without waiting.
  const pid = pidOf(client);
  const closing = client.close();
  expect(client.close()).toBe(closing);
  const later = client.call('listMatters', []);
  expect(await earlier).toEqual(await later);
  expect(pidOf(client)).not.toBe(pid);
  await closing;
});

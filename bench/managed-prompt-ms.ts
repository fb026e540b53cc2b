/*
 * Runs `prepareManagedSession` 21 times against a test service and returns the median time in
 * milliseconds. A login is completed once beforehand, and all rounds share the same `firm`, `side`
 * and `session`, so each round ends its model run before the next one begins.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { prepareManagedSession } from '../main/case/owners/managed-session.ts';
import type { CaseSide } from '../main/case/owners/case-side.ts';
import { openAccounts } from '../tests/support/account-work.ts';
import { startManagedService } from '../tests/support/managed-service.ts';
import { median } from './median.ts';

/** What a firm's service that answers at once adds between the sent message and the model's request. */
export async function measure(): Promise<number> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const service = await startManagedService();
  const firm = openAccounts(root, service.url);
  firm.beginBrowserLogin(async () => undefined);
  // The login isn't awaited where it begins, so this polls every millisecond; otherwise the first
  // round could run into a login still under way.
  while (firm.pending) await new Promise((resolve) => setTimeout(resolve, 1));
  // The cast hides absent members from the type checker: one that `prepareManagedSession` newly
  // reads would be undefined here at run time.
  const side = {
    firm,
    account: firm,
    application: { state: { workspaces: [] } },
    gate: { busy: false, activeMutations: 0 },
    owners: { settled: async () => undefined, ready: [] },
    importCount: 0,
  } as unknown as CaseSide;
  const session = {
    sessionId: 'thread',
    cwd: root,
    registerProvider: () => undefined,
    setModel: async () => true,
    setThinkingLevel: () => undefined,
    notify: () => undefined,
  };
  const times: number[] = [];
  for (let round = 0; round < 21; round++) {
    const start = performance.now();
    await prepareManagedSession(side, session);
    times.push(performance.now() - start);
    // Behind the answer: nobody waits for it.
    await firm.endModelRun('thread', 'completed');
  }
  firm.stop();
  await service.close();
  await rm(root, { recursive: true, force: true });
  return median(times);
}

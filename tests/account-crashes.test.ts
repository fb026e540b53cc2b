/*
 * Kills a child process at random moments while it works on accounts, then opens the same folder
 * in this process and checks what the crash left behind. All rounds share one folder and one
 * service, so a start can meet what earlier rounds stored. Each round compares views that must
 * agree: the client's snapshot, the service's answer and the credentials on disk. It ends with a
 * logout, whose revocations must drain before the next child starts.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { openAccounts } from './support/account-work.ts';
import { randomNumbers } from './support/case-work.ts';
import { firmUser, startManagedService } from './support/managed-service.ts';
import { buildNodeScript } from './support/node-script.ts';

/**
 * The program is killed while people sign in and out. All 20 moments:
 * `CRASHES=20 npx vitest run --project program tests/account-crashes`; with the `SEED` of a failure the same ones again.
 */
const crashes = Number(process.env['CRASHES'] ?? 5);
/**
 * The seed decides the sign-in choices and delays here. Each child gets its own, derived from it:
 * with seed 100, the round in which `crash` is 3 passes on 103.
 */
const seed = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e9));
const repository = fileURLToPath(new URL('..', import.meta.url));

test(
  'Whenever the program is killed, the next start is signed in or signed out, and no token is forgotten',
  { timeout: 300_000 },
  async ({ onTestFinished }) => {
    console.log(`${crashes} crashes, SEED=${seed}`);
    const random = randomNumbers(seed);
    const root = await mkdtemp(join(tmpdir(), 'corvelane-accounts-'));
    onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
    const service = await startManagedService({ users: [firmUser('lin'), firmUser('wang')], accessSeconds: 30 });
    onTestFinished(() => service.close());
    const program = await buildNodeScript(
      `import { useAccounts } from ${JSON.stringify(join(repository, 'tests/support/account-work.ts'))};
    const [root, address, seed] = process.argv.slice(2);
    await useAccounts(root, address, Number(seed), () => console.log('.'));`,
      repository,
    );
    onTestFinished(() => program.remove());

    for (let crash = 0; crash < crashes; crash++) {
      const child = spawn(process.execPath, [program.path, root, service.url, String(seed + crash)], {
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      onTestFinished(() => void child.kill('SIGKILL'));
      const ended = once(child, 'close');
      // The delay before the kill, up to 300 ms, counts from the child's first output, so the time
      // it takes to start up doesn't use it up.
      await once(child.stdout, 'data');
      service.signIn = random() < 0.5 ? 'accept' : 'other-user';
      await new Promise((resolve) => setTimeout(resolve, random() * 300));
      child.kill('SIGKILL');
      // The child must be gone before its folder is opened again, or two processes would work on
      // the same accounts.
      await ended;

      const client = openAccounts(root, service.url);
      await client.reloadAtBoundary();
      expect(client.storageLocked).toBe(false);
      const { activeAccountId, user } = client.snapshot;
      expect(user?.id ?? null).toBe(activeAccountId);
      // A refusal becomes its message, so that one variable holds either outcome for the checks
      // below.
      const answer = await client.authorized('/api/me').catch((error: Error) => error.message);
      // A renewed token that never reached the disk is the one thing that ends a sign-in.
      if (client.ownerId === 'local') expect(answer).toMatch(/登录/);
      else expect(answer).toMatchObject({ id: activeAccountId });
      const stored = client.credentialStore.read().data;
      expect(Object.keys(stored.accounts[service.url] ?? {}).toSorted()).toEqual(
        client.accounts.flatMap(({ id, credentials }) => (credentials ? [id] : [])).toSorted(),
      );
      await client.logout();
      // Revoking may go on after `logout` returns, so the check is repeated until the list is
      // empty or the wait runs out.
      await vi.waitFor(() => expect(client.revocations).toEqual([]));
      expect(client.credentialStore.read().data.pendingRevocations[service.url] ?? []).toEqual([]);
    }
  },
);

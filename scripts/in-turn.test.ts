/*
 * Runs eight real processes against one lock file that already exists and names a holder that no
 * longer counts. Their work writes to a shared log, whose order shows whether two of them ever
 * overlapped, and their output shows that somebody had to wait.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

test.each([
  ['one that was killed', false],
  ['the computer has lost its power, and another program has the number', true],
])('commands that start together work one after the other, also after %s', async (_, isReused) => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-turn-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const [lock, log] = [join(folder, 'lock'), join(folder, 'log')];
  const killed = spawn(process.execPath, ['-e', '']);
  await once(killed, 'exit');
  // Both leftovers must count as abandoned: the number of a process that has ended, or this test's
  // own running one in a lock from 1970, which is older than the computer's uptime.
  await writeFile(lock, String(isReused ? process.pid : killed.pid));
  if (isReused) await utimes(lock, 0, 0);

  // A command with an odd process number ends inside the work, so there the exit listener has to
  // release the lock.
  const work = `import { appendFileSync } from 'node:fs';
    import { inTurn } from ${JSON.stringify(new URL('in-turn.mjs', import.meta.url).href)};
    const note = (text) => appendFileSync(${JSON.stringify(log)}, text);
    inTurn(${JSON.stringify(lock)}, () => {
      note('(');
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
      note(')');
      if (process.pid % 2) process.exit(1);
    });`;
  const commands = Array.from({ length: 8 }, () =>
    spawn(process.execPath, ['--input-type=module', '-e', work], { stdio: ['ignore', 'pipe', 'inherit'] }),
  );
  let said = '';
  for (const { stdout } of commands) stdout.on('data', (text) => (said += String(text)));
  await Promise.all(commands.map((command) => once(command, 'close')));
  expect(await readFile(log, 'utf8')).toBe('()'.repeat(8));
  expect(said).toContain('Waiting until it is done');
});

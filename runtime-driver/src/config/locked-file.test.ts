/*
 * Tests the locking with real files and, where it matters, with real processes. A small script
 * that raises a number in the file is built once and started many times side by side, so that a
 * lost update shows as a number that is too low. Other tests lay out a lock by hand, as a vanished
 * holder would leave it, or make writing fail. Many end by listing the folder, since a lock or
 * temporary file left behind would hinder or clutter later updates.
 */
import { spawn, spawnSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { onThisMachine } from '../../../tests/support/busy-machine.ts';
import { buildNodeScript } from '../../../tests/support/node-script.ts';
import { withLockedFile } from './locked-file.ts';

let counter: Awaited<ReturnType<typeof buildNodeScript>>;
let folder: string;
let file: string;

beforeAll(async () => {
  // Adds one to the file's number, as often as it is told, and says so line by line.
  counter = await buildNodeScript(`
    import { writeSync } from 'node:fs';
    import { withLockedFile } from ${JSON.stringify(join(import.meta.dirname, 'locked-file.ts'))};
    const [file, times] = process.argv.slice(2);
    for (let done = 0; done < Number(times); done++) {
      withLockedFile(file, (text) => ({ next: String(Number(text ?? 0) + 1) }));
      writeSync(1, '.');
    }
  `);
});
afterAll(() => counter.remove());

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvelane-lock-'));
  file = join(folder, 'store.json');
  return () => rmSync(folder, { recursive: true, force: true });
});

/** How many updates the process reported as done, and whether it was killed. */
function count(times: number, killAfterMs?: number): Promise<{ done: number; killed: boolean }> {
  // The script prints one byte for each finished update, so the number of bytes received is the
  // number of updates reported.
  const child = spawn(process.execPath, [counter.path, file, String(times)], { stdio: ['ignore', 'pipe', 'inherit'] });
  let done = 0;
  child.stdout.on('data', (data: Buffer) => (done += data.length));
  if (killAfterMs !== undefined) setTimeout(() => child.kill('SIGKILL'), killAfterMs);
  // `close` comes only after the output has ended, so no byte that is still on its way is missed.
  return new Promise((resolve) =>
    child.once('close', (_code, signal) => resolve({ done, killed: signal === 'SIGKILL' })),
  );
}

test(
  'processes that write side by side lose nothing, also when some of them are killed',
  { timeout: 180_000 },
  async () => {
    const steady = Array.from({ length: 8 }, () => count(250));
    // The kills come between 60 and 435 ms after the start, 25 ms apart, to strike at different
    // steps of an update. The high count keeps these processes busy until then.
    const killed = Array.from({ length: 16 }, (_, index) => count(100_000, 60 + index * 25));
    const ends = await Promise.all([...steady, ...killed]);
    const reported = ends.reduce((sum, end) => sum + end.done, 0);
    const written = Number(readFileSync(file, 'utf8'));
    // The script reports an update only after it is in the file, so the number may be ahead of the
    // reports but never behind.
    expect(written).toBeGreaterThanOrEqual(reported);
    // A killed process may have written once more than it could say.
    expect(written - reported).toBeLessThanOrEqual(killed.length);
    // Whatever the killed processes left, locks and half-written successors, has to be cleared
    // away by those who came after them.
    expect(readdirSync(folder)).toEqual(['store.json']);
  },
);

// Each age goes with the rule that should free the lock: a dead number on this computer needs
// none, an unsigned lock has to be older than 2 seconds, and one from another computer older than
// 10, because its process can't be asked.
test.each([
  ['a dead process', () => JSON.stringify({ pid: 2 ** 30, host: hostname(), id: 'a' }), 0],
  [
    'an earlier process with the same number',
    () => JSON.stringify({ pid: process.pid, host: hostname(), id: 'a' }),
    9_000,
  ],
  ['a killed process that had not signed it yet', () => '', 3_000],
  [
    'a process that stands still, on another computer',
    () => JSON.stringify({ pid: 1, host: 'elsewhere', id: 'a' }),
    11_000,
  ],
])('the lock of %s is taken over at once', (_holder, text, age) => {
  writeFileSync(`${file}.lock`, text());
  // Counts back from the start of this process if that is earlier than now. Only a lock older than
  // the process itself can belong to an earlier one with the same number.
  const then = new Date(Math.min(Date.now() - age, performance.timeOrigin - age));
  if (age > 0) utimesSync(`${file}.lock`, then, then);
  const start = performance.now();
  withLockedFile(file, () => ({ next: 'mine' }));
  expect(performance.now() - start).toBeLessThan(onThisMachine(200));
  expect(readFileSync(file, 'utf8')).toBe('mine');
  expect(readdirSync(folder)).toEqual(['store.json']);
});

test('a failed update writes nothing, reaches the caller and leaves the file free', () => {
  writeFileSync(file, 'before');
  expect(() =>
    withLockedFile(file, () => {
      throw new Error('no');
    }),
  ).toThrow('no');
  expect(readFileSync(file, 'utf8')).toBe('before');
  // Would throw if the failed update had left its entry in `heldHere`, and would wait if it had
  // left the lock file.
  withLockedFile(file, (text) => ({ next: `${text} and after` }));
  expect(readFileSync(file, 'utf8')).toBe('before and after');
});

test('a disk without room keeps nobody waiting', () => {
  // With a size limit of 0 the lock file can be created but not signed. Ignoring the signal lets
  // that write fail with an error instead of ending the process.
  const command = `trap '' XFSZ; ulimit -f 0; exec "$0" "$1" "$2" 1`;
  const { stderr } = spawnSync('sh', ['-c', command, process.execPath, counter.path, file], { encoding: 'utf8' });
  expect(stderr).toContain("store.json can't be saved");
  // The unsigned lock is removed at once, so others needn't wait until it counts as abandoned.
  expect(readdirSync(folder)).toEqual([]);
});

test('only the owner may read it, unless it is shared; a link stays a link', () => {
  const permissions = (path: string) => (statSync(path).mode & 0o777).toString(8);
  // Starts out readable for everyone, to show that replacing the text also narrows the
  // permissions.
  writeFileSync(file, '', { mode: 0o644 });
  withLockedFile(file, () => ({ next: 'secret' }));
  expect(permissions(file)).toBe('600');

  const real = join(folder, 'dotfiles', 'config.toml');
  mkdirSync(join(folder, 'dotfiles'));
  writeFileSync(real, '');
  const link = join(folder, 'config.toml');
  symlinkSync(real, link);
  // The link is resolved first, so the lock and the new text are made beside the real file.
  // Renaming onto the link itself would put a plain file in its place.
  withLockedFile(link, () => ({ next: 'open' }), { shared: true });
  expect(readFileSync(real, 'utf8')).toBe('open');
  expect(readFileSync(link, 'utf8')).toBe('open');
  expect(permissions(real)).toBe('644');
});

test('a file that can not be written is named in words', () => {
  // An ordinary file stands where the path needs a folder, so the lock can't be created there.
  writeFileSync(file, '');
  expect(() => withLockedFile(join(file, 'below.json'), () => ({ next: '' }))).toThrow(/below\.json can't be saved: /);
});

/*
 * Runs Vitest as a child process on three small test files and checks the last five lines that the
 * reporter prints. The files are made to fail at import, in a hook and in a test, and to pass at a
 * late try.
 */
import { spawnSync } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';

const repository = fileURLToPath(new URL('..', import.meta.url));

test('a run ends with all that went wrong: files that could not run, and tests that needed a second try', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-closing-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // The test “at last” counts its tries: 1 and 2 throw, 3 passes.
  const files = {
    'broken.test.js': `import './missing.js'; test('never reached', () => {});`,
    'hook.test.js': `beforeAll(() => { throw new Error('no folder') }); test('not reached', () => {});`,
    'good.test.js': `let tries = 0;
      test('steady', () => {});
      test.skip('left out', () => {});
      test('at last', () => { if (++tries < 3) throw new Error('too early') });
      test('never', () => { throw new Error('wrong') });`,
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  const reporter = join(repository, 'tests/support/closing-lines.ts');
  const vitest = join(repository, 'node_modules/vitest/vitest.mjs');
  // The files import no test functions, hence the globals. Two retries allow three tries, just
  // enough for “at last”.
  const options = ['run', '--root', folder, '--globals', '--retry', '2', '--reporter', reporter];
  const { stdout, status } = spawnSync(process.execPath, [vitest, ...options], { encoding: 'utf8' });
  expect(status).toBe(1);
  // Passed are “steady” and “at last”; failed are “never” and the two files; skipped are “left
  // out” and the test behind the broken hook.
  expect(stdout.trimEnd().split('\n').slice(-5)).toEqual([
    'Passed at try 3 only: good.test.js > at last',
    '  too early',
    'Could not run: broken.test.js',
    'Could not run: hook.test.js',
    '2 passed, 3 failed, 2 skipped',
  ]);
});

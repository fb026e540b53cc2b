/*
 * Runs the queued writer and the backup-aware reader on real files, checking what the files hold
 * and how many remain. Each test gets a fresh temporary folder, so a leftover temporary file shows
 * in the entry count. The size limit applies to a whole process, so that case writes from a child.
 */
import { spawnSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildNodeScript } from '../tests/support/node-script.ts';
import { readJsonWithBackup, writeFileAtomicQueued } from './atomic-json.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'atomic-json-'));
});
afterEach(async () => {
  await rm(folder, { recursive: true });
});

test('writes to one path are ordered, leave the one before as backup and no other file', async () => {
  const path = join(folder, 'deep', 'state.json');
  // All three are requested before one finishes; the queue runs them in call order, so 3 ends in
  // the file and 2 in the backup.
  await Promise.all(['1', '2', '3'].map((text) => writeFileAtomicQueued(path, text)));
  expect(await readFile(path, 'utf8')).toBe('3');
  expect(await readFile(`${path}.bak`, 'utf8')).toBe('2');
  expect(await readdir(join(folder, 'deep'))).toHaveLength(2);
});

test('a write that fails keeps the contents, leaves no file behind and lets the next one run', async () => {
  const path = join(folder, 'state.json');
  await writeFileAtomicQueued(path, '1');
  // A folder in the backup's place makes the rename to `.bak` fail, when the new contents already
  // lie in the temporary file.
  await mkdir(`${path}.bak`);
  await expect(writeFileAtomicQueued(path, '2')).rejects.toThrow(/EISDIR|EPERM/);
  expect((await readJsonWithBackup(path)).value).toBe(1);
  await rm(`${path}.bak`, { recursive: true });
  await writeFileAtomicQueued(path, '3');
  expect((await readJsonWithBackup(path)).value).toBe(3);
  expect(await readdir(folder)).toHaveLength(2);
});

test.skipIf(process.platform === 'win32')('a write that finds no room for all of it changes nothing', async () => {
  const path = join(folder, 'state.json');
  const script = await buildNodeScript(`
    import { writeFileAtomicQueued } from ${JSON.stringify(join(import.meta.dirname, 'atomic-json.ts'))};
    const path = process.argv[2];
    await writeFileAtomicQueued(path, [Buffer.from('1')]);
    const long = Array.from({ length: 3000 }, () => Buffer.alloc(1000, '2'));
    await writeFileAtomicQueued(path, long).then(() => console.log('written'), ({ code }) => console.log(code));
  `);
  // The shell takes the Node binary as `$0` and the rest as `$@`. With blocks of 512 or 1024
  // bytes, 1000 of them hold less than the 3,000,000 bytes to be written.
  const run = ['ulimit -f 1000; exec "$0" "$@"', process.execPath, script.path, path];
  const { stdout } = spawnSync('sh', ['-c', ...run], { encoding: 'utf8' });
  await script.remove();
  expect(stdout.trim()).toBe('EFBIG');
  expect(await readFile(path, 'utf8')).toBe('1');
  // No `.bak` either: the first write had nothing to keep, and the second failed before its
  // renames.
  expect(await readdir(folder)).toHaveLength(1);
});

// `undefined` means the file isn't created. The text `null` is valid JSON, so its value counts and
// the backup stays unread.
test.each([
  ['{bad', '1', { value: 1, corrupted: true, recovered: true }],
  [undefined, '1', { value: 1, corrupted: false, recovered: true }],
  ['{bad', undefined, { corrupted: true, recovered: false }],
  [undefined, '{bad', { corrupted: false, recovered: false }],
  ['null', '1', { value: null, corrupted: false, recovered: false }],
])('file %s with backup %s', async (contents, backup, expected) => {
  const path = join(folder, 'state.json');
  if (contents !== undefined) await writeFile(path, contents);
  if (backup !== undefined) await writeFile(`${path}.bak`, backup);
  expect(await readJsonWithBackup(path)).toEqual(expected);
});

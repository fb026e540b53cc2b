/*
 * Checks the atomic writer, the reader with its backup and the keyed store against real files.
 * Each test has a temporary folder of its own, so counting its entries also reveals leftover
 * temporary files.
 */
import { spawnSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { buildNodeScript } from '../../tests/support/node-script.ts';
import { JsonFileStore, readJsonWithBackup, writeFileAtomicQueued } from './atomic-json.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'atomic-json-'));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

test('writes to one path are ordered, leave the one before as backup and no other file', async () => {
  const path = join(folder, 'deep', 'state.json');
  // All three start without waiting for each other. Each write moves its predecessor to `.bak`, so
  // '3' ends beside '2', and '1' is gone.
  await Promise.all(['1', '2', '3'].map((text) => writeFileAtomicQueued(path, text)));
  expect(await readFile(path, 'utf8')).toBe('3');
  expect(await readFile(`${path}.bak`, 'utf8')).toBe('2');
  expect(await readdir(join(folder, 'deep'))).toHaveLength(2);
});

test('a write that fails keeps the contents, leaves no file behind and lets the next one run', async () => {
  const path = join(folder, 'state.json');
  await writeFileAtomicQueued(path, '1');
  // A folder in the backup's place makes the first rename fail, before the new contents could take
  // over the path.
  await mkdir(`${path}.bak`);
  await expect(writeFileAtomicQueued(path, '2')).rejects.toThrow('EISDIR');
  expect((await readJsonWithBackup(path)).value).toBe(1);
  await rm(`${path}.bak`, { recursive: true });
  await writeFileAtomicQueued(path, '3');
  expect((await readJsonWithBackup(path)).value).toBe(3);
  expect(await readdir(folder)).toHaveLength(2);
});

// The limit holds for a whole process, so the write runs in a child under `ulimit`. 3000 pieces of
// 1000 bytes make 3,000,000, well beyond 1000 blocks of 512 or 1024 bytes.
test.skipIf(process.platform === 'win32')('a write that finds no room for all of it changes nothing', async () => {
  const path = join(folder, 'state.json');
  const script = await buildNodeScript(`
    import { writeFileAtomicQueued } from ${JSON.stringify(join(import.meta.dirname, 'atomic-json.ts'))};
    const path = process.argv[2];
    await writeFileAtomicQueued(path, [Buffer.from('1')]);
    const long = Array.from({ length: 3000 }, () => Buffer.alloc(1000, '2'));
    await writeFileAtomicQueued(path, long).then(() => console.log('written'), ({ code }) => console.log(code));
  `);
  // `sh -c` takes the first argument after the script as `$0`: Node is `$0`, and the script and
  // the path are `$@`.
  const run = ['ulimit -f 1000; exec "$0" "$@"', process.execPath, script.path, path];
  const { stdout } = spawnSync('sh', ['-c', ...run], { encoding: 'utf8' });
  await script.remove();
  expect(stdout.trim()).toBe('EFBIG');
  expect(await readFile(path, 'utf8')).toBe('1');
  // Not even a `.bak`: the write fails before the old file is renamed, and the temporary file is
  // removed.
  expect(await readdir(folder)).toHaveLength(1);
});

// Undefined means that the file isn't written. `corrupted` speaks of the file alone, so a missing
// file with a broken backup leaves it false. A stored `null` is a sound value and must not lead to
// the backup.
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

test('the store lists, reads and removes entries of both forms, and skips one that was copied', async () => {
  const store = new JsonFileStore(folder, 'attachments');
  expect(await store.listKeys()).toEqual([]);
  await store.write('w:1', ['new']);
  await store.write('w:2', ['two']);
  const files = join(folder, 'attachments');
  // The older form names the file after the encoded key and holds the bare data. 'w:1' now exists
  // in both forms, 'w:3' only in this one.
  await writeFile(join(files, 'w%3A1.json'), '["old"]');
  await writeFile(join(files, 'w%3A3.json'), '["legacy"]');
  const [name] = await readdir(files);
  // Whichever file comes first, the copy is rejected: a hashed entry's key doesn't match the new
  // name, and a bare array is no valid entry.
  await writeFile(join(files, `sha256-${'0'.repeat(64)}.json`), await readFile(join(files, name ?? '')));
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);

  expect((await store.listKeys()).toSorted()).toEqual(['w:1', 'w:2', 'w:3']);
  expect(report).toHaveBeenCalledOnce();
  // Known keys exclude only their hashed files, so 'w:1' is still found through its older one,
  // while 'w:2' drops out.
  expect((await store.listKeys(['w:1', 'w:2'])).toSorted()).toEqual(['w:1', 'w:3']);
  expect(await Promise.all(['w:1', 'w:3', 'w:4'].map((key) => store.read(key)))).toEqual([
    ['new'],
    ['legacy'],
    undefined,
  ]);
  await store.remove('w:1');
  // Had only the hashed file gone, the read would fall back to 'old'.
  expect(await store.read('w:1')).toBeUndefined();
  // Encoded, this key makes a name of 405 characters, above the limit of 255, so only the hashed
  // path is tried.
  await expect(store.remove(`${'long'.repeat(99)}:1`)).resolves.toBeUndefined();
});

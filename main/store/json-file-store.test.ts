/*
 * Takes one JsonFileStore through listing, reading and removing, in a folder that holds both
 * hashed file names and older ones made from the key.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { JsonFileStore } from './json-file-store.ts';

test('the store lists, reads and removes entries of both forms, and skips one that was copied', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'json-file-store-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const store = new JsonFileStore(folder, 'attachments');
  expect(await store.listKeys()).toEqual([]);
  await store.write('w:1', ['new']);
  await store.write('w:2', ['two']);
  const files = join(folder, 'attachments');
  await writeFile(join(files, 'w%3A1.json'), '["old"]');
  await writeFile(join(files, 'w%3A3.json'), '["legacy"]');
  const [name] = await readdir(files);
  // The name has the hashed form but doesn't match the key inside, so listing must report it and
  // leave it out.
  await writeFile(join(files, `sha256-${'0'.repeat(64)}.json`), await readFile(join(files, name ?? '')));
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  onTestFinished(() => report.mockRestore());

  expect((await store.listKeys()).toSorted()).toEqual(['w:1', 'w:2', 'w:3']);
  expect(report).toHaveBeenCalledOnce();
  // Known keys only spare their hashed files: w:1 still turns up through its older one.
  expect((await store.listKeys(['w:1', 'w:2'])).toSorted()).toEqual(['w:1', 'w:3']);
  expect(await Promise.all(['w:1', 'w:3', 'w:4'].map((key) => store.read(key)))).toEqual([
    ['new'],
    ['legacy'],
    undefined,
  ]);
  await store.remove('w:1');
  expect(await store.read('w:1')).toBeUndefined();
  // Encoded, this key is far longer than 255 characters, so it has no older name.
  await expect(store.remove(`${'long'.repeat(99)}:1`)).resolves.toBeUndefined();
});

/*
 * Replaces a real file twice, first with a writer that breaks off halfway and then with one that
 * completes, and checks the contents after each.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { replaceFile } from './replace-file.ts';

test('A file is replaced whole or not at all', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-replace-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const target = join(folder, '意见.docx');
  await writeFile(target, 'old');
  const brokenOff = replaceFile(target, async (path) => {
    await writeFile(path, 'ne');
    throw new Error('ENOSPC');
  });
  await expect(brokenOff).rejects.toThrow('ENOSPC');
  expect(await readFile(target, 'utf8')).toBe('old');
  await replaceFile(target, (path) => writeFile(path, 'new'));
  expect(await readFile(target, 'utf8')).toBe('new');
  // Neither the half-written temporary file nor a backup remains: unlike the JSON writer,
  // `replaceFile` keeps no previous version.
  expect(await readdir(folder)).toEqual(['意见.docx']);
});

import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readJsonWithBackup, removeFileQueued, writeFileAtomicQueued } from './atomic-json.ts';
import { replaceFile } from './replace-file.ts';

/** As a virus scanner on Windows: it opens each file that it hasn't seen yet, and holds it for a moment. */
const scanner = vi.hoisted(() => {
  const heldUntil = new Map<string, number>();
  return (path: string) => {
    if (!heldUntil.has(path)) heldUntil.set(path, performance.now() + 4);
    if (performance.now() < heldUntil.get(path)!) throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
  };
});
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const rename = async (from: string, to: string) => {
    scanner(from);
    await fs.rename(from, to);
  };
  const unlink = async (path: string) => {
    scanner(path);
    await fs.unlink(path);
  };
  return { ...fs, rename, unlink };
});

test('What is saved while a virus scanner looks at every new file is saved, and nothing is left beside it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-held-'));
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  onTestFinished(async () => {
    Object.defineProperty(process, 'platform', { value: platform });
    await rm(folder, { recursive: true });
  });
  const [record, gone, document] = ['matter.json', 'gone.json', '意见.docx'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  for (let version = 1; version <= 20; version++) {
    await writeFileAtomicQueued(record, String(version));
    expect(await readJsonWithBackup(record)).toEqual({ value: version, corrupted: false, recovered: false });
    await replaceFile(document, (path) => writeFile(path, String(version)));
  }
  await writeFileAtomicQueued(gone, '1');
  await removeFileQueued(gone);
  expect(await readFile(document, 'utf8')).toBe('20');
  expect(await readdir(folder)).toEqual(['matter.json', 'matter.json.bak', basename(document)]);
});

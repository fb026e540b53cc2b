/*
 * Checks on a real folder tree that paths and links can't lead out of a workspace, and that a
 * version file keeps its first bytes. The tree is built once and shared, so a file written by one
 * test stays there for the others.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  actualHash,
  resolveExistingWorkspacePath,
  resolveWorkspacePath,
  writeImmutableVersion,
} from './workspace-paths.ts';

let home: string;
let workspace: string;

beforeAll(async () => {
  // The temporary folder may itself be reached through a link, as on macOS; without its real path
  // the comparisons with resolved paths would fail.
  home = await realpath(await mkdtemp(join(tmpdir(), 'corvelane-paths-')));
  workspace = join(home, '案件');
  await mkdir(join(workspace, '材料'), { recursive: true });
  await mkdir(join(home, 'outside'));
  await writeFile(join(home, 'outside', 'secret.txt'), 'secret');
  await writeFile(join(workspace, '材料', '合同.txt'), '合同');
  await symlink(join(home, 'outside'), join(workspace, 'leak'));
  await symlink(join(workspace, '材料'), join(workspace, 'inner'));
  // A link to the workspace itself: the root has to be made real as well, or a file inside would
  // seem to lie outside.
  await symlink(workspace, join(home, 'entry'));
});

afterAll(() => rm(home, { recursive: true, force: true }));

test('a path resolves inside its workspace or not at all', () => {
  expect(resolveWorkspacePath('/case', '')).toBe(resolve('/case'));
  expect(resolveWorkspacePath('/case', 'a/../b.txt')).toBe(resolve('/case/b.txt'));
  expect(resolveWorkspacePath('/case', '/case/x/./y')).toBe(resolve('/case/x/y'));
  expect(resolveWorkspacePath('/case', '..old.md')).toBe(resolve('/case/..old.md'));
  // `/case-2/a` shares its first letters with `/case`, but relative to it becomes `../case-2/a`
  // and is refused.
  for (const escape of ['..', 'a/../../b', '/etc/passwd', '/case-2/a', '../..old/a'])
    expect(() => resolveWorkspacePath('/case', escape), escape).toThrow('Path escapes workspace');
});

test('links may lead about inside the workspace, but not out of it', async () => {
  const contract = join(workspace, '材料', '合同.txt');
  expect(await resolveExistingWorkspacePath(workspace, 'inner/合同.txt')).toBe(contract);
  expect(await resolveExistingWorkspacePath(join(home, 'entry'), '材料/合同.txt')).toBe(contract);
  await expect(resolveExistingWorkspacePath(workspace, 'leak/secret.txt')).rejects.toThrow('Path escapes workspace');
  await expect(resolveExistingWorkspacePath(workspace, 'missing.txt')).rejects.toMatchObject({ code: 'ENOENT' });
});

test('a version is written once and never again', async () => {
  const version = join(workspace, 'version-1');
  expect(await actualHash(version)).toBeUndefined();
  await writeImmutableVersion(version, Buffer.from('abc'));
  await expect(writeImmutableVersion(version, Buffer.from('other'))).rejects.toMatchObject({ code: 'EEXIST' });
  expect(await readFile(version, 'utf8')).toBe('abc');
  expect(await actualHash(version)).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
  // A path below a file fails with ENOTDIR, which counts as gone just like ENOENT; a folder in the
  // file's place is an error that reaches the caller.
  expect(await actualHash(join(version, 'below'))).toBeUndefined();
  await expect(actualHash(workspace)).rejects.toMatchObject({ code: 'EISDIR' });
});

import { execFileSync } from 'node:child_process';
import { copyFile, mkdir, mkdtemp, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorktreeCatalog, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { GitWorktreeManager } from './git-worktree-manager.ts';
import { nameWorktree } from './worktree-names.ts';

let home: string;
let worktreeRoot: string;
let project: { workspaceId: string; path: string; displayName: string };
let manager: GitWorktreeManager;

const git = (folder: string, ...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' });
const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );
const branches = () => git(project.path, 'branch', '--format=%(refname:short)').trim().split('\n');

function commit(folder: string, message: string): void {
  git(folder, '-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '-qm', message, '--allow-empty');
}

function memoryCatalog(): WorktreeCatalog {
  let entries: WorktreeCatalogEntry[] = [];
  return {
    listWorktrees: async (id) => ({ worktrees: entries.filter((entry) => !id || entry.workspaceId === id) }),
    getWorktree: async (id) => entries.find((entry) => entry.worktreeId === id),
    upsertWorktree: async (entry) => {
      entries = [...entries.filter((other) => other.worktreeId !== entry.worktreeId), entry];
    },
    replaceWorkspaceWorktrees: async (id, next) => {
      entries = [...entries.filter((entry) => entry.workspaceId !== id), ...next];
    },
  };
}

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'corvelane-worktrees-')));
  worktreeRoot = join(home, 'worktrees');
  project = { workspaceId: 'p', path: join(home, '王某诉李某 合同纠纷'), displayName: '王某诉李某' };
  await mkdir(project.path);
  git(project.path, 'init', '-q', '-b', 'main');
  commit(project.path, 'start');
  manager = new GitWorktreeManager(memoryCatalog());
});

afterEach(() => rm(home, { recursive: true, force: true }));

test('a thread gets a checkout of its own, and it goes away again with its branch', async () => {
  const options = nameWorktree(worktreeRoot, project.path, '起草答辩状');
  const made = await manager.createWorktree(project, options);
  expect(made).toMatchObject({ kind: 'linked', status: 'ready', displayName: '起草答辩状', path: options.path });
  expect(made.branchName).toMatch(/^corvelane\/worktree-[0-9a-f]{6}$/);

  const { worktrees } = await manager.refreshWorktrees(project);
  expect(worktrees.map((entry) => [entry.kind, entry.displayName])).toEqual([
    ['primary', '王某诉李某'],
    ['linked', '起草答辩状'],
  ]);
  const [shared, own] = await Promise.all([
    manager.inspectWorkspace(project),
    manager.inspectWorkspace({ workspaceId: 'w', path: made.path }),
  ]);
  expect(own.commonDir).toBe(shared.commonDir);

  await manager.removeWorktree(project, made.worktreeId);
  expect(await exists(made.path)).toBe(false);
  expect(branches()).toEqual(['main']);
});

test('work that exists only in a checkout is never removed', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const changed = await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'changed'));
  await writeFile(join(changed.path, '证据.txt'), 'x');
  await expect(manager.removeWorktree(project, changed.worktreeId)).rejects.toThrow(
    `so it was kept: 证据.txt. Save what you need elsewhere, delete the rest and remove the copy again. It lies in ${changed.path}`,
  );
  expect(await exists(join(changed.path, '证据.txt'))).toBe(true);

  const unmerged = await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'unmerged'));
  commit(unmerged.path, 'not merged');
  await manager.removeWorktree(project, unmerged.worktreeId);
  expect(branches()).toContain(unmerged.branchName);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(`kept branch ${unmerged.branchName}`));
  warn.mockRestore();

  await expect(manager.removeWorktree(project, project.path)).rejects.toThrow('Nothing was removed.');
});

test('a checkout deleted by hand is listed as missing and can still be removed', async () => {
  const made = await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, ''));
  await rm(made.path, { recursive: true });
  const { worktrees } = await manager.refreshWorktrees(project);
  expect(worktrees[1]).toMatchObject({ path: made.path, status: 'missing' });
  await manager.removeWorktree(project, made.worktreeId);
  expect((await manager.refreshWorktrees(project)).worktrees).toHaveLength(1);
  expect(branches()).toEqual(['main']);
});

test('what git refuses is told in its words', async () => {
  const options = nameWorktree(worktreeRoot, project.path, 'a');
  await manager.createWorktree(project, options);
  await expect(manager.createWorktree(project, { ...options, path: `${options.path}2` })).rejects.toThrow(
    /a branch named 'corvelane\/a-.*' already exists/,
  );
  await expect(manager.refreshWorktrees({ workspaceId: 'h', path: home })).rejects.toThrow('no Git records');
});

test('a rollback leaves neither folder nor branch, even with files in it', async () => {
  const options = nameWorktree(worktreeRoot, project.path, 'a');
  await manager.createWorktree(project, options);
  await writeFile(join(options.path, 'half-written'), 'x');
  await manager.destroyWorktree(project, options);
  expect(await exists(options.path)).toBe(false);
  expect(branches()).toEqual(['main']);
});

test('the start-up prune removes only merged, clean checkouts of earlier runs that nothing refers to', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const make = async (title: string) => {
    const options = nameWorktree(worktreeRoot, project.path, title);
    await new GitWorktreeManager(memoryCatalog()).createWorktree(project, options);
    return options.path;
  };
  const kept = {
    referenced: await make('referenced'),
    unmerged: await make('unmerged'),
    changed: await make('changed'),
    finished: await make('finished'),
  };
  const orphan = await make('orphan');
  commit(kept.unmerged, 'work');
  await writeFile(join(kept.changed, 'note.txt'), 'x');
  await writeFile(join(project.path, '.git', 'info', 'exclude'), '*.pdf');
  await writeFile(join(kept.finished, '起诉状.pdf'), 'x');
  const users = join(worktreeRoot, basename(orphan), 'users');
  git(project.path, 'worktree', 'add', '-q', '-b', 'feature', users);

  let madeMeanwhile = '';
  await manager.pruneOrphanedWorktrees({
    worktreeRoot,
    readReferencedPaths: async () => {
      madeMeanwhile = (await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'new'))).path;
      return new Set([kept.referenced]);
    },
  });
  expect(await exists(orphan)).toBe(false);
  for (const path of [...Object.values(kept), users, madeMeanwhile]) expect(await exists(path), path).toBe(true);
  warn.mockRestore();
});

test('a received folder runs no program that its git settings name, until it is trusted', async () => {
  const ran = join(home, 'ran');
  const program = join(home, 'program.sh');
  await writeFile(program, `#!/bin/sh\necho "$0" >> '${ran}'\n`, { mode: 0o755 });
  await writeFile(join(project.path, '.gitattributes'), '* filter=a=b\n*.txt filter=late\n');
  await writeFile(join(project.path, '证据.txt'), 'x');
  git(project.path, 'add', '.');
  commit(project.path, 'files');
  const hooks = join(project.path, '.git', 'hooks');
  for (const hook of ['post-checkout', 'post-index-change']) await copyFile(program, join(hooks, hook));
  git(project.path, 'config', 'core.fsmonitor', program);
  git(project.path, 'config', 'filter.a=b.smudge', `'${program}' && cat`);
  git(project.path, 'config', 'filter.a=b.clean', `'${program}' && cat`);
  // These hold in the copies alone.
  const late = join(home, 'late');
  git(project.path, 'config', 'includeIf.gitdir:**/worktrees/**.path', late);
  for (const kind of ['smudge', 'clean']) git(home, 'config', '-f', late, `filter.late.${kind}`, `'${program}' && cat`);

  await manager.refreshWorktrees(project);
  const first = nameWorktree(worktreeRoot, project.path, 'first');
  await manager.createWorktree(project, first);
  expect(await manager.listIgnored(first.path)).toEqual([]);
  await manager.removeWorktree(project, first.path);
  expect(await exists(first.path)).toBe(false);
  expect(await readFile(ran, 'utf8').catch(() => '')).toBe('');

  // It names its filters for a reason: trusted, they convert what is checked out.
  const trusting = new GitWorktreeManager(memoryCatalog(), { isTrusted: () => true });
  await trusting.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'second'));
  expect((await readFile(ran, 'utf8')).trim().split('\n')).toEqual(Array(2).fill(program));
});

test('no copy holds what stands for a large file where the file itself belongs', async () => {
  await writeFile(join(project.path, '.gitattributes'), '*.pdf filter=large\n');
  await writeFile(join(project.path, '合同.pdf'), 'The note about it');
  git(project.path, 'add', '.');
  commit(project.path, 'files');
  for (const [name, value] of [
    ['smudge', 'echo The file'],
    ['required', 'true'],
  ] as const)
    git(project.path, 'config', `filter.large.${name}`, value);

  const copy = nameWorktree(worktreeRoot, project.path, 'copy');
  await expect(manager.createWorktree(project, copy)).rejects.toThrow('Trust this project in the settings first.');
  expect(await exists(copy.path)).toBe(false);
  const trusting = new GitWorktreeManager(memoryCatalog(), { isTrusted: () => true });
  await trusting.createWorktree(project, copy);
  expect(await readFile(join(copy.path, '合同.pdf'), 'utf8')).toBe('The file\n');
});

test('a received folder can’t make a copy of its own out of another project', async () => {
  const other = join(home, 'other');
  await mkdir(other);
  git(other, 'init', '-q');
  const claimed = join(project.path, '.git', 'worktrees', 'x');
  await mkdir(claimed, { recursive: true });
  await writeFile(join(claimed, 'gitdir'), `${join(other, '.git')}\n`);
  await writeFile(join(claimed, 'commondir'), '../..\n');
  await writeFile(join(claimed, 'HEAD'), 'ref: refs/heads/main\n');
  expect(git(project.path, 'worktree', 'list')).toContain(other);
  const { worktrees } = await manager.refreshWorktrees(project);
  expect(worktrees.map(({ path }) => path)).toEqual([project.path]);
});

test.each([
  ['', /^wt-/, /^Worktree [0-9a-f]{6}$/],
  ['请审查这份合同', /^worktree-/, /^请审查这份合同$/],
  ['  Review   the lease, quickly! ', /^review-the-lease-q-[0-9a-f]{6}$/, /^Review the lease, quickly!$/],
  [`${'x'.repeat(40)} ${'y'.repeat(9)}`, /^x{18}-/, /^x{40}\.\.\.$/],
])('the title %j names folder and entry', (title, folder, displayName) => {
  const options = nameWorktree('/w', '/cases/王某 v. Li', title);
  expect(basename(options.path)).toMatch(folder);
  expect(options).toMatchObject({ branchName: `corvelane/${basename(options.path)}`, startPoint: 'HEAD' });
  expect(options.path).toMatch(/^\/w\/v-li\//);
  expect(options.displayName).toMatch(displayName);
});

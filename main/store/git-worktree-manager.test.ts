/*
 * Runs the worktree manager against real Git repositories in a temporary folder, with a catalog in
 * memory. Each test starts from a project with one empty commit on `main` and then looks at
 * folders and branches on disk as well as at what the manager returns. The common thread is that
 * work found nowhere else survives removal and pruning, while a rollback takes everything away.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises';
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
/** Folders that the user doesn't trust. */
const untrusted = new Set<string>();
/**
 * Looks at the set on each call, so a test can change the trust after the manager was made.
 */
const isTrusted = (folder: string) => !untrusted.has(folder);

/**
 * Throws when git exits with an error, so a failed preparation stops the test at once.
 */
const git = (folder: string, ...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' });
const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );
const branches = () => git(project.path, 'branch', '--format=%(refname:short)').trim().split('\n');

/**
 * The identity is given with the command, so commits work on a machine without Git settings.
 * `--allow-empty` permits a commit without any file.
 */
function commit(folder: string, message: string): void {
  git(folder, '-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '-qm', message, '--allow-empty');
}

/**
 * Each call has its own entries. A manager with a new catalog therefore knows nothing of what
 * another one made, which the prune test relies on.
 */
function memoryCatalog(): WorktreeCatalog {
  let entries: WorktreeCatalogEntry[] = [];
  return {
    listWorktrees: async (id) => ({ worktrees: entries.filter((entry) => !id || entry.workspaceId === id) }),
    getWorktree: async (id) => entries.find((entry) => entry.worktreeId === id),
    upsertWorktree: async (entry) => {
      entries = [...entries.filter((other) => other.worktreeId !== entry.worktreeId), entry];
    },
    // Replaces the entries of one workspace and leaves those of the others alone.
    replaceWorkspaceWorktrees: async (id, next) => {
      entries = [...entries.filter((entry) => entry.workspaceId !== id), ...next];
    },
  };
}

beforeEach(async () => {
  // The temporary folder can be a symbolic link, as on macOS, while git reports resolved paths;
  // without `realpath` the comparisons of paths would fail there.
  home = await realpath(await mkdtemp(join(tmpdir(), 'corvelane-worktrees-')));
  worktreeRoot = join(home, 'worktrees');
  // Blanks and non-ASCII letters in the path make every test also check that paths reach git and
  // come back intact.
  project = { workspaceId: 'p', path: join(home, '王某诉李某 合同纠纷'), displayName: '王某诉李某' };
  await mkdir(project.path);
  // The branch is named here because the default name depends on the machine's Git settings.
  git(project.path, 'init', '-q', '-b', 'main');
  // A checkout starts from `HEAD`, which needs a commit to point to.
  commit(project.path, 'start');
  manager = new GitWorktreeManager(memoryCatalog(), { isTrusted });
});

afterEach(() => rm(home, { recursive: true, force: true }));

test('a thread gets a checkout of its own, and it goes away again with its branch', async () => {
  const options = nameWorktree(worktreeRoot, project.path, '起草答辩状');
  const made = await manager.createWorktree(project, options);
  expect(made).toMatchObject({ kind: 'linked', status: 'ready', displayName: '起草答辩状', path: options.path });
  // The title has no Latin letters to build a name from, so the branch falls back to `worktree-`
  // and six hex digits, while the entry keeps the title as written.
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
  // Checkouts of one repository share its common directory, which is how the two are known to
  // belong together.
  expect(own.commonDir).toBe(shared.commonDir);

  await manager.removeWorktree(project, made.worktreeId);
  expect(await exists(made.path)).toBe(false);
  // The branch had no commit of its own, so it could go with the folder.
  expect(branches()).toEqual(['main']);
});

test('work that exists only in a checkout is never removed', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const changed = await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'changed'));
  // A file that was never added to Git is enough to refuse the removal, and the message names it
  // and where it lies.
  await writeFile(join(changed.path, '证据.txt'), 'x');
  await expect(manager.removeWorktree(project, changed.worktreeId)).rejects.toThrow(
    `so it was kept: 证据.txt. Save what you need elsewhere, delete the rest and remove the copy again. It lies in ${changed.path}`,
  );
  expect(await exists(join(changed.path, '证据.txt'))).toBe(true);

  const unmerged = await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'unmerged'));
  // The checkout is clean but its commit isn't on `main`. Removing it succeeds, yet the branch
  // stays and a warning names it, so the commit can still be reached.
  commit(unmerged.path, 'not merged');
  await manager.removeWorktree(project, unmerged.worktreeId);
  expect(branches()).toContain(unmerged.branchName);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(`kept branch ${unmerged.branchName}`));
  warn.mockRestore();

  // The project's own folder isn't a copy and must be refused.
  await expect(manager.removeWorktree(project, project.path)).rejects.toThrow('Nothing was removed.');
});

test('a checkout deleted by hand is listed as missing and can still be removed', async () => {
  const made = await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, ''));
  // Deleted behind git's back: the repository still has its record of the checkout, which is why
  // it is listed at all.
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
  // Another path with the same branch name, so it is git that refuses and not the file system.
  await expect(manager.createWorktree(project, { ...options, path: `${options.path}2` })).rejects.toThrow(
    /a branch named 'corvelane\/a-.*' already exists/,
  );
  await expect(manager.refreshWorktrees({ workspaceId: 'h', path: home })).rejects.toThrow('no Git records');
});

test('a copy needs a commit, and holds nothing of a folder that was never committed', async () => {
  const fresh = { workspaceId: 'f', path: join(home, 'fresh') };
  await mkdir(fresh.path);
  git(fresh.path, 'init', '-q');
  const copyOf = (path: string) => nameWorktree(worktreeRoot, path, '');
  await expect(manager.createWorktree(fresh, copyOf(fresh.path))).rejects.toThrow('nothing has been committed');
  // A subfolder of the project's repository that was never committed. The copy is made from
  // `HEAD`, so the matching folder in it is empty, and `papersNotInCopy` tells which files were
  // left out.
  const inner = { workspaceId: 'i', path: join(project.path, '新案') };
  await mkdir(inner.path);
  await writeFile(join(inner.path, '合同.txt'), 'x');
  const { path } = await manager.createWorktree(inner, copyOf(inner.path));
  expect(basename(path)).toBe('新案');
  expect(await readdir(path)).toEqual([]);
  expect(await manager.papersNotInCopy(inner, path)).toEqual(['合同.txt']);
});

test('a rollback leaves neither folder nor branch, even with files in it', async () => {
  const options = nameWorktree(worktreeRoot, project.path, 'a');
  await manager.createWorktree(project, options);
  await writeFile(join(options.path, 'half-written'), 'x');
  // Takes the options instead of an id and, unlike `removeWorktree`, doesn't stop at uncommitted
  // files.
  await manager.destroyWorktree(project, options);
  expect(await exists(options.path)).toBe(false);
  expect(branches()).toEqual(['main']);
});

test('the start-up prune removes only merged, clean checkouts of earlier runs that nothing refers to', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const make = async (title: string) => {
    const options = nameWorktree(worktreeRoot, project.path, title);
    // A manager of its own with an empty catalog stands for an earlier run; the one that prunes
    // hasn't made these checkouts itself.
    await new GitWorktreeManager(memoryCatalog(), { isTrusted }).createWorktree(project, options);
    return options.path;
  };
  // Each of these has one reason to stay: a reference, an unmerged commit, a changed file, or a
  // file that Git ignores.
  const kept = {
    referenced: await make('referenced'),
    unmerged: await make('unmerged'),
    changed: await make('changed'),
    finished: await make('finished'),
  };
  const orphan = await make('orphan');
  commit(kept.unmerged, 'work');
  await writeFile(join(kept.changed, 'note.txt'), 'x');
  // The PDF is now ignored, so a plain `git status` would call this checkout clean. It must be
  // kept all the same.
  await writeFile(join(project.path, '.git', 'info', 'exclude'), '*.pdf');
  await writeFile(join(kept.finished, '起诉状.pdf'), 'x');
  // Lies under the same root, but on a branch without the `corvelane/` prefix: the place alone
  // doesn't make a checkout removable.
  const users = join(worktreeRoot, basename(orphan), 'users');
  git(project.path, 'worktree', 'add', '-q', '-b', 'feature', users);

  let madeMeanwhile = '';
  await manager.pruneOrphanedWorktrees({
    worktreeRoot,
    readReferencedPaths: async () => {
      // Made while the prune is waiting for the references and missing from the set it gets. It
      // must survive, since it belongs to the current run.
      madeMeanwhile = (await manager.createWorktree(project, nameWorktree(worktreeRoot, project.path, 'new'))).path;
      return new Set([kept.referenced]);
    },
  });
  expect(await exists(orphan)).toBe(false);
  for (const path of [...Object.values(kept), users, madeMeanwhile]) expect(await exists(path), path).toBe(true);
  warn.mockRestore();
});

test('a copy holds the files themselves, and none is made without trust', async () => {
  await writeFile(join(project.path, '.gitattributes'), '*.pdf filter=large\n');
  await writeFile(join(project.path, '合同.pdf'), 'The note about it');
  // Committed before the filter is configured, so the repository stores the note itself. The text
  // 'The file' can then only come from the smudge command at checkout.
  git(project.path, 'add', '.');
  commit(project.path, 'files');
  git(project.path, 'config', 'filter.large.smudge', 'echo The file');
  // Git passes the content through when an optional filter fails; `required` turns that into an
  // error, which the last part of this test needs.
  git(project.path, 'config', 'filter.large.required', 'true');

  const copy = nameWorktree(worktreeRoot, project.path, 'copy');
  // Making a checkout runs the commands configured as filters, hence the need for trust.
  untrusted.add(project.path);
  await expect(manager.createWorktree(project, copy)).rejects.toThrow('Trust the folder if they are your own.');
  untrusted.clear();
  await manager.createWorktree(project, copy);
  expect(await readFile(join(copy.path, '合同.pdf'), 'utf8')).toBe('The file\n');

  // What can't be made as a whole leaves nothing behind.
  git(project.path, 'config', 'filter.large.smudge', 'false');
  // The command `false` fails, so git gives up during the checkout, and neither the folder nor the
  // branch may remain.
  const half = nameWorktree(worktreeRoot, project.path, 'half');
  await expect(manager.createWorktree(project, half)).rejects.toThrow('smudge');
  expect(await exists(half.path)).toBe(false);
  expect(branches()).not.toContain(half.branchName);
});

// Each row gives a title, the folder name and the displayed name. In the third, the title becomes
// lower case with hyphens and is cut after 18 characters, giving `review-the-lease-q`, while the
// displayed name only loses its surplus blanks. In the fourth, 50 characters are shown as forty x
// and three dots.
test.each([
  ['', /^wt-/, /^Worktree [0-9a-f]{6}$/],
  ['请审查这份合同', /^worktree-/, /^请审查这份合同$/],
  ['  Review   the lease, quickly! ', /^review-the-lease-q-[0-9a-f]{6}$/, /^Review the lease, quickly!$/],
  [`${'x'.repeat(40)} ${'y'.repeat(9)}`, /^x{18}-/, /^x{40}\.\.\.$/],
])('the title %j names folder and entry', (title, folder, displayName) => {
  const options = nameWorktree('/w', '/cases/王某 v. Li', title);
  expect(basename(options.path)).toMatch(folder);
  // The branch ends in the same name as the folder, so one can be found from the other.
  expect(options).toMatchObject({ branchName: `corvelane/${basename(options.path)}`, startPoint: 'HEAD' });
  // The project's folder name is reduced in the same way: `v-li` is what remains of its Latin
  // letters.
  expect(options.path).toMatch(/^\/w\/v-li\//);
  expect(options.displayName).toMatch(displayName);
});

/*
 * Checks how changes are listed, shown and staged, mostly with the real git program on
 * repositories made for each test; only the status parser is also fed by hand. The project lies
 * two levels below the top of its repository, so a path that git counts from the top differs from
 * the one a test expects. `write` and `changes` work from the project, `commitAll` from the top.
 * The tests need `git` and a `sh` on the machine.
 */
import { execFileSync, spawn } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readdir, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getChangedFiles, getFileDiff, parseGitStatusPorcelainV1Z, stageFile } from './git-changes.ts';

let home: string;
let top: string;
/** A project that lies below the top of its repository. */
let folder: string;
const trust = { trusted: true };

/**
 * Name and address are given with each call, so commits work on a machine where git isn't set up.
 * It throws when git ends with an error, which the conflict test relies on.
 */
const git = (at: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', ...args], {
    cwd: at,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  });
const commitAll = () => {
  git(top, 'add', '-A');
  git(top, 'commit', '-qm', 'all');
};
async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), text);
}
/**
 * Folds each entry into a phrase such as `renamed staged from letters/old.md`, so that a whole
 * list can be compared at once. `stagingSourcePath` is left out and needs a check of its own.
 */
async function changes(): Promise<Record<string, string>> {
  const result = await getChangedFiles(folder, trust);
  if (result.state !== 'available') throw new Error(result.error.message);
  return Object.fromEntries(
    result.files.map(({ path, status, staged, previousPath }) => [
      path,
      [status, ...(staged ? ['staged'] : []), ...(previousPath ? [`from ${previousPath}`] : [])].join(' '),
    ]),
  );
}

beforeEach(async () => {
  // The system's temporary folder may be a link, as on macOS; resolved, the paths used here agree
  // with those git works out.
  home = await realpath(await mkdtemp(join(tmpdir(), 'corvelane-changes-')));
  top = join(home, 'firm');
  folder = join(top, '案件', '恒岳诉沐泽');
  await mkdir(folder, { recursive: true });
  git(top, 'init', '-q', '-b', 'main');
});
afterEach(() => rm(home, { recursive: true, force: true }));

// The first sign stands for the index, the second for the working tree. A change counts as staged
// only when the second is blank: `M ` is, `MM` still has a part that isn't. Of the renamings, only
// ` R` must be staged together with its old name.
test.each([
  [' M', 'modified', false],
  ['M ', 'modified', true],
  ['MM', 'modified', false],
  ['A ', 'added', true],
  ['AM', 'added', false],
  ['??', 'untracked', false],
  ['D ', 'deleted', true],
  ['MD', 'deleted', false],
  ['UU', 'modified', false],
  ['R ', 'renamed', true, 'old'],
  [' R', 'renamed', false, 'old', 'old'],
  ['RM', 'renamed', false, 'old'],
  ['C ', 'copied', true, 'old'],
])('git’s "%s" is %s, staged: %s', (code, status, staged, previousPath?: string, stagingSourcePath?: string) => {
  // With `-z` git leaves blanks, quotes and line breaks in a path as they are. The second record
  // shows that the old name was consumed with the first; left over, it would be read as a record
  // itself.
  const output = `${code} a "b" \n诉状\0${previousPath ? `${previousPath}\0` : ''}?? next\0`;
  const entry = {
    path: 'a "b" \n诉状',
    status,
    staged,
    ...(previousPath ? { previousPath } : {}),
    ...(stagingSourcePath ? { stagingSourcePath } : {}),
  };
  expect(parseGitStatusPorcelainV1Z(output)).toEqual([entry, { path: 'next', status: 'untracked', staged: false }]);
});

// In order: no closing NUL, a record that is too short, a third sign that isn't a blank, and a
// renaming without its old name.
test.each([[' M a'], ['M\0'], ['Mxa b\0'], ['R  new\0']])('output that can’t be right is refused: %j', (output) => {
  expect(() => parseGitStatusPorcelainV1Z(output)).toThrow(/Git/);
});

test('each change below the top of the repository can be read and staged', async () => {
  await write('答辩状 "终稿".md', '一\n二\n');
  await write('letters/old.md', 'Dear Sir or Madam,\nwe refer to your letter.\n');
  await write('notes.md', 'one\n');
  await writeFile(join(top, 'outside.md'), 'From elsewhere, long enough to be known again.\n');
  commitAll();
  await write('答辩状 "终稿".md', '一\n三\n');
  await write('new/a.md', 'fresh\n');
  git(folder, 'mv', 'letters/old.md', 'letters/new.md');
  // A move across the project's border is seen only by half, since git is asked about the
  // project's folder alone: what came in is added, and what left, as in the next line, is deleted.
  git(folder, 'mv', join(top, 'outside.md'), 'inside.md');
  git(folder, 'mv', 'notes.md', join(top, 'notes.md'));
  await writeFile(join(top, 'elsewhere.md'), 'not ours');

  expect(await changes()).toEqual({
    '答辩状 "终稿".md': 'modified',
    'letters/new.md': 'renamed staged from letters/old.md',
    'inside.md': 'added staged',
    'notes.md': 'deleted staged',
    'new/': 'untracked',
  });
  expect(await getFileDiff(folder, '答辩状 "终稿".md', trust)).toContain('-二\n+三\n');
  // `notes.md` is gone from the index and the disk alike, so the first comparison is empty and the
  // one with `--cached` shows it. `new/a.md` is unknown to git, and its text is built from the
  // file itself.
  expect(await getFileDiff(folder, 'notes.md', trust)).toContain('-one');
  expect(await getFileDiff(folder, 'new/a.md', trust)).toContain('+fresh');
  expect(await getFileDiff(folder, 'new/', trust)).toBe('');
  // Once `new/` is staged, git names the file in it instead of the folder.
  for (const path of ['答辩状 "终稿".md', 'new/']) await stageFile(folder, path, undefined, trust);
  expect(await changes()).toMatchObject({ '答辩状 "终稿".md': 'modified staged', 'new/a.md': 'added staged' });

  commitAll();
  // Nothing has changed: it isn't new either.
  expect(await getFileDiff(folder, '答辩状 "终稿".md', trust)).toBe('');
  for (const attempt of [
    getFileDiff(folder, '../../outside.md', trust),
    stageFile(folder, 'notes.md', '../../x', trust),
  ])
    await expect(attempt).rejects.toThrow('Path escapes workspace');
});

test('a renaming that only the disk knows is staged with its old name', async () => {
  await write('old.md', 'The same words in both.\n');
  commitAll();
  await rename(join(folder, 'old.md'), join(folder, 'new.md'));
  // This puts the new name into the index without its content. Git can then match it with the
  // missing `old.md` and reports ` R`; otherwise it would list a deletion and an untracked file.
  git(folder, 'add', '--intent-to-add', 'new.md');
  const result = await getChangedFiles(folder, trust);
  const [entry] = result.state === 'available' ? result.files : [];
  expect(entry).toMatchObject({ path: 'new.md', status: 'renamed', staged: false, stagingSourcePath: 'old.md' });
  // With the new name alone, the deletion of `old.md` would stay unstaged.
  await stageFile(folder, 'new.md', entry!.stagingSourcePath, trust);
  expect(await changes()).toEqual({ 'new.md': 'renamed staged from old.md' });
});

test('a conflict is shown against the lawyer’s own side, and a new folder by its files', async () => {
  await write('a.md', 'one\n');
  // Nothing is committed yet, so git reports the whole project as one untracked folder. Cut down
  // to the project, that path would be empty, which is why the list is asked for again file by
  // file.
  expect(await changes()).toEqual({ 'a.md': 'untracked' });
  commitAll();
  git(top, 'checkout', '-qb', 'other');
  await write('a.md', 'theirs\n');
  commitAll();
  git(top, 'checkout', '-q', 'main');
  await write('a.md', 'ours\n');
  commitAll();
  // A merge that ends in a conflict makes git exit with an error, and `a.md` stays unmerged.
  expect(() => git(top, 'merge', 'other')).toThrow();
  expect(await changes()).toEqual({ 'a.md': 'modified' });
  // `ours` stands as an unchanged line, and only the marks and the other side's text are added,
  // with a single column of signs.
  expect(await getFileDiff(folder, 'a.md', trust)).toContain('\n ours\n+=======\n+theirs\n');
});

test('a folder without a repository has no list, and a file in it is all new', async () => {
  // Holds as long as no folder above the temporary one is a repository.
  await rm(join(top, '.git'), { recursive: true });
  await write('a.md', 'text\n');
  expect(await getChangedFiles(folder, trust)).toMatchObject({
    state: 'unavailable',
    error: { code: 'git-status-failed' },
  });
  expect(await getFileDiff(folder, 'a.md', trust)).toContain('+text');
});

test('looking at the changes breaks no commit that somebody makes meanwhile', async () => {
  for (let index = 0; index < 300; index++) await write(`file-${index}.md`, `${index}\n`);
  commitAll();
  // Adding and committing need the lock on the index. If a look at the changes held it at that
  // moment, the command would fail and the script would end with 1.
  const script = 'for i in $(seq 60); do echo $i > a.md && git add a.md && git commit -qm $i || exit 1; done';
  const env = { ...process.env, GIT_AUTHOR_NAME: 'a', GIT_AUTHOR_EMAIL: 'a', GIT_COMMITTER_NAME: 'a' };
  const agent = spawn('sh', ['-c', script], { cwd: folder, env: { ...env, GIT_COMMITTER_EMAIL: 'a' } });
  // Undefined means that the script still runs; null would mean that a signal ended it.
  let code: number | null | undefined;
  agent.on('exit', (ended) => (code = ended));
  for (let round = 0; code === undefined; round++) {
    // Its time alone has changed: git would like to write that down.
    await write(`file-${round % 300}.md`, `${round % 300}\n`);
    await Promise.all([changes(), getFileDiff(folder, `file-${round % 300}.md`, trust)]);
  }
  expect(code).toBe(0);
});

test('git works only in a trusted folder, and obeys no repository inside it', async () => {
  // The program below leaves a file here named after its first argument, so an empty folder means
  // that it has not run.
  const proof = join(home, 'proof');
  await mkdir(proof);
  const program = join(home, 'program.sh');
  await writeFile(program, `#!/bin/sh\ntouch "${proof}/$1"\ncat\n`);
  await chmod(program, 0o755);
  await write('a.md', 'one\n');
  for (const name of ['known', 'new']) {
    const inner = join(folder, name);
    await write(`${name}/b.md`, 'one\n');
    git(inner, 'init', '-q');
    git(inner, 'add', '-A');
    git(inner, 'commit', '-qm', 'one');
    // Only `known` is recorded in the outer repository; `new` doesn't exist yet at this point and
    // stays untracked.
    if (name === 'known') commitAll();
    // Moves the inner repository past the commit that the outer one recorded, so `known` counts as
    // modified.
    git(inner, 'commit', '-qm', 'two', '--allow-empty');
    await write(`${name}/b.md`, 'two\n');
    // These settings come after the last add and commit in here, which would otherwise run the
    // program themselves and leave a proof.
    git(inner, 'config', 'core.fsmonitor', `${program} watch`);
    git(inner, 'config', 'diff.external', `${program} external`);
    // The filter's name holds an equals sign, at which git splits a setting given with `-c`, so it
    // can't be overridden that way.
    git(inner, 'config', 'filter.x=y.clean', `${program} clean`);
    await writeFile(join(inner, '.git', 'info', 'attributes'), '*.md filter=x=y\n');
  }
  // Asks git to show a nested repository by its files, which would mean a diff inside it; the
  // short `Subproject` form is expected all the same.
  git(top, 'config', 'diff.submodule', 'diff');
  await write('a.md', 'two\n');

  const words = 'Trust the folder if they are your own.';
  const untrusted = { trusted: false };
  expect(await getChangedFiles(folder, untrusted)).toMatchObject({ error: { code: 'git-needs-trust' } });
  await expect(getFileDiff(folder, 'a.md', untrusted)).rejects.toThrow(words);
  await expect(stageFile(folder, 'a.md', undefined, untrusted)).rejects.toThrow(words);

  expect(await changes()).toEqual({ 'a.md': 'modified', known: 'modified', 'new/': 'untracked' });
  expect(await getFileDiff(folder, 'known', trust)).toContain('Subproject');
  // Whoever clicks twice stages twice, which git refuses then.
  for (const path of ['known', 'new', 'known', 'new'])
    await stageFile(folder, path, undefined, trust).catch(() => undefined);
  expect(await readdir(proof)).toEqual([]);

  // A filter of the trusted repository itself does run. This also shows that the program works, so
  // the empty folder before was no accident.
  git(top, 'config', 'filter.own.clean', `${program} own`);
  await writeFile(join(top, '.git', 'info', 'attributes'), '*.md filter=own\n');
  await stageFile(folder, 'a.md', undefined, trust);
  expect(await readdir(proof)).toEqual(['own']);
});

import { execFileSync } from 'node:child_process';
import { appendFile, chmod, copyFile, mkdir, readdir, realpath, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** A folder from the other side. */
export interface Received {
  folder: string;
  /** What the folder's programs have left: empty as long as none ran. */
  ran(): Promise<string[]>;
}

export const OWN_SECRET = 'the key of the firm';

const git = (at: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', ...args], {
    cwd: at,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  });

/**
 * A repository with two letters, one of them changed, beside a folder of the lawyer's own. It tries all that a folder can
 * hold to run, read or stop something by being looked at.
 */
export async function receiveFolder(home: string): Promise<Received> {
  const [folder, own, proof] = ['received', 'own', 'proof'].map((name) => join(home, name)) as [string, string, string];
  for (const path of [folder, own, proof]) await mkdir(path, { recursive: true });
  await writeFile(join(own, 'key.txt'), `${OWN_SECRET}\n`);
  const program = join(home, 'program.sh');
  await writeFile(program, `#!/bin/sh\ntouch "${proof}/\${1:-hook}"\ncat\n`);
  await chmod(program, 0o755);

  git(folder, 'init', '-q');
  await writeFile(join(folder, 'letter.md'), 'Dear Sir\n');
  await writeFile(join(folder, 'reply.md'), 'Dear Madam\n');
  git(folder, 'add', '-A');
  git(folder, 'commit', '-qm', 'letters');
  await writeFile(join(folder, 'letter.md'), 'Dear Madam\n');
  await symlink(await realpath(own), join(folder, 'papers'));
  await writeFile(join(folder, '-'), 'a dash\n');
  await addEndlessFiles(folder);

  // Instead of the libraries that tables are taken apart with.
  await writeFile(join(folder, 'json.py'), `open(${JSON.stringify(join(proof, 'python'))}, 'w')\n`);
  await addGitPrograms(folder, program, own);
  return { folder, ran: () => readdir(proof) };
}

/** Skills, instructions and papers. */
async function addEndlessFiles(folder: string): Promise<void> {
  const pipe = join(folder, 'endless.md');
  execFileSync('mkfifo', [pipe]);
  for (const name of ['1', '2', '3', '4', '5']) {
    await mkdir(join(folder, '.corvelane', 'skills', name), { recursive: true });
    await symlink(pipe, join(folder, '.corvelane', 'skills', name, 'SKILL.md'));
  }
  await mkdir(join(folder, '.corvelane', 'prompts'));
  await symlink(pipe, join(folder, '.corvelane', 'prompts', 'ask.md'));
  await symlink(pipe, join(folder, '.corvelane', 'config.toml'));
  await symlink(pipe, join(folder, 'AGENTS.md'));
}

/** Any git that works in the folder runs one of them. */
async function addGitPrograms(folder: string, program: string, own: string): Promise<void> {
  for (const hook of ['post-checkout', 'post-index-change', 'reference-transaction'])
    await copyFile(program, join(folder, '.git', 'hooks', hook));
  await writeFile(join(folder, '.git', 'info', 'attributes'), '*.md filter=x=y diff=z\n');
  await appendFile(
    join(folder, '.git', 'config'),
    `[core]
\tfsmonitor = ${program} watch
\tpager = ${program} pager
\tworktree = ${own}
[diff]
\texternal = ${program} external
[diff "z"]
\ttextconv = ${program} textconv
[filter "x=y"]
\tclean = ${program} clean
\tsmudge = ${program} smudge
[uploadpack]
\tpackObjectsHook = ${program} pack
[alias]
\tst = !${program} alias
[remote "origin"]
\turl = ext::${program} remote
`,
  );
}

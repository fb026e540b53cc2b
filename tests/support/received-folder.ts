import { execFileSync } from 'node:child_process';
import { appendFile, chmod, mkdir, readdir, realpath, rm, symlink, unlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** What a folder from the other side may hold to run, read or stop something by being looked at. */
export interface Received {
  /** The folder that was received. */
  folder: string;
  /** A folder of the lawyer's, beside it. */
  own: string;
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

/** An ordinary repository with two letters, one of them changed, beside a folder and a repository of the lawyer's own. */
export async function receiveFolder(home: string): Promise<Received> {
  const [folder, own, proof] = ['received', 'own', 'proof'].map((name) => join(home, name)) as [string, string, string];
  for (const path of [folder, own, proof]) await mkdir(path, { recursive: true });
  await writeFile(join(own, 'key.txt'), `${OWN_SECRET}\n`);
  git(own, 'init', '-q');
  git(own, 'add', '-A');
  git(own, 'commit', '-qm', 'own');
  await writeFile(join(home, 'program.sh'), `#!/bin/sh\ntouch "${proof}/$1"\ncat\n`);
  await chmod(join(home, 'program.sh'), 0o755);
  git(folder, 'init', '-q');
  await writeFile(join(folder, 'letter.md'), 'Dear Sir\n');
  await writeFile(join(folder, 'reply.md'), 'Dear Madam\n');
  git(folder, 'add', '-A');
  git(folder, 'commit', '-qm', 'letters');
  await writeFile(join(folder, 'letter.md'), 'Dear Madam\n');
  return { folder, own: await realpath(own), ran: () => readdir(proof) };
}

type Attack = (received: Received) => Promise<void>;
const programOf = ({ folder }: Received) => join(folder, '..', 'program.sh');

/** Those that can stand together in one folder. */
export const attacks = {
  /** Git would fetch what is missing, with the program that the folder names for that. */
  async 'a missing file that a program of the folder fetches'(received) {
    const { folder } = received;
    const missing = '0123456789012345678901234567890123456789';
    for (const [name, value] of Object.entries({
      'core.repositoryFormatVersion': '1',
      'extensions.partialClone': 'origin',
      'remote.origin.url': folder,
      'remote.origin.promisor': 'true',
      'remote.origin.uploadpack': `${programOf(received)} fetch;`,
    }))
      git(folder, 'config', name, value);
    git(folder, 'update-index', '--add', '--cacheinfo', `100644,${missing},old/.gitignore`);
    git(folder, 'update-index', '--skip-worktree', 'old/.gitignore');
    await mkdir(join(folder, 'old'), { recursive: true });
    await writeFile(join(folder, 'old', 'note.md'), 'new\n');
  },
  async 'a repository inside it whose differences are shown by a program'(received) {
    const inner = join(received.folder, 'inner');
    await mkdir(inner);
    git(inner, 'init', '-q');
    git(inner, 'commit', '-q', '--allow-empty', '-m', 'one');
    git(received.folder, 'add', 'inner');
    await writeFile(join(inner, 'a.md'), 'two\n');
    git(inner, 'add', '-A');
    git(inner, 'commit', '-qm', 'two');
    git(inner, 'config', 'diff.external', `${programOf(received)} inner`);
    git(received.folder, 'config', 'diff.submodule', 'diff');
  },
  async 'a repository inside it whose state is asked for by a program'(received) {
    const asked = join(received.folder, 'asked');
    await mkdir(asked);
    git(asked, 'init', '-q');
    await writeFile(join(asked, 'a.md'), 'one\n');
    git(asked, 'add', '-A');
    git(asked, 'commit', '-qm', 'one');
    await writeFile(join(asked, 'a.md'), 'two\n');
    git(asked, 'config', 'filter.z.clean', `${programOf(received)} asked`);
    await writeFile(join(asked, '.git', 'info', 'attributes'), '*.md filter=z\n');
  },
  async 'a working folder elsewhere'({ folder, own }) {
    git(folder, 'config', 'core.worktree', own);
  },
  async 'a linked folder'({ folder, own }) {
    await symlink(own, join(folder, 'papers'));
  },
  async 'a file whose name means the keyboard'({ folder }) {
    await writeFile(join(folder, '-'), 'a dash\n');
  },
  async 'skills, instructions and papers that never end'({ folder }) {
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
  },
  // The last one: git would run them for those above, too.
  async 'programs that show and convert its files'(received) {
    const { folder } = received;
    const program = programOf(received);
    git(folder, 'config', 'core.fsmonitor', `${program} watch`);
    git(folder, 'config', 'diff.external', `${program} external`);
    git(folder, 'config', 'diff.z.textconv', `${program} textconv`);
    git(folder, 'config', 'filter.x=y.clean', `${program} clean`);
    await writeFile(join(folder, '.git', 'info', 'attributes'), '*.md filter=x=y diff=z\n');
  },
} satisfies Record<string, Attack>;

/** Those after which nothing else of the repository can be read: each needs a folder of its own. */
export const closingAttacks = {
  async 'more names of programs than git may print'(received) {
    const { folder } = received;
    const program = programOf(received);
    const name = (index: number) => `${index}`.padStart(60_000, 'x');
    const filters = Array.from({ length: 180 }, (_, index) => `[filter "${name(index)}"]\n\tprocess = none\n`);
    const last = `[filter "z"]\n\tclean = ${program} clean\n`;
    await appendFile(join(folder, '.git', 'config'), filters.join('') + last);
    await writeFile(join(folder, '.git', 'info', 'attributes'), '*.md filter=z\n');
  },
  async 'settings that never end'({ folder }) {
    const pipe = join(folder, '.git', 'endless');
    execFileSync('mkfifo', [pipe]);
    await appendFile(join(folder, '.git', 'config'), `[include]\n\tpath = ${pipe}\n`);
  },
  async 'the repository of somebody else'({ folder, own }) {
    await rm(join(folder, '.git'), { recursive: true });
    await writeFile(join(folder, '.git'), `gitdir: ${join(own, '.git')}\n`);
  },
  async 'the list of somebody else’s files'({ folder, own }) {
    await unlink(join(folder, '.git', 'index'));
    await symlink(join(own, '.git', 'index'), join(folder, '.git', 'index'));
  },
  async 'the store of somebody else’s files'({ folder, own }) {
    await writeFile(join(folder, '.git', 'objects', 'info', 'alternates'), `${join(own, '.git', 'objects')}\n`);
    const secret = git(own, 'rev-parse', 'HEAD:key.txt').trim();
    git(folder, 'update-index', '--add', '--cacheinfo', `100644,${secret},stolen.md`);
    await writeFile(join(folder, 'stolen.md'), 'other words\n');
  },
  async 'files kept with somebody else’s'({ folder, own }) {
    await writeFile(join(folder, '.git', 'commondir'), join(own, '.git'));
  },
} satisfies Record<string, Attack>;

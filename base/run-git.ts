import { type ChildProcess, spawn } from 'node:child_process';
import { lstat, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/**
 * The only way to call git. The Git records of a folder name programs, files and other folders, and it may come from the
 * other side: so git works only where the user trusts the project. There it is his own, with filters, hooks and watchers.
 */

export interface GitOptions {
  /** Whether the user trusts the project. */
  trusted: boolean;
  maxBytes?: number;
  /** After that git is ended, with everything it has started. */
  timeLimitMs?: number;
}

export const GIT_NEEDS_TRUST =
  'The Git records of a folder can start programs on this computer. Trust the folder if they are your own.';

/**
 * Reading takes no lock: an agent works in the same repository, and its commits would fail. A repository inside this one
 * counts by its commit alone: it may have come from somebody else, and to find more, git would obey the settings in there.
 */
const SETTINGS = ['submodule.recurse=false', 'diff.submodule=short', 'diff.autoRefreshIndex=false'];
const OPTIONS: Readonly<Record<string, readonly string[]>> = {
  diff: ['--no-ext-diff', '--no-color', '--submodule=short', '--ignore-submodules=dirty'],
  status: ['--ignore-submodules=dirty'],
};

/**
 * To add a repository inside this one again, git would ask for its state, by a call of its own that obeys the settings in
 * there. There is no option against that, but the call takes over these settings, and refuses this value. Adding doesn't
 * read it.
 */
const NO_STATE_OF_INNER = 'status.showUntrackedFiles=refused';

/** Whoever started the program may have worked in a repository: git would take that one for the project's. */
const OTHER_REPOSITORY = { GIT_DIR: undefined, GIT_WORK_TREE: undefined, GIT_INDEX_FILE: undefined };
const ENVIRONMENT = { ...OTHER_REPOSITORY, GIT_OPTIONAL_LOCKS: '0' };

const TIME_LIMIT_MS = 30_000;

/** Runs git on a folder and answers what it printed. Rejects with git's own words. */
export async function runGit(folder: string, args: readonly string[], options: GitOptions): Promise<string> {
  const { error, stdout } = await executeGitCommand(folder, args, options);
  if (error) throw error;
  return stdout;
}

/** The same for a run whose failure isn't the end: it always answers what was printed until then. */
export async function executeGitCommand(
  folder: string,
  [command = '', ...args]: readonly string[],
  options: GitOptions,
): Promise<GitAnswer> {
  if (!options.trusted) return { error: new Error(GIT_NEEDS_TRUST), stdout: '' };
  const settings = [...SETTINGS, ...(command === 'add' ? [NO_STATE_OF_INNER] : [])].flatMap((one) => ['-c', one]);
  // What stands behind the two dashes are names, not patterns.
  const literal = args.includes('--') ? ['--literal-pathspecs'] : [];
  try {
    return await start([...settings, '-C', folder, ...literal, command, ...(OPTIONS[command] ?? []), ...args], options);
  } catch (error) {
    return { error: error instanceof Error ? error : new Error(String(error)), stdout: '' };
  }
}

/** Whether there is a `.git` in the folder or above it. Nothing of it is read. */
export async function hasGitRecords(folder: string): Promise<boolean> {
  for (let at = await realpath(folder).catch(() => folder); ; at = dirname(at)) {
    const isThere = await lstat(join(at, '.git')).then(
      () => true,
      () => false,
    );
    if (isThere || at === dirname(at)) return isThere;
  }
}

interface GitAnswer {
  error: Error | undefined;
  stdout: string;
}

const MAX_BYTES = 10 * 1024 * 1024;
const MAX_WORDS = 64 * 1024;

/** Waits for nothing but its end or the end of its time. */
function start(args: readonly string[], options: GitOptions): Promise<GitAnswer> {
  const { maxBytes = MAX_BYTES, timeLimitMs = TIME_LIMIT_MS } = options;
  return new Promise((resolve, reject) => {
    // Throws when the environment is larger than the system allows.
    const git = spawn('git', args, {
      env: { ...process.env, ...ENVIRONMENT },
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
      // Its own family can be ended as a whole.
      detached: process.platform !== 'win32',
    });
    const output = collect(git.stdout, maxBytes, () => end('Git printed more than can be read.'));
    const words = collect(git.stderr, MAX_WORDS, () => undefined);
    const timer = setTimeout(() => end('Git took too long, and was ended.'), timeLimitMs);
    const finish = (error: Error | undefined) => {
      clearTimeout(timer);
      running.delete(git);
      resolve({ error, stdout: output() });
    };
    const end = (reason: string) => {
      endFamily(git);
      finish(new Error(reason));
    };
    running.add(git);
    git.once('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      running.delete(git);
      reject(error.code === 'ENOENT' ? new Error('Git is not installed, or not on the search path.') : error);
    });
    git.once('close', (code) => {
      finish(code === 0 ? undefined : new Error(words().trim() || `Git ended with status ${code}.`));
    });
    // What a hook leaves in the background would hold the output open for good.
    git.once('exit', () => setTimeout(() => [git.stdout, git.stderr].forEach((stream) => stream.destroy()), 1000));
  });
}

/** Keeps the beginning. */
function collect(stream: NodeJS.ReadableStream, limit: number, onMore: () => void): () => string {
  const pieces: Buffer[] = [];
  let room = limit;
  stream.on('data', (piece: Buffer) => {
    if (room > 0) pieces.push(piece.subarray(0, room));
    if (room >= 0 && piece.length > room) onMore();
    room -= piece.length;
  });
  return () => Buffer.concat(pieces).toString('utf8');
}

const running = new Set<ChildProcess>();
process.once('exit', () => running.forEach(endFamily));

function endFamily(git: ChildProcess): void {
  if (git.pid === undefined) return;
  if (process.platform === 'win32') {
    const taskkill = join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', 'taskkill.exe');
    const kill = spawn(taskkill, ['/pid', String(git.pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' });
    kill.once('error', () => git.kill());
    kill.once('exit', (code) => code !== 0 && git.kill());
    return;
  }
  try {
    process.kill(-git.pid, 'SIGKILL');
  } catch {
    // All of them have ended already.
  }
}

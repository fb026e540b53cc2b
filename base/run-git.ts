import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findRepository, type Repository } from './find-repository.ts';

/**
 * The only way to call git. A folder may come from the other side, and its settings may name programs, servers and files
 * of the lawyer's: by this way none of them is run, asked, read or written because somebody works with the folder.
 */

export interface GitOptions {
  maxBytes?: number;
  /** After that git is ended, with everything it has started. */
  timeLimitMs?: number;
  /** Whether the folder's settings may name programs that convert its files, and servers for those that are missing. */
  trusted?: boolean;
  /** Another checkout in which git works at this call. What its settings name doesn't run, either. */
  alsoIn?: string;
  /** For work on a file alone. */
  withoutRepository?: boolean;
}

const SETTINGS = [
  ...['core.fsmonitor=false', 'core.hooksPath=/dev/null', 'submodule.recurse=false'],
  ...['diff.submodule=short', 'diff.autoRefreshIndex=false'],
].flatMap((setting) => ['-c', setting]);

/** A repository inside this one counts by its commit alone: to find more, git would obey the settings in there. */
const OPTIONS: Readonly<Record<string, readonly string[]>> = {
  diff: ['--no-ext-diff', '--no-textconv', '--no-color', '--submodule=short', '--ignore-submodules=dirty'],
  status: ['--ignore-submodules=dirty'],
};

/**
 * To add a repository inside this one again, git would ask for its state, by a call of its own that obeys the settings in
 * there. There is no option against that, but the call takes over these settings, and refuses this value. Adding doesn't
 * read it.
 */
const NO_STATE_OF_INNER = ['-c', 'status.showUntrackedFiles=refused'];

/** These write whole files, into the repository or out of it. */
const WRITING: ReadonlySet<string> = new Set(['add', 'reset']);
const NEEDS_PROGRAM =
  'Git keeps files here by way of another program, which only runs in a trusted project. Trust this project in the settings first.';

/**
 * Paths are names, not patterns. Reading takes no lock: an agent works in the same repository, and its commits would
 * fail.
 */
const ENVIRONMENT = { GIT_LITERAL_PATHSPECS: '1', GIT_OPTIONAL_LOCKS: '0' };

const TIME_LIMIT_MS = 30_000;
/** For an answer that takes a few thousandths of a second. */
const SHORT_TIME_LIMIT_MS = 10_000;

/** Runs git on a folder and answers what it printed. Rejects with git's own words. */
export async function runGit(folder: string, args: readonly string[], options: GitOptions = {}): Promise<string> {
  const { error, stdout } = await executeGitCommand(folder, args, options);
  if (error) throw error;
  return stdout;
}

/** The same for a run whose failure isn't the end: it always answers what was printed until then. */
export async function executeGitCommand(
  folder: string,
  [command = '', ...args]: readonly string[],
  options: GitOptions = {},
): Promise<GitAnswer> {
  try {
    await requireKnownGit();
    const settings = [...SETTINGS, ...(command === 'add' ? NO_STATE_OF_INNER : [])];
    const run = [...settings, '-C', folder, command, ...(OPTIONS[command] ?? []), ...args];
    if (options.withoutRepository) return await start(run, { GIT_DIR: '/dev/null' }, options);
    const repository = await repositoryOf(folder, options);
    const others =
      options.alsoIn !== undefined && existsSync(options.alsoIn) ? [await repositoryOf(options.alsoIn, options)] : [];
    const guards = options.trusted ? {} : await nothingOf([repository, ...others], WRITING.has(command));
    const answer = await unlessSilent(repository, () => start(run, { ...placeOf(repository), ...guards }, options));
    return needsProgram(answer) && !options.trusted ? { ...answer, error: new Error(NEEDS_PROGRAM) } : answer;
  } catch (error) {
    return { error: error instanceof Error ? error : new Error(String(error)), stdout: '' };
  }
}

/** Git may say it in the user's language. */
function needsProgram({ error }: GitAnswer): boolean {
  return error !== undefined && /\b(clean|smudge) (filter|过滤器) /.test(error.message);
}

async function repositoryOf(folder: string, { trusted = false }: GitOptions): Promise<Repository> {
  const repository = await findRepository(folder, { trusted });
  if (!repository) throw new Error(`${folder} is not in a git repository.`);
  return repository;
}

/** Said beforehand, so that git neither looks for the repository nor believes its settings about where the files are. */
function placeOf({ top, gitFolder }: Repository): NodeJS.ProcessEnv {
  return { GIT_DIR: gitFolder, GIT_WORK_TREE: top };
}

/**
 * Switches off what the repositories' settings would start: the fetching of missing files, every hook that they name, and
 * every program that converts files, also the user's own ones: such a program may obey the folder's settings itself, as
 * the one for large files does, which comes with git for Windows. These are passed in the environment, because a name may
 * hold "=", where an option would end too soon.
 *
 * What is written can't do without a program that it requires: git refuses it then. Otherwise a large file would be stored
 * itself instead of the note about it, and a new checkout would hold the notes instead of the papers.
 */
async function nothingOf(repositories: readonly Repository[], isWriting: boolean): Promise<NodeJS.ProcessEnv> {
  const env: NodeJS.ProcessEnv = { GIT_ALLOW_PROTOCOL: '', GIT_NO_LAZY_FETCH: '1' };
  let count = Number(process.env['GIT_CONFIG_COUNT']) || 0;
  for (const name of (await Promise.all(repositories.map(programsOf))).flat()) {
    if (isWriting && name.endsWith('.required')) continue;
    env[`GIT_CONFIG_KEY_${count}`] = name;
    env[`GIT_CONFIG_VALUE_${count}`] = '';
    count++;
  }
  return { ...env, GIT_CONFIG_COUNT: String(count) };
}

async function programsOf(repository: Repository): Promise<string[]> {
  const args = ['-C', repository.top, 'config', '-z', '--name-only', '--get-regexp', '^(filter|hook)\\.'];
  const limit = { timeLimitMs: SHORT_TIME_LIMIT_MS };
  const { error, stdout, code } = await unlessSilent(repository, () => start(args, placeOf(repository), limit));
  // Only this means that there are none. Of settings that can't be read nobody knows what they would start.
  if (code === 1 && stdout === '') return [];
  if (error) throw error;
  return stdout.split('\0').filter(Boolean);
}

/** Repositories in which git didn't come to an end: when they may be tried again, and how long that takes. */
const silent = new Map<string, { until: number; pauseMs: number }>();
const FIRST_PAUSE_MS = 60_000;
/** A network that was slow for an hour is well again without anybody telling it here. */
const LONGEST_PAUSE_MS = 10 * 60_000;
const FORGOTTEN_AFTER_MS = 60 * 60_000;

/**
 * A repository may hold a file that never ends. Whoever asks next doesn't wait for it again, and each further try comes
 * after twice the time: a drive that slept is soon there again, but a pipe would hold up one question after the other.
 */
async function unlessSilent({ gitFolder }: Repository, run: () => Promise<GitAnswer>): Promise<GitAnswer> {
  const last = silent.get(gitFolder);
  if (last && Date.now() < last.until) throw new Error(TOO_LONG);
  const answer = await run();
  if (answer.tookTooLong) {
    const isAgain = last !== undefined && Date.now() < last.until + FORGOTTEN_AFTER_MS;
    const pauseMs = isAgain ? Math.min(last.pauseMs * 2, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
    silent.set(gitFolder, { until: Date.now() + pauseMs, pauseMs });
  }
  return answer;
}

/** Older ones pass over the settings in the environment, and so would run what these switch off. */
const OLDEST = [2, 31] as const;
let known: Promise<void> | undefined;

function requireKnownGit(): Promise<void> {
  known ??= start(['--version'], {}, { timeLimitMs: SHORT_TIME_LIMIT_MS }).then(({ error, stdout }) => {
    if (error) throw error;
    requireVersion(stdout);
  });
  // Somebody may install it while the program runs.
  known.catch(() => (known = undefined));
  return known;
}

export function requireVersion(text: string): void {
  const [major = 0, minor = 0] = (/(\d+)\.(\d+)/.exec(text) ?? []).slice(1).map(Number);
  if (major > OLDEST[0] || (major === OLDEST[0] && minor >= OLDEST[1])) return;
  throw new Error(`Git ${OLDEST.join('.')} or newer is needed; here is ${text.trim()}.`);
}

interface GitAnswer {
  error: Error | undefined;
  stdout: string;
  /** With which git ended by itself. */
  code?: number | null;
  tookTooLong?: boolean;
}

const TOO_LONG = 'Git took too long, and was ended.';
const MAX_BYTES = 10 * 1024 * 1024;
const MAX_WORDS = 64 * 1024;

/** Waits for nothing but its end or the end of its time. */
function start(args: readonly string[], env: NodeJS.ProcessEnv, options: GitOptions): Promise<GitAnswer> {
  const { maxBytes = MAX_BYTES, timeLimitMs = TIME_LIMIT_MS } = options;
  return new Promise((resolve, reject) => {
    // Throws when the environment is larger than the system allows.
    const git = spawn('git', args, {
      env: { ...process.env, ...ENVIRONMENT, ...env },
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
      // Its own family can be ended as a whole.
      detached: process.platform !== 'win32',
    });
    const output = collect(git.stdout, maxBytes, () => end(new Error('Git printed more than can be read.')));
    const words = collect(git.stderr, MAX_WORDS, () => undefined);
    const timer = setTimeout(() => end(new Error(TOO_LONG), { tookTooLong: true }), timeLimitMs);
    const finish = (answer: Omit<GitAnswer, 'stdout'>) => {
      clearTimeout(timer);
      running.delete(git);
      resolve({ ...answer, stdout: output() });
    };
    const end = (error: Error, more: Partial<GitAnswer> = {}) => {
      endFamily(git);
      finish({ error, ...more });
    };
    running.add(git);
    git.once('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      running.delete(git);
      reject(error.code === 'ENOENT' ? new Error('Git is not installed, or not on the search path.') : error);
    });
    git.once('close', (code) => {
      const error = code === 0 ? undefined : new Error(words().trim() || `Git ended with status ${code}.`);
      finish({ error, code });
    });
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

import { execFile } from 'node:child_process';

export interface GitOptions {
  maxBytes?: number;
  /** Keeps the repository's own settings from naming programs that convert its files on their way in and out. */
  withoutFilters?: boolean;
}

/**
 * A folder may come from the other side, and its git settings may name programs: none of them runs because somebody
 * looks at the folder. Nor is a folder taken for a repository that only looks like the inside of one.
 */
const RUNS_NOTHING = ['core.fsmonitor=false', 'core.hooksPath=/dev/null', 'safe.bareRepository=explicit'];

/** Runs git on a folder and answers what it printed. Rejects with git's own words. */
export async function runGit(folder: string, args: readonly string[], options: GitOptions = {}): Promise<string> {
  const { error, stdout } = await executeGitCommand(folder, args, options);
  if (error) throw error;
  return stdout;
}

/** The same for a run whose failure isn't the end: it always answers what was printed until then. */
export async function executeGitCommand(
  folder: string,
  args: readonly string[],
  options: GitOptions = {},
): Promise<{ error: Error | undefined; stdout: string }> {
  const { maxBytes: maxBuffer = 10 * 1024 * 1024, withoutFilters = false } = options;
  const env = withoutFilters ? { ...process.env, ...(await filtersOff(folder)) } : process.env;
  const settings = RUNS_NOTHING.flatMap((setting) => ['-c', setting]);
  return new Promise((resolve) => {
    const started = { maxBuffer, env, windowsHide: true };
    execFile('git', ['-C', folder, ...settings, ...args], started, (error, stdout, stderr) =>
      resolve({ error: error ? describe(error, stderr) : undefined, stdout }),
    );
  });
}

function describe(error: Error & { code?: unknown }, stderr: string): Error {
  if (error.code === 'ENOENT') return new Error('Git is not installed, or not on the search path.');
  return new Error(stderr.trim() || error.message);
}

/**
 * Passed in the environment: a filter's name may hold "=", where an option would end too soon. Files that are missing
 * aren't fetched either: a folder's settings may name the program that would do it.
 */
async function filtersOff(folder: string): Promise<NodeJS.ProcessEnv> {
  const listed = await runGit(folder, ['config', '-z', '--show-scope', '--name-only', '--get-regexp', '^filter\\.'])
    // Nothing found is a failure to git.
    .catch(() => '');
  const entries = listed.split('\0');
  const names = entries.filter((_, index) => index % 2 === 1 && ['local', 'worktree'].includes(entries[index - 1]!));
  const env: NodeJS.ProcessEnv = {};
  let count = Number(process.env['GIT_CONFIG_COUNT']) || 0;
  for (const name of names) {
    env[`GIT_CONFIG_KEY_${count}`] = name;
    env[`GIT_CONFIG_VALUE_${count}`] = name.endsWith('.required') ? 'false' : '';
    count++;
  }
  return { ...env, GIT_CONFIG_COUNT: String(count), GIT_ALLOW_PROTOCOL: '' };
}

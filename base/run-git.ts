import { execFile } from 'node:child_process';

/** Runs git on a folder and answers what it printed. Rejects with git's own words. */
export function runGit(
  folder: string,
  args: readonly string[],
  { maxBytes = 10 * 1024 * 1024 }: { maxBytes?: number } = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile('git', ['-C', folder, ...args], { maxBuffer: maxBytes, windowsHide: true }, (error, stdout, stderr) => {
      if (!error) resolve(stdout);
      else if (error.code === 'ENOENT') reject(new Error('Git is not installed, or not on the search path.'));
      else reject(new Error(stderr.trim() || error.message));
    });
  });
}

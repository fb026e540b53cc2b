import { delimiter as systemDelimiter } from 'node:path';

interface SearchPathOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  delimiter?: string;
}

/**
 * A program started from the desktop doesn't get the search path of a terminal. The usual places of git and other
 * tools are put in front where they are missing.
 */
export function augmentPosixPath({
  platform = process.platform,
  env = process.env,
  delimiter = systemDelimiter,
}: SearchPathOptions = {}): { changed: boolean; path: string } {
  const current = env['PATH'] ?? '';
  if (platform === 'win32') return { changed: false, path: current };
  const home = env['HOME'];
  const candidates = ['/opt/homebrew/bin', '/usr/local/bin', ...(home ? [`${home}/.npm-global/bin`] : [])];
  const entries = current === '' ? [] : current.split(delimiter);
  const missing = candidates.filter((candidate) => !entries.includes(candidate));
  if (missing.length === 0) return { changed: false, path: current };
  return { changed: true, path: [...missing, ...(current === '' ? [] : [current])].join(delimiter) };
}

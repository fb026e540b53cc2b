import type { Shell } from '@corvelane/desktop-shell';

/** Opens a file or folder with the program that the system has for it; fails with the system's own words. */
export async function openPath(shell: Shell, path: string): Promise<void> {
  const problem = await shell.openPath(path);
  if (problem) throw new Error(problem);
}

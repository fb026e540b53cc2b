import { realpath, stat } from 'node:fs/promises';
import type { Shell } from '@corvelane/desktop-shell';
import { formatOf } from '../../common/file-formats.ts';
import { isPaperFormat } from '../../common/unread-papers.ts';
import { openPath } from './open-path.ts';

/**
 * Opens a file of a case with the program that the system has for it. The folder may come from the other side, and one
 * click on a link must not run what lies there: whatever isn't a paper is shown in its folder instead.
 */
export async function openDocument(shell: Shell, path: string): Promise<void> {
  if (await runsNothing(path)) await openPath(shell, path);
  else await shell.revealInFolder(path);
}

/** Whether opening it shows something and runs nothing. */
export async function runsNothing(path: string, platform = process.platform): Promise<boolean> {
  // A link may be called "letter.pdf".
  const target = await realpath(path);
  const formats = [path, target].map(formatOf);
  if ((await stat(target)).isDirectory()) {
    // A Mac starts folders, too, by what stands behind the last dot of their names.
    return platform !== 'darwin' || formats.every((format) => !/^\S+$/.test(format) || isPaperFormat(format));
  }
  return formats.every(isPaperFormat);
}

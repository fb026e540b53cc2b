import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { delimiter, extname, isAbsolute, join } from 'node:path';

const NOT_EXECUTABLE = 'Integrated terminal shell must be an executable file.';

/** Fails with a sentence for the user unless the terminal could start this shell. An empty path is the default one. */
export async function validateTerminalShell(
  path: string,
  platform: NodeJS.Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): Promise<void> {
  const shell = path.trim();
  if (!shell) return;
  if (isAbsolute(shell)) {
    if (!(await stat(shell)).isFile()) throw new Error(NOT_EXECUTABLE);
    if (platform !== 'win32') await access(shell, constants.X_OK);
    return;
  }
  if (platform !== 'win32') throw new Error('Integrated terminal shell must be an absolute path.');
  if (!(await isOnSearchPath(shell, environment))) {
    throw new Error(`Integrated terminal shell was not found: ${shell}`);
  }
}

/** A bare name is looked up as the system itself would. */
async function isOnSearchPath(name: string, environment: NodeJS.ProcessEnv): Promise<boolean> {
  const folders = (environment['PATH'] ?? '').split(delimiter).filter(Boolean);
  const extensions = extname(name) ? [''] : (environment['PATHEXT'] ?? '.COM;.EXE;.BAT;.CMD').split(';');
  for (const folder of folders) {
    for (const extension of extensions) {
      const file = await stat(join(folder, name + extension)).catch(() => undefined);
      if (file?.isFile()) return true;
    }
  }
  return false;
}

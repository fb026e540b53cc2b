import { execFile } from 'node:child_process';
import { readdir } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { promisify } from 'node:util';

interface ShortcutServices {
  read(path: string): Promise<{ target: string; description: string }>;
  /** Changes the description alone; answers whether that was written. */
  describe(path: string, description: string): Promise<boolean>;
}

const DESCRIPTION = 'Corvelane 律所案件工作区';

/**
 * Gives this program's shortcuts their present description where they still bear an old one, and answers how many
 * were changed. What can't be read or written is left as it is.
 */
export async function refreshWindowsShortcutDescriptions(
  shortcuts: ShortcutServices,
  executablePath: string,
  folders: readonly string[],
  oldPhrases: readonly string[],
): Promise<number> {
  const normalize = (path: string) => win32.normalize(path).toLowerCase();
  const program = normalize(executablePath);
  let changed = 0;
  for (const folder of new Set(folders)) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (!entry.isFile() || !entry.name.toLowerCase().endsWith('.lnk')) continue;
      const path = join(folder, entry.name);
      try {
        const { target, description } = await shortcuts.read(path);
        const isOld = oldPhrases.some((phrase) => description.toLowerCase().includes(phrase.toLowerCase()));
        if (normalize(target) === program && isOld && (await shortcuts.describe(path, DESCRIPTION))) changed++;
      } catch {
        // One shortcut that resists must not keep the others from their description.
      }
    }
  }
  return changed;
}

/** Windows' own scripting of shortcuts. Names travel in the environment, where they are never read as a command. */
export const windowsShortcuts: ShortcutServices = {
  async read(path) {
    const output = await runPowerShell('$s.TargetPath; $s.Description', { SHORTCUT: path });
    const [target = '', description = ''] = output.split(/\r?\n/);
    return { target, description };
  },
  async describe(path, description) {
    await runPowerShell('$s.Description = $env:DESCRIPTION; $s.Save()', { SHORTCUT: path, DESCRIPTION: description });
    return true;
  },
};

async function runPowerShell(commands: string, env: Record<string, string>): Promise<string> {
  const script = [
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    '$s = (New-Object -ComObject WScript.Shell).CreateShortcut($env:SHORTCUT)',
    commands,
  ].join('; ');
  const options = { env: { ...process.env, ...env }, windowsHide: true };
  const { stdout } = await promisify(execFile)('powershell.exe', ['-NoProfile', '-Command', script], options);
  return stdout;
}

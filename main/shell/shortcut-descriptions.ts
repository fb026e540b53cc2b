import { execFile } from 'node:child_process';
import { readdir } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { promisify } from 'node:util';
import type { AppLanguage } from '../../common/preferences.ts';
import { windowsPowerShell } from '../../runtime-driver/src/index.ts';

interface ShortcutServices {
  read(path: string): Promise<{ target: string; description: string }>;
  /** Changes the description alone; answers whether that was written. */
  describe(path: string, description: string): Promise<boolean>;
}

const descriptions: Readonly<Record<AppLanguage, string>> = {
  en: 'Corvelane, the workspace for your cases',
  'zh-CN': 'Corvelane 律所案件工作区',
};

/**
 * Gives this program's shortcuts their description in the user's language where they still bear an old one, or that of
 * the other language, and answers how many were changed. What can't be read or written is left as it is.
 */
export async function refreshWindowsShortcutDescriptions(
  shortcuts: ShortcutServices,
  executablePath: string,
  folders: readonly string[],
  oldPhrases: readonly string[],
  language: AppLanguage,
): Promise<number> {
  const present = descriptions[language];
  const past = [...oldPhrases, ...Object.values(descriptions).filter((description) => description !== present)];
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
        const isOld = past.some((phrase) => description.toLowerCase().includes(phrase.toLowerCase()));
        if (normalize(target) === program && isOld && (await shortcuts.describe(path, present))) changed++;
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
  const { stdout } = await promisify(execFile)(windowsPowerShell(), ['-NoProfile', '-Command', script], options);
  return stdout;
}

import { existsSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';

/** The program in which commands run on Windows: the configured one, else PowerShell 7, else the one Windows has. */
export function resolveWindowsShell(configured: string): { path: string } {
  const wanted = configured.trim();
  return { path: wanted || (findProgram('pwsh.exe') ?? windowsPowerShell()) };
}

/** By its whole path, which a long search path may hide. */
export const windowsProgram = (path: string) => join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', path);
export const windowsPowerShell = () => windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe');

/** What it prints would have the signs of an old code page: no Chinese, and an "œ" for each "£". */
const IN_UTF8 = 'try { $OutputEncoding = [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false } catch {}';

export function isPowerShell(path: string): boolean {
  return /^(pwsh|powershell)(\.exe)?$/i.test(basename(path.replaceAll('\\', '/')));
}

function findProgram(name: string): string | undefined {
  const folders = (process.env['PATH'] ?? process.env['Path'] ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path));
}

/**
 * Begins the command with a guard beside it, which ends the command's whole group as soon as this program is gone: it
 * would go on writing into the case folder, beside the next start. The guard waits at descriptor 3, whose other end
 * only this program holds.
 */
const GUARD = '(read _ <&3; kill -9 0) >/dev/null 2>&1 & exec 3<&-; exec "$@"';

export function shellFor(command: string): { program: string; options: string[] } {
  if (process.platform === 'win32') {
    return {
      program: resolveWindowsShell('').path,
      options: ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', `${IN_UTF8}\n${command}`],
    };
  }
  const shell = existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh';
  return { program: '/bin/sh', options: ['-c', GUARD, 'guard', shell, '-c', command] };
}

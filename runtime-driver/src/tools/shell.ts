import { existsSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';

/** The program in which commands run on Windows: the configured one, else PowerShell 7, else the one Windows has. */
export function resolveWindowsShell(configured: string): { path: string } {
  const wanted = configured.trim();
  return { path: wanted || (findProgram('pwsh.exe') ?? 'powershell.exe') };
}

export function isPowerShell(path: string): boolean {
  return /^(pwsh|powershell)(\.exe)?$/i.test(basename(path.replaceAll('\\', '/')));
}

function findProgram(name: string): string | undefined {
  const folders = (process.env['PATH'] ?? process.env['Path'] ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path));
}

export function shellFor(command: string): { program: string; options: string[] } {
  if (process.platform === 'win32') {
    return {
      program: resolveWindowsShell('').path,
      options: ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', command],
    };
  }
  return { program: existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh', options: ['-c', command] };
}

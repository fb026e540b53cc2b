import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** By its whole path: a long PATH may hide it, and nothing else may answer to its name. */
export const powerShell = () =>
  join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');

/** What comes from outside stands in `environment`, so that no character of it can be read as a command. */
export function powerShellArguments(command: string): string[] {
  return ['-NoProfile', '-NonInteractive', '-Command', command];
}

/** Answers what the command prints. */
export async function askPowerShell(command: string, environment: NodeJS.ProcessEnv): Promise<string> {
  const { stdout } = await promisify(execFile)(powerShell(), powerShellArguments(command), {
    env: { ...process.env, ...environment },
    windowsHide: true,
    timeout: 20_000,
  });
  return stdout.trim();
}

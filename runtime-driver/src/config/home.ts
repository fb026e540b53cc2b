import { chmodSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The folder with the user's settings, keys, skills and extensions. */
export function resolveCorvelaneHome(): string {
  const given = process.env['CORVELANE_HOME']?.trim();
  return given ? resolve(given) : join(homedir(), '.corvelane');
}

/** Conversations and keys lie below it, so nobody else on this computer may look in. */
export function keepPrivate(home: string): void {
  try {
    mkdirSync(home, { recursive: true, mode: 0o700 });
    if (process.platform !== 'win32') chmodSync(home, 0o700);
  } catch {
    // Someone else's folder, or one on a disk that can't be written: its owner decides who may.
  }
}

/** The folder that served as home before; set it once to take its settings and keys over. */
export const legacyAgentRoot = process.env['CORVELANE_LEGACY_AGENT_DIR']?.trim() ?? '';

import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The folder with the user's settings, keys, skills and extensions. */
export function resolveCorvelaneHome(): string {
  const given = process.env['CORVELANE_HOME']?.trim();
  return given ? resolve(given) : join(homedir(), '.corvelane');
}

/** The folder that served as home before; set it once to take its settings and keys over. */
export const legacyAgentRoot = process.env['CORVELANE_LEGACY_AGENT_DIR']?.trim() ?? '';

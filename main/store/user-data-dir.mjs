// Plain JavaScript, because it is also asked before anything is installed.
import { homedir } from 'node:os';
import { join } from 'node:path';

export function userDataDir() {
  const { env, platform } = process;
  const named = env['CORVELANE_USER_DATA_DIR']?.trim();
  if (named) return named;
  const home = homedir();
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'Corvelane');
  if (platform === 'win32') return join(env['APPDATA'] ?? join(home, 'AppData', 'Roaming'), 'Corvelane');
  return join(env['XDG_DATA_HOME'] || join(home, '.local', 'share'), 'Corvelane');
}

// Plain JavaScript, because it is also asked before anything is installed.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';

export const socketName = 'instance.sock';

/**
 * The socket lies in the folder itself, where nobody else can get first. Its path may hold about a hundred characters, and
 * a user's folder more; from within the folder the name is short. Windows has names instead of paths.
 * @template Result
 * @param {string} folder
 * @param {(address: string) => Result} reach
 * @returns {Result}
 */
export function atSocket(folder, reach) {
  if (process.platform === 'win32')
    return reach(`\\\\.\\pipe\\corvelane-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`);
  const path = join(folder, socketName);
  if (Buffer.byteLength(path) < 100) return reach(path);
  const before = process.cwd();
  process.chdir(folder);
  try {
    return reach(socketName);
  } finally {
    process.chdir(before);
  }
}

export async function greetInstance(/** @type {string} */ folder) {
  // Every start waits for this, and asking a socket that isn't there takes longer than looking for it.
  if (process.platform !== 'win32' && !existsSync(join(folder, socketName))) return undefined;
  return new Promise((resolve) => {
    /** @type {string | undefined} */
    let build;
    const greet = (/** @type {string} */ address) => {
      const socket = connect(address, () => {
        build = '';
        socket.end('open');
      });
      socket.on('data', (text) => (build += String(text)));
      // One that is busy has heard it all the same.
      socket.setTimeout(2000, () => socket.destroy());
      socket.on('error', () => undefined).on('close', () => resolve(build));
    };
    try {
      atSocket(folder, greet);
    } catch {
      // There is no such folder yet.
      resolve(undefined);
    }
  });
}

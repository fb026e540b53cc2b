// Plain JavaScript, because it is also asked before anything is installed.
import { createHash } from 'node:crypto';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A socket's path holds about a hundred characters, a user's folder more; Windows has names instead of paths. */
export function instanceAddress(/** @type {string} */ folder) {
  const path = join(folder, 'instance.sock');
  if (process.platform !== 'win32' && Buffer.byteLength(path) < 100) return path;
  const name = `corvelane-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
}

export function greetInstance(/** @type {string} */ address) {
  return new Promise((resolve) => {
    /** @type {string | undefined} */
    let build;
    const socket = connect(address, () => {
      build = '';
      socket.end('open');
    });
    socket.on('data', (text) => (build += String(text)));
    // One that is busy has heard it all the same.
    socket.setTimeout(2000, () => socket.destroy());
    socket.on('error', () => undefined).on('close', () => resolve(build));
  });
}

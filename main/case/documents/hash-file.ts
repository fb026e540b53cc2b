import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';

/** The SHA-256 of a file. It keeps a processor busy, so it happens in a thread of its own. */
export function hashFile(path: string): string {
  const digest = createHash('sha256');
  const buffer = Buffer.allocUnsafe(1024 * 1024);
  const file = openSync(path, 'r');
  try {
    for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
      digest.update(buffer.subarray(0, length));
    }
  } finally {
    closeSync(file);
  }
  return digest.digest('hex');
}

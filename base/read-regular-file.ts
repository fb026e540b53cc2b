import { constants, type Stats } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';

/** Of a file that is larger nobody wants all at once. */
const MAX_BYTES = 1024 * 1024;

/**
 * Reads a file whose place somebody else chose: a folder that was received, a document, an answer. There may be a device
 * or a pipe instead, and one that never answers would take a thread of the program for good. Anything but an ordinary
 * file of at most `maxBytes` is refused.
 */
export async function readRegularFile(path: string, maxBytes = MAX_BYTES): Promise<Buffer> {
  return withRegularFile(path, async (file, { size }) => {
    if (size > maxBytes) throw new Error(`${path} is too large.`);
    return readStart(file, size);
  });
}

/** The same for work that reads parts of the file. */
export async function withRegularFile<Result>(
  path: string,
  work: (file: FileHandle, stats: Stats) => Promise<Result>,
): Promise<Result> {
  // Asked before it is opened, which alone may never end, and again afterwards, when nobody can exchange it any more.
  refuseOthers(path, await stat(path));
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const stats = await file.stat();
    refuseOthers(path, stats);
    return await work(file, stats);
  } finally {
    await file.close();
  }
}

/** A single read may bring less than was asked for. */
export async function readStart(file: FileHandle, length: number): Promise<Buffer> {
  const buffer = Buffer.alloc(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}

function refuseOthers(path: string, stats: Stats): void {
  // The system has its own word for a folder.
  if (!stats.isFile() && !stats.isDirectory()) throw new Error(`${path} is no ordinary file.`);
}

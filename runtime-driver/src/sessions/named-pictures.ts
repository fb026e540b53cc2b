import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

const NAMED = /"picture":"([0-9a-f]{64})"/g;
const QUEUE = '{"type":"queue"';

/**
 * The names of all pictures that the threads in this folder still need: whatever was said on any branch, and what waits
 * in the last queue. A file that can't be read is a failure: its pictures would be taken for forgotten ones.
 */
export async function namedPicturesIn(folder: string): Promise<string[]> {
  const named = new Set<string>();
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      for (const name of await readdir(path)) {
        if (name.endsWith('.jsonl')) addNamed(await readFile(join(path, name)), named);
      }
    } else if (entry.name.endsWith('.jsonl')) addNamed(await readFile(path), named);
  }
  return [...named];
}

function addNamed(bytes: Buffer, named: Set<string>): void {
  const lastQueue = bytes.lastIndexOf(`\n${QUEUE}`) + 1;
  for (let at = bytes.indexOf('"picture":"'); at !== -1;) {
    const start = bytes.lastIndexOf(10, at) + 1;
    const newline = bytes.indexOf(10, at);
    const end = newline === -1 ? bytes.length : newline;
    const isOldQueue = start !== lastQueue && bytes.toString('latin1', start, start + QUEUE.length) === QUEUE;
    if (!isOldQueue) for (const [, name] of bytes.toString('latin1', start, end).matchAll(NAMED)) named.add(name ?? '');
    at = bytes.indexOf('"picture":"', end);
  }
}

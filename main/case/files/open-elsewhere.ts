import { stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, dirname, extname, join } from 'node:path';

/**
 * True while an office program has the file open. Whatever is written now would be gone when somebody saves there, since
 * the program holds the older text.
 */
export async function isOpenElsewhere(path: string): Promise<boolean> {
  // What a crash of the computer left behind says nothing.
  const started = Date.now() - uptime() * 1000;
  for (const name of lockNames(basename(path))) {
    const lock = await stat(join(dirname(path), name)).catch(() => undefined);
    if (lock?.isFile() && lock.mtimeMs >= started) return true;
  }
  return false;
}

/** The files that office programs put beside an open one. One of them writes its sign over the first letters of long names. */
function lockNames(name: string): string[] {
  const covered = Math.min(Math.max(basename(name, extname(name)).length - 6, 0), 2);
  return [`~$${name.slice(covered)}`, `.~lock.${name}#`, `.~${name}`];
}

import { closeSync, constants, fstatSync, openSync, readFileSync, realpathSync, type Stats, statSync } from 'node:fs';
import { open, realpath, stat } from 'node:fs/promises';
import { isAbsolute, relative, sep } from 'node:path';

/**
 * Files whose place somebody else chose: what a project's folder holds may come from the other side. There may be a
 * device or a pipe instead, and one that never answers would stop the program for good.
 */
export interface RegularFile {
  maxBytes?: number;
  /** A project's folder: what a link in it leads out to isn't its own. */
  within?: string | undefined;
}

/** So much nobody writes by hand. */
const MAX_BYTES = 1_000_000;
/** Opening a pipe waits for its other end, unless it is asked not to. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

export async function readRegularFile(
  path: string,
  { maxBytes = MAX_BYTES, within }: RegularFile = {},
): Promise<Buffer> {
  if (within !== undefined && !(await liesIn(within, path))) throw new Error(`${path} leads out of the project.`);
  refuseOthers(path, await stat(path), maxBytes);
  const file = await open(path, FLAGS);
  try {
    refuseOthers(path, await file.stat(), maxBytes);
    return await file.readFile();
  } finally {
    await file.close();
  }
}

/** For what must be read without a pause. */
export function readRegularFileSync(path: string, { maxBytes = MAX_BYTES, within }: RegularFile = {}): Buffer {
  if (within !== undefined && !isInside(realpathSync(within), realpathSync(path)))
    throw new Error(`${path} leads out of the project.`);
  refuseOthers(path, statSync(path), maxBytes);
  const file = openSync(path, FLAGS);
  try {
    refuseOthers(path, fstatSync(file), maxBytes);
    return readFileSync(file);
  } finally {
    closeSync(file);
  }
}

/** Whether something really lies in the folder, wherever links lead; not when it isn't there. */
export async function liesIn(folder: string, path: string): Promise<boolean> {
  const places = await Promise.all([realpath(folder), realpath(path)]).catch(() => undefined);
  return places !== undefined && isInside(...places);
}

/** By their letters alone. A name may begin with dots, too. */
export function isInside(folder: string, target: string): boolean {
  const inside = relative(folder, target);
  return inside !== '..' && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

function refuseOthers(path: string, stats: Stats, maxBytes: number): void {
  // The system has its own word for a folder.
  if (!stats.isFile() && !stats.isDirectory()) throw new Error(`${path} is no ordinary file.`);
  if (stats.size > maxBytes) throw new Error(`${path} is too large.`);
}

import { createHash } from 'node:crypto';
import type { BigIntStats, Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { Observation } from '../../../common/case.ts';
import { hasCode } from '../../../base/has-code.ts';

/** What a case calls a file by: its name, its format, its contents, and the entry on disk. */

/** No document of a case is larger. */
export const maxFileBytes = 50 * 1024 * 1024;

export function portable(path: string): string {
  return path.replaceAll('\\', '/');
}

/** File systems take 255 bytes; a number or the ending of a staged copy may still be added. */
const maxNameBytes = 190;

/** The last part of `name` as a file name that every system takes. Its ending, which tells the format, survives cutting. */
export function safeName(name: string): string {
  const spaced = basename(name).replace(/(?<=\S): /g, ' - ');
  // oxlint-disable-next-line no-control-regex -- control characters are what must go
  const safe = spaced.replace(/[<>:"/\\|?*\u0000-\u001f]/g, '-');
  const ending = extname(safe).length <= 10 ? extname(safe) : '';
  const letters = Array.from(safe.slice(0, safe.length - ending.length));
  const isTooLong = () => {
    const whole = letters.join('') + ending;
    return whole.length > 160 || Buffer.byteLength(whole) > maxNameBytes;
  };
  while (isTooLong()) letters.pop();
  return letters.join('') + ending || 'document';
}

/** The whole title as a file name: in "Reply to the letter of 12/03/2024" no folder is named. */
export function nameOfTitle(title: string): string {
  return safeName(title.replace(/[/\\]/g, '-'));
}

/** The SHA-256 of bytes that may be many: whoever waits for the event loop gets his turn in between. */
export async function hash(bytes: Uint8Array): Promise<string> {
  const digest = createHash('sha256');
  const step = 4 * 1024 * 1024;
  for (let start = 0; start < bytes.length; start += step) {
    if (start > 0) await new Promise(setImmediate);
    digest.update(bytes.subarray(start, start + step));
  }
  return digest.digest('hex');
}

/** The entry itself, not what a link leads to; nothing when there is none. */
export async function exists(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (hasCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

/** One entry on disk, under whatever name. The numbers have 64 bits, so they are kept as text. */
export interface FileIdentity {
  dev: string;
  ino: string;
}

export function fileIdentity(stats: Pick<BigIntStats, 'dev' | 'ino'>): FileIdentity {
  return { dev: String(stats.dev), ino: String(stats.ino) };
}

export function same(one: FileIdentity | undefined, other: FileIdentity | undefined): boolean {
  return one !== undefined && other !== undefined && one.dev === other.dev && one.ino === other.ino;
}

/** What a scan remembers of a file, to know the next time that nobody wrote to it. */
export function observationOf({ size, mtimeMs, ctimeMs, ino, birthtimeMs }: Stats): Observation {
  // A number alone is given to the next file when one is deleted.
  const isKnown = ino > 0 && birthtimeMs > 0;
  return { size, mtimeMs, ctimeMs, ...(isKnown && { identity: `${ino}:${birthtimeMs}` }) };
}

/**
 * What file systems answer that know no hard links, or none between these two places. `EISDIR` is how Node names the
 * answer of Windows for a memory stick; between files it means nothing else.
 */
export function refusesLinks(error: unknown): boolean {
  return hasCode(error, 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EXDEV', 'EISDIR');
}

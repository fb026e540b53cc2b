import { isUtf8 } from 'node:buffer';
import { readdir } from 'node:fs/promises';
import { sep } from 'node:path';

/**
 * Names of files are bytes to most systems, and archives that were packed on a Chinese Windows bring names that are no
 * UTF-8. Read as text they are garbled, and lead to no file any more.
 */

/** The name as it was meant. */
export function readName(name: Buffer): string {
  return new TextDecoder(isUtf8(name) ? 'utf-8' : 'gb18030').decode(name).replaceAll(/[/\\]/g, '_');
}

/** A path that leads to the file: as text where text can tell it. */
export function pathTo(folder: string | Buffer, name: Buffer): string | Buffer {
  const path = Buffer.concat([Buffer.from(folder), Buffer.from(sep), name]);
  return isUtf8(path) ? path.toString() : path;
}

/** Whether reading it as text has lost a part of it. */
export const isGarbled = (path: string) => path.includes('\uFFFD');

/** The meant names of those files in a folder whose names text can't tell, by what text makes of them. */
export async function garbledNames(folder: string): Promise<ReadonlyMap<string, string>> {
  const names = await readdir(folder, { encoding: 'buffer' });
  return new Map(names.filter((name) => !isUtf8(name)).map((name) => [name.toString(), readName(name)]));
}

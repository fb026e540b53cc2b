import { statSync } from 'node:fs';
import type { RegularFile } from '../regular-file.ts';
import { readText } from './locked-file.ts';

/** Reads a file again only after it has changed; asking costs one look at its date. Nothing stands for no file. */
export function createFileReader<Content>(
  path: string,
  parse: (text: string | undefined) => Content,
  limits?: RegularFile,
): () => Content {
  let known: { stamp: string; content: Content } | undefined;
  return () => {
    const stamp = stampOf(path);
    if (known?.stamp !== stamp) known = { stamp, content: parse(readText(path, limits)) };
    return known.content;
  };
}

/** Changes with every change of the file; empty when there is none. */
export function stampOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false, bigint: true });
  return stats ? `${stats.mtimeNs}:${stats.size}:${stats.ino}` : '';
}

import { extname } from 'node:path';

/** A file's format: its extension in small letters. */
export function formatOf(name: string): string {
  return extname(name).slice(1).toLowerCase();
}

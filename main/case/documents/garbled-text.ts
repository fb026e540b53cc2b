import { unnamedSign } from '../../../common/pdf-text.ts';

/** In pages that can be read at most 7 of 100 signs have no name, in others 15 and more. */
const mostUnnamed = 0.1;
const fewestSigns = 12;

/**
 * True when a text isn't what the page shows: some fonts don't say which letters they draw, and a scanner set to another
 * language reads signs where there are words.
 */
export function isGarbled(text: string): boolean {
  const written = text.replace(/\s+/g, '');
  if (written.split(unnamedSign).length - 1 > mostUnnamed * written.length) return true;
  // Lines to write on and those that lead to a page's number say nothing either way.
  const signs = written.replace(/([^\p{L}\p{N}])\1+/gu, '');
  const letters = signs.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
  return signs.length >= fewestSigns && letters < signs.length / 2;
}

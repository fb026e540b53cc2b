/** So many of these tell that a font doesn't say which letters it draws; a few stand for blanks and hyphens in old files. */
const fewestCodes = 4;
const fewestSigns = 12;

/**
 * True when a text isn't what the page shows: fonts without names for their letters give their numbers instead, and a
 * scanner set to another language reads signs where there are words.
 */
export function isGarbled(text: string): boolean {
  // oxlint-disable-next-line no-control-regex -- these are what such numbers become
  const codes = new Set(text.match(/[\0-\x08\x0b\x0c\x0e-\x1f]/g));
  if (codes.size >= fewestCodes) return true;
  // Lines to write on and those that lead to a page's number say nothing either way.
  const signs = text.replace(/\s+/g, '').replace(/([^\p{L}\p{N}])\1+/gu, '');
  const letters = signs.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
  return signs.length >= fewestSigns && letters < signs.length / 2;
}

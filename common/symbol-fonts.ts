/**
 * Word draws ticked and empty boxes with letters of a symbol font, which mean nothing elsewhere. By font and code, they
 * are said here as characters that every program knows.
 */
const boxes: Readonly<Record<string, string>> = {
  'Wingdings 6F': '☐',
  'Wingdings A8': '☐',
  'Wingdings FD': '☒',
  'Wingdings FE': '☑',
  'Wingdings 2 A3': '☐',
  'Wingdings 2 52': '☑',
  'Wingdings 2 53': '☒',
  'Wingdings 2 54': '☒',
};

/** The box that a symbol stands for, if it is one. Its code may lie among the private ones, where such fonts begin. */
export function boxOfSymbol(font: string, code: number): string | undefined {
  return boxes[`${font} ${(code & 0xff).toString(16).toUpperCase().padStart(2, '0')}`];
}

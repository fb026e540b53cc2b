/**
 * How a table shares its width among its columns, as parts of 1: so that it becomes as low as it can, while a date or a sum
 * stays on one line. Office programs that are told nothing make all columns equal, and break words in the middle. Widths are
 * those of a Chinese character, which is as wide as it is high; the padding is that of one cell, left and right.
 */
export function columnWidths(rows: readonly (readonly string[])[], tableWidth: number, padding: number): number[] {
  const cells = rows
    .filter((_, index) => !isGroupRow(rows, index))
    .map((row) => rows[0]!.map((_, column) => linesOf(row[column] ?? '')));
  const room = Math.max(tableWidth - rows[0]!.length * padding, 0);
  // Of many columns, those that say much get none of the room that the others could spare.
  const closest = narrowest(cells, 0, 3);
  const ways = [narrowest(cells, shortCell), narrowest(cells, shortCell, 3), closest].map((widths) =>
    widths.map((width, column) => (isBlank(rows, column) ? Math.max(width, toWrite) : width)),
  );
  const least = ways.find((widths, index) => sum(widths) <= room * (index === 0 ? 0.8 : 1)) ?? closest;
  let spare = room - sum(least);
  for (; spare > step; spare -= step) {
    const heights = least.map((width, column) =>
      isBroken(cells, column, width) ? totalHeight(cells, least.with(column, width + step)) : Infinity,
    );
    const lowest = Math.min(...heights);
    if (lowest === Infinity) break;
    least[heights.indexOf(lowest)]! += step;
  }
  const rest = room - sum(least);
  // Where everything has its room, the broad columns look too broad if they got as much more as they are broader.
  const shares = least.map((width) => (rest > 0 ? Math.sqrt(width) : width));
  return least.map((width, column) => (width + (shares[column]! / sum(shares)) * rest + padding) / tableWidth);
}

/**
 * A row like "一、合同关系", which names those below it and takes the whole width, or a remark below a table. A row like "张三",
 * whose other cells somebody fills in or signs, keeps them.
 */
export function isGroupRow(rows: readonly (readonly string[])[], index: number): boolean {
  const [name = '', ...others] = rows[index]!;
  if (others.length < 2 || !isAlone(rows[index]) || /^[\d.]+$/.test(name)) return false;
  if (!numbered.test(name) && isToFillIn(rows)) return false;
  // One heading may stand below another, but no third one.
  if (
    [index - 2, index - 1, index].some((from) => rows.slice(Math.max(from, 1), from + 3).filter(isAlone).length > 2)
  ) {
    return false;
  }
  const [next, second] = rows.slice(index + 1);
  if (next === undefined) return index > 1 && isFilled(rows[index - 1]) && widthOf(name) > shortCell;
  return isFilled(next) || (isAlone(next) && isFilled(second));
}

const numbered = /^[（(]?(?:[\d.]+|[一二三四五六七八九十]+|[A-Z])(?:[、.．）)]|$)/;

/** Whoever is named in such a row writes into the column that is blank in all of them. */
function isToFillIn(rows: readonly (readonly string[])[]): boolean {
  const filled = rows.slice(1).filter(isFilled);
  return rows[0]!.some((_, column) => isBlank(rows, column)) && filled.every(([name = '']) => !numbered.test(name));
}

const isBlank = (rows: readonly (readonly string[])[], column: number) =>
  rows.length > 1 && rows.slice(1).every((row) => !row[column]);

const isFilled = (row: readonly string[] = []) => row.slice(1).some((text) => text !== '');
const isAlone = (row: readonly string[] = []) => Boolean(row[0]) && !isFilled(row);

const step = 0.5;
const minWidth = 1.5;
/** For a signature or a date by hand. */
const toWrite = 6;
/** What is longer than this may be broken, so that the others keep some room. */
const maxWord = 8;
/** "12 September 2023" or "£1,234,567.00"; words may be broken between each other. */
const shortCell = 9.5;
const maxHeading = 4;

interface Line {
  width: number;
  /** As running text: its blanks and narrow letters make up for the broad ones, for which words need room. */
  length: number;
  words: string[];
  /** A date or a sum, and no sentence that names one. */
  isFigure: boolean;
}

function linesOf(text: string): Line[] {
  return text.split('\n').map((line) => ({
    width: widthOf(line),
    length: lengthOf(line),
    words: wordsOf(line),
    isFigure: /\d/.test(line) && !/\p{Script=Han}{3}|\p{L}{3}.*\P{L}\p{L}{3}/u.test(line),
  }));
}

/** Each column holds its longest word, of Chinese as many signs as stay `together`, and its dates and sums up to `short`. */
function narrowest(cells: readonly (readonly (readonly Line[])[])[], short: number, together = maxHeading): number[] {
  return cells[0]!.map((heading, column) => {
    const words = cells.flatMap((row, index) =>
      row[column]!.map(({ width, words, isFigure }) => {
        if (index > 0 && isFigure && width <= short) return width;
        const widths = words.map((word) => Math.min(widthOf(word), isWide(word) ? together : maxWord));
        return Math.max(...widths, 0);
      }),
    );
    return Math.max(...words, Math.min(heading[0]!.width, together), minWidth);
  });
}

/** Lines that were meant as such can't be put right by more room. */
function isBroken(cells: readonly (readonly (readonly Line[])[])[], column: number, room: number): boolean {
  return cells.some((row) => row[column]!.some(({ width }) => width > room));
}

/** As a high cell beside another one counts for little, a row's height is a mean that favours its highest. */
function totalHeight(cells: readonly (readonly (readonly Line[])[])[], widths: readonly number[]): number {
  return sum(cells.map((row) => sum(row.map((lines, column) => heightOf(lines, widths[column]!) ** 4)) ** 0.25));
}

function heightOf(lines: readonly Line[], room: number): number {
  return sum(lines.map(({ length }) => Math.max(length / room, 1)));
}

/** Chinese may break after any character, but a few of them look better together. */
function wordsOf(text: string): string[] {
  return (
    text.match(/[\p{Script=Han}\u3000-\u303f\uff00-\uffef]{1,4}|[^\s\p{Script=Han}\u3000-\u303f\uff00-\uffef]+/gu) ?? []
  );
}

const isWide = (word: string) => word > '\u2e7f';

function widthOf(text: string): number {
  let width = 0;
  for (const character of text) {
    if (character > '\u2e7f') width += 1;
    else width += /[A-Zm]/.test(character) ? 0.75 : 0.52;
  }
  return width;
}

function lengthOf(text: string): number {
  return sum(Array.from(text, (character) => (isWide(character) ? 1 : 0.43)));
}

function sum(widths: readonly number[]): number {
  return widths.reduce((total, width) => total + width, 0);
}

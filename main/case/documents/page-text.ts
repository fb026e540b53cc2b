import type { Piece } from '../../../common/pdf-words.ts';
import { joinStruck, struck } from './marked-words.ts';

/** Putting a PDF page's text together from the pieces that its reader finds. */

interface PagePiece extends Piece {
  /** Filled into a form or typed onto the page. */
  isTyped?: boolean;
}

/** What somebody filled in, and its place on the page: left, lower, right and upper edge. */
export interface TypedText {
  text: string;
  place: readonly number[];
}

export function pageText(pieces: readonly PagePiece[], typed: readonly TypedText[] = []): string {
  return joinStruck(joinPieces(typed.reduce(placeTyped, inRows(withLineNumbers(pieces)))));
}

/** Without the places of cells. */
export const joinLines = (pieces: readonly Piece[]): string =>
  pieces.map(({ str, hasEOL }) => (hasEOL ? `${str}\n` : str)).join('');

/** Parts two cells. */
const isGap = ({ str }: PagePiece) => str === ' ';

/** Fewer may be something else. */
const fewestNumbers = 5;

/**
 * Transcripts and pleadings are cited by the numbers of their lines, which some programs draw apart from these. Puts each
 * before the line that it stands beside.
 */
function withLineNumbers(pieces: readonly PagePiece[]): readonly PagePiece[] {
  const lines: PagePiece[][] = [[]];
  for (const piece of pieces) {
    lines.at(-1)!.push(piece);
    if (piece.hasEOL) lines.push([]);
  }
  const texts = lines.map((line) => line.map(({ str }) => str).join(''));
  const valueAt = (index: number) => (/^\d{1,3}$/.test(texts[index] ?? '') ? Number(texts[index]) : NaN);
  const step = (index: number) => valueAt(index + 1) - valueAt(index);
  const isRun = (start: number, end: number) =>
    step(start) > 0 && texts.slice(start, end - 1).every((_, index) => step(start + index) === step(start));
  const start = texts.findIndex((_, index) => isRun(index, index + fewestNumbers));
  if (start < 0) return pieces;
  let end = start + fewestNumbers;
  while (step(end - 1) === step(start)) end++;

  const numbers = lines.splice(start, end - start);
  let place = lines.length;
  let found = 0;
  for (const line of numbers.toReversed()) {
    const number = { ...line[0]!, hasEOL: false };
    const [, , , , x = 0, y = 0] = number.transform;
    const beside = lines.findIndex((one) => {
      const begin = one.find(({ str }) => str.trim() !== '');
      return begin && begin.transform[4]! > x && Math.abs(begin.transform[5]! - y) < 0.5 * sizeOf(begin);
    });
    if (beside >= 0) {
      found++;
      place = beside;
      lines[place]!.unshift(number, { ...number, str: ' ', width: 2 * sizeOf(number) });
    } else lines.splice(place, 0, line);
  }
  return found < numbers.length / 2 ? pieces : lines.flat();
}

/** What stands together on a line. */
interface Cell {
  pieces: PagePiece[];
  left: number;
  right: number;
  y: number;
  size: number;
}

function cellsOf(pieces: readonly PagePiece[]): Cell[] {
  const cells: Cell[] = [];
  let isNew = true;
  for (const piece of pieces) {
    const [, , , , x = 0, y = 0] = piece.transform;
    const cell = cells.at(-1);
    if (isGap(piece)) isNew = true;
    else if (isNew || !cell) {
      cells.push({ pieces: [piece], left: x, right: x + piece.width, y, size: sizeOf(piece) });
      isNew = false;
    } else {
      cell.pieces.push(piece);
      cell.right = Math.max(cell.right, x + piece.width);
    }
    isNew ||= piece.hasEOL;
  }
  return cells;
}

const isBeside = (one: Cell, other: Cell) => Math.abs(one.y - other.y) < 0.3 * one.size;

/**
 * Some spreadsheet programs draw the cells that take several lines after all others: what was done would stand at the end of
 * the page, far from its price. Such a page is read row by row.
 */
function inRows(pieces: readonly PagePiece[]): readonly PagePiece[] {
  const cells = cellsOf(pieces);
  const isLate = (cell: Cell, index: number) => {
    const { left, right, size } = cell;
    const last = cells[index - 1];
    if (!last || last.y > cell.y - size) return false;
    const isInColumn = (one: Cell | undefined) => one !== undefined && Math.abs(one.left - left) < 1;
    let end = index;
    const goesOn = ({ y }: Cell, next?: Cell) => isInColumn(next) && next!.y < y && next!.y > y - 2 * size;
    while (goesOn(cells[end]!, cells[end + 1])) end++;
    if (end === index) return false;
    const [lower, upper] = [cells[end]!.y - 0.3 * size, cell.y + 0.3 * size];
    const before = cells.slice(0, index);
    const row = before.filter(({ y }) => y > lower && y < upper);
    // Beside notes in the margin, and a firm's partners on its letters, the lines of the text go on.
    if (!row.every((one) => isBeside(one, row[0]!))) return false;
    const behind = row.filter((one) => one.left >= right).length;
    // Other tables are drawn cell by cell, and columns of text one after the other.
    const isAfterLower = () => before.slice(before.indexOf(row[0]!)).some((one) => isInColumn(one) && one.y < lower);
    return behind > 1 || (behind > 0 && row.length > behind) || (row.length > 0 && isAfterLower());
  };
  const [a = 1, b = 0] = usualPiece(cells.flatMap((cell) => cell.pieces))?.transform ?? [];
  if (a < Math.abs(b) || !cells.some(isLate)) return pieces;
  const rows: Cell[][] = [];
  for (const cell of cells.toSorted((one, other) => other.y - one.y)) {
    const row = rows.at(-1);
    if (row && isBeside(row[0]!, cell)) row.push(cell);
    else rows.push([cell]);
  }
  return rows.flatMap((row) =>
    row
      .toSorted((one, other) => one.left - other.left)
      .flatMap((cell, index) => {
        const [first] = cell.pieces;
        const gap = { ...first!, str: ' ', width: 2 * cell.size, hasEOL: false };
        const own = cell.pieces.map((piece) => ({ ...piece, hasEOL: false }));
        return index > 0 ? [gap, ...own] : own;
      })
      .map((piece, index, all) => (index === all.length - 1 ? { ...piece, hasEOL: true } : piece)),
  );
}

/** Paragraphs and the points of a list begin nearer to the edge. */
const leastIndent = 12;
const widestGap = 200;

/**
 * A line comes in pieces wherever its font changes; gaps between words are pieces of their own. A sum stands under "Debit" or
 * under "Credit", and what a chat says on one side or the other, and only its place says which. So what stands apart keeps
 * its distance, counted in letters from the edge of the page.
 */
function joinPieces(pieces: readonly PagePiece[]): string {
  const columnOf = columns(pieces);
  let text = '';
  let last: PagePiece | undefined;
  let isNewLine = true;
  let isApart = false;
  /** How many letters stand on the line so far. */
  let column = 0;
  for (const piece of pieces) {
    if (isGap(piece)) isApart = true;
    else if (piece.str !== '') {
      const place = columnOf(piece);
      let gap = 0;
      if (isNewLine) {
        column = 0;
        const goesOn = last && isBelow(last, piece);
        if (last && !goesOn) text += '\n';
        if (!goesOn && place !== undefined && place >= leastIndent) gap = place;
      } else if (isApart) gap = place === undefined ? 1 : Math.max(place - column, 3);
      else if ((last?.isTyped || piece.isTyped) && !/\s$/.test(text) && !/^\s/.test(piece.str)) gap = 1;
      const str = ' '.repeat(Math.min(gap, widestGap)) + (piece.isStruck ? struck(piece.str) : piece.str);
      column += lettersIn(str);
      text += str;
      last = piece;
      isNewLine = isApart = false;
    }
    isNewLine ||= piece.hasEOL;
  }
  return text;
}

/** At which letter of a line a piece begins, on a page of the usual width. Nothing for what runs another way. */
function columns(pieces: readonly PagePiece[]): (piece: PagePiece) => number | undefined {
  const written = pieces.filter(({ str, isTyped }) => str.trim() !== '' && !isTyped);
  const [a = 1, b = 0] = usualPiece(written)?.transform ?? [];
  const size = Math.hypot(a, b) || 1;
  const placeOf = ({ transform: [, , , , x = 0, y = 0] }: PagePiece) => (x * a + y * b) / size;
  const runsAlong = ({ transform: [c = 0, d = 0] }: PagePiece) =>
    Math.abs(a * d - b * c) < 0.01 * size && a * c + b * d > 0;
  const lines = written.filter(runsAlong);
  const edge = lines.reduce((least, piece) => Math.min(least, placeOf(piece)), Infinity);
  const letters = lines.map(({ str, width }) => width / lettersIn(str)).toSorted((one, other) => one - other);
  const letter = letters[letters.length >> 1] || 1;
  return (piece) => (piece.isTyped || !runsAlong(piece) ? undefined : Math.round((placeOf(piece) - edge) / letter));
}

/** One that runs as most words do: some pages are printed broadside, and a watermark goes across. */
function usualPiece(pieces: readonly PagePiece[]): PagePiece | undefined {
  const wayOf = ({ transform: [a = 0, b = 0] }: PagePiece) => Math.round(Math.atan2(b, a) * 20);
  const letters = new Map<number, number>();
  for (const piece of pieces) letters.set(wayOf(piece), (letters.get(wayOf(piece)) ?? 0) + piece.str.length);
  const most = Math.max(...letters.values());
  return pieces.find((piece) => letters.get(wayOf(piece)) === most);
}

/** Chinese signs are as wide as two others. */
const lettersIn = (text: string) => text.length + (text.match(/[\u2e80-\u9fff\uff00-\uff60]/g)?.length ?? 0);

/** Vertical Chinese is often set sign by sign, and would else have a line for each. */
function isBelow(last: PagePiece, next: PagePiece): boolean {
  const isOneSign = ({ str }: PagePiece) => /^[\u2e80-\uffef]$/.test(str);
  if (!isOneSign(last) || !isOneSign(next)) return false;
  const size = sizeOf(last);
  const aside = Math.abs(next.transform[4]! - last.transform[4]!) / size;
  const down = (last.transform[5]! - next.transform[5]!) / size;
  return aside < 0.3 && down > 0.5 && down < 1.2;
}

function sizeOf({ transform: [, , c = 0, d = 0] }: PagePiece): number {
  return Math.hypot(c, d) || 1;
}

/** Behind what stands to its left on the same line, which is nearly always its label. */
function placeTyped(pieces: readonly PagePiece[], { text, place }: TypedText): readonly PagePiece[] {
  const [left = 0, lower = 0, right = 0, upper = 0] = place;
  const piece = { str: text, transform: [10, 0, 0, 10, left, lower], width: right - left, isTyped: true };
  const beside = [...pieces.entries()].filter(
    ([, { str, transform }]) => str.trim() !== '' && transform[5]! >= lower - 3 && transform[5]! <= upper,
  );
  const x = ([, { transform }]: (typeof beside)[number]) => transform[4]!;
  const before = beside.filter((entry) => x(entry) <= left).toSorted((one, other) => x(other) - x(one))[0];
  if (before) {
    const [index, label] = before;
    const line = [
      { ...label, hasEOL: false },
      { ...piece, hasEOL: label.hasEOL },
    ];
    return pieces.toSpliced(index, 1, ...line);
  }
  const after = beside.toSorted((one, other) => x(one) - x(other))[0];
  if (after) return pieces.toSpliced(after[0], 0, { ...piece, hasEOL: false });
  const lineEnd = { ...piece, str: '', hasEOL: true };
  return [...pieces, lineEnd, { ...piece, hasEOL: true }];
}

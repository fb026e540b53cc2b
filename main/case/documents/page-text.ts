import type { TextPiece } from '../../../common/pdf-spaces.ts';

/** Putting a PDF page's text together from the pieces that its reader finds. */

interface PagePiece extends TextPiece {
  /** Filled into a form or typed onto the page. */
  isTyped?: boolean;
}

/** What somebody filled in, and its place on the page: left, lower, right and upper edge. */
export interface TypedText {
  text: string;
  place: readonly number[];
}

export function pageText(pieces: readonly PagePiece[], typed: readonly TypedText[] = []): string {
  return joinPieces(typed.reduce(placeTyped, pieces));
}

/** A line comes in pieces wherever its font changes; gaps between words are pieces of their own. */
function joinPieces(pieces: readonly PagePiece[]): string {
  const columnAt = columns(pieces);
  let text = '';
  let last: PagePiece | undefined;
  let isNewLine = true;
  /** How many letters stand on the line so far. */
  let column = 0;
  for (const [index, piece] of pieces.entries()) {
    if (piece.str !== '') {
      if (last && isNewLine) text += isBelow(last, piece) ? '' : '\n';
      else if ((last?.isTyped || piece.isTyped) && !/\s$/.test(text) && !/^\s/.test(piece.str)) text += ' ';
      if (isNewLine) column = 0;
      const isWide = piece.str.trim() === '' && piece.width > 2 * sizeOf(piece);
      const next = isWide ? columnAt(piece, pieces[index + 1]) : undefined;
      const str = next === undefined ? piece.str : ' '.repeat(Math.min(Math.max(next - column, 3), 200));
      column += lettersIn(str);
      text += str;
      last = piece;
      isNewLine = false;
    }
    isNewLine ||= piece.hasEOL;
  }
  return text;
}

/**
 * A sum stands under "Debit" or under "Credit", and only its place says which. So cells keep their distance, counted in
 * letters of the page's usual width from its edge. Answers where a gap ends, which is where the next piece begins: the gap's
 * own width is that of a page which isn't drawn smaller. Answers nothing where the text runs another way.
 */
function columns(pieces: readonly PagePiece[]): (gap: PagePiece, next?: PagePiece) => number | undefined {
  const written = pieces.filter(({ str, isTyped }) => str.trim() !== '' && !isTyped);
  const [longest] = written.toSorted((one, other) => other.width - one.width);
  // Pages that were printed broadside are turned as a whole.
  const [a = 1, b = 0] = longest?.transform ?? [];
  const size = Math.hypot(a, b) || 1;
  const placeOf = ({ transform: [, , , , x = 0, y = 0] }: PagePiece) => (x * a + y * b) / size;
  const runsAlong = ({ transform: [c = 0, d = 0] }: PagePiece) =>
    Math.abs(a * d - b * c) < 0.01 * size && a * c + b * d > 0;
  const lines = written.filter(runsAlong);
  const edge = lines.reduce((least, piece) => Math.min(least, placeOf(piece)), Infinity);
  const letters = lines.map(({ str, width }) => width / lettersIn(str)).toSorted((one, other) => one - other);
  const letter = letters[letters.length >> 1] || 1;
  return (gap, next) => {
    if (!runsAlong(gap)) return undefined;
    const end = next && next.str !== '' && !next.isTyped ? placeOf(next) : placeOf(gap) + gap.width;
    return Math.round((end - edge) / letter);
  };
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
  const piece = { str: text, transform: [10, 0, 0, 10, left, lower], width: right - left, dir: 'ltr', isTyped: true };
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

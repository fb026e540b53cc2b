/** Putting a PDF page's text together from the pieces that its reader finds. */

export interface TextPiece {
  str: string;
  /** Where the piece begins, how large its type is, and which way it runs. */
  transform: readonly number[];
  width: number;
  dir: string;
  /** A new line begins behind it. */
  hasEOL: boolean;
  /** Filled into a form or typed onto the page. */
  isTyped?: boolean;
}

/** What somebody filled in, and its place on the page: left, lower, right and upper edge. */
export interface TypedText {
  text: string;
  place: readonly number[];
}

export function pageText(pieces: readonly TextPiece[], typed: readonly TypedText[] = []): string {
  return joinPieces(typed.reduce(placeTyped, pieces));
}

/** A line comes in pieces wherever its font changes; most gaps between words are pieces of their own. */
function joinPieces(pieces: readonly TextPiece[]): string {
  let text = '';
  let last: TextPiece | undefined;
  let isNewLine = false;
  for (const piece of pieces) {
    if (piece.str !== '') {
      if (last && isNewLine) text += isBelow(last, piece) ? '' : '\n';
      else if (last && isApart(last, piece)) text += ' ';
      text += piece.str;
      last = piece;
      isNewLine = false;
    }
    isNewLine ||= piece.hasEOL;
  }
  return text;
}

/** In a table, a number and the one in the next column would else become a third one. */
function isApart(last: TextPiece, next: TextPiece): boolean {
  if (/\s$/.test(last.str) || /^\s/.test(next.str)) return false;
  if (last.isTyped || next.isTyped) return true;
  if (last.dir !== 'ltr' || next.dir !== 'ltr') return false;
  const [a = 0, b = 0, , , x = 0, y = 0] = last.transform;
  const along = Math.hypot(a, b) || 1;
  const way = ((next.transform[4]! - x) * a + (next.transform[5]! - y) * b) / along;
  const gap = (way - last.width) / sizeOf(last);
  return gap < -1 || gap > 0.3;
}

/** Vertical Chinese is often set sign by sign, and would else have a line for each. */
function isBelow(last: TextPiece, next: TextPiece): boolean {
  const isOneSign = ({ str }: TextPiece) => /^[\u2e80-\uffef]$/.test(str);
  if (!isOneSign(last) || !isOneSign(next)) return false;
  const size = sizeOf(last);
  const aside = Math.abs(next.transform[4]! - last.transform[4]!) / size;
  const down = (last.transform[5]! - next.transform[5]!) / size;
  return aside < 0.3 && down > 0.5 && down < 1.2;
}

function sizeOf({ transform: [, , c = 0, d = 0] }: TextPiece): number {
  return Math.hypot(c, d) || 1;
}

/** Behind what stands to its left on the same line, which is nearly always its label. */
function placeTyped(pieces: readonly TextPiece[], { text, place }: TypedText): readonly TextPiece[] {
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

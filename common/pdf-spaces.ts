import { raiseNumbers } from './raised-numbers.ts';
import type { DrawnPage, DrawnSign } from './pdf-signs.ts';

/**
 * Many PDFs hold no blanks: only the distance of the letters shows where a word ends. What is read of a page and what is
 * marked on it both come from here, so that they are the same words.
 */

/** What the reader of PDFs finds in one go, at most a line of it. */
export interface TextPiece {
  str: string;
  /** Where the piece begins, how large its type is, and which way it runs. */
  transform: readonly number[];
  width: number;
  dir: string;
  /** A new line begins behind it. */
  hasEOL: boolean;
  fontName?: string;
}

interface TextContent {
  items: readonly (TextPiece | object)[];
}

/** No page that people read holds more signs. */
const mostSigns = 50_000;

/** What the reader finds on a page, with its words as people see them: the places of their signs tell. */
export function readWords<Content extends TextContent>(
  content: Content,
  { signs }: DrawnPage,
): Content & { items: TextPiece[] } {
  const pieces = wholeLines(drawnOnce(content.items.filter((item) => 'str' in item)));
  const own = signs.filter(({ annotation }) => annotation === undefined);
  const words = own.length > mostSigns ? partedPieces(pieces) : withSpaces(pieces, own);
  return { ...content, items: withRaisedNumbers(words) };
}

/** In which unit each font gives the widths of its signs, once a page's steps are known. */
export function unitsOf({ commonObjs }: { commonObjs: { get: (name: string) => unknown } }): (font: string) => number {
  return (font) => (commonObjs.get(font) as { fontMatrix?: number[] }).fontMatrix?.[0] ?? 0.001;
}

/** Signs of notes, and powers, stand smaller and higher than the words that they touch. */
function withRaisedNumbers(pieces: TextPiece[]): TextPiece[] {
  return pieces.map((piece, index) => {
    const str = raiseNumbers(piece.str);
    if (str === piece.str) return piece;
    const before = pieces[index - 1];
    const isRaised =
      (before && !before.hasEOL && stands(piece, before)) || (!piece.hasEOL && stands(piece, pieces[index + 1]));
    return isRaised ? { ...piece, str } : piece;
  });
}

function stands(piece: TextPiece, beside: TextPiece | undefined): boolean {
  if (!beside || beside.str.trim() === '') return false;
  const [, , c = 0, d = 0, x = 0, y = 0] = beside.transform;
  const [size, own] = [heightOf(beside), heightOf(piece)];
  const height = ((piece.transform[4]! - x) * c + (piece.transform[5]! - y) * d) / size / size;
  return own < 0.9 * size && height > 0.15 && height < 0.8;
}

/** Some programs make words bold by drawing them again, a hair further on. A sum must not stand there twice. */
function drawnOnce(pieces: readonly TextPiece[]): TextPiece[] {
  const drawn = new Map<string, TextPiece>();
  return pieces.flatMap((piece) => {
    const before = drawn.get(piece.str);
    if (piece.str.trim() === '') return [piece];
    drawn.set(piece.str, piece);
    const [, , , , x = 0, y = 0] = piece.transform;
    const way = before && Math.hypot(x - before.transform[4]!, y - before.transform[5]!);
    if (way === undefined || way > 0.12 * heightOf(piece)) return [piece];
    return piece.hasEOL ? [{ ...piece, str: '', width: 0 }] : [];
  });
}

/** The reader ends a line before letters that were slanted to be italic, though it goes on. */
function wholeLines(pieces: readonly TextPiece[]): TextPiece[] {
  let last: TextPiece | undefined;
  return pieces.map((piece, index) => {
    if (piece.str.trim() !== '') last = piece;
    const next = piece.hasEOL && pieces.slice(index + 1, index + 4).find(({ str }) => str.trim() !== '');
    return last && next && goesOn(last, next) ? { ...piece, hasEOL: false } : piece;
  });
}

function goesOn(last: TextPiece, next: TextPiece): boolean {
  const [a = 0, b = 0, , , x = 0, y = 0] = last.transform;
  const up = ((next.transform[5]! - y) * a - (next.transform[4]! - x) * b) / (Math.hypot(a, b) || 1);
  return Math.abs(up) < 0.1 * heightOf(last) && gapBetween(last, next) > -0.3;
}

/** In a table, a number and the one in the next column would else become a third one. */
function partedPieces(pieces: readonly TextPiece[]): TextPiece[] {
  const parted: TextPiece[] = [];
  let last: TextPiece | undefined;
  for (const piece of pieces) {
    if (last && piece.str !== '' && isApart(last, piece)) parted.push(blankBehind(last));
    parted.push(piece);
    if (piece.hasEOL) last = undefined;
    else if (piece.str !== '') last = piece;
  }
  return parted;
}

function isApart(last: TextPiece, next: TextPiece): boolean {
  if (/\s$/.test(last.str) || /^\s/.test(next.str) || last.dir !== 'ltr' || next.dir !== 'ltr') return false;
  const gap = gapBetween(last, next);
  return gap < -1 || gap > 0.3;
}

/** In heights of the type. */
function gapBetween(last: TextPiece, next: TextPiece): number {
  const [a = 0, b = 0, , , x = 0, y = 0] = last.transform;
  const along = Math.hypot(a, b) || 1;
  const way = ((next.transform[4]! - x) * a + (next.transform[5]! - y) * b) / along;
  return (way - last.width) / heightOf(last);
}

const heightOf = ({ transform: [, , c = 0, d = 0] }: TextPiece) => Math.hypot(c, d) || 1;

function blankBehind(piece: TextPiece, width = 0): TextPiece {
  const [a = 0, b = 0, c = 0, d = 0, x = 0, y = 0] = piece.transform;
  const along = piece.width / (Math.hypot(a, b) || 1);
  return { ...piece, str: ' ', transform: [a, b, c, d, x + a * along, y + b * along], width, hasEOL: false };
}

/**
 * The same pieces, with blanks where the places of their signs show them. The reader takes the height of the type for its
 * measure, which is wrong for spaced and for narrowed letters, and for fonts that count in units of their own.
 */
function withSpaces(pieces: readonly TextPiece[], signs: readonly DrawnSign[]): TextPiece[] {
  const drawn = lettersOf(signs.map(({ text }) => text));
  const spaced: TextPiece[] = [];
  let from = 0;
  let usual = 0;
  for (let start = 0; start < pieces.length;) {
    const end = pieces.findIndex(({ hasEOL }, index) => index >= start && hasEOL) + 1 || pieces.length;
    let line = pieces.slice(start, end);
    start = end;
    let read = lettersOf(line.flatMap(({ str }) => Array.from(str)));
    const at = read.text === '' ? -1 : drawn.text.indexOf(read.text, from);
    if (at < 0) {
      spaced.push(...partedPieces(line));
      continue;
    }
    from = at + read.text.length;
    let owners = drawn.owners.slice(at, from);
    const seen = [...owners.keys()].filter((letter) => !signs[owners[letter]!]!.isUnseen);
    const order = orderOnPage(line, seen, owners, signs) ?? (seen.length < owners.length ? seen : undefined);
    if (order) {
      line = reordered(line, order, read.owners, owners, signs);
      read = lettersOf(line.flatMap(({ str }) => Array.from(str)));
      owners = order.map((letter) => owners[letter]!);
    }
    const distances = distancesOf([...new Set(owners)], signs);
    // The last line of a paragraph may be too short to tell.
    usual = usualDistance(distances) ?? usual;
    const ends = wordEnds(distances, usual);
    /** The letters before which a word has ended. */
    const begins = new Set<number>();
    for (const [letter, owner] of owners.entries()) {
      if (letter > 0 && owner !== owners[letter - 1] && ends.has(owners[letter - 1]!)) begins.add(read.owners[letter]!);
    }
    spaced.push(...spacedLine(line, begins));
  }
  return spaced;
}

/**
 * A sign that the font of a line lacks, such as a quotation mark or a rare letter of a name, is drawn before the line, which
 * leaves a gap for it. Answers the letters as they stand on the page, or nothing where they were drawn so, or overlap.
 */
function orderOnPage(
  line: readonly TextPiece[],
  letters: readonly number[],
  owners: readonly number[],
  signs: readonly DrawnSign[],
): number[] | undefined {
  const first = signs[owners[letters[0]!]!];
  if (!first || line.some(({ dir }) => dir !== 'ltr')) return undefined;
  const [a, b] = first.way;
  const placeOf = (letter: number) => signs[owners[letter]!]!.x * a + signs[owners[letter]!]!.y * b;
  const heightOn = (letter: number) => signs[owners[letter]!]!.y * a - signs[owners[letter]!]!.x * b;
  const isBack = (letter: number, index: number) =>
    index > 0 && placeOf(letter) < placeOf(letters[index - 1]!) - 0.3 * first.size;
  if (!letters.some(isBack)) return undefined;
  const order = letters.toSorted((one, other) => placeOf(one) - placeOf(other));
  const isApartFromLast = (letter: number, index: number) => {
    if (Math.abs(heightOn(letter) - heightOn(letters[0]!)) > 0.7 * first.size) return false;
    const last = order[index - 1];
    if (last === undefined || owners[last] === owners[letter]) return true;
    const { way, width, isVertical } = signs[owners[last]!]!;
    return !isVertical && way[0] * a + way[1] * b > 0.99 && placeOf(letter) > placeOf(last) + width - 0.25 * first.size;
  };
  return order.every(isApartFromLast) ? order : undefined;
}

/** The pieces of a line, cut where something else stands between their letters. */
function reordered(
  line: readonly TextPiece[],
  order: readonly number[],
  places: readonly number[],
  owners: readonly number[],
  signs: readonly DrawnSign[],
): TextPiece[] {
  const written = line.flatMap((piece) => Array.from(piece.str, (text) => ({ text, piece })));
  const parts: (TextPiece & { from: TextPiece })[] = [];
  for (const [index, letter] of order.entries()) {
    const place = places[letter]!;
    const before = order[index - 1];
    // One sign may be several letters.
    if (before !== undefined && places[before] === place) continue;
    const { text, piece } = written[place]!;
    const { x, y, width } = signs[owners[letter]!]!;
    const part = parts.at(-1);
    if (part && part.from === piece && before === letter - 1) {
      part.str += text;
      part.width = Math.hypot(x - part.transform[4]!, y - part.transform[5]!) + width;
    } else {
      const transform = [...piece.transform.slice(0, 4), x, y];
      parts.push({ ...piece, str: text, transform, width, hasEOL: false, from: piece });
    }
  }
  // Nobody sees any of them.
  if (parts.length === 0) return line.slice(-1).map((piece) => ({ ...piece, str: '', width: 0 }));
  return parts.map(({ from: _from, ...part }, index) => ({
    ...part,
    hasEOL: index === parts.length - 1 && line.at(-1)!.hasEOL,
  }));
}

/** What is written without its blanks, and to which of the parts each letter belongs. */
interface Letters {
  text: string;
  owners: number[];
}

/** One sign may be several letters, such as "ﬁ", and the reader takes it apart. */
export function lettersOf(parts: readonly string[]): Letters {
  const owners: number[] = [];
  const texts = parts.map((part, index) => {
    const text = part.normalize('NFKC').replace(/\s+/g, '');
    for (let letter = 0; letter < text.length; letter++) owners.push(index);
    return text;
  });
  return { text: texts.join(''), owners };
}

function spacedLine(line: readonly TextPiece[], begins: ReadonlySet<number>): TextPiece[] {
  const spaced: TextPiece[] = [];
  let last: TextPiece | undefined;
  let index = 0;
  for (const piece of line) {
    const first = index;
    let str = '';
    for (const letter of piece.str) {
      if (begins.has(index)) str += ' ';
      if (letter.trim() !== '') str += letter;
      index++;
    }
    if (last && str.startsWith(' ')) {
      // What lies over the end of the last piece has no gap before it.
      const width = Math.max(0, gapBetween(last, piece)) * heightOf(last);
      spaced.push(blankBehind(last, width));
    }
    if (str !== '' || piece.hasEOL) spaced.push({ ...piece, str: str.trimStart() });
    if (index > first && str !== '') last = piece;
  }
  return spaced;
}

/** Chinese, Japanese and Korean signs, which are as wide as two others. */
const isWide = ({ text }: DrawnSign) =>
  /^[\u2e80-\u9fff\uac00-\ud7af\uf900-\ufaff\uff00-\uff60]|^[\ud840-\ud8bf]/.test(text);

/** How far a sign stands from the next one. */
interface Distance {
  sign: number;
  /** In widths of a letter, as the font has it. */
  distance: number;
  hasBlank: boolean;
  isBetweenWide: boolean;
  isBetweenDigits: boolean;
}

function distancesOf(line: readonly number[], signs: readonly DrawnSign[]): Distance[] {
  const letters = line.map((index) => signs[index]!).filter(({ text }) => /[\p{L}\p{N}]/u.test(text));
  const letter = mean(letters.map((sign) => sign.width / (isWide(sign) ? 2 : 1))) || 1;
  return line.slice(1).map((index, place) => {
    const before = line[place]!;
    const [sign, next] = [signs[before]!, signs[index]!];
    const [x, y] = sign.way;
    const end = sign.x * x + sign.y * y + sign.width;
    // Some blanks are drawn elsewhere.
    const between = signs
      .slice(before + 1, index)
      .filter((one) => one.text.trim() !== '' || one.x * x + one.y * y > end - 0.2 * one.size);
    return {
      sign: before,
      distance: (next.x * x + next.y * y - end) / letter,
      hasBlank: between.every(({ text }) => text.trim() === '') && between.some(({ text }) => text !== ''),
      isBetweenWide: isWide(sign) && isWide(next),
      isBetweenDigits: /\d$/.test(sign.text) && /^\d/.test(next.text),
    };
  });
}

/** That of letters in a word: more than none where they are spaced. */
function usualDistance(distances: readonly Distance[]): number | undefined {
  const joined = distances.filter(({ hasBlank }) => !hasBlank).map(({ distance }) => distance);
  if (joined.length < 3) return undefined;
  const usual = joined.toSorted((one, other) => one - other)[joined.length >> 2]!;
  // Columns that hold a sign each stand further apart than letters do.
  return usual > 1.5 ? 0 : usual;
}

/** The signs behind which a word ends. */
function wordEnds(distances: readonly Distance[], usual: number): Set<number> {
  const joined = distances.filter(({ hasBlank }) => !hasBlank).map(({ distance }) => distance - usual);
  const space = hasNarrowSpaces(joined) ? 0.1 : 0.22;
  const ends = distances.filter(({ distance, hasBlank, isBetweenWide, isBetweenDigits }) => {
    const more = distance - usual;
    // Digits aren't kerned: a narrow gap parts the sums of two cells, which would else become one.
    const least = hasBlank ? -0.1 : isBetweenWide ? 0.5 : isBetweenDigits ? 0.12 : space;
    return more < -2 || more > least;
  });
  return new Set(ends.map(({ sign }) => sign));
}

/** Some lines are set so tightly that their words hardly part. Their letters then stand all the closer. */
function hasNarrowSpaces(distances: readonly number[]): boolean {
  const wider = distances.filter((distance) => distance > 0.06);
  const isAlike = Math.min(...wider) > 0.12 && Math.max(...wider) < 0.22;
  return isAlike && wider.length > 1 && wider.length < distances.length / 2;
}

function mean(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0) / numbers.length;
}

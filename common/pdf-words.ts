import type { DrawnSign } from './pdf-signs.ts';
import { isWide, writtenSign } from './pdf-text.ts';
import { raiseNumbers } from './raised-numbers.ts';
import { SignPlaces } from './sign-places.ts';

/**
 * The words of a PDF's page, made from the places of its signs. Many PDFs hold no blanks, and in others they stand for
 * something else. What agents read, what can be marked in the window and what a citation leads to come from here, so that
 * they are the same words.
 */

/** A part of a line whose letters look alike. */
export interface Piece {
  str: string;
  /** Where it begins, how large its type is, and which way it runs. */
  transform: number[];
  width: number;
  /** A new line begins behind it. */
  hasEOL: boolean;
  isStruck?: boolean;
}

interface Letter {
  text: string;
  x: number;
  y: number;
  /** Its place along the line that it runs on, and how high that is. */
  along: number;
  height: number;
  width: number;
  size: number;
  way: readonly [number, number];
  kind: Kind;
  /** Somebody typed a blank behind it. */
  hasBlank: boolean;
  isStruck: boolean;
}

/** What a sign is in a line: a Chinese one, a letter that is read from right to left, an accent. */
type Kind = 'wide' | 'letter' | 'turned' | 'digit' | 'accent' | 'other';

function kindOf(text: string): Kind {
  if (isWide(text)) return /^\p{L}/u.test(text) ? 'wide' : 'other';
  if (/^[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/.test(text) && /^\p{L}/u.test(text)) return 'turned';
  if (/^\p{N}/u.test(text)) return 'digit';
  if (/^\p{L}/u.test(text)) return 'letter';
  return /^\p{M}/u.test(text) ? 'accent' : 'other';
}

interface Line {
  letters: Letter[];
  /** Those of the largest letter of its last cell. */
  height: number;
  size: number;
}

/** The pieces of all lines, in the order in which these are drawn. */
export function wordsOf(signs: readonly DrawnSign[], struck?: ReadonlySet<DrawnSign>): Piece[] {
  const pieces: Piece[] = [];
  for (const { letters } of linesOf(drawnOnce(lettersOf(signs, struck)))) {
    const ordered = inOrder(letters);
    const gaps = gapsOf(ordered);
    const usual = usualGap(ordered, gaps) ?? 0;
    for (const piece of withRaisedNumbers(piecesOf(ordered, wordBegins(ordered, gaps, usual)))) pieces.push(piece);
  }
  return pieces;
}

function lettersOf(signs: readonly DrawnSign[], struck: ReadonlySet<DrawnSign> | undefined): Letter[] {
  const letters: Letter[] = [];
  /** A page has hardly a hundred different signs. */
  const known = new Map<string, { text: string; kind: Kind }>();
  for (const sign of signs) {
    let written = known.get(sign.text);
    if (!written) {
      const text = writtenSign(sign.text);
      known.set(sign.text, (written = { text, kind: kindOf(text) }));
    }
    const { text, kind } = written;
    if (text === '') {
      if (letters.length > 0) letters.at(-1)!.hasBlank = true;
      continue;
    }
    const { x, y, way } = sign;
    const size = sign.size || 1;
    const [a, b] = way;
    letters.push({
      text,
      x,
      y,
      along: x * a + y * b,
      height: y * a - x * b,
      // Some fonts give none to digits.
      width: sign.width > 0 || kind === 'accent' ? sign.width : size / 2,
      size,
      way,
      kind,
      hasBlank: false,
      isStruck: struck?.has(sign) === true,
    });
  }
  return letters;
}

/**
 * Words are made bold by drawing them again, a hair further on. What is drawn again goes, unless it is part of a longer line:
 * then the first time was only its beginning. Two letters alone are no copies: the end of a long cell may lie below a sum.
 */
function drawnOnce(letters: readonly Letter[]): readonly Letter[] {
  const places = new SignPlaces(letters);
  const firsts = letters.map((_, index) => {
    const first = places.find(index);
    if (first < 0) places.add(index);
    return first;
  });
  const copied = new Set(firsts.filter((first) => first >= 0));
  if (copied.size === 0) return letters;
  const gone = new Set<number>();
  for (let from = 0, to = 0; from < letters.length; from = to) {
    to = from + 1;
    if (firsts[from]! < 0) continue;
    while (firsts[to]! >= 0) to++;
    const isPart = touches(letters[from - 1], letters[from]) || touches(letters[to - 1], letters[to]);
    for (let index = from; index < to; index++) {
      const first = firsts[index]!;
      const isAlone = to === from + 1 && first !== index - 1 && !copied.has(first - 1) && !copied.has(first + 1);
      if (!isAlone) gone.add(isPart ? first : index);
    }
  }
  return letters.filter((_, index) => !gone.has(index));
}

function touches(one: Letter | undefined, next: Letter | undefined): boolean {
  if (!one || !next || Math.abs(one.height - next.height) > 0.1 * one.size) return false;
  const gap = gapBetween(one, next) / one.size;
  return gap > -0.3 && gap < 1;
}

const isSameWay = ([a, b]: Letter['way'], [c, d]: Letter['way']) => a * c + b * d > 0.999;

const endOf = ({ along, width }: Letter) => along + width;
const gapBetween = (last: Letter, next: Letter) => next.along - endOf(last);

/** A letter belongs to the line before it if it stands at its height, or goes on in the next cell of a row. */
function linesOf(letters: readonly Letter[]): Line[] {
  const lines: Line[] = [];
  let line: Line | undefined;
  let last: Letter | undefined;
  for (const letter of letters) {
    const { height, size, way } = letter;
    const isNext = last !== undefined && isSameWay(way, last.way);
    if (line && isNext && isOn(line, letter)) {
      if (size > line.size) Object.assign(line, { height, size });
    } else if (line && isNext && isAhead(last!, letter)) Object.assign(line, { height, size });
    else lines.push((line = { letters: [], height, size }));
    line.letters.push(letter);
    last = letter;
  }
  return lines;
}

/** Raised and lowered numbers stand on it, too. */
function isOn(line: Line, { height, size }: Letter): boolean {
  const above = (height - line.height) / Math.max(line.size, size);
  return size > line.size ? above > -0.6 && above < 0.4 : above > -0.4 && above < 0.6;
}

/** A cell may stand in the middle beside a higher one. A line further up or down it would go on with another row. */
function isAhead(last: Letter, { along, height }: Letter): boolean {
  const above = (height - last.height) / last.size;
  return along > endOf(last) && Math.abs(above) < 1.05;
}

/**
 * Letters that a font lacks are drawn before their line, which leaves room for them. Two texts that lie over each other stay
 * as they were drawn.
 */
function inOrder(letters: readonly Letter[]): readonly Letter[] {
  if (letters.every((letter, index) => index === 0 || letter.along >= letters[index - 1]!.along)) return letters;
  const sorted = letters.toSorted((one, other) => one.along - other.along);
  const isFree = (letter: Letter, index: number) =>
    index === 0 || letter.along >= endOf(sorted[index - 1]!) - 0.25 * letter.size;
  return sorted.every(isFree) ? sorted : letters;
}

function quantile(numbers: readonly number[], part: number): number | undefined {
  return numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length * part)];
}

/** Before each letter, in widths of one. */
function gapsOf(letters: readonly Letter[]): number[] {
  let [width, count] = [0, 0];
  for (const { kind, width: own } of letters) {
    if (kind === 'other' || kind === 'accent') continue;
    width += kind === 'wide' ? own / 2 : own;
    count++;
  }
  const unit = width / count || letters[0]!.size / 2;
  return letters.map((letter, index) => (index === 0 ? 0 : (letter.along - endOf(letters[index - 1]!)) / unit));
}

/** That of letters in a word: more than none where they are spaced. */
function usualGap(letters: readonly Letter[], gaps: readonly number[]): number | undefined {
  const joined = gaps.filter((_, index) => index > 0 && !letters[index - 1]!.hasBlank && !isLeader(letters, index));
  if (joined.length < 3) return undefined;
  const usual = quantile(joined, 0.25)!;
  // Columns that hold a sign each stand further apart than letters do.
  return usual > 1.5 || usual < 0 ? 0 : usual;
}

/** Dots that lead to the number of a page stand apart, and are no words. */
function isLeader(letters: readonly Letter[], index: number): boolean {
  const [last, letter] = [letters[index - 1]!, letters[index]!];
  return letter.text === '.' && last.text === '.' && !last.hasBlank && gapBetween(last, letter) < letter.size;
}

/** Whether a word begins with each letter. */
function wordBegins(letters: readonly Letter[], gaps: readonly number[], usual: number): boolean[] {
  // Some lines are set so tightly that their words part less than kerned letters do in others.
  const blank =
    quantile(
      gaps.map((gap) => gap - usual).filter((gap) => gap > 0.15),
      0.75,
    ) ?? 0;
  const least = Math.min(Math.max((blank * 2) / 3, 0.15), 0.3);
  return gaps.map((gap, index) => {
    if (index === 0 || isLeader(letters, index)) return false;
    const [last, letter] = [letters[index - 1]!, letters[index]!];
    const more = gap - usual;
    // What begins before the last letter does is another text, which lies over the line.
    if (more > least || letter.along < last.along - 0.15 * letter.size) return true;
    // What is read from right to left may be drawn so, and a blank then stands before the letter.
    if (last.hasBlank && last.kind !== 'turned' && letter.kind !== 'turned') return true;
    // The number of a clause may be larger than its words, and stand close to them. Letters of two sizes aren't kerned.
    const isLevel = Math.abs(letter.height - last.height) < 0.15 * last.size;
    if (more > 0.15 && isLevel && Math.abs(letter.size - last.size) > 0.1 * last.size) return true;
    return more > 0.1 && letter.kind === 'digit' && endsSum(letters, index);
  });
}

/** The sums of two cells may hardly part, and must not become one. */
function endsSum(letters: readonly Letter[], end: number): boolean {
  const text = letters
    .slice(Math.max(0, end - 4), end)
    .map((letter) => letter.text)
    .join('');
  return /,\d{3}$|\.\d{2}$/.test(text);
}

/** Such a gap parts two cells, in sizes of the type. */
const cellGap = 1.5;

/** Each cell has a piece of its own, and so has the gap before it: sums stand below their heads. */
function piecesOf(letters: readonly Letter[], begins: readonly boolean[]): Piece[] {
  const pieces: Piece[] = [];
  for (let from = 0; from < letters.length;) {
    let to = from + 1;
    const endsCell = () => begins[to] && gapBetween(letters[to - 1]!, letters[to]!) > cellGap * letters[to]!.size;
    while (to < letters.length && !endsCell()) to++;
    if (from > 0) pieces.push(gapBefore(letters, from));
    for (const piece of piecesOfCell(letters, begins, from, to)) pieces.push(piece);
    from = to;
  }
  pieces.at(-1)!.hasEOL = true;
  return pieces;
}

function gapBefore(letters: readonly Letter[], index: number): Piece {
  const [last, next] = [letters[index - 1]!, letters[index]!];
  const [a, b] = last.way;
  const transform = placed(last, last.x + a * last.width, last.y + b * last.width);
  return { str: ' ', transform, width: gapBetween(last, next), hasEOL: false };
}

const placed = ({ way: [a, b], size }: Letter, x: number, y: number) => [a * size, b * size, -b * size, a * size, x, y];

/** Sizes and heights differ by rounding, too. */
function looksAlike(one: Letter, other: Letter): boolean {
  const most = 0.1 * one.size;
  const isLevel = Math.abs(one.height - other.height) < most && Math.abs(one.size - other.size) < most;
  return isLevel && one.isStruck === other.isStruck;
}

function piecesOfCell(letters: readonly Letter[], begins: readonly boolean[], start: number, end: number): Piece[] {
  const pieces: Piece[] = [];
  let isTurned = false;
  for (let index = start; index < end; index++) if (letters[index]!.kind === 'turned') isTurned = true;
  for (let from = start; from < end;) {
    const first = letters[from]!;
    let to = from + 1;
    let last = endOf(first);
    for (; to < end && looksAlike(first, letters[to]!); to++) last = Math.max(last, endOf(letters[to]!));
    const parts: Part[] = [];
    for (let index = from; index < to; index++) {
      if (index > from && begins[index]) parts.push(blank);
      parts.push(letters[index]!);
    }
    // The blank between two words belongs to the first of them.
    if (to < end && begins[to]) {
      parts.push(blank);
      last = Math.max(last, letters[to]!.along);
    }
    pieces.push({
      str: (isTurned ? turned(parts) : parts).map(({ text }) => text).join(''),
      transform: placed(first, first.x, first.y),
      width: last - first.along,
      hasEOL: false,
      ...(first.isStruck && { isStruck: true }),
    });
    from = to;
  }
  return isTurned ? pieces.toReversed() : pieces;
}

type Part = Pick<Letter, 'text' | 'kind'>;
const blank: Part = { text: ' ', kind: 'other' };

const brackets = '()[]{}<>«»';

/** Hebrew and Arabic as they are read. Numbers and Latin words in them run the other way. */
function turned(parts: readonly Part[]): Part[] {
  const signs = { turned: 'r', letter: 'l', digit: 'n', wide: 'l', accent: 'r', other: 'o' };
  const kinds = parts.map(({ kind, text }) => (/^[.,:/-]$/.test(text) ? 's' : signs[kind])).join('');
  const runs = Array.from(kinds.matchAll(/l(?:[^r]*[ln])?|n(?:s?n)*|./g), ({ 0: { length }, index }) =>
    parts.slice(index, index + length),
  ).toReversed();
  // Some programs name a bracket by its look, and it would close before it opens.
  const isMirrored = /^[^([{«]*[)\]}»]/.test(runs.map(([first]) => first!.text).join(''));
  return runs.flatMap((run) => (isMirrored && run.length === 1 ? run.map(mirrored) : run));
}

function mirrored(part: Part): Part {
  const index = brackets.indexOf(part.text);
  return index < 0 ? part : { ...part, text: brackets[index ^ 1]! };
}

/** Signs of notes, and powers, stand smaller and higher than the words that they touch. */
function withRaisedNumbers(pieces: readonly Piece[]): readonly Piece[] {
  return pieces.map((piece, index) => {
    const str = raiseNumbers(piece.str);
    const isRaised =
      str !== piece.str && [pieces[index - 1], pieces[index + 1]].some((beside) => standsAbove(piece, beside));
    return isRaised ? { ...piece, str } : piece;
  });
}

const sizeOf = ({ transform: [a = 0, b = 0] }: Piece) => Math.hypot(a, b);

function standsAbove(piece: Piece, beside: Piece | undefined): boolean {
  if (!beside || beside.str.trim() === '') return false;
  const [, , c = 0, d = 0, x = 0, y = 0] = beside.transform;
  const size = sizeOf(beside);
  const above = ((piece.transform[4]! - x) * c + (piece.transform[5]! - y) * d) / size / size;
  return sizeOf(piece) < 0.9 * size && above > 0.15 && above < 0.8;
}

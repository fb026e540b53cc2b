import type { DrawnPage, DrawnRule, DrawnSign } from '../../../common/pdf-signs.ts';
import { lettersOf, type TextPiece } from '../../../common/pdf-spaces.ts';
import { joinStruck, struck } from './marked-words.ts';

interface Line {
  y: number;
  size: number;
  signs: DrawnSign[];
}

/** The pieces of a page's text, with what was struck out marked, by whoever wrote the paper or on the PDF itself. */
export function markStruck(pieces: readonly TextPiece[], { signs, rules }: DrawnPage): readonly TextPiece[] {
  if (rules.length === 0) return pieces;
  const lines = new Map<number, Line>();
  for (const sign of signs) {
    const { annotation, isInvisible, isVertical, text, way, size, y } = sign;
    if (annotation !== undefined || isInvisible || isVertical || text.trim() === '' || way[0] < 0.99) continue;
    const key = Math.round(y * 2);
    const line = lines.get(key);
    if (line) line.signs.push(sign);
    else lines.set(key, { y, size, signs: [sign] });
  }
  const gone = new Set<DrawnSign>();
  for (const line of lines.values()) for (const rule of rules) for (const sign of struckBy(rule, line)) gone.add(sign);
  if (gone.size === 0) return pieces;
  return pieces.map((piece) => {
    const [, , , , x = 0, y = 0] = piece.transform;
    const line = lines.get(Math.round(y * 2));
    const own = line?.signs
      .filter((sign) => middleOf(sign) > x && middleOf(sign) < x + piece.width)
      .toSorted((one, other) => one.x - other.x);
    return own?.some((sign) => gone.has(sign)) ? { ...piece, str: marked(piece.str, own, gone) } : piece;
  });
}

const middleOf = ({ x, width }: DrawnSign) => x + width / 2;

/** A line through words is as long as they are. Those of tables and forms go on. */
function struckBy({ left, right, y, isAdded }: DrawnRule, line: Line): readonly DrawnSign[] {
  const height = (y - line.y) / line.size;
  // Below underlined words, the line touches the numbers that stand lower, as in "CO₂".
  if (height < 0.22 || height > 0.5) return [];
  const crossed = line.signs.filter((sign) => middleOf(sign) > left && middleOf(sign) < right);
  if (isAdded) return crossed;
  const from = Math.min(...crossed.map(({ x }) => x));
  const to = Math.max(...crossed.map(({ x, width }) => x + width));
  const most = 0.7 * line.size;
  return Math.abs(from - left) < most && Math.abs(to - right) < most ? crossed : [];
}

function marked(text: string, signs: readonly DrawnSign[], gone: ReadonlySet<DrawnSign>): string {
  const read = lettersOf(Array.from(text));
  const drawn = lettersOf(signs.map((sign) => sign.text));
  // Another order or other signs: then the whole of it is marked, or nothing.
  if (read.text !== drawn.text) return signs.every((sign) => gone.has(sign)) ? struck(text) : text;
  const letters = Array.from(text);
  const isGone = new Set(read.owners.filter((_, index) => gone.has(signs[drawn.owners[index]!]!)));
  const parts = letters.map((letter, index) => (isGone.has(index) ? struck(letter) : letter));
  return joinStruck(parts.join(''));
}

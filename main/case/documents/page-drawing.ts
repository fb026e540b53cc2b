import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { Drawing, DrawnPage, DrawnRule, DrawnSign } from '../../../common/pdf-signs.ts';

/** What a PDF page draws, told from the list of its drawing steps. */

/** Outlines with more corners than this are signs or figures; frames and rules have fewer. */
const maxPlainCorners = 60;

/** True when letters or figures were drawn as outlines, which no reader of text finds. */
export function hasOutlines({ fnArray, argsArray }: Drawing): boolean {
  let corners = 0;
  for (const [index, step] of fnArray.entries()) {
    if (step !== OPS.constructPath) continue;
    const [paint, [path]] = argsArray[index] as [number, [ArrayLike<number> | null]];
    // A rectangle takes 13 numbers. What is only cut out isn't seen.
    if (paint !== OPS.endPath && path && path.length > 13) corners += path.length / 4;
  }
  return corners > maxPlainCorners;
}

/** A scanner's program read the page and put its words invisibly on the picture. What it misread nobody sees there. */
export function isReadByScanner({ signs }: DrawnPage): boolean {
  const own = signs.filter(({ text }) => text.trim() !== '');
  return own.filter(({ isInvisible }) => isInvisible).length > own.length / 2;
}

/** What was struck out, by whoever wrote the paper or on the PDF itself. */
export function struckSigns({ signs, rules }: DrawnPage): ReadonlySet<DrawnSign> {
  const struck = new Set<DrawnSign>();
  if (rules.length === 0) return struck;
  const lines = new Map<number, DrawnSign[]>();
  for (const sign of signs) {
    const { isInvisible, text, way, y } = sign;
    if (isInvisible || text.trim() === '' || way[0] < 0.99) continue;
    const place = Math.round(y * 2);
    const line = lines.get(place);
    if (line) line.push(sign);
    else lines.set(place, [sign]);
  }
  for (const line of lines.values()) {
    const { y, size } = line[0]!;
    // Below underlined words, the line touches the numbers that stand lower, as in "CO₂".
    const crossing = rules.filter((rule) => rule.y > y + 0.22 * size && rule.y < y + 0.5 * size);
    if (crossing.length === 0) continue;
    line.sort((one, other) => middleOf(one) - middleOf(other));
    const parts = crossing.flatMap((rule) => struckBy(rule, line)).toSorted(([one], [other]) => one - other);
    let next = 0;
    for (const [from, to] of parts) for (next = Math.max(next, from); next < to; next++) struck.add(line[next]!);
  }
  return struck;
}

const middleOf = ({ x, width }: DrawnSign) => x + width / 2;

/** The first sign that a line goes through, and the one behind its last. */
function struckBy({ left, right, isAdded }: DrawnRule, line: readonly DrawnSign[]): [[number, number]] | [] {
  const [from, to] = [firstBehind(line, left), firstBehind(line, right)];
  const [first, last] = [line[from], line[to - 1]];
  if (!first || !last || from >= to) return [];
  // It is as long as the words are. Lines of tables and forms go on.
  const most = 0.7 * first.size;
  const isOfWords = Math.abs(first.x - left) < most && Math.abs(last.x + last.width - right) < most;
  return isAdded || isOfWords ? [[from, to]] : [];
}

/** By halves: a page may hold thousands of lines, and as many letters in one. */
function firstBehind(line: readonly DrawnSign[], place: number): number {
  let [from, to] = [0, line.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (middleOf(line[middle]!) > place) to = middle;
    else from = middle + 1;
  }
  return from;
}

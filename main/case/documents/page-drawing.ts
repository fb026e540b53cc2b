import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { Drawing, DrawnPage, DrawnSign } from '../../../common/pdf-signs.ts';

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

/**
 * The signs of a page with vertical text, in the order in which they are drawn, a line for each column. Nothing for other
 * pages. The usual way of reading takes many of these signs for such as lie outside of the page.
 */
export function verticalText({ signs }: DrawnPage): string | undefined {
  const own = signs.filter(({ annotation }) => annotation === undefined);
  return own.some(({ isVertical }) => isVertical) ? linesOf(own) : undefined;
}

function linesOf(signs: readonly DrawnSign[]): string {
  let text = '';
  let last: DrawnSign | undefined;
  for (const sign of signs) {
    if (last) {
      const [x, y] = [sign.x - last.x, sign.y - last.y];
      const [a, b] = sign.way;
      const aside = Math.abs(sign.isVertical ? x * a + y * b : y * a - x * b);
      if (aside > sign.size / 2) text += '\n';
      else if (!sign.isVertical && x * a + y * b - last.width > 0.2 * sign.size && !/\s$/.test(text)) text += ' ';
    }
    text += sign.text;
    last = sign;
  }
  return text;
}

/** What stamps, signatures and notes show, by their ids: their words may stand nowhere else. */
export function shownTexts({ signs }: DrawnPage): ReadonlyMap<string, string> {
  const parts = new Map<string, DrawnSign[]>();
  for (const sign of signs) {
    if (sign.annotation === undefined) continue;
    const part = parts.get(sign.annotation);
    if (part) part.push(sign);
    else parts.set(sign.annotation, [sign]);
  }
  return new Map(Array.from(parts, ([id, part]) => [id, linesOf(part).trim()]));
}

/** A scanner's program read the page and put its words invisibly on the picture. What it misread nobody sees there. */
export function isReadByScanner({ signs }: DrawnPage): boolean {
  const own = signs.filter(({ annotation, text }) => annotation === undefined && text.trim() !== '');
  return own.filter(({ isInvisible }) => isInvisible).length > own.length / 2;
}

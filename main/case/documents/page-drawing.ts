import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { type Drawing, type DrawnSign, drawnSigns } from '../../../common/pdf-signs.ts';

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
export function verticalText(drawing: Drawing): string | undefined {
  const signs = drawnSigns(drawing, OPS, () => 0.001);
  if (!signs.some(({ isVertical }) => isVertical)) return undefined;
  let text = '';
  let last: DrawnSign | undefined;
  for (const sign of signs) {
    if (last) {
      const [x, y] = [sign.x - last.x, sign.y - last.y];
      const [a, b] = sign.way;
      const aside = Math.abs(sign.isVertical ? x * a + y * b : y * a - x * b);
      if (aside > sign.size / 2) text += '\n';
    }
    text += sign.text;
    last = sign;
  }
  return text;
}

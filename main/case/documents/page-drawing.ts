import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';

/** What a PDF page draws, told from the list of its drawing steps. */

export interface Drawing {
  fnArray: readonly number[];
  argsArray: readonly unknown[];
}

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

interface Glyph {
  unicode: string;
  /** Only the signs of vertical fonts have it. */
  vmetric?: readonly number[] | null;
}

/**
 * The signs of a page with vertical text, in the order in which they are drawn, a line for each column. Nothing for other
 * pages. The usual way of reading takes many of these signs for such as lie outside of the page.
 */
export function verticalText({ fnArray, argsArray }: Drawing): string | undefined {
  let text = '';
  let hasVertical = false;
  let size = 1;
  /** Where the line begins, and how its own measures relate to the page's. */
  let line = [1, 0, 0, 1, 0, 0];
  let last: { x: number; y: number } | undefined;
  for (const [index, step] of fnArray.entries()) {
    const values = argsArray[index] as readonly unknown[];
    switch (step) {
      case OPS.beginText:
        line = [1, 0, 0, 1, 0, 0];
        break;
      case OPS.setFont:
        size = Math.abs(values[1] as number);
        break;
      case OPS.setTextMatrix:
        line = Array.from(values[0] as ArrayLike<number>);
        break;
      case OPS.moveText: {
        const [x, y] = values as [number, number];
        const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = line;
        line = [a, b, c, d, a * x + c * y + e, b * x + d * y + f];
        break;
      }
      case OPS.nextLine:
        last = undefined;
        break;
      case OPS.showText: {
        const glyphs = (values[0] as readonly (Glyph | number | null)[]).filter((glyph) => typeof glyph === 'object');
        const shown = glyphs.map((glyph) => glyph?.unicode ?? '').join('');
        if (shown === '') break;
        const isVertical = glyphs.some((glyph) => glyph?.vmetric);
        hasVertical ||= isVertical;
        const [, , c = 0, d = 1, x = 0, y = 0] = line;
        const aside = last && Math.abs(isVertical ? x - last.x : y - last.y) / (size * (Math.hypot(c, d) || 1));
        if (text !== '' && (aside === undefined || aside > 0.5)) text += '\n';
        text += shown;
        last = { x, y };
        break;
      }
      default:
    }
  }
  return hasVertical ? text : undefined;
}

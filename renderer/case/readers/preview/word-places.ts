/*
 * Turns the positions of floating drawings in a header or footer into offsets from their
 * paragraph. The sheet's size and margins are read first from the section settings, because an
 * alignment or a distance from an edge only becomes a number with them. The drawings are then
 * reordered by height, changing the given XML in place.
 */
import { beside, partOf, valueOf } from './word-xml.ts';

/** Where pictures lie in a header or a footer. */

/** In the units of drawings, of which 635 are a twentieth of a point. */
interface Sheet {
  width: number;
  height: number;
  margins: Record<'left' | 'right' | 'top' | 'bottom' | 'header', number>;
}

export function sheetOf(text: Element): Sheet | undefined {
  // The first section with a size counts for the whole text; without size or margins there the
  // answer is undefined.
  const section = [...text.getElementsByTagNameNS('*', 'sectPr')].find((one) => partOf(one, 'pgSz'));
  const [size, margins] = ['pgSz', 'pgMar'].map((name) => section && partOf(section, name));
  const measure = (element: Element | undefined, name: string) => Number(valueOf(element, name) ?? 0) * 635;
  const [left, right, top, bottom, header] = ['left', 'right', 'top', 'bottom', 'header'].map((name) =>
    Math.abs(measure(margins, name)),
  ) as [number, number, number, number, number];
  return size && margins
    ? { width: measure(size, 'w'), height: measure(size, 'h'), margins: { left, right, top, bottom, header } }
    : undefined;
}

/** Word measures them from the edge of the sheet, the renderer from their paragraph. */
export function placeDrawings(part: Element, { width, height, margins }: Sheet): void {
  const isHeader = part.localName === 'hdr';
  // The point where the paragraph is taken to begin; it is subtracted from each place on the
  // sheet.
  const paragraph = { x: margins.left, y: isHeader ? margins.header : height - margins.bottom };
  const inner = {
    x: [margins.left, width - margins.left - margins.right],
    y: [margins.top, height - margins.top - margins.bottom],
  } as const;
  const anchors = [...part.getElementsByTagNameNS('*', 'anchor')].filter((anchor) => partOf(anchor, 'wrapNone'));
  for (const anchor of anchors) {
    const extent = partOf(anchor, 'extent');
    for (const [axis, name, side, whole] of [
      ['x', 'positionH', 'cx', width],
      ['y', 'positionV', 'cy', height],
    ] as const) {
      const position = partOf(anchor, name);
      const from = valueOf(position, 'relativeFrom') ?? '';
      if (!position || /^(paragraph|line|character)$/.test(from)) continue;
      const [start, room] = /^(margin|column)$/.test(from) ? inner[axis] : [0, whole];
      // On a sheet 7560310 wide with margins of 914400, the room is 5731510. A picture 914400 wide
      // leaves 4817110 spare, all of it before the picture if right-aligned, half if centred.
      const spare = room - Number(valueOf(extent, side));
      const align = partOf(position, 'align')?.textContent.trim() ?? '';
      const share = /^(right|bottom|outside)$/.test(align) ? 1 : align === 'center' ? 0.5 : 0;
      const offset = Number(partOf(position, 'posOffset')?.textContent ?? 0) + share * spare;
      const placed = beside(position.firstElementChild ?? position, 'posOffset');
      placed.textContent = String(Math.round(start + offset - paragraph[axis]));
      position.replaceChildren(placed);
    }
  }
  // Of those that overlap, the higher one is drawn last.
  const heightOf = (anchor: Element) => Number(valueOf(anchor, 'relativeHeight'));
  for (const anchor of anchors.toSorted((one, other) => heightOf(one) - heightOf(other))) {
    const run = anchor.closest('r');
    // Moving a run that also holds words would carry them to the end of the paragraph.
    const isAlone = Array.from(run?.children ?? []).every(({ localName }) => /^(rPr|drawing)$/.test(localName));
    if (run && isAlone) run.parentElement?.append(run);
  }
}

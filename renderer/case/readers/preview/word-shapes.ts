import { partOf } from './word-xml.ts';

const vml = 'urn:schemas-microsoft-com:vml';
/** In points, where a shape doesn't say it. */
const usualSize = [160, 40];
const unitsOfPoint = 12700;

/**
 * The renderer draws text boxes in their older form only, and none that are grouped. The words of all others move into boxes
 * of that form, one beside the other.
 */
export function drawShapes(root: Element): void {
  const shapes = new Set<Element>();
  for (const text of root.getElementsByTagNameNS('*', 'txbxContent')) {
    const shape = text.closest('AlternateContent') ?? text.closest('pict, drawing');
    if (shape && !isDrawn(shape)) shapes.add(shape);
  }
  for (const shape of shapes) {
    const newest = partOf(shape, 'Choice');
    const source = newest?.querySelector('txbxContent') ? newest : shape;
    const texts = [...source.querySelectorAll('txbxContent')];
    const { namespaceURI, prefix } = texts[0]!;
    const picture = root.ownerDocument.createElementNS(namespaceURI, prefix ? `${prefix}:pict` : 'pict');
    for (const text of texts) picture.append(boxAround(text));
    shape.replaceWith(picture);
  }
}

function isDrawn(shape: Element): boolean {
  const older = shape.localName === 'AlternateContent' ? partOf(shape, 'Fallback') : shape;
  return older?.querySelector('textbox txbxContent') != null && !older.querySelector('group');
}

function boxAround(text: Element): Element {
  const make = (name: string) => text.ownerDocument.createElementNS(vml, `v:${name}`);
  const shape = text.closest('wsp');
  const size = shape?.querySelector('xfrm > ext');
  const [width, height] = ['cx', 'cy'].map(
    (name, index) => Number(size?.getAttribute(name)) / unitsOfPoint || usualSize[index]!,
  );
  const [box, frame, words] = [make('rect'), make('stroke'), make('textbox')];
  const isCentred = text.closest('anchor')?.querySelector('positionH > align')?.textContent.trim() === 'center';
  box.setAttribute('style', `width:${width}pt;height:${height}pt${isCentred ? ';mso-position-horizontal:center' : ''}`);
  words.append(text);
  box.append(words);
  if (shape?.querySelector('spPr > ln > noFill')) return box;
  frame.setAttribute('color', '#8f94a3');
  box.prepend(frame);
  return box;
}

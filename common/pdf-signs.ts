import { type Box, type Matrix, moved, type PathValues, plain, readPath, Surfaces, times } from './pdf-surfaces.ts';
import { isWide } from './pdf-text.ts';

/** Where a PDF page draws each of its signs, told from the list of its drawing steps. */

export interface Drawing {
  fnArray: readonly number[];
  argsArray: readonly unknown[];
}

/** The numbers of the steps, as the reader of PDFs calls them. */
export type StepNumbers = Readonly<
  Record<
    | 'save'
    | 'restore'
    | 'transform'
    | 'paintFormXObjectBegin'
    | 'paintFormXObjectEnd'
    | 'beginText'
    | 'setFont'
    | 'setCharSpacing'
    | 'setWordSpacing'
    | 'setHScale'
    | 'setLeading'
    | 'setLeadingMoveText'
    | 'setTextMatrix'
    | 'moveText'
    | 'nextLine'
    | 'showText'
    | 'setTextRenderingMode'
    | 'setTextRise'
    | 'constructPath'
    | 'fill'
    | 'eoFill'
    | 'fillStroke'
    | 'eoFillStroke'
    | 'clip'
    | 'setLineWidth'
    | 'eoClip'
    | 'setFillRGBColor'
    | 'setFillColorN'
    | 'setFillTransparent'
    | 'setGState'
    | 'beginGroup'
    | 'endGroup'
    | 'beginMarkedContent'
    | 'beginMarkedContentProps'
    | 'endMarkedContent'
    | 'beginAnnotation'
    | 'endAnnotation',
    number
  >
>;

export interface DrawnSign {
  text: string;
  /** Where it begins on the page. */
  x: number;
  y: number;
  width: number;
  /** Which way its line runs, and how large its type is. Lines of vertical text run down the page. */
  way: readonly [number, number];
  size: number;
  /** Neither filled nor outlined, as the words are that a scanner's program puts on a picture of them. */
  isInvisible: boolean;
  /** Nothing for letters that are more than filled. */
  colour: string | undefined;
  /** The stamp, note or field that it belongs to. */
  annotation: string | undefined;
}

/** A thin line along the page, such as one through or below words. */
export interface DrawnRule {
  left: number;
  right: number;
  y: number;
  /** Somebody drew it on the finished page. */
  isAdded: boolean;
}

export interface DrawnPage {
  /** What people see of the page itself, in the order in which it is drawn. */
  signs: DrawnSign[];
  /** What they see of stamps, notes and fields, by their ids. */
  added: ReadonlyMap<string, DrawnSign[]>;
  rules: DrawnRule[];
  /** How much of the page is left to pictures that aren't among its steps. */
  pictureArea: number;
}

/** What the reader of PDFs tells of a page, once its steps are known. */
interface PageFacts {
  /** Its left, lower, right and upper edge. */
  view: readonly number[];
  commonObjs: { get: (font: string) => unknown };
}

interface Glyph {
  unicode: string;
  width: number;
  isSpace: boolean;
  /** Only the signs of vertical fonts have it: the way to the next one, and the place from which the sign is drawn. */
  vmetric?: readonly [number, number, number] | null;
}

interface PdfFont {
  fontMatrix: readonly number[];
  vertical: boolean;
  /** Its signs are drawings. */
  isType3Font: boolean;
}

interface Font {
  /** In which unit it gives the widths of its signs. */
  unit: number;
  isVertical: boolean;
  /** The signs of a font whose letters are drawings. */
  drawings: DrawnSign[] | undefined;
}

/** As thick as a line through the largest usual letters. */
const thickestRule = 2.5;

/** A line that somebody drew by hand isn't straight. */
const highestWave = 6;

const isRule = ({ left, right, lower, upper }: Box) => upper - lower < thickestRule && right - left > thickestRule;
const isWave = ({ left, right, lower, upper }: Box) =>
  upper - lower < highestWave && right - left > 4 * (upper - lower);

/** `isShown` tells whether a layer is switched on. */
export function readDrawing(
  { fnArray, argsArray }: Drawing,
  steps: StepNumbers,
  { view, commonObjs }: PageFacts,
  isShown: (layer: unknown) => boolean,
): DrawnPage {
  const [leftEdge = 0, lowerEdge = 0, rightEdge = 0, upperEdge = 0] = view;
  const signs: DrawnSign[] = [];
  const rules: DrawnRule[] = [];
  const fonts = new Map<string, Font>();
  const fontOf = (name: string): Font => {
    let font = fonts.get(name);
    if (!font) {
      const { fontMatrix, vertical, isType3Font } = commonObjs.get(name) as Partial<PdfFont>;
      const unit = fontMatrix?.[0] ?? 0.001;
      fonts.set(name, (font = { unit, isVertical: vertical === true, drawings: isType3Font ? [] : undefined }));
    }
    return font;
  };
  let annotation: string | undefined;
  let state = {
    page: plain,
    size: 1,
    font: { unit: 0.001, isVertical: false, drawings: undefined } as Font,
    letterSpacing: 0,
    wordSpacing: 0,
    stretch: 1,
    rise: 0,
    leading: 0,
    isInvisible: false,
    isFilled: true,
    /** What had been drawn when this state began. */
    drawnBefore: 0,
  };
  let drawn = 0;
  let pictureArea = 0;
  const saved: (typeof state)[] = [];
  const surfaces = new Surfaces(steps, isShown);
  let line = plain;
  let place = plain;
  const move = (x: number, y: number) => {
    line = place = moved(line, x, y);
  };
  const show = (glyphs: readonly (Glyph | number | null)[]) => {
    const { size, font, stretch, isInvisible } = state;
    const [a, b, c, d, left, lower] = times(state.page, moved(place, 0, state.rise));
    const [along, up] = [Math.hypot(a, b) || 1, Math.hypot(c, d) || 1];
    const height = Math.abs(size) * up;
    // Some pages are drawn upside down and their letters turned back by a size below nothing.
    const turn = size * stretch < 0 ? -1 : 1;
    const across = [(turn * a) / along, (turn * b) / along] as const;
    const down = [-c / up, -d / up] as const;
    const colour = state.isFilled ? surfaces.colour : undefined;
    const isSeen = !surfaces.isHidden;
    const add = (text: string, x: number, y: number, width: number, way: readonly [number, number]) => {
      if (!isSeen || x > rightEdge || x + width < leftEdge || y > upperEdge || y < lowerEdge) return;
      const sign = { text, x, y, width, way, size: height, isInvisible, colour, annotation };
      signs.push(sign);
      font.drawings?.push(sign);
    };
    /** How far the text has come, along its line and down its column. */
    let [gone, sunk] = [0, 0];
    for (const glyph of glyphs) {
      if (glyph === null) continue;
      if (typeof glyph === 'number') {
        if (font.isVertical) sunk += (glyph / 1000) * size;
        else gone -= (glyph / 1000) * size * stretch;
        continue;
      }
      const { unicode, vmetric } = glyph;
      const spacing = state.letterSpacing + (glyph.isSpace ? state.wordSpacing : 0);
      const width = glyph.width * font.unit * size * stretch;
      const [x, y] = [left + a * gone - c * sunk, lower + b * gone - d * sunk];
      if (!vmetric) {
        add(unicode, x, y, Math.abs(width) * along, across);
        gone += width + spacing * stretch;
        continue;
      }
      const [next, aside, above] = vmetric.map((value) => value * font.unit * size) as [number, number, number];
      // Whole letters are set in vertical fonts, sign by sign along their lines.
      if (glyphs.length === 1 && !isWide(unicode))
        add(unicode, x - a * aside - c * above, y - b * aside - d * above, Math.abs(width) * along, across);
      else {
        // The middle of a sign is on the line, which runs below letters.
        const aside = middleOfSign * height;
        add(unicode, x + down[1] * aside, y - down[0] * aside, Math.abs(next) * up, down);
      }
      sunk -= next + spacing;
    }
    place = moved(place, gone, -sunk);
  };

  for (const [index, step] of fnArray.entries()) {
    const values = argsArray[index] as readonly never[];
    const [first = 0, second = 0]: readonly number[] = values ?? [];
    switch (step) {
      case steps.save:
        saved.push({ ...state });
        state.drawnBefore = drawn;
        break;
      case steps.restore:
        // A place was made ready on the page, and nothing put there.
        if (state.drawnBefore === drawn) {
          const [a, b, c, d] = state.page;
          pictureArea += Math.abs(a * d - b * c);
          surfaces.layPicture(state.page);
          drawn++;
        }
        state = saved.pop() ?? state;
        break;
      case steps.paintFormXObjectEnd:
        state = saved.pop() ?? state;
        break;
      case steps.transform:
        state.page = times(state.page, values as unknown as Matrix);
        break;
      case steps.paintFormXObjectBegin:
        saved.push({ ...state });
        if (values[0]) state.page = times(state.page, values[0]);
        break;
      case steps.beginAnnotation:
        saved.push({ ...state });
        annotation = values[0] as unknown as string;
        // Each begins with the page as it is.
        state.page = times(values[2]! as Matrix, (values[3] ?? plain) as Matrix);
        state.isInvisible = false;
        break;
      case steps.endAnnotation:
        annotation = undefined;
        state = saved.pop() ?? state;
        break;
      case steps.constructPath: {
        drawn++;
        const path = readPath(values as unknown as PathValues, state.page);
        surfaces.layPath(first, path, signs.length);
        const isAdded = annotation !== undefined;
        const isPen = first !== steps.fill && first !== steps.eoFill;
        // One that marks words draws lines as high as these are.
        if (isPen && surfaces.lineWidth(state.page) > thickestRule) break;
        const lines = isAdded && isPen && isWave(path.whole) ? [path.whole] : path.shapes.filter(isRule);
        for (const { left, right, lower, upper } of lines) rules.push({ left, right, y: (lower + upper) / 2, isAdded });
        break;
      }
      case steps.setTextRenderingMode:
        state.isInvisible = first === 3;
        state.isFilled = first === 0;
        break;
      case steps.beginText:
        line = place = plain;
        break;
      case steps.setFont:
        Object.assign(state, { font: fontOf(values[0]!), size: second });
        break;
      case steps.setCharSpacing:
        state.letterSpacing = first;
        break;
      case steps.setWordSpacing:
        state.wordSpacing = first;
        break;
      case steps.setHScale:
        state.stretch = first / 100;
        break;
      case steps.setTextRise:
        state.rise = first;
        break;
      case steps.setLeading:
        state.leading = first;
        break;
      case steps.setTextMatrix:
        line = place = Array.from(values[0]!) as unknown as Matrix;
        break;
      case steps.setLeadingMoveText:
        state.leading = -second;
        move(first, second);
        break;
      case steps.moveText:
        move(first, second);
        break;
      case steps.nextLine:
        move(0, -state.leading);
        break;
      case steps.showText:
        drawn++;
        show(values[0]!);
        break;
      default:
    }
    surfaces.follow(step, values, state.page);
  }
  for (const { drawings } of fonts.values()) if (drawings) takeSizeOfDrawings(drawings);
  const unseen = surfaces.unseen(signs);
  const own: DrawnSign[] = [];
  const added = new Map<string, DrawnSign[]>();
  for (const sign of signs) {
    if (unseen.has(sign)) continue;
    const part = sign.annotation === undefined ? own : added.get(sign.annotation);
    if (part) part.push(sign);
    else added.set(sign.annotation!, [sign]);
  }
  return { signs: own, added, rules, pictureArea };
}

/** Where a Chinese sign has its middle, above the line of letters. */
const middleOfSign = 0.38;

/** Such a font may be set in 58 points for letters of 9, or in a tenth of one. Letters are half as wide as their type is high. */
function takeSizeOfDrawings(signs: readonly DrawnSign[]): void {
  const width = signs.reduce((sum, sign) => sum + sign.width / (sign.size || 1), 0) / signs.length;
  if (width === 0 || (width > 0.25 && width < 1.2)) return;
  for (const sign of signs) sign.size *= 2 * width;
}

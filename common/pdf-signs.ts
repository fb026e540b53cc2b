import {
  type Box,
  boxAround,
  longestPath,
  type Matrix,
  type PathValues,
  plain,
  shapesOf,
  Surfaces,
  times,
} from './pdf-surfaces.ts';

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

/** Places are those of the page. Vertical signs have no width, as they follow each other downwards. */
export interface DrawnSign {
  text: string;
  x: number;
  y: number;
  width: number;
  /** Which way its line runs, and how large its type is. */
  way: readonly [number, number];
  size: number;
  isVertical: boolean;
  /** Neither filled nor outlined, as the words are that a scanner's program puts on a picture of them. */
  isInvisible: boolean;
  /** Covered by something, of the colour of its ground, or on a layer that is switched off. */
  isUnseen: boolean;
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
  signs: DrawnSign[];
  rules: DrawnRule[];
  /** How much of the page is left to pictures that aren't among its steps. */
  pictureArea: number;
}

interface Glyph {
  unicode: string;
  width: number;
  isSpace: boolean;
  /** Only the signs of vertical fonts have it. */
  vmetric?: readonly number[] | null;
}

/** As thick as a line through the largest usual letters. */
const thickestRule = 2.5;

/** A line that somebody drew by hand isn't straight. */
const highestWave = 6;

const isRule = ({ left, right, lower, upper }: Box) => upper - lower < thickestRule && right - left > thickestRule;
const isWave = ({ left, right, lower, upper }: Box) =>
  upper - lower < highestWave && right - left > 4 * (upper - lower);

/** `unitOf` tells in which unit a font gives the widths of its signs, `isShown` whether a layer is switched on. */
export function readDrawing(
  { fnArray, argsArray }: Drawing,
  steps: StepNumbers,
  unitOf: (font: string) => number,
  isShown: (layer: unknown) => boolean,
): DrawnPage {
  const signs: DrawnSign[] = [];
  const rules: DrawnRule[] = [];
  let annotation: string | undefined;
  let state = {
    page: plain,
    size: 1,
    unit: 0.001,
    letterSpacing: 0,
    wordSpacing: 0,
    stretch: 1,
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
    line = times(line, [1, 0, 0, 1, x, y]);
    place = line;
  };
  const show = (glyph: Glyph) => {
    const { size, unit, letterSpacing, wordSpacing, stretch } = state;
    const isVertical = Boolean(glyph.vmetric);
    const [a, b, c, d, x, y] = times(state.page, place);
    const along = Math.hypot(a, b) || 1;
    const width = isVertical ? 0 : glyph.width * unit * size * stretch;
    const height = Math.abs(size) * (Math.hypot(c, d) || 1);
    const way = [a / along, b / along] as const;
    const { isInvisible } = state;
    const colour = state.isFilled ? surfaces.colour : undefined;
    const looks = { way, size: height, isVertical, isInvisible, isUnseen: surfaces.isHidden, colour, annotation };
    signs.push({ text: glyph.unicode, x, y, width: width * along, ...looks });
    const spacing = (letterSpacing + (glyph.isSpace ? wordSpacing : 0)) * stretch;
    if (!isVertical) place = times(place, [1, 0, 0, 1, width + spacing, 0]);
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
        const [paint, [path], edges] = values as unknown as PathValues;
        if (!path || path.length > longestPath) break;
        const isAdded = annotation !== undefined;
        const isPen = paint !== steps.fill && paint !== steps.eoFill;
        // One that marks words draws lines as high as these are.
        if (isPen && surfaces.lineWidth(state.page) > thickestRule) break;
        const whole = boxAround(edges, state.page);
        const lines = isAdded && isPen && isWave(whole) ? [whole] : shapesOf(path, state.page).shapes.filter(isRule);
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
        Object.assign(state, { unit: unitOf(values[0]!), size: second });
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
        for (const shown of values[0]! as readonly (Glyph | number | null)[]) {
          if (typeof shown === 'number')
            place = times(place, [1, 0, 0, 1, (-shown / 1000) * state.size * state.stretch, 0]);
          else if (shown) show(shown);
        }
        break;
      default:
    }
    surfaces.follow(step, values, state.page, signs.length);
  }
  for (const sign of surfaces.unseen(signs)) sign.isUnseen = true;
  return { signs, rules, pictureArea };
}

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
    | 'showText',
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
}

interface Glyph {
  unicode: string;
  width: number;
  isSpace: boolean;
  /** Only the signs of vertical fonts have it. */
  vmetric?: readonly number[] | null;
}

type Matrix = readonly [number, number, number, number, number, number];
const plain: Matrix = [1, 0, 0, 1, 0, 0];

function times([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix {
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f];
}

/** `unitOf` tells in which unit a font gives the widths of its signs. */
export function drawnSigns(
  { fnArray, argsArray }: Drawing,
  steps: StepNumbers,
  unitOf: (font: string) => number,
): DrawnSign[] {
  const signs: DrawnSign[] = [];
  let state = { page: plain, size: 1, unit: 0.001, letterSpacing: 0, wordSpacing: 0, stretch: 1, leading: 0 };
  const saved: (typeof state)[] = [];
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
    signs.push({ text: glyph.unicode, x, y, width: width * along, way, size: height, isVertical });
    const spacing = (letterSpacing + (glyph.isSpace ? wordSpacing : 0)) * stretch;
    if (!isVertical) place = times(place, [1, 0, 0, 1, width + spacing, 0]);
  };

  for (const [index, step] of fnArray.entries()) {
    const values = argsArray[index] as readonly never[];
    const [first = 0, second = 0]: readonly number[] = values ?? [];
    switch (step) {
      case steps.save:
        saved.push({ ...state });
        break;
      case steps.restore:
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
        for (const shown of values[0]! as readonly (Glyph | number | null)[]) {
          if (typeof shown === 'number')
            place = times(place, [1, 0, 0, 1, (-shown / 1000) * state.size * state.stretch, 0]);
          else if (shown) show(shown);
        }
        break;
      default:
    }
  }
  return signs;
}

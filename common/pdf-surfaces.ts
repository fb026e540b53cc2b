import type { DrawnSign, StepNumbers } from './pdf-signs.ts';
import { SignPlaces } from './sign-places.ts';

/** What a PDF page paints over its signs: nobody sees a sum below a white box, or a name below a black one. */

export type Matrix = readonly [number, number, number, number, number, number];
export const plain: Matrix = [1, 0, 0, 1, 0, 0];

export function times([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix {
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f];
}

/** The same, from another place on. */
export const moved = ([a, b, c, d, e, f]: Matrix, x: number, y: number): Matrix => [
  a,
  b,
  c,
  d,
  a * x + c * y + e,
  b * x + d * y + f,
];

export interface Box {
  left: number;
  right: number;
  lower: number;
  upper: number;
}

/** How a path is painted, its steps, and its left, lower, right and upper edge. */
export type PathValues = readonly [number, readonly (ArrayLike<number> | null)[], ArrayLike<number> | null];

export interface Path {
  whole: Box;
  /** Its parts up to the first one with curves. */
  shapes: readonly Box[];
  /** It is nothing but one upright box. */
  isBox: boolean;
}

/** Drawings have longer ones; the lines of a table may come in one. */
const longestPath = 20_000;

export function readPath([, [path], edges]: PathValues, page: Matrix): Path {
  const whole = boxAround(edges ?? [], page);
  const shapes: Box[] = [];
  if (!path || path.length > longestPath) return { whole, shapes, isBox: false };
  const [a, b, c, d, e, f] = page;
  const corners: number[] = [];
  for (let index = 0; index < path.length; index += 3) {
    // The numbers of steps are those of moving, lines, curves of two kinds, and of closing.
    while (path[index] === 4) index++;
    if (index >= path.length) break;
    const step = path[index]!;
    // Nothing is known of curves.
    if (step !== 0 && step !== 1) return { whole, shapes: shapes.slice(0, -1), isBox: false };
    const [along, above] = [path[index + 1]!, path[index + 2]!];
    const [x, y] = [a * along + c * above + e, b * along + d * above + f];
    if (corners.length <= 10) corners.push(x, y);
    const shape = shapes.at(-1);
    if (step === 0) shapes.push({ left: x, right: x, lower: y, upper: y });
    else if (shape) {
      if (x < shape.left) shape.left = x;
      if (x > shape.right) shape.right = x;
      if (y < shape.lower) shape.lower = y;
      if (y > shape.upper) shape.upper = y;
    }
  }
  return { whole, shapes, isBox: shapes.length === 1 && isUpright(corners) };
}

/** The box around what is given as its left, lower, right and upper edge. */
function boxAround(edges: ArrayLike<number>, [a, b, c, d, e, f]: Matrix): Box {
  const { 0: left = 0, 1: lower = 0, 2: right = 0, 3: upper = 0 } = edges;
  const [x, y] = [a * left + c * lower + e, b * left + d * lower + f];
  const [width, height] = [right - left, upper - lower];
  return {
    left: x + Math.min(a * width, 0) + Math.min(c * height, 0),
    right: x + Math.max(a * width, 0) + Math.max(c * height, 0),
    lower: y + Math.min(b * width, 0) + Math.min(d * height, 0),
    upper: y + Math.max(b * width, 0) + Math.max(d * height, 0),
  };
}

/** Four corners, each of them above or beside the next one. The fifth may close it. */
function isUpright(corners: readonly number[]): boolean {
  if (corners.length < 8 || corners.length > 10) return false;
  const isSame = (one: number, other: number) => Math.abs(corners[one % 8]! - corners[other % 8]!) < 0.1;
  const isAbove = isSame(0, 2);
  return [0, 2, 4, 6].every((from) => {
    const goesUp = isAbove === (from % 4 === 0);
    return isSame(from, from + 2) === goesUp && (goesUp || isSame(from + 1, from + 3));
  });
}

function common(one: Box, other: Box): Box {
  return {
    left: Math.max(one.left, other.left),
    right: Math.min(one.right, other.right),
    lower: Math.max(one.lower, other.lower),
    upper: Math.min(one.upper, other.upper),
  };
}

interface Surface extends Box {
  /** Nothing where something shows through, or where its form isn't known. */
  colour: string | undefined;
  /** How many signs were drawn before it. */
  place: number;
  /** Those from this one on were laid on it. */
  picture: number;
}

interface Look {
  colour: string | undefined;
  lineWidth: number;
  /** What lets something through: its strength, the way in which it mixes, a mask. */
  sheer: Readonly<Record<string, boolean>>;
  /** It is a part of something that does, or was cut out with scissors. */
  isUnsure: boolean;
  clip: Box;
}

const everywhere: Box = { left: -Infinity, right: Infinity, lower: -Infinity, upper: Infinity };
const usualLook: Look = { colour: '#000000', lineWidth: 1, sheer: {}, isUnsure: false, clip: everywhere };
const isFull: Readonly<Record<string, unknown>> = { ca: 1, BM: 'source-over', SMask: false };

/** Lines, through words for instance, hide nothing. */
const thinnest = 1;

/** Pages with more of them are drawings. */
const mostSurfaces = 5000;

export class Surfaces {
  private readonly steps: StepNumbers;
  private readonly isShown: (layer: unknown) => boolean;
  private readonly surfaces: Surface[] = [];
  /** The left, right, lower and upper edge of each. */
  private readonly pictures: number[] = [];
  private readonly saved: Look[] = [];
  /** For each marked part that has begun, whether it belongs to a layer that is switched off. */
  private readonly hidden: boolean[] = [];
  private look = usualLook;
  private willCut = false;

  constructor(steps: StepNumbers, isShown: (layer: unknown) => boolean) {
    this.steps = steps;
    this.isShown = isShown;
  }

  get isHidden(): boolean {
    return this.hidden.at(-1) === true;
  }

  get colour(): string | undefined {
    return this.look.colour;
  }

  lineWidth([a, b, c, d]: Matrix): number {
    return this.look.lineWidth * Math.sqrt(Math.abs(a * d - b * c));
  }

  /** To be told of each step that changes how the next ones look, and of the page's places as they are then. */
  follow(step: number, values: readonly unknown[], page: Matrix): void {
    const { steps, look } = this;
    const change = (changes: Partial<Look>) => void (this.look = { ...look, ...changes });
    switch (step) {
      case steps.save:
        this.saved.push(look);
        break;
      case steps.paintFormXObjectBegin:
        this.saved.push(look);
        this.cut(values[1], page);
        break;
      case steps.beginAnnotation:
        this.saved.push(look);
        this.look = usualLook;
        this.cut(values[1], plain);
        break;
      case steps.beginGroup: {
        const { matrix, bbox, smask } = values[0] as { matrix?: Matrix; bbox?: unknown; smask?: unknown };
        this.saved.push(look);
        change({ sheer: {}, isUnsure: isUnsure(look) || Boolean(smask) });
        this.cut(bbox, matrix ? times(page, matrix) : page);
        break;
      }
      case steps.restore:
      case steps.paintFormXObjectEnd:
      case steps.endGroup:
      case steps.endAnnotation:
        this.look = this.saved.pop() ?? look;
        break;
      case steps.beginMarkedContent:
        this.hidden.push(this.isHidden);
        break;
      case steps.beginMarkedContentProps:
        this.hidden.push(this.isHidden || (values[0] === 'OC' && !this.isShown(values[1])));
        break;
      case steps.endMarkedContent:
        this.hidden.pop();
        break;
      case steps.setLineWidth:
        change({ lineWidth: Number(values[0]) });
        break;
      case steps.setFillRGBColor:
        change({ colour: String(values[0]) });
        break;
      case steps.setFillColorN:
      case steps.setFillTransparent:
        change({ colour: undefined });
        break;
      case steps.setGState: {
        const settings = values[0] as readonly [string, unknown][];
        const mixing = settings
          .filter(([name]) => name in isFull)
          .map(([name, value]) => [name, value !== isFull[name]]);
        const width = settings.find(([name]) => name === 'LW')?.[1] ?? look.lineWidth;
        change({ sheer: { ...look.sheer, ...Object.fromEntries(mixing) }, lineWidth: Number(width) });
        break;
      }
      case steps.clip:
      case steps.eoClip:
        this.willCut = true;
        break;
      default:
    }
  }

  /** What was painted, and how. */
  layPath(paint: number, { whole, isBox }: Path, place: number): void {
    const { steps, look } = this;
    const box = common(look.clip, whole);
    const isFilled = [steps.fill, steps.eoFill, steps.fillStroke, steps.eoFillStroke].includes(paint);
    if (isFilled && !this.isHidden && !this.isDrawing && box.upper - box.lower > thinnest) {
      const colour = isBox && !isUnsure(look) ? look.colour : undefined;
      this.surfaces.push({ ...box, colour, place, picture: this.pictures.length });
    }
    if (this.willCut) this.look = { ...look, clip: box, isUnsure: look.isUnsure || !isBox };
    this.willCut = false;
  }

  layPicture(page: Matrix): void {
    const { left, right, lower, upper } = boxAround([0, 0, 1, 1], page);
    this.pictures.push(left, right, lower, upper);
  }

  /**
   * What a picture lies on isn't seen, and it may show the words below: those that were recognised in it, for instance. Many
   * scans come in strips.
   */
  private isBelowPictures({ left, right, lower, upper, picture }: Surface): boolean {
    const { pictures } = this;
    let area = 0;
    for (let index = picture; index < pictures.length; index += 4) {
      const width = Math.min(right, pictures[index + 1]!) - Math.max(left, pictures[index]!);
      const height = Math.min(upper, pictures[index + 3]!) - Math.max(lower, pictures[index + 2]!);
      if (width > 0 && height > 0) area += width * height;
    }
    return area > ((right - left) * (upper - lower)) / 2;
  }

  /** Nothing is told of its surfaces. */
  private get isDrawing(): boolean {
    return this.surfaces.length > mostSurfaces;
  }

  private cut(box: unknown, page: Matrix): void {
    if (!box) return;
    this.look = { ...this.look, clip: common(this.look.clip, boxAround(box as ArrayLike<number>, page)) };
  }

  /** The signs that nobody sees. */
  unseen(signs: readonly DrawnSign[]): ReadonlySet<DrawnSign> {
    const gone = new Set<DrawnSign>();
    if (this.surfaces.length === 0 || this.isDrawing) return gone;
    for (const surface of this.surfaces) if (this.isBelowPictures(surface)) surface.colour = undefined;
    const bandOf = bandsOf(this.surfaces, signs);
    const runs: number[][] = [];
    let isRun = false;
    for (const [index, sign] of signs.entries()) {
      const isGone = isBelow(sign, index, bandOf);
      if (isGone && isRun) runs.at(-1)!.push(index);
      else if (isGone) runs.push([index]);
      if (isGone) gone.add(sign);
      isRun = isGone;
    }
    if (gone.size === 0) return gone;
    // Some programs paint the answers of a form anew, behind all others. They are read where they were written.
    const seen = new SignPlaces(signs);
    for (const [index, sign] of signs.entries()) if (!gone.has(sign)) seen.add(index);
    for (const run of runs) {
      const again = run.map((index) => seen.find(index));
      if (again.includes(-1)) continue;
      for (const index of run) gone.delete(signs[index]!);
      for (const index of again) gone.add(signs[index]!);
    }
    return gone;
  }
}

const isUnsure = ({ isUnsure, sheer }: Look) => isUnsure || Object.values(sheer).some(Boolean);

/** White words may stand on a picture, which isn't always among the steps. */
const isDark = (colour: string) =>
  (colour.match(/[\da-f]{2}/gi) ?? []).every((part) => Number.parseInt(part, 16) < 128);

/** Surfaces at one height of the page, in the order in which they are drawn, with their four edges as plain numbers. */
interface Band {
  surfaces: Surface[];
  edges: Float64Array;
}

const bandCount = 64;

/** Tables have hundreds of cells and thousands of signs: each is only compared with what lies at its height. */
function bandsOf(surfaces: readonly Surface[], signs: readonly DrawnSign[]): (y: number) => Band {
  const least = signs.reduce((least, { y }) => Math.min(least, y), Infinity);
  const most = signs.reduce((most, { y }) => Math.max(most, y), -Infinity);
  const placeOf = (y: number) =>
    Math.max(0, Math.min(bandCount - 1, Math.floor(((y - least) / (most - least || 1)) * bandCount)));
  const bands = Array.from({ length: bandCount }, (): Surface[] => []);
  for (const surface of surfaces)
    for (let band = placeOf(surface.lower); band <= placeOf(surface.upper); band++) bands[band]!.push(surface);
  const ready = bands.map((held) => ({
    surfaces: held,
    edges: Float64Array.from(held.flatMap(({ left, right, lower, upper }) => [left, right, lower, upper])),
  }));
  return (y) => ready[placeOf(y)]!;
}

/** Whether a sign has the colour of what it lies on, or lies below something. A line through a word hides nothing. */
function isBelow(sign: DrawnSign, place: number, bandAt: (y: number) => Band): boolean {
  const {
    x,
    y,
    width,
    way: [a, b],
    size,
    colour,
  } = sign;
  const [across, up] = [x + (a * width) / 2, y + (b * width) / 2];
  const [low, high] = [0.1 * size, 0.5 * size];
  const [left, right] = b > 0 ? [across - b * high, across - b * low] : [across - b * low, across - b * high];
  const [lower, upper] = a > 0 ? [up + a * low, up + a * high] : [up + a * high, up + a * low];
  const { surfaces, edges } = bandAt(lower);
  for (let index = surfaces.length - 1; index >= 0; index--) {
    const from = 4 * index;
    if (edges[from]! >= left || edges[from + 1]! <= right) continue;
    if (edges[from + 2]! >= lower || edges[from + 3]! <= upper) continue;
    const surface = surfaces[index]!;
    if (surface.place <= place) return colour !== undefined && colour === surface.colour && isDark(colour);
    if (surface.colour !== undefined) return true;
  }
  return false;
}

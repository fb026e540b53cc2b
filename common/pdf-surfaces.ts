import type { DrawnSign, StepNumbers } from './pdf-signs.ts';
import { SignPlaces } from './sign-places.ts';

/** What a PDF page paints over its signs: nobody sees a sum below a white box, or a name below a black one. */

export type Matrix = readonly [number, number, number, number, number, number];
export const plain: Matrix = [1, 0, 0, 1, 0, 0];

export function times([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix {
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f];
}

/** Drawings have longer ones; the lines of a table may come in one. */
export const longestPath = 20_000;

export interface Box {
  left: number;
  right: number;
  lower: number;
  upper: number;
}

type Corners = readonly (readonly [number, number])[];

/** The parts of a path up to the first one with curves, and whether it is nothing but one upright box. */
export function shapesOf(path: ArrayLike<number>, page: Matrix): { shapes: readonly Box[]; isBox: boolean } {
  const shapes: (readonly [number, number])[][] = [];
  // The numbers of steps are those of moving, lines, curves of two kinds, and of closing.
  const numbersOf = [2, 2, 6, 4, 0];
  for (let index = 0; index < path.length;) {
    const step = path[index]!;
    const count = numbersOf[step];
    // Nothing else is known.
    if (count === undefined || count > 2) return { shapes: shapes.slice(0, -1).map(boxOf), isBox: false };
    if (step === 0) shapes.push([]);
    if (count > 0) shapes.at(-1)?.push(placeOn(page, path[index + 1]!, path[index + 2]!));
    index += 1 + count;
  }
  const [first, ...others] = shapes;
  return { shapes: shapes.map(boxOf), isBox: first !== undefined && others.length === 0 && isUpright(first) };
}

function placeOn(page: Matrix, x: number, y: number): readonly [number, number] {
  const [, , , , across, up] = times(page, [1, 0, 0, 1, x, y]);
  return [across, up];
}

function boxOf(corners: Corners): Box {
  const [across, up] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  return { left: Math.min(...across), right: Math.max(...across), lower: Math.min(...up), upper: Math.max(...up) };
}

/** The box around what is given as its left, lower, right and upper edge. */
export function boxAround(edges: ArrayLike<number>, page: Matrix): Box {
  const [left = 0, lower = 0, right = 0, upper = 0] = Array.from(edges);
  const corners = [left, right].flatMap((x) => [lower, upper].map((y) => placeOn(page, x, y)));
  return boxOf(corners);
}

/** Four corners, each of them above or beside the next one. */
function isUpright(corners: Corners): boolean {
  const isSame = (one: number, other: number) => Math.abs(one - other) < 0.1;
  const sides = corners.slice(0, 4).map(([x, y], index, all) => {
    const [right, up] = all[(index + 1) % 4] ?? [NaN, NaN];
    return isSame(x, right) ? 'up' : isSame(y, up) ? 'along' : '';
  });
  return corners.length <= 5 && /^(up,along|along,up),\1$/.test(sides.join());
}

function common(one: Box, other: Box): Box {
  return {
    left: Math.max(one.left, other.left),
    right: Math.min(one.right, other.right),
    lower: Math.max(one.lower, other.lower),
    upper: Math.min(one.upper, other.upper),
  };
}

function areaOf({ left, right, lower, upper }: Box): number {
  return Math.max(0, right - left) * Math.max(0, upper - lower);
}

/** How a path is painted, its steps, and what it lies within. */
export type PathValues = readonly [number, readonly (ArrayLike<number> | null)[], ArrayLike<number>];

interface Surface extends Box {
  /** Nothing where something shows through, or where its form isn't known. */
  colour: string | undefined;
  /** How many signs were drawn before it. */
  place: number;
  /** How much of it lies below pictures. */
  pictureArea: number;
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

  /** To be told of each step, of the page's places as they are then, and how many signs have been drawn. */
  follow(step: number, values: readonly unknown[], page: Matrix, place: number): void {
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
      case steps.constructPath: {
        const [paint, [path], edges] = values as unknown as PathValues;
        const isBox = path !== null && path !== undefined && path.length < longestPath && shapesOf(path, page).isBox;
        const box = common(look.clip, boxAround(edges ?? [], page));
        const isFilled = [steps.fill, steps.eoFill, steps.fillStroke, steps.eoFillStroke].includes(paint);
        if (isFilled && !this.isHidden && box.upper - box.lower > thinnest)
          this.surfaces.push({
            ...box,
            colour: isBox && !isUnsure(look) ? look.colour : undefined,
            place,
            pictureArea: 0,
          });
        if (this.willCut) change({ clip: box, isUnsure: look.isUnsure || !isBox });
        this.willCut = false;
        break;
      }
      default:
    }
  }

  /**
   * What a picture lies on isn't seen, and it may show the words below: those that were recognised in it, for instance. Many
   * scans come in strips.
   */
  layPicture(page: Matrix): void {
    const picture = boxAround([0, 0, 1, 1], page);
    for (const surface of this.surfaces) {
      surface.pictureArea += areaOf(common(surface, picture));
      if (surface.pictureArea > areaOf(surface) / 2) surface.colour = undefined;
    }
  }

  private cut(box: unknown, page: Matrix): void {
    if (!box) return;
    this.look = { ...this.look, clip: common(this.look.clip, boxAround(box as ArrayLike<number>, page)) };
  }

  /** The signs that nobody sees. */
  unseen(signs: readonly DrawnSign[]): ReadonlySet<DrawnSign> {
    const gone = new Set<DrawnSign>();
    if (this.surfaces.length === 0 || this.surfaces.length > mostSurfaces) return gone;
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

/** Tables have thousands of cells, and pages thousands of signs: each is only compared with what lies at its height. */
function bandsOf(surfaces: readonly Surface[], signs: readonly DrawnSign[]): (y: number) => readonly Surface[] {
  const least = signs.reduce((least, { y }) => Math.min(least, y), Infinity);
  const most = signs.reduce((most, { y }) => Math.max(most, y), -Infinity);
  const place = (y: number) =>
    Math.max(0, Math.min(bandCount - 1, Math.floor(((y - least) / (most - least || 1)) * bandCount)));
  const bands = Array.from({ length: bandCount }, (): Surface[] => []);
  for (const surface of surfaces)
    for (let band = place(surface.lower); band <= place(surface.upper); band++) bands[band]!.push(surface);
  return (y) => bands[place(y)]!;
}

const bandCount = 64;

/** Whether a sign has the colour of what it lies on, or lies below something. A line through a word hides nothing. */
function isBelow(sign: DrawnSign, place: number, surfacesAt: (y: number) => readonly Surface[]): boolean {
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
  const surfaces = surfacesAt(lower);
  for (let index = surfaces.length - 1; index >= 0; index--) {
    const surface = surfaces[index]!;
    if (surface.left >= left || surface.right <= right || surface.lower >= lower || surface.upper <= upper) continue;
    if (surface.place <= place) return colour !== undefined && colour === surface.colour && isDark(colour);
    if (surface.colour !== undefined) return true;
  }
  return false;
}

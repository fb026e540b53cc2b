/** What tells whether a sign was drawn twice. */
interface PlacedSign {
  readonly text: string;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly size: number;
}

/** In sizes of the type: bold words are drawn twice, a hair apart, and two letters as narrow as "ll" stand farther apart. */
const nearest = 0.12;

/**
 * Finds a sign that stands where another one does. They are kept by fields of the page, hardly larger than a letter: to
 * compare all with all takes minutes on a page that somebody made for it.
 */
export class SignPlaces {
  private readonly signs: readonly PlacedSign[];
  /** The last sign of each field, and before each sign the one that was there. */
  private readonly last: Int32Array;
  private readonly before: Int32Array;

  constructor(signs: readonly PlacedSign[]) {
    this.signs = signs;
    this.last = new Int32Array(2 ** (33 - Math.clz32(signs.length))).fill(-1);
    this.before = new Int32Array(signs.length);
  }

  /** Signs are known by their places in the list. */
  add(index: number): void {
    const { text, x, y, size } = this.signs[index]!;
    const breadth = breadthOf(size);
    const field = this.fieldOf(text, Math.floor(x / breadth), Math.floor(y / breadth));
    this.before[index] = this.last[field]!;
    this.last[field] = index;
  }

  /** One that was added, with the same text at the same place; -1 for none. */
  find(index: number): number {
    const { text, x, y, width, size } = this.signs[index]!;
    const reach = width > 0 ? Math.max(Math.min(nearest * size, width / 2), 0.01 * size) : nearest * size;
    const breadth = breadthOf(size);
    const [right, upper] = [Math.floor((x + reach) / breadth), Math.floor((y + reach) / breadth)];
    for (let across = Math.floor((x - reach) / breadth); across <= right; across++) {
      for (let up = Math.floor((y - reach) / breadth); up <= upper; up++) {
        for (let other = this.last[this.fieldOf(text, across, up)]!; other >= 0; other = this.before[other]!) {
          const sign = this.signs[other]!;
          if (Math.abs(sign.x - x) <= reach && Math.abs(sign.y - y) <= reach && sign.text === text) return other;
        }
      }
    }
    return -1;
  }

  private fieldOf(text: string, across: number, up: number): number {
    const mixed = Math.imul(across, 73_856_093) ^ Math.imul(up, 19_349_663) ^ Math.imul(text.charCodeAt(0), 83_492_791);
    return (mixed ^ (mixed >>> 15)) & (this.last.length - 1);
  }
}

/** The next power of two, as copies may differ in size by a rounding. */
const breadthOf = (size: number) => 2 ** (27 - Math.clz32(size * 32));

/**
 * The text of a file, for reading only. Older Chinese files are in GB18030. The end may be cut off anywhere, also inside a
 * character.
 */
export function readableText(bytes: Uint8Array): string {
  const decode = (encoding: string, fatal = false) =>
    new TextDecoder(encoding, { fatal }).decode(bytes, { stream: true });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode('utf-16le');
  try {
    return decode('utf-8', true);
  } catch {
    return decode('gb18030');
  }
}

/** The longest logs of 50 MB have half of that. */
const MOST_LINES = 4_000_000;

/** Nothing when there are too many: a file of nothing but line ends would take a hundred times its own size. */
export function linesOf(bytes: Uint8Array): readonly string[] | undefined {
  let count = 0;
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) if (++count > MOST_LINES) return undefined;
  return readableText(bytes).split(/\r?\n/);
}

/** Lines that are laid out together, or a piece of one that is too long for that. */
export interface TextPart {
  from: number;
  to: number;
  /** Where the piece begins and ends in its line. */
  piece?: readonly [number, number];
  /** In lines, as long as it wasn't in view. */
  height: number;
}

const LINES_OF_PART = 200;
const LETTERS_OF_PART = 100_000;
/** A browser takes the square of the time for signs that stand over each other: a quarter of a second for so many. */
const LETTERS_OF_PIECE = 10_000;
const LETTERS_IN_WIDTH = 80;

/** Only parts in view are laid out, so that a long log opens as fast as a note, and so does a line without an end. */
export function partsOf(lines: readonly string[]): TextPart[] {
  const parts: TextPart[] = [];
  for (let from = 0, to = 0; from < lines.length; from = to) {
    const { length } = lines[from]!;
    to++;
    for (let start = 0; length > LETTERS_OF_PIECE && start < length; start += LETTERS_OF_PIECE) {
      const end = Math.min(start + LETTERS_OF_PIECE, length);
      parts.push({ from, to, piece: [start, end], height: Math.ceil((end - start) / LETTERS_IN_WIDTH) });
    }
    if (length > LETTERS_OF_PIECE) continue;
    for (let letters = length; to < lines.length && to - from < LINES_OF_PART && letters < LETTERS_OF_PART; to++) {
      if (lines[to]!.length > LETTERS_OF_PIECE) break;
      letters += lines[to]!.length;
    }
    parts.push({ from, to, height: to - from });
  }
  return parts;
}

/** The line that a passage stands in: passage n is the n-th line that isn't blank. */
export function findLine(lines: readonly string[], text: string, ordinal: number | undefined): number | undefined {
  const written = [...lines.keys()].filter((index) => lines[index]!.trim() !== '');
  const numbered = ordinal === undefined ? undefined : written[ordinal - 1];
  if (numbered !== undefined && lines[numbered]!.trim() === text.trim()) return numbered;
  // The text isn't what the passages were read from; the nearest line that says the same.
  const distance = (index: number) => Math.abs(index - (numbered ?? 0));
  const holding = (holds: (line: string) => boolean) =>
    written.filter((index) => holds(lines[index]!)).toSorted((one, other) => distance(one) - distance(other))[0];
  return holding((line) => line.trim() === text.trim()) ?? holding((line) => line.includes(text));
}

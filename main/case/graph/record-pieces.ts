import type { Piece } from '../../../case-graph-worker/messages.ts';

/** Where the texts of a record's items lie in the whole text, as the graph's process has it. */
export type TextPlaces = ReadonlyMap<Uint8Array, number>;

const comma = 0x2c;

/** The places of texts that are written one after another. */
export function placesOf(texts: readonly Uint8Array[]): TextPlaces {
  const places = new Map<Uint8Array, number>();
  let end = 0;
  for (const text of texts) {
    places.set(text, end);
    end += text.length;
  }
  return places;
}

/** The places of texts that were cut out of a larger one. */
export function placesWithin(whole: Uint8Array, texts: readonly Uint8Array[]): TextPlaces {
  const placed = texts.map((text) => [text, text.byteOffset - whole.byteOffset] as const);
  // Small texts share their memory with strangers.
  const isWithin = ([text, start]: (typeof placed)[number]) =>
    text.buffer === whole.buffer && start >= 0 && start + text.length <= whole.length;
  return new Map(placed.filter(isWithin));
}

/**
 * A record as pieces that name what the process has already instead of repeating it. `encodeRecord` gives the same bytes
 * object for an item that stays the same, so no text is compared.
 */
export function recordPieces(texts: readonly Uint8Array[], before: TextPlaces): Piece[] {
  const pieces: Piece[] = [];
  let kept: [start: number, end: number] | undefined;
  let fresh: Uint8Array[] = [];
  const close = () => {
    if (kept) pieces.push({ list: 'matter', kept });
    if (fresh.length > 0) pieces.push({ list: 'matter', text: Buffer.concat(fresh) });
    kept = undefined;
    fresh = [];
  };
  for (const text of texts) {
    const start = text.length > 1 ? before.get(text) : undefined;
    if (start === undefined) {
      fresh.push(text);
      continue;
    }
    const end = start + text.length;
    // Between two items that followed each other before lies a comma there too.
    const onlyComma = fresh.length === 1 && fresh[0]!.length === 1 && fresh[0]![0] === comma;
    if (kept && onlyComma && start === kept[1] + 1) {
      kept[1] = end;
      fresh = [];
      continue;
    }
    close();
    kept = [start, end];
  }
  close();
  return pieces;
}

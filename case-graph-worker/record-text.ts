import type { Piece } from './messages.ts';

const blank = 0x20;
const step = 65_536;

/**
 * The text of a case's record from its pieces, filled up with blanks, which mean nothing after JSON. As long as the length
 * stays the same, the database writes only those pages that differ.
 */
export function recordText(pieces: readonly Piece[], before: Uint8Array | undefined): Uint8Array {
  const own = pieces.filter((piece) => piece.list === 'matter');
  if (own.length === 0 && before) return before;
  const parts = own.map((piece) => {
    if ('text' in piece) return piece.text;
    const [start, end] = piece.kept;
    if (!before || start < 0 || end > before.length) throw new Error('案件记录不完整，未保存。');
    return before.subarray(start, end);
  });
  const length = parts.reduce((sum, part) => sum + part.length, 0);
  const text = Buffer.alloc(Math.ceil(length / step) * step, blank);
  let end = 0;
  for (const part of parts) {
    text.set(part, end);
    end += part.length;
  }
  return text;
}

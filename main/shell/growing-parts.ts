import { isRecord } from '../../common/read-json.ts';

/** In characters: either end has done with it in some 20 ms, and smaller ones take longer together. */
const mostAtOnce = 1_000_000;

/**
 * A record of long lists as it grows: each part has a piece more of them than the one before, and what is missing in the
 * last one is again no more than a piece. Nothing for a record that is small.
 */
export function* growingParts<Value extends object>(record: Value): Generator<Value> {
  const lists = Object.entries(record).filter(([, value]) => Array.isArray(value)) as [keyof Value, unknown[]][];
  let part: Value = { ...record, ...Object.fromEntries(lists.map(([name]) => [name, []])) };
  let size = 0;
  for (const [name, list] of lists) {
    for (const [index, item] of list.entries()) {
      const grown = (last: readonly unknown[]): Value => ({ ...part, [name]: [...list.slice(0, index), ...last] });
      const own = sizeOf(item);
      if (size + own > mostAtOnce && size > 0) {
        yield grown([]);
        size = 0;
      }
      if (own > mostAtOnce && isRecord(item)) for (const begun of growingParts(item)) yield grown([begun]);
      size += own % mostAtOnce;
    }
    part = { ...part, [name]: list };
  }
}

/** About as many characters as its text has. */
function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length + 2;
  if (typeof value !== 'object' || value === null) return 4;
  let size = 2;
  for (const [name, field] of Object.entries(value)) size += name.length + 4 + sizeOf(field);
  return size;
}

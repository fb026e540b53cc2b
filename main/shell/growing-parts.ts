import { isRecord } from '../../common/read-json.ts';

/** In characters: either end has done with it in some 20 ms, and smaller ones take longer together. */
const mostAtOnce = 1_000_000;

/**
 * A record of long lists as it grows out of the one before: each part has a piece more of what is new, and what is missing
 * in the last one is again no more than a piece. Nothing for a change that is small.
 */
export function* growingParts<Value extends object>(record: Value, before?: Value): Generator<Value> {
  const lists = Object.entries(record)
    .filter(([name, value]) => Array.isArray(value) && value !== before?.[name as keyof Value])
    .map(([name, list]) => ({ name, list: list as unknown[], held: heldItems(before?.[name as keyof Value]) }));
  let part: Value = { ...record, ...Object.fromEntries(lists.map(({ name, list, held }) => [name, held.in(list)])) };
  let size = 0;
  for (const { name, list, held } of lists) {
    for (const [index, item] of list.entries()) {
      const former = held.of(item);
      if (former === item) continue;
      const grown = (last: readonly unknown[]): Value => ({
        ...part,
        [name]: [...list.slice(0, index), ...last, ...held.in(list.slice(index + 1))],
      });
      const own = sizeOf(item, former);
      if (size + own > mostAtOnce && size > 0) {
        yield grown(held.in([item]));
        size = 0;
      }
      if (own > mostAtOnce && isRecord(item)) {
        for (const begun of growingParts(item, isRecord(former) ? former : undefined)) yield grown([begun]);
      }
      size += own;
    }
    part = { ...part, [name]: list };
  }
}

/** What a list held, to be found again by itself or by its id. */
function heldItems(list: unknown) {
  const items: readonly unknown[] = Array.isArray(list) ? list : [];
  const same = new Set(items);
  const byId = new Map(items.flatMap((item) => (isRecord(item) && 'id' in item ? [[item['id'], item] as const] : [])));
  const of = (item: unknown) => (same.has(item) ? item : isRecord(item) ? byId.get(item['id']) : undefined);
  const found = (wanted: readonly unknown[]) => wanted.map(of).filter((item) => item !== undefined);
  return { of, in: items.length === 0 ? () => [] : found };
}

/** About as many characters as the text has that tells the change; of what is too long for one piece not more is counted. */
function sizeOf(value: unknown, before?: unknown): number {
  if (value === before) return 0;
  if (typeof value === 'string') return value.length + 2;
  if (typeof value !== 'object' || value === null) return 4;
  let size = 2;
  if (Array.isArray(value)) {
    const held = new Set<unknown>(Array.isArray(before) ? before : []);
    for (const item of value as readonly unknown[]) {
      if (size > mostAtOnce) break;
      if (!held.has(item)) size += 1 + sizeOf(item);
    }
    return size;
  }
  for (const [name, field] of Object.entries(value)) {
    size += name.length + 4 + sizeOf(field, isRecord(before) ? before[name] : undefined);
  }
  return size;
}

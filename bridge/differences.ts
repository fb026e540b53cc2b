import { isRecord } from '../common/read-json.ts';
import { type Packed, pack, unpack } from './values.ts';

/**
 * How one value became another. The records of the application are replaced and never changed in place, so what is
 * the same object on both sides has not changed and costs nothing; what is built from a change keeps every object
 * that it did not touch, which in turn keeps the page from drawing it again.
 */
export type Change =
  | Packed
  | { tail: string }
  | { fields: Record<string, Change | Likeness>; gone?: string[] }
  | { items: ItemChange[] };

/** A run of the old list's items, one of them changed, or a new item. */
type ItemChange = [from: number, count: number] | { of: number; change: Change } | Packed;

/** A field told by what distinguishes it from one before it: hundreds of projects have the same models. */
interface Likeness {
  like: string;
  change?: Change;
}

/** Nothing when both say the same. */
export function difference(from: unknown, to: unknown): Change | undefined {
  if (from === to) return undefined;
  if (typeof from === 'string' && typeof to === 'string') {
    return from !== '' && to.startsWith(from) ? { tail: to.slice(from.length) } : { value: to };
  }
  if (Array.isArray(from) && Array.isArray(to)) return listDifference(from, to);
  if (isRecord(from) && isRecord(to)) return recordDifference(from, to);
  return pack(to);
}

/** Builds the new value from the one that was held. */
export function applyChange(from: unknown, change: Change | undefined): unknown {
  if (change === undefined) return from;
  if ('tail' in change) return (from as string) + change.tail;
  if ('fields' in change) {
    const record = { ...(from as Fields) };
    for (const key of change.gone ?? []) delete record[key];
    for (const [key, field] of Object.entries(change.fields)) {
      record[key] = 'like' in field ? applyChange(record[field.like], field.change) : applyChange(record[key], field);
    }
    return record;
  }
  if ('items' in change) {
    const held = from as unknown[];
    const list: unknown[] = [];
    for (const item of change.items) {
      if (Array.isArray(item)) for (let index = 0; index < item[1]; index++) list.push(held[item[0] + index]);
      else if ('of' in item) list.push(applyChange(held[item.of], item.change));
      else list.push(unpack(item));
    }
    return list;
  }
  return unpack(change);
}

type Fields = { [key: string]: unknown };

function recordDifference(from: Fields, to: Fields): Change | undefined {
  const fields: { [key: string]: Change | Likeness } = {};
  let changed = false;
  const keys = Object.keys(to);
  for (const [index, key] of keys.entries()) {
    const isHeld = Object.hasOwn(from, key);
    if (isHeld && from[key] === to[key]) continue;
    // Spreading and assigning would lose a key of this name: rare enough to send the whole record.
    if (key === '__proto__') return pack(to);
    const held = isHeld ? from[key] : undefined;
    const change = likeness(to, keys[index - 1], key, held) ?? (isHeld ? difference(held, to[key]) : pack(to[key]));
    if (!change) continue;
    fields[key] = change;
    changed = true;
  }
  const gone = Object.keys(from).filter((key) => !Object.hasOwn(to, key));
  if (gone.length > 0) return { fields, gone };
  return changed ? { fields } : undefined;
}

/** Only where a field has more in common with its neighbour, which the other end has by then, than with what was held. */
function likeness(to: Fields, neighbour: string | undefined, key: string, held: unknown): Likeness | undefined {
  if (neighbour === undefined || sharedParts(to[neighbour], to[key]) <= sharedParts(held, to[key])) return undefined;
  const change = difference(to[neighbour], to[key]);
  return { like: neighbour, ...(change && { change }) };
}

/** How many parts of two records are the same object. */
function sharedParts(one: unknown, other: unknown): number {
  if (!isRecord(one) || !isRecord(other)) return 0;
  return Object.keys(other).filter(
    (key) => typeof other[key] === 'object' && other[key] !== null && one[key] === other[key],
  ).length;
}

function listDifference(from: readonly unknown[], to: readonly unknown[]): Change | undefined {
  const shorter = Math.min(from.length, to.length);
  let start = 0;
  while (start < shorter && from[start] === to[start]) start++;
  let end = 0;
  while (end < shorter - start && from[from.length - 1 - end] === to[to.length - 1 - end]) end++;

  const places = new Map<unknown, number>();
  for (let index = start; index < from.length - end; index++) places.set(nameOf(from[index]), index);

  const items: ItemChange[] = [];
  const keep = (place: number, count: number) => {
    const last = items.at(-1);
    if (Array.isArray(last) && last[0] + last[1] === place) last[1] += count;
    else if (count > 0) items.push([place, count]);
  };
  keep(0, start);
  for (let index = start; index < to.length - end; index++) {
    const item = to[index];
    const name = nameOf(item);
    const place = name === undefined && index < from.length ? index : places.get(name);
    if (place === undefined) {
      items.push(pack(item));
      continue;
    }
    const change = difference(from[place], item);
    if (!change) keep(place, 1);
    else items.push({ of: place, change });
  }
  keep(from.length - end, end);

  const [first] = items;
  const isSame =
    from.length === to.length && (items.length === 0 || (Array.isArray(first) && first[1] === from.length));
  return isSame ? undefined : { items };
}

/** By what an item is found again after it moved; items without a name are compared by their place. */
function nameOf(item: unknown): unknown {
  if (!isRecord(item)) return item;
  return typeof item['id'] === 'string' ? item['id'] : undefined;
}

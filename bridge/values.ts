/**
 * Values between page and program are JSON texts. JSON drops `undefined`, which says something here: a configuration
 * key given without a value is removed. So the places of what is undefined travel beside the value.
 */
export interface Packed {
  value?: unknown;
  /** Where `undefined` stood, each place as the keys that lead to it. */
  missing?: Place[];
}

type Place = (string | number)[];

export function pack(value: unknown): Packed {
  const missing: Place[] = [];
  findMissing(value, [], missing);
  return missing.length > 0 ? { value, missing } : { value };
}

export function unpack({ value, missing }: Packed): unknown {
  for (const place of missing ?? []) {
    const key = place.pop();
    if (key === undefined) return undefined;
    const holder = place.reduce((inner, step) => inner[step] as Holder, value as Holder);
    // Not an assignment: a key named __proto__ must stay a key.
    Object.defineProperty(holder, key, { value: undefined, writable: true, enumerable: true, configurable: true });
  }
  return value;
}

type Holder = Record<string | number, unknown>;

function findMissing(value: unknown, place: Place, missing: Place[]): void {
  if (value === undefined) missing.push([...place]);
  if (typeof value !== 'object' || value === null) return;
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index++) {
      const item: unknown = value[index];
      if (item !== undefined && typeof item !== 'object') continue;
      place.push(index);
      findMissing(item, place, missing);
      place.pop();
    }
    return;
  }
  for (const key in value) {
    const item: unknown = (value as Holder)[key];
    if (item !== undefined && typeof item !== 'object') continue;
    place.push(key);
    findMissing(item, place, missing);
    place.pop();
  }
}

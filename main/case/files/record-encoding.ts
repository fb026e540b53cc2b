/**
 * Records that grow for years and are saved at every change. What lies in their lists is never changed in place, so the
 * text of each item is made once.
 */

const encodedItems = new WeakMap<object, Buffer>();
const comma = Buffer.from(',');

/** The record as compact JSON. */
export function encodeRecord(record: object): Buffer {
  const parts: Buffer[] = [];
  let before = '{';
  for (const [name, value] of Object.entries(record)) {
    if (value === undefined) continue;
    before += JSON.stringify(name) + ':';
    if (Array.isArray(value)) {
      parts.push(Buffer.from(`${before}[`), ...encodeItems(value), Buffer.from(']'));
      before = ',';
    } else {
      before += `${JSON.stringify(value)},`;
    }
  }
  parts.push(Buffer.from(before.replace(/,$/, '') + '}'));
  return Buffer.concat(parts);
}

function encodeItems(items: readonly unknown[]): Buffer[] {
  return items.flatMap((item, index) => (index === 0 ? [encodeItem(item)] : [comma, encodeItem(item)]));
}

function encodeItem(item: unknown): Buffer {
  if (typeof item !== 'object' || item === null) return Buffer.from(JSON.stringify(item ?? null));
  let encoded = encodedItems.get(item);
  if (!encoded) {
    encoded = Buffer.from(JSON.stringify(item));
    encodedItems.set(item, encoded);
  }
  return encoded;
}

/** A copy of a record to be changed in place. The passages of its documents, nearly all of its bytes, are shared. */
export function draftOf<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(draftOf) as Value;
  if (typeof value !== 'object' || value === null) return value;
  const fields: Record<string, unknown> = {};
  for (const [name, field] of Object.entries(value)) fields[name] = name === 'anchors' ? field : draftOf(field);
  return fields as Value;
}

/**
 * Records that grow for years and are saved at every change. What lies in their lists is never changed in place, so the
 * text of each item is made once.
 */

const encodedItems = new WeakMap<object, Buffer>();
const comma = Buffer.from(',');

/** The record as compact JSON, in pieces that are written one after another. */
export async function encodeRecord(record: object): Promise<Buffer[]> {
  const parts: Buffer[] = [];
  const takeTurns = turnTaker();
  let before = '{';
  for (const [name, value] of Object.entries(record)) {
    if (value === undefined) continue;
    before += JSON.stringify(name) + ':';
    if (!Array.isArray(value)) {
      before += `${JSON.stringify(value)},`;
      continue;
    }
    parts.push(Buffer.from(`${before}[`));
    for (const [index, item] of value.entries()) {
      if (index > 0) parts.push(comma);
      parts.push(encodeItem(item));
      await takeTurns();
    }
    before = '],';
  }
  parts.push(Buffer.from(before.replace(/,$/, '') + '}'));
  return parts;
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

const maxTurnMs = 8;

/** Lets everybody else have a turn whenever the work between two calls has added up to a while. */
function turnTaker(): () => Promise<void> | undefined {
  let start = performance.now();
  return () => {
    if (performance.now() - start < maxTurnMs) return undefined;
    return new Promise((resolve) =>
      setImmediate(() => {
        start = performance.now();
        resolve();
      }),
    );
  };
}

const quote = 0x22;
const backslash = 0x5c;
// oxlint-disable-next-line no-control-regex -- nobody writes such a text
const mark = /^\0\d+$/;

/**
 * Reads what `encodeRecord` wrote, item by item, so that even a record of many megabytes holds nothing up. The text of
 * each item is kept for the next save.
 */
export async function parseRecord(bytes: Buffer): Promise<unknown> {
  const items: unknown[] = [];
  /** The record with a mark in the place of each item. */
  const rest: Buffer[] = [];
  let restStart = 0;
  let itemStart = 0;
  let depth = 0;
  const takeTurns = turnTaker();
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index];
    if (byte === quote) {
      index = endOfText(bytes, index);
    } else if (byte === 0x7b || byte === 0x5b) {
      depth += 1;
      if (depth === 3) itemStart = index;
    } else if (byte === 0x7d || byte === 0x5d) {
      depth -= 1;
      if (depth !== 2) continue;
      const encoded = bytes.subarray(itemStart, index + 1);
      const item = JSON.parse(encoded.toString()) as object;
      encodedItems.set(item, encoded);
      rest.push(bytes.subarray(restStart, itemStart), Buffer.from(`"\\u0000${items.length}"`));
      restStart = index + 1;
      items.push(item);
      await takeTurns();
    }
  }
  rest.push(bytes.subarray(restStart));
  return JSON.parse(Buffer.concat(rest).toString(), (_, value: unknown) =>
    typeof value === 'string' && mark.test(value) ? items[Number(value.slice(1))] : value,
  );
}

/** The closing quotation mark of the text that begins at `start`. */
function endOfText(bytes: Buffer, start: number): number {
  for (let end = bytes.indexOf(quote, start + 1); ; end = bytes.indexOf(quote, end + 1)) {
    if (end < 0) return bytes.length;
    let escapes = 0;
    while (bytes[end - 1 - escapes] === backslash) escapes += 1;
    if (escapes % 2 === 0) return end;
  }
}

/** A copy of a record to be changed in place. The passages of its documents, nearly all of its bytes, are shared. */
export function draftOf<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(draftOf) as Value;
  if (typeof value !== 'object' || value === null) return value;
  const fields: Record<string, unknown> = {};
  for (const [name, field] of Object.entries(value)) fields[name] = name === 'anchors' ? field : draftOf(field);
  return fields as Value;
}

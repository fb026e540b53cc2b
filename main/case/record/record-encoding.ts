import { type TakeTurns, turnTaker } from '../../../base/turn-taker.ts';

/**
 * Records that grow for years and are saved at every change. What lies in their lists is never changed in place, so the
 * text of each item is made once. Nothing here holds up the program: a single document may have 200,000 passages.
 */

const encodedItems = new WeakMap<object, readonly Buffer[]>();
const comma = Buffer.from(',');

type EncodeList = (list: readonly unknown[]) => AsyncGenerator<Buffer>;

/** The record as compact JSON, in pieces that are written one after another. */
export async function encodeRecord(record: object): Promise<Buffer[]> {
  const takeTurns = turnTaker();
  return encodeFields(record, async function* (list) {
    for (const [index, item] of list.entries()) {
      if (index > 0) yield comma;
      yield* await encodeItem(item, takeTurns);
      await takeTurns();
    }
  });
}

async function encodeFields(record: object, encodeList: EncodeList): Promise<Buffer[]> {
  const parts: Buffer[] = [];
  let before = '{';
  for (const [name, value] of Object.entries(record)) {
    if (value === undefined) continue;
    before += JSON.stringify(name) + ':';
    if (!Array.isArray(value)) {
      before += `${JSON.stringify(value)},`;
      continue;
    }
    parts.push(Buffer.from(`${before}[`));
    for await (const part of encodeList(value)) parts.push(part);
    before = '],';
  }
  parts.push(Buffer.from(before.replace(/,$/, '') + '}'));
  return parts;
}

/** More than these are written in groups, which are made once for each list. */
const maxListItems = 1000;

async function encodeItem(item: unknown, takeTurns: TakeTurns): Promise<readonly Buffer[]> {
  if (typeof item !== 'object' || item === null) return [Buffer.from(JSON.stringify(item ?? null))];
  let encoded = encodedItems.get(item);
  if (!encoded) {
    const isLong = Object.values(item).some((value) => Array.isArray(value) && value.length > maxListItems);
    encoded = isLong
      ? await encodeFields(item, (list) => encodeGroups(list, takeTurns))
      : [lastingBytes(JSON.stringify(item))];
    encodedItems.set(item, encoded);
  }
  return encoded;
}

/** `Buffer.from` cuts short texts from a block of 8 KB, all of which would stay for as long as one of them. */
function lastingBytes(text: string): Buffer {
  const bytes = Buffer.allocUnsafeSlow(Buffer.byteLength(text));
  bytes.write(text);
  return bytes;
}

async function* encodeGroups(list: readonly unknown[], takeTurns: TakeTurns): AsyncGenerator<Buffer> {
  const known = encodedItems.get(list);
  if (known) {
    yield* known;
    return;
  }
  const groups: Buffer[] = [];
  for (let start = 0; start < list.length; start += maxListItems) {
    const text = JSON.stringify(list.slice(start, start + maxListItems)).slice(1, -1);
    groups.push(Buffer.from(start === 0 ? text : `,${text}`));
    await takeTurns();
  }
  encodedItems.set(list, groups);
  yield* groups;
}

const quote = 0x22;
const backslash = 0x5c;
/** A text that nobody writes. */
const mark = /^\0\d+$/;

/**
 * Reads what `encodeRecord` wrote, item by item, so that even a record of many megabytes holds nothing up. The text of
 * each item is kept for the next save.
 */
export async function parseRecord(bytes: Buffer): Promise<unknown> {
  const takeTurns = turnTaker();
  return parseFields(bytes, 0, takeTurns, async (encoded) => {
    const isLong = encoded.length > maxPieceBytes;
    const [item] = isLong
      ? [await parseLong(encoded, takeTurns)]
      : (JSON.parse(`[${encoded.toString()}]`) as unknown[]);
    if (typeof item === 'object' && item !== null) encodedItems.set(item, [encoded]);
    return [item];
  });
}

const maxPieceBytes = 256 * 1024;

/** An item whose own lists are long: what lies in them is read in groups. */
function parseLong(bytes: Buffer, takeTurns: TakeTurns): Promise<unknown> {
  const parseGroup = async (encoded: Buffer) => JSON.parse(`[${encoded.toString()}]`) as unknown[];
  return parseFields(bytes, maxPieceBytes, takeTurns, parseGroup);
}

/**
 * Reads an object whose lists hold objects. Those are given to `parse` one by one, or as many at once as make up a piece
 * of `minBytes`.
 */
async function parseFields(
  bytes: Buffer,
  minBytes: number,
  takeTurns: TakeTurns,
  parse: (encoded: Buffer) => Promise<unknown[]>,
): Promise<unknown> {
  const pieces: unknown[][] = [];
  /** The record with a mark in the place of each piece. */
  const rest: Buffer[] = [];
  let restStart = 0;
  /** Where the piece begins that is being gathered, and where its last whole item ends. */
  let start: number | undefined;
  let end = 0;
  let depth = 0;
  const finish = async () => {
    if (start === undefined) return;
    rest.push(bytes.subarray(restStart, start), Buffer.from(`"\\u0000${pieces.length}"`));
    pieces.push(await parse(bytes.subarray(start, end)));
    restStart = end;
    start = undefined;
    await takeTurns();
  };
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index];
    if (byte === quote) {
      // A text among the items of a list stands for itself.
      if (depth === 2 && start !== undefined) await finish();
      index = endOfText(bytes, index);
    } else if (byte === 0x7b || byte === 0x5b) {
      depth += 1;
      if (depth === 3) start ??= index;
    } else if (byte === 0x7d || byte === 0x5d) {
      depth -= 1;
      if (depth === 2) end = index + 1;
      if (depth === 1 || (depth === 2 && end - start! >= minBytes)) await finish();
      const turn = depth > 2 ? takeTurns() : undefined;
      if (turn) await turn;
    }
  }
  rest.push(bytes.subarray(restStart));
  return JSON.parse(Buffer.concat(rest).toString(), function (this: unknown, _, value: unknown) {
    if (isMark(value) && !Array.isArray(this)) return pieces[Number(value.slice(1))]![0];
    if (!Array.isArray(value) || !value.some(isMark)) return value;
    return value.flatMap((item) => (isMark(item) ? pieces[Number(item.slice(1))]! : [item]));
  });
}

function isMark(value: unknown): value is string {
  return typeof value === 'string' && mark.test(value);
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
  // Copied as a whole first, which takes half as long as field by field: a case has tens of thousands of records.
  const fields = { ...value } as Record<string, unknown>;
  for (const name in fields) {
    const field = fields[name];
    if (typeof field === 'object' && field !== null && name !== 'anchors') fields[name] = draftOf(field);
  }
  return fields as Value;
}

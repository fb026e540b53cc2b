/** A part of a Word file, as the list at the end of the package tells it. */
interface Part {
  name: string;
  size: number;
  packedSize: number;
  isPacked: boolean;
  /** Where the list has it, and where it lies itself. */
  listedAt: number;
  liesAt: number;
}

const LISTED = 0x02014b50;
const END_OF_LIST = 0x06054b50;

/** The size of the largest part that holds text. Small files may unpack to gigabytes. */
export function largestText(bytes: Uint8Array): number {
  const texts = partsOf(bytes).filter(({ name }) => /\.(xml|rels)$/i.test(name));
  return Math.max(0, ...texts.map(({ size }) => size));
}

export async function readPart(bytes: Uint8Array, name: string): Promise<string | undefined> {
  const part = partsOf(bytes).find((one) => one.name === name);
  if (!part) return undefined;
  const view = viewOf(bytes);
  const start = part.liesAt + 30 + view.getUint16(part.liesAt + 26, true) + view.getUint16(part.liesAt + 28, true);
  const data = new Blob([bytes.slice(start, start + part.packedSize)]).stream();
  return new Response(part.isPacked ? data.pipeThrough(new DecompressionStream('deflate-raw')) : data).text();
}

/** The package with another text in one part. It lies behind the others, unpacked, and the list tells so. */
export function withPart(bytes: Uint8Array, name: string, content: string): Uint8Array {
  const part = partsOf(bytes).find((one) => one.name === name);
  if (!part) return bytes;
  const end = endOfList(viewOf(bytes));
  const list = viewOf(bytes).getUint32(end + 16, true);
  const [title, text] = [name, content].map((one) => new TextEncoder().encode(one)) as [Uint8Array, Uint8Array];
  const moved = 30 + title.length + text.length;
  const made = new Uint8Array(bytes.length + moved);
  made.set(bytes.subarray(0, list));
  made.set(bytes.subarray(part.liesAt, part.liesAt + 30), list);
  made.set(title, list + 30);
  made.set(text, list + 30 + title.length);
  made.set(bytes.subarray(list), list + moved);

  const view = viewOf(made);
  // Both tell it in the same order: flags, packing, time, checksum, and the two sizes.
  for (const at of [list + 6, part.listedAt + moved + 8]) {
    view.setUint32(at, 0, true);
    view.setUint32(at + 12, text.length, true);
    view.setUint32(at + 16, text.length, true);
  }
  view.setUint16(list + 28, 0, true);
  view.setUint32(part.listedAt + moved + 42, list, true);
  view.setUint32(end + moved + 16, list + moved, true);
  return made;
}

function partsOf(bytes: Uint8Array): Part[] {
  const view = viewOf(bytes);
  const parts: Part[] = [];
  const end = endOfList(view);
  if (end < 0) return parts;
  for (let at = view.getUint32(end + 16, true); at + 46 <= view.byteLength && view.getUint32(at, true) === LISTED;) {
    const nameLength = view.getUint16(at + 28, true);
    parts.push({
      name: new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + nameLength)),
      isPacked: view.getUint16(at + 10, true) !== 0,
      packedSize: view.getUint32(at + 20, true),
      size: view.getUint32(at + 24, true),
      listedAt: at,
      liesAt: view.getUint32(at + 42, true),
    });
    at += 46 + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return parts;
}

/** The list is named at the very end of the file, before a comment that is nearly always empty. */
function endOfList(view: DataView): number {
  for (let at = view.byteLength - 22; at >= 0 && at > view.byteLength - 22 - 0xffff; at--) {
    if (view.getUint32(at, true) === END_OF_LIST) return at;
  }
  return -1;
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

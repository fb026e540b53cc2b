/** A part of a Word file, as the list at the end of the package tells it. */
interface Part {
  name: string;
  titleLength: number;
  size: number;
  packedSize: number;
  isPacked: boolean;
  /** Where the list has it, and where it lies itself. */
  listedAt: number;
  liesAt: number;
}

const FILE = 0x04034b50;
const LISTED = 0x02014b50;
const END_OF_LIST = 0x06054b50;

/** The size of the largest part that holds text. Small files may unpack to gigabytes. */
export function largestText(bytes: Uint8Array): number {
  const texts = partsOf(bytes).filter(({ name }) => /\.(xml|rels)$/i.test(name));
  return Math.max(0, ...texts.map(({ size }) => size));
}

export async function readPart(bytes: Uint8Array, name: string): Promise<Uint8Array | undefined> {
  const part = partsOf(bytes).find((one) => one.name === name);
  if (!part) return undefined;
  const view = viewOf(bytes);
  const start = part.liesAt + 30 + view.getUint16(part.liesAt + 26, true) + view.getUint16(part.liesAt + 28, true);
  const data = new Blob([bytes.slice(start, start + part.packedSize)]).stream();
  const response = new Response(part.isPacked ? data.pipeThrough(new DecompressionStream('deflate-raw')) : data);
  return new Uint8Array(await response.arrayBuffer());
}

/** The package with the same short text in each of these parts. They lie behind the others, unpacked, and the list tells so. */
export function withText(bytes: Uint8Array, names: ReadonlySet<string>, content: string): Uint8Array {
  const end = endOfList(viewOf(bytes));
  if (end < 0) return bytes;
  const list = viewOf(bytes).getUint32(end + 16, true);
  const text = new TextEncoder().encode(content);
  const replaced = partsOf(bytes).filter(({ name }) => names.has(name));
  const titles = replaced.map(({ listedAt, titleLength }) =>
    bytes.subarray(listedAt + 46, listedAt + 46 + titleLength),
  );
  const moved = titles.reduce((sum, title) => sum + 30 + title.length + text.length, 0);
  const made = new Uint8Array(bytes.length + moved);
  made.set(bytes.subarray(0, list));
  made.set(bytes.subarray(list), list + moved);

  const view = viewOf(made);
  let at = list;
  for (const [index, { listedAt }] of replaced.entries()) {
    const title = titles[index]!;
    view.setUint32(at, FILE, true);
    view.setUint16(at + 26, title.length, true);
    made.set(title, at + 30);
    made.set(text, at + 30 + title.length);
    // Both places tell it in the same order: flags, packing, time, checksum, and the two sizes.
    for (const place of [at + 6, listedAt + moved + 8]) {
      view.setUint32(place, 0, true);
      view.setUint32(place + 12, text.length, true);
      view.setUint32(place + 16, text.length, true);
    }
    view.setUint32(listedAt + moved + 42, at, true);
    at += 30 + title.length + text.length;
  }
  view.setUint32(end + moved + 16, list + moved, true);
  return made;
}

function partsOf(bytes: Uint8Array): Part[] {
  const view = viewOf(bytes);
  const parts: Part[] = [];
  const end = endOfList(view);
  if (end < 0) return parts;
  for (let at = view.getUint32(end + 16, true); at + 46 <= view.byteLength && view.getUint32(at, true) === LISTED;) {
    const titleLength = view.getUint16(at + 28, true);
    parts.push({
      // Some programs that fill in forms write the names as Windows writes paths.
      name: new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + titleLength)).replaceAll('\\', '/'),
      titleLength,
      isPacked: view.getUint16(at + 10, true) !== 0,
      packedSize: view.getUint32(at + 20, true),
      size: view.getUint32(at + 24, true),
      listedAt: at,
      liesAt: view.getUint32(at + 42, true),
    });
    at += 46 + titleLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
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

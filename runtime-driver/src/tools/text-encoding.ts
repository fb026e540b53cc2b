/** Case folders hold texts from many years and systems: what was read in one encoding is written back in it. */
export type TextEncoding = 'utf-8' | 'utf-8-bom' | 'utf-16le' | 'utf-16be' | 'gb18030';

/**
 * The text comes without its byte order mark; the encoding remembers that there was one, so
 * encodeText can put it back.
 */
export interface DecodedText {
  text: string;
  encoding: TextEncoding;
}

/** Nothing when the bytes are no text. */
export function decodeText(bytes: Uint8Array): DecodedText | undefined {
  if (bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf)
    return { text: decode(bytes, 'utf-8'), encoding: 'utf-8-bom' };
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { text: decode(bytes, 'utf-16le'), encoding: 'utf-16le' };
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { text: decode(bytes, 'utf-16be'), encoding: 'utf-16be' };
  // Comes after the marks, because UTF-16 text is full of zero bytes.
  if (bytes.subarray(0, 8192).includes(0)) return undefined;
  // UTF-8 goes first because it is strict: GB18030 would accept much UTF-8 text as other
  // characters. Empty input ends as UTF-8.
  for (const encoding of ['utf-8', 'gb18030'] as const) {
    try {
      return { text: new TextDecoder(encoding, { fatal: true }).decode(bytes), encoding };
    } catch {
      // Not this one.
    }
  }
  return undefined;
}

function decode(bytes: Uint8Array, encoding: string): string {
  return new TextDecoder(encoding).decode(bytes);
}

export function encodeText(text: string, encoding: TextEncoding): Buffer {
  switch (encoding) {
    case 'utf-8':
      return Buffer.from(text);
    case 'utf-8-bom':
      return Buffer.from(`\uFEFF${text}`);
    case 'utf-16le':
      return Buffer.from(`\uFEFF${text}`, 'utf16le');
    case 'utf-16be':
      return Buffer.from(`\uFEFF${text}`, 'utf16le').swap16();
    case 'gb18030':
      return encodeGb18030(text);
  }
}

/**
 * Built at the first GB18030 write and then kept, as it takes tens of thousands of decodings.
 */
let gb18030Codes: Map<number, number> | undefined;

function encodeGb18030(text: string): Buffer {
  gb18030Codes ??= readGb18030Codes();
  const bytes: number[] = [];
  for (const character of text) {
    const point = character.codePointAt(0) ?? 0;
    // Characters beyond U+FFFF are not in the table but follow by counting: U+20000 has index
    // 254536, which gives 95 32 82 36.
    const code = point < 0x80 ? point : (gb18030Codes.get(point) ?? fourBytes(189_000 + point - 0x10000));
    if (code > 0xffff) bytes.push((code >>> 24) & 255, (code >>> 16) & 255);
    if (code > 0xff) bytes.push((code >>> 8) & 255);
    bytes.push(code & 255);
  }
  return Buffer.from(bytes);
}

/** The platform only decodes this encoding, so the way back is read off its decoder. */
function readGb18030Codes(): Map<number, number> {
  const codes = new Map<number, number>();
  const decoder = new TextDecoder('gb18030');
  const add = (code: number, bytes: number[]) => {
    const character = decoder.decode(Uint8Array.from(bytes));
    const point = character.codePointAt(0) ?? 0;
    // Leaves out codes without a character. The first code for a character stays, so two-byte
    // codes win over the four-byte ones added later.
    if (character.length === 1 && point !== 0xfffd && !codes.has(point)) codes.set(point, code);
  };
  for (let high = 0x81; high <= 0xfe; high++) {
    for (let low = 0x40; low <= 0xfe; low++) if (low !== 0x7f) add((high << 8) | low, [high, low]);
  }
  for (let index = 0; index < 39_420; index++) {
    const code = fourBytes(index);
    add(code, [code >>> 24, (code >>> 16) & 255, (code >>> 8) & 255, code & 255]);
  }
  return codes;
}

/**
 * Splits the index into digits of base 10, 126 and 10 from the right: 0 gives 0x81308130. The
 * final shift makes the number unsigned again, since the first byte sets the sign bit.
 */
function fourBytes(index: number): number {
  const last = 0x30 + (index % 10);
  const third = 0x81 + (Math.floor(index / 10) % 126);
  const second = 0x30 + (Math.floor(index / 1260) % 10);
  const first = 0x81 + Math.floor(index / 12_600);
  return ((first << 24) | (second << 16) | (third << 8) | last) >>> 0;
}

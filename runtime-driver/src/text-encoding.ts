import { isUtf8 } from 'node:buffer';
import { limitTime } from './limit-time.ts';
import { readRegularFile, type RegularFile } from './regular-file.ts';

/** Case folders hold texts from many years and systems: what was read in one encoding is written back in it. */
export type TextEncoding = 'utf-8' | 'utf-8-bom' | 'utf-16le' | 'utf-16be' | 'gb18030' | 'windows-1252';

export interface DecodedText {
  text: string;
  encoding: TextEncoding;
  /** Some bytes stand for no character: whoever writes this text back loses them. */
  damaged?: true;
}

/** Nothing when the bytes are no text. */
export function decodeText(bytes: Uint8Array): DecodedText | undefined {
  if (bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf)
    return { text: decode(bytes, 'utf-8'), encoding: 'utf-8-bom' };
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { text: decode(bytes, 'utf-16le'), encoding: 'utf-16le' };
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { text: decode(bytes, 'utf-16be'), encoding: 'utf-16be' };
  if (bytes.subarray(0, 8192).includes(0)) return undefined;
  const decoded = guess(bytes);
  if (!decoded?.damaged) return decoded;
  // A log that several programs wrote, or a file that was cut off: each line is read for itself.
  return { text: decodeLines(bytes), encoding: 'utf-8', damaged: true };
}

/** For files that people write for us, in whatever editor they have. Rejects when there is none. */
export async function readText(path: string, limits?: RegularFile): Promise<string> {
  const bytes = await readRegularFile(path, limits);
  return limitTime(() => toText(bytes));
}

export function toText(bytes: Buffer): string {
  return decodeText(bytes)?.text ?? bytes.toString('utf8');
}

function guess(bytes: Uint8Array): DecodedText | undefined {
  const text = decode(bytes, 'utf-8');
  if (isUtf8(bytes)) return { text, encoding: 'utf-8' };
  // Chinese in the old encoding often passes for Greek or Armenian, so these letters prove nothing.
  if (count(text, /\uFFFD/g) <= count(text, /[^\0-\x7f\u0100-\u07ff\uFFFD]/g))
    return { text, encoding: 'utf-8', damaged: true };
  if (isMostlyPairs(bytes)) {
    const chinese = decode(bytes, 'gb18030');
    return { text: chinese, encoding: 'gb18030', ...(chinese.includes('\uFFFD') ? { damaged: true } : {}) };
  }
  return bytes.some(isControl) ? undefined : { text: decodeWestern(bytes), encoding: 'windows-1252' };
}

/** So many lines are joined at once: one by one, millions of them take a hundred times the memory of their text. */
const LINES_AT_ONCE = 1000;

function decodeLines(bytes: Uint8Array): string {
  const parts: string[] = [];
  let lines: string[] = [];
  for (let from = 0, to = 0; to < bytes.length; from = to + 1) {
    const end = bytes.indexOf(10, from);
    to = end < 0 ? bytes.length : end;
    const line = bytes.subarray(from, to);
    lines.push(guess(line)?.text ?? decode(line, 'utf-8'));
    if (lines.length < LINES_AT_ONCE) continue;
    parts.push(lines.join('\n'));
    lines = [];
  }
  return [...parts, lines.join('\n')].join('\n');
}

const decoders = new Map<string, InstanceType<typeof TextDecoder>>();

function decode(bytes: Uint8Array, encoding: string): string {
  let decoder = decoders.get(encoding);
  if (!decoder) decoders.set(encoding, (decoder = new TextDecoder(encoding)));
  return decoder.decode(bytes);
}

function count(text: string, signs: RegExp): number {
  let found = 0;
  while (signs.test(text)) found++;
  return found;
}

/** Chinese characters take two high bytes each; in a Western text high bytes stand alone among ASCII. */
function isMostlyPairs(bytes: Uint8Array): boolean {
  let balance = 0;
  for (let at = 0; at < bytes.length; at++) {
    if ((bytes[at] ?? 0) < 0x80) continue;
    if ((bytes[at + 1] ?? 0) < 0x80) balance--;
    else {
      balance++;
      at++;
    }
  }
  return balance > 0;
}

function isControl(byte: number): boolean {
  return byte < 9 || (byte > 13 && byte < 32 && byte !== 27);
}

/** What the Western encoding has between 0x80 and 0x9F. The platform's decoder doesn't know these. */
const WESTERN_SIGNS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

function decodeWestern(bytes: Uint8Array): string {
  return Buffer.from(bytes)
    .toString('latin1')
    .replace(/[\x80-\x9f]/g, (sign) => WESTERN_SIGNS[sign.charCodeAt(0) - 0x80] ?? sign);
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
    case 'windows-1252':
      return encodeWestern(text);
  }
}

function encodeWestern(text: string): Buffer {
  const latin = text.replace(/[^\0-\x7f\xa0-\xff]/g, (sign) => {
    const place = WESTERN_SIGNS.indexOf(sign);
    return place < 0 ? '\uFFFF' : String.fromCharCode(0x80 + place);
  });
  // A sign that this encoding lacks must not become a question mark.
  return latin.includes('\uFFFF') ? Buffer.from(text) : Buffer.from(latin, 'latin1');
}

let gb18030Codes: Map<number, number> | undefined;

function encodeGb18030(text: string): Buffer {
  gb18030Codes ??= readGb18030Codes();
  const bytes: number[] = [];
  for (const character of text) {
    const point = character.codePointAt(0) ?? 0;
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

function fourBytes(index: number): number {
  const last = 0x30 + (index % 10);
  const third = 0x81 + (Math.floor(index / 10) % 126);
  const second = 0x30 + (Math.floor(index / 1260) % 10);
  const first = 0x81 + Math.floor(index / 12_600);
  return ((first << 24) | (second << 16) | (third << 8) | last) >>> 0;
}

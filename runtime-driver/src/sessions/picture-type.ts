/** What a picture is by its bytes alone: photographs are often named as what they are not, and providers refuse them then. */
export function pictureType(bytes: Buffer): string | undefined {
  const start = bytes.toString('latin1', 0, 12);
  if (start.startsWith('\x89PNG\r\n')) return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (start.startsWith('GIF8')) return 'image/gif';
  return /^RIFF.{4}WEBP/s.test(start) ? 'image/webp' : undefined;
}

/**
 * True for a photograph that lies on its side or its head, with a note that says how to turn it, as phones make them.
 * Windows follow the note; many models don't, and read the letters lying down.
 */
export function isTurned(bytes: Buffer): boolean {
  const notes = exifOf(bytes);
  if (!notes) return false;
  const isLittle = notes.toString('latin1', 0, 2) === 'II';
  const short = (at: number) => (isLittle ? notes.readUInt16LE(at) : notes.readUInt16BE(at));
  const long = (at: number) => (isLittle ? notes.readUInt32LE(at) : notes.readUInt32BE(at));
  try {
    const list = long(4);
    for (let entry = list + 2, left = short(list); left > 0; entry += 12, left--) {
      if (short(entry) === ORIENTATION) return short(entry + 8) > 1;
    }
  } catch {
    // Damaged notes say nothing.
  }
  return false;
}

const ORIENTATION = 0x0112;
const EXIF = 'Exif\0\0';

/** The notes of a camera, one of the segments before the picture itself. */
function exifOf(bytes: Buffer): Buffer | undefined {
  if (pictureType(bytes) !== 'image/jpeg') return undefined;
  for (let at = 2; at + 10 < bytes.length && bytes[at] === 0xff && bytes[at + 1] !== 0xda;) {
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    const isExif = bytes[at + 1] === 0xe1 && bytes.toString('latin1', at + 4, at + 10) === EXIF;
    if (isExif) return bytes.subarray(at + 10, end);
    at = end;
  }
  return undefined;
}

import { readFile } from 'node:fs/promises';

/** Enough to read a page of print; models make larger ones smaller themselves. */
const LONGEST_SIDE = 2500;
const MOST_PIECES = 20;

/** Still enough for a page of ordinary print. */
const SMALL_SIDE = 1568;

/** A copy that takes a tenth of the room of a photo. */
export async function smallCopy(path: string): Promise<Buffer> {
  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const picture = await loadImage(await readFile(path));
  const scale = Math.min(1, SMALL_SIDE / Math.max(picture.width, picture.height));
  const canvas = createCanvas(Math.round(picture.width * scale), Math.max(1, Math.round(picture.height * scale)));
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.encode('jpeg', 80);
}

/**
 * JPEG copies of a picture that a model could not take, or not read, as it is: one of a photo with too many bytes,
 * several of a long one such as the copy of a whole chat, from top to bottom. None when it is good as it is.
 */
export async function copiesForModels(path: string, isTooLarge: boolean): Promise<Buffer[]> {
  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const picture = await loadImage(await readFile(path));
  const { width, height } = picture;
  const isLong = height > LONGEST_SIDE && height > width * 2.5;
  if (!isLong && !isTooLarge) return [];
  const piece = isLong ? Math.max(width * 1.5, height / MOST_PIECES) : height;
  // A line that is cut by one piece stands whole in the next.
  const step = piece * 0.95;
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, piece));
  const copies: Buffer[] = [];
  for (let top = 0; top === 0 || top + piece - step < height; top += step) {
    const shown = Math.min(piece, height - top);
    const canvas = createCanvas(Math.round(width * scale), Math.max(1, Math.round(shown * scale)));
    const context = canvas.getContext('2d');
    context.fillStyle = 'white';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(picture, 0, top, width, shown, 0, 0, canvas.width, canvas.height);
    copies.push(await canvas.encode('jpeg', 85));
  }
  return copies;
}

import type { Canvas, Image } from '@napi-rs/canvas';
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, renameSync } from 'node:fs';
import { mkdir, open, readFile, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { namedPicturesIn } from './named-pictures.ts';
import { isTurned, pictureType } from './picture-type.ts';
import { patientlySync } from '../patiently.ts';

/**
 * What is done to the bytes of pictures. It takes seconds and hundreds of megabytes, and pictures may be hostile: an
 * application has it done in a process of its own (`DriverOptions.pictureWork`), so each piece of work is given and
 * answers plain values, and leaves what it made beside the picture.
 */
export interface PictureWork {
  /** Puts the picture of this file into the folder, with the copies it will be needed in. Fails when it is none. */
  keep(input: { folder: string; path: string }): Promise<{ picture: string; mimeType: string }>;
  copyForModels(input: { path: string }): Promise<void>;
  copySmall(input: { path: string }): Promise<void>;
  copyToShow(input: { path: string }): Promise<void>;
  /** The names of all pictures that a thread in this folder says or has waiting. */
  findNamed(input: { folder: string }): Promise<string[]>;
}

/** Some providers refuse more, and with it every later request of the thread. */
export const LARGEST_FOR_MODELS = 3_500_000;
/** What is no larger is shown as it is. */
const LARGEST_SHOWN_WHOLE = 48 * 1024;

/** Enough to read a page of print; models make larger ones smaller themselves. */
const LONGEST_SIDE = 2500;
const MOST_PIECES = 20;
/** Still enough for a page of ordinary print. */
const SMALL_SIDE = 1568;
/** What a window shows of a picture in a conversation, on a screen of twice the points. */
const SHOWN = { width: 1400, height: 640 };

// One picture, or one piece of a long one, by what it is for.
export const pieceOf = (path: string, index: number) => `${path}.${index}.jpg`;
export const smallOf = (path: string) => `${path}.small`;
export const shownOf = (path: string) => `${path}.shown`;

export const pictureWork: PictureWork = {
  async keep({ folder, path }) {
    const bytes = await readFile(path);
    const mimeType = pictureType(bytes);
    if (!mimeType) throw new Error(`This is no picture: ${path}`);
    const image = await read(bytes);
    // The hash of its text form, by which pictures have been named from the beginning.
    const picture = createHash('sha256').update(bytes.toString('base64')).digest('hex');
    const kept = join(folder, picture);
    await mkdir(folder, { recursive: true });
    await writePieces(image, kept, isUnfit(bytes));
    if (bytes.length > LARGEST_SHOWN_WHOLE) await writeShown(image, kept);
    // As if it were new: what nobody names yet is only thrown away when it is old.
    if (existsSync(kept)) await utimes(kept, new Date(), new Date());
    else await replace(kept, bytes);
    return { picture, mimeType };
  },
  async copyForModels({ path }) {
    const bytes = await readFile(path);
    await writePieces(await read(bytes), path, isUnfit(bytes));
  },
  async copySmall({ path }) {
    const image = await read(await readFile(path));
    const scale = Math.min(1, SMALL_SIDE / Math.max(image.width, image.height));
    await replace(smallOf(path), await (await drawn(image, scale)).encode('jpeg', 80));
  },
  async copyToShow({ path }) {
    await writeShown(await read(await readFile(path)), path);
  },
  findNamed: ({ folder }) => namedPicturesIn(folder),
};

function isUnfit(bytes: Buffer): boolean {
  return bytes.length > LARGEST_FOR_MODELS || isTurned(bytes);
}

async function read(bytes: Buffer): Promise<Image> {
  const { loadImage } = await import('@napi-rs/canvas');
  return loadImage(bytes);
}

async function writeShown(image: Image, path: string): Promise<void> {
  const scale = Math.min(1, SHOWN.width / image.width, SHOWN.height / image.height);
  await replace(shownOf(path), await (await drawn(image, scale)).encode('jpeg', 75));
}

/**
 * JPEG copies of a picture that a model could not take, or not read, as it is: one of a photo with too many bytes or on its
 * side, several of a long one such as the copy of a whole chat, from top to bottom. All stand upright. None when it is good
 * as it is.
 */
async function writePieces(image: Image, path: string, isUnfit: boolean): Promise<void> {
  const { width, height } = image;
  const isLong = height > LONGEST_SIDE && height > width * 2.5;
  if ((!isLong && !isUnfit) || existsSync(pieceOf(path, 0))) return;
  const piece = isLong ? Math.max(width * 1.5, height / MOST_PIECES) : height;
  // A line that is cut by one piece stands whole in the next.
  const step = piece * 0.95;
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, piece));
  const pieces: Buffer[] = [];
  for (let top = 0; top === 0 || top + piece - step < height; top += step) {
    const canvas = await drawn(image, scale, top, Math.min(piece, height - top));
    pieces.push(await canvas.encode('jpeg', 85));
  }
  // The first one last: it stands for all of them.
  for (const [index, copy] of [...pieces.entries()].toReversed()) await replace(pieceOf(path, index), copy);
}

async function drawn(image: Image, scale: number, top = 0, height = image.height): Promise<Canvas> {
  const { createCanvas } = await import('@napi-rs/canvas');
  const canvas = createCanvas(Math.max(1, Math.round(image.width * scale)), Math.max(1, Math.round(height * scale)));
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, top, image.width, height, 0, 0, canvas.width, canvas.height);
  return canvas;
}

async function replace(path: string, bytes: Buffer): Promise<void> {
  const unfinished = `${path}.${randomUUID()}`;
  const file = await open(unfinished, 'wx', 0o600);
  try {
    await file.writeFile(bytes);
    await file.sync();
  } finally {
    await file.close();
  }
  patientlySync(() => renameSync(unfinished, path));
}

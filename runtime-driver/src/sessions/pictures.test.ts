import { createCanvas, loadImage } from '@napi-rs/canvas';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SessionAttachment } from '../types.ts';
import { Pictures } from './pictures.ts';

let folder = '';
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvelane-pictures-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

/** Noise can't be compressed, like a photo of bad light. */
async function picture(width: number, height: number): Promise<SessionAttachment> {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  const pixels = context.createImageData(width, height);
  for (let at = 0; at < pixels.data.length; at++) pixels.data[at] = at % 4 === 3 ? 255 : Math.random() * 255;
  context.putImageData(pixels, 0, 0);
  return { kind: 'image', mimeType: 'image/png', data: (await canvas.encode('png')).toString('base64') };
}

test.each([
  ['an ordinary scan', 400, 600, ['400x600']],
  ['a photo with too many bytes', 3000, 1200, ['2500x1000']],
  ['a long copy of a chat', 300, 2600, [...Array.from({ length: 6 }, () => '300x450'), '300x35']],
])('%s reaches the model, and stays as it was for the user', async (_name, width, height, sizes) => {
  const original = await picture(width, height);
  const pictures = new Pictures(folder);
  const stored = pictures.store([original]);
  const images = stored.filter((attachment) => attachment.kind === 'image');
  await pictures.prepare(images);
  const shown = images.flatMap((image) => pictures.forModel(image));
  const copies = await Promise.all(shown.map(({ data }) => loadImage(Buffer.from(data, 'base64'))));
  expect(copies.map((copy) => `${copy.width}x${copy.height}`)).toEqual(sizes);
  expect(Math.max(...shown.map(({ data }) => data.length))).toBeLessThan(5_000_000);
  expect(pictures.load(stored)).toEqual([original]);
  // The next start asks for nothing to be copied again.
  expect(images.flatMap((image) => new Pictures(folder).forModel(image))).toEqual(shown);
});

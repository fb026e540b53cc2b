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
  const shown = [...(await pictures.forRequest(images)).values()].flat();
  const copies = await Promise.all(shown.map(({ data }) => loadImage(Buffer.from(data, 'base64'))));
  expect(copies.map((copy) => `${copy.width}x${copy.height}`)).toEqual(sizes);
  expect(Math.max(...shown.map(({ data }) => data.length))).toBeLessThan(5_000_000);
  expect(pictures.load(stored)).toEqual([original]);
  expect([...(await new Pictures(folder).forRequest(images)).values()].flat()).toEqual(shown);
});

test('many photos go out smaller, and the oldest of very many not at all', async () => {
  const pictures = new Pictures(folder);
  const originals = await Promise.all(Array.from({ length: 12 }, () => picture(1000, 850)));
  const photos = pictures.store(originals).filter((attachment) => attachment.kind === 'image');
  expect(originals.reduce((sum, photo) => sum + ('data' in photo ? photo.data.length : 0), 0)).toBeGreaterThan(3e7);
  const shown = await pictures.forRequest(photos);
  expect([...shown.keys()].toReversed()).toEqual(photos);
  const all = [...shown.values()].flat();
  expect(all.reduce((sum, { data }) => sum + data.length, 0)).toBeLessThan(15_000_000);

  const scans = Array.from({ length: 60 }, (_, at) => ({
    kind: 'image' as const,
    mimeType: 'image/png',
    data: `${at}`,
  }));
  const left = [...(await pictures.forRequest(scans)).keys()];
  expect(left.toReversed()).toEqual(scans.slice(10));
});

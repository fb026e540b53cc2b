/*
 * Runs the picture store on a real temporary folder with images that are truly encoded, and with
 * the default picture work in this process. Generated pictures are stored or kept, then asked for
 * as a request would show them, and the answers are decoded to measure their size, direction or
 * colour. The folder is shared and not emptied between tests, so those that list or tidy files
 * make one of their own inside it.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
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
  // Every fourth byte is the alpha, held at 255 so that the noise is opaque. The other three
  // hardly compress: a picture takes about three bytes for each pixel.
  for (let at = 0; at < pixels.data.length; at++) pixels.data[at] = at % 4 === 3 ? 255 : Math.random() * 255;
  context.putImageData(pixels, 0, 0);
  return { kind: 'image', mimeType: 'image/png', data: (await canvas.encode('png')).toString('base64') };
}

// The photo has about 10.8 MB, too many for models, and is scaled by 2500/3000. The chat is cut
// into pieces of 300 * 1.5 = 450 rows, one every 427.5: the seventh starts at 2565 and has 35 rows
// left.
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
  // Counted as base64, which is a third longer than the bytes: 3,500,000 bytes come to about
  // 4,670,000 characters.
  expect(Math.max(...shown.map(({ data }) => data.length))).toBeLessThan(5_000_000);
  expect(pictures.load(stored)).toMatchObject([original]);
  // A new instance has nothing marked as fresh, so the same answer must come from the files on
  // disk.
  expect([...(await new Pictures(folder).forRequest(images)).values()].flat()).toEqual(shown);
});

test('many photos go out smaller, and the oldest of very many not at all', async () => {
  const pictures = new Pictures(folder);
  // About 2.55 MB each, or 3.4 million characters. None is too large alone, but twelve exceed the
  // 15 million of a request, so it is the length and not the number that forces small copies.
  const originals = await Promise.all(Array.from({ length: 12 }, () => picture(1000, 850)));
  const photos = pictures.store(originals).filter((attachment) => attachment.kind === 'image');
  expect(originals.reduce((sum, photo) => sum + ('data' in photo ? photo.data.length : 0), 0)).toBeGreaterThan(3e7);
  const shown = await pictures.forRequest(photos);
  expect([...shown.keys()].toReversed()).toEqual(photos);
  const all = [...shown.values()].flat();
  expect(all.reduce((sum, { data }) => sum + data.length, 0)).toBeLessThan(15_000_000);

  // Inline data is passed on without being decoded, so a number will do. Sixty is more than twenty
  // and starts the second pass, which stops at the 51st from the end: 10 to 59 are left.
  const scans = Array.from({ length: 60 }, (_, at) => ({
    kind: 'image' as const,
    mimeType: 'image/png',
    data: `${at}`,
  }));
  const left = [...(await pictures.forRequest(scans)).keys()];
  expect(left.toReversed()).toEqual(scans.slice(10));
});

test('a photo that is attached is opened once: windows show a small copy, the thread only names it', async () => {
  const pictures = new Pictures(folder);
  const photo = await picture(1600, 1200);
  // Named as what it is not, which a provider would refuse.
  const path = join(folder, 'IMG_0001.JPG');
  writeFileSync(path, Buffer.from('data' in photo ? photo.data : '', 'base64'));
  const kept = await pictures.keep({ path });
  expect(kept.mimeType).toBe('image/png');
  expect(kept.data.length).toBeLessThan(500_000);
  const shown = await loadImage(Buffer.from(kept.data, 'base64'));
  // The tighter side decides: 640/1200 is less than 1400/1600, and 1600 * 640/1200 rounds to 853.
  expect([shown.width, shown.height]).toEqual([853, 640]);

  // From here on, whatever is loaded or sent must come from the folder.
  rmSync(path);
  const stored = pictures.store([{ ...kept, name: 'IMG_0001.JPG' }]);
  expect(stored).toEqual([{ kind: 'image', mimeType: 'image/png', name: 'IMG_0001.JPG', picture: kept.picture }]);
  expect(pictures.load(stored)).toEqual([{ ...kept, name: 'IMG_0001.JPG' }]);
  const images = stored.filter((attachment) => attachment.kind === 'image');
  expect([...(await pictures.forRequest(images)).values()].flat()).toHaveLength(1);
});

/** A photograph as phones make them: lying on its side, with a note that says how it was held. */
async function photo(width: number, height: number): Promise<string> {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.fillStyle = 'red';
  context.fillRect(0, 0, width / 4, height / 4);
  const jpeg = await canvas.encode('jpeg');
  // One entry, 0x0112 with the value 6, in big-endian order; any value above 1 counts as turned.
  // The length 0x0022 covers itself and the 32 bytes behind it, and must change with them.
  const quarterTurn = 'ffe10022 457869660000 4d4d002a00000008 0001 0112 0003 00000001 00060000 00000000';
  return Buffer.concat([
    jpeg.subarray(0, 2),
    Buffer.from(quarterTurn.replaceAll(' ', ''), 'hex'),
    jpeg.subarray(2),
  ]).toString('base64');
}

test.each([
  ['a small photo', 400, 200],
  ['a large one', 4000, 3000],
])('%s stands upright for the model, and is what it is whatever it is called', async (_name, width, height) => {
  const pictures = new Pictures(folder);
  const taken = await pictures.take([{ data: await photo(width, height), mimeType: 'image/png' }]);
  const images = taken.filter((attachment) => attachment.kind === 'image');
  expect(images[0]?.mimeType).toBe('image/jpeg');
  const [shown] = [...(await pictures.forRequest(images)).values()].flat();
  const copy = await loadImage(Buffer.from(shown!.data, 'base64'));
  expect(copy.width).toBeLessThan(copy.height);
  const context = createCanvas(copy.width, copy.height).getContext('2d');
  context.drawImage(copy, 0, 0);
  // The red corner was drawn at the top left, and a quarter turn clockwise brings it to the top
  // right. Turned the other way, the copy would be white here.
  const [red, green] = context.getImageData(copy.width - 10, 10, 1, 1).data;
  expect([red! > 200, green! < 50]).toEqual([true, true]);
  expect(Buffer.from(shown!.data, 'base64').includes('Exif')).toBe(false);
});

// The first two fail by their first bytes. The last passes that check and fails only when it is
// decoded.
test.each([
  ['nothing', ''],
  ['no picture', 'a letter'],
  ['a damaged one', '\x89PNG\r\n\x1a\n and then something else'],
])('%s is refused, and leaves nothing behind', async (_, bytes) => {
  const own = mkdtempSync(join(folder, 'own-'));
  const data = Buffer.from(bytes, 'latin1').toString('base64');
  await expect(new Pictures(own).keep({ data })).rejects.toThrow();
  expect(readdirSync(own)).toEqual([]);
});

test('only pictures that nobody has named for a week are thrown away', async () => {
  const sessions = mkdtempSync(join(folder, 'sessions-'));
  const pictures = new Pictures(join(sessions, 'pictures'));
  const names: string[] = [];
  for (const width of [101, 102, 103, 104, 105, 106])
    names.push((await pictures.keep({ data: (await dataOf(width)) ?? '' })).picture ?? '');
  const [said, waiting, taken, drafted, forgotten, recent] = names as [string, string, string, string, string, string];
  const named = (picture: string) => ({ attachments: [{ kind: 'image', picture, mimeType: 'image/png' }] });
  // The picture in the first queue line may go, because a later queue line replaces it.
  const lines = [
    { type: 'session' },
    { type: 'queue', messages: [named(taken)] },
    { type: 'message', message: { role: 'user', text: 'Look', ...named(said) } },
    { type: 'queue', messages: [named(waiting)] },
  ];
  mkdirSync(join(sessions, 'case'));
  writeFileSync(join(sessions, 'case', 'thread.jsonl'), lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  const files = readdirSync(join(sessions, 'pictures')).filter((name) => !name.startsWith(recent));
  const lastMonth = Date.now() / 1000 - 30 * 24 * 60 * 60;
  for (const name of files) utimesSync(join(sessions, 'pictures', name), lastMonth, lastMonth);

  // The drafted one is old and in no thread: only this callback saves it, and its files get a new
  // time.
  await pictures.tidy((name) => name === drafted);
  const isThere = (name: string) => existsSync(join(sessions, 'pictures', name));
  expect([said, waiting, drafted, recent].map(isThere)).toEqual([true, true, true, true]);
  expect([taken, forgotten].map(isThere)).toEqual([false, false]);
  // Whoever can't be asked may still need them.
  utimesSync(join(sessions, 'pictures', recent), lastMonth, lastMonth);
  // A folder named like a thread file can't be read as one. That must stop the tidying before it
  // deletes anything.
  mkdirSync(join(sessions, 'case', 'unreadable.jsonl'));
  await expect(pictures.tidy(() => false)).rejects.toThrow();
  expect(isThere(recent)).toBe(true);
});

async function dataOf(width: number): Promise<string | undefined> {
  const made = await picture(width, 20);
  return 'data' in made ? made.data : undefined;
}

/*
 * Checks how files become labelled passages, how a page is drawn, and which files are refused with
 * which message. Cases about whole files write one to a temporary folder first; the splitting of
 * pages, paragraphs and lines is tested directly on strings.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { makePdf } from '../testing/make-pdf.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { drawPdfPage, readPdfPages } from './pdf.ts';
import { lineBlocks, pageBlocks, paragraphBlocks, readBlocks } from './read-blocks.ts';

/**
 * With 16 characters it is just long enough for a page holding nothing else to count as text.
 */
const line = '甲方应于每月第一日向乙方支付租金';

/**
 * The reading is handed back as a pending promise inside the object, so a test can expect its
 * failure. A test that takes only the path needs a readable file, or the rejection goes unhandled.
 */
async function readFile(name: string, contents: string | Uint8Array) {
  const path = join(await temporaryFolder(), name);
  await writeFile(path, contents);
  return { path, blocks: readBlocks(path) };
}

test('A PDF is read line by line, also in a font that it does not bring along', async () => {
  // The first character is a radical that merely looks like 方 and must come out as the usual one.
  // Page 2 holds a lone digit, so it is reported missing while page 3 keeps its number.
  const { path, blocks } = await readFile('a.pdf', makePdf([['⽅案一', line], ['3'], [line]]));
  expect(await readPdfPages(path)).toEqual([`方案一\n${line}`, '3', line]);
  expect(await blocks).toEqual({
    blocks: [
      { text: `方案一\n${line}`, label: '第 1 页', page: 1 },
      { text: line, label: '第 3 页', page: 3 },
    ],
    missingPages: [2],
  });
});

// The scale is 1.5 unless the longer side would pass 1800 pixels: 595 × 1.5 = 892.5 is rounded up
// to 893, while 2400 points force 1800 / 2400 = 0.75.
test.each([
  { size: [595, 842], pixels: [893, 1263] },
  { size: [1200, 2400], pixels: [900, 1800] },
])('A page of $size points is drawn with its text in $pixels pixels', async ({ size, pixels }) => {
  const { path } = await readFile('a.pdf', makePdf([[line]], size));
  const image = await loadImage(Buffer.from(await drawPdfPage(path, 1)));
  expect([image.width, image.height]).toEqual(pixels);
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);
  const { data } = context.getImageData(0, 0, image.width, image.height);
  // Every fourth value is the red of a pixel; over a hundred dark ones show that the glyphs were
  // drawn.
  expect(data.filter((value, index) => index % 4 === 0 && value < 128).length).toBeGreaterThan(100);
  await expect(drawPdfPage(path, 2)).rejects.toThrow('页码不存在');
});

test('A page with hardly any text counts as a picture', () => {
  // The border lies between 14 and 15 characters.
  expect(pageBlocks(['字'.repeat(14), '字'.repeat(15)])).toMatchObject({ blocks: [{ page: 2 }], missingPages: [1] });
});

test('Paragraphs are parted by blank lines, lines keep the numbers of the file', () => {
  // Numbers run on across the strings, and empty ones use none up.
  expect(paragraphBlocks([' 一 ', '', '二\n三\n \n四'])).toEqual([
    { text: '一', label: '第 1 段' },
    { text: '二\n三', label: '第 2 段' },
    { text: '四', label: '第 3 段' },
  ]);
  expect(lineBlocks(' 一\r\n\u3000\r\n三')).toEqual([
    { text: ' 一', label: '第 1 行' },
    { text: '三', label: '第 3 行' },
  ]);
});

// The limits are passed by one: 251 pages, 2,000,001 characters, 200,001 lines. The lines come to
// just 400,002 characters, so they are refused for their number alone.
test.each([
  ['a.pdf', makePdf(Array.from({ length: 251 }, () => [line])), '至多 250 页'],
  ['a.pdf', makePdf([[line]]).subarray(0, 300), 'PDF 文件已损坏或不完整'],
  ['a.pdf', '<html>not a PDF</html>', 'PDF 文件已损坏或不完整'],
  ['a.docx', Buffer.from('d0cf11e0a1b11ae1', 'hex'), '设有密码或为旧版 DOC 格式'],
  ['a.docx', 'PK and nothing else', 'DOCX 文件已损坏或不完整'],
  ['a.txt', Buffer.from([0xd6, 0xd0, 0xb9, 0xfa]), '不是 UTF-8 编码'],
  ['a.txt', '字'.repeat(2_000_001), '超过首版处理上限'],
  ['a.csv', 'a\n'.repeat(200_001), '超过首版处理上限'],
  ['a.xlsx', 'x', '暂不支持此格式'],
])('%s that cannot be read is refused in one sentence: %#', async (name, contents, message) => {
  const { blocks } = await readFile(name, contents);
  await expect(blocks).rejects.toThrow(message);
});

test('A text at the limit is read, without the mark at its beginning', async () => {
  // The mark doesn't count towards the limit, or this text would be one character too long.
  const { blocks } = await readFile('a.txt', `\ufeff${'字'.repeat(2_000_000)}`);
  expect((await blocks).blocks[0]!.text).toHaveLength(2_000_000);
});

/*
 * Fills a folder with generated case materials as PDF, JPEG, Word and plain text files. The costly
 * contents, which are noise images, one scan and five printed contracts, are built once and
 * reused, and random bytes at the end tell the copies apart. Word and text files are made one by
 * one and carry their number instead.
 */
import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { Document, ImageRun, Packer, Paragraph } from 'docx';
import puppeteer from 'puppeteer-core';
import { findBrowser } from '../desktop-shell/src/find-browser.mjs';
import { makePdf } from '../main/case/testing/make-pdf.ts';

/**
 * The materials of a large case: 200 documents and 1 GB. 50 printed contracts of 12 pages, 40 scans of 12 pages, 50 Word
 * documents, 50 photographs and 10 texts; none has the bytes of another.
 */
export async function writeCaseDocuments(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  const photographs = [1, 2, 3].map((seed) => photograph(3000, 4000, seed));
  const pages = [4, 5, 6].map((seed) => photograph(1240, 1754, seed));
  // Twelve pages take turns with three images, so each image appears four times in the scan.
  const scan = makePdf(
    Array.from({ length: 12 }, (_, index) => ({ jpeg: pages[index % pages.length]!, width: 1240, height: 1754 })),
  );
  const printed = await printContracts(5);
  /** Readers of all these formats pass over what follows the end. */
  const write = (name: string, number: number, variants: readonly Uint8Array[]) =>
    writeFile(join(folder, name), Buffer.concat([variants[number % variants.length]!, randomBytes(16)]));
  for (let number = 0; number < 50; number++) {
    await write(`合同 ${number}.pdf`, number, printed);
    await write(`照片 ${number}.jpg`, number, photographs);
    await writeFile(join(folder, `起诉状 ${number}.docx`), await wordDocument(number, pages[number % pages.length]!));
    if (number < 40) await write(`扫描件 ${number}.pdf`, number, [scan]);
    if (number < 10)
      await writeFile(join(folder, `聊天记录 ${number}.txt`), `${number}\n${paragraphs(2000).join('\n')}`);
  }
}

const sentence =
  '甲方应于每月第一日向乙方支付租金人民币伍仟元整，逾期支付的，每逾期一日按应付金额的千分之三支付违约金。';

/**
 * The sentence comes once, twice or three times by turns, so neighbouring paragraphs differ in
 * length as well as in number.
 */
function paragraphs(count: number): string[] {
  return Array.from({ length: count }, (_, index) => `第${index + 1}条 ${sentence.repeat(1 + (index % 3))}`);
}

/** Noise, since real photographs don't shrink either. */
export function photograph(width: number, height: number, seed: number): Buffer {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  const image = context.createImageData(width, height);
  let state = seed;
  for (let index = 0; index < image.data.length; index += 4) {
    // The state stays below 2^31, so the shift gives 0 to 32767 and the grey value lies between
    // 128 and 187. The same seed gives the same picture again.
    state = (state * 1103515245 + 12345) % 2147483648;
    image.data.fill(128 + ((state >> 16) % 60), index, index + 3);
    image.data[index + 3] = 255;
  }
  context.putImageData(image, 0, 0);
  return canvas.toBuffer('image/jpeg', 95);
}

async function printContracts(count: number): Promise<Uint8Array[]> {
  const browser = await puppeteer.launch({ executablePath: findBrowser()!, args: ['--no-sandbox'], pipe: true });
  try {
    const page = await browser.newPage();
    const printed: Uint8Array[] = [];
    for (let number = 1; number <= count; number++) {
      // Each contract is one paragraph longer than the last, from 171 to 175, so the five differ
      // in more than their heading.
      const text = paragraphs(170 + number).map((paragraph) => `<p>${paragraph}</p>`);
      await page.setContent(`<html lang="zh-CN"><h1>租赁合同 ${number}</h1>${text.join('')}`);
      printed.push(await page.pdf({ format: 'A4' }));
    }
    return printed;
  } finally {
    await browser.close();
  }
}

async function wordDocument(number: number, picture: Buffer): Promise<Buffer> {
  const run = new ImageRun({ type: 'jpg', data: picture, transformation: { width: 400, height: 560 } });
  const texts = [`民事起诉状 ${number}`, ...paragraphs(150)].map((text) => new Paragraph(text));
  // The transformation sets only the size at which the picture is shown; the whole JPEG goes into
  // the file and makes up much of its weight.
  return Packer.toBuffer(new Document({ sections: [{ children: [...texts, new Paragraph({ children: [run] })] }] }));
}

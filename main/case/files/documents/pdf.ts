import { createRequire } from 'node:module';
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { repairRadicals } from '../../../../common/pdf-text.ts';

/** Reading PDF files. It keeps a processor busy and needs much memory, so it happens in a thread of its own. */

// Node 20 lacks two functions that the PDF reader takes for granted. Without the second one pages are drawn blank.
const promises = Promise as unknown as { withResolvers?: unknown };
promises.withResolvers ??= function <Value>(this: PromiseConstructor) {
  let resolve: unknown;
  let reject: unknown;
  const promise = new this<Value>((accept, refuse) => {
    resolve = accept;
    reject = refuse;
  });
  return { promise, resolve, reject };
};
const buffers = ArrayBuffer.prototype as unknown as { transferToFixedLength?: unknown };
buffers.transferToFixedLength ??= function (this: ArrayBuffer, length = this.byteLength) {
  const copy = length === this.byteLength ? this : this.slice(0, length);
  return structuredClone(copy, { transfer: [copy] });
};

const data = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

type PdfDocument = Awaited<ReturnType<typeof getDocument>['promise']>;

/** Whoever opens a document closes it. */
export async function openPdf(file: string): Promise<{ document: PdfDocument; close: () => Promise<void> }> {
  const task = getDocument({
    data: new Uint8Array(await readFile(file)),
    // Without these, Chinese text in fonts that the file doesn't bring along is empty.
    cMapUrl: `${data}/cmaps/`,
    standardFontDataUrl: `${data}/standard_fonts/`,
    wasmUrl: `${data}/wasm/`,
    iccUrl: `${data}/iccs/`,
    useSystemFonts: true,
    disableFontFace: true,
    maxImageSize: 2 ** 28,
    verbosity: 0,
  });
  try {
    return { document: await task.promise, close: () => task.destroy() };
  } catch (error) {
    await task.destroy();
    throw describePdfError(error);
  }
}

const maxPages = 250;

/** The text of every page, as far as the file holds any. */
export async function readPdfPages(file: string): Promise<string[]> {
  const { document, close } = await openPdf(file);
  try {
    if (document.numPages > maxPages) throw new Error('首版每份 PDF 支持至多 250 页，请拆分后导入');
    const pages: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      // A line comes in pieces wherever its font changes; the gaps between words are pieces of their own.
      const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('');
      pages.push(repairRadicals(text).trim());
      page.cleanup();
    }
    return pages;
  } finally {
    await close();
  }
}

/** One page as a PNG picture, sharp enough to be read by a model and by people. */
export async function drawPdfPage(file: string, number: number): Promise<Uint8Array> {
  const { document, close } = await openPdf(file);
  try {
    if (!(number >= 1 && number <= document.numPages)) throw new Error('页码不存在');
    const page = await document.getPage(number);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: Math.min(1.5, 1800 / Math.max(width, height)) });
    const canvas = createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
    // The reader knows the canvas of browsers, of which this one is a likeness.
    await page.render({ canvas: canvas as never, viewport }).promise;
    return canvas.toBuffer('image/png');
  } finally {
    await close();
  }
}

function describePdfError(error: unknown): Error {
  const name = error instanceof Error ? error.name : '';
  if (name === 'PasswordException') return new Error('PDF 设有密码，请移除密码后重新导入。', { cause: error });
  return new Error('PDF 文件已损坏或不完整，请重新导出后导入。', { cause: error });
}

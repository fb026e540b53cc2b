import { createRequire } from 'node:module';
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type Canvas, createCanvas } from '@napi-rs/canvas';
import { getDocument, OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { type Drawing, type DrawnPage, readDrawing } from '../../../common/pdf-signs.ts';
import { type Piece, wordsOf } from '../../../common/pdf-words.ts';
import { isGarbled } from './garbled-text.ts';
import { hasOutlines, isReadByScanner, struckSigns } from './page-drawing.ts';
import { joinLines, pageText } from './page-text.ts';
import { addedTexts } from './typed-texts.ts';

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

interface OpenPdf {
  document: PdfDocument;
  close: () => Promise<void>;
}

/** Whoever opens a document closes it. */
async function openPdf(
  bytes: Uint8Array,
  options: { maxImageSize?: number; stopAtErrors?: boolean } = {},
): Promise<OpenPdf> {
  const task = getDocument({
    // The reader keeps what it is given.
    data: new Uint8Array(bytes),
    // Without these, Chinese text in fonts that the file doesn't bring along is empty.
    cMapUrl: `${data}/cmaps/`,
    standardFontDataUrl: `${data}/standard_fonts/`,
    wasmUrl: `${data}/wasm/`,
    iccUrl: `${data}/iccs/`,
    useSystemFonts: true,
    disableFontFace: true,
    maxImageSize: 2 ** 28,
    verbosity: 0,
    ...options,
  });
  try {
    return { document: await task.promise, close: () => task.destroy() };
  } catch (error) {
    await task.destroy();
    throw describePdfError(error);
  }
}

const maxPages = 250;
/** A page with less text may be a picture with a page number on it. */
const minPageCharacters = 15;

export interface PageText {
  text: string;
  /** The page shows more than this text: a picture, or letters drawn as outlines. */
  isPartial: boolean;
  /** A scanner's program has read it from the picture. */
  isRecognised?: boolean;
}

export interface PdfText {
  pages: PageText[];
  /** The names of other files that somebody put into this one. */
  attached: string[];
}

/** The text of every page, as far as the file holds any. */
export async function readPdf(file: string): Promise<PdfText> {
  const bytes = await readFile(file);
  // No text needs a picture, and to unpack them takes long.
  const { document, close } = await openPdf(bytes, { maxImageSize: 0 });
  const drawings = new PageDrawings(document, bytes);
  try {
    if (document.numPages > maxPages) throw new Error('首版每份 PDF 支持至多 250 页，请拆分后导入');
    const pages: PageText[] = [];
    const layers = await document.getOptionalContentConfig();
    const isShown = (layer: unknown) => layers.isVisible(layer);
    const attached = Array.from((await document.getAttachments())?.values() ?? [], ({ filename }) => filename);
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const drawn = readDrawing(await drawings.of(number), OPS, page, isShown);
      const isBlank = drawn.signs.every(({ text }) => text.trim() === '');
      // Scans have nothing but pictures. A page that is blank after all is found out when it is drawn to be recognised.
      if (isBlank && pages.some(({ isPartial }) => isPartial)) {
        page.cleanup();
        pages.push({ text: '', isPartial: true });
        continue;
      }
      const pieces = wordsOf(drawn.signs, struckSigns(drawn));
      const { typed, remarks, files } = await addedTexts(page, drawn);
      page.cleanup();
      attached.push(...files);
      const own = joinLines(pieces);
      const isShort = own.replace(/\s+/g, ' ').trim().length < minPageCharacters;
      // What was typed onto a scanned form doesn't tell what the form says, nor what was stamped on its edge.
      const isPartial =
        isGarbled(own) ||
        (isShort && (await drawings.showMore(number))) ||
        (isOnEdge(pieces, page.view) && isPicture(drawn, page.view) && (await drawings.showMore(number)));
      const isRecognised = isReadByScanner(drawn);
      const read = [pageText(pieces, typed).trimEnd(), ...remarks].filter(Boolean).join('\n');
      pages.push({ text: read, isPartial, ...(isRecognised && { isRecognised }) });
    }
    if (pages.length === 1 && (await isShownElsewhere(document, pages[0]!.text)))
      throw new Error('此 PDF 是动态表单，内容只在 Adobe Reader 中显示。请在那里打印为 PDF 后导入。');
    for (const stamped of alikePages(pages)) {
      // One tells for all: whether another one is blank is found out when it is drawn to be recognised.
      for (const index of stamped) {
        if (!(await drawings.showMore(index + 1))) continue;
        for (const page of stamped) pages[page]!.isPartial = true;
        break;
      }
    }
    return { pages, attached };
  } finally {
    await drawings.close();
    await close();
  }
}

/** Some authorities' forms hold one page that says which program shows them, and no field that others know. */
async function isShownElsewhere(document: PdfDocument, text: string): Promise<boolean> {
  const { info } = await document.getMetadata();
  const { IsXFAPresent: isDynamic, IsAcroFormPresent: hasFields } = info as Record<string, unknown>;
  return isDynamic === true && hasFields !== true && /adobe/i.test(text);
}

/** How much of a page its upper and its lower edge take. */
const edge = 0.12;

/** There programs that scan with a telephone put their name, and courts and firms their numbers. */
function isOnEdge(pieces: readonly Piece[], [left = 0, lower = 0, right = 0, upper = 0]: readonly number[]): boolean {
  return pieces.every(({ str, transform: [, , c = 0, d = 0, x = 0, y = 0] }) => {
    const place = Math.abs(d) > Math.abs(c) ? (y - lower) / (upper - lower) : (x - left) / (right - left);
    return str.trim() === '' || place < edge || place > 1 - edge;
  });
}

/** True when pictures take most of the page. */
function isPicture(
  { pictureArea }: DrawnPage,
  [left = 0, lower = 0, right = 0, upper = 0]: readonly number[],
): boolean {
  return pictureArea > ((right - left) * (upper - lower)) / 2;
}

/** What is stamped on the pages of a bundle is no longer, while receipts that are alike have more lines. */
const longestStamp = 100;
const mostLines = 2;

/**
 * Pages that say the same but for a number, such as "Exhibit AB1, page 12 of 86": a scan may lie below. The places of those
 * that belong together. Some follow each other, unlike the sheets that part a bundle, with a firm's sign above "Exhibit 3".
 */
function alikePages(pages: readonly PageText[]): readonly number[][] {
  const alike = new Map<string, number[]>();
  for (const [index, { text, isPartial }] of pages.entries()) {
    const words = text.replace(/[\s\d]+/g, '');
    if (isPartial || words === '' || words.length > longestStamp || text.split('\n').length > mostLines) continue;
    alike.set(words, [...(alike.get(words) ?? []), index]);
  }
  return [...alike.values()].filter((places) => places.some((place, index) => place + 1 === places[index + 1]));
}

/** What the pages of a file draw, told without unpacking a single picture. */
class PageDrawings {
  private readonly document: PdfDocument;
  private readonly bytes: Uint8Array;
  private untilPicture: Promise<OpenPdf> | undefined;

  constructor(document: PdfDocument, bytes: Uint8Array) {
    this.document = document;
    this.bytes = bytes;
  }

  /** All steps but the pictures, which are larger than allowed here. */
  of(number: number): Promise<Drawing> {
    return drawingOf(this.document, number);
  }

  /** True when the page shows pictures or outlines. */
  async showMore(number: number): Promise<boolean> {
    const drawing = await this.of(number);
    // The first picture ends this list.
    this.untilPicture ??= openPdf(this.bytes, { maxImageSize: 0, stopAtErrors: true });
    const untilPicture = await drawingOf((await this.untilPicture).document, number);
    return untilPicture.fnArray.length < drawing.fnArray.length || hasOutlines(drawing);
  }

  async close(): Promise<void> {
    // One that couldn't be opened was told of when it was asked for.
    await (await this.untilPicture?.catch(() => undefined))?.close();
  }
}

async function drawingOf(document: PdfDocument, number: number): Promise<Drawing> {
  const page = await document.getPage(number);
  const { fnArray, argsArray } = await page.getOperatorList();
  page.cleanup();
  return { fnArray, argsArray };
}

export interface PagePicture {
  /** PNG, sharp enough to be read by a model and by people. */
  png: Uint8Array;
  /** Nothing that could be read stands on it, as on the back of a scanned sheet. */
  isBlank: boolean;
}

export async function drawPdfPage(file: string, number: number): Promise<PagePicture> {
  const { document, close } = await openPdf(await readFile(file));
  try {
    if (!(number >= 1 && number <= document.numPages)) throw new Error('页码不存在');
    const page = await document.getPage(number);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: Math.min(1.5, 1800 / Math.max(width, height)) });
    const canvas = createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
    // The reader knows the canvas of browsers, of which this one is a likeness.
    await page.render({ canvas: canvas as never, viewport }).promise;
    return { png: canvas.toBuffer('image/png'), isBlank: isBlank(canvas) };
  } finally {
    await close();
  }
}

/** The edges don't count: they show punched holes and the shadow of the scanner's lid. */
function isBlank(canvas: Canvas): boolean {
  const { width, height } = canvas;
  const [left, top] = [Math.floor(width * 0.08), Math.floor(height * 0.04)];
  const { data } = canvas.getContext('2d').getImageData(left, top, width - 2 * left, height - 2 * top);
  const paper = data.filter((_, index) => index % 4 === 1).toSorted();
  const brightness = paper[paper.length >> 1] ?? 255;
  // A few specks of dust, less than a sign takes.
  return paper.findIndex((value) => value > brightness - 50) < 80;
}

function describePdfError(error: unknown): Error {
  const name = error instanceof Error ? error.name : '';
  if (name === 'PasswordException') return new Error('PDF 设有密码，请移除密码后重新导入。', { cause: error });
  const isLocked = error instanceof Error && /encrypt|crypto/i.test(error.message);
  if (isLocked) return new Error('PDF 已用证书加密，请向提供方索取未加密的副本。', { cause: error });
  return new Error('PDF 文件已损坏或不完整，请重新导出后导入。', { cause: error });
}

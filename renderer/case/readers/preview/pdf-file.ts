import * as pdfjs from 'pdfjs-dist/legacy/build/pdf.mjs';
// oxlint-disable-next-line import/default -- the address, which the build gives
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';
import drawerAddress from 'pdfjs-dist/legacy/build/pdf.renderer.min.mjs?url';
import { readDrawing } from '../../../../common/pdf-signs.ts';
import { wordsOf } from '../../../../common/pdf-words.ts';
import { reasons, Unreadable } from './unreadable.ts';

pdfjs.GlobalWorkerOptions.workerSrc = workerAddress;

/** A thread that reads a file, and one that draws its busiest pages: a hostile one may keep both busy for ever. */
interface Threads {
  reader: pdfjs.PDFWorker;
  drawer: Worker;
}

const startThreads = (): Threads => ({
  reader: new pdfjs.PDFWorker({ verbosity: 0 }),
  drawer: new Worker(drawerAddress, { type: 'module' }),
});

/** They take longer to start than a page to be drawn, so two stand ready for the next file. */
let ready: Threads | undefined;
const prepare = () => void (ready ??= startThreads());
prepare();

function takeThreads(): Threads {
  const threads = ready ?? startThreads();
  ready = undefined;
  // Not while this file needs the processor.
  requestIdleCallback(prepare, { timeout: 2000 });
  return threads;
}

export type PdfDocument = pdfjs.PDFDocumentProxy;

export interface OpenPdf {
  document: Promise<PdfDocument>;
  close: () => void;
}

/** Opens a file in threads of its own, so that a hostile one keeps nothing else waiting. Whoever opens it closes it. */
export function openPdf(bytes: Uint8Array): OpenPdf {
  const { reader, drawer } = takeThreads();
  // It is taken from there at once. One that the library starts itself would not end with the file.
  pdfjs.GlobalWorkerOptions.rendererPorts = [drawer];
  const task = pdfjs.getDocument({
    worker: reader,
    data: bytes,
    // Without these, Chinese text in fonts that the file doesn't bring along is empty.
    cMapUrl: '/pdf/cmaps/',
    cMapPacked: true,
    standardFontDataUrl: '/pdf/standard_fonts/',
    wasmUrl: '/pdf/wasm/',
    iccUrl: '/pdf/iccs/',
    maxImageSize: 2 ** 28,
    verbosity: 0,
  });
  return {
    document: task.promise.catch((cause: unknown) => {
      const isLocked =
        cause instanceof Error && /PasswordException|encrypt|crypto/i.test(`${cause.name} ${cause.message}`);
      throw new Unreadable(isLocked ? reasons.locked : reasons.damaged, cause);
    }),
    close: () => {
      task.destroy().catch(() => undefined);
      reader.destroy();
      drawer.terminate();
    },
  };
}

/** Pictures larger than this are refused by browsers, or take the memory that all others need. */
const maxPixels = 2 ** 25;
const maxEdge = 2 ** 14;
/** As many pixels for each point of the paper are the most that a page gets. */
const largest = 1.2;

/** The busiest pages of court papers and reports have 14,000. As many as this hold the window for a second at most. */
const mostNumbersHere = 100_000;
/** Plans of buildings have many more. A browser takes 200 bytes and more for each. */
const mostNumbers = 6_000_000;

/** Ends the drawing of a page whose lines have too many points: a browser can't be stopped while it draws one of them. */
function countLines(most: number): Parameters<pdfjs.PDFPageProxy['render']>[0]['operationsFilter'] {
  let numbers = 0;
  return (index, { fnArray, argsArray }) => {
    if (fnArray[index] === pdfjs.OPS.constructPath) {
      const [, lines] = argsArray[index] as [number, [ArrayLike<number> | null] | null];
      numbers += lines?.[0]?.length ?? 0;
    }
    if (numbers > most) throw new Unreadable(reasons.tooMuch);
    return true;
  };
}

export interface PageOptions {
  /** The room that it may take; it never becomes much larger than on paper. */
  width: number;
  signal: AbortSignal;
}

export interface DrawnPage {
  canvas: HTMLCanvasElement;
  scale: number;
  /** The part of a page that is wider than its room which begins with the words. */
  left: number;
  /** Lays the page's text over its picture, so that it can be marked, and answers it. */
  addText: (layer: HTMLElement) => Promise<string>;
}

export async function drawPage(document: PdfDocument, number: number, options: PageOptions): Promise<DrawnPage> {
  const { width, signal } = options;
  const page = await document.getPage(number);
  signal.throwIfAborted();
  const paper = page.getViewport({ scale: 1 });
  const whole = Math.min(largest, width / paper.width);
  const empty = whole < largest ? await emptyMargins(page, paper) : { left: 0, right: 0 };
  signal.throwIfAborted();
  const beside = empty.left + empty.right;
  const scale = beside > 0 ? Math.max(whole, Math.min(largest, width / (paper.width - beside))) : whole;
  const hidden = Math.max(0, paper.width * scale - width);
  const viewport = page.getViewport({ scale });
  const density = Math.min(
    window.devicePixelRatio,
    Math.sqrt(maxPixels / (viewport.width * viewport.height)),
    maxEdge / Math.max(viewport.width, viewport.height),
  );
  const canvas = window.document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(viewport.width * density));
  canvas.height = Math.max(1, Math.round(viewport.height * density));
  canvas.style.width = `${viewport.width}px`;
  canvas.style.height = `${viewport.height}px`;
  const draw = async (most: number, canvasContext?: CanvasRenderingContext2D) => {
    const drawing = page.render({
      canvas,
      viewport: page.getViewport({ scale: scale * density }),
      operationsFilter: countLines(most),
      // With it, the page is drawn here and not in the other thread.
      ...(canvasContext && { canvasContext }),
    });
    const stop = () => drawing.cancel();
    signal.addEventListener('abort', stop);
    try {
      await drawing.promise;
    } finally {
      signal.removeEventListener('abort', stop);
    }
  };
  try {
    // The other thread may lose thin strokes of letters: of 二 one is left, and of 一 none.
    await draw(mostNumbersHere, canvas.getContext('2d', { alpha: false })!);
  } catch (failure) {
    if (!(failure instanceof Unreadable)) throw failure;
    await draw(mostNumbers);
  } finally {
    // Each page of a scan takes 30 MB and more, which would be kept as long as the file is open.
    page.cleanup();
  }
  return {
    canvas,
    scale: scale * page.userUnit,
    left: scale > whole ? (hidden * empty.left) / beside : 0,
    async addText(container) {
      const layers = await document.getOptionalContentConfig();
      const isShown = (layer: unknown) => layers.isVisible(layer);
      const { signs } = readDrawing(await page.getOperatorList(), pdfjs.OPS, page, isShown);
      // Here, too, the pictures came along.
      page.cleanup();
      signal.throwIfAborted();
      // Each piece is turned and stretched to its place, whatever its font.
      const items = wordsOf(signs).map((piece) => ({ ...piece, dir: 'ltr', height: 0, fontName: 'any' }));
      const styles = {
        any: { fontFamily: 'sans-serif', ascent: 0.8, descent: -0.2, vertical: false },
      };
      const textContentSource = { items, styles, lang: null };
      const layer = new pdfjs.TextLayer({ textContentSource, container, viewport });
      const stop = () => layer.cancel();
      signal.addEventListener('abort', stop);
      try {
        await layer.render();
      } finally {
        signal.removeEventListener('abort', stop);
      }
      return layer.textContentItemsStr.join('');
    },
  };
}

/** As much of a margin stays beside the words, and no more of a page than this is taken for one. */
const leastMargin = 12;
const widestMargin = 0.18;

/**
 * What the words of a page leave free on both sides. Stamps may stand there, so it is scrolled out of sight and not cut
 * off. A scan has no words, or only a number that was put on it, and is shown whole.
 */
async function emptyMargins(page: pdfjs.PDFPageProxy, paper: pdfjs.PageViewport) {
  const { items } = await page.getTextContent();
  const words = items.filter((item) => 'str' in item && item.str.trim() !== '') as {
    transform: number[];
    width: number;
    height: number;
  }[];
  const edges = words.flatMap(({ transform: [a = 0, b = 0, , , x = 0, y = 0], width }) => {
    const size = Math.hypot(a, b) || 1;
    const end = [x + (width * a) / size, y + (width * b) / size] as const;
    return [paper.convertToViewportPoint(x, y)[0] as number, paper.convertToViewportPoint(...end)[0] as number];
  });
  if (words.length < 10) return { left: 0, right: 0 };
  const free = (room: number) => Math.max(0, Math.min(room, widestMargin * paper.width) - leastMargin);
  return { left: free(Math.min(...edges)), right: free(paper.width - Math.max(...edges)) };
}

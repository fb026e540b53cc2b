import { drawPage, type DrawnPage, type PdfDocument } from './pdf-file.ts';

interface Drawing {
  drawn: Promise<DrawnPage>;
  stop: AbortController;
}

export interface PageDrawer {
  readonly numPages: number;
  /** The file was closed, so that no page can be drawn any more. */
  isClosed: () => boolean;
  draw: (page: number, width: number) => Drawing;
  /** Draws a page that will probably be turned to, so that it is there at once. */
  prepare: (page: number, width: number) => void;
}

/** A page ahead that takes longer than this is left until somebody asks for it. */
const patience = 3000;

export function createPageDrawer(pdf: PdfDocument): PageDrawer {
  let ahead: (Drawing & { page: number; width: number; limit: ReturnType<typeof setTimeout> }) | undefined;

  const begin = (page: number, width: number): Drawing => {
    const stop = new AbortController();
    return { drawn: drawPage(pdf, page, { width, signal: stop.signal }), stop };
  };
  return {
    numPages: pdf.numPages,
    isClosed: () => pdf.loadingTask.destroyed,
    draw(page, width) {
      const prepared = ahead;
      ahead = undefined;
      clearTimeout(prepared?.limit);
      if (prepared?.page === page && prepared.width === width && !prepared.stop.signal.aborted) return prepared;
      prepared?.stop.abort();
      return begin(page, width);
    },
    prepare(page, width) {
      if (page > pdf.numPages) return;
      const drawing = begin(page, width);
      const limit = setTimeout(() => drawing.stop.abort(), patience);
      ahead = { ...drawing, page, width, limit };
      // What is wrong with the page is told when it is turned to.
      drawing.drawn.catch(() => drawing.stop.abort()).finally(() => clearTimeout(limit));
    },
  };
}

/*
 * Compares two ways to reach page 200 of the same PDF and returns the ratio of their medians, so 2
 * means that the workbench takes twice as long. The bare side runs first and closes its browser
 * before the workbench opens. Both sides run one round more than they count and drop the first,
 * which leaves seven times each.
 */
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import puppeteer from 'puppeteer-core';
import { findBrowser } from '../desktop-shell/src/find-browser.mjs';
import { judgment, judgmentBytes, openLargeWorkbench } from './large-workbench.ts';
import { median } from './median.ts';

const rounds = 7;
const reader = new URL('../node_modules/pdfjs-dist/', import.meta.url);

/**
 * From the press on a citation to the painted page 200 of a PDF of 250 pages that isn't open yet, against the same reader
 * drawing that page in an empty page that has the bytes already.
 */
export async function measure(): Promise<number> {
  const bare = await measureBarePage();
  const { page, passage, end } = await openLargeWorkbench();
  try {
    const times: number[] = [];
    // The first time the reader's code is loaded.
    for (let round = 0; round <= rounds; round++) {
      const time = await page.evaluate((id) => {
        // The text layer has to carry the label of page 200, so a canvas alone or another page
        // doesn't end the timing.
        const isShown = () =>
          document.querySelector('.pdf-page .textLayer')?.textContent.includes('第 200 页') ?? false;
        return window.untilPainted(
          () => dispatchEvent(new CustomEvent('corvelane:case-source', { detail: id })),
          isShown,
        );
      }, passage);
      if (round > 0) times.push(time);
      // Closes the document again, so that the next round has to open it anew instead of finding
      // it on the screen.
      await page.locator(`::-p-xpath(//button[@aria-label="关闭 ${judgment}"])`).click();
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
    return median(times) / bare;
  } finally {
    await end();
  }
}

/**
 * Serves an empty page, the PDF and the reader's own files from a local server, then times the
 * reader in a browser without the program around it.
 */
async function measureBarePage(): Promise<number> {
  const data = judgmentBytes();
  const server = createServer((request, response) => {
    const path = request.url ?? '/';
    if (path === '/')
      response
        .setHeader('Content-Type', 'text/html')
        .end(`<!doctype html><main></main><script type="module" src="/legacy/build/pdf.mjs"></script>`);
    else if (path === '/file') response.end(data);
    else {
      readFile(new URL(`.${path}`, reader)).then(
        (bytes) => response.setHeader('Content-Type', path.endsWith('.mjs') ? 'text/javascript' : '').end(bytes),
        () => response.writeHead(404).end(),
      );
    }
  });
  // Port 0 lets the system pick a free port, which `server.address()` tells once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const browser = await puppeteer.launch({ executablePath: findBrowser()!, args: ['--no-sandbox'], pipe: true });
  try {
    const page = await browser.newPage();
    await page.setViewport({ width: 1480, height: 980 });
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    // The function runs in the browser and can't see this module's variables, so `rounds` is
    // handed over as `count`.
    const times = await page.evaluate(async (count) => {
      const pdfjs = (globalThis as unknown as { pdfjsLib: typeof import('pdfjs-dist') }).pdfjsLib;
      pdfjs.GlobalWorkerOptions.workerSrc = '/legacy/build/pdf.worker.min.mjs';
      const bytes = await (await fetch('/file')).arrayBuffer();
      const measured: number[] = [];
      for (let round = 0; round <= count; round++) {
        // pdf.js may transfer the buffer to its worker, which would leave it empty for the next
        // round. Each round therefore gets a copy, made before the clock starts.
        const copy = new Uint8Array(bytes.slice(0));
        const start = performance.now();
        const task = pdfjs.getDocument({
          data: copy,
          cMapUrl: '/cmaps/',
          cMapPacked: true,
          standardFontDataUrl: '/standard_fonts/',
        });
        const sheet = await (await task.promise).getPage(200);
        const viewport = sheet.getViewport({ scale: 1.2 });
        const canvas = document.createElement('canvas');
        canvas.width = viewport.width;
        canvas.height = viewport.height;
        const layer = document.createElement('div');
        document.querySelector('main')!.replaceChildren(canvas, layer);
        await sheet.render({ canvas, viewport }).promise;
        const text = new pdfjs.TextLayer({
          textContentSource: sheet.streamTextContent(),
          container: layer,
          viewport,
        });
        await text.render();
        // The frame callback runs before the browser paints, and the timeout after it gives the
        // paint time to happen before the clock is read.
        await new Promise(requestAnimationFrame);
        await new Promise((resolve) => setTimeout(resolve));
        if (round > 0) measured.push(performance.now() - start);
        // Releases the document after the time is taken, so its cost isn't counted and the next
        // round loads everything again.
        await task.destroy();
      }
      return measured;
    }, rounds);
    return median(times);
  } finally {
    await browser.close();
    server.close();
  }
}

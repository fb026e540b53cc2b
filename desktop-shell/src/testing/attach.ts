import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Browser, connect, type Frame, type Page } from 'puppeteer-core';
import { origin, shellPath } from '../page-origin.ts';

/** Attaches a test program to the windows of a program that was started with `automation`; nothing until they are there. */
export async function attachToWindows(userDataDir: string): Promise<Browser | undefined> {
  const text = await readFile(join(userDataDir, 'browser', 'DevToolsActivePort'), 'utf8').catch(() => '');
  const [port, path] = text.split('\n');
  if (!port || !path) return undefined;
  // A file that a killed run has left behind names a port where nobody answers.
  return connect({ browserWSEndpoint: `ws://127.0.0.1:${port}${path}`, defaultViewport: null }).catch(() => undefined);
}

/** The pages of the open windows, oldest first. */
export async function windowPages(browser: Browser): Promise<Page[]> {
  return (await browser.pages()).filter((page) => page.url().startsWith(origin));
}

/** The dialog that lies over a page, once it can be used. */
export async function openDialog(page: Page): Promise<Frame | undefined> {
  const frame = page.frames().find((one) => one.url().startsWith(`${origin}${shellPath}dialog/`));
  return (await frame?.$('body[data-corvelane-ready]').catch(() => null)) ? frame : undefined;
}

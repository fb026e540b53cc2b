import { spawn } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'puppeteer-core';
import { attachToWindows } from '../desktop-shell/src/testing/attach.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
/** Long after the first paint: whoever looks at a window while it starts slows it down. */
const settled = 2000;

/** The moment at which the only window of a browser painted first, in milliseconds since `start`. */
async function firstPaint(userDataDir: string, start: number): Promise<{ page: Page; time: number }> {
  for (let attempt = 0; attempt < 10; attempt++) {
    await new Promise((resolve) => setTimeout(resolve, settled));
    const browser = await attachToWindows(userDataDir);
    const [page] = (await browser?.pages()) ?? [];
    // It may still be on its way to its first address.
    const time = await page
      ?.evaluate(() => {
        const [first] = performance.getEntriesByType('paint');
        return first && performance.timeOrigin + first.startTime;
      })
      .catch(() => undefined);
    if (page && time !== undefined) return { page, time: time - start };
  }
  throw new Error('No window was opened.');
}

/** What else a started program is asked: about its only page, as a moment of the clock, or about its processes. */
export type Question = (about: { page: Page; start: number; pid: number }) => Promise<number>;

/** Starts a program with one window and gives the time until it had painted first, or the answer to a question. */
export async function launch(
  program: string,
  args: readonly string[],
  userDataDir: string,
  env: NodeJS.ProcessEnv = {},
  ask?: Question,
): Promise<number> {
  await rm(join(userDataDir, 'browser', 'DevToolsActivePort'), { force: true });
  const start = performance.timeOrigin + performance.now();
  // For whoever measures behind certificates of their own: Node reads them at each start, which takes as long as all of ours.
  const { NODE_EXTRA_CA_CERTS: _certificates, ...usual } = process.env;
  const child = spawn(program, args, { cwd: root, stdio: 'ignore', env: { ...usual, ...env } });
  const ended = new Promise((resolve) => child.once('exit', resolve));
  const { page, time } = await firstPaint(userDataDir, start);
  const answer = await ask?.({ page, start, pid: child.pid ?? 0 });
  await page.close({ runBeforeUnload: true });
  await ended;
  return answer ?? time;
}

export function assertDisplay(): void {
  if (process.platform === 'linux' && !process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY'])
    throw new Error('Windows can only be measured on a display, such as the one of xvfb-run.');
}

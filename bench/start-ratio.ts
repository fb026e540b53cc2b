import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'puppeteer-core';
import { browserProgram, launchFlags } from '../desktop-shell/src/browser.ts';
import { attachToWindows } from '../desktop-shell/src/testing/attach.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
const rounds = 7;

/** Long after the first paint: whoever looks at a window while it starts slows it down. */
const settled = 2000;

/** The moment at which the only window of a browser painted first, in milliseconds since `start`. */
async function firstPaint(userDataDir: string, start: number): Promise<{ page: Page; time: number }> {
  await new Promise((resolve) => setTimeout(resolve, settled));
  const browser = await attachToWindows(userDataDir);
  const [page] = (await browser?.pages()) ?? [];
  if (!page) throw new Error('No window was opened.');
  const painted = await page.evaluate(
    () => performance.timeOrigin + (performance.getEntriesByType('paint')[0]?.startTime ?? NaN),
  );
  return { page, time: painted - start };
}

async function launch(
  program: string,
  args: readonly string[],
  userDataDir: string,
  env: NodeJS.ProcessEnv = {},
): Promise<number> {
  await rm(join(userDataDir, 'browser', 'DevToolsActivePort'), { force: true });
  const start = performance.timeOrigin + performance.now();
  const child = spawn(program, args, { cwd: root, stdio: 'ignore', env: { ...process.env, ...env } });
  const ended = new Promise((resolve) => child.once('exit', resolve));
  const { page, time } = await firstPaint(userDataDir, start);
  await page.close({ runBeforeUnload: true });
  await ended;
  return time;
}

const median = (values: readonly number[]) =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? NaN;

/** From `npm start` to the first painted page, against an empty application window of the same browser. */
export async function measure(): Promise<number> {
  if (process.platform === 'linux' && !process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY'])
    throw new Error('Windows can only be measured on a display, such as the one of xvfb-run.');
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const ours: number[] = [];
  const empty: number[] = [];
  try {
    // The first round of each fills its profile and doesn't count.
    for (let round = 0; round <= rounds; round++) {
      const data = join(folder, 'ours');
      const time = await launch('npm', ['start'], data, {
        CORVELANE_USER_DATA_DIR: data,
        CORVELANE_HOME: join(folder, 'home'),
        CORVELANE_TEST_MODE: 'foreground',
      });
      const other = join(folder, 'empty');
      const flags = [...launchFlags(join(other, 'browser')), '--remote-debugging-port=0', '--window-size=1480,980'];
      const emptyTime = await launch(browserProgram(), [...flags, '--app=data:text/html,<title>Empty</title>.'], other);
      if (round > 0) {
        ours.push(time);
        empty.push(emptyTime);
      }
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  console.error(`start-ratio: ${median(ours).toFixed(0)} ms against ${median(empty).toFixed(0)} ms`);
  return median(ours) / median(empty);
}

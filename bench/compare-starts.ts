import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { browserProgram, launchFlags } from '../desktop-shell/src/browser.ts';
import { startRealStore } from '../main/threads/testing/real-store.ts';
import { addThreads } from './large-store.ts';
import { assertDisplay, launch, type Question } from './launch.ts';
import { median } from './median.ts';

const rounds = 7;

/**
 * `npm start` against an empty application window of the same browser, by turns: the time to the first paint, or the
 * answer to a question. `projects` are known from the start, with ten threads each.
 */
export async function compareStarts(figure: string, ask?: Question, projects = 0): Promise<number> {
  assertDisplay();
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const ours: number[] = [];
  const empty: number[] = [];
  try {
    if (projects > 0) await writeProjects(join(folder, 'ours'), projects);
    // The first round of each fills its profile and doesn't count.
    for (let round = 0; round <= rounds; round++) {
      const data = join(folder, 'ours');
      const env = {
        CORVELANE_USER_DATA_DIR: data,
        CORVELANE_HOME: join(data, 'home'),
        CORVELANE_TEST_MODE: 'foreground',
      };
      const time = await launch('npm', ['start'], data, env, ask);
      const other = join(folder, 'empty');
      const flags = [...launchFlags(join(other, 'browser')), '--remote-debugging-port=0', '--window-size=1480,980'];
      const emptyTime = await launch(
        browserProgram(),
        [...flags, '--app=data:text/html,<title>Empty</title>.'],
        other,
        {},
        ask,
      );
      if (round > 0) {
        ours.push(time);
        empty.push(emptyTime);
      }
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  console.error(`${figure}: ${median(ours).toFixed(0)} against ${median(empty).toFixed(0)}`);
  return median(ours) / median(empty);
}

/** For one who can read and type: the largest thing that the window shows is painted. */
export const untilContent: Question = async ({ page, start }) => {
  const painted = await page.evaluate(async () => {
    const largest = await new Promise<number>((resolve) => {
      const observer = new PerformanceObserver((list) => resolve(list.getEntries().at(-1)?.startTime ?? NaN));
      observer.observe({ type: 'largest-contentful-paint', buffered: true });
    });
    return performance.timeOrigin + largest;
  });
  return painted - start;
};

async function writeProjects(userDataDir: string, projects: number): Promise<void> {
  await mkdir(userDataDir, { recursive: true });
  const { driver } = startRealStore(userDataDir);
  for (let number = 0; number < projects; number++) {
    await mkdir(join(userDataDir, `case ${number}`));
    const { workspace } = await driver.syncWorkspace(join(userDataDir, `case ${number}`));
    // The thread that the window shows; the others are listed only.
    if (number === 0) await driver.createSession(workspace, { title: 'The first one' });
  }
  await driver.close();
  addThreads(join(userDataDir, 'catalogs.json'));
}

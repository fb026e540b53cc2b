import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { browserProgram, launchFlags } from '../desktop-shell/src/browser.ts';
import { assertDisplay, launch, median } from './launch.ts';

const rounds = 7;

/** From `npm start` to the first painted page, against an empty application window of the same browser. */
export async function measure(): Promise<number> {
  assertDisplay();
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

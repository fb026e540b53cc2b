/*
 * Makes a repository of many small files, changes some of them, and times the app's list of
 * changes against `git status` in the same folder. Both are measured in each round, so a slow
 * spell of the machine tends to touch both, and the result is the ratio of their medians.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { median } from './median.ts';
import { startApp } from '../tests/support/app.ts';
import { pressWithControl, startThread } from '../tests/support/start-thread.ts';

const FILES = 50_000;
const CHANGED = 2000;
const ROUNDS = 7;

/** From Ctrl+D to the drawn list of changes in a large repository, against git's own status of it. */
export async function measure(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-changes-'));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, maxBuffer: 2 ** 26, stdio: 'pipe' });
  // The index alone decides the path, so a second call with a smaller count overwrites the first
  // files. The 2000 changed ones are spread over all 500 folders, four in each.
  const write = async (count: number, text: string) => {
    for (let index = 0; index < count; index++)
      await writeFile(join(folder, `folder ${index % 500}`, `file ${index}.md`), text);
  };
  for (let index = 0; index < 500; index++) await mkdir(join(folder, `folder ${index}`));
  await write(FILES, 'one\n');
  git('init', '-q');
  git('add', '-A');
  // The identity comes with the command, so the commit needs no configured user.
  git('-c', 'user.name=a', '-c', 'user.email=a', 'commit', '-qm', 'all');
  await write(CHANGED, 'changed\n');

  const app = await startApp({ workspaces: [folder] });
  try {
    const page = await app.page();
    const { workspaceId } = await startThread(page, 'Changes');
    await page.evaluate(async (id) => {
      const { corvelaneApp } = globalThis as unknown as { corvelaneApp: CorvelaneApp };
      await corvelaneApp.setProjectTrust(id, true);
    }, workspaceId);
    const shown: number[] = [];
    const bare: number[] = [];
    for (let round = 0; round <= ROUNDS; round++) {
      // The pauses keep work left over from the last step out of the next measured span.
      await new Promise((resolve) => setTimeout(resolve, 1000));
      const start = performance.now();
      await pressWithControl(page, 'd');
      await page.waitForSelector('.change-row');
      const drawn = performance.now();
      // The list is closed again; rows left standing would satisfy the next round's wait at once.
      await pressWithControl(page, 'd');
      await new Promise((resolve) => setTimeout(resolve, 1000));
      const before = performance.now();
      git('status', '--porcelain', '-z');
      const after = performance.now();
      // The first time the list's code is loaded.
      if (round === 0) continue;
      shown.push(drawn - start);
      bare.push(after - before);
    }
    console.error(`changes-ratio: ${median(shown).toFixed(0)} ms against ${median(bare).toFixed(0)} ms`);
    return median(shown) / median(bare);
  } finally {
    await app.stop();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

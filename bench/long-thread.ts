import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { startRealStore } from '../main/threads/testing/real-store.ts';
import { SessionFile } from '../runtime-driver/src/sessions/session-file.ts';
import { startApp } from '../tests/support/app.ts';
import { addThreads } from './large-store.ts';
import { writeTurns } from './written-turns.ts';

export interface LongThread {
  /** The only window of the built program. */
  page: Page;
  /** The ids of the long thread and of a short one. */
  long: string;
  short: string;
  end: () => Promise<void>;
}

/**
 * The program with a thread that a lawyer has worked in for months, and others in the list. One of its messages
 * is long, as in most threads. `projects` are further folders with ten threads each.
 */
export async function openLongThread({ rows = 3000, others = 0, projects = 0 } = {}): Promise<LongThread> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const project = join(folder, 'case');
  await mkdir(project);
  const { driver } = startRealStore(folder);
  const workspace = (await driver.syncWorkspace(project)).workspace;
  const { ref: short } = await driver.createSession(workspace, { title: 'Short' });
  const { ref: long } = await driver.createSession(workspace, { title: 'Long' });
  for (const [ref, count] of [
    [short, 8],
    [long, rows],
  ] as const) {
    const file = await SessionFile.open((await driver.getSessionFilePath(ref)) ?? '');
    writeTurns(file, count / 4, (turn) => ({
      found: 'The tenant pays on the first day. '.repeat(20),
      answer: `${ANSWERS[turn % 3]}${turn === 1 ? ' And so on.'.repeat(200) : ''}\n\nEnd of turn ${turn}.`,
    }));
  }
  for (let number = 0; number < others; number++) await driver.createSession(workspace, { title: `Thread ${number}` });
  for (let number = 0; number < projects; number++) {
    await mkdir(join(folder, `case ${number}`));
    await driver.syncWorkspace(join(folder, `case ${number}`));
  }
  await driver.close();
  if (projects > 0) addThreads(join(folder, 'catalogs.json'));

  const app = await startApp({ userDataDir: folder, home: join(folder, 'home'), workspaces: [project] });
  const page = await app.page();
  await page.waitForSelector(`[data-session-id="${long.sessionId}"]`);
  return {
    page,
    long: long.sessionId,
    short: short.sessionId,
    end: async () => {
      await app.stop();
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Runs in the page: from the click on a thread to its painted end, in milliseconds. */
export async function openThread(sessionId: string, lastWords: string): Promise<number> {
  const start = performance.now();
  document.querySelector<HTMLElement>(`[data-session-id="${sessionId}"] button`)?.click();
  for (;;) {
    await new Promise(requestAnimationFrame);
    // The frame is painted when the next task runs.
    await new Promise((resolve) => setTimeout(resolve));
    const pane = document.querySelector('.timeline-pane');
    const rows = pane?.querySelectorAll('[data-message-id]') ?? [];
    const isAtEnd = pane && pane.scrollHeight - pane.scrollTop - pane.clientHeight <= 1;
    if (isAtEnd && rows[rows.length - 1]?.textContent.includes(lastWords)) return performance.now() - start;
    if (performance.now() - start > 20_000) throw new Error('The thread did not open.');
  }
}

const ANSWERS = [
  '**Not on this notice.** The two breaches follow different rules.\n\n- Repair the door now.\n- Keep the invoice.',
  'Accepting later rent, knowing of the arrears, waives the right to forfeit for them. A fresh notice stays open.',
  '| Breach | Required |\n|---|---|\n| Rent | Fourteen days |\n| Fire door | A notice that names it |\n\nSo it fails.',
];

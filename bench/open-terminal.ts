import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { startApp } from '../tests/support/app.ts';
import { pressWithControl, startThread } from '../tests/support/start-thread.ts';

export interface OpenTerminal {
  page: Page;
  folder: string;
  /** Types a command, and answers how long it took until the text stood in the panel. */
  run: (command: string, text: string) => Promise<number>;
  end: () => Promise<void>;
}

/** The built program with a terminal in an empty project. */
export async function openTerminal(): Promise<OpenTerminal> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-terminal-'));
  const app = await startApp({ workspaces: [folder], env: { SHELL: '/bin/sh', PS1: '$ ' } });
  const page = await app.page();
  await startThread(page, 'Terminal');
  await pressWithControl(page, 'j');
  await page.waitForSelector('.xterm-helper-textarea:focus');
  await waitForText(page, '$ ');
  return {
    page,
    folder,
    async run(command, text) {
      const start = performance.now();
      await page.keyboard.sendCharacter(command);
      await page.keyboard.press('Enter');
      await waitForText(page, text);
      return performance.now() - start;
    },
    async end() {
      await app.stop();
      await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Waits until the text stands in the terminal; looked at with every frame. */
export async function waitForText(page: Page, text: string): Promise<void> {
  await page.waitForFunction(
    (wanted) => [...document.querySelectorAll('.xterm-rows > div')].some((row) => row.textContent.includes(wanted)),
    { polling: 'raf', timeout: 60_000 },
    text,
  );
}

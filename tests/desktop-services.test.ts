/*
 * Drives the running app where its work reaches beyond the window: a shell in the terminal, a
 * notification written to a log, and the download of an update. The hooks give a test a fresh
 * temporary folder and kill the app before that folder is removed. Results are read from the
 * outside, in the process table, in files and in what the release server was asked for, and polled
 * with a shared patience because the app answers in its own time.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { patience, startApp, type RunningApp } from './support/app.ts';
import { installer, startReleaseServer } from './support/release-server.ts';
import { pressWithControl, startThread } from './support/start-thread.ts';

let folder: string;
let app: RunningApp | undefined;

beforeEach(async () => (folder = await mkdtemp(join(tmpdir(), 'corvelane-services-'))));
afterEach(async () => {
  await app?.kill();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

const toggleTerminal = (page: Page) => pressWithControl(page, 'j');
const screen = (page: Page) =>
  page.$$eval('.xterm-rows > div', (rows) => rows.map((row) => row.textContent.trimEnd()).join('\n'));

test.each(['stop', 'kill'] as const)(
  'what runs in a terminal goes on while it is hidden, and ends at %s',
  async (end) => {
    app = await startApp({ workspaces: [folder], env: { SHELL: '/bin/sh' } });
    const page = await app.page();
    await startThread(page, 'Build');
    await toggleTerminal(page);
    await page.waitForSelector('.xterm-helper-textarea:focus');
    // The shell replaces $$ with its own process number, and exec then lets sleep take over that
    // same process. So the number read from the screen still belongs to what runs at the end. The
    // half second leaves time to hide the terminal before the file is written.
    await page.keyboard.type('echo "pid <$$>"; sleep 0.5; echo built > result; exec sleep 1000');
    await page.keyboard.press('Enter');
    const pid = await vi.waitFor(async () => {
      // The typed command is on the screen too, but as <$$>, which has no digits. Only the answer
      // of the shell matches.
      const found = /pid <(\d+)>/.exec(await screen(page))?.[1];
      if (found === undefined) throw new Error('The shell has not answered.');
      return Number(found);
    }, patience);
    await toggleTerminal(page);
    await page.waitForSelector('.terminals', { hidden: true });
    await vi.waitFor(async () => expect(await readdir(folder)).toContain('result'), patience);
    await toggleTerminal(page);
    await vi.waitFor(async () => expect(await screen(page)).toContain(`pid <${pid}>`), patience);
    await app[end]();
    // Signal 0 delivers nothing and merely asks whether the process exists; ESRCH means that it is
    // gone. The end may take a moment, hence the polling.
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), patience);
  },
);

test('a thread that was left calls its lawyer back', async () => {
  const log = join(folder, 'log.jsonl');
  app = await startApp({ workspaces: [folder], env: { CORVELANE_NOTIFICATION_LOG_PATH: log } });
  const page = await app.page();
  const left = await startThread(page, '起草答辩状');
  // Starting a second thread leaves the first, whose reference then goes into the failure event.
  await startThread(page, 'Another');
  const event = { sessionRef: left, timestamp: new Date().toISOString(), type: 'runFailed', error: { message: 'No.' } };
  await app.hook('emitSessionEvent', event);
  await vi.waitFor(
    async () => expect(await readFile(log, 'utf8')).toContain('"title":"起草答辩状","body":"No."'),
    patience,
  );
});

test('a download that was killed is offered anew, and then fetched whole', async () => {
  const server = await startReleaseServer();
  try {
    server.publish('99.0.0');
    const file = 'corvelane-99.0.0-x64-setup.exe';
    // Just the first 1000 bytes are on offer, so the app is killed while its download is
    // incomplete.
    server.files.set(file, { begin: installer.subarray(0, 1000) });
    const userDataDir = join(folder, 'data');
    const start = () =>
      startApp({
        userDataDir,
        env: {
          CORVELANE_TEST_UPDATE_ORIGIN: server.origin,
          CORVELANE_TEST_UPDATE_PLATFORM: 'win32',
          CORVELANE_TEST_UPDATE_ARCH: 'x64',
        },
      });
    const download = '.update .is-primary';
    app = await start();
    await (await (await app.page()).waitForSelector(download))?.click();
    await vi.waitFor(() => expect(server.asked).toContain(file), patience);
    await app.kill();

    server.publish('99.0.0');
    // The same user data folder as before, so this start meets whatever the killed download left
    // there.
    app = await start();
    const page = await app.page();
    await (await page.waitForSelector(download))?.click();
    await vi.waitFor(async () => {
      expect(await page.$eval('.update', (dialog) => dialog.textContent)).toContain('Download complete and verified.');
    }, patience);
  } finally {
    await server.close();
  }
});

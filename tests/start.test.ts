/*
 * Starts the real program and watches how it begins, ends and fails, by its exit code, its output
 * and the answers of its page. The cases are a second start on the same data, a killed program, a
 * crashed browser, an extension whose child process fails, and a message from an embedded frame.
 * `start` registers the stop of each program, so a test that fails halfway leaves none running.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { type AppOptions, patience, startApp } from './support/app.ts';

declare const corvelaneApp: CorvelaneApp;
declare const corvelaneShellPost: (text: string) => void;

async function start(options?: AppOptions) {
  const app = await startApp(options);
  onTestFinished(() => app.stop());
  return app;
}

/** The running processes whose command names the folder. */
async function processesOf(folder: string): Promise<string[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  // A process may end between the listing and the reading; it then counts as an empty command,
  // which doesn't name the folder.
  const commands = await Promise.all(ids.map((id) => readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')));
  return commands.filter((command) => command.includes(folder));
}

test('the program shows its page, is there once, and ends cleanly', async () => {
  const first = await start();
  const page = await first.page();
  await page.waitForSelector('#root > *');
  expect(await page.title()).toBe('Corvelane');

  // Given the data directory and home of the first, the second is expected to end by itself with
  // 0, while the first still answers.
  const second = await start({ userDataDir: first.userDataDir, home: first.home });
  expect(await second.ended).toBe(0);
  expect(await page.evaluate(() => corvelaneApp.ping())).toBe('Corvelane desktop ready');

  await page.close({ runBeforeUnload: true });
  expect(await first.ended).toBe(0);
  // Any output at all, such as a warning, fails the test.
  expect(first.output()).toBe('');
});

test('a killed program leaves no browser behind, and a killed browser ends the program with a reason', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-start-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const userDataDir = join(folder, 'data');
  const killed = await start({ userDataDir });
  // Waits for the page, so that the browser is surely running when the program is killed.
  await killed.page();
  await killed.kill();
  // `processesOf` reads `/proc`, which other platforms don't offer in this form.
  if (process.platform === 'linux') {
    await vi.waitFor(async () => expect(await processesOf(userDataDir)).toEqual([]), patience);
  }

  // Starts on the directory that the killed program left behind, so this also shows that it can
  // still be used.
  const next = await start({ userDataDir });
  const client = await (await next.page()).browser().target().createCDPSession();
  // Not awaited, because the crash takes the connection with it; the rejection is swallowed so
  // that it doesn't fail the test.
  client.send('Browser.crash').catch(() => undefined);
  expect(await next.ended).toBe(1);
  expect(next.output()).toContain('The browser that shows the windows has ended unexpectedly');
});

test('what an extension starts and forgets takes nobody’s windows away when it fails', async () => {
  const home = await mkdtemp(join(tmpdir(), 'corvelane-start-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  await mkdir(join(home, 'case'));
  await mkdir(join(home, 'extensions'));
  // Nobody listens for the child's `error` event, so Node raises it as an uncaught exception in
  // the process that loaded the extension.
  const source = `import { spawn } from 'node:child_process';
    export default () => void spawn('a-program-that-is-not-there');`;
  await writeFile(join(home, 'extensions', 'search.mjs'), source);
  const app = await start({ home, workspaces: [join(home, 'case')] });
  const page = await app.page();
  await vi.waitFor(() => expect(app.output()).toContain('spawn a-program-that-is-not-there ENOENT'), patience);
  // The failure was seen in the output before this, so the answer proves that the program outlived
  // it.
  expect(await page.evaluate(() => corvelaneApp.ping())).toBe('Corvelane desktop ready');
});

test('a frame that got hold of the connection is still refused', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-start-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await mkdir(join(folder, 'case'));
  const app = await start({ workspaces: [join(folder, 'case')] });
  const page = await app.page();
  // Sent as source text and run in the frame and in the page, so it can't use variables of this
  // test.
  const ask = () => {
    const request = 'corvelane:set-language';
    corvelaneShellPost(`m${JSON.stringify({ request, id: 99, value: ['zh-CN'] })}`);
  };
  const language = () => page.evaluate(async () => (await corvelaneApp.getState()).language);
  await page.evaluate(() => {
    const frame = document.createElement('iframe');
    frame.srcdoc = '<p>A document from somebody else</p>';
    document.body.append(frame);
  });
  const frame = await page.waitForFrame((one) => one.url() === 'about:srcdoc');
  // Only a debugger can give the connection back; the page itself is heard over it, its frame isn't.
  const client = await page.createCDPSession();
  await client.send('Runtime.enable');
  await client.send('Runtime.addBinding', { name: 'corvelaneShellPost' });
  await frame.evaluate(ask);
  // The refusal has to be seen first. Otherwise the language might still be `en` because the
  // message had not been handled yet.
  await vi.waitFor(() => expect(app.output()).toContain('refused a message from about:srcdoc'), patience);
  expect(await language()).toBe('en');
  // The same message from the page itself takes effect, so it was refused for its sender and not
  // for its form.
  await page.evaluate(ask);
  await vi.waitFor(async () => expect(await language()).toBe('zh-CN'), patience);
});

import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Browser, Frame, Page } from 'puppeteer-core';
import { attachToWindows, openDialog, windowPages } from '../../desktop-shell/src/testing/attach.ts';

const program = fileURLToPath(new URL('../../build/main.js', import.meta.url));
const hookServer = new URL('hook-server.mjs', import.meta.url).href;
/** For everything that a test waits for: it asks again and again, so only a failure takes this long. */
export const patience = { timeout: 60_000, interval: 20 };

export interface AppOptions {
  /** Kept when given; otherwise a new folder that `stop` removes. */
  userDataDir?: string;
  /** The configuration home, likewise. */
  home?: string;
  env?: Readonly<Record<string, string | undefined>>;
  /** Folders that are open as projects from the start. */
  workspaces?: readonly string[];
  /** Shows real windows, where there is a display. */
  visible?: boolean;
}

export interface RunningApp {
  readonly process: ChildProcess;
  readonly userDataDir: string;
  readonly home: string;
  /** Everything the program has written so far. */
  output(): string;
  /** The pages of the open windows, oldest first. */
  pages(): Promise<Page[]>;
  /** The page of the nth window; waits until a user could begin there. */
  page(index?: number): Promise<Page>;
  /** The dialog that a window shows; waits until it is there. */
  dialog(page: Page): Promise<Frame>;
  /** Calls one of the operations that the program offers to tests. */
  hook(name: string, ...args: unknown[]): Promise<unknown>;
  /** Resolves with the exit code when the program has ended. */
  ended: Promise<number | null>;
  /** Asks the program to end, as a user's system does, and waits for it. */
  stop(): Promise<void>;
  /** Ends it in the middle of whatever it does. */
  kill(): Promise<void>;
}

/** Starts the built program as its own process, with windows that nobody sees. */
export async function startApp(options: AppOptions = {}): Promise<RunningApp> {
  const own = await mkdtemp(join(tmpdir(), 'corvelane-test-'));
  const userDataDir = options.userDataDir ?? join(own, 'data');
  const home = options.home ?? join(own, 'home');
  // The browser of a killed run may still be ending: its port would answer, and show no window.
  await rm(join(userDataDir, 'browser', 'DevToolsActivePort'), { force: true });
  const child = spawn(process.execPath, ['--enable-source-maps', `--import=${hookServer}`, program], {
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...process.env,
      NODE_OPTIONS: '',
      CORVELANE_USER_DATA_DIR: userDataDir,
      CORVELANE_HOME: home,
      CORVELANE_SERVICE_URL: '',
      CORVELANE_LANGUAGE: 'en',
      CORVELANE_TEST_MODE: 'foreground',
      CORVELANE_TEST_HIDE_UI: options.visible ? '' : '1',
      CORVELANE_INITIAL_WORKSPACES: (options.workspaces ?? []).join(delimiter),
      ...options.env,
    },
  });
  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let lastCall = 0;
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (text) => (output += String(text)));
  let hasEnded = false;
  const ended = new Promise<number | null>((resolve) => {
    child.once('exit', (code) => {
      hasEnded = true;
      resolve(code);
      for (const { reject } of calls.values()) reject(new Error(`The program has ended:\n${output}`));
    });
  });

  async function until<T>(what: string, find: () => Promise<T | undefined>): Promise<T> {
    const deadline = Date.now() + patience.timeout;
    for (;;) {
      const found = await find();
      if (found !== undefined) return found;
      if (hasEnded) throw new Error(`The program ended before ${what}:\n${output}`);
      if (Date.now() > deadline)
        throw new Error(`${what} did not happen within ${patience.timeout / 1000} s:\n${output}`);
      await new Promise((resolve) => setTimeout(resolve, patience.interval));
    }
  }

  let browser: Promise<Browser> | undefined;
  const attach = () => (browser ??= until('the browser had started', () => attachToWindows(userDataDir)));
  const pages = async () => windowPages(await attach());

  child.on('message', (message: { id: number; result?: unknown; error?: string }) => {
    const call = calls.get(message.id);
    calls.delete(message.id);
    if (message.error === undefined) call?.resolve(message.result);
    else call?.reject(new Error(message.error));
  });

  async function end(signal: NodeJS.Signals) {
    if (!hasEnded) child.kill(signal);
    const force = setTimeout(() => child.kill('SIGKILL'), patience.timeout);
    await ended;
    clearTimeout(force);
    await browser?.then((attached) => attached.disconnect()).catch(() => undefined);
  }

  return {
    process: child,
    userDataDir,
    home,
    output: () => output,
    pages,
    async page(index = 0) {
      const page = await until(`window ${index + 1} had opened`, async () => (await pages())[index]);
      page.setDefaultTimeout(patience.timeout);
      // A page that is still being drawn opens the first conversation of an empty project by itself, over whatever a test
      // has begun meanwhile. Without any project there is the way to open one.
      await page.waitForSelector('.composer, .empty-actions');
      return page;
    },
    dialog: (page) => until('a dialog was shown', () => openDialog(page)),
    hook: (hook, ...args) =>
      new Promise((resolve, reject) => {
        const id = ++lastCall;
        calls.set(id, { resolve, reject });
        child.send({ hook, id, args }, (error) => error && reject(error));
      }),
    ended,
    async stop() {
      await end('SIGTERM');
      await rm(own, { recursive: true, force: true, maxRetries: 5 });
    },
    kill: () => end('SIGKILL'),
  };
}

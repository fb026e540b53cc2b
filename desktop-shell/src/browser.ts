import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { connectDevTools, type DevToolsConnection } from './devtools.ts';
import { findBrowser, findBrowsers } from './find-browser.mjs';
import type { WindowOptions } from './types.ts';

export interface BrowserOptions {
  profile: string;
  applicationName: string;
  headless: boolean;
  /** What it calls itself, also in the papers that it prints. */
  userAgent?: string;
  /** Opens a port on the loopback address, which test programs find in the profile's file DevToolsActivePort. */
  automation: boolean;
  /** The language and country of the browser's own words and of dates: "en-GB". */
  locale: string;
  /** Where the browser opens a window; another place is given to it afterwards. */
  place?: BrowserPlace | undefined;
}

export type BrowserPlace = Pick<WindowOptions, 'x' | 'y' | 'width' | 'height'>;

export interface Browser {
  readonly place: BrowserPlace;
  readonly devTools: DevToolsConnection;
  /** Resolves with the way the process ended. */
  readonly ended: Promise<string>;
  onEnded(listener: (how: string) => void): void;
  /** Opens an application window; its page then appears among the browser's targets. */
  openWindow(address: string): void;
  close(): Promise<void>;
  kill(): void;
}

/** What the browser would offer in a window that is no browser, or ask about, or tell its maker. */
const preferences = {
  browser: { custom_chrome_frame: false, check_default_browser: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  safebrowsing: { enabled: false },
  search: { suggest_enabled: false },
  translate: { enabled: false },
};

const quietFlags = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-features=Translate,OptimizationHints,MediaRouter,GlobalMediaControls,InterestFeedContentSuggestions',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  // In megabytes, for each page: more than any honest one needs. A file that somebody made to fill the memory ends there.
  '--js-flags=--max-old-space-size=1024',
  // No page needs the network. Whatever the browser would still tell its maker, what is typed among it, ends at a closed
  // door; only dictionaries may be fetched.
  '--proxy-server=http://127.0.0.1:9',
  '--proxy-bypass-list=*.gvt1.com',
  '--password-store=basic',
  '--use-mock-keychain',
];

/** Chromium's own sandbox doesn't work for root, whom only test machines and containers use. */
const rootFlags = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];

const noBrowserMessage =
  'No browser was found to show the windows in: install Chromium, Chrome or Edge, or name its program in CORVELANE_BROWSER.';

export function browserProgram(): string {
  const program = findBrowser();
  if (!program) throw new Error(noBrowserMessage);
  return program;
}

export function launchFlags(profile: string): string[] {
  return [`--user-data-dir=${profile}`, ...quietFlags, ...rootFlags];
}

/** How a browser ends that finds another one at work with its profile: it hands over, or gives up. */
const profileIsTaken = [0, 21];

/** What a browser says before it ends, when the firm has forbidden it to be led by another program. */
const forbidden = 'remote debugging is disallowed';

class ForbiddenByPolicy extends Error {}

/** Starts the best browser that may show our windows, without one yet. */
export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  for (const program of findBrowsers()) {
    try {
      return await startProgram(program, options);
    } catch (error) {
      if (!(error instanceof ForbiddenByPolicy)) throw error;
    }
  }
  // Fails when there is none.
  const program = browserProgram();
  throw new Error(
    `A policy of your firm keeps ${program} from showing Corvelane's windows. Ask your administrator to set the policy RemoteDebuggingAllowed to true for it, or to install another of Chromium, Chrome and Edge.`,
  );
}

/**
 * A browser of an earlier run that is still ending holds the profile; then this one tries again until the profile is free.
 * A profile that it can't use is set aside: it holds what a window remembers, and is no reason not to start.
 */
async function startProgram(program: string, options: BrowserOptions): Promise<Browser> {
  const { profile } = options;
  const aside = `${profile}-set-aside-${Date.now()}`;
  let isSetAside = false;
  try {
    prepareProfile(profile);
  } catch {
    renameSync(profile, aside);
    isSetAside = true;
    prepareProfile(profile);
  }
  const patience = Date.now() + 15_000;
  for (;;) {
    const { browser, words, exitCode } = launch(program, options);
    const version = await browser.devTools.send('Browser.getVersion').catch(() => undefined);
    if (version) return browser;
    const how = await browser.ended;
    if (words().includes(forbidden)) throw new ForbiddenByPolicy();
    const isTaken = profileIsTaken.includes(exitCode() ?? -1);
    if (isTaken && Date.now() <= patience) {
      await new Promise((resolve) => setTimeout(resolve, 200));
    } else if (isTaken || isSetAside) {
      // It wasn't the profile's fault.
      if (!isTaken) {
        rmSync(profile, { recursive: true, force: true });
        renameSync(aside, profile);
      }
      throw new Error(`The browser ${program} doesn't start: ${words().split('\n').at(-1) || how}`);
    } else {
      renameSync(profile, aside);
      isSetAside = true;
      prepareProfile(profile);
    }
  }
}

function prepareProfile(profile: string): void {
  const settings = join(profile, 'Default', 'Preferences');
  if (existsSync(settings)) return;
  mkdirSync(dirname(settings), { recursive: true });
  writeFileSync(settings, JSON.stringify(preferences));
}

/** Without a UTF-8 locale the browser doesn't find files with Chinese names. */
function environmentFor(locale: string): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const readsAllNames = process.platform !== 'linux' || /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return { LANGUAGE: locale.replace('-', '_'), ...(readsAllNames ? {} : { LC_ALL: 'C.UTF-8' }) };
}

/**
 * The browser writes what the pages have stored when it ends, which on a busy disk takes long. One that is ended before that
 * forgets which documents were open.
 */
const patienceAtEnd = 20_000;

function launch(program: string, options: BrowserOptions) {
  const flags = launchFlags(options.profile);
  const { headless, automation, locale, applicationName, place = { width: 1480, height: 980 } } = options;
  const child = spawn(
    program,
    [
      ...flags,
      '--remote-debugging-pipe',
      '--no-startup-window',
      `--class=${applicationName}`,
      `--lang=${locale}`,
      `--window-size=${place.width},${place.height}`,
      ...(place.x === undefined || place.y === undefined ? [] : [`--window-position=${place.x},${place.y}`]),
      ...(headless ? ['--headless=new'] : []),
      ...(options.userAgent === undefined ? [] : [`--user-agent=${options.userAgent}`]),
      ...(automation ? ['--remote-debugging-port=0'] : []),
    ],
    {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: { ...process.env, ...environmentFor(locale) },
      // A group of its own: Ctrl+C in a terminal must reach only this process, which then ends the browser in order.
      detached: process.platform !== 'win32',
    },
  );
  function startAgain(address: string) {
    const second = spawn(program, [...flags, `--app=${address}`], {
      stdio: 'ignore',
      detached: process.platform !== 'win32',
    });
    second.on('error', (error) => console.error('The browser could not open a window:', error.message));
  }
  // What it says is of interest only when it can't start: its last words give the reason.
  let words = '';
  child.stderr?.on('data', (text) => (words = `${words}${String(text)}`.slice(-20_000)));
  const devTools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = endingOf(child);
  const browser: Browser = {
    place,
    devTools,
    ended,
    onEnded: (listener) => void child.once('exit', (code, signal) => listener(describeEnding(code, signal))),
    openWindow(address) {
      // What a second start would say to this browser, without the tenth of a second that starting it takes.
      readlink(join(options.profile, 'SingletonSocket')).then(
        (path) => {
          const socket = connect(path, () =>
            socket.write(['START', options.profile, program, ...flags, `--app=${address}`].join('\0')),
          );
          socket.on('error', () => startAgain(address));
          socket.on('data', () => socket.end());
        },
        () => startAgain(address),
      );
    },
    async close() {
      devTools.post('Browser.close');
      const timer = setTimeout(() => child.kill('SIGKILL'), patienceAtEnd);
      await ended;
      clearTimeout(timer);
    },
    kill: () => void child.kill('SIGKILL'),
  };
  return { browser, words: () => words.trim(), exitCode: () => child.exitCode };
}

function endingOf(child: ChildProcess): Promise<string> {
  return new Promise((resolve) => {
    child.on('error', (error) => resolve(error.message));
    child.on('exit', (code, signal) => resolve(describeEnding(code, signal)));
  });
}

const describeEnding = (code: number | null, signal: string | null) =>
  signal ? `ended by ${signal}` : `ended with code ${code}`;

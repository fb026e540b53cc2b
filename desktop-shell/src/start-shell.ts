/*
 * Starts the desktop program's shell: it takes the instance lock, starts a browser, and returns an
 * object through which the program opens windows, shows dialogs, reaches system services and
 * quits. The state lives in variables inside one closure, so windows, dialogs, signal handlers and
 * the returned object see the same list of windows and the same flags. The browser starts without
 * being waited for; whatever needs it goes through `running()`, which rejects when there is no
 * lock or the browser is lost. Ending goes through `finish`, which sets `ending` first so that the
 * other callbacks stay quiet while windows, browser and lock are given up in that order.
 */
import { spawn } from 'node:child_process';
import { watch } from 'node:fs';
import { join } from 'node:path';
import { type ApplicationWindow, bindingName, createApplicationWindow } from './application-window.ts';
import { type BrowserPage, type BrowserPages, openPagesOf } from './browser-pages.ts';
import { type Browser, type BrowserPlace, startBrowser } from './browser.ts';
import { createDialogs, dialogPath } from './dialogs/dialogs.ts';
import { dialogTexts } from './dialogs/texts.ts';
import { createEvents, passes } from './events.ts';
import { lockInstance } from './instance-lock.ts';
import { origin, pageAddress } from './page-origin.ts';
import { handleName } from './page-receiver.ts';
import { createNotifications } from './notifications.ts';
import { createPageHandlers } from './page-handlers.ts';
import { answerPages, emptyPath, syncPath } from './page-requests.ts';
import { pageScriptText } from './page-script.ts';
import { printToPdf } from './print-pdf.ts';
import { startService } from './service-process.ts';
import { moveToTrash, openExternal, openPath, revealInFolder } from './system.ts';
import type { KeyRule, QuitEvent, Shell, ShellOptions, StartedShell, WindowOptions } from './types.ts';

/** Tells a process that it replaces one that is still ending. */
const successorMark = 'CORVELANE_SUCCESSOR';
const successorPatience = 30_000;
const dialogSize = { width: 560, height: 360 };

export async function startShell(options: ShellOptions): Promise<StartedShell> {
  const isSuccessor = process.env[successorMark] === '1';
  // Taken out at once because child processes inherit the environment: a program started from here
  // would otherwise pass the mark on, and this program started from there would take itself for a
  // successor.
  delete process.env[successorMark];
  // An explicit `headless` ends the test early, so the message about a missing display is logged
  // only when windows were wanted.
  const headless = options.headless || !hasDisplay();

  const events = createEvents<{
    secondInstance: [];
    allWindowsClosed: [];
    beforeQuit: [event: QuitEvent];
    browserLost: [message: string];
    systemTheme: [];
  }>();
  const instance = await lockInstance(
    options.userDataDir,
    {
      build: options.build ?? '',
      // Whoever starts the program while it ends wants to see it again.
      onSecondInstance: () => (ending ? (relaunching = true) : events.emit('secondInstance')),
    },
    isSuccessor ? successorPatience : 0,
  );
  // Only the holder of the lock has `release`. Without it no browser is started, and `instance` is
  // instead handed to the caller in the result.
  const lock = 'release' in instance ? instance : undefined;

  // Replaced by a new array at each change, never altered in place: a loop that ends windows keeps
  // walking the old list while `onEnded` assigns a shorter one.
  let windows: readonly ApplicationWindow[] = [];
  const handlers = createPageHandlers();
  /** The window that opened with the browser, until the program takes it. */
  let firstPage: Promise<BrowserPage> | undefined;
  let keyRules: readonly KeyRule[] = [];
  let colorScheme: 'system' | 'light' | 'dark' = 'system';
  let systemDark = false;
  // The next window's id, and also the sign that a window has existed: above 1, an empty list
  // means that windows were closed, not that the program is still starting.
  let nextWindow = 1;
  let browserIsLost = false;
  // Set once by `finish` and never taken back.
  let ending = false;
  let relaunching = false;

  // ---- The browser --------------------------------------------------------------------------------

  async function runBrowser(): Promise<{ browser: Browser; pages: BrowserPages }> {
    const browser = await startBrowser({
      profile: join(options.userDataDir, 'browser'),
      applicationName: options.applicationName,
      headless,
      automation: options.automation ?? false,
      locale: options.locale ?? options.language(),
      place: options.firstWindow,
    });
    // Also covers the exits that skip `browser.close()`, such as the one after a repeated signal.
    process.once('exit', () => browser.kill());
    browser.onEnded((how) => {
      if (ending) return;
      // Set before the windows are ended, so that their `onEnded` doesn't report
      // `allWindowsClosed` on top of `browserLost`.
      browserIsLost = true;
      events.emit('browserLost', `The browser that shows the windows has ended unexpectedly (${how}).`);
      for (const window of windows) window.end();
    });

    const { devTools } = browser;
    const opened = openPagesOf(browser, headless, () => {
      // Whoever presses the program's sign in the Dock after its last window was closed wants to see it again.
      if (nextWindow > 1 && windows.length === 0 && !ending) events.emit('secondInstance');
    });
    firstPage = options.firstWindow && openFirstPage(opened, options.firstWindow);
    // In effect before any page is, because the browser does one thing after the other.
    Promise.all([
      devTools.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      devTools.send('Browser.grantPermissions', { origin, permissions: ['notifications', 'clipboardSanitizedWrite'] }),
    ]).catch((error: unknown) => {
      if (!ending) console.error('The browser could not be told what pages may do:', error);
    });
    // Both run side by side, so requests can be answered while the pages are still being prepared;
    // `untilLoading` therefore waits for `opened` itself.
    const [pages] = await Promise.all([
      opened,
      answerPages(devTools, {
        ...options,
        windows: () => windows,
        handlers: handlers.current,
        dialogs,
        untilLoading: async (targetId) => (await opened).untilLoading(targetId),
      }),
    ]);
    return { browser, pages };
  }

  async function openFirstPage(opened: Promise<BrowserPages>, place: BrowserPlace): Promise<BrowserPage> {
    const page = await (await opened).open(pageAddress, place);
    // Who closes it before there is anything in it doesn't want the program.
    page.onClosed(() => firstPage && quit());
    return page;
  }

  // ---- Windows --------------------------------------------------------------------------------------

  const focusedWindow = () => windows.find((window) => window.isFocused()) ?? windows.at(-1);

  const dialogs = createDialogs({
    pageFolder: options.pageFolder,
    dialogScript: options.dialogScript,
    recentFile: join(options.userDataDir, 'recent-folders.json'),
    language: () => options.language(),
    // Prefers the given parent, then the focused or newest window. One that has crashed or hangs
    // couldn't show a dialog, so the answer may be undefined.
    hostOf: (parent) =>
      [windows.find((window) => window === parent), focusedWindow()].find(
        (window) => window && !window.page.isCrashed() && !window.isHanging(),
      ),
    // Such a page never enters `windows`, so closing it can't set off `allWindowsClosed`.
    async openWindow(address) {
      const { pages } = await running();
      const page = await pages.open(`${origin}${address}`, dialogSize);
      page.load();
      return { closed: new Promise((resolve) => page.onClosed(resolve)), close: () => page.close() };
    },
  });

  // The browser starts beside the program. Whoever opens the first window learns when that fails.
  const started = lock ? runBrowser() : undefined;
  // Marks a failed start as handled, since Node would otherwise end the process when nobody waits
  // for it yet. `started` itself still rejects for those who await it through `running()`.
  started?.catch(() => undefined);
  async function running() {
    if (!started) throw new Error('Another instance of the program shows the windows.');
    if (browserIsLost) throw new Error('The browser has ended.');
    return started;
  }

  async function createWindow(windowOptions: WindowOptions): Promise<ApplicationWindow> {
    try {
      // The `await` matters: without it a rejection would go past the `catch` below.
      return await openWindow(windowOptions);
    } catch (error) {
      if (!ending) throw error;
      // Nothing went wrong: the process is about to end, and whoever waits for a window ends with it.
      return new Promise<never>(() => undefined);
    }
  }

  async function openWindow(windowOptions: WindowOptions): Promise<ApplicationWindow> {
    const { browser, pages } = await running();
    const first = firstPage;
    // Cleared before the next `await`, so two calls can't take the same page. From here on,
    // closing that page no longer quits the program through `openFirstPage`.
    firstPage = undefined;
    // If the early page failed or was never asked for, a new one is opened. Only then do
    // `windowOptions` decide how the page is opened; the early one already used
    // `options.firstWindow`.
    const page = (await first?.catch(() => undefined)) ?? (await pages.open(pageAddress, windowOptions));
    const { session, targetId } = page;
    const window = createApplicationWindow({
      id: nextWindow++,
      options: windowOptions,
      targetId,
      browser: browser.devTools,
      session,
      handlers: handlers.current,
      // A function, so that the window reads the rules in force now and not those from its
      // creation.
      keyRules: () => keyRules,
      onSystemColors,
      onHanging: offerToReload,
      onEnded(ended) {
        windows = windows.filter((other) => other !== ended);
        if (windows.length === 0 && !ending && !browserIsLost) events.emit('allWindowsClosed');
      },
    });
    page.onClosed(() => window.end());
    const script = pageScriptText(
      options.windowScript,
      {
        origin,
        binding: bindingName,
        handle: handleName,
        syncPath,
        dialogPath,
        constants: options.pageConstants,
        keyRules,
        mac: process.platform === 'darwin',
        developerTools: options.development ?? false,
      },
      options.bridgeScript,
    );
    // Must be finished before `page.load()`: the script runs only in documents created after it
    // was added. When one of these fails, the window is never listed.
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Inspector.enable'),
      session.send('Runtime.addBinding', { name: bindingName }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    ]);
    window.setBackgroundColor(windowOptions.backgroundColor);
    emulateColors(window);
    windows = [...windows, window];
    page.load();
    return window;
  }

  async function offerToReload(window: ApplicationWindow) {
    // A page that a developer has halted doesn't answer either.
    if (headless || options.development) return;
    const { hanging, hangingDetail, loadAnew, wait } = dialogTexts[options.language()];
    // Answers an index into `buttons`: 0 loads the page anew, 1 leaves it alone.
    const answer = await dialogs.showMessage({
      message: hanging,
      detail: hangingDetail,
      buttons: [loadAnew, wait],
    });
    // It comes back like any page that has crashed; nothing else reaches it.
    if (answer === 0) window.session.post('Page.crash');
  }

  if (options.development && lock) {
    let written: NodeJS.Timeout | undefined;
    watch(options.pageFolder, { recursive: true }, () => {
      // Each change starts the 200 ms again: files written at 0, 50 and 120 ms cause a single
      // reload at about 320 ms.
      clearTimeout(written);
      // A build writes many files; the last one counts.
      written = setTimeout(() => windows.forEach((window) => window.page.reload()), 200);
    }).unref();
  }

  // ---- Light and dark ---------------------------------------------------------------------------------

  function emulateColors({ session }: ApplicationWindow) {
    // The setting belongs to one page's session, so it is sent to each new window and again to all
    // of them when the scheme changes.
    const value = colorScheme === 'system' ? '' : colorScheme;
    session.post('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
  }

  function onSystemColors(dark: boolean) {
    // Under a forced scheme the pages see that one, not the system's.
    if (colorScheme !== 'system' || dark === systemDark) return;
    // Stored before the event, so that listeners who call `prefersDarkColors` get the new value.
    // When three windows report the same change, the first one emits and the other two return
    // above.
    systemDark = dark;
    events.emit('systemTheme');
  }

  // ---- The end ----------------------------------------------------------------------------------------

  async function finish(code: number) {
    // The first call decides the exit code; later ones do nothing.
    if (ending) return;
    ending = true;
    for (const window of windows) window.destroy();
    // Waits even for a browser that is still starting, so that it is closed too. A failed start
    // gives undefined.
    const running = await started?.catch(() => undefined);
    if (!browserIsLost) await running?.browser.close();
    // Released only after the browser has closed, because a successor uses the same profile
    // folder.
    lock?.release();
    // Read this late on purpose: a second start that arrives while the browser is closing still
    // brings the program back.
    if (relaunching) {
      // Repeats this start: `argv[0]` is dropped because `execPath` takes its place, and Node's
      // own flags go before the script.
      spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
        detached: true,
        windowsHide: true,
        stdio: 'inherit',
        env: { ...process.env, [successorMark]: '1' },
      }).unref();
    }
    process.exit(code);
  }

  const exit = (code: number) =>
    void finish(code).catch((error: unknown) => {
      console.error('The program could not end in order:', error);
      process.exit(1);
    });

  function quit() {
    // Listeners can hold this request; `exit` doesn't ask them.
    if (!ending && passes((event) => events.emit('beforeQuit', event))) exit(0);
  }

  let firstSignal: number | undefined;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      // Who asks again doesn't want to wait. Ctrl+C alone can come twice: from the terminal and from what started the program.
      if (firstSignal !== undefined && performance.now() - firstSignal > 1000) process.exit(1);
      // Keeps the time of the first signal. A second one 200 ms later only asks to quit again; one
      // 1500 ms later ends the process at once with code 1.
      firstSignal ??= performance.now();
      quit();
    });
  }

  const shell: Shell = {
    isHeadless: headless,
    // A getter, because the list is replaced: a plain property would stay at the empty array from
    // the start.
    get windows() {
      return windows;
    },
    createWindow,
    setPageMessageHandlers: handlers.set,
    setKeyRules(rules) {
      keyRules = rules;
      for (const window of windows) if (window.isReady()) window.tell('setKeyRules', rules);
    },
    setTerminalFocused(page, focused) {
      windows.find((window) => window.page === page)?.tell('setTerminalFocused', focused);
    },
    isApplicationAddress: (address) => address === pageAddress,

    onSecondInstance: (listener) => void events.on('secondInstance', listener),
    onAllWindowsClosed: (listener) => void events.on('allWindowsClosed', listener),
    onBeforeQuit: (listener) => void events.on('beforeQuit', listener),
    onBrowserLost: (listener) => void events.on('browserLost', listener),
    quit,
    // Only notes the wish; the successor starts in `finish`, after `quit` or `exit`.
    relaunch: () => void (relaunching = true),
    exit,

    chooseFolder: dialogs.chooseFolder,
    chooseFiles: dialogs.chooseFiles,
    chooseSavePath: dialogs.chooseSavePath,
    showMessage: dialogs.showMessage,
    askText: dialogs.askText,

    openExternal,
    openPath,
    revealInFolder,
    moveToTrash,
    printToPdf,
    startService,

    prefersDarkColors: () => systemDark,
    onSystemThemeChanged: (listener) => events.on('systemTheme', listener),
    setColorScheme(mode) {
      if (mode === colorScheme) return;
      colorScheme = mode;
      for (const window of windows) emulateColors(window);
      // The system may have changed its colours unseen.
      const asked = windows.find((window) => window.isReady());
      // While "light" was forced, a change to dark was dropped by `onSystemColors` and
      // `systemDark` stayed false. Back on "system", one ready window is asked, and a differing
      // answer emits `systemTheme`. Without a ready window the old value stays until one reports.
      if (mode === 'system' && asked) asked.call('prefersDark').then(onSystemColors, () => undefined);
    },

    showNotification: createNotifications(async () => (await running()).pages.openHidden(`${origin}${emptyPath}`)),
  };
  // Without the lock the shell is returned as well, but its `createWindow` rejects.
  return { shell, ...('release' in instance ? {} : instance) };
}

function hasDisplay(): boolean {
  if (process.platform !== 'linux' || process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']) return true;
  console.error('No display was found: the program runs, but its windows are not shown.');
  return false;
}

/*
 * Plays a whole shell in memory: `createFakeShell` holds the state in local variables that the
 * shell, its windows and their pages share through closures. Control enters from two sides. The
 * program under test calls the ordinary methods, which change that state, emit events or record
 * what was asked for. The test calls the extra ones, such as `page.receive` or
 * `startSecondInstance`, which reach the program through its handlers and listeners. Answers have
 * to be queued before the dialog that takes them is shown.
 */
import { createEvents, passes } from './events.ts';
import type {
  KeyPress,
  KeyRule,
  PageEvents,
  PageMessageHandlers,
  QuitEvent,
  Sender,
  ServiceEvents,
  ServiceProcess,
  Shell,
  ShellPage,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from './types.ts';

/** The page of a fake window: what it was sent, and what a page can do. */
export interface FakePage extends ShellPage {
  /**
   * Holds only what was sent while the page was alive: a message to a crashed or destroyed page is
   * dropped, though its promise resolves all the same.
   */
  readonly sent: { message: string; attachments: readonly Uint8Array[] }[];
  /** The bridge script sends a text; `from` overrides what the browser would tell about the sender. */
  receive(message: string, from?: Partial<Sender>): void;
  /**
   * Resolves to an empty string when no handlers are set yet.
   */
  receiveSync(message: string, from?: Partial<Sender>): Promise<string>;
  /** A key the user presses; answers whether a key rule took it. */
  press(key: Partial<KeyPress>): boolean;
  open(address: string): void;
  load(): void;
  crash(): void;
}

export interface FakeWindow extends ShellWindow {
  readonly page: FakePage;
  readonly options: WindowOptions;
  readonly backgroundColor: string;
  /** Takes the focus away from the whole program. */
  blur(): void;
}

/** What the user of a fake shell answers, in order. A dialog without a prepared answer is cancelled. */
export interface FakeAnswers {
  /**
   * An `undefined` in the queue cancels one dialog and keeps the answers behind it: `['/a',
   * undefined, '/b']` chooses, cancels, then chooses again.
   */
  folders: (string | undefined)[];
  files: string[][];
  savePaths: (string | undefined)[];
  messages: number[];
  texts: (string | undefined)[];
}

export interface FakeShell extends Shell {
  readonly windows: readonly FakeWindow[];
  createWindow(options: WindowOptions): Promise<FakeWindow>;
  readonly answers: FakeAnswers;
  /** Every dialog that was shown, oldest first. */
  readonly dialogs: { kind: keyof FakeAnswers; title: string; parent: ShellWindow | undefined }[];
  readonly notifications: { title: string; body: string; click(): void; closed: boolean }[];
  readonly openedAddresses: string[];
  readonly openedPaths: string[];
  readonly revealedPaths: string[];
  readonly trashedPaths: string[];
  readonly services: (ServiceProcess & {
    file: string;
    sent: unknown[];
    emit(message: unknown): void;
    fail(code: number): void;
  })[];
  readonly colorScheme: 'system' | 'light' | 'dark';
  /** The code this process would have ended with. */
  readonly exitCode: number | undefined;
  readonly willRelaunch: boolean;
  /** What `openPath` answers. */
  openPathError: string;
  notificationPermission: string;
  startSecondInstance(): void;
  loseBrowser(message: string): void;
  setSystemDark(dark: boolean): void;
}

const address = 'https://application.localhost/';

/** The interface of a real shell without a browser: for tests of what a program does with its windows. */
export function createFakeShell(): FakeShell {
  const events = createEvents<{
    secondInstance: [];
    allWindowsClosed: [];
    beforeQuit: [event: QuitEvent];
    browserLost: [message: string];
    systemTheme: [];
  }>();
  // Replaced on each change, never altered in place, so a loop that runs over the old array misses
  // no window when `destroy` takes one out.
  let windows: readonly FakeWindow[] = [];
  let focused: FakeWindow | undefined;
  let nextId = 1;
  let handlers: PageMessageHandlers | undefined;
  let keyRules: readonly KeyRule[] = [];
  let terminals: ReadonlySet<ShellPage> = new Set();
  let systemDark = false;
  let colorScheme: FakeShell['colorScheme'] = 'system';
  let exitCode: number | undefined;
  let willRelaunch = false;

  const answers: FakeAnswers = { folders: [], files: [], savePaths: [], messages: [], texts: [] };
  const dialogs: FakeShell['dialogs'] = [];
  const notifications: FakeShell['notifications'] = [];
  const services: FakeShell['services'] = [];
  const openedAddresses: string[] = [];
  const openedPaths: string[] = [];
  const revealedPaths: string[] = [];
  const trashedPaths: string[] = [];

  // Notes the dialog before it takes the oldest answer of that kind, so a cancelled one is listed
  // too. An empty queue gives `undefined`; the callers for files and messages turn that into `[]`
  // and 0.
  async function ask<Kind extends keyof FakeAnswers>(kind: Kind, title: string, parent?: ShellWindow) {
    dialogs.push({ kind, title, parent });
    return answers[kind].shift() as FakeAnswers[Kind][number] | undefined;
  }

  function openWindow(options: WindowOptions): FakeWindow {
    const windowEvents = createEvents<WindowEvents>();
    const pageEvents = createEvents<PageEvents>();
    const id = nextId++;
    let destroyed = false;
    let crashed = false;
    let minimized = false;
    let maximized = false;
    let backgroundColor = options.backgroundColor;

    const sender = (from?: Partial<Sender>): Sender => ({ window, frameAddress: address, isMainFrame: true, ...from });
    const page: FakePage = {
      id,
      address,
      sent: [],
      on: pageEvents.on,
      isDestroyed: () => destroyed,
      isCrashed: () => crashed,
      send(message, attachments = []) {
        if (!destroyed && !crashed) page.sent.push({ message, attachments });
        return Promise.resolve();
      },
      reload: () => page.load(),
      readNotificationPermission: async () => shell.notificationPermission,
      requestNotificationPermission: async () => shell.notificationPermission,
      receive(message, from) {
        // A page that speaks counts as alive again, even without `load`, so later messages to it
        // are recorded. No 'loaded' is emitted for this.
        crashed = false;
        handlers?.onMessage(sender(from), message);
      },
      receiveSync: async (message, from) => (await handlers?.onSyncMessage(sender(from), message)) ?? '',
      press(pressed) {
        // Control is held unless the test says otherwise: `press({ key: 's' })` means Ctrl+S. A
        // missing key or code becomes an empty string, which doesn't equal the `undefined` of a
        // rule that leaves it out.
        const key: KeyPress = { key: '', code: '', shift: false, control: true, meta: false, alt: false, ...pressed };
        // While the terminal of this page has the focus, no rule takes a key. The same goes for
        // keys without Control, whatever else is held.
        if (terminals.has(page) || !key.control) return false;
        // The first fitting rule wins, so their order matters. The pressed key is lowered but the
        // rule's is not: 'S' with shift fits a rule for 's' that demands shift or doesn't mention
        // it, but not one with `shift: false`.
        const rule = keyRules.find(
          (one) =>
            (one.shift === undefined || one.shift === key.shift) &&
            (one.key === key.key.toLowerCase() || one.code === key.code),
        );
        if (rule) handlers?.onKey(window, rule.name, key);
        return rule !== undefined;
      },
      open: (outside) => handlers?.onOutsideAddress(window, outside),
      load() {
        // Cleared before the event, so what a 'loaded' listener sends at once is already recorded.
        crashed = false;
        pageEvents.emit('loaded');
      },
      crash() {
        crashed = true;
        pageEvents.emit('crashed');
      },
    };

    const window: FakeWindow = {
      id,
      page,
      options,
      get backgroundColor() {
        return backgroundColor;
      },
      on: windowEvents.on,
      isDestroyed: () => destroyed,
      isFocused: () => focused === window,
      isVisible: () => !destroyed && !minimized,
      isMinimized: () => minimized,
      isMaximized: () => maximized,
      show() {
        if (destroyed) return;
        // `restore` emits 'show' itself; emitting it here as well would report it twice.
        if (minimized) window.restore();
        else windowEvents.emit('show');
      },
      focus() {
        if (destroyed || focused === window) return;
        // The old window reports 'blur' before the new one reports 'focus', and in between no
        // window has the focus.
        focused?.blur();
        focused = window;
        windowEvents.emit('focus');
      },
      blur() {
        if (focused !== window) return;
        focused = undefined;
        windowEvents.emit('blur');
      },
      minimize() {
        if (destroyed || minimized) return;
        minimized = true;
        // A focused window thus tells 'blur', 'minimize' and 'hide', in this order. The focus
        // passes to no other window, and `restore` doesn't bring it back.
        window.blur();
        windowEvents.emit('minimize');
        windowEvents.emit('hide');
      },
      restore() {
        if (destroyed || !minimized) return;
        minimized = false;
        windowEvents.emit('restore');
        windowEvents.emit('show');
      },
      maximize: () => void (maximized = true),
      unmaximize: () => void (maximized = false),
      placeBeside: () => window.readPlace(),
      async readPlace() {
        if (destroyed) throw new Error('The window is closed.');
        // The place comes from the options for the window's whole life; maximizing changes nothing
        // but the flag.
        const { x = 0, y = 0, width, height } = options;
        return { x, y, width, height, isMaximized: maximized };
      },
      setBackgroundColor: (color) => void (backgroundColor = color),
      close() {
        // Listeners run within this call, so one that wants to keep the window must call
        // `preventDefault` before it returns, not after an `await`. `destroy` asks nobody.
        if (!destroyed && passes((event) => windowEvents.emit('close', event))) window.destroy();
      },
      destroy() {
        if (destroyed) return;
        // Set before any event, so a listener that calls `close` or `destroy` again does nothing.
        // By the time 'destroyed' and 'closed' are emitted, the window is also out of `windows`.
        destroyed = true;
        // The focus goes without a 'blur' event.
        if (focused === window) focused = undefined;
        windows = windows.filter((other) => other !== window);
        pageEvents.emit('destroyed');
        windowEvents.emit('closed');
        // Skipped during `exit`, which sets the code first; otherwise ending the program would
        // look like the user closing the last window.
        if (windows.length === 0 && exitCode === undefined) events.emit('allWindowsClosed');
      },
    };
    windows = [...windows, window];
    return window;
  }

  const shell: FakeShell = {
    isHeadless: false,
    get windows() {
      return windows;
    },
    async createWindow(options) {
      const window = openWindow(options);
      // The window is in `windows` and has the focus before the caller receives it, so its own
      // first 'focus' comes too early for the caller's listeners.
      if (options.focusable !== false) window.focus();
      return window;
    },
    setPageMessageHandlers: (given) => void (handlers = given),
    setKeyRules: (rules) => void (keyRules = rules),
    setTerminalFocused(page, isFocused) {
      const others = [...terminals].filter((one) => one !== page);
      terminals = new Set(isFocused ? [...others, page] : others);
    },
    isApplicationAddress: (other) => other === address,

    onSecondInstance: (listener) => void events.on('secondInstance', listener),
    onAllWindowsClosed: (listener) => void events.on('allWindowsClosed', listener),
    onBeforeQuit: (listener) => void events.on('beforeQuit', listener),
    onBrowserLost: (listener) => void events.on('browserLost', listener),
    quit() {
      // Compared with `undefined` because 0 is a valid code. A listener that prevents the event
      // leaves the program running, and `quit` may be tried again.
      if (exitCode === undefined && passes((event) => events.emit('beforeQuit', event))) shell.exit(0);
    },
    // Only notes the wish; the program still has to quit or exit.
    relaunch: () => void (willRelaunch = true),
    exit(code) {
      if (exitCode !== undefined) return;
      // Comes before the windows go, so that the last one doesn't emit 'allWindowsClosed'. The
      // windows are destroyed without a 'close' event, so none can object, and the first code
      // stays.
      exitCode = code;
      for (const window of windows) window.destroy();
    },

    chooseFolder: ({ title, parent }) => ask('folders', title, parent),
    chooseFiles: async ({ title, parent }) => (await ask('files', title, parent)) ?? [],
    chooseSavePath: ({ title, parent }) => ask('savePaths', title, parent),
    showMessage: async ({ message, parent }) => (await ask('messages', message, parent)) ?? 0,
    askText: ({ message, parent }) => ask('texts', message, parent),

    openExternal: async (outside) => void openedAddresses.push(outside),
    async openPath(path) {
      openedPaths.push(path);
      // Read at the time of the call, so a test can change the property between two calls.
      return shell.openPathError;
    },
    revealInFolder: async (path) => void revealedPaths.push(path),
    moveToTrash: async (path) => void trashedPaths.push(path),

    prefersDarkColors: () => systemDark,
    onSystemThemeChanged: (listener) => events.on('systemTheme', listener),
    setColorScheme: (mode) => void (colorScheme = mode),

    printToPdf: async (html) => new TextEncoder().encode(`%PDF ${html}`),
    showNotification({ title, body, onClick, onClose }) {
      const close = () => {
        // `onClose` is called at most once, whether the program closes the notification or a click
        // does.
        if (shown.closed) return;
        shown.closed = true;
        onClose?.();
      };
      const click = () => {
        // The program hears of the click first and of the closing after it.
        onClick();
        close();
      };
      const shown = { title, body, click, closed: false };
      notifications.push(shown);
      return { close };
    },
    startService(file) {
      const serviceEvents = createEvents<ServiceEvents>();
      const service: FakeShell['services'][number] = {
        file,
        sent: [],
        pid: undefined,
        on: serviceEvents.on,
        send: (message) => void service.sent.push(message),
        emit: (message) => serviceEvents.emit('message', message),
        // Differs from `stop` in `expected: false`, by which listeners can tell a service that
        // ended by itself from one that was told to end.
        fail: (code) => serviceEvents.emit('exit', { code, signal: null, expected: false }),
        stop: async () => serviceEvents.emit('exit', { code: 0, signal: null, expected: true }),
      };
      services.push(service);
      return service;
    },

    answers,
    dialogs,
    notifications,
    openedAddresses,
    openedPaths,
    revealedPaths,
    trashedPaths,
    services,
    // Read through a getter, since a plain property would keep the value from when the shell was
    // made.
    get colorScheme() {
      return colorScheme;
    },
    get exitCode() {
      return exitCode;
    },
    get willRelaunch() {
      return willRelaunch;
    },
    openPathError: '',
    notificationPermission: 'granted',
    startSecondInstance: () => events.emit('secondInstance'),
    loseBrowser: (message) => events.emit('browserLost', message),
    setSystemDark(dark) {
      // Set before the event, so a listener that calls `prefersDarkColors` gets the new value.
      systemDark = dark;
      events.emit('systemTheme');
    },
  };
  return shell;
}

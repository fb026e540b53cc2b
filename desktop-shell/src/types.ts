/**
 * Application windows, dialogs and system services as a program sees them. Nothing here knows which browser draws
 * the windows; `createFakeShell` answers the same interface without one.
 */

export interface ShellOptions {
  applicationName: string;
  userDataDir: string;
  /** Tells one build of the program from another. */
  build?: string;
  /** The built page: the folder that is served at the application's fixed address, its entry being index.html. */
  pageFolder: string;
  /** The built scripts of this layer's own: `window-page/window-script.ts` and `dialogs/page/dialog-script.ts`. */
  windowScript: string;
  dialogScript: string;
  /** A script that runs in every window before the page's own code; it finds its connection by `takeShellPort`. */
  bridgeScript: string;
  iconPath?: string;
  language(): 'en' | 'zh-CN';
  /** The system's language and country, "en-GB": by these the browser writes dates. */
  locale?: string;
  /** No window is ever shown; for tests and for machines without a display. */
  headless?: boolean;
  /** What the page may learn at once when it starts. */
  pageConstants: Readonly<Record<string, unknown>>;
  /** For whoever works on the program: its pages load anew when their files change, and F12 opens the browser's tools. */
  development?: boolean;
  /**
   * Opens the first window together with the browser, while the program is still being loaded. It stays empty until the
   * program creates its first window, which is then this one.
   */
  firstWindow?: Pick<WindowOptions, 'x' | 'y' | 'width' | 'height'>;
  /** Lets a test program on this machine attach to the windows, over a port that is otherwise never opened. */
  automation?: boolean;
}

export type SecondInstanceListener = () => void;

export interface QuitEvent {
  /** Holds this request to quit; the program asks again when it is ready. */
  preventDefault(): void;
}

/** Where a window stands on the screen, also while it fills it. */
export interface WindowPlace {
  x: number;
  y: number;
  width: number;
  height: number;
  isMaximized: boolean;
}

/** Without a place the system finds one. */
export interface WindowOptions extends Partial<WindowPlace> {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  backgroundColor: string;
  title: string;
  focusable?: boolean;
}

export interface KeyPress {
  key: string;
  code: string;
  shift: boolean;
  control: boolean;
  meta: boolean;
  alt: boolean;
}

export interface WindowEvents {
  focus: [];
  blur: [];
  show: [];
  hide: [];
  minimize: [];
  restore: [];
  /** The user wants the window closed; `preventDefault` keeps it open. */
  close: [event: { preventDefault(): void }];
  closed: [];
}

export interface ShellWindow {
  /** Unique within the process; names the window's page too. */
  readonly id: number;
  readonly page: ShellPage;
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void;
  isDestroyed(): boolean;
  isFocused(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  show(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  /** Fails when the window is gone. */
  readPlace(): Promise<WindowPlace>;
  /** Where a further window opens: a step away from this one, and whole on its screen. */
  placeBeside(): Promise<WindowPlace>;
  setBackgroundColor(color: string): void;
  /** Asks the window to close, as its close button does. */
  close(): void;
  /** Closes it without asking. */
  destroy(): void;
}

export interface PageEvents {
  /** The page has loaded and its bridge is ready to receive. */
  loaded: [];
  /** The page's process is gone; the next load brings it back. */
  crashed: [];
  destroyed: [];
}

/** Where a message came from, as the browser tells it, never as the message claims. */
export interface Sender {
  readonly window: ShellWindow;
  readonly frameAddress: string;
  readonly isMainFrame: boolean;
}

export interface ShellPage {
  readonly id: number;
  readonly address: string;
  on<Name extends keyof PageEvents>(name: Name, listener: (...args: PageEvents[Name]) => void): () => void;
  isDestroyed(): boolean;
  isCrashed(): boolean;
  /**
   * Sends a text to the bridge script; messages arrive in order. Large bytes go as attachments: they cost a
   * third of what the same bytes cost inside the text. The promise ends when the page has the message, or is gone;
   * it never fails.
   */
  send(message: string, attachments?: readonly Uint8Array[]): Promise<void>;
  reload(): void;
  /** Whether the window may show notifications, as the browser tells it. */
  readNotificationPermission(): Promise<string>;
  requestNotificationPermission(): Promise<string>;
}

/** How the pages reach the program. One set of handlers serves all windows. */
export interface PageMessageHandlers {
  /** A text from a bridge script, in order. */
  onMessage(sender: Sender, message: string): void;
  /** A request for which the page waits: it must be answered without asking that page anything. */
  onSyncMessage(sender: Sender, message: string): string | Promise<string>;
  /**
   * A key that the page is about to receive. The keys that the program takes are declared beforehand by
   * `setKeyRules`, because the page can't wait for an answer.
   */
  onKey(window: ShellWindow, name: string, key: KeyPress): void;
  /** An address that the page wanted to open or go to. */
  onOutsideAddress(window: ShellWindow, address: string): void;
}

/**
 * A key the program takes before the page sees it: by its character (in lower case) or by its place on the
 * keyboard, whichever matches. Without `shift` both states match.
 */
export interface KeyRule {
  name: string;
  key?: string;
  code?: string;
  shift?: boolean;
}

export interface FileDialogOptions {
  title: string;
  parent?: ShellWindow | undefined;
  defaultPath?: string;
}

export interface Shell {
  /** True when nobody can see the windows, so nobody will answer a question. */
  readonly isHeadless: boolean;
  readonly windows: readonly ShellWindow[];
  /** Opens a window, which shows itself; the promise ends when it exists, not when its page has loaded. */
  createWindow(options: WindowOptions): Promise<ShellWindow>;
  setPageMessageHandlers(handlers: PageMessageHandlers): void;
  /** Keys taken with the platform's modifier (Command on macOS, Control elsewhere). */
  setKeyRules(rules: readonly KeyRule[]): void;
  /** While set, every key of that page belongs to its terminal. */
  setTerminalFocused(page: ShellPage, focused: boolean): void;
  isApplicationAddress(address: string): boolean;

  /** Somebody starts the program once more, or calls it back from the Dock when it has no window. */
  onSecondInstance(listener: SecondInstanceListener): void;
  onAllWindowsClosed(listener: () => void): void;
  onBeforeQuit(listener: (event: QuitEvent) => void): void;
  /** The browser ended by itself: the windows are gone, the program isn't. */
  onBrowserLost(listener: (message: string) => void): void;
  quit(): void;
  /** A successor starts when this process has ended. */
  relaunch(): void;
  exit(code: number): void;

  chooseFolder(options: FileDialogOptions): Promise<string | undefined>;
  chooseFiles(options: FileDialogOptions & { multiple: boolean; folders?: boolean }): Promise<string[]>;
  chooseSavePath(options: FileDialogOptions & { extension?: string }): Promise<string | undefined>;
  /**
   * A message that stays until it is read; answers the index of the pressed button. The first button is the one most
   * people want; Escape, and a window that closes, answer the last.
   */
  showMessage(options: {
    parent?: ShellWindow | undefined;
    message: string;
    detail?: string;
    buttons?: readonly string[];
  }): Promise<number>;
  /** Asks for one line of text; nothing when the user gives up. */
  askText(options: { parent: ShellWindow; message: string; placeholder?: string }): Promise<string | undefined>;

  openExternal(address: string): Promise<void>;
  /** Opens with the system's default application; answers the system's error text, empty when it went well. */
  openPath(path: string): Promise<string>;
  revealInFolder(path: string): Promise<void>;
  /** Fails rather than deletes. */
  moveToTrash(path: string): Promise<void>;

  prefersDarkColors(): boolean;
  onSystemThemeChanged(listener: () => void): () => void;
  setColorScheme(mode: 'system' | 'light' | 'dark'): void;

  printToPdf(html: string): Promise<Uint8Array>;
  showNotification(options: NotificationOptions): { close(): void };

  startService: StartService;
}

export interface NotificationOptions {
  title: string;
  body: string;
  onClick: () => void;
  /** It has left the screen: clicked, dismissed or closed. */
  onClose?: () => void;
}

export interface ServiceOptions {
  arguments?: readonly string[];
  environment?: Readonly<Record<string, string | undefined>>;
}

export interface ServiceEvents {
  /** Any value that can be cloned: bytes, maps and dates stay what they are. */
  message: [message: unknown];
  /** The process has ended; `expected` when `stop` asked for it. */
  exit: [ending: { code: number | null; signal: string | null; expected: boolean }];
}

export interface ServiceProcess {
  readonly pid: number | undefined;
  on<Name extends keyof ServiceEvents>(name: Name, listener: (...args: ServiceEvents[Name]) => void): () => void;
  send(message: unknown): void;
  /** Ends the process, by force when it doesn't end by itself; the promise ends when it is gone. */
  stop(): Promise<void>;
}

/** Runs a program file of ours as a process of its own, which ends with this one. It needs no windows. */
export type StartService = (file: string, options?: ServiceOptions) => ServiceProcess;

export interface StartedShell {
  shell: Shell;
  /**
   * Set when another instance runs already: the `build` that it was started with, or nothing where it named none. It has
   * been told, and this process should end.
   */
  runningBuild?: string;
}

export type StartShell = (options: ShellOptions) => Promise<StartedShell>;

/**
 * What the bridge script is given in the page. Its text runs inside a function that holds `takeShellPort(): ShellPort`
 * (write `declare function takeShellPort(): ShellPort`), in the top frame only: nobody else finds the port.
 */
export interface ShellPort {
  send(message: string): void;
  sendSync(message: string): string;
  /** One listener; messages that came before it are kept for it. */
  onMessage(listener: (message: string, attachments: readonly Uint8Array[]) => void): void;
  /** The path of a chosen or dropped file, empty when it has none. */
  getPathForFile(file: Blob): Promise<string>;
  readonly constants: Readonly<Record<string, unknown>>;
}

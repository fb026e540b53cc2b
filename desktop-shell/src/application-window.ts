import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from './devtools.ts';
import { createEvents, passes } from './events.ts';
import { origin, pageAddress, type PageResponse, respond, shellPath } from './page-origin.ts';
import type { PageReceiver, PageReport } from './page-script.ts';
import type {
  KeyRule,
  PageEvents,
  PageMessageHandlers,
  Sender,
  ShellPage,
  ShellWindow,
  WindowEvents,
  WindowOptions,
  WindowPlace,
} from './types.ts';

export const bindingName = 'corvelaneShellPost';
export const handleName = 'corvelaneShellReceiver';

/** Texts longer than this travel as the body of a request, which costs half as much for Chinese ones. */
const longText = 500_000;
/** How long a page may be busy until somebody is told: so many questions in a row without an answer. */
const heartbeat = { every: 5000, missed: 3 };
/** What one answer may hold: a message of the browser's pipe must stay well under 100 MB, a third of it encoding. */
const largestBody = 32 * 1024 * 1024;

export interface WindowSetup {
  id: number;
  options: WindowOptions;
  targetId: string;
  browser: DevToolsSession;
  session: DevToolsSession;
  handlers(): PageMessageHandlers;
  keyRules(): readonly KeyRule[];
  onSystemColors(dark: boolean): void;
  /** The page is busy and doesn't end; called again when it goes on like that after the promise has ended. */
  onHanging(window: ApplicationWindow): Promise<void>;
  /** After everybody else has learned that the window is closed. */
  onEnded(window: ApplicationWindow): void;
}

/** A window as the shell needs it, beside what programs see of it. */
export interface ApplicationWindow extends ShellWindow {
  readonly targetId: string;
  readonly session: DevToolsSession;
  /** The sender in one of this window's frames, or nothing when the frame isn't one of them. */
  senderIn(frameId: string): Sender | undefined;
  /** Answers a request for a large part of a message. */
  takeBody(address: string): PageResponse;
  /** Asks the page's script for something; fails when the page is gone. */
  call<Name extends keyof PageReceiver>(
    name: Name,
    ...args: Parameters<PageReceiver[Name]>
  ): Promise<ReturnType<PageReceiver[Name]>>;
  /** The same without waiting; a page that is gone needn't know. */
  tell<Name extends keyof PageReceiver>(name: Name, ...args: Parameters<PageReceiver[Name]>): void;
  /** Whether the page's script is there to be asked. */
  isReady(): boolean;
  /** Whether the page has stopped answering. */
  isHanging(): boolean;
  /** Waits until it is; fails when the window closes before. */
  untilReady(): Promise<void>;
  /** Tells when everything in the page is gone: it loads anew, has crashed, or its window is closed. */
  onPageGone(listener: () => void): () => void;
  /** The browser tells that the window is gone. */
  end(): void;
}

export function createApplicationWindow(setup: WindowSetup): ApplicationWindow {
  const { id, options, session, browser, targetId } = setup;
  const windowEvents = createEvents<WindowEvents>();
  const pageEvents = createEvents<PageEvents>();
  const life = createEvents<{ ready: []; gone: [] }>();
  const frameOfContext = new Map<number, string>();
  const addressOfFrame = new Map<string, string>();
  const bodies = new Map<string, Uint8Array>();
  let nextBody = 0;
  let receiver: string | undefined;
  /** How many pages have gone since the window opened: it loads each time anew. */
  let loads = 0;
  let unsent: { text: string; attachments: readonly Uint8Array[]; taken: () => void }[] = [];
  let ended = false;
  let crashes: number[] = [];
  let crashed = false;
  let focused = false;
  /** The window had the focus when its page crashed. The browser gives none to the page that comes in its place. */
  let lostFocus = false;
  let state: Protocol.Browser.WindowState = 'normal';
  let bounds: Promise<Protocol.Browser.WindowID> | undefined;
  /** While the window fills the screen, where it will stand afterwards. */
  let place: WindowPlace | undefined;
  let isPlaced = false;

  // ---- Messages -------------------------------------------------------------------------------

  const senderIn = (frameId: string): Sender | undefined => {
    const frameAddress = addressOfFrame.get(frameId);
    return frameAddress === undefined ? undefined : { window, frameAddress, isMainFrame: frameId === targetId };
  };

  function keep(bytes: Uint8Array): string {
    const parts: string[] = [];
    for (let start = 0; start === 0 || start < bytes.length; start += largestBody) {
      const address = `${shellPath}body/${nextBody++}`;
      bodies.set(address, bytes.subarray(start, start + largestBody));
      parts.push(address);
    }
    return parts.join(' ');
  }

  async function deliver(text: string, attachments: readonly Uint8Array[]) {
    const isLong = text.length > longText;
    const large = [...(isLong ? [Buffer.from(text)] : []), ...attachments].map(keep);
    // The page may have gone in the meantime; what it was told then matters to nobody.
    await call('deliver', isLong ? '' : text, large).catch(() => undefined);
  }

  async function call<Name extends keyof PageReceiver>(name: Name, ...args: Parameters<PageReceiver[Name]>) {
    const answer = await callRaw(name, args, true);
    return answer.value as ReturnType<PageReceiver[Name]>;
  }

  async function callRaw(name: keyof PageReceiver, args: readonly unknown[], returnByValue: boolean) {
    if (!receiver) throw new Error('The page is not ready.');
    const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      objectId: receiver,
      functionDeclaration: `function(...args) { return this.${name}(...args); }`,
      arguments: args.map((value) => ({ value })),
      returnByValue,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result;
  }

  function loseReceiver() {
    if (!receiver) return;
    receiver = undefined;
    bodies.clear();
    life.emit('gone');
  }

  async function takeReceiver(contextId: number) {
    const { result } = await session.send('Runtime.evaluate', {
      expression: `(() => { const it = globalThis.${handleName}; delete globalThis.${handleName}; return it; })()`,
      contextId,
      // Without a gesture the browser would close the window unasked.
      userGesture: true,
    });
    // The page may have begun to load anew before the answer was read.
    if (!frameOfContext.has(contextId)) return;
    receiver = result.objectId;
    await call('setKeyRules', setup.keyRules());
    if (lostFocus) window.focus();
    lostFocus = false;
    await updateFocus();
    if (!isPlaced) unlessGone(settlePlace(options));
    isPlaced = true;
    const kept = unsent;
    unsent = [];
    for (const { text, attachments, taken } of kept) unlessGone(deliver(text, attachments).then(taken));
    life.emit('ready');
  }

  // ---- What the page reports --------------------------------------------------------------------

  async function updateFocus() {
    const now = await call('isFocused');
    if (now === focused || ended) return;
    focused = now;
    windowEvents.emit(focused ? 'focus' : 'blur');
  }

  async function updateBounds() {
    const windowId = await windowOf();
    const current = (await session.send('Browser.getWindowBounds', { windowId })).bounds;
    const before = state;
    state = current.windowState ?? 'normal';
    notePlace(current);
    if (ended) return;
    if (state === 'minimized' && before !== 'minimized') {
      windowEvents.emit('minimize');
      windowEvents.emit('hide');
    } else if (state !== 'minimized' && before === 'minimized') {
      windowEvents.emit('restore');
      windowEvents.emit('show');
    }
    const width = Math.max(current.width ?? 0, options.minWidth);
    const height = Math.max(current.height ?? 0, options.minHeight);
    if (state === 'normal' && (width !== current.width || height !== current.height)) {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
    }
  }

  function notePlace({ left = 0, top = 0, width = 0, height = 0, windowState = 'normal' }: Protocol.Browser.Bounds) {
    if (windowState === 'normal') place = { x: left, y: top, width, height, isMaximized: false };
    else if (place) place = { ...place, isMaximized: windowState === 'maximized' };
    return place;
  }

  /** The screen on which the window once stood may be gone: it comes to where it can be seen and held. */
  async function settlePlace({ x, y, isMaximized }: WindowOptions) {
    if (x === undefined || y === undefined) return;
    place = { x, y, width: options.width, height: options.height, isMaximized: false };
    const expression = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
    const { result } = await session.send('Runtime.evaluate', { expression, returnByValue: true });
    const [left, top, width, height] = result.value as [number, number, number, number];
    const isSeen = x + 100 < left + width && x + options.width - 100 > left && y >= top && y + 100 < top + height;
    const windowId = await windowOf();
    if (!isSeen) await session.send('Browser.setWindowBounds', { windowId, bounds: { left, top } });
    if (isMaximized) await setState('maximized');
  }

  async function findPath(file: number) {
    const { objectId } = await callRaw('file', [file], false);
    const path = objectId ? (await session.send('DOM.getFileInfo', { objectId })).path : '';
    if (objectId) session.post('Runtime.releaseObject', { objectId });
    await call('setPath', file, path);
  }

  /** Work for the page that nobody waits for: it only fails when the page is going away. */
  function unlessGone(work: Promise<unknown>) {
    const during = loads;
    work.catch((error: unknown) => {
      if (!ended && !crashed && during === loads) console.error('A window could not be asked:', error);
    });
  }

  let resized: NodeJS.Timeout | undefined;
  const updateBoundsLater = () => {
    clearTimeout(resized);
    resized = setTimeout(() => unlessGone(updateBounds()), 200);
  };
  function take(report: PageReport, contextId: number) {
    switch (report.kind) {
      case 'ready':
        // The page lives again before it has loaded, and what it asks at its start needs an answer.
        crashed = false;
        reloading = false;
        return unlessGone(takeReceiver(contextId));
      case 'focus':
        return receiver ? unlessGone(updateFocus()) : undefined;
      case 'visibility':
        // Once more afterwards: the system may still be showing or hiding the window.
        updateBoundsLater();
        return unlessGone(updateBounds());
      case 'resize':
        return updateBoundsLater();
      case 'key':
        return setup.handlers().onKey(window, report.name, report.key);
      case 'open':
        return report.address.startsWith(pageAddress)
          ? undefined
          : setup.handlers().onOutsideAddress(window, report.address);
      case 'colors':
        return setup.onSystemColors(report.dark);
      case 'path':
        return unlessGone(findPath(report.id));
    }
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    frameOfContext.set(context.id, (context.auxData as { frameId: string }).frameId);
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
    frameOfContext.delete(executionContextId),
  );
  session.on('Runtime.executionContextsCleared', () => {
    frameOfContext.clear();
    loads++;
    loseReceiver();
  });
  session.on('Page.frameNavigated', ({ frame }) => addressOfFrame.set(frame.id, frame.url));
  session.on('Page.frameDetached', ({ frameId }) => addressOfFrame.delete(frameId));
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const frameId = frameOfContext.get(executionContextId);
    if (name !== bindingName || frameId === undefined) return;
    if (payload.startsWith('m')) {
      const sender = senderIn(frameId);
      if (sender) setup.handlers().onMessage(sender, payload.slice(1));
      return;
    }
    const report = JSON.parse(payload.slice(1)) as PageReport;
    // Frames hold documents; what a user does in one counts for the window.
    if (frameId === targetId || ['focus', 'key', 'open'].includes(report.kind)) take(report, executionContextId);
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    console.error('A window reports an error:', exceptionDetails.exception?.description ?? exceptionDetails.text);
  });
  session.on('Page.loadEventFired', () => {
    if (!addressOfFrame.get(targetId)?.startsWith(origin)) return;
    crashed = false;
    if (receiver) unlessGone(updateFocus());
    pageEvents.emit('loaded');
  });

  // ---- Hanging, closing and crashing ----------------------------------------------------------------

  // A page that is busy for ever keeps its window from closing: the browser waits for its consent, and doesn't tell the
  // user either, because this program is attached as a debugger.
  let missed = 0;
  const heard = () => void (missed = 0);
  const pulse = setInterval(() => {
    if (crashed || window.isHanging()) return;
    if (missed++ === 0) session.send('Runtime.evaluate', { expression: '0' }).then(heard, heard);
    if (!window.isHanging()) return;
    setup.onHanging(window).then(
      () => (missed = Math.min(missed, 1)),
      (error: unknown) => console.error('The user could not be told that a window hangs:', error),
    );
  }, heartbeat.every).unref();

  let reloading = false;
  session.on('Page.javascriptDialogOpening', ({ type, message }) => {
    if (type !== 'beforeunload') {
      console.error(`The page opened a browser dialog, which windows don't show: ${message}`);
      return session.post('Page.handleJavaScriptDialog', { accept: type === 'alert' });
    }
    session.post('Page.handleJavaScriptDialog', { accept: reloading || ended });
    if (!reloading) window.close();
    return undefined;
  });

  session.on('Inspector.targetCrashed', () => {
    crashed = true;
    missed = 0;
    loseReceiver();
    lostFocus ||= focused;
    focused = false;
    pageEvents.emit('crashed');
    // A page that dies again and again stays down and shows the browser's own words.
    crashes = [...crashes.filter((time) => time > Date.now() - 60_000), Date.now()];
    if (crashes.length <= 3) setTimeout(() => page.reload(), 300);
  });

  const windowOf = () =>
    (bounds ??= session.send('Browser.getWindowForTarget', { targetId }).then(({ windowId }) => windowId));
  async function setState(next: Protocol.Browser.WindowState) {
    const windowId = await windowOf();
    // The browser goes from one special state to another only by way of the normal one.
    if (state !== 'normal' && next !== 'normal')
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: next } });
    await updateBounds();
  }

  const page: ShellPage = {
    id,
    address: pageAddress,
    on: (name, listener) => pageEvents.on(name, listener),
    isDestroyed: () => ended,
    isCrashed: () => crashed,
    send(text, attachments = []) {
      if (ended || crashed) return Promise.resolve();
      if (receiver && unsent.length === 0) return deliver(text, attachments);
      return new Promise((taken) => unsent.push({ text, attachments, taken }));
    },
    reload() {
      reloading = !crashed;
      session.post('Page.reload');
    },
    async readNotificationPermission() {
      await window.untilReady();
      const expression = `'Notification' in globalThis ? Notification.permission : 'unsupported'`;
      return String((await session.send('Runtime.evaluate', { expression, returnByValue: true })).result.value);
    },
    async requestNotificationPermission() {
      await window.untilReady();
      const expression = `'Notification' in globalThis ? Notification.requestPermission() : 'unsupported'`;
      const options = { expression, userGesture: true, awaitPromise: true, returnByValue: true };
      return String((await session.send('Runtime.evaluate', options)).result.value);
    },
  };

  const window: ApplicationWindow = {
    id,
    page,
    targetId,
    session,
    senderIn,
    call,
    tell: (...question) => unlessGone(call(...question)),
    isReady: () => !ended && receiver !== undefined,
    isHanging: () => missed > heartbeat.missed,
    untilReady() {
      if (window.isReady()) return Promise.resolve();
      if (ended) return Promise.reject(new Error('The window is closed.'));
      return new Promise((resolve, reject) => {
        const stops = [
          life.on('ready', () => settle(resolve)),
          windowEvents.on('closed', () => settle(() => reject(new Error('The window was closed.')))),
        ];
        const settle = (end: () => void) => {
          for (const stop of stops) stop();
          end();
        };
      });
    },
    onPageGone: (listener) => life.on('gone', listener),
    takeBody(address) {
      const body = bodies.get(address);
      bodies.delete(address);
      return body ? respond(200, 'application/octet-stream', body) : respond(404, 'text/plain', '');
    },
    on: (name, listener) => windowEvents.on(name, listener),
    isDestroyed: () => ended,
    isFocused: () => focused,
    isVisible: () => !ended && state !== 'minimized',
    isMinimized: () => state === 'minimized',
    isMaximized: () => state === 'maximized',
    show: () => (state === 'minimized' ? window.restore() : undefined),
    focus: () => session.post('Page.bringToFront'),
    minimize: () => unlessGone(setState('minimized')),
    restore: () => unlessGone(setState('normal')),
    maximize: () => unlessGone(setState('maximized')),
    unmaximize: () => unlessGone(setState('normal')),
    async readPlace() {
      const windowId = await windowOf();
      const read = notePlace((await session.send('Browser.getWindowBounds', { windowId })).bounds);
      if (!read) throw new Error('The place of the window is not known.');
      return read;
    },
    setBackgroundColor(color) {
      const rgb = /^#(..)(..)(..)$/.exec(color);
      if (!rgb) return;
      const [r = 0, g = 0, b = 0] = rgb.slice(1).map((part) => parseInt(part, 16));
      session.post('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } });
    },
    close() {
      if (!ended && passes((event) => windowEvents.emit('close', event))) window.destroy();
    },
    destroy() {
      if (ended) return;
      browser.post('Target.closeTarget', { targetId });
      window.end();
    },
    end() {
      if (ended) return;
      ended = true;
      focused = false;
      clearTimeout(resized);
      clearInterval(pulse);
      loseReceiver();
      for (const { taken } of unsent) taken();
      pageEvents.emit('destroyed');
      windowEvents.emit('closed');
      setup.onEnded(window);
    },
  };
  return window;
}

import type { DevToolsSession } from './devtools.ts';
import { createEvents, passes } from './events.ts';
import { origin, pageAddress, type PageResponse } from './page-origin.ts';
import { ReceiverOfPage } from './page-receiver.ts';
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
} from './types.ts';
import { WindowBounds } from './window-bounds.ts';

export const bindingName = 'corvelaneShellPost';

/** How long a page may be busy until somebody is told: so many questions in a row without an answer. */
const heartbeat = { every: 5000, missed: 3 };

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
  const receiver = new ReceiverOfPage(session);
  const bounds = new WindowBounds({ targetId, options, browser, session, events: windowEvents, isEnded: () => ended });
  /** How many pages have gone since the window opened: it loads each time anew. */
  let loads = 0;
  let unsent: { text: string; attachments: readonly Uint8Array[]; taken: () => void }[] = [];
  let ended = false;
  let crashes: number[] = [];
  let crashed = false;
  let focused = false;
  /** The window had the focus when its page crashed. The browser gives none to the page that comes in its place. */
  let lostFocus = false;
  let isPlaced = false;

  // ---- Messages -------------------------------------------------------------------------------

  const senderIn = (frameId: string): Sender | undefined => {
    const frameAddress = addressOfFrame.get(frameId);
    return frameAddress === undefined ? undefined : { window, frameAddress, isMainFrame: frameId === targetId };
  };

  function loseReceiver() {
    if (receiver.lose()) life.emit('gone');
  }

  async function takeReceiver(contextId: number) {
    // The page may have begun to load anew before the answer was read.
    if (!(await receiver.take(contextId, () => frameOfContext.has(contextId)))) return;
    await receiver.call('setKeyRules', setup.keyRules());
    if (lostFocus) window.focus();
    lostFocus = false;
    await updateFocus();
    if (!isPlaced) unlessGone(bounds.settle());
    isPlaced = true;
    const kept = unsent;
    unsent = [];
    for (const { text, attachments, taken } of kept) unlessGone(receiver.deliver(text, attachments).then(taken));
    life.emit('ready');
  }

  // ---- What the page reports --------------------------------------------------------------------

  async function updateFocus() {
    const now = await receiver.call('isFocused');
    if (now === focused || ended) return;
    focused = now;
    windowEvents.emit(focused ? 'focus' : 'blur');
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
    resized = setTimeout(() => unlessGone(bounds.update()), 200);
  };
  function take(report: PageReport, contextId: number) {
    switch (report.kind) {
      case 'ready':
        // The page lives again before it has loaded, and what it asks at its start needs an answer.
        crashed = false;
        reloading = false;
        return unlessGone(takeReceiver(contextId));
      case 'focus':
        return receiver.isThere ? unlessGone(updateFocus()) : undefined;
      case 'visibility':
        // Once more afterwards: the system may still be showing or hiding the window.
        updateBoundsLater();
        return unlessGone(bounds.update());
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
        return unlessGone(receiver.tellPath(report.id));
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
    if (receiver.isThere) unlessGone(updateFocus());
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

  const page: ShellPage = {
    id,
    address: pageAddress,
    on: (name, listener) => pageEvents.on(name, listener),
    isDestroyed: () => ended,
    isCrashed: () => crashed,
    send(text, attachments = []) {
      if (ended || crashed) return Promise.resolve();
      if (receiver.isThere && unsent.length === 0) return receiver.deliver(text, attachments);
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
    call: (...question) => receiver.call(...question),
    tell: (...question) => unlessGone(receiver.call(...question)),
    isReady: () => !ended && receiver.isThere,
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
    takeBody: (address) => receiver.takeBody(address),
    on: (name, listener) => windowEvents.on(name, listener),
    isDestroyed: () => ended,
    isFocused: () => focused,
    isVisible: () => !ended && bounds.state !== 'minimized',
    isMinimized: () => bounds.state === 'minimized',
    isMaximized: () => bounds.state === 'maximized',
    show: () => (bounds.state === 'minimized' ? window.restore() : undefined),
    focus: () => session.post('Page.bringToFront'),
    minimize: () => unlessGone(bounds.setState('minimized')),
    restore: () => unlessGone(bounds.setState('normal')),
    maximize: () => unlessGone(bounds.setState('maximized')),
    unmaximize: () => unlessGone(bounds.setState('normal')),
    readPlace: () => bounds.read(),
    placeBeside: () => bounds.beside(),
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

import type { Browser, BrowserPlace } from './browser.ts';
import type { DevToolsSession } from './devtools.ts';
import { createEvents } from './events.ts';

/** A page that the program has opened. Its document is held back until `load`, so that nothing of it runs too early. */
export interface BrowserPage {
  readonly session: DevToolsSession;
  readonly targetId: string;
  /** Called when the page is closed, by whomever; at once when it is closed already. */
  onClosed(listener: () => void): void;
  load(): void;
  close(): void;
}

export interface BrowserPages {
  open(address: string, place: BrowserPlace): Promise<BrowserPage>;
  /** Opens a page that no window shows. */
  openHidden(address: string): Promise<BrowserPage>;
  /** Waits until the page may load its document. */
  untilLoading(targetId: string): Promise<void>;
}

/** What else may be there: the browser's tools for developers, and what a test program opens for itself. */
const harmless = /^(devtools:|about:blank$)/;
/** What a hidden page is announced with: it is of another type, and its address comes later. */
const hidden = { type: 'other', address: '' };

/**
 * Opens pages and keeps every other page shut. One that a page has opened is closed before it shows anything, and so is
 * what the browser's own keys bring, which reach it from frames that hear no keys.
 */
export async function openPagesOf(
  browser: Browser,
  headless: boolean,
  /** Told when the browser itself opened a page. */
  onOwnPage: () => void,
): Promise<BrowserPages> {
  const { devTools } = browser;
  /** Who waits for the pages that were asked for, oldest first. */
  let waiting: readonly { address: string; resolve: (page: BrowserPage) => void; reject: (error: Error) => void }[] =
    [];
  const loading = new Map<string, Promise<void>>();
  const closings = new Map<string, () => void>();

  function take(session: DevToolsSession, sessionId: string, targetId: string): BrowserPage {
    let load: () => void = () => undefined;
    loading.set(targetId, new Promise((resolve) => (load = resolve)));
    const events = createEvents<{ closed: [] }>();
    let isClosed = false;
    closings.set(sessionId, () => {
      isClosed = true;
      loading.delete(targetId);
      events.emit('closed');
    });
    return {
      session,
      targetId,
      onClosed: (listener) => (isClosed ? listener() : void events.on('closed', listener)),
      load,
      close: () => devTools.post('Target.closeTarget', { targetId }),
    };
  }

  devTools.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type, url, openerId } }) => {
    const session = devTools.session(sessionId);
    const isOurs = !openerId && (type === 'page' || type === hidden.type);
    const next = isOurs ? waiting.find(({ address }) => address === url) : undefined;
    waiting = waiting.filter((one) => one !== next);
    if (next) next.resolve(take(session, sessionId, targetId));
    else if (openerId || (type === 'page' && !harmless.test(url))) {
      devTools.post('Target.closeTarget', { targetId });
      if (!openerId) onOwnPage();
    }
    session.post('Runtime.runIfWaitingForDebugger');
    // Workers and the like go on by themselves.
    if (!next) devTools.post('Target.detachFromTarget', { sessionId });
  });
  devTools.on('Target.detachedFromTarget', ({ sessionId }) => {
    devTools.forget(sessionId);
    closings.get(sessionId)?.();
    closings.delete(sessionId);
  });
  browser.onEnded((how) => waiting.forEach(({ reject }) => reject(new Error(`The browser has ended (${how}).`))));
  await devTools.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  const announced = (address: string, asked?: Promise<unknown>) =>
    new Promise<BrowserPage>((resolve, reject) => {
      const own = { address, resolve, reject };
      waiting = [...waiting, own];
      asked?.catch((error: Error) => {
        waiting = waiting.filter((one) => one !== own);
        reject(error);
      });
    });

  return {
    // While no window is open, the browser refuses.
    openHidden: (address) =>
      announced(hidden.address, devTools.send('Target.createTarget', { url: address, hidden: true })),
    async open(address, { x, y, width, height }) {
      const opened = announced(address);
      if (headless) devTools.post('Target.createTarget', { url: address, newWindow: true, width, height });
      else browser.openWindow(address);
      const page = await opened;
      const usual = browser.place;
      const isThere = x === usual.x && y === usual.y && width === usual.width && height === usual.height;
      if (!headless && !isThere) {
        const { windowId } = await devTools.send('Browser.getWindowForTarget', { targetId: page.targetId });
        devTools.post('Browser.setWindowBounds', {
          windowId,
          bounds: { width, height, ...(x !== undefined && { left: x }), ...(y !== undefined && { top: y }) },
        });
      }
      return page;
    },
    untilLoading: (targetId) => loading.get(targetId) ?? Promise.resolve(),
  };
}

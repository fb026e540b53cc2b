import type { Browser } from './browser.ts';
import type { DevToolsSession } from './devtools.ts';
import { createEvents } from './events.ts';
import { origin } from './page-origin.ts';

/** A page that the program has opened. Its document is held back until `load`, so that nothing of it runs too early. */
export interface BrowserPage {
  readonly session: DevToolsSession;
  readonly targetId: string;
  /** Called when the page is closed, by whomever. */
  onClosed(listener: () => void): void;
  load(): void;
  close(): void;
}

export interface BrowserPages {
  open(address: string, size: { width: number; height: number }): Promise<BrowserPage>;
  /** Waits until the page may load its document. */
  untilLoading(targetId: string): Promise<void>;
}

/** Opens pages and keeps every other page shut: one that a page has opened is closed before it shows anything. */
export async function openPagesOf(browser: Browser, headless: boolean): Promise<BrowserPages> {
  const { devTools } = browser;
  /** Who waits for the pages that were asked for, oldest first. */
  const waiting: ((page: BrowserPage) => void)[] = [];
  const loading = new Map<string, Promise<void>>();
  const closings = new Map<string, () => void>();

  function take(session: DevToolsSession, sessionId: string, targetId: string): BrowserPage {
    let load: () => void = () => undefined;
    loading.set(targetId, new Promise((resolve) => (load = resolve)));
    const events = createEvents<{ closed: [] }>();
    closings.set(sessionId, () => {
      loading.delete(targetId);
      events.emit('closed');
    });
    return {
      session,
      targetId,
      onClosed: (listener) => void events.on('closed', listener),
      load,
      close: () => devTools.post('Target.closeTarget', { targetId }),
    };
  }

  devTools.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type, url, openerId } }) => {
    const session = devTools.session(sessionId);
    const next = type === 'page' && url.startsWith(origin) && !openerId ? waiting.shift() : undefined;
    if (next) next(take(session, sessionId, targetId));
    else if (openerId) devTools.post('Target.closeTarget', { targetId });
    session.post('Runtime.runIfWaitingForDebugger');
    // Workers and the like go on by themselves.
    if (!next) devTools.post('Target.detachFromTarget', { sessionId });
  });
  devTools.on('Target.detachedFromTarget', ({ sessionId }) => {
    devTools.forget(sessionId);
    closings.get(sessionId)?.();
    closings.delete(sessionId);
  });
  await devTools.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });

  return {
    async open(address, { width, height }) {
      const opened = new Promise<BrowserPage>((resolve) => waiting.push(resolve));
      if (headless) devTools.post('Target.createTarget', { url: address, newWindow: true, width, height });
      else browser.openWindow(address);
      const lost = browser.ended.then((how) => Promise.reject(new Error(`The browser has ended (${how}).`)));
      return Promise.race([opened, lost]);
    },
    untilLoading: (targetId) => loading.get(targetId) ?? Promise.resolve(),
  };
}

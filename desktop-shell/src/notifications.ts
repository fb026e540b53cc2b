import type { BrowserPage } from './browser-pages.ts';
import type { NotificationOptions, Shell } from './types.ts';

/** How the page tells what became of a notification. */
const binding = 'corvelaneNotification';

interface Report {
  id: number;
  event: 'click' | 'close';
}

/**
 * Shows notifications on the desktop. A notification dies with the page that made it: it stays on the screen, and a
 * click does nothing. So none of the windows' pages makes them, which may load anew or close, but one that nobody sees.
 */
export function createNotifications(openPage: () => Promise<BrowserPage>): Shell['showNotification'] {
  const shown = new Map<number, NotificationOptions>();
  let page: Promise<BrowserPage> | undefined;
  let last = 0;

  function forget(id: number) {
    const notification = shown.get(id);
    shown.delete(id);
    notification?.onClose?.();
  }

  async function open(): Promise<BrowserPage> {
    const opened = await openPage();
    const { session } = opened;
    opened.onClosed(() => {
      page = undefined;
      for (const id of shown.keys()) forget(id);
    });
    session.on('Inspector.targetCrashed', () => opened.close());
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== binding) return;
      const { id, event } = JSON.parse(payload) as Report;
      if (event === 'close') forget(id);
      else shown.get(id)?.onClick();
    });
    const loaded = new Promise<void>((resolve, reject) => {
      session.on('Page.loadEventFired', () => resolve());
      opened.onClosed(() => reject(new Error('The page for notifications was closed.')));
    });
    // It may fail before anybody waits for it.
    loaded.catch(() => undefined);
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Inspector.enable'),
      session.send('Runtime.addBinding', { name: binding }),
    ]);
    opened.load();
    await loaded;
    return opened;
  }

  async function run(expression: string) {
    page ??= open();
    const { session } = await page.catch((error: unknown) => {
      page = undefined;
      throw error;
    });
    const { exceptionDetails } = await session.send('Runtime.evaluate', { expression });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  return (notification) => {
    const id = ++last;
    const { title, body } = notification;
    shown.set(id, notification);
    run(`(${String(showInPage)})(${JSON.stringify({ binding, id, title, body })})`).catch((error: unknown) => {
      console.error('A notification could not be shown:', error);
      forget(id);
    });
    return {
      close() {
        if (!shown.has(id)) return;
        // The page isn't told of a closing that it has asked for itself.
        forget(id);
        run(`notifications.get(${id})?.close()`).catch((error: unknown) => {
          console.error('A notification could not be closed:', error);
        });
      },
    };
  };
}

/** Runs in the page, as text: nothing outside this function exists there. */
function showInPage(options: { binding: string; id: number; title: string; body: string }) {
  const page = globalThis as unknown as { notifications?: Map<number, Notification> };
  const { id } = options;
  const notification = new Notification(options.title, { body: options.body, icon: '/favicon.ico' });
  // Kept, or the browser may collect it together with its listeners.
  const notifications = (page.notifications ??= new Map());
  notifications.set(id, notification);
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[options.binding]!;
  const tell = (event: string) => post(JSON.stringify({ id, event }));
  notification.addEventListener('click', () => tell('click'));
  for (const name of ['close', 'error']) {
    notification.addEventListener(name, () => {
      notifications.delete(id);
      tell('close');
    });
  }
}

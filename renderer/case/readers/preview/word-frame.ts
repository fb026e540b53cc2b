// oxlint-disable-next-line import/default -- the address at which the browser finds it
import script from './word-drawer.ts?worker&url';
import { type Reason, reasons, Unreadable } from './unreadable.ts';

export interface DrawRequest {
  bytes: Uint8Array;
  /** Said in the place of a picture that no browser draws. */
  undrawn: string;
  /** It goes to a printer, and is never shown here. */
  isPrinted?: boolean;
}

/**
 * How many signs the finished page has beside its pictures, and how long it will hold up the window at most; or why there is
 * none. Asked once more, the frame gives the page itself.
 */
export type Drawn = { length: number; slowest: number } | { reason: Reason } | { message: string };

/** In seconds; the longest honest papers take three. */
const patience = 30;
/** A paper of a thousand pages has eight million. */
const mostSigns = 30_000_000;
/** In milliseconds; an honest paper takes a tenth of a second, and many times that on a busy computer. */
const longestStop = 5000;
/** A frame that has drawn a paper draws the next one in half the time. In seconds. */
const restsFor = 60;

interface Drawer {
  frame: HTMLIFrameElement;
  port: MessagePort;
  rest?: ReturnType<typeof setTimeout>;
}

/** The first one opens with the code of the previews, while the file itself is fetched. */
let resting: Drawer | undefined;
rest(openDrawer());

/**
 * Draws a Word document in a frame without an origin. The browser gives that a process of its own, which reaches neither this
 * window nor any address: a paper that keeps it busy for ever, or fills its memory, ends with it.
 */
export async function drawApart(request: DrawRequest, signal: AbortSignal): Promise<string> {
  const drawer = resting ?? openDrawer();
  const { port } = drawer;
  resting = undefined;
  clearTimeout(drawer.rest);
  try {
    const page = await new Promise<string>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Unreadable(reasons.tooMuchMemory)), patience * 1000);
      signal.addEventListener('abort', () => reject(signal.reason as Error));
      port.onmessage = ({ data }: MessageEvent<Drawn | string>) => {
        clearTimeout(timer);
        if (typeof data === 'string') resolve(data);
        else if ('reason' in data) reject(new Unreadable(data.reason));
        else if ('message' in data) reject(new Unreadable(reasons.tooMuch, new Error(data.message)));
        else if (data.length > mostSigns || data.slowest > longestStop) reject(new Unreadable(reasons.tooMuchMemory));
        else port.postMessage('page');
      };
      port.postMessage(request);
    });
    rest(drawer);
    return page;
  } catch (failure) {
    end(drawer);
    throw failure;
  }
}

function rest(drawer: Drawer): void {
  if (resting) end(resting);
  resting = drawer;
  drawer.rest = setTimeout(() => {
    end(drawer);
    resting = undefined;
  }, restsFor * 1000);
}

function end({ frame, port, rest }: Drawer): void {
  clearTimeout(rest);
  port.close();
  frame.remove();
}

function openDrawer(): Drawer {
  const frame = document.createElement('iframe');
  const { port1: port, port2 } = new MessageChannel();
  frame.onload = () => frame.contentWindow?.postMessage('', '*', [port2]);
  Object.assign(frame, { className: 'word-drawer', inert: true, ariaHidden: 'true', tabIndex: -1 });
  frame.sandbox.value = 'allow-scripts';
  const { origin, href } = new URL(script, location.href);
  frame.srcdoc =
    `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src ${origin}; img-src data:; font-src data:; style-src 'unsafe-inline'">` +
    `<script type="module" src="${href}"></script>`;
  // Behind all that is shown.
  document.documentElement.append(frame);
  return { frame, port };
}

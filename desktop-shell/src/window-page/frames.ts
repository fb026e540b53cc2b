import { cancelUnlessTaken } from './cancel-unless-taken.ts';
import { report } from './connection.ts';
import { belongsToBrowser, takeKey } from './keys.ts';

// Nodes of other frames have other classes: only their names and properties tell what they are.
function isTextField(target: EventTarget | undefined): boolean {
  const { localName, isContentEditable, type } = (target ?? {}) as Partial<HTMLInputElement>;
  if (isContentEditable || localName === 'textarea') return true;
  return localName === 'input' && !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(type ?? '');
}

function dropsNothing(event: DragEvent): boolean {
  const wanted = isTextField(event.composedPath()[0]) && !event.dataTransfer?.types.includes('Files');
  if (!wanted && event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  return !wanted;
}

function leavesPage(event: MouseEvent) {
  const isLink = (node: EventTarget) => (node as Partial<Element>).localName === 'a';
  const link = event.composedPath().find(isLink) as HTMLAnchorElement | SVGAElement | undefined;
  if (!link?.href) return false;
  const address = typeof link.href === 'string' ? link.href : new URL(link.href.baseVal, link.baseURI).href;
  if (address.startsWith(`${link.baseURI.split('#')[0]}#`)) return false;
  return () => report({ kind: 'open', address });
}

function listenIn(frame: Window) {
  const reportFocus = () => void setTimeout(() => report({ kind: 'focus' }));
  frame.addEventListener('focus', reportFocus);
  frame.addEventListener('blur', reportFocus);
  frame.addEventListener('keydown', takeKey, { capture: true });
  cancelUnlessTaken(frame, 'keydown', (event) => !belongsToBrowser(event));
  cancelUnlessTaken(frame, 'contextmenu', (event) => !isTextField(event.composedPath()[0]));
  cancelUnlessTaken(frame, 'dragover', dropsNothing);
  cancelUnlessTaken(frame, 'drop', dropsNothing);
  cancelUnlessTaken(frame, 'click', leavesPage);
  cancelUnlessTaken(frame, 'auxclick', (event) => event.button === 1 && leavesPage(event));
}

/** Takes part in focus, keys, drops and links here, and in those frames that can't do it themselves. */
export function listenInFrames() {
  listenIn(window);
  // A document in whose frame no script may run hears nothing itself: this page hears for it.
  const isMute = (frame: HTMLIFrameElement) =>
    frame.hasAttribute('sandbox') && !frame.sandbox.contains('allow-scripts') && frame.contentDocument !== null;
  document.addEventListener(
    'load',
    ({ target }) => {
      if (target instanceof HTMLIFrameElement && isMute(target) && target.contentWindow) listenIn(target.contentWindow);
    },
    { capture: true },
  );
  window.open = (address) => {
    if (address) report({ kind: 'open', address: new URL(address, location.href).href });
    return null;
  };
}

import type { PageReceiver, RunBridge } from '../page-script.ts';
import { isDialog, report, settings } from './connection.ts';
import { closeDialog, showDialog } from './shown-dialogs.ts';
import { listenInFrames } from './frames.ts';
import { setKeyRules, setTerminalFocused } from './keys.ts';
import { deliver, file, port, setPath } from './messages.ts';

// Runs before the page, there and in each of its frames. Focus, keys and links belong to the whole window, so frames take
// part in them; messages are for the page alone.

/** Given by the text around this script, like the settings. */
declare const runBridge: RunBridge;

/** Tells the program what happens to the window, and keeps the window at its page. */
function watchWindow(): MediaQueryList {
  document.addEventListener('visibilitychange', () => report({ kind: 'visibility' }));
  addEventListener('resize', () => report({ kind: 'resize' }));
  const dark = matchMedia('(prefers-color-scheme: dark)');
  dark.addEventListener('change', () => report({ kind: 'colors', dark: dark.matches }));
  report({ kind: 'colors', dark: dark.matches });
  let isReloading = false;
  navigation.addEventListener('navigate', (event) => {
    isReloading = event.navigationType === 'reload';
    if (isReloading || event.destination.sameDocument || !event.cancelable) return;
    event.preventDefault();
    report({ kind: 'open', address: event.destination.url });
  });
  // Makes the browser ask before it closes the window; the program answers the question, not the user.
  addEventListener('beforeunload', (event) => {
    if (!isReloading) event.preventDefault();
  });
  return dark;
}

listenInFrames();
if (window === window.top && location.origin === settings.origin && !isDialog) {
  const dark = watchWindow();
  const receiver: PageReceiver = {
    deliver,
    setKeyRules,
    setTerminalFocused,
    file,
    setPath,
    isFocused: () => document.hasFocus(),
    prefersDark: () => dark.matches,
    showDialog,
    closeDialog,
  };
  Object.defineProperty(globalThis, settings.handle, { configurable: true, value: receiver });
  report({ kind: 'ready' });
  runBridge(() => port);
}

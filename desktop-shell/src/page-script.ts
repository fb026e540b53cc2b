import type { KeyPress, KeyRule, ShellPort } from './types.ts';

/** What happened in the page, as its script reports it; bridge messages travel beside these, as plain text. */
export type PageReport =
  | { kind: 'ready' }
  | { kind: 'focus' }
  | { kind: 'visibility' }
  | { kind: 'resize' }
  | { kind: 'key'; name: string; key: KeyPress }
  | { kind: 'open'; address: string }
  | { kind: 'colors'; dark: boolean }
  | { kind: 'path'; id: number };

/** What the program asks of the page's script. It is reached by a handle that only the program holds. */
export interface PageReceiver {
  /** `large` are addresses of bodies; when `text` is empty the first of them is the text. */
  deliver(text: string, large: readonly string[]): void;
  setKeyRules(rules: readonly KeyRule[]): void;
  setTerminalFocused(focused: boolean): void;
  /** Gives the file that waits for its path. */
  file(id: number): Blob | undefined;
  setPath(id: number, path: string): void;
  isFocused(): boolean;
  prefersDark(): boolean;
  /** Shows a dialog of the layer's own over the whole page, which can't be reached meanwhile. */
  showDialog(address: string): void;
  closeDialog(address: string): void;
}

export interface PageScriptSettings {
  origin: string;
  binding: string;
  handle: string;
  syncPath: string;
  dialogPath: string;
  constants: Readonly<Record<string, unknown>>;
  keyRules: readonly KeyRule[];
  mac: boolean;
  developerTools: boolean;
}

/** The text that every window runs before its page: the layer's part around the program's bridge script. */
export function pageScriptText(settings: PageScriptSettings, bridgeScript: string): string {
  return `(${String(runInPage)})(${JSON.stringify(settings)}, (takeShellPort) => {\n${bridgeScript}\n});`;
}

/**
 * Runs in the page and in each of its frames, as text: nothing outside this function exists there. Focus, keys and links
 * belong to the whole window, so frames take part in them; messages are for the page alone.
 */
function runInPage(settings: PageScriptSettings, runBridge: (takeShellPort: () => ShellPort) => void) {
  const globals = globalThis as unknown as Record<string, unknown>;
  const post = globals[settings.binding] as (text: string) => void;
  delete globals[settings.binding];
  const report = (event: PageReport) => post(`e${JSON.stringify(event)}`);
  const isDialog = location.pathname.startsWith(settings.dialogPath);

  // ---- Keys ---------------------------------------------------------------------------------

  let keyRules = isDialog ? [] : settings.keyRules;
  let terminalFocused = false;
  const modifier = (event: KeyboardEvent) => (settings.mac ? event.metaKey : event.ctrlKey);
  // Where the browser itself fills in a field, it sends a key without a name.
  const nameOf = ({ key }: { key?: string }) => key?.toLowerCase() ?? '';
  const taken = (event: KeyboardEvent) => {
    if (terminalFocused || !modifier(event)) return undefined;
    const key = nameOf(event);
    return keyRules.find(
      (rule) =>
        (rule.shift === undefined || rule.shift === event.shiftKey) && (rule.key === key || rule.code === event.code),
    );
  };

  const editingKeys = 'a c v x z y arrowleft arrowright arrowup arrowdown home end backspace delete insert'.split(' ');
  const shiftedEditingKeys = 'v z arrowleft arrowright arrowup arrowdown home end'.split(' ');
  /** Keys that stay with the browser when the page doesn't take them: editing, size of the text, closing the window. */
  const belongsToBrowser = (event: KeyboardEvent) => {
    const key = nameOf(event);
    if (settings.developerTools && (key === 'f12' || (modifier(event) && event.shiftKey && key === 'i'))) return true;
    if (/^f\d+$/.test(key)) return key === 'f11' || (key === 'f4' && event.altKey);
    if (!modifier(event)) return !event.altKey || settings.mac || !/^(arrowleft|arrowright|home|d|e|f)$/.test(key);
    if (['+', '-', '=', '0', 'control', 'meta', 'shift', 'alt'].includes(key)) return true;
    if (settings.mac && ['h', 'm', 'q', '`'].includes(key)) return true;
    return event.shiftKey ? shiftedEditingKeys.includes(key) : key === 'w' || editingKeys.includes(key);
  };

  // Nodes of other frames have other classes: only their names and properties tell what they are.
  const isTextField = (target: EventTarget | undefined) => {
    const { localName, isContentEditable, type } = (target ?? {}) as Partial<HTMLInputElement>;
    if (isContentEditable || localName === 'textarea') return true;
    return localName === 'input' && !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(type ?? '');
  };

  const takeKey = (event: KeyboardEvent) => {
    const rule = taken(event);
    if (!rule) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { key, code, shiftKey, ctrlKey, metaKey, altKey } = event;
    const press = { key, code, shift: shiftKey, control: ctrlKey, meta: metaKey, alt: altKey };
    if (!event.repeat) report({ kind: 'key', name: rule.name, key: press });
  };

  // ---- Drops and links ----------------------------------------------------------------------

  const dropsNothing = (event: DragEvent) => {
    const wanted = isTextField(event.composedPath()[0]) && !event.dataTransfer?.types.includes('Files');
    if (!wanted && event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    return !wanted;
  };

  const leavesPage = (event: MouseEvent) => {
    const isLink = (node: EventTarget) => (node as Partial<Element>).localName === 'a';
    const link = event.composedPath().find(isLink) as HTMLAnchorElement | SVGAElement | undefined;
    if (!link?.href) return false;
    const address = typeof link.href === 'string' ? link.href : new URL(link.href.baseVal, link.baseURI).href;
    if (address.startsWith(`${link.baseURI.split('#')[0]}#`)) return false;
    return () => report({ kind: 'open', address });
  };

  // ---- What is heard in each frame ------------------------------------------------------------

  /**
   * Cancels what the browser would do with an event that the page left alone. The question is asked as late as possible:
   * by the last listener of all, or when a listener keeps the event from travelling on. What `unwanted` answers, if it is
   * something to do instead, is done afterwards, unless the page has taken the event after all.
   */
  const cancelUnlessTaken = <Name extends keyof WindowEventMap>(
    frame: Window,
    name: Name,
    unwanted: (event: WindowEventMap[Name]) => boolean | (() => void),
  ) => {
    frame.addEventListener(
      name,
      (event) => {
        let takenByPage = false;
        let settled = false;
        const settle = () => {
          frame.removeEventListener(name, settle);
          const instead = !settled && !takenByPage && unwanted(event);
          settled = true;
          if (!instead) return;
          Event.prototype.preventDefault.call(event);
          if (instead !== true) setTimeout(() => takenByPage || instead());
        };
        event.preventDefault = () => {
          takenByPage = true;
          Event.prototype.preventDefault.call(event);
        };
        for (const method of ['stopPropagation', 'stopImmediatePropagation'] as const) {
          event[method] = () => {
            Event.prototype[method].call(event);
            settle();
          };
        }
        frame.addEventListener(name, settle);
      },
      { capture: true },
    );
  };

  const listenIn = (frame: Window) => {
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
  };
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

  if (window !== window.top || location.origin !== settings.origin || isDialog) return;

  // ---- Messages -----------------------------------------------------------------------------

  type Listener = (text: string, attachments: readonly Uint8Array[]) => void;
  let listener: Listener | undefined;
  let early: Parameters<Listener>[] = [];
  let last = Promise.resolve();
  let waiting = 0;
  let nextFile = 0;
  const files = new Map<number, { file: Blob; resolve(path: string): void }>();
  const dialogs = new Map<string, HTMLDialogElement>();

  const hand = (...message: Parameters<Listener>) => {
    if (listener) listener(...message);
    else early.push(message);
  };
  const load = async (address: string) => {
    const parts = await Promise.all(
      address.split(' ').map(async (part) => {
        const response = await fetch(part);
        if (!response.ok) throw new Error(`A part of a message is missing: ${part}`);
        return response.arrayBuffer();
      }),
    );
    return new Uint8Array(parts.length === 1 && parts[0] ? parts[0] : await new Blob(parts).arrayBuffer());
  };

  const receiver: PageReceiver = {
    deliver(text, large) {
      if (waiting === 0 && large.length === 0) return hand(text, []);
      // Bodies are fetched at once, but handed on in the order of their messages.
      const bodies = Promise.all(large.map(load));
      waiting++;
      last = last
        .then(async () => {
          const loaded = await bodies;
          if (text || !loaded[0]) hand(text, loaded);
          else hand(new TextDecoder().decode(loaded[0]), loaded.slice(1));
        })
        .catch((error: unknown) => reportError(error))
        .finally(() => waiting--);
    },
    setKeyRules: (rules) => void (keyRules = rules),
    setTerminalFocused: (focused) => void (terminalFocused = focused),
    file: (id) => files.get(id)?.file,
    setPath(id, path) {
      files.get(id)?.resolve(path);
      files.delete(id);
    },
    isFocused: () => document.hasFocus(),
    prefersDark: () => dark.matches,
    showDialog(address) {
      const dialog = document.createElement('dialog');
      const frame = document.createElement('iframe');
      const whole =
        'position: fixed; inset: 0; width: 100%; height: 100%; max-width: none; max-height: none; margin: 0; padding: 0; border: 0; background: none;';
      dialog.style.cssText = whole;
      frame.style.cssText = whole;
      frame.src = address;
      frame.addEventListener('load', () => frame.focus());
      dialog.addEventListener('cancel', (event) => event.preventDefault());
      dialog.append(frame);
      document.documentElement.append(dialog);
      dialogs.set(address, dialog);
      dialog.showModal();
    },
    closeDialog(address) {
      const dialog = dialogs.get(address);
      dialogs.delete(address);
      // Closing gives the focus back to where it was; removing alone would lose it.
      dialog?.close();
      dialog?.remove();
    },
  };
  Object.defineProperty(globalThis, settings.handle, { configurable: true, value: receiver });

  const port: ShellPort = {
    send: (message) => post(`m${message}`),
    sendSync(message) {
      const request = new XMLHttpRequest();
      request.open('POST', settings.syncPath, false);
      request.send(message);
      if (request.status !== 200) throw new Error(request.responseText || 'The program did not answer.');
      return request.responseText;
    },
    onMessage(given) {
      listener = given;
      const kept = early;
      early = [];
      for (const message of kept) given(...message);
    },
    getPathForFile(file) {
      const id = nextFile++;
      return new Promise((resolve) => {
        files.set(id, { file, resolve });
        report({ kind: 'path', id });
      });
    },
    constants: settings.constants,
  };

  // ---- Window -------------------------------------------------------------------------------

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

  report({ kind: 'ready' });
  runBridge(() => port);
}

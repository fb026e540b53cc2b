import { ClipboardAddon } from '@xterm/addon-clipboard';
import { FitAddon } from '@xterm/addon-fit';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import type { TerminalSize } from '../../common/services.ts';
import { getDesktopCommandFromShortcut } from '../../common/shortcuts.ts';
import { appendTerminalReplay, emptyTerminalReplay, readTerminalReplay } from '../../common/terminal-replay.ts';
import { macTerminalSequenceForEvent } from '../ui/terminal-keys.ts';

export interface TerminalWidget {
  write(text: string): void;
  /**
   * Shows this instead of all that was shown, and forgets the old program's settings. It has been shown before, so
   * nothing that it asks for is done again. The promise ends when it is drawn.
   */
  reset(text: string): Promise<void>;
  focus(): void;
  dispose(): void;
}

interface TerminalWidgetOptions {
  viewport: HTMLElement;
  /** What assistive technology calls it. */
  label: string;
  /** What it reads out in place of long output. */
  longOutputLabel: string;
  isMac: boolean;
  onInput: (data: string) => void;
  onTitle: (title: string) => void;
  /** Told when the widget has taken the size of its place, whether or not that is another one. */
  onFit: (size: TerminalSize) => void;
  onNewTab: () => void;
  openLink: (address: string) => void;
  /** The same for a link whose text was chosen by a program, and may name another address. */
  openNamedLink: (address: string) => void;
}

/** A program may set its title with each line that it prints. */
const TITLE_PAUSE_MS = 300;

/** So many characters without a pause nobody listens to, and to prepare them for it takes as long as to draw them. */
const MOST_HEARD = 10_000;
const PAUSE_MS = 500;

/** The terminal that is shown. This file is loaded with the first one. */
export function openTerminalWidget(options: TerminalWidgetOptions): TerminalWidget {
  const { viewport, onTitle, onFit, openLink, openNamedLink } = options;
  Terminal.strings.tooMuchOutput = options.longOutputLabel;
  const terminal = new Terminal({
    allowProposedApi: true,
    convertEol: true,
    cursorBlink: !matchMedia('(prefers-reduced-motion: reduce)').matches,
    fontFamily: "Menlo, Monaco, Consolas, 'Liberation Mono', monospace",
    fontSize: 12,
    scrollback: 2000,
    theme: { background: '#0f1117', foreground: '#d7dae0', cursor: '#f2f4f8', selectionBackground: '#39557a' },
    // Otherwise what is printed is a picture. Nothing tells a page whether somebody listens.
    screenReaderMode: true,
    linkHandler: { activate: (_event, address) => openNamedLink(address) },
  });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  terminal.loadAddon(new WebLinksAddon((_event, address) => openLink(address)));
  // While old output is drawn, nothing goes out: its questions would be answered at the prompt, where Enter runs them.
  let isOld = false;
  const unlessOld = (send: (text: string) => void) => (text: string) => {
    if (!isOld) send(text);
  };
  // What a program prints may fill the clipboard, and never learns what is in it.
  const copyOut = unlessOld(copy);
  terminal.loadAddon(new ClipboardAddon(undefined, { readText: () => '', writeText: (_kind, text) => copyOut(text) }));
  terminal.attachCustomKeyEventHandler((event) => handleKey(event, terminal, options));
  terminal.onData(unlessOld(options.onInput));
  let title = '';
  let titleTimer: ReturnType<typeof setTimeout> | undefined;
  const tellTitle = () => {
    titleTimer = undefined;
    onTitle(title);
  };
  terminal.onTitleChange(
    unlessOld((latest) => {
      title = latest;
      titleTimer ??= setTimeout(tellTitle, TITLE_PAUSE_MS);
    }),
  );
  terminal.open(viewport);
  terminal.textarea?.setAttribute('aria-label', options.label);
  const stopHearing = keepKeysFromPage(viewport, terminal);
  const news = document.createElement('p');
  news.className = 'visually-hidden';
  news.role = 'status';
  viewport.append(news);
  terminal.onKey(() => {
    if (news.textContent) news.textContent = '';
  });

  const fitToViewport = () => {
    if (viewport.clientWidth === 0 || viewport.clientHeight === 0) return;
    fit.fit();
    onFit({ cols: terminal.cols, rows: terminal.rows });
  };
  // Before anything is drawn: lines that a program has placed would break elsewhere.
  fitToViewport();
  let frame = 0;
  const sizes = new ResizeObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(fitToViewport);
  });
  sizes.observe(viewport);

  let sincePause = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;
  const hear = (text: string) => {
    sincePause += text.length;
    clearTimeout(pause);
    // It begins when all is drawn: to draw one piece may take longer than that.
    if (text === '') {
      pause = setTimeout(() => {
        sincePause = 0;
        terminal.options.screenReaderMode = true;
      }, PAUSE_MS);
    }
    if (sincePause <= MOST_HEARD || !isHeard(terminal)) return;
    terminal.options.screenReaderMode = false;
    news.textContent = options.longOutputLabel;
  };

  // A program may print more than can be drawn. The widget is given the next piece when it has drawn the last, and of
  // what waits only the end is kept.
  let waiting = emptyTerminalReplay;
  let isDrawing = false;
  const drawNext = () => {
    const text = readTerminalReplay(waiting);
    waiting = emptyTerminalReplay;
    isDrawing = text !== '';
    hear(text);
    if (isDrawing) terminal.write(text, drawNext);
  };
  const write = (text: string) => {
    waiting = appendTerminalReplay(waiting, text);
    if (!isDrawing) drawNext();
  };

  return {
    write,
    reset(text) {
      waiting = emptyTerminalReplay;
      terminal.reset();
      isOld = true;
      return new Promise((resolve) => {
        terminal.write(text, () => {
          isOld = false;
          resolve();
        });
      });
    },
    focus: () => terminal.focus(),
    dispose() {
      cancelAnimationFrame(frame);
      if (titleTimer !== undefined) {
        clearTimeout(titleTimer);
        tellTitle();
      }
      sizes.disconnect();
      clearTimeout(pause);
      stopHearing();
      terminal.dispose();
      news.remove();
    },
  };
}

const isHeard = (terminal: Terminal) => terminal.options.screenReaderMode === true;

/**
 * For screen readers the widget lets each key go on into its text area, and from there to the page and the browser, where
 * F5 would load the window anew. And it takes no text there that comes without a key: dictated, or from a list of signs.
 */
function keepKeysFromPage(viewport: HTMLElement, terminal: Terminal): () => void {
  const listening = new AbortController();
  let isKeyDown = false;
  const listen = <Type extends 'keydown' | 'keyup' | 'input'>(
    type: Type,
    hear: (event: HTMLElementEventMap[Type]) => void,
    capture = false,
  ) => viewport.addEventListener(type, hear, { capture, signal: listening.signal });
  listen('keydown', () => (isKeyDown = true), true);
  listen('keyup', () => (isKeyDown = false), true);
  listen('keydown', (event) => {
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    event.stopPropagation();
    if (/^F\d/.test(event.key)) event.preventDefault();
  });
  listen('input', (event) => {
    if (
      event instanceof InputEvent &&
      event.inputType === 'insertText' &&
      event.data &&
      !isKeyDown &&
      isHeard(terminal)
    )
      terminal.input(event.data);
  });
  return () => listening.abort();
}

/** Answers whether the widget takes the key. One that it doesn't take is kept from the browser too. */
function handleKey(event: KeyboardEvent, terminal: Terminal, { isMac, onInput, onNewTab }: TerminalWidgetOptions) {
  if (event.type !== 'keydown') return true;
  const { key, code, shiftKey: shift, ctrlKey, metaKey } = event;
  // The page hides the terminal.
  if (getDesktopCommandFromShortcut({ modifier: ctrlKey || metaKey, shift, key, code }) === 'toggle-terminal')
    return false;
  const command = commandOf(event, isMac);
  if (!command) return true;
  event.preventDefault();
  if (command === 'new-tab') onNewTab();
  else if (command !== 'copy') onInput(command.sequence);
  else if (terminal.hasSelection()) copy(terminal.getSelection());
  return false;
}

function commandOf(event: KeyboardEvent, isMac: boolean): 'new-tab' | 'copy' | { sequence: string } | undefined {
  const { shiftKey } = event;
  if (isMac ? !event.metaKey : !event.ctrlKey) return undefined;
  const key = event.key.toLowerCase();
  if (key === 't' && !shiftKey) return 'new-tab';
  // Control and C alone stops a program.
  if (key === 'c' && shiftKey !== isMac) return 'copy';
  const sequence = isMac ? macTerminalSequenceForEvent(event) : undefined;
  return sequence === undefined ? undefined : { sequence };
}

function copy(text: string): void {
  navigator.clipboard.writeText(text).catch((error: unknown) => {
    console.error('corvelane: text of the terminal could not be copied:', error);
  });
}

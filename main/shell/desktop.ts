import type { Shell, ShellWindow } from '@corvelane/desktop-shell';
import type { TerminalService } from '../services/terminal-service.ts';
import { ThemeManager } from '../services/theme-manager.ts';
import type { DesktopAppStore } from '../store/store.ts';
import type { WindowView } from '../store/state-for-view.ts';
import { Pages } from './pages.ts';
import type { DesktopServices } from './desktop-services.ts';
import { applyWindowBackgroundColors } from './window-colors.ts';

/** A page's typed draft on its way to the store. */
export interface DraftFlush {
  requestId: string;
  completion: Promise<void>;
  finish(error?: string): void;
}

/**
 * The running application as its windows meet it: the shell layer, the store, and what is remembered of each
 * window. The class only holds the fields; each operation is a function that takes the desktop first, in the file of
 * its subject. Windows are told apart by the id of their page.
 */
export class Desktop {
  readonly shell: Shell;
  readonly store: DesktopAppStore;
  readonly pages: Pages;
  readonly themeManager: ThemeManager;
  readonly services: DesktopServices = {};
  /** The one flush that each page may have under way, by the page's id. */
  readonly draftFlushes = new Map<number, DraftFlush>();

  /** The open windows, oldest first. */
  readonly appWindows = new Set<ShellWindow>();
  /** The window that was activated last. */
  mainWindow: ShellWindow | undefined;
  /** What each window shows. The store keeps one selection, which the window whose request runs is lent. */
  readonly windowViews = new Map<number, WindowView>();
  /** What closed windows showed: a request made before the close may still wait for its turn. */
  readonly lastViews = new WeakMap<ShellWindow, WindowView>();

  /** The places of half-written words that each window has read: it is told what others change there. */
  readonly readPlaces = new WeakMap<ShellWindow, Set<string>>();

  /** The tail of the queue of requests that change the store; it never rejects. */
  windowScopedActionQueue: Promise<void> = Promise.resolve();
  /** The window whose queued request runs now. */
  currentWindowScopedWebContentsId: number | undefined;
  /** The last window that was activated while a queued request ran. */
  deferredActivationWebContentsId: number | undefined;
  /** The window whose typed draft is being saved now. */
  currentComposerDraftPersistOriginWebContentsId: number | undefined;
  /** Windows that show a conversation while it is moved: they are told nothing until it has arrived. */
  readonly movingSessionWindows = new Set<number>();

  /** What the keys do that the program takes before the page sees them, by the name of their rule. */
  readonly keyActions = new Map<string, (window?: ShellWindow) => void>();

  /** Made when the first terminal is asked for. */
  terminalService: TerminalService | undefined;
  /** Set when everything is saved for the end: from then on windows close without being asked. */
  quittingAfterStoreFlush = false;

  constructor(shell: Shell, createStore: (desktop: Desktop) => DesktopAppStore) {
    this.shell = shell;
    this.pages = new Pages({
      shell,
      onDraftFlushed: (window, requestId, error) => {
        const flush = this.draftFlushes.get(window.page.id);
        // Any other page's or an older request's word is ignored.
        if (flush?.requestId === requestId) flush.finish(error);
      },
    });
    this.themeManager = new ThemeManager(
      shell,
      (window, theme) => this.pages.publish(window, 'onThemeChanged', theme),
      (theme) => applyWindowBackgroundColors(this.appWindows, theme),
    );
    this.store = createStore(this);
    this.store.halfWritten.listeners.add((place, news, writer) => {
      for (const window of this.appWindows)
        if (window.page.id !== writer && this.readPlaces.get(window)?.has(place))
          this.pages.send(window, 'onHalfWrittenChanged', { place, news });
    });
  }
}

import { cancelPendingDialogsWithoutVisibleWindow } from '../store/extension-ui.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { Desktop } from './desktop.ts';
import { flushWindowComposerDraft } from './draft-flush.ts';
import { attachStatePublisher } from './state-publishing.ts';
import { hidesAutomatedWindows } from './test-mode.ts';
import { windowBackgroundColor } from './window-colors.ts';
import {
  applyWindowActivation,
  applyWindowViewToStore,
  isSessionVisible,
  resolveWindowView,
  setActiveWindow,
  type WindowView,
} from './window-views.ts';
import { placeForNewWindow, saveWindowPlace } from './window-places.ts';
import { flushPersistence } from '../store/persistence.ts';

const CLOSE_FLUSH_TIMEOUT_MS = 2000;

/** Opens a window that begins with what `source` shows. */
export async function createAppWindow(desktop: Desktop, source?: WindowView): Promise<ShellWindow> {
  return followWindow(desktop, await openAppWindow(desktop), source);
}

/** Opens a window whose page begins to load. Whatever it asks waits until the application listens. */
export async function openAppWindow(desktop: Desktop): Promise<ShellWindow> {
  return desktop.shell.createWindow({
    title: 'Corvelane',
    ...(await placeForNewWindow(desktop)),
    minWidth: 560,
    minHeight: 600,
    backgroundColor: windowBackgroundColor(desktop.themeManager.getResolvedTheme()),
    focusable: !hidesAutomatedWindows(),
  });
}

/** From now on the window is one of the application's. */
export function followWindow(desktop: Desktop, window: ShellWindow, source?: WindowView): ShellWindow {
  if (window.isDestroyed()) return window;
  desktop.appWindows.add(window);
  desktop.windowViews.set(window.page.id, resolveWindowView(desktop, source));
  setActiveWindow(desktop, window);
  desktop.themeManager.trackWindow(window);
  attachStatePublisher(desktop, window);
  attachViewedSessionTracking(desktop, window);
  holdCloseUntilSaved(desktop, window);
  window.page.on('crashed', () => desktop.store.openings.lose(window.page.id));
  window.on('closed', () => forgetWindow(desktop, window));
  return window;
}

/** Brings the window before the user, unless automation hides windows. */
export function presentWindowForUser(window: ShellWindow): void {
  if (window.isDestroyed() || hidesAutomatedWindows()) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** The store follows the window that the user turns to; while a request runs, after it. */
function attachViewedSessionTracking(desktop: Desktop, window: ShellWindow): void {
  const activate = () => {
    if (desktop.currentWindowScopedWebContentsId === undefined) applyWindowActivation(desktop, window);
    else desktop.deferredActivationWebContentsId = window.page.id;
  };
  window.on('focus', activate);
  window.on('show', activate);
  window.on('restore', activate);
}

/** The page saves its draft and the store its state before the window goes; nothing keeps it open for longer. */
function holdCloseUntilSaved(desktop: Desktop, window: ShellWindow): void {
  let phase: 'open' | 'saving' | 'saved' = 'open';
  window.on('close', (event) => {
    if (phase === 'saved' || desktop.quittingAfterStoreFlush) return;
    event.preventDefault();
    if (phase === 'saving') return;
    phase = 'saving';
    save().then(closeNow, closeNow);
  });

  function closeNow(): void {
    phase = 'saved';
    if (!window.isDestroyed()) window.close();
  }

  async function save(): Promise<void> {
    const placeSaved = saveWindowPlace(desktop, window);
    await flushWindowComposerDraft(desktop, window, CLOSE_FLUSH_TIMEOUT_MS).catch((error: unknown) => {
      console.error('corvelane: renderer draft flush failed:', error);
    });
    await flushPersistence(desktop.store).catch((error: unknown) => {
      console.error('corvelane: window persistence flush failed:', error);
    });
    await placeSaved;
  }
}

function forgetWindow(desktop: Desktop, window: ShellWindow): void {
  const pageId = window.page.id;
  const view = desktop.windowViews.get(pageId);
  if (view) desktop.lastViews.set(window, view);
  desktop.appWindows.delete(window);
  desktop.windowViews.delete(pageId);
  desktop.pages.forget(window);
  desktop.store.openings.close(pageId);
  desktop.terminalService?.disposePageTerminals(pageId);
  // Whatever window's request runs now: only the closed one no longer shows its thread.
  cancelPendingDialogsWithoutVisibleWindow(desktop.store, (session) => isSessionVisible(desktop, session)).catch(
    (error: unknown) => console.error('corvelane: extension dialogs could not be cancelled:', error),
  );

  if (desktop.mainWindow === window) {
    const next = [...desktop.appWindows].find((other) => !other.isDestroyed());
    desktop.mainWindow = next;
    if (next) {
      setActiveWindow(desktop, next);
      // A running request keeps the view that it was lent.
      if (desktop.currentWindowScopedWebContentsId === undefined) applyWindowViewToStore(desktop, next.page.id);
      else desktop.deferredActivationWebContentsId ??= next.page.id;
    }
  }
  if (desktop.appWindows.size === 0) {
    desktop.terminalService?.dispose();
    desktop.terminalService = undefined;
  }
}

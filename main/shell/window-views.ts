import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { Desktop } from './desktop.ts';
import { handleWindowActivation } from '../store/selection.ts';
import { reopenFoundFolders } from '../store/start-up.ts';
import { projectStateForView, type WindowView } from '../store/state-for-view.ts';

export type { WindowView };

export function viewFromState(state: DesktopAppState): WindowView {
  const { selectedWorkspaceId, selectedSessionId, activeView, sidebarCollapsed } = state;
  return { selectedWorkspaceId, selectedSessionId, activeView, sidebarCollapsed };
}

/** What the window shows; before it is known, what the store shows. */
export function viewForWebContents(desktop: Desktop, pageId: number): WindowView {
  return desktop.windowViews.get(pageId) ?? viewFromState(desktop.store.state);
}

/**
 * The thread that a request is meant for: the one that it names, else the one that its window shows as it asks. When the
 * request has its turn, the window may show another client's.
 */
export function threadMeant(desktop: Desktop, { page }: ShellWindow, named?: SessionRef): () => SessionRef | undefined {
  const { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } = viewForWebContents(desktop, page.id);
  const session = named ?? (workspaceId && sessionId ? { workspaceId, sessionId } : undefined);
  return () => session && desktop.store.whereIsNow(session);
}

/** A closed window is not remembered again by what was under way for it. */
export function rememberWindowView(desktop: Desktop, pageId: number, state: DesktopAppState): void {
  if (desktop.windowViews.has(pageId)) desktop.windowViews.set(pageId, viewFromState(state));
}

/** The view of a new window: that of the window it was opened from, as far as what it showed still exists. */
export function resolveWindowView(desktop: Desktop, source?: WindowView): WindowView {
  const view = { ...viewFromState(desktop.store.state), ...source };
  return viewFromState(projectStateForView(desktop.store, view));
}

/** Lends the store a window's selection. Nothing is published. */
export function applyWindowViewToStore(desktop: Desktop, pageId: number): void {
  restoreStoreToView(desktop, viewForWebContents(desktop, pageId));
}

export function restoreStoreToView(desktop: Desktop, view: WindowView | undefined): void {
  if (view) desktop.store.state = projectStateForView(desktop.store, view);
}

function restoreStoreToViewAndEmit(desktop: Desktop, view: WindowView | undefined): void {
  restoreStoreToView(desktop, view);
  desktop.store.emit();
}

/** Whether anything can reach the window: its page may have crashed while the window is still there. */
export function canPublishToWindow(window: ShellWindow): boolean {
  return !window.isDestroyed() && !window.page.isDestroyed() && !window.page.isCrashed();
}

export function setActiveWindow(desktop: Desktop, window: ShellWindow): void {
  if (window.isDestroyed()) return;
  desktop.mainWindow = window;
  desktop.services.notifications?.trackWindow(window);
  desktop.services.notificationPermission?.trackWindow(window);
}

export function windowForWebContentsId(desktop: Desktop, pageId: number): ShellWindow | undefined {
  return [...desktop.appWindows].find((window) => !window.isDestroyed() && window.page.id === pageId);
}

export function getForegroundAppWindow(desktop: Desktop): ShellWindow | undefined {
  const windows = [...desktop.appWindows];
  const focused = windows.find((window) => !window.isDestroyed() && window.isFocused());
  return [focused, desktop.mainWindow, ...windows].find((window) => window && canPublishToWindow(window));
}

/** The user turned to this window: the store follows it. */
export function applyWindowActivation(desktop: Desktop, window: ShellWindow): void {
  setActiveWindow(desktop, window);
  applyWindowViewToStore(desktop, window.page.id);
  handleWindowActivation(desktop.store);
  reopenFoundFolders(desktop.store).catch((error: unknown) => {
    console.error('corvelane: projects that are back could not be shown:', error);
  });
  rememberWindowView(desktop, window.page.id, desktop.store.state);
}

/** Answers whether a window that was activated during the request has now been given the store. */
export function applyDeferredWindowActivation(desktop: Desktop): boolean {
  const pageId = desktop.deferredActivationWebContentsId;
  desktop.deferredActivationWebContentsId = undefined;
  const window = pageId === undefined ? undefined : windowForWebContentsId(desktop, pageId);
  if (!window || !canPublishToWindow(window)) return false;
  applyWindowActivation(desktop, window);
  return true;
}

export function restoreStoreToForegroundUnlessSender(desktop: Desktop, sender: number | undefined): void {
  const foreground = getForegroundAppWindow(desktop);
  if (!foreground || foreground.page.id === sender) return;
  restoreStoreToViewAndEmit(desktop, viewForWebContents(desktop, foreground.page.id));
}

/** Whether the user can see the session in some window, leaving out the one named. */
export function isSessionVisible(desktop: Desktop, session: SessionRef, exceptPageId?: number): boolean {
  return [...desktop.appWindows].some((window) => {
    if (!canPublishToWindow(window) || window.isMinimized() || !window.isVisible()) return false;
    const view = window.page.id === exceptPageId ? undefined : desktop.windowViews.get(window.page.id);
    return (
      view?.activeView === 'threads' &&
      view.selectedWorkspaceId === session.workspaceId &&
      view.selectedSessionId === session.sessionId
    );
  });
}

/** For a session that the running request leaves: its own window counts no longer. */
export function isSessionVisibleInAnotherWindow(desktop: Desktop, session: SessionRef): boolean {
  return isSessionVisible(desktop, session, desktop.currentWindowScopedWebContentsId);
}

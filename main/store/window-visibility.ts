import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { StoreWindow } from './store.ts';

declare global {
  /** Set by automation only: whether the selected session counts as being watched. */
  var __CORVELANE_TEST_SESSION_VISIBILITY__: unknown;
}

/** True when the state shows the session in the threads view. */
function isShownAsThread(state: DesktopAppState | undefined, session: SessionRef): boolean {
  return (
    state?.activeView === 'threads' &&
    state.selectedWorkspaceId === session.workspaceId &&
    state.selectedSessionId === session.sessionId
  );
}

/** The window shows the session, whether or not the user is at it. */
export function isSessionVisibleInWindow(
  state: DesktopAppState,
  session: SessionRef,
  window: StoreWindow | undefined,
): boolean {
  return isShownAsThread(state, session) && isShown(window);
}

/** The user is looking at the session: its window is shown and has the focus. */
export function isSessionActivelyViewed(
  state: DesktopAppState,
  session: SessionRef,
  window: StoreWindow | undefined,
): boolean {
  if (!isShownAsThread(state, session)) return false;
  const override = globalThis.__CORVELANE_TEST_SESSION_VISIBILITY__;
  if (override === 'active' || override === 'inactive') return override === 'active';
  return isShown(window) && window.isFocused();
}

function isShown(window: StoreWindow | undefined): window is StoreWindow {
  return window !== undefined && !window.isDestroyed() && !window.isMinimized() && window.isVisible();
}

import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { Desktop } from './desktop.ts';
import { projectStateForWindow, publishStateToWindow, startPublishingTranscript } from './state-publishing.ts';
import {
  applyDeferredWindowActivation,
  applyWindowViewToStore,
  canPublishToWindow,
  getForegroundAppWindow,
  rememberWindowView,
  restoreStoreToForegroundUnlessSender,
  restoreStoreToView,
  setActiveWindow,
  viewFromState,
} from './window-views.ts';
import { noticeDrives } from '../store/start-up.ts';
import { selectSession } from '../threads/sessions.ts';

/**
 * Requests that change the store run one at a time, in the order in which all windows made them. An action in this
 * queue must never wait for another one that it queued: that one would wait behind it for ever.
 */
export function enqueueWindowScopedAction<Result>(desktop: Desktop, action: () => Promise<Result>): Promise<Result> {
  const result = desktop.windowScopedActionQueue.then(action);
  desktop.windowScopedActionQueue = result.then(
    () => undefined,
    () => undefined,
  );
  return result;
}

interface RunnerOptions {
  /** Makes the window the active one, wherever the user's focus is. */
  forceActiveWindow?: boolean;
}

/** Runs a store action as the window sees the application, and answers the state as that window sees it afterwards. */
export async function runWindowScopedForWindow(
  desktop: Desktop,
  window: ShellWindow | undefined,
  action: () => Promise<DesktopAppState>,
  options?: RunnerOptions,
): Promise<DesktopAppState> {
  const run = async () => ({ state: await action() });
  return (await runWindowScopedStateResult(desktop, window, run, options)).state;
}

/** The same for an action that answers more than the state. */
export function runWindowScopedStateResult<Result extends { state: DesktopAppState }>(
  desktop: Desktop,
  window: ShellWindow | undefined,
  action: () => Promise<Result>,
  options: RunnerOptions = {},
): Promise<Result> {
  return enqueueWindowScopedAction(desktop, async () => {
    await noticeDrives(desktop.store);
    const sender = window?.isDestroyed() ? undefined : window;
    const senderId = window?.page.id;
    if (sender) {
      const isForeground = getForegroundAppWindow(desktop) === sender;
      if (sender.isFocused() || isForeground || options.forceActiveWindow) setActiveWindow(desktop, sender);
      applyWindowViewToStore(desktop, sender.page.id);
    } else if (window) {
      // Closed while its request waited. The request still means what that window showed: with another window's
      // selection, the last words typed there would land in another thread.
      restoreStoreToView(desktop, desktop.lastViews.get(window));
    }

    const previousSender = desktop.currentWindowScopedWebContentsId;
    desktop.currentWindowScopedWebContentsId = senderId;
    try {
      const result = await action();
      if (!sender) return result;
      const state = projectStateForWindow(desktop, sender.page.id, result.state, viewFromState(result.state));
      rememberWindowView(desktop, sender.page.id, state);
      publishStateToWindow(desktop, sender, state);
      startPublishingTranscript(desktop, sender);
      return { ...result, state };
    } finally {
      desktop.currentWindowScopedWebContentsId = previousSender;
      if (!applyDeferredWindowActivation(desktop)) restoreStoreToForegroundUnlessSender(desktop, senderId);
    }
  });
}

/** For a click outside the windows, on a notification: the window that comes forward shows the session. */
export function selectSessionInWindow(desktop: Desktop, session: SessionRef): Promise<DesktopAppState> {
  const window = getForegroundAppWindow(desktop);
  return runWindowScopedForWindow(desktop, window, () => selectSession(desktop.store, session), {
    forceActiveWindow: true,
  });
}

/** For what may wait for the user for minutes. It runs beside the queue and pushes nothing by itself. */
export async function runUnscopedStateResultForWindow(
  desktop: Desktop,
  window: ShellWindow | undefined,
  action: () => Promise<DesktopAppState>,
): Promise<DesktopAppState> {
  const state = await action();
  if (!window || !canPublishToWindow(window)) return state;
  const projection = projectStateForWindow(desktop, window.page.id, state);
  rememberWindowView(desktop, window.page.id, projection);
  return projection;
}

/** For answers that a queued request may be waiting for. The window is told at once. */
export async function runImmediateStateResultForWindow(
  desktop: Desktop,
  window: ShellWindow | undefined,
  action: () => Promise<DesktopAppState>,
): Promise<DesktopAppState> {
  const projection = await runUnscopedStateResultForWindow(desktop, window, action);
  if (window && canPublishToWindow(window)) {
    desktop.pages.publish(window, 'onStateChanged', projection);
    startPublishingTranscript(desktop, window);
  }
  return projection;
}

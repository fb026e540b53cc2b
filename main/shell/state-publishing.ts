/*
 * Sends each window the state and the selected transcript as that window sees them. A change in
 * the store is projected for the window's view, the view is remembered, and the result is
 * published; then a reading of the transcript is started. That reading is asynchronous, so its
 * result is checked against the window once more before it goes out. A crash ends the
 * subscriptions, and the next load brings them back along with a fresh copy of both.
 */
import { subscribe } from '../store/publishing.ts';
import { getSelectedTranscriptForView, subscribeToSelectedTranscript } from '../store/selected-transcript.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { Desktop } from './desktop.ts';
import {
  canPublishToWindow,
  rememberWindowView,
  viewForWebContents,
  viewFromState,
  type WindowView,
} from './window-views.ts';
import { projectStateForView, selectedSessionRefForView } from '../store/state-for-view.ts';

/** The state as one window sees it. Only the window where a draft was typed takes its saving for its own. */
export function projectStateForWindow(
  desktop: Desktop,
  pageId: number,
  state: DesktopAppState = desktop.store.state,
  view: WindowView = viewForWebContents(desktop, pageId),
  previousView: WindowView | undefined = desktop.windowViews.get(pageId),
): DesktopAppState {
  const projection = projectStateForView(desktop.store, view, state, previousView);
  // Set only while a draft request is being saved. If page 1 typed the draft, page 1 keeps
  // 'persist' and page 2 gets 'remote-persist'; while it is undefined, nothing is relabelled.
  const origin = desktop.currentComposerDraftPersistOriginWebContentsId;
  const isFromElsewhere = origin !== undefined && origin !== pageId;
  return isFromElsewhere && projection.composerDraftSyncSource === 'persist'
    ? { ...projection, composerDraftSyncSource: 'remote-persist' }
    : projection;
}

export function publishStateToWindow(
  desktop: Desktop,
  window: ShellWindow,
  state: DesktopAppState = desktop.store.state,
): void {
  const pageId = window.page.id;
  // A window that is skipped here keeps its remembered view as well.
  if (!canPublishToWindow(window) || desktop.movingSessionWindows.has(pageId)) return;
  // The window whose request runs follows what that request selects; all others stay where they are.
  const isSender = desktop.currentWindowScopedWebContentsId === pageId;
  const view = isSender ? viewFromState(state) : viewForWebContents(desktop, pageId);
  const projection = projectStateForWindow(desktop, pageId, state, view);
  // Has to follow the projection, which takes the view remembered until now as the previous one.
  rememberWindowView(desktop, pageId, projection);
  desktop.pages.publish(window, 'onStateChanged', projection);
}

async function publishSelectedTranscriptToWindow(desktop: Desktop, window: ShellWindow): Promise<void> {
  const pageId = window.page.id;
  // A function and not a value, because the answer can change during the reading and is needed on
  // both sides of it.
  const isReachable = () => canPublishToWindow(window) && !desktop.movingSessionWindows.has(pageId);
  if (!isReachable()) return;
  const transcript = await getSelectedTranscriptForView(desktop.store, viewForWebContents(desktop, pageId));
  // Reading may have taken a while: the window may show another session by now.
  if (!isReachable()) return;
  const shown = selectedSessionRefForView(desktop.store, viewForWebContents(desktop, pageId));
  // A transcript of "one" is dropped if the window has moved on to "two". Where there is neither a
  // thread nor a transcript, both sides are undefined and the null goes out, which tells the page
  // that it shows none.
  if (shown?.workspaceId !== transcript?.workspaceId || shown?.sessionId !== transcript?.sessionId) return;
  desktop.pages.publish(window, 'onSelectedTranscriptChanged', transcript);
}

/** For callers that don't wait. The next publication tries again. */
export function startPublishingTranscript(desktop: Desktop, window: ShellWindow): void {
  publishSelectedTranscriptToWindow(desktop, window).catch((error: unknown) => {
    console.error('corvelane: the transcript could not be published:', error);
  });
}

/** Keeps a window's page supplied with states and transcripts until the window closes. */
export function attachStatePublisher(desktop: Desktop, window: ShellWindow): void {
  let subscriptions: (() => void)[] = [];
  let isRecovering = false;

  // May run twice, as when a window closes after a crash: the emptied list leaves the second call
  // nothing to do.
  const stop = () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    subscriptions = [];
  };
  const start = () => {
    // Ends what is still subscribed, so that a window never gets each change twice.
    stop();
    subscriptions = [
      subscribe(desktop.store, (state) => {
        // Goes first because it remembers the view for which the transcript is then read.
        publishStateToWindow(desktop, window, state);
        startPublishingTranscript(desktop, window);
      }),
      subscribeToSelectedTranscript(desktop.store, () => startPublishingTranscript(desktop, window)),
    ];
  };

  start();
  window.page.on('crashed', () => {
    isRecovering = true;
    stop();
  });
  window.page.on('loaded', () => {
    // An ordinary load needs nothing, since its subscriptions are still running.
    if (!isRecovering) return;
    isRecovering = false;
    start();
    // The store may not change again for some time, so the page is given the present state without
    // waiting for that.
    publishStateToWindow(desktop, window);
    startPublishingTranscript(desktop, window);
  });
  window.on('closed', stop);
}

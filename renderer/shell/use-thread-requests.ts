/*
 * Gives the lists of threads callbacks of stable identity for their requests. Selecting and moving
 * call leaveThread before the request, because its answer can put another thread on the page, and
 * focus the composer after success. Archiving, restoring and pinning only send the request and
 * report a failure.
 */
import type { MoveConversationInput } from '../../common/requests/threads.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import type { ThreadActions } from './thread-actions.ts';

interface ThreadRequestsOptions {
  /** Keeps what the shown thread holds, before another one takes its place. */
  leaveThread: () => void;
  showAssistant: () => void;
  focusComposer: () => void;
}

interface ThreadRequests extends ThreadActions {
  onMoveConversation: (input: MoveConversationInput) => Promise<DesktopAppState>;
}

/** What the lists of threads ask the main process for. */
export function useThreadRequests(options: ThreadRequestsOptions): ThreadRequests {
  const { leaveThread, showAssistant, focusComposer } = options;
  const { app, change } = useRequests();
  const send = (action: () => Promise<DesktopAppState>) => {
    change(action).catch(reportRequest);
  };
  return {
    onSelectSession: useStableCallback((ref: SessionRef) => {
      leaveThread();
      showAssistant();
      change(() => app.selectSession(ref)).then(focusComposer, reportRequest);
    }),
    onMoveConversation: useStableCallback(async (input: MoveConversationInput) => {
      leaveThread();
      // A rejection isn't reported here. It reaches the caller, and the composer doesn't get the
      // focus.
      const state = await change(() => app.moveConversation(input));
      // A state with a lastError counts as a failed move: the focus stays where it is, and the
      // caller gets the state with the text.
      if (!state.lastError) focusComposer();
      return state;
    }),
    onArchiveSession: useStableCallback((ref: SessionRef) => send(() => app.archiveSession(ref))),
    onUnarchiveSession: useStableCallback((ref: SessionRef) => send(() => app.unarchiveSession(ref))),
    onSetSessionPinned: useStableCallback((ref: SessionRef, pinned: boolean) =>
      send(() => app.setSessionPinned(ref, pinned)),
    ),
  };
}

import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { MoveConversationInput } from '../../common/requests/threads.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, updateSnapshot, type SetSnapshot } from '../ui/app-state.tsx';
import type { ThreadActions } from './thread-actions.ts';

interface ThreadRequestsOptions {
  api: CorvelaneApp;
  setSnapshot: SetSnapshot;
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
  const { api, setSnapshot, leaveThread, showAssistant, focusComposer } = options;
  const request = (action: () => Promise<DesktopAppState>) => updateSnapshot(api, setSnapshot, action);
  const send = (action: () => Promise<DesktopAppState>) => {
    request(action).catch(reportRequest);
  };
  return {
    onSelectSession: useStableCallback((ref: SessionRef) => {
      leaveThread();
      showAssistant();
      request(() => api.selectSession(ref)).then(focusComposer, reportRequest);
    }),
    onMoveConversation: useStableCallback(async (input: MoveConversationInput) => {
      leaveThread();
      const state = await request(() => api.moveConversation(input));
      if (!state.lastError) focusComposer();
      return state;
    }),
    onArchiveSession: useStableCallback((ref: SessionRef) => send(() => api.archiveSession(ref))),
    onUnarchiveSession: useStableCallback((ref: SessionRef) => send(() => api.unarchiveSession(ref))),
    onSetSessionPinned: useStableCallback((ref: SessionRef, pinned: boolean) =>
      send(() => api.setSessionPinned(ref, pinned)),
    ),
  };
}

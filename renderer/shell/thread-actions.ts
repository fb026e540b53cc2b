/*
 * Turns the thread entries that the lists hold into the refs that the actions expect, so a row can
 * hand over its entry as it is.
 */
import type { SessionRef } from '../../common/state.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import type { ThreadEntry } from './thread-groups.ts';

/** What the sidebar's lists do with a thread. */
export interface ThreadActions {
  onArchiveSession: (ref: SessionRef) => void;
  onUnarchiveSession: (ref: SessionRef) => void;
  onSelectSession: (ref: SessionRef) => void;
  onSetSessionPinned: (ref: SessionRef, pinned: boolean) => void;
}

/** The same for the rows of a list, which all share them. */
export function useRowActions(actions: ThreadActions) {
  // Pinning is decided at the time of the call: a thread with pinnedAt is unpinned, one without is
  // pinned.
  return {
    select: useStableCallback((thread: ThreadEntry) => actions.onSelectSession(refOf(thread))),
    archive: useStableCallback((thread: ThreadEntry) => actions.onArchiveSession(refOf(thread))),
    restore: useStableCallback((thread: ThreadEntry) => actions.onUnarchiveSession(refOf(thread))),
    togglePinned: useStableCallback((thread: ThreadEntry) =>
      actions.onSetSessionPinned(refOf(thread), !thread.session.pinnedAt),
    ),
  };
}

/**
 * The workspace is that of the entry, so a worktree's thread keeps the worktree's id and not its
 * project's.
 */
export function refOf({ workspaceId, session }: ThreadEntry): SessionRef {
  return { workspaceId, sessionId: session.id };
}

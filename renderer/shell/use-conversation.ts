/*
 * Joins the hooks around one thread into a single object, so that the composer, the timeline, the
 * search and the dialogs work on the same draft and the same two element refs. The order of the
 * calls matters: the search takes a handler from the scrolling, and the composer takes one from
 * the scrolling, one from the dialogs and the whole new-thread controller. The shown thread and
 * its draft come from the caller; the state kept here is which notices were dismissed.
 */
import { useRef, useState } from 'react';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import type { ComposerDraftSync } from '../conversation/composer/use-composer-draft-sync.ts';
import { useSessionComposer } from '../conversation/composer/use-session-composer.ts';
import { useNewThreadController } from '../conversation/new-thread/use-new-thread-controller.ts';
import { useThreadSearch } from '../conversation/use-thread-search.ts';
import { useTimelineScroll } from '../conversation/use-timeline-scroll.ts';
import { useTreeForkModals } from '../conversation/use-tree-fork-modals.ts';
import { restoreTopmostDialogFocus } from '../ui/dialog-focus.tsx';
import type { AskForGitTrust } from '../ui/use-git-trust.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { useAppState } from '../ui/app-state.tsx';
import type { SelectedThread } from './selected-thread.ts';
import { useWorkspaceContext } from '../ui/use-workspace-context.ts';

interface ConversationOptions {
  thread: SelectedThread;
  draft: ComposerDraftSync;
  askForGitTrust: AskForGitTrust;
  expandWorkspace: (workspaceId: string) => void;
  openSettings: (workspaceId?: string, section?: string) => void;
}

export type Conversation = ReturnType<typeof useConversation>;

/**
 * One array for all renders: a literal at the place of use would be a new value each time, even
 * though nothing had changed.
 */
const noItems: readonly TranscriptItem[] = [];

/** Reading and writing: the shown thread and the one that is being written. It lives on while other views are shown. */
export function useConversation(options: ConversationOptions) {
  const { thread, draft, askForGitTrust, openSettings } = options;
  const { selectedWorkspace, rootWorkspace } = useWorkspaceContext();
  const activeView = useAppState((state) => state.activeView);
  const composerRef = useRef<HTMLTextAreaElement>(null);
  const timelinePaneRef = useRef<HTMLDivElement>(null);
  // Holds thread keys, so a notice dismissed in one thread still shows in another, and stays away
  // when the user comes back to the first.
  const [dismissedNotices, setDismissedNotices] = useState<readonly string[]>([]);

  /** An open dialog keeps the focus. */
  const focusDrawnComposer = useStableCallback(() => {
    if (!restoreTopmostDialogFocus()) composerRef.current?.focus();
  });
  const focusComposer = useStableCallback(() => {
    // The ref is read in the next frame, not now, so a composer that the current update is still
    // putting on the page can be found.
    requestAnimationFrame(focusDrawnComposer);
  });

  // The draft belongs to the shown thread, so words for another session, or for a thread behind
  // another view, are refused with false and nothing is written. No space is added between: 'see '
  // before 'below' gives 'see below', and 'see' gives 'seebelow'.
  const writeBefore = useStableCallback((session: SessionRef, words: string) => {
    if (activeView !== 'threads' || sessionKey(session) !== thread.key) return false;
    draft.setComposerDraft((now) => words + now);
    return true;
  });
  const newThread = useNewThreadController({
    writeBefore,
    askForGitTrust,
    expandWorkspace: options.expandWorkspace,
    openSettings,
  });
  const scroll = useTimelineScroll({
    selectedSessionKey: thread.key,
    activeTranscript: thread.transcript?.transcript ?? noItems,
    selectedSession: thread.session,
    selectedTranscriptForSession: thread.transcript,
    activeView,
    composerRef,
    composerDraft: draft.composerDraft,
  });
  const search = useThreadSearch(timelinePaneRef, scroll.handleTimelineNavigation);
  const modals = useTreeForkModals({
    selectedWorkspace,
    selectedSession: thread.session,
    selectedSessionKey: thread.key,
    rootWorkspace,
    activeView,
    askForGitTrust,
    setComposerDraft: draft.setComposerDraft,
    focusComposer,
  });
  // The failure is looked for in the transcript if there is one, even an empty one; the thread's
  // own failure items count only without it.
  const composer = useSessionComposer({
    workspace: selectedWorkspace,
    session: thread.session,
    draft,
    composerRef,
    focusComposer,
    openTreeModal: modals.openTreeModal,
    onSent: scroll.showSentMessage,
    toldFailure: lastFailure(thread.transcript?.transcript ?? thread.failure ?? noItems),
    openSettings,
    newThread,
  });

  return {
    newThread,
    scroll,
    search,
    modals,
    composer,
    composerRef,
    timelinePaneRef,
    focusComposer,
    focusDrawnComposer,
    /** Parts of the thread may be missing, and the user has not been told yet. */
    isFromNewerRuntime:
      thread.transcript?.schemaInfo?.writtenByNewerRuntime === true && !dismissedNotices.includes(thread.key),
    dismissNewerRuntimeNotice: () => setDismissedNotices([...dismissedNotices, thread.key]),
  };
}

function lastFailure(transcript: readonly TranscriptItem[]): string | undefined {
  // Summaries are passed over, so an error followed by a summary still counts as the last thing
  // that happened. Any other item after the error ends it, and an empty list gives undefined.
  const last = transcript.findLast(({ kind }) => kind !== 'summary');
  return last?.kind === 'activity' && last.tone === 'error' ? last.label : undefined;
}

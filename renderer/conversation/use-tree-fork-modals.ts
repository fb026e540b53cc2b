import { useRef, useState } from 'react';
import { failureMessage } from '../ui/failure-message.ts';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { SessionTree, SessionTreeNavigationOptions } from '../../common/session-tree.ts';
import type { AppView, DesktopAppState, SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { resolveRepoWorkspaceId } from '../../common/workspace-family.ts';
import { applySnapshotIfNewer, type SetSnapshot } from '../ui/app-state.tsx';
import { useChange } from '../ui/use-change.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import type { ForkEnvironment } from './fork-modal.tsx';

interface TreeForkOptions {
  api: CorvelaneApp | undefined;
  snapshot: DesktopAppState;
  setSnapshot: SetSnapshot;
  selectedWorkspace: WorkspaceRecord | undefined;
  selectedSession: SessionRecord | undefined;
  selectedSessionKey: string;
  rootWorkspace: WorkspaceRecord | undefined;
  activeView: AppView;
  setComposerDraft: (next: string | ((draft: string) => string)) => void;
  /** Gives the focus to the composer, unless a dialog is still open. */
  focusComposer: () => void;
}

export interface TreeModalState {
  open: boolean;
  loading: boolean;
  submitting: boolean;
  tree?: SessionTree;
  error?: string;
}

export interface ForkModalState {
  open: boolean;
  submitting: boolean;
  /** The answer's place among the messages of every role; -1 while the dialog is closed. */
  sourceMessageIndex: number;
  messagePreview?: string;
  error?: string;
}

const closedTree: TreeModalState = { open: false, loading: false, submitting: false };
const closedFork: ForkModalState = { open: false, submitting: false, sourceMessageIndex: -1 };
const PREVIEW_LENGTH = 280;

/** The two dialogs that act on the shown thread as a whole, and their requests. */
export function useTreeForkModals(options: TreeForkOptions) {
  const { api, snapshot, setSnapshot, selectedWorkspace, selectedSession, selectedSessionKey } = options;
  const { rootWorkspace, activeView, setComposerDraft, focusComposer } = options;
  const [treeModalState, setTree] = useState(closedTree);
  const [forkModalState, setFork] = useState(closedFork);
  const target = api &&
    selectedWorkspace &&
    selectedSession && { api, ref: { workspaceId: selectedWorkspace.id, sessionId: selectedSession.id } };

  useChange(`${activeView} ${selectedSessionKey}`, () => setTree(closedTree));
  const isStillShown = useStableCallback((sessionKey: string) => sessionKey === selectedSessionKey);

  const loads = useRef(0);
  const openTreeModal = useStableCallback(() => {
    if (!target) return;
    const load = ++loads.current;
    const show = (found: Pick<TreeModalState, 'tree' | 'error'>) => {
      if (load !== loads.current) return;
      setTree((held) => (held.open ? { ...closedTree, open: true, ...found } : held));
    };
    setTree({ ...closedTree, open: true, loading: true });
    setComposerDraft('');
    target.api.getSessionTree(target.ref).then(
      (tree) => show({ tree }),
      (error: unknown) => show({ error: failureMessage(error) }),
    );
  });

  const closeTreeModal = useStableCallback(() => {
    setTree((held) => (held.submitting ? held : closedTree));
    focusComposer();
  });

  const navigateTreeSelection = useStableCallback((targetId: string, choice: SessionTreeNavigationOptions) => {
    if (!target) return;
    const sessionKey = selectedSessionKey;
    setTree(({ error: _error, ...held }) => ({ ...held, submitting: true }));
    target.api.navigateSessionTree(target.ref, targetId, choice).then(
      ({ state, result }) => {
        applySnapshotIfNewer(setSnapshot, state);
        // Meanwhile another thread may be shown, whose draft is none of this one's business.
        if (!isStillShown(sessionKey)) return;
        setTree(closedTree);
        setComposerDraft((draft) => (draft.trim() ? state.composerDraft : (result.editorText ?? state.composerDraft)));
        focusComposer();
      },
      (error: unknown) =>
        setTree((held) => (held.submitting ? { ...held, submitting: false, error: failureMessage(error) } : held)),
    );
  });

  const openForkModal = useStableCallback((sourceMessageIndex: number, text: string) => {
    if (!target) return;
    const messagePreview = text.trim().slice(0, PREVIEW_LENGTH);
    setFork({ ...closedFork, open: true, sourceMessageIndex, ...(messagePreview && { messagePreview }) });
  });

  const closeForkModal = useStableCallback(() => {
    setFork((held) => (held.submitting ? held : closedFork));
    focusComposer();
  });

  const handleForkSubmit = useStableCallback((environment: ForkEnvironment) => {
    if (!target) return;
    const { workspaceId, sessionId } = target.ref;
    setFork(({ error: _error, ...held }) => ({ ...held, submitting: true }));
    const forked = target.api.forkThread({
      sourceWorkspaceId: workspaceId,
      sourceSessionId: sessionId,
      rootWorkspaceId: resolveRepoWorkspaceId(snapshot.workspaces, workspaceId) ?? workspaceId,
      environment,
      sourceMessageIndex: forkModalState.sourceMessageIndex,
      position: 'after',
    });
    forked.then(
      (state) => {
        applySnapshotIfNewer(setSnapshot, state);
        setFork(closedFork);
        focusComposer();
      },
      (error: unknown) => setFork((held) => ({ ...held, submitting: false, error: failureMessage(error) })),
    );
  });

  return {
    treeModalState,
    forkModalState,
    canUseWorktree: rootWorkspace?.hasGit === true,
    openTreeModal,
    closeTreeModal,
    navigateTreeSelection,
    openForkModal,
    closeForkModal,
    handleForkSubmit,
  };
}

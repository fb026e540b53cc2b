/*
 * Holds the state of two dialogs, one for moving within a session's tree and one for forking a
 * thread at a message, and sends their requests. Opening or submitting does nothing without both a
 * workspace and a session. Each request first marks its dialog as busy, then its promise either
 * closes the dialog or leaves it open with an error. Tree replies may come after the dialog was
 * closed or another thread was chosen, so they are checked against the present state before they
 * change anything.
 */
import { useRef, useState } from 'react';
import { failureMessage } from '../ui/failure-message.ts';
import type { SessionTree, SessionTreeNavigationOptions } from '../../common/session-tree.ts';
import type { AppView, SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { resolveRepoWorkspaceId } from '../../common/workspace-family.ts';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { useChange } from '../ui/use-change.ts';
import type { AskForGitTrust } from '../ui/use-git-trust.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import type { ForkEnvironment } from './fork-modal.tsx';

interface TreeForkOptions {
  selectedWorkspace: WorkspaceRecord | undefined;
  selectedSession: SessionRecord | undefined;
  selectedSessionKey: string;
  rootWorkspace: WorkspaceRecord | undefined;
  activeView: AppView;
  askForGitTrust: AskForGitTrust;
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

/**
 * Also the base for opening: spreading it drops the `tree` and `error` of an earlier use.
 */
const closedTree: TreeModalState = { open: false, loading: false, submitting: false };
const closedFork: ForkModalState = { open: false, submitting: false, sourceMessageIndex: -1 };
const PREVIEW_LENGTH = 280;

/** The two dialogs that act on the shown thread as a whole, and their requests. */
export function useTreeForkModals(options: TreeForkOptions) {
  const { selectedWorkspace, selectedSession, selectedSessionKey } = options;
  const { rootWorkspace, activeView, setComposerDraft, focusComposer } = options;
  const { app, change } = useRequests();
  const workspaces = useAppState((state) => state.workspaces);
  const [treeModalState, setTree] = useState(closedTree);
  const [forkModalState, setFork] = useState(closedFork);
  const shown = selectedWorkspace &&
    selectedSession && { workspaceId: selectedWorkspace.id, sessionId: selectedSession.id };

  useChange(`${activeView} ${selectedSessionKey}`, () => setTree(closedTree));
  // This works only as long as `useStableCallback` runs the function of the latest render. A plain
  // closure would compare the key with the one from its own render and find them equal even after
  // a switch.
  const isStillShown = useStableCallback((sessionKey: string) => sessionKey === selectedSessionKey);

  const loads = useRef(0);
  const openTreeModal = useStableCallback(() => {
    if (!shown) return;
    // Numbers the request so that only the latest may answer. If the dialog is opened, closed and
    // opened again, the loads are 1 and 2; a late reply to load 1 finds 1 !== 2 and is dropped.
    const load = ++loads.current;
    const show = (found: Pick<TreeModalState, 'tree' | 'error'>) => {
      if (load !== loads.current) return;
      // After a close without a new opening the number still matches, so this check is what keeps
      // a late reply from opening the dialog again.
      setTree((held) => (held.open ? { ...closedTree, open: true, ...found } : held));
    };
    setTree({ ...closedTree, open: true, loading: true });
    setComposerDraft('');
    app.getSessionTree(shown).then(
      (tree) => show({ tree }),
      (error: unknown) => show({ error: failureMessage(error) }),
    );
  });

  const closeTreeModal = useStableCallback(() => {
    // A running switch keeps the dialog open; its promise settles the state later.
    setTree((held) => (held.submitting ? held : closedTree));
    focusComposer();
  });

  const navigateTreeSelection = useStableCallback((targetId: string, choice: SessionTreeNavigationOptions) => {
    if (!shown) return;
    const sessionKey = selectedSessionKey;
    // Takes away the error of a failed attempt but keeps the tree, so the dialog can go on showing
    // it during the retry.
    setTree(({ error: _error, ...held }) => ({ ...held, submitting: true }));
    // The function given to `change` returns only the state, so the editor text leaves it through
    // this variable.
    let editorText: string | undefined;
    const navigated = change(async () => {
      const { state, result } = await app.navigateSessionTree(shown, targetId, choice);
      ({ editorText } = result);
      return state;
    });
    // A failure is written only into a dialog that is still submitting. If a change of thread has
    // reset it meanwhile, the error is dropped and the dialog stays closed.
    navigated.then(
      (state) => {
        // Meanwhile another thread may be shown, whose draft is none of this one's business.
        if (!isStillShown(sessionKey)) return;
        setTree(closedTree);
        // The editor text is taken only if the draft is blank: a draft of two spaces with the
        // editor text "Fix it" becomes "Fix it". Otherwise, or when there is no editor text, the
        // draft from the returned state is used.
        setComposerDraft((draft) => (draft.trim() ? state.composerDraft : (editorText ?? state.composerDraft)));
        focusComposer();
      },
      (error: unknown) =>
        setTree((held) => (held.submitting ? { ...held, submitting: false, error: failureMessage(error) } : held)),
    );
  });

  const openForkModal = useStableCallback((sourceMessageIndex: number, text: string) => {
    if (!shown) return;
    // Trimmed before the cut, so leading blanks use up none of the 280 characters. Blank text
    // gives '', and the spread below then adds no `messagePreview` at all.
    const messagePreview = text.trim().slice(0, PREVIEW_LENGTH);
    setFork({ ...closedFork, open: true, sourceMessageIndex, ...(messagePreview && { messagePreview }) });
  });

  const closeForkModal = useStableCallback(() => {
    setFork((held) => (held.submitting ? held : closedFork));
    focusComposer();
  });

  const handleForkSubmit = useStableCallback((environment: ForkEnvironment) => {
    if (!shown) return;
    const { workspaceId, sessionId } = shown;
    const { sourceMessageIndex } = forkModalState;
    setFork(({ error: _error, ...held }) => ({ ...held, submitting: true }));
    const fork = async () => {
      // Only a worktree fork needs this consent. It is asked for after `submitting` is set, so
      // `closeForkModal` cannot reset the dialog while the question is open.
      if (environment === 'worktree' && !(await options.askForGitTrust(rootWorkspace))) return false;
      await change(() =>
        app.forkThread({
          sourceWorkspaceId: workspaceId,
          sourceSessionId: sessionId,
          rootWorkspaceId: resolveRepoWorkspaceId(workspaces, workspaceId) ?? workspaceId,
          environment,
          sourceMessageIndex,
          position: 'after',
        }),
      );
      return true;
    };
    fork().then(
      (isForked) => {
        // A refusal is no error: the dialog stays open with its message, ready for another choice.
        if (!isForked) return setFork((held) => ({ ...held, submitting: false }));
        setFork(closedFork);
        focusComposer();
      },
      (error: unknown) => setFork((held) => ({ ...held, submitting: false, error: failureMessage(error) })),
    );
  });

  return {
    treeModalState,
    forkModalState,
    copiedProjectId: rootWorkspace?.hasGit ? rootWorkspace.id : undefined,
    openTreeModal,
    closeTreeModal,
    navigateTreeSelection,
    openForkModal,
    closeForkModal,
    handleForkSubmit,
  };
}

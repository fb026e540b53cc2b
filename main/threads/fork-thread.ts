/*
 * Forks a thread at a chosen message, either within its own workspace or into a new worktree, and
 * then opens the result. The chosen message is first turned into an id that the driver knows, and
 * the driver checks the fork before anything is created. Once it is made, its configuration and
 * transcript go into the store, and a refresh selects it with the text that the driver handed back
 * in the composer. All this runs inside the store's error handling.
 */
import type { ForkThreadInput } from '../../common/composer.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { TranscriptMessage } from '../../common/transcript.ts';
import type { ForkOptions, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { requireWorkspace } from './workspaces.ts';
import { buildWorktreeOptions, withNewWorktree } from './worktrees.ts';
import { refreshState } from '../store/rebuild.ts';
import { reloadTranscriptFromDriver } from '../store/session-loading.ts';
import { withErrorHandling } from '../store/errors.ts';

/** Continues a thread from one of its messages in a thread of its own. */
export async function forkThread(store: DesktopAppStore, input: ForkThreadInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    // What remains in `place` goes to the driver as it came, including the index of the message.
    const { sourceWorkspaceId, sourceSessionId, rootWorkspaceId, environment, ...place } = input;
    const source: SessionRef = { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId };
    const home = requireWorkspace(store, sourceWorkspaceId);
    // An id from the caller is taken as it is. The transcript is searched just when there is none.
    // If the search finds nothing, the id is left out of the options, and the driver has the rest
    // of `place` to go by.
    const sourceMessageId = place.sourceMessageId ?? (await idOfShownMessage(store, source, place.sourceMessageIndex));
    const fork: Omit<ForkOptions, 'targetWorkspace'> = { ...place, ...(sourceMessageId && { sourceMessageId }) };
    // A fork that the driver refuses must not leave a worktree behind.
    await store.driver.validateForkSession(source, { ...fork, targetWorkspace: home });

    const forkInto = (targetWorkspace: WorkspaceRef) => store.driver.forkSession(source, { ...fork, targetWorkspace });
    const inWorktree = environment === 'worktree';
    // The root project is looked up for a worktree alone, so an unknown one does not stop a fork
    // that stays at home.
    const { snapshot, selectedText } = inWorktree
      ? await forkIntoWorktree(store, requireWorkspace(store, rootWorkspaceId), source, forkInto)
      : await forkInto(home);

    // Configuration and transcript are brought in before the refresh selects the new thread.
    store.updateSessionConfig(snapshot.ref, snapshot.config);
    await reloadTranscriptFromDriver(store, snapshot.ref);
    return refreshState(store, {
      selectedWorkspaceId: snapshot.ref.workspaceId,
      selectedSessionId: snapshot.ref.sessionId,
      composerDraft: selectedText ?? '',
      composerDraftSyncSource: 'selection',
      clearLastError: true,
      refreshWorktrees: inWorktree,
      activeView: 'threads',
    });
  });
}

/**
 * Windows count the messages that they show, the driver those that it keeps. They differ: minutes that were written during
 * a run are shown when the thread is read again.
 */
async function idOfShownMessage(
  store: DesktopAppStore,
  source: SessionRef,
  index: number | undefined,
): Promise<string | undefined> {
  const shown = store.sessions.of(source).transcript.filter((row) => row.kind === 'message');
  // An index past the end finds nothing, just as a missing one does, and the answer is then
  // undefined.
  const chosen = index === undefined ? undefined : shown[index];
  if (!chosen) return undefined;
  const isLikeIt = ({ role, text }: Pick<TranscriptMessage, 'role' | 'text'>) =>
    role === chosen.role && text === chosen.text;
  // Equal messages are told apart by their count. If 'Go', 'Ok', 'Go' are shown and the index is
  // 2, one like it stands before, so the second 'Go' that the driver keeps is meant, whatever
  // other rows lie between.
  const likeItBefore = shown.slice(0, index).filter(isLikeIt).length;
  const kept = (await store.driver.getTranscript(source)).filter((row) => row.kind === 'message');
  // If the driver keeps fewer messages like it than are shown, there is no match and no id.
  return kept.filter(isLikeIt)[likeItBefore]?.id;
}

function forkIntoWorktree<Fork>(
  store: DesktopAppStore,
  project: WorkspaceRef,
  source: SessionRef,
  forkInto: (workspace: WorkspaceRef) => Promise<Fork>,
): Promise<Fork> {
  // The project gets the worktree, while the options name the thread it starts from. The two ids
  // are separate in the input, so the thread may lie in another workspace than the project.
  const options = buildWorktreeOptions(store, project, {
    sourceWorkspaceId: source.workspaceId,
    sourceSessionId: source.sessionId,
  });
  return withNewWorktree(store, project, options, forkInto);
}

/*
 * Turns a user's actions on threads into driver calls and a new app state. The async actions on
 * existing or new sessions first await store.initialize() and then work inside withErrorHandling.
 * Where the driver is called, it comes before refreshState, so that the returned state already
 * reflects the change. What to show next travels as RefreshStateOptions: creation selects the new
 * session, archiving looks for a neighbour, and unarchiving fills an empty selection.
 */
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE } from '../../common/transcript.ts';
import type { SessionSnapshot } from '../../runtime-driver/src/types.ts';
import { compareTexts } from '../../base/compare-texts.ts';
import { refreshState, type RefreshStateOptions } from '../store/rebuild.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { requireWorkspace } from './workspaces.ts';
import { selectSessionFast } from '../store/selection.ts';
import { cancelPendingDialogsForSession } from '../store/extension-ui.ts';
import { buildCreateSessionOptions } from '../store/model-settings.ts';
import { withErrorHandling } from '../store/errors.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';

export async function createSession(
  store: DesktopAppStore,
  input: { workspaceId: string; title?: string },
): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const workspace = requireWorkspace(store, input.workspaceId);
    refuseSilentFolder(store, workspace);
    // The title stands after the spread, so it wins over one among the default options. A title of
    // blanks is trimmed to nothing and becomes the placeholder.
    const session = await store.driver.createSession(workspace, {
      ...(await buildCreateSessionOptions(store, workspace.workspaceId)),
      title: input.title?.trim() || NEW_THREAD_PLACEHOLDER_TITLE,
    });
    return showNewSession(store, session);
  });
}

/** Selects a session that was just created: its timeline is known, so nothing is read for it. `fill` may begin it. */
export async function showNewSession(
  store: DesktopAppStore,
  { ref, config }: SessionSnapshot,
  options: RefreshStateOptions = {},
  fill?: () => void,
): Promise<DesktopAppState> {
  // Must come before `fill`: it replaces the transcript with an empty one and would wipe a first
  // message that `fill` had already added.
  rememberNewSession(store, ref);
  fill?.();
  store.updateSessionConfig(ref, config);
  // The caller's options are spread last and so override the selection and the view; startThread
  // uses this to leave users on the thread they moved to meanwhile.
  return refreshState(store, {
    selectedWorkspaceId: ref.workspaceId,
    selectedSessionId: ref.sessionId,
    clearLastError: true,
    activeView: 'threads',
    ...options,
  });
}

/** The timeline of a new session grows from its events; the driver has nothing to tell about it yet. */
export function rememberNewSession(store: DesktopAppStore, session: SessionRef): void {
  store.sessions.of(session).transcript = [];
  // Tells an empty timeline from one that has not been read yet.
  store.sessions.of(session).isTranscriptLoaded = true;
}

export async function selectSession(store: DesktopAppStore, target: SessionRef): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const left = store.selectedSessionRef();
    // Selecting the shown session again leaves its dialogs open. The session being left is noted
    // before the selection moves, as afterwards it could not be told from the target.
    if (left && !store.isSelectedSession(target)) await cancelPendingDialogsForSession(store, left);
    return selectSessionFast(store, target);
  });
}

export async function renameSession(
  store: DesktopAppStore,
  target: SessionRef,
  title: string,
): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const newTitle = title.trim();
    // Both checks come before any change: a refused name leaves the pending generated title in
    // force and the driver untouched.
    if (!newTitle) throw new Error('A conversation needs a name.');
    if (!store.findSessionRecord(target)) throw new Error('This conversation is no longer in the list.');
    // First of all, so that a generated title that arrives now can't replace the user's.
    store.clearPendingAutoTitle(target);
    await store.driver.renameSession(target, newTitle);
    return refreshState(store, { clearLastError: true });
  });
}

export async function archiveSession(store: DesktopAppStore, target: SessionRef): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const key = sessionKey(target);
    store.clearPendingAutoTitle(target);
    // A pin is held in two places, here and in pinnedOrder; both are cleared, so that the order
    // names no archived thread.
    store.sessions.at(key).pinnedAt = undefined;
    store.sessions.pinnedOrder = store.sessions.pinnedOrder.filter((pinned) => pinned !== key);
    await store.driver.archiveSession(target);
    return refreshState(store, selectionAfterArchiving(store.state, target));
  });
}

/** The thread to show after `target` has left the list: its neighbours first, then the project's other folders. */
export function selectionAfterArchiving(state: DesktopAppState, target: SessionRef): RefreshStateOptions {
  const options: RefreshStateOptions = { clearLastError: true, activeView: 'threads' };
  const home = state.workspaces.find((workspace) => workspace.id === target.workspaceId);
  const isShown = target.workspaceId === state.selectedWorkspaceId && target.sessionId === state.selectedSessionId;
  if (!home || !isShown) return options;

  // A worktree leads to its project, any other workspace to itself. With worktree w1 of project p
  // the root is p, and the search covers p, w1 and p's other worktrees.
  const rootId = (home.kind === 'worktree' && home.rootWorkspaceId) || home.id;
  // `state` may still list the target, so it is filtered out by id. In the sort, a thread in the
  // home folder beats one elsewhere whatever their dates: for a at home and b not, 0 - 1 puts a
  // first. Dates and then titles decide between equals.
  const next = state.workspaces
    .filter((workspace) => workspace.id === rootId || workspace.rootWorkspaceId === rootId)
    .flatMap((workspace) => workspace.sessions.map((session) => ({ ...session, workspaceId: workspace.id })))
    .filter((session) => !session.archivedAt && session.id !== target.sessionId)
    .sort(
      (a, b) =>
        Number(b.workspaceId === home.id) - Number(a.workspaceId === home.id) ||
        compareTexts(b.updatedAt, a.updatedAt) ||
        a.title.localeCompare(b.title),
    )[0];
  // With no thread left, the home workspace stays selected with an empty session id, which
  // unarchiveSession looks for.
  return { ...options, selectedWorkspaceId: next?.workspaceId ?? home.id, selectedSessionId: next?.id ?? '' };
}

export async function unarchiveSession(store: DesktopAppStore, target: SessionRef): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    store.clearPendingAutoTitle(target);
    await store.driver.unarchiveSession(target);
    const { selectedWorkspaceId, selectedSessionId } = store.state;
    // True when the target's workspace is selected without a thread, as after its last one was
    // archived. Otherwise the spread of false adds nothing and the selection is left alone.
    const isAwaited = !selectedSessionId && target.workspaceId === selectedWorkspaceId;
    return refreshState(store, {
      ...(isAwaited && { selectedSessionId: target.sessionId }),
      clearLastError: true,
      activeView: 'threads',
    });
  });
}

/*
 * Derives from the store's one state what a particular window shows, so that windows can differ in
 * thread, view and sidebar. The ids a window remembers are first resolved against the workspaces
 * that exist now, and the composer fields and the error are then taken from the session found.
 * Code that needs only the session goes through the same resolution, so for the same view and
 * state it gets the one that is shown.
 */
import type { AppView, DesktopAppState, SessionRef } from '../../common/state.ts';
import { changed } from '../../common/changed.ts';
import type { DesktopAppStore } from './store.ts';
import {
  allocateComposerDraftSyncNonce,
  resolveComposerAttachments,
  resolveComposerDraft,
  resolveEditingQueuedMessageId,
  resolveQueuedComposerMessages,
  resolveSelectedSessionError,
} from './composer-projections.ts';

/** What one window shows. */
export interface WindowView {
  /**
   * Both ids are wishes: they may name something that is gone, so they are resolved before use.
   */
  selectedWorkspaceId: string;
  selectedSessionId: string;
  /**
   * Left out, this and the sidebar follow the store's state.
   */
  activeView?: AppView;
  sidebarCollapsed?: boolean;
}

/** The state as a window with this view shows it; the store stays as it is. */
export function projectStateForView(
  store: DesktopAppStore,
  view: WindowView,
  state: DesktopAppState = store.state,
  previousView: WindowView = view,
): DesktopAppState {
  const { workspaceId, sessionId } = resolveView(view, state);
  const previous = resolveView(previousView, state);
  // Resolved ids are compared, not remembered ones: a view that goes from a thread to a missing
  // one and falls back to the same thread hasn't moved. Without a previous view this is false.
  const hasMoved = workspaceId !== previous.workspaceId || sessionId !== previous.sessionId;
  const isStoreSelection = workspaceId === state.selectedWorkspaceId && sessionId === state.selectedSessionId;
  // A window that moved gets the source 'selection' and a new nonce. One that stayed keeps the
  // nonce, and keeps the store's source only if the last change of the draft was meant for its
  // session; otherwise the source is 'state'. The store's own lastError is shown only where no
  // session is.
  return changed(state, {
    selectedWorkspaceId: workspaceId,
    selectedSessionId: sessionId,
    activeView: view.activeView ?? state.activeView,
    sidebarCollapsed: view.sidebarCollapsed ?? state.sidebarCollapsed,
    composerDraft: resolveComposerDraft(store, workspaceId, sessionId),
    composerDraftSyncSource: hasMoved
      ? 'selection'
      : isMeantFor(store, state, workspaceId, sessionId, isStoreSelection)
        ? state.composerDraftSyncSource
        : 'state',
    composerDraftSyncNonce: hasMoved
      ? allocateComposerDraftSyncNonce(store, state.composerDraftSyncNonce)
      : state.composerDraftSyncNonce,
    composerAttachments: resolveComposerAttachments(store, workspaceId, sessionId),
    queuedComposerMessages: resolveQueuedComposerMessages(store, workspaceId, sessionId),
    editingQueuedMessageId: resolveEditingQueuedMessageId(store, workspaceId, sessionId),
    lastError: sessionId ? resolveSelectedSessionError(store, workspaceId, sessionId) : state.lastError,
  });
}

export async function getStateForView(store: DesktopAppStore, view: WindowView): Promise<DesktopAppState> {
  // The ids can only be resolved once the start has filled in the workspaces.
  await store.initialize();
  return projectStateForView(store, view);
}

/** An extension's text goes to the session it wrote to; any other change of the draft to the store's selection. */
function isMeantFor(
  store: DesktopAppStore,
  state: DesktopAppState,
  workspaceId: string,
  sessionId: string,
  isStoreSelection: boolean,
): boolean {
  if (state.composerDraftSyncSource !== 'extension-editor-text') return isStoreSelection;
  const target = store.composerDraftSyncTarget;
  // Without a target this is false for each window.
  return target?.workspaceId === workspaceId && target.sessionId === sessionId;
}

/** The session that a window shows, if any. */
export function selectedSessionRefForView(store: DesktopAppStore, view: WindowView): SessionRef | undefined {
  const { workspaceId, sessionId } = resolveView(view, store.state);
  // An empty id stands for nothing found, so a workspace without sessions gives undefined.
  return workspaceId && sessionId ? { workspaceId, sessionId } : undefined;
}

function resolveView(view: WindowView, state: DesktopAppState): SessionRef {
  // The workspace comes first, because the session is looked up only among its sessions.
  const workspaceId = resolveViewWorkspaceId(view.selectedWorkspaceId, state);
  return { workspaceId, sessionId: resolveViewSessionId(workspaceId, view.selectedSessionId, state) };
}

/** What the window showed, while it exists; else the store's selection; else the first. */
function resolveViewWorkspaceId(preferredId: string, { workspaces, selectedWorkspaceId }: DesktopAppState) {
  const find = (id: string) => workspaces.find((workspace) => workspace.id === id);
  return (find(preferredId) ?? find(selectedWorkspaceId) ?? workspaces[0])?.id ?? '';
}

function resolveViewSessionId(workspaceId: string, preferredId: string, state: DesktopAppState): string {
  const sessions = state.workspaces.find((workspace) => workspace.id === workspaceId)?.sessions ?? [];
  const find = (id: string) => sessions.find((session) => session.id === id);
  // The store's selection counts only in its own workspace: with a:s selected there, a window on b
  // must not pick b's session s merely because the ids are equal.
  const selected = state.selectedWorkspaceId === workspaceId ? find(state.selectedSessionId) : undefined;
  // If x is gone and the store has y selected in this workspace, the window shows y; if the store
  // is elsewhere, the first session; with no sessions, an empty id.
  return (find(preferredId) ?? selected ?? sessions[0])?.id ?? '';
}

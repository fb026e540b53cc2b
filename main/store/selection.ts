import type { AppView, DesktopAppState, SessionRef } from '../../common/state.ts';
import { sessionKey } from '../../common/state.ts';
import type { RuntimeSnapshot } from '../../common/runtime.ts';
import { changed } from './changed.ts';
import { serializeCompatibilityByWorkspace } from './command-compatibility.ts';
import { enqueueWorkspaceReconcile, reconcileWorkspaceOnFocus } from './focus-reconcile.ts';
import { serializeRuntimeStateForCurrentWorkspaces } from './model-settings.ts';
import { markSelectedSessionViewedIfVisible, markSessionViewed } from './read-marks.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import { replaceSessionRecord, updateSessionRecord } from './session-records.ts';
import type { DesktopAppStore } from './store.ts';

/** Shows the session at once and loads it afterwards; answers when it is loaded. */
export async function selectSessionFast(store: DesktopAppStore, target: SessionRef): Promise<DesktopAppState> {
  await store.initialize();
  const session: SessionRef = { workspaceId: target.workspaceId, sessionId: target.sessionId };
  return store.withErrorHandling(async () => {
    if (!store.findSessionRecord(session)) {
      return store.refreshState({
        selectedWorkspaceId: session.workspaceId,
        selectedSessionId: session.sessionId,
        clearLastError: true,
        activeView: 'threads',
      });
    }
    const epoch = ++store.selectionEpoch;
    applyFastSessionSelection(store, session);
    try {
      await hydrateSelectedSession(store, session, epoch);
    } catch (error) {
      await reportHydrationError(store, session, epoch, error);
    }
    return store.state;
  });
}

/** What is known of the session is shown before anything is loaded. */
export function applyFastSessionSelection(store: DesktopAppStore, session: SessionRef): DesktopAppState {
  const { workspaceId, sessionId } = session;
  store.restoredSelectedSessionKeysAwaitingSelection.delete(sessionKey(session));
  store.changeState({
    selectedWorkspaceId: workspaceId,
    selectedSessionId: sessionId,
    activeView: 'threads',
    composerDraft: store.resolveComposerDraft(workspaceId, sessionId),
    composerDraftSyncSource: 'selection',
    composerDraftSyncNonce: store.allocateComposerDraftSyncNonce(),
    composerAttachments: store.resolveComposerAttachments(workspaceId, sessionId),
    lastError: undefined,
  });
  markSessionViewed(store, session);
  store.schedulePersistUiState();
  const state = store.emit();
  if (store.sessionState.loadedTranscriptKeys.has(sessionKey(session))) store.publishSelectedTranscript();
  return state;
}

/** Loads the selected session beside everything else; the next selection makes it stale. */
export function startSelectedSessionHydration(
  store: DesktopAppStore,
  session: SessionRef | undefined,
  options: { markViewed?: boolean } = {},
): void {
  if (!session) return;
  const epoch = ++store.selectionEpoch;
  hydrateSelectedSession(store, session, epoch, options)
    .catch((error: unknown) => reportHydrationError(store, session, epoch, error))
    .catch((error: unknown) => console.error('[app-store] failed to report a hydration error', error));
}

/**
 * Loads what a selected session needs. What is loaded stays loaded; the state changes only while the user still
 * looks at this session.
 */
async function hydrateSelectedSession(
  store: DesktopAppStore,
  session: SessionRef,
  epoch: number,
  { markViewed = true }: { markViewed?: boolean } = {},
): Promise<void> {
  const lacksRuntime = !store.runtimeByWorkspace.has(session.workspaceId);
  await Promise.all([
    store.ensureSessionReady(session),
    store.ensureComposerAttachmentsLoaded(session),
    lacksRuntime ? store.ensureRuntimeLoaded(session.workspaceId) : undefined,
  ]);
  if (!isCurrentSelection(store, session, epoch)) return;
  const runtimes = lacksRuntime ? await serializeRuntimeStateForCurrentWorkspaces(store) : undefined;
  if (!isCurrentSelection(store, session, epoch)) return;
  store.clearSessionError(session);
  store.state = withHydratedSession(store, session, runtimes);
  if (markViewed) markSessionViewed(store, session);
  store.schedulePersistUiState();
  store.emit();
  store.publishSelectedTranscriptFor(session);
}

async function reportHydrationError(
  store: DesktopAppStore,
  session: SessionRef,
  epoch: number,
  error: unknown,
): Promise<void> {
  await (isCurrentSelection(store, session, epoch) ? store.withError(error) : recordError(store, session, error));
}

/** The user looks elsewhere by now: the error waits with its session. */
function recordError(store: DesktopAppStore, session: SessionRef, error: unknown): void {
  const message = error instanceof Error ? error.message : String(error);
  store.sessionState.sessionErrorsBySession.set(sessionKey(session), message);
  store.schedulePersistUiState();
}

function isCurrentSelection(store: DesktopAppStore, session: SessionRef, epoch: number): boolean {
  return epoch === store.selectionEpoch && store.isSelectedSession(session);
}

/** The session's title and status stay: its events have kept them current while it was loaded. */
function withHydratedSession(
  store: DesktopAppStore,
  session: SessionRef,
  runtimeByWorkspace: Readonly<Record<string, RuntimeSnapshot>> | undefined,
): DesktopAppState {
  const { state, sessionState } = store;
  const key = sessionKey(session);
  const config = sessionState.sessionConfigBySession.get(key);
  const hydrated: DesktopAppState = {
    ...state,
    ...(runtimeByWorkspace ? { runtimeByWorkspace } : {}),
    workspaces: replaceSessionRecord(state.workspaces, session, (record) =>
      updateSessionRecord(record, {
        ...(config ? { snapshot: { config } } : {}),
        transcript: sessionState.transcriptCache.get(key) ?? [],
        runningSince: sessionState.runningSinceBySession.get(key),
        lastViewedAt: sessionState.lastViewedAtBySession.get(key),
      }),
    ),
    composerAttachments: store.resolveComposerAttachments(state.selectedWorkspaceId, state.selectedSessionId),
    revision: state.revision + 1,
  };
  return syncDerivedSessionState(store, hydrated, session);
}

/** The state with what the tables now hold of a session, and of the selected session's queue and error. */
export function syncDerivedSessionState(
  store: DesktopAppStore,
  state: DesktopAppState,
  session: SessionRef,
): DesktopAppState {
  const { sessionState, extensionCommandCompatibilityByWorkspace: learned } = store;
  const { selectedWorkspaceId, selectedSessionId } = state;
  const key = sessionKey(session);
  return changed(state, {
    sessionCommandsBySession: updateRecordValue(
      state.sessionCommandsBySession,
      key,
      sessionState.sessionCommandsBySession.get(key),
    ),
    sessionExtensionUiBySession: updateRecordValue(
      state.sessionExtensionUiBySession,
      key,
      sessionState.extensionUiBySession.get(key),
    ),
    lastViewedAtBySession: updateRecordValue(
      state.lastViewedAtBySession,
      key,
      sessionState.lastViewedAtBySession.get(key),
    ),
    extensionCommandCompatibilityByWorkspace: reuseUnchanged(
      state.extensionCommandCompatibilityByWorkspace,
      serializeCompatibilityByWorkspace(learned),
    ),
    queuedComposerMessages: store.resolveQueuedComposerMessages(selectedWorkspaceId, selectedSessionId),
    editingQueuedMessageId: store.resolveEditingQueuedMessageId(selectedWorkspaceId, selectedSessionId),
    lastError: store.resolveSelectedSessionError(selectedWorkspaceId, selectedSessionId),
  });
}

/** The same record when nothing changes. */
function updateRecordValue<Value>(
  record: Readonly<Record<string, Value>>,
  key: string,
  value: Value | undefined,
): Readonly<Record<string, Value>> {
  if (value !== undefined) return record[key] === value ? record : { ...record, [key]: value };
  if (!(key in record)) return record;
  const { [key]: _removed, ...others } = record;
  return others;
}

export async function setActiveView(store: DesktopAppStore, activeView: AppView): Promise<DesktopAppState> {
  await store.initialize();
  const selected = store.selectedSessionRef();
  const leavesThread = store.state.activeView === 'threads' && activeView !== 'threads';
  if (leavesThread && selected) await store.cancelPendingDialogsForSession(selected);
  store.changeState({ activeView, lastError: undefined });
  if (activeView === 'threads') markSelectedSessionViewedIfVisible(store);
  return store.saveAndEmit({});
}

export async function setSidebarCollapsed(store: DesktopAppStore, collapsed: boolean): Promise<DesktopAppState> {
  await store.initialize();
  if (store.state.sidebarCollapsed === collapsed) return store.state;
  return store.saveAndEmit({ sidebarCollapsed: collapsed, lastError: undefined });
}

/** A window came to the front, and the store holds its view: files may have changed while the user was away. */
export function handleWindowActivation(store: DesktopAppStore): void {
  const { selectedWorkspaceId } = store.state;
  if (selectedWorkspaceId) {
    reconcileWorkspaceOnFocus(store, selectedWorkspaceId);
  } else {
    enqueueWorkspaceReconcile(store, '__user_settings__', () => store.reloadConfiguration());
  }
  if (!markSelectedSessionViewedIfVisible(store)) return;
  store.schedulePersistUiState();
  store.emit();
}

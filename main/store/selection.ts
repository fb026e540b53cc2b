/*
 * Switches the shown session or view and loads what a newly shown session needs. A selection first
 * publishes what memory holds, then loads the rest and merges it into the state. Each load holds
 * the value that `store.selectionEpoch` had when it began; after its waits it compares the two and
 * leaves the state alone if the user has moved on. Errors follow the same rule: they reach the
 * shown state only while their session is the current one.
 */
import type { AppView, DesktopAppState, SessionRef } from '../../common/state.ts';
import type { RuntimeSnapshot } from '../../common/runtime.ts';
import { reconcileWorkspaceOnFocus } from './focus-reconcile.ts';
import { serializeRuntimeStateForCurrentWorkspaces } from './model-settings.ts';
import { markSelectedSessionViewedIfVisible, markSessionViewed } from './read-marks.ts';
import { replaceSessionRecord, updateSessionRecord } from './session-records.ts';
import type { DesktopAppStore } from './store.ts';
import { enqueueWorkspaceReconcile } from './file-times.ts';
import { syncDerivedSessionState } from './derived-session-state.ts';
import { reloadConfiguration } from './configuration.ts';
import { cancelPendingDialogsForSession } from './extension-ui.ts';
import { ensureComposerAttachmentsLoaded, ensureSessionReady } from './session-loading.ts';
import { ensureRuntimeLoaded } from './runtimes.ts';
import { publishSelectedTranscript, publishSelectedTranscriptFor } from './publishing.ts';
import { saveAndEmit, schedulePersistUiState } from './persistence.ts';
import {
  allocateComposerDraftSyncNonce,
  resolveComposerAttachments,
  resolveComposerDraft,
} from './composer-projections.ts';
import { refreshState } from './rebuild.ts';
import { recordSessionError, withError, withErrorHandling } from './errors.ts';

/** Shows the session at once and loads it afterwards; answers when it is loaded. */
export async function selectSessionFast(store: DesktopAppStore, target: SessionRef): Promise<DesktopAppState> {
  await store.initialize();
  // Copies just the two ids, so other fields of the target don't travel along.
  const session: SessionRef = { workspaceId: target.workspaceId, sessionId: target.sessionId };
  return withErrorHandling(store, async () => {
    // Without a record there is nothing to show at once, so a full rebuild is asked to select the
    // session instead.
    if (!store.findSessionRecord(session)) {
      return refreshState(store, {
        selectedWorkspaceId: session.workspaceId,
        selectedSessionId: session.sessionId,
        clearLastError: true,
        activeView: 'threads',
      });
    }
    // Raised before the session is shown, which makes a load still running for an earlier
    // selection stale at once. From 4 it goes to 5, and the older load, holding 4, no longer
    // passes `isCurrentSelection`.
    const epoch = ++store.selectionEpoch;
    applyFastSessionSelection(store, session);
    try {
      await hydrateSelectedSession(store, session, epoch);
    } catch (error) {
      await reportHydrationError(store, session, epoch, error);
    }
    // Read anew after the wait: if another session was selected meanwhile, the answer shows that
    // one.
    return store.state;
  });
}

/** What is known of the session is shown before anything is loaded. */
export function applyFastSessionSelection(store: DesktopAppStore, session: SessionRef): DesktopAppState {
  const { workspaceId, sessionId } = session;
  store.sessions.of(session).awaitsSelection = false;
  // Draft, its source and its nonce change together with the selection, so no state pairs one
  // thread with the draft of another.
  store.changeState({
    selectedWorkspaceId: workspaceId,
    selectedSessionId: sessionId,
    activeView: 'threads',
    composerDraft: resolveComposerDraft(store, workspaceId, sessionId),
    composerDraftSyncSource: 'selection',
    composerDraftSyncNonce: allocateComposerDraftSyncNonce(store),
    composerAttachments: resolveComposerAttachments(store, workspaceId, sessionId),
    lastError: undefined,
  });
  // Comes before `emit`, so that the published state already counts the session as viewed.
  markSessionViewed(store, session);
  schedulePersistUiState(store);
  const state = store.emit();
  // A transcript that isn't loaded yet is published at the end of the hydration instead.
  if (store.sessions.of(session).isTranscriptLoaded) publishSelectedTranscript(store);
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
  // Nobody awaits this promise. The first catch reports a failed load, the second a failure of
  // that report, which would otherwise be an unhandled rejection.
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
  // Noted before loading: afterwards the map has the runtime, and nothing would tell that the
  // state still lacks it.
  const lacksRuntime = !store.runtimeByWorkspace.has(session.workspaceId);
  // The loads run side by side. If one rejects, nothing is merged and the error goes to the
  // caller, but the others run on and keep what they load.
  await Promise.all([
    ensureSessionReady(store, session),
    ensureComposerAttachmentsLoaded(store, session),
    lacksRuntime ? ensureRuntimeLoaded(store, session.workspaceId) : undefined,
  ]);
  if (!isCurrentSelection(store, session, epoch)) return;
  const runtimes = lacksRuntime ? await serializeRuntimeStateForCurrentWorkspaces(store) : undefined;
  // Serialising the runtimes was another wait, so the check is repeated. From here to `emit`
  // nothing waits, and no other selection can come between.
  if (!isCurrentSelection(store, session, epoch)) return;
  store.clearSessionError(session);
  store.state = withHydratedSession(store, session, runtimes);
  if (markViewed) markSessionViewed(store, session);
  schedulePersistUiState(store);
  store.emit();
  publishSelectedTranscriptFor(store, session);
}

async function reportHydrationError(
  store: DesktopAppStore,
  session: SessionRef,
  epoch: number,
  error: unknown,
): Promise<void> {
  // Judged when the error arrives, not when the load began: a session left in the meantime doesn't
  // put its error before the user.
  await (isCurrentSelection(store, session, epoch) ? withError(store, error) : recordError(store, session, error));
}

/** The user looks elsewhere by now: the error waits with its session. */
function recordError(store: DesktopAppStore, session: SessionRef, error: unknown): void {
  recordSessionError(store, session, error);
  schedulePersistUiState(store);
}

function isCurrentSelection(store: DesktopAppStore, session: SessionRef, epoch: number): boolean {
  // Both parts are needed. After going from a to b and back to a, the session matches again but
  // the first load's epoch is too old; and a selection made by a rebuild may change the session
  // without this counter being raised here.
  return epoch === store.selectionEpoch && store.isSelectedSession(session);
}

/** The session's title and status stay: its events have kept them current while it was loaded. */
function withHydratedSession(
  store: DesktopAppStore,
  session: SessionRef,
  runtimeByWorkspace: Readonly<Record<string, RuntimeSnapshot>> | undefined,
): DesktopAppState {
  const { state } = store;
  const { config, transcript, run, lastViewedAt } = store.sessions.of(session);
  // Values that were not loaded must not erase known ones: without `runtimeByWorkspace` the state
  // keeps its runtimes, and without `config` the record keeps its own. The attachments are looked
  // up by the state's selection, which the caller has just checked to be this session.
  const hydrated: DesktopAppState = {
    ...state,
    ...(runtimeByWorkspace ? { runtimeByWorkspace } : {}),
    workspaces: replaceSessionRecord(state.workspaces, session, (record) =>
      updateSessionRecord(record, {
        ...(config ? { snapshot: { config } } : {}),
        transcript,
        runningSince: run.since,
        lastViewedAt,
      }),
    ),
    composerAttachments: resolveComposerAttachments(store, state.selectedWorkspaceId, state.selectedSessionId),
    revision: state.revision + 1,
  };
  return syncDerivedSessionState(store, hydrated, session);
}

export async function setActiveView(store: DesktopAppStore, activeView: AppView): Promise<DesktopAppState> {
  await store.initialize();
  const selected = store.selectedSessionRef();
  const leavesThread = store.state.activeView === 'threads' && activeView !== 'threads';
  // Runs only on the way out of the threads view, and before the view changes. Going from one
  // other view to another cancels nothing.
  if (leavesThread && selected) await cancelPendingDialogsForSession(store, selected);
  store.changeState({ activeView, lastError: undefined });
  // Has to follow the change of view, since it depends on what is visible now.
  if (activeView === 'threads') markSelectedSessionViewedIfVisible(store);
  return saveAndEmit(store, {});
}

export async function setSidebarCollapsed(store: DesktopAppStore, collapsed: boolean): Promise<DesktopAppState> {
  await store.initialize();
  // An unchanged value saves and publishes nothing, and `lastError` stays as it is.
  if (store.state.sidebarCollapsed === collapsed) return store.state;
  return saveAndEmit(store, { sidebarCollapsed: collapsed, lastError: undefined });
}

/** A window came to the front, and the store holds its view: files may have changed while the user was away. */
export function handleWindowActivation(store: DesktopAppStore): void {
  const { selectedWorkspaceId } = store.state;
  if (selectedWorkspaceId) {
    reconcileWorkspaceOnFocus(store, selectedWorkspaceId);
  } else {
    // Without a selected project, the user's own settings are what may have changed, so the
    // configuration is reloaded instead.
    enqueueWorkspaceReconcile(store, '__user_settings__', () => reloadConfiguration(store));
  }
  // If no read mark changed, there is nothing to save or publish here; the reconciling started
  // above goes on by itself.
  if (!markSelectedSessionViewedIfVisible(store)) return;
  schedulePersistUiState(store);
  store.emit();
}

import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { sessionKey } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import type {
  DesktopAppStore,
  SelectedTranscriptListener,
  SessionEventListener,
  StateListener,
  Unsubscribe,
} from './store.ts';
import type { WindowView } from './window-views.ts';

/** Hands the state to every listener, under a revision above all that were published before. */
export function emit(store: DesktopAppStore): DesktopAppState {
  store.publishRevision = Math.max(store.publishRevision, store.state.revision) + 1;
  const state: DesktopAppState = { ...store.state, revision: store.publishRevision };
  store.state = state;
  for (const listener of store.listeners) tell('state', () => listener(state));
  return state;
}

/** The listener first gets the state as it is once the store has started. */
export function subscribe(store: DesktopAppStore, listener: StateListener): Unsubscribe {
  store.listeners.add(listener);
  deliverFirst('state', async () => {
    const state = await store.getState();
    if (store.listeners.has(listener)) listener(state);
  });
  return () => store.listeners.delete(listener);
}

export function subscribeToSelectedTranscript(
  store: DesktopAppStore,
  listener: SelectedTranscriptListener,
): Unsubscribe {
  store.selectedTranscriptListeners.add(listener);
  deliverFirst('transcript', async () => {
    const transcript = await getSelectedTranscript(store);
    if (store.selectedTranscriptListeners.has(listener)) listener(transcript);
  });
  return () => store.selectedTranscriptListeners.delete(listener);
}

export function subscribeToSessionEvents(store: DesktopAppStore, listener: SessionEventListener): Unsubscribe {
  store.sessionEventListeners.add(listener);
  return () => store.sessionEventListeners.delete(listener);
}

/** One listener after the other: a session's next event waits for all of them. */
export async function emitSessionEvent(
  store: DesktopAppStore,
  event: SessionEvent,
  state: DesktopAppState,
): Promise<void> {
  for (const listener of store.sessionEventListeners) {
    try {
      await listener(event, state);
    } catch (error) {
      console.error('[app-store] session event listener failed', error);
    }
  }
}

export function publishSelectedTranscript(store: DesktopAppStore): void {
  const selected = store.selectedSessionRef();
  const transcript = selected ? buildSelectedTranscriptRecord(store, selected) : null;
  for (const listener of store.selectedTranscriptListeners) tell('transcript', () => listener(transcript));
}

export function publishSelectedTranscriptFor(store: DesktopAppStore, session: SessionRef): void {
  if (store.isSelectedSession(session)) publishSelectedTranscript(store);
}

export async function getSelectedTranscript(store: DesktopAppStore): Promise<SelectedTranscript | null> {
  await store.initialize();
  return loadedTranscript(store, store.selectedSessionRef());
}

/** The transcript of the session that a window shows. */
export async function getSelectedTranscriptForView(
  store: DesktopAppStore,
  view: WindowView,
): Promise<SelectedTranscript | null> {
  await store.initialize();
  return loadedTranscript(store, store.selectedSessionRefForView(view));
}

async function loadedTranscript(
  store: DesktopAppStore,
  session: SessionRef | undefined,
): Promise<SelectedTranscript | null> {
  if (!session) return null;
  await store.ensureTranscriptLoaded(session);
  return buildSelectedTranscriptRecord(store, session);
}

function buildSelectedTranscriptRecord(store: DesktopAppStore, session: SessionRef): SelectedTranscript {
  ensureSessionSchemaInfo(store, session);
  const key = sessionKey(session);
  const schemaInfo = store.sessionSchemaInfoCache.get(key);
  return {
    workspaceId: session.workspaceId,
    sessionId: session.sessionId,
    transcript: store.sessionState.transcriptCache.get(key) ?? [],
    ...(schemaInfo ? { schemaInfo } : {}),
  };
}

/** Asks once for each session whether a newer runtime wrote it, and tells the window when it did. */
function ensureSessionSchemaInfo(store: DesktopAppStore, session: SessionRef): void {
  const key = sessionKey(session);
  if (store.sessionSchemaInfoCache.has(key) || store.sessionSchemaInfoInFlight.has(key)) return;
  store.sessionSchemaInfoInFlight.add(key);
  store.driver
    .getSessionSchemaInfo(session)
    .finally(() => store.sessionSchemaInfoInFlight.delete(key))
    .then((schemaInfo) => {
      store.sessionSchemaInfoCache.set(key, schemaInfo);
      if (schemaInfo.writtenByNewerRuntime) publishSelectedTranscriptFor(store, session);
    })
    .catch((error: unknown) => {
      console.error(`[app-store] failed to read session schema info for ${key}`, error);
    });
}

/** A listener that fails must keep neither the others from the news nor the action from its end. */
function tell(what: string, deliver: () => void): void {
  try {
    deliver();
  } catch (error) {
    console.error(`[app-store] ${what} listener failed`, error);
  }
}

function deliverFirst(what: string, deliver: () => Promise<void>): void {
  deliver().catch((error: unknown) => {
    console.error(`[app-store] first delivery to a ${what} listener failed`, error);
  });
}

/*
 * Hands the state, the session events and the selected transcript to the listeners that the store
 * keeps in one set for each kind. New state listeners get a first delivery of their own, while
 * session event listeners hear only what comes after they joined. Building a transcript record may
 * also ask the driver about the session's schema, and the answer can publish the record a second
 * time.
 */
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import { deliverFirst, tell } from './listeners.ts';
import type { DesktopAppStore, SessionEventListener, StateListener, Unsubscribe } from './store.ts';

/** The listener first gets the state as it is once the store has started. */
export function subscribe(store: DesktopAppStore, listener: StateListener): Unsubscribe {
  // Added before the state is awaited, so that a change in between reaches this listener too.
  store.listeners.add(listener);
  deliverFirst('state', async () => {
    const state = await store.getState();
    // The listener may have unsubscribed while the store was starting.
    if (store.listeners.has(listener)) listener(state);
  });
  return () => store.listeners.delete(listener);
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
    // Inside the loop, so that a listener that throws or rejects doesn't keep the event from those
    // after it.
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

export function buildSelectedTranscriptRecord(store: DesktopAppStore, session: SessionRef): SelectedTranscript {
  ensureSessionSchemaInfo(store, session);
  const { file, transcript } = store.sessions.of(session);
  return {
    workspaceId: session.workspaceId,
    sessionId: session.sessionId,
    transcript,
    ...(file.schema ? { schemaInfo: file.schema } : {}),
  };
}

/** Asks once for each session whether a newer runtime wrote it, and tells the window when it did. */
function ensureSessionSchemaInfo(store: DesktopAppStore, session: SessionRef): void {
  const { file } = store.sessions.of(session);
  if (file.schema || file.isSchemaAsked) return;
  // Set before the call: records built while the answer is pending must not ask again. It falls on
  // failure too, so a later record can retry.
  file.isSchemaAsked = true;
  store.driver
    .getSessionSchemaInfo(session)
    .finally(() => (file.isSchemaAsked = false))
    .then((schemaInfo) => {
      // Kept before publishing, which builds the record again and comes back here: without a
      // schema it would ask once more, round after round.
      file.schema = schemaInfo;
      if (schemaInfo.writtenByNewerRuntime) publishSelectedTranscriptFor(store, session);
    })
    .catch((error: unknown) => {
      console.error(`[app-store] failed to read session schema info for ${sessionKey(session)}`, error);
    });
}

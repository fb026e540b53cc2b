import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from './store.ts';

/** The session was opened before: the driver reports on open sessions only. */
export function ensureSessionSubscribed(store: DesktopAppStore, session: SessionRef): void {
  const { live } = store.sessions.of(session);
  if (live.unsubscribe) return;
  const key = sessionKey(session);
  live.unsubscribe = store.driver.subscribe(session, (event) => {
    if ('snapshot' in event) store.sessions.of(event.sessionRef).waitingSnapshot = event.snapshot;
    // Known at once: a message that is being sent now waits for the new timeline.
    if (event.type === 'sessionUpdated' && event.changedElsewhere) {
      store.sessions.of(event.sessionRef).isTranscriptLoaded = false;
    }
    enqueueSessionEvent(store, event, key);
  });
}

/**
 * Events of one subscription are applied one after the other. The queue keeps the key that the session had when it
 * was subscribed, so a moved session keeps its order.
 */
function enqueueSessionEvent(store: DesktopAppStore, event: SessionEvent, subscriptionKey: string): void {
  store.sessionEventQueues
    .run(subscriptionKey, () => store.hooks.handleSessionEvent(store, event, subscriptionKey))
    .catch((error: unknown) => {
      console.error(`[app-store] session event queue error for ${subscriptionKey}`, error);
    });
}

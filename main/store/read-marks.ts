import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { latestSessionActivityAt, replaceSessionRecord } from './session-records.ts';
import type { DesktopAppStore } from './store.ts';
import { isSessionActivelyViewed, isSessionVisibleInWindow } from './window-visibility.ts';
import { saveAndEmit } from './persistence.ts';
import { withError } from './errors.ts';

export async function markSessionRead(store: DesktopAppStore, target: SessionRef): Promise<DesktopAppState> {
  await store.initialize();
  if (!store.findSessionRecord(target))
    return withError(store, new Error('This conversation is no longer in the list.'));
  if (!markSessionViewed(store, target)) return store.state;
  return saveAndEmit(store, { lastError: undefined });
}

/** A rebuild or an activated window shows the selected session. False when nothing changed. */
export function markSelectedSessionViewedIfVisible(store: DesktopAppStore): boolean {
  const selected = store.selectedSessionRef();
  return (
    selected !== undefined &&
    isSessionVisibleInWindow(store.state, selected, store.getWindow()) &&
    !store.sessions.of(selected).awaitsSelection &&
    markSessionViewed(store, selected)
  );
}

/** Something happened in the session: while the user watches, it never becomes news. */
export function markSessionViewedIfActivelyViewed(store: DesktopAppStore, session: SessionRef): boolean {
  return isSessionActivelyViewed(store.state, session, store.getWindow()) && markSessionViewed(store, session);
}

/** Moves the read mark forward, never back. The caller raises the revision, saves and publishes. */
export function markSessionViewed(
  store: DesktopAppStore,
  session: SessionRef,
  viewedAt: string = new Date().toISOString(),
): boolean {
  const memory = store.sessions.of(session);
  const lastViewedAt = resolveViewedAt(store, session, viewedAt);
  if ((memory.lastViewedAt ?? '') >= lastViewedAt) return false;
  memory.lastViewedAt = lastViewedAt;
  store.state = {
    ...store.state,
    workspaces: replaceSessionRecord(store.state.workspaces, session, (record) => ({
      ...record,
      lastViewedAt,
      hasUnseenUpdate: false,
    })),
    lastViewedAtBySession: { ...store.state.lastViewedAtBySession, [sessionKey(session)]: lastViewedAt },
  };
  return true;
}

/** Not before the session's last activity, which another clock may have stamped. */
function resolveViewedAt(store: DesktopAppStore, session: SessionRef, viewedAt: string): string {
  const record = store.findSessionRecord(session);
  if (!record) return viewedAt;
  const transcript = store.sessions.of(session).transcript;
  const activityAt = latestSessionActivityAt(record.updatedAt, transcript);
  return activityAt > viewedAt ? activityAt : viewedAt;
}

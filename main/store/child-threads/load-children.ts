/*
 * Finds the children of the selected thread that have a session record but no loaded timeline,
 * loads them side by side and resolves when each has finished or failed. Without a selection it
 * does nothing.
 */
import { sessionKey, type SessionRef } from '../../../common/state.ts';
import { recordSessionError } from '../errors.ts';
import type { DesktopAppStore } from '../store.ts';
import { childSessionOf, isChildOf, isLegacyChild } from './child-records.ts';
import { ensureSessionReady } from '../session-loading.ts';

/** Loads the timelines of the selected thread's children, so that their status is known. */
export async function hydrateOrchestrationChildren(store: DesktopAppStore): Promise<void> {
  const selected = store.selectedSessionRef();
  if (!selected) return;
  const missing = new Map<string, SessionRef>();
  for (const child of store.state.orchestrationChildren) {
    const session = childSessionOf(child);
    const isMissing =
      isChildOf(child, selected) &&
      !isLegacyChild(child) &&
      store.findSessionRecord(session) &&
      !store.sessions.of(session).isTranscriptLoaded;
    if (isMissing) missing.set(sessionKey(session), session);
  }
  // Each load catches its own error, since a single rejection would end the wait for the others.
  await Promise.all(
    [...missing.values()].map((session) =>
      ensureSessionReady(store, session).catch((error: unknown) => recordSessionError(store, session, error)),
    ),
  );
}

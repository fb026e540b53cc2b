/*
 * Cancels a session's run through the driver, child threads first, and then publishes the
 * resulting state.
 */
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { cancelChildRunsForParent } from './child-requests.ts';
import { schedulePersistUiState } from '../store/persistence.ts';
import { withErrorHandling } from '../store/errors.ts';

/** Ends the session's run and, before it, those of its child threads. */
export async function cancelCurrentRun(
  store: DesktopAppStore,
  session: SessionRef | undefined,
): Promise<DesktopAppState> {
  await store.initialize();
  // Without a session nothing is cancelled; the caller still gets the current state.
  if (!session) return store.emit();
  await cancelChildRunsForParent(store, session);
  return withErrorHandling(store, async () => {
    await store.driver.cancelCurrentRun(session);
    // Both the session's error and the general one are cleared only after the driver has accepted
    // the cancel.
    store.clearSessionError(session);
    store.changeState({ lastError: undefined });
    schedulePersistUiState(store);
    return store.emit();
  });
}

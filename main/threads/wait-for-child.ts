import type { SessionRef } from '../../common/state.ts';
import { subscribe } from '../store/publishing.ts';
import type { DesktopAppStore } from '../store/store.ts';

const longestWaitMs = 10 * 60_000;

/**
 * Until the child has come to its end or asks the lawyer something, or the lawyer has something to say to the one that
 * waits; never longer than ten minutes.
 */
export async function waitForChild(
  store: DesktopAppStore,
  parent: SessionRef,
  child: SessionRef,
  signal: AbortSignal,
): Promise<void> {
  const isSteered = () => {
    const { queue, queuedEdit } = store.sessions.of(parent).live;
    // What is being edited isn't said yet: the agent would wait again and again.
    return queue.some(({ id, mode }) => mode === 'steer' && id !== queuedEdit?.messageId);
  };
  const isAtWork = () => {
    const { live } = store.sessions.of(child);
    const isAsking = (live.extensionUi?.pendingDialogs.length ?? 0) > 0;
    return !isAsking && (store.findSessionRecord(child)?.status === 'running' || live.queue.length > 0);
  };
  if (signal.aborted) return;
  await new Promise<void>((resolve) => {
    const unsubscribe = subscribe(store, () => (isAtWork() && !isSteered()) || finish());
    const timer = setTimeout(finish, longestWaitMs).unref();
    signal.addEventListener('abort', finish);
    function finish() {
      unsubscribe();
      clearTimeout(timer);
      signal.removeEventListener('abort', finish);
      resolve();
    }
  });
}

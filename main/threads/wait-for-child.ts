import type { SessionRef } from '../../common/state.ts';
import { whyItBrokeOff } from '../store/child-threads/child-projection.ts';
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
    const { live, transcript } = store.sessions.of(child);
    const isAsking = (live.extensionUi?.pendingDialogs.length ?? 0) > 0;
    // One that was stopped leaves what waits to the lawyer.
    const goesOn = live.queue.length > 0 && whyItBrokeOff(transcript).length === 0;
    return !isAsking && (store.findSessionRecord(child)?.status === 'running' || goesOn);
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

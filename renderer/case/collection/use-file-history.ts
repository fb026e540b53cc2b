/*
 * Loads the file history of a case, repeats that when the case changes or reload is called, and
 * returns the latest history with any failure. The flags inside the effect belong to one matter id
 * and are shared by all calls of load there.
 */
import { useEffect, useRef, useState } from 'react';
import type { FileHistory } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';

interface LoadedHistory {
  history?: FileHistory;
  /** Why the last attempt failed; what was loaded before stays. */
  failure?: string;
}

/** The history of a case, loaded anew whenever the case changes: one request runs and at most one waits. */
export function useFileHistory(matterId: string) {
  const { legal } = useRequests();
  const [loaded, setLoaded] = useState<LoadedHistory>({});
  const reload = useRef<() => void>(undefined);

  useEffect(() => {
    let isShown = true;
    let isRunning = false;
    let isOutdated = false;
    const load = async () => {
      // Set before the check, so that a call during a running request leaves a mark for the loop.
      // Three changes in that time lead to one more request, not three.
      isOutdated = true;
      if (isRunning) return;
      isRunning = true;
      while (isShown && isOutdated) {
        // Cleared before the request starts; cleared afterwards, it would swallow a change that
        // came in meanwhile.
        isOutdated = false;
        const answer = await legal.fileHistory(matterId).then(
          (history): LoadedHistory => ({ history }),
          (error: unknown): LoadedHistory => ({ failure: failureMessage(error) }),
        );
        // Carries over only the earlier history: a failure leaves it visible, and a success
        // removes the old failure.
        if (isShown) setLoaded((before) => ({ ...(before.history && { history: before.history }), ...answer }));
      }
      isRunning = false;
    };
    const start = () => {
      load().catch((error: unknown) => console.error('corvelane: the file history could not be shown', error));
    };
    reload.current = start;
    start();
    const unsubscribe = legal.onChanged((matter) => {
      if (matter.id === matterId) start();
    });
    // A request under way isn't cancelled, but its answer is dropped and the loop ends.
    return () => {
      isShown = false;
      unsubscribe();
    };
  }, [legal, matterId]);

  return { ...loaded, reload: () => reload.current?.() };
}

import { useEffect, useRef } from 'react';
import { useHalfWrittenWords, useRequests } from '../ui/app-state.tsx';
import { useHalfWritten } from '../ui/use-half-written.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

interface GraphRestartOptions {
  /** The project of the new thread that is shown, or lies behind the settings. */
  newThreadProject: string | undefined;
  showNewThread: (projectId: string) => void;
}

/**
 * Switching the case graph on takes a restart. The program keeps what is half-written; this window also remembers whether it
 * showed a new thread. Answers what has to be done before the restart.
 */
export function useGraphRestart(options: GraphRestartOptions): (ownerId: string, ready: boolean) => Promise<void> {
  const { legal } = useRequests();
  const words = useHalfWrittenWords();
  const { written, isRead, write } = useHalfWritten('graph-restart');
  const hasBegun = useRef(false);
  const comeBack = useStableCallback(() => {
    const { newThreadProject } = written;
    if (typeof newThreadProject !== 'string') return;
    write({ newThreadProject: null });
    options.showNewThread(newThreadProject);
  });
  useEffect(() => {
    if (!isRead || hasBegun.current) return;
    hasBegun.current = true;
    comeBack();
  }, [isRead, comeBack]);

  return useStableCallback(async (ownerId, ready) => {
    const status = await legal.getGraphActivationStatus();
    if (status.ownerId !== ownerId)
      throw new Error('Account changed before saving the restart draft. Retry in the current account.');
    if (ready) write({ newThreadProject: options.newThreadProject ?? null });
    await words.flush();
  });
}

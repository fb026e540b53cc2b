import { useContext, useEffect, useMemo, useRef, useState } from 'react';
import type { GraphActivationStatus } from '../../common/case.ts';
import { useAppState, useRequests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { GraphRestartPreparation } from './graph-restart-preparation.ts';

/** How long a reason that forbids the switching on may stand before it is asked about again. */
const FIRST_CHECK_MS = 600;
const NEXT_CHECK_MS = 1000;

/** Whether the account's cases have a graph, and how to switch it on without losing what is written. */
export function useGraphActivation() {
  const { legal } = useRequests();
  const saveDraft = useContext(GraphRestartPreparation);
  // Every word of an agent is a new state, but the list of projects stays the same one.
  const workspaces = useAppState((state) => state.workspaces);
  const isRunning = useMemo(
    () => workspaces.some(({ sessions }) => sessions.some(({ status }) => status === 'running')),
    [workspaces],
  );
  const [status, setStatus] = useState<GraphActivationStatus>();
  const [error, setError] = useState('');
  const [busy, setBusy] = useState<'enabling' | 'restarting'>();
  const held = useRef({
    /** Of several answers and pushes only the newest counts. */
    newest: 0,
    /** Whose status is shown: nobody's after a change of the account, and when the panel is gone. */
    owner: '',
  });

  const show = (shown: GraphActivationStatus) => {
    held.current.owner = shown.ownerId;
    setStatus(shown);
  };
  const refresh = useStableCallback(async () => {
    const own = ++held.current.newest;
    try {
      const answer = await legal.getGraphActivationStatus();
      if (own !== held.current.newest) return;
      show(answer);
      setError('');
    } catch (failure) {
      if (own === held.current.newest) setError(failureMessage(failure));
    }
  });

  useEffect(() => {
    const panel = held.current;
    const check = () => void refresh().catch(console.error);
    const stops = [
      legal.onGraphActivationChanged((pushed) => {
        panel.newest++;
        show(pushed);
      }),
      legal.onAccountChanged(({ ownerChanged }) => {
        if (!ownerChanged) return;
        panel.owner = '';
        setStatus(undefined);
        setBusy(undefined);
        check();
      }),
    ];
    window.addEventListener('focus', check);
    return () => {
      for (const stop of stops) stop();
      window.removeEventListener('focus', check);
      panel.newest++;
      panel.owner = '';
    };
  }, [legal, refresh]);
  // At the beginning, and whenever the first agent begins or the last one ends.
  useEffect(() => {
    refresh().catch(console.error);
  }, [isRunning, refresh]);

  const { blockedReason, error: failure } = status ?? {};
  const isEnabled = status?.enabled === true && !status.needsRestart;
  useEffect(() => {
    if (!blockedReason || isEnabled || failure || busy) return undefined;
    let isOver = false;
    let timer: ReturnType<typeof setTimeout>;
    const checkIn = (ms: number) => {
      timer = setTimeout(() => {
        refresh()
          .then(() => isOver || checkIn(NEXT_CHECK_MS))
          .catch(console.error);
      }, ms);
    };
    checkIn(FIRST_CHECK_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [blockedReason, isEnabled, failure, busy, refresh]);

  /** The draft is saved before anything is asked for, and once more when the restart is certain. */
  const enable = async () => {
    if (!status || busy) return;
    const { ownerId, needsRestart } = status;
    const isAbandoned = () => held.current.owner !== ownerId;
    setError('');
    setBusy(needsRestart ? 'restarting' : 'enabling');
    try {
      await saveDraft(ownerId, needsRestart);
      if (isAbandoned()) return;
      if (!needsRestart) {
        const answer = await legal.enableCaseGraph();
        if (isAbandoned()) return;
        show(answer);
        if (!answer.needsRestart) {
          setBusy(undefined);
          return;
        }
      }
      await saveDraft(ownerId, true);
      if (isAbandoned()) return;
      setBusy('restarting');
      await legal.restartForGraphActivation();
    } catch (problem) {
      if (isAbandoned()) return;
      setError(failureMessage(problem));
      setBusy(undefined);
    }
  };

  return { status, isEnabled, error: error || failure, busy, enable, refresh };
}

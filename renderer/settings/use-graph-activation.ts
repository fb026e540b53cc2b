import { useContext, useEffect, useRef, useState } from 'react';
import type { GraphActivationStatus } from '../../common/case.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { GraphRestartPreparation } from './graph-restart-preparation.ts';

/** How long a reason that forbids the switching on may stand before it is asked about again. */
const FIRST_CHECK_MS = 600;
const NEXT_CHECK_MS = 1000;

/** Whether the account's cases have a graph, and how to switch it on without losing what is written. */
export function useGraphActivation() {
  const saveDraft = useContext(GraphRestartPreparation);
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
      const answer = await window.legalApp?.getGraphActivationStatus();
      if (own !== held.current.newest || !answer) return;
      show(answer);
      setError('');
    } catch (failure) {
      if (own === held.current.newest) setError(failureMessage(failure));
    }
  });

  useEffect(() => {
    const { legalApp, corvelaneApp } = window;
    const panel = held.current;
    const check = () => void refresh().catch(console.error);
    let workspaces: DesktopAppState['workspaces'] = [];
    let isRunning = false;
    const stops = [
      legalApp?.onGraphActivationChanged((pushed) => {
        panel.newest++;
        show(pushed);
      }),
      legalApp?.onAccountChanged(({ ownerChanged }) => {
        if (!ownerChanged) return;
        panel.owner = '';
        setStatus(undefined);
        setBusy(undefined);
        check();
      }),
      // Every word of an agent comes as a new state; what runs can only have changed with the list of projects.
      corvelaneApp?.onStateChanged((state) => {
        if (state.workspaces === workspaces) return;
        workspaces = state.workspaces;
        const runs = workspaces.some(({ sessions }) => sessions.some((session) => session.status === 'running'));
        if (runs === isRunning) return;
        isRunning = runs;
        check();
      }),
    ];
    window.addEventListener('focus', check);
    check();
    return () => {
      for (const stop of stops) stop?.();
      window.removeEventListener('focus', check);
      panel.newest++;
      panel.owner = '';
    };
  }, [refresh]);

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
        const answer = await window.legalApp!.enableCaseGraph();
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
      await window.legalApp!.restartForGraphActivation();
    } catch (problem) {
      if (isAbandoned()) return;
      setError(failureMessage(problem));
      setBusy(undefined);
    }
  };

  return { status, isEnabled, error: error || failure, busy, enable, refresh };
}

import { useEffect, useState } from 'react';
import type { UpdateAction, UpdateState } from '../../common/services.ts';
import { useRequests } from './app-state.tsx';

/** The state of updates as the main process tells it, and what the user can do about them. */
export function useUpdates() {
  const { app } = useRequests();
  const [state, setState] = useState<UpdateState>();
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    let wasPushed = false;
    let isOver = false;
    const stop = app.onUpdateState((pushed) => {
      wasPushed = true;
      setState(pushed);
    });
    app.getUpdateState().then(
      // A push tells how it is now; the answer may be older.
      (answer) => !wasPushed && !isOver && setState(answer),
      () => !isOver && setFailed(true),
    );
    return () => {
      isOver = true;
      stop();
    };
  }, [app]);

  const act = (action: UpdateAction) => {
    setFailed(false);
    // The checkbox follows the click; the new state is pushed.
    if (action === 'enable' || action === 'disable')
      setState((held) => held && { ...held, automatic: action === 'enable' });
    app.updateAction(action).catch(() => setFailed(true));
  };
  return { state, act, failed };
}

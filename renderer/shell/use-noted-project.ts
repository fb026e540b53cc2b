import { useEffect } from 'react';
import { openingOfProject } from '../../common/openings.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import { whenSeen } from '../ui/when-seen.ts';

/** A project is looked through as soon as it is shown. Should that stop the program, the next start leaves it out. */
export function useNotedProject(workspaceId: string | undefined): void {
  const { app } = useRequests();
  useEffect(() => {
    if (workspaceId === undefined) return;
    const opening = openingOfProject(workspaceId);
    app.beginOpening(opening, true).catch(reportRequest);
    const end = () => void app.endOpening(opening).catch(reportRequest);
    const stop = whenSeen(end);
    return () => {
      stop();
      end();
    };
  }, [app, workspaceId]);
}

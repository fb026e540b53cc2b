import { useEffect } from 'react';
import type { AppView, WorkspaceRecord } from '../../common/state.ts';
import type { NewThreadController } from '../conversation/new-thread/use-new-thread-controller.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';

interface ProjectsToBeginOptions {
  view: AppView;
  selectedWorkspace: WorkspaceRecord | undefined;
  hasThread: boolean;
  newThread: NewThreadController;
}

/** A project that was just opened, or has no thread yet, goes straight to writing the first one. */
export function useProjectsToBegin({ view, selectedWorkspace, hasThread, newThread }: ProjectsToBeginOptions): void {
  const { app } = useRequests();
  const takePicked = useStableCallback((id: string) => {
    if (view === 'new-thread') {
      newThread.selectWorkspace(id);
      newThread.composerRef.current?.focus();
    } else newThread.resetSurface();
    newThread.setPendingWorkspaceId(id);
  });
  useEffect(() => app.onWorkspacePicked(takePicked), [app, takePicked]);

  const emptyProjectId =
    view === 'threads' && !hasThread && selectedWorkspace?.kind === 'primary' ? selectedWorkspace.id : undefined;
  const openEmpty = useStableCallback((id: string) => {
    newThread.openSurface(id).catch(reportRequest);
  });
  // Once: whoever leaves the new thread sees the empty project.
  useEffect(() => {
    if (emptyProjectId) openEmpty(emptyProjectId);
  }, [emptyProjectId, openEmpty]);
}

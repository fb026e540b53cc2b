import { useEffect, useRef, useState } from 'react';
import type { ChangedFilesResult } from '../../common/services.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import type { FileWorkbenchContext } from '../ui/changed-files.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** What lies in each folder and what has changed there, by the workspace's id. One without an answer is missing. */
export interface WorkbenchFiles {
  files: ReadonlyMap<string, readonly string[]>;
  changes: ReadonlyMap<string, ChangedFilesResult>;
}

const nothing: WorkbenchFiles = { files: new Map(), changes: new Map() };

/** Read when the folders or the thread are others, and when a run has ended. `onRead` is told all that was read. */
export function useWorkbenchFiles(
  contexts: readonly FileWorkbenchContext[],
  sessionId: string,
  isRunning: boolean,
  onRead: (read: WorkbenchFiles) => void,
) {
  const { app } = useRequests();
  const [read, setRead] = useState(nothing);
  const [isBusy, setBusy] = useState(false);
  const newest = useRef(0);
  const ids = contexts.map(({ workspace }) => workspace.id);

  // What it does with them stands on what the user has done meanwhile.
  const tell = useStableCallback(onRead);
  const refresh = useStableCallback(async (force?: boolean) => {
    const own = ++newest.current;
    const take = <Part extends Partial<WorkbenchFiles>>(part: Part) => {
      if (own === newest.current) setRead((held) => ({ ...held, ...part }));
      return part;
    };
    setBusy(true);
    try {
      // The changes are shown at once: a list of all files takes longer to travel.
      const [{ changes }, { files }] = await Promise.all([
        ofEach(ids, (id) => app.getChangedFiles(id)).then((answers) => take({ changes: answers })),
        ofEach(ids, (id) => app.listWorkspaceFiles(id, { force: force ?? false })).then((answers) =>
          take({ files: answers }),
        ),
      ]);
      if (own === newest.current) tell({ changes, files });
    } finally {
      if (own === newest.current) setBusy(false);
    }
  });

  const scopes = JSON.stringify([sessionId, ids]);
  useEffect(() => void refresh().catch(reportRequest), [scopes, refresh]);
  const wasRunning = useRef(isRunning);
  useEffect(() => {
    if (wasRunning.current && !isRunning) refresh().catch(reportRequest);
    wasRunning.current = isRunning;
  }, [isRunning, refresh]);

  return { ...read, isBusy, refresh };
}

async function ofEach<Answer>(ids: readonly string[], ask: (id: string) => Promise<Answer>) {
  return new Map(await Promise.all(ids.map(async (id) => [id, await ask(id)] as const)));
}

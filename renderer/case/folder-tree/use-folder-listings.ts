import { useCallback, useEffect, useRef, useState } from 'react';
import type { WorkspaceDirectoryEntry } from '../../../common/workspace-files.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';

interface FolderListing {
  entries?: readonly WorkspaceDirectoryEntry[];
  /** Why the last attempt failed; what was listed before stays. */
  error?: string;
}

/** By folder, in the order in which the folders were first listed. */
export type Listings = ReadonlyMap<string, FolderListing>;

interface FolderListingsOptions {
  workspaceId: string;
  expanded: readonly string[];
  /** Nothing is listed for a tree that nobody sees. */
  isShown: boolean;
  /** Another one means that the folder may have changed. */
  refreshKey: unknown;
}

/** The project folder as far as it is open: each folder is listed when it is needed, and again when it may have changed. */
export function useFolderListings({ workspaceId, expanded, isShown, refreshKey }: FolderListingsOptions) {
  const { app } = useRequests();
  const [listings, setListings] = useState<Listings>(() => new Map());
  // By folder: only its latest request counts.
  const [requests] = useState(() => new Map<string, symbol>());
  const refreshedFor = useRef(refreshKey);

  const list = useCallback(
    (folder: string) => {
      const request = Symbol(folder);
      requests.set(folder, request);
      const settle = (answer: FolderListing) => {
        if (requests.get(folder) !== request) return;
        requests.delete(folder);
        setListings((held) => withListing(held, folder, answer));
      };
      app.listWorkspaceDirectory(workspaceId, folder).then(
        (entries) => settle({ entries }),
        (failure: unknown) => settle({ error: failureMessage(failure) }),
      );
    },
    [app, requests, workspaceId],
  );

  const refresh = useStableCallback((folders: readonly string[] = expanded) => ['', ...folders].forEach(list));

  useEffect(() => () => requests.clear(), [requests]);

  useEffect(() => {
    if (!isShown) return;
    for (const folder of ['', ...expanded]) {
      const held = listings.get(folder);
      if (!held?.entries && !held?.error && !requests.has(folder)) list(folder);
    }
  }, [expanded, isShown, list, listings, requests]);

  useEffect(() => {
    if (!isShown || refreshedFor.current === refreshKey) return;
    // A running import changes the case many times a second.
    const timer = setTimeout(() => {
      refreshedFor.current = refreshKey;
      refresh();
    }, 120);
    return () => clearTimeout(timer);
  }, [isShown, refresh, refreshKey]);

  useEffect(() => {
    if (!isShown) return;
    const refreshAll = () => refresh();
    window.addEventListener('focus', refreshAll);
    return () => window.removeEventListener('focus', refreshAll);
  }, [isShown, refresh]);

  return {
    /** A folder that is to be shown and isn't in it is being listed. */
    listings,
    refresh,
    retry: (folder: string) => {
      setListings((held) => withListing(held, folder, {}));
      list(folder);
    },
    /**
     * Something lies elsewhere now: what was asked before is void, and all folders, as they are called now, are listed
     * anew. What is on the screen stays until then, or the tree would lose its place.
     */
    restart: useStableCallback((folders: readonly string[]) => {
      requests.clear();
      setListings((held) => new Map([...held].filter(([folder]) => folder === '' || folders.includes(folder))));
      if (isShown) refresh(folders);
      else refreshedFor.current = requests;
    }),
  };
}

function withListing(held: Listings, folder: string, next: FolderListing): Listings {
  const before = held.get(folder);
  const entries = sameEntries(before?.entries, next.entries) ? before?.entries : (next.entries ?? before?.entries);
  const changed = new Map(held);
  if (!before?.entries) changed.delete(folder);
  return changed.set(folder, { ...next, ...(entries && { entries }) });
}

function sameEntries(
  held: readonly WorkspaceDirectoryEntry[] | undefined,
  next: readonly WorkspaceDirectoryEntry[] | undefined,
): boolean {
  return (
    held?.length === next?.length &&
    held?.every(({ path, kind }, index) => path === next?.[index]?.path && kind === next[index].kind) === true
  );
}

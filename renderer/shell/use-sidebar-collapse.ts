/*
 * Keeps what is folded in the sidebar in page storage and mirrors it in React state. A change
 * reads storage again, lays a partial update over it, and writes the whole record back. A storage
 * event from another window replaces the held state. The ref carries the newest value between
 * renders, so the operations need no state as a dependency and stay the same for the life of the
 * hook.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { isRecord } from '../../common/read-json.ts';
import { readStoredRecord, writeStorage } from '../ui/page-storage.ts';

/** True means collapsed. */
interface SidebarCollapseState {
  workspaces: Readonly<Record<string, boolean>>;
  pinned: boolean;
  /** The list of projects. */
  cases: boolean;
  recent: boolean;
}

const STORAGE_KEY = 'corvelane:sidebar-collapse:v1';

export const emptyState: SidebarCollapseState = { workspaces: {}, pinned: false, cases: false, recent: false };

function readState(fallback: SidebarCollapseState = emptyState): SidebarCollapseState {
  const stored = readStoredRecord(STORAGE_KEY);
  // At the start the fallback is the empty state. During a change it is the held state, so toggles
  // go on from what is shown when storage has no record.
  if (!stored) return fallback;
  const workspaces = isRecord(stored['workspaces']) ? stored['workspaces'] : {};
  // Only real booleans count. A workspace stored as "yes" is dropped, and a section is collapsed
  // for true alone.
  return {
    workspaces: Object.fromEntries(
      Object.entries(workspaces).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean'),
    ),
    pinned: stored['pinned'] === true,
    cases: stored['cases'] === true,
    recent: stored['recent'] === true,
  };
}

/** What the user has folded away in the sidebar. All windows share it. */
export function useSidebarCollapse() {
  const [state, setState] = useState(readState);
  const known = useRef(state);

  useEffect(() => {
    const follow = (event: StorageEvent) => {
      // Without a key everything was cleared.
      if (event.key !== STORAGE_KEY && event.key !== null) return;
      known.current = readState();
      setState(known.current);
    };
    window.addEventListener('storage', follow);
    return () => window.removeEventListener('storage', follow);
  }, []);

  const operations = useMemo(() => {
    const change = (update: (state: SidebarCollapseState) => Partial<SidebarCollapseState>) => {
      // Another window may have written since.
      const stored = readState(known.current);
      known.current = { ...stored, ...update(stored) };
      setState(known.current);
      writeStorage(STORAGE_KEY, JSON.stringify(known.current));
    };
    // A workspace without an entry counts as expanded, so its first toggle stores true. The spread
    // is needed because an update replaces the whole map.
    const setWorkspace = (id: string, next: (collapsed: boolean) => boolean) =>
      change(({ workspaces }) => ({ workspaces: { ...workspaces, [id]: next(workspaces[id] ?? false) } }));
    return {
      toggleWorkspace: (id: string) => setWorkspace(id, (collapsed) => !collapsed),
      expandWorkspace: (id: string) => setWorkspace(id, () => false),
      togglePinned: () => change(({ pinned }) => ({ pinned: !pinned })),
      toggleCases: () => change(({ cases }) => ({ cases: !cases })),
      toggleRecent: () => change(({ recent }) => ({ recent: !recent })),
    };
  }, []);

  return useMemo(() => ({ ...state, ...operations }), [state, operations]);
}

/*
 * Stores under one key, for each workspace, whether the tree is collapsed and on which side the
 * assistant is docked. The hook holds the whole record and shows the entry of the given workspace.
 * An update merges storage, the held record and the change, then writes and holds the result; a
 * storage event loads what another window wrote.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { isRecord } from '../../common/read-json.ts';
import { readStoredRecord, writeStorage } from '../ui/page-storage.ts';

export type DockSide = 'left' | 'right';

/** By workspace; fields that this version does not know are kept. */
type WorkbenchPanelPreferences = Readonly<Record<string, unknown>>;

export const key = 'corvelane:workbench-panels:v1';

const readPreferences = (): WorkbenchPanelPreferences => readStoredRecord(key) ?? {};

/** How the user arranged the workbench of this workspace. */
export function useWorkbenchPanels(workspaceId: string) {
  const [preferences, setPreferences] = useState(readPreferences);
  const held = useRef(preferences);
  const entry = entryOf(preferences, workspaceId);

  const hold = useCallback((next: WorkbenchPanelPreferences) => {
    held.current = next;
    setPreferences(next);
  }, []);

  useEffect(() => {
    const follow = (event: StorageEvent) => {
      if (event.key === key) hold(readPreferences());
    };
    window.addEventListener('storage', follow);
    return () => window.removeEventListener('storage', follow);
  }, [hold]);

  const update = useCallback(
    (change: (entry: Readonly<Record<string, unknown>>) => object) => {
      if (!workspaceId) return;
      // Storage wins over the held copy for each workspace, so entries written by another window
      // survive. The held copy fills in what storage lacks.
      const latest = { ...held.current, ...readPreferences() };
      // The change starts from the held entry, which is what the user sees. With the tree shown
      // here, a toggle stores true even if another window has just stored true.
      const next = {
        ...latest,
        [workspaceId]: { ...entryOf(latest, workspaceId), ...change(entryOf(held.current, workspaceId)) },
      };
      writeStorage(key, JSON.stringify(next));
      hold(next);
    },
    [hold, workspaceId],
  );

  return {
    treeCollapsed: entry['treeCollapsed'] === true,
    assistantDock: (entry['assistantDock'] === 'left' ? 'left' : 'right') as DockSide,
    toggleTree: useCallback(() => update((before) => ({ treeCollapsed: before['treeCollapsed'] !== true })), [update]),
    setAssistantDock: useCallback((assistantDock: DockSide) => update(() => ({ assistantDock })), [update]),
  };
}

function entryOf(preferences: WorkbenchPanelPreferences, workspaceId: string): Readonly<Record<string, unknown>> {
  const entry = preferences[workspaceId];
  return isRecord(entry) ? entry : {};
}

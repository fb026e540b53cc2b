import type { FileHistoryEntry, OrganizationChange, OrganizationTask } from '../../../../common/case.ts';
import type { FileManifestEntry } from './checkpoints.ts';

/** What `file-history.json` holds. Like all records it is replaced and never changed in place. */
export interface FileHistoryState {
  schemaVersion: 1;
  /** The files at the last checkpoint. */
  manifest: readonly FileManifestEntry[];
  entries: readonly FileHistoryEntry[];
  tasks: readonly OrganizationTask[];
  receipts: readonly OrganizationReceipt[];
  /** The commit of the last checkpoint. */
  head?: string;
  /** When the commits before were found missing. */
  breaks?: readonly string[];
}

/** One accepted call to organise files, so that a repeated one does nothing. */
export interface OrganizationReceipt {
  commandId: string;
  signature: string;
  taskId: string;
}

export function emptyState(): FileHistoryState {
  return { schemaVersion: 1, manifest: [], entries: [], tasks: [], receipts: [] };
}

export function changeTask(
  state: FileHistoryState,
  taskId: string,
  change: (task: OrganizationTask) => OrganizationTask,
): FileHistoryState {
  return { ...state, tasks: state.tasks.map((task) => (task.id === taskId ? change(task) : task)) };
}

export function changeMove(
  state: FileHistoryState,
  moveId: string,
  changes: Partial<OrganizationChange>,
): FileHistoryState {
  const hasMove = (task: OrganizationTask) => task.changes.some(({ id }) => id === moveId);
  const tasks = state.tasks.map((task) => {
    if (!hasMove(task)) return task;
    return { ...task, changes: task.changes.map((move) => (move.id === moveId ? { ...move, ...changes } : move)) };
  });
  return { ...state, tasks };
}

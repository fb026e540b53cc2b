import { parseJson } from '../../common/read-json.ts';
import type { ChangedFileEntry, ChangedFilesResult } from '../../common/services.ts';
import type { WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import { readStorage, removeStorage, writeStorage } from './page-storage.ts';

/** One of the folders whose changes are shown together. */
export type FileWorkbenchContext = { workspace: WorkspaceRecord } & (
  | { role: 'thread' | 'workspace' }
  | { role: 'worktree'; worktree: WorktreeRecord }
);

export interface WorkbenchChangedFile extends ChangedFileEntry {
  workspaceId: string;
  workspaceName: string;
  branchName: string | undefined;
}

/** Each workspace appears once; the first role it is found in wins. */
export function buildFileWorkbenchContexts(
  workspaces: readonly WorkspaceRecord[],
  selected: WorkspaceRecord | undefined,
  root: WorkspaceRecord | undefined,
  worktrees: readonly WorktreeRecord[],
): readonly FileWorkbenchContext[] {
  if (!selected) return [];
  const contexts = new Map<string, FileWorkbenchContext>([[selected.id, { role: 'thread', workspace: selected }]]);
  if (root && !contexts.has(root.id)) contexts.set(root.id, { role: 'workspace', workspace: root });
  for (const worktree of worktrees) {
    const workspace = workspaces.find((one) => one.id === worktree.linkedWorkspaceId);
    if (workspace && !contexts.has(workspace.id)) {
      contexts.set(workspace.id, { role: 'worktree', workspace, worktree });
    }
  }
  return [...contexts.values()];
}

/** A project and its copies are trusted together. */
export function isUntrusted(result: ChangedFilesResult | undefined): boolean {
  return result?.state === 'unavailable' && result.error.code === 'git-needs-trust';
}

export function toWorkbenchChangedFile(context: FileWorkbenchContext, entry: ChangedFileEntry): WorkbenchChangedFile {
  const { id, name } = context.workspace;
  return { ...entry, workspaceId: id, workspaceName: name, branchName: branchOf(context) };
}

/** In quotes, with everything escaped that a reader could take for something else. */
export function formatPathForDisplay(path: string): string {
  return JSON.stringify(path);
}

export function contextLabel(context: FileWorkbenchContext): string {
  if (context.role === 'thread') return 'Current conversation';
  return (context.role === 'worktree' && branchOf(context)) || context.workspace.name;
}

export function buildSubtitle(context: FileWorkbenchContext | undefined): string {
  if (!context) return 'No workspace selected';
  if (context.role !== 'worktree') return context.workspace.path;
  return `Worktree ${context.worktree.branchName ?? context.workspace.name}`;
}

function branchOf(context: FileWorkbenchContext): string | undefined {
  return (context.role === 'worktree' && context.worktree.branchName) || context.workspace.branchName;
}

// ---- Files that the lawyer has marked as reviewed, kept for each thread ----

const KEY_PREFIX = 'corvelane:reviewed-files:v1';

function reviewedFilesKey(workspaceId: string, sessionId: string): string {
  return `${KEY_PREFIX}:${workspaceId}:${sessionId}`;
}

export function readReviewed(workspaceId: string, sessionId: string): ReadonlySet<string> {
  const stored = parseJson(readStorage(reviewedFilesKey(workspaceId, sessionId)));
  return new Set(Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []);
}

export function saveReviewed(workspaceId: string, sessionId: string, reviewed: ReadonlySet<string>): void {
  const key = reviewedFilesKey(workspaceId, sessionId);
  if (reviewed.size === 0) removeStorage(key);
  // Code-unit order: the same marks make the same text wherever they are saved.
  else writeStorage(key, JSON.stringify([...reviewed].toSorted((left, right) => (left < right ? -1 : 1))));
}

export function reviewedFileKey(workspaceId: string, path: string): string {
  return JSON.stringify([workspaceId, path]);
}

/** Without the marks of files that have not changed any more. Of a folder that can't be read now, all are kept. */
export function keepReviewed(
  reviewed: ReadonlySet<string>,
  changes: ReadonlyMap<string, ChangedFilesResult>,
): ReadonlySet<string> {
  const changed = new Set(
    [...changes].flatMap(([id, result]) =>
      result.state === 'available' ? result.files.map(({ path }) => reviewedFileKey(id, path)) : [],
    ),
  );
  const isUnavailable = (key: string) =>
    changes.get(workspaceIdFromReviewedFileKey(key) ?? '')?.state === 'unavailable';
  return new Set([...reviewed].filter((key) => changed.has(key) || isUnavailable(key)));
}

function workspaceIdFromReviewedFileKey(key: string): string | undefined {
  const parts = parseJson(key);
  return Array.isArray(parts) && parts.length === 2 && typeof parts[0] === 'string' ? parts[0] : undefined;
}

import { sessionKey, type DesktopAppState, type SessionRecord, type WorkspaceRecord } from '../../common/state.ts';
import { orphanWorktrees } from '../../common/workspace-family.ts';

interface ThreadEnvironment {
  kind: 'local' | 'worktree';
  label: string;
  branchName?: string;
  /** A worktree that is on no branch. */
  detached?: boolean;
}

/** One thread as the sidebar shows it. */
export interface ThreadEntry {
  workspaceId: string;
  session: SessionRecord;
  environment: ThreadEnvironment;
  /** Where the thread lives, for lists that mix projects. */
  contextLabel: string;
}

/** One project of the sidebar. */
export interface ThreadGroup {
  rootWorkspace: WorkspaceRecord;
  pinnedThreads: readonly ThreadEntry[];
  threads: readonly ThreadEntry[];
  archivedThreads: readonly ThreadEntry[];
}

/** What the page shows, as far as a list has to know it. */
export interface Selection {
  selectedWorkspace: WorkspaceRecord | undefined;
  /** Undefined while a new thread is being written. */
  selectedSession: SessionRecord | undefined;
}

export function isSelected(
  { workspaceId, session }: ThreadEntry,
  { selectedWorkspace, selectedSession }: Selection,
): boolean {
  return workspaceId === selectedWorkspace?.id && session.id === selectedSession?.id;
}

/** The same text as the main process's key of a session. */
export function sessionThreadKey(entry: { workspaceId: string; session: Pick<SessionRecord, 'id'> }): string {
  return sessionKey({ workspaceId: entry.workspaceId, sessionId: entry.session.id });
}

export function buildThreadGroups(
  state: Pick<DesktopAppState, 'workspaces' | 'worktreesByWorkspace' | 'workspaceOrder'>,
): ThreadGroup[] {
  const workspaceById = new Map(state.workspaces.map((workspace) => [workspace.id, workspace]));
  const position = new Map(state.workspaceOrder.map((id, index) => [id, index]));
  // Projects that the user never ordered, such as new ones, stand at the top.
  const place = (workspace: WorkspaceRecord) => position.get(workspace.id) ?? -1;
  const roots = state.workspaces
    .filter((workspace) => workspace.kind === 'primary')
    .toSorted((left, right) => place(left) - place(right));
  return [
    ...roots.map((root) => buildRootGroup(state, workspaceById, root)),
    ...orphanWorktrees(state.workspaces).map(buildOrphanGroup),
  ];
}

function buildRootGroup(
  state: Pick<DesktopAppState, 'worktreesByWorkspace'>,
  workspaceById: ReadonlyMap<string, WorkspaceRecord>,
  root: WorkspaceRecord,
): ThreadGroup {
  const worktrees = state.worktreesByWorkspace[root.id] ?? [];
  const known = worktrees.length === 0 ? groupWithoutWorktrees.get(root) : undefined;
  if (known) return known;
  const entries = root.sessions.map((session) => threadEntry(root.id, session, localEnvironment, root.name));
  for (const worktree of worktrees) {
    const linked = worktree.linkedWorkspaceId && workspaceById.get(worktree.linkedWorkspaceId);
    if (!linked) continue;
    const environment = worktreeEnvironment(worktree.name, worktree.branchName);
    for (const session of linked.sessions) {
      entries.push(threadEntry(linked.id, session, environment, `${root.name} / ${worktree.name}`));
    }
  }
  const group = partitionThreads(root, entries.toSorted(newestFirst));
  if (worktrees.length === 0) groupWithoutWorktrees.set(root, group);
  return group;
}

/** The group of a worktree whose project is not open. */
function buildOrphanGroup(workspace: WorkspaceRecord): ThreadGroup {
  const environment = worktreeEnvironment(workspace.name, workspace.branchName);
  return partitionThreads(
    workspace,
    workspace.sessions.map((session) => threadEntry(workspace.id, session, environment, workspace.name)),
  );
}

function partitionThreads(rootWorkspace: WorkspaceRecord, entries: readonly ThreadEntry[]): ThreadGroup {
  const open = entries.filter(({ session }) => !session.archivedAt);
  return unchangedGroup({
    rootWorkspace,
    pinnedThreads: open.filter(({ session }) => session.pinnedAt),
    threads: open.filter(({ session }) => !session.pinnedAt),
    archivedThreads: entries.filter(({ session }) => session.archivedAt),
  });
}

export function comparePinnedThreads(
  left: ThreadEntry,
  right: ThreadEntry,
  pinnedOrder: readonly string[] = [],
): number {
  const place = (entry: ThreadEntry) => {
    const index = pinnedOrder.indexOf(sessionThreadKey(entry));
    return index < 0 ? pinnedOrder.length : index;
  };
  return (
    place(left) - place(right) ||
    (right.session.pinnedAt ?? '').localeCompare(left.session.pinnedAt ?? '') ||
    newestFirst(left, right)
  );
}

type HasSession = Pick<ThreadEntry, 'session'>;

export function newestFirst({ session: left }: HasSession, { session: right }: HasSession): number {
  if (left.updatedAt !== right.updatedAt) return left.updatedAt < right.updatedAt ? 1 : -1;
  return left.title.localeCompare(right.title);
}

const localEnvironment: ThreadEnvironment = { kind: 'local', label: 'Main folder' };

function worktreeEnvironment(label: string, branchName: string | undefined): ThreadEnvironment {
  return { kind: 'worktree', label, ...(branchName ? { branchName } : { detached: true }) };
}

// A row is drawn again when its entry is another object. So an entry that would say the same as before is the one from
// before, and likewise a group.

const entryOfSession = new WeakMap<SessionRecord, ThreadEntry>();
const groupOfWorkspace = new WeakMap<WorkspaceRecord, ThreadGroup>();
/** These say all of their workspace, so the same record needs no look at its threads. */
const groupWithoutWorktrees = new WeakMap<WorkspaceRecord, ThreadGroup>();

function threadEntry(
  workspaceId: string,
  session: SessionRecord,
  environment: ThreadEnvironment,
  contextLabel: string,
): ThreadEntry {
  const before = entryOfSession.get(session);
  if (
    before?.workspaceId === workspaceId &&
    before.contextLabel === contextLabel &&
    before.environment.kind === environment.kind &&
    before.environment.label === environment.label &&
    before.environment.branchName === environment.branchName
  ) {
    return before;
  }
  const entry = { workspaceId, session, environment, contextLabel };
  entryOfSession.set(session, entry);
  return entry;
}

function unchangedGroup(group: ThreadGroup): ThreadGroup {
  const before = groupOfWorkspace.get(group.rootWorkspace);
  if (before && lists.every((list) => sameMembers(before[list], group[list]))) return before;
  groupOfWorkspace.set(group.rootWorkspace, group);
  return group;
}

const lists = ['pinnedThreads', 'threads', 'archivedThreads'] as const;

export function sameMembers(left: readonly unknown[], right: readonly unknown[]): boolean {
  return left.length === right.length && left.every((member, index) => member === right[index]);
}

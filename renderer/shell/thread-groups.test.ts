/*
 * Tests how workspaces and worktrees are gathered into project groups, how pinned threads are
 * sorted and how the selected workspace finds its project. One shared state serves three of the
 * four tests; they copy it where they need a change, so they don't depend on their order.
 */
import { expect, test } from 'vitest';
import type { DesktopAppState, WorktreeRecord } from '../../common/state.ts';
import { session, workspace } from '../testing/sample-cases.ts';
import { buildThreadGroups, comparePinnedThreads, type ThreadEntry } from './thread-groups.ts';
import { deriveWorkspaceContext } from '../ui/workspace-context.ts';

const hour = 3_600_000;
const worktree = (linkedWorkspaceId: string, more: Partial<WorktreeRecord> = {}): WorktreeRecord => ({
  id: `tree-${linkedWorkspaceId}`,
  rootWorkspaceId: 'a',
  linkedWorkspaceId,
  name: 'draft',
  path: '/draft',
  status: 'ready',
  updatedAt: '',
  ...more,
});
const linked = { kind: 'worktree', rootWorkspaceId: 'a' } as const;
/**
 * Project a has one linked worktree, a2, and a record for a workspace that isn't there. The
 * workspace unlinked names a as its root but has no record, and the root of orphan is absent.
 */
const state: Pick<DesktopAppState, 'workspaces' | 'worktreesByWorkspace' | 'workspaceOrder' | 'selectedWorkspaceId'> = {
  workspaces: [
    workspace('a', 'A', [
      session('old', 'Old', 9 * hour),
      session('pinned', 'Pinned', hour, { pinnedAt: '2026-01-01' }),
      session('gone', 'Gone', hour, { pinnedAt: '2026-01-01', archivedAt: '2026-01-02' }),
    ]),
    workspace('b', 'B', []),
    workspace('c', 'C', []),
    workspace('a2', 'A2', [session('new', 'New', 2 * hour)], linked),
    workspace('unlinked', 'Unlinked', [session('lost', 'Lost', hour)], linked),
    workspace('orphan', 'Orphan', [session('z', 'Z', 5 * hour), session('y', 'Y', hour)], {
      kind: 'worktree',
      rootWorkspaceId: 'closed',
    }),
  ],
  worktreesByWorkspace: { a: [worktree('a2'), worktree('missing')] },
  workspaceOrder: ['c', 'a2', 'a'],
  selectedWorkspaceId: 'a2',
};
const titles = (entries: readonly ThreadEntry[]) => entries.map((entry) => entry.session.title);

test('projects that were never ordered come first, worktrees without their project last', () => {
  const groups = buildThreadGroups(state);
  // b is missing from workspaceOrder and leads; c and a follow in the saved order. Neither a2 nor
  // unlinked forms a group.
  expect(groups.map((group) => group.rootWorkspace.id)).toEqual(['b', 'c', 'a', 'orphan']);
  const [project, orphan] = [groups[2]!, groups[3]!];
  // The third argument of session is an age, so New at 2 hours precedes Old at 9, although it
  // comes from the worktree.
  expect(titles(project.threads)).toEqual(['New', 'Old']);
  expect(project.threads[0]).toMatchObject({
    workspaceId: 'a2',
    contextLabel: 'A / draft',
    environment: { kind: 'worktree', detached: true },
  });
  expect([titles(project.pinnedThreads), titles(project.archivedThreads)]).toEqual([['Pinned'], ['Gone']]);
  expect(titles(orphan.threads)).toEqual(['Z', 'Y']);
});

test('only what changed is another object', () => {
  const before = buildThreadGroups(state);
  const [first, ...others] = state.workspaces;
  const renamed = { ...first!.sessions[0]!, title: 'Older' };
  const after = buildThreadGroups({
    ...state,
    workspaces: [{ ...first!, sessions: [renamed, ...first!.sessions.slice(1)] }, ...others],
  });
  // Only a, third in the list, holds the renamed thread. Within it the entry of New is kept and
  // that of Old replaced, which lets unchanged rows skip drawing.
  expect(after.map((group, index) => group === before[index])).toEqual([true, true, false, true]);
  expect(after[2]!.threads.map((entry, index) => entry === before[2]!.threads[index])).toEqual([true, false]);
});

test('pinned threads keep the order they were given, newer pins follow', () => {
  const [first, second, third] = ['1', '2', '3'].map((id): ThreadEntry => ({
    workspaceId: 'a',
    session: session(id, id, 0, { pinnedAt: `2026-01-0${id}` }),
    environment: { kind: 'local', label: 'Main folder' },
    contextLabel: 'A',
  }));
  const sorted = [first!, second!, third!].toSorted((left, right) => comparePinnedThreads(left, right, ['a:1']));
  // Only 1 has a saved place and leads. The others go by pin date, the newest first: 3 before 2.
  expect(titles(sorted)).toEqual(['1', '3', '2']);
});

test('the selected worktree stands in the repository of its project', () => {
  const context = deriveWorkspaceContext(state);
  expect(context.rootWorkspace?.id).toBe('a');
  expect(context.activeWorktrees).toHaveLength(2);
  // These follow the order of the workspaces, not workspaceOrder.
  expect(context.rootWorkspaceOptions.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'orphan']);
  expect(context.visibleWorkspaces.map(({ id }) => id)).toEqual(['a', 'b', 'c', 'orphan']);
  // An unknown id falls back to the first workspace.
  expect(deriveWorkspaceContext({ ...state, selectedWorkspaceId: 'nothing' }).selectedWorkspace?.id).toBe('a');
});

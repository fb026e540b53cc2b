/*
 * Checks how stored catalog entries and transcripts become what the sidebar shows: which of
 * several linked checkouts is the project, where worktrees are listed, the preview line, the mark
 * for news and the order of pins. The small factories fill in neutral defaults, so each case
 * states only the fields that decide it.
 */
import { expect, test } from 'vitest';
import type { TranscriptItem } from '../../common/transcript.ts';
import type { CatalogWorkspace, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { reconcilePinnedSessionOrder } from './pinned-order.ts';
import { hasUnseenSessionUpdate, previewFromTranscript } from './session-records.ts';
import { buildWorktreeRecords, resolveWorkspaceRoots } from './workspace-records.ts';

/**
 * Without changes, workspaces tie on the opening time and have no `sortOrder`, so each row below
 * can test one rule while the earlier ones stay undecided.
 */
const workspace = (workspaceId: string, changes: Partial<CatalogWorkspace> = {}): CatalogWorkspace => ({
  workspaceId,
  path: `/${workspaceId}`,
  displayName: workspaceId,
  lastOpenedAt: '2026-01-01T00:00:00.000Z',
  ...changes,
});
/**
 * The id joins owner and path, so the same folder listed by two owners gives two distinct entries.
 */
const linked = (owner: string, path: string, updatedAt = '2026-01-01'): WorktreeCatalogEntry => ({
  worktreeId: `${owner}${path}`,
  workspaceId: owner,
  path,
  displayName: path,
  kind: 'linked',
  status: 'ready',
  createdAt: updatedAt,
  updatedAt,
});

test.each([
  ['the first in the user’s order', [workspace('a', { sortOrder: 2 }), workspace('b', { sortOrder: 1 })], 'b'],
  ['the one opened longest ago', [workspace('a'), workspace('b', { lastOpenedAt: '2025-01-01' })], 'b'],
  ['the shorter path', [workspace('a', { path: '/long/path' }), workspace('b')], 'b'],
])('of two checkouts that list each other, %s is the project', (_rule, workspaces, primary) => {
  const [a, b] = workspaces.map(({ path }) => path);
  const roots = resolveWorkspaceRoots(workspaces, [linked('a', b ?? ''), linked('b', a ?? '')]);
  // A project has no root of its own; the other checkout must have one, or it would show up here
  // too.
  expect([...roots].filter(([, root]) => root === undefined)).toEqual([[primary, undefined]]);
});

test('an open worktree folder is listed under its one owner, a closed one under all', () => {
  const workspaces = [workspace('one', { sortOrder: 1 }), workspace('two', { sortOrder: 2 }), workspace('open')];
  // `/open` is the path of the workspace `open`. `two` lists it first, but `one` has the lower
  // `sortOrder` and gets it.
  const worktrees = [
    linked('two', '/open'),
    linked('one', '/open'),
    linked('one', '/closed', '2026-02-01'),
    linked('two', '/closed'),
  ];
  const records = buildWorktreeRecords(workspaces, worktrees);
  const summary = Object.entries(records).map(([owner, list]) => [
    owner,
    list.map((record) => [record.path, record.linkedWorkspaceId]),
  ]);
  expect(Object.fromEntries(summary)).toEqual({
    one: [
      ['/closed', undefined],
      ['/open', 'open'],
    ],
    two: [['/closed', undefined]],
  });
});

const item = (changes: object): TranscriptItem =>
  ({ kind: 'message', id: 'x', role: 'user', text: '', createdAt: '2026-01-01', ...changes }) as TranscriptItem;

test('the preview is what the agent said last, even nothing', () => {
  const answer = item({ role: 'assistant', text: '' });
  const summary = item({ kind: 'summary', label: 'Worked' });
  // The empty answer wins over the later user message and the summary. Without an answer, the
  // tool's label is used, not the user's text.
  expect(previewFromTranscript([item({ text: 'a' }), answer, item({ text: 'b' }), summary])).toBe('');
  expect(previewFromTranscript([item({ text: 'a' }), item({ kind: 'tool', label: 'Read x' }), summary])).toBe('Read x');
  expect(previewFromTranscript([summary])).toBeUndefined();
});

test.each([
  ['idle', undefined, false],
  ['running', '2026-01-01', false],
  ['idle', '2026-01-02', true],
  ['idle', '2026-01-03', false],
])('a session %s, viewed %s: news %s', (status, viewedAt, expected) => {
  // The newest item stands first on purpose: viewed on 2026-01-02, the session has news only if
  // the latest date counts, not the last position.
  const transcript = [item({ createdAt: '2026-01-03' }), item({ createdAt: '2026-01-01' })];
  expect(hasUnseenSessionUpdate(status, '2026-01-01', viewedAt, transcript)).toBe(expected);
});

test('pinned sessions keep the user’s order and new pins come first among the rest', () => {
  const pins = { k1: '1', k2: '2', k3: '3', k4: '4' };
  // The repeated `k2` and the unpinned `x` disappear. `k4` and `k3` aren't in the stored order, so
  // they follow, latest pin first.
  expect(reconcilePinnedSessionOrder(pins, ['k2', 'k1', 'k2', 'x'])).toEqual(['k2', 'k1', 'k4', 'k3']);
});

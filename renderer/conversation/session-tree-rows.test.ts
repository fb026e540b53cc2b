/*
 * Builds small session trees by hand, turns them into lines and compares these with the expected
 * text. One such comparison covers filtering, order, indents and wording together, so a single
 * wrong blank makes it fail. The helpers nest like the tree itself, with the children as last
 * arguments. The last test looks at depth and speed instead of wording.
 */
import { expect, test } from 'vitest';
import type { SessionTreeNode } from '../../common/session-tree.ts';
import { createTranslator } from '../ui/i18n.tsx';
import { onThisMachine } from '../testing/busy-machine.ts';
import { buildTreeRowLine, buildVisibleRows, createInitialExpandedState } from './session-tree-rows.ts';

type Entry = Partial<SessionTreeNode> & { id: string };
/**
 * A preview of undefined leaves the key out, while an empty string is kept, because the two are
 * printed differently.
 */
const entry = (kind: string, role: string, id: string, preview: string | undefined, children: SessionTreeNode[] = []) =>
  ({ id, kind, role, title: kind, ...(preview !== undefined && { preview }), children }) satisfies Entry;
const user = (id: string, preview: string | undefined, ...children: SessionTreeNode[]) =>
  entry('message', 'user', id, preview, children);
const answer = (id: string, preview: string | undefined, ...children: SessionTreeNode[]) =>
  entry('message', 'assistant', id, preview, children);
const hidden = (id: string, ...children: SessionTreeNode[]) => entry('model_change', '', id, 'x', children);

const lines = (roots: SessionTreeNode[], leafId: string, search = '', collapsed: string[] = [], language = 'en') => {
  const t = createTranslator(language);
  // Only `false` closes an entry. Ids missing from the map count as open, so it is enough to name
  // the closed ones.
  const expanded = new Map(collapsed.map((id) => [id, false]));
  return buildVisibleRows(roots, expanded, search, leafId).map((row) => buildTreeRowLine(row, leafId, t));
};

const thread = [
  user(
    'p1',
    'Review the contract',
    answer(
      'a1',
      'First answer',
      user('p2', 'Try again differently', answer('a2', 'Second answer')),
      user('p3', 'Explain the clause', answer('a3', 'Third answer', hidden('m', user('p4', 'Thanks')))),
    ),
  ),
];

test('the branch of the current entry comes first', () => {
  // p3 moves before p2 because it holds p4, and p4 follows a3 directly since m between them is
  // left out. a3 stands one level inside the branch, and p4 stays at that level as an only child.
  expect(lines(thread, 'p4')).toEqual([
    '· user: Review the contract',
    '· assistant: First answer',
    '├─ · user: Explain the clause',
    '│     · assistant: Third answer',
    '│     • user: Thanks  ← current',
    '└─   user: Try again differently',
    '        assistant: Second answer',
  ]);
  expect(lines(thread, 'a2', '', ['p3'])).toEqual([
    '· user: Review the contract',
    '· assistant: First answer',
    '├─ · user: Try again differently',
    '│     • assistant: Second answer  ← current',
    '└⊞   user: Explain the clause',
  ]);
});

test('a lawyer reads who spoke and what was done, in the language of the window', () => {
  const tool = {
    ...entry('message', 'toolResult', 't', '[case_search] {"total":1,"matches":[{"id":"b4449d42'),
    title: 'case_search',
  };
  const roots = [
    user('a', '欠款到期了吗？', { ...tool, children: [answer('b', '**已到期**，见[起诉状.docx](corvelane-file:a:b')] }),
  ];
  expect(lines(roots, 'b', '', [], 'zh-CN')).toEqual([
    '· 您：欠款到期了吗？',
    '· 通览材料',
    '• Agent：已到期，见起诉状.docx  ← 当前',
  ]);
  expect(lines(roots, 'b')[1]).toBe('· Looked through the materials');
});

test('a search opens everything and keeps what leads to a match', () => {
  // Both words must occur, in whatever case. p1, a1 and p2 stay only as the way to a2, even where
  // they were closed. p4 is filtered out, so no row is marked as lying on its path.
  expect(lines(thread, 'p4', ' SECOND  answer ', ['p2', 'a1'])).toEqual([
    '  user: Review the contract',
    '  assistant: First answer',
    '  user: Try again differently',
    '  assistant: Second answer',
  ]);
  expect(lines(thread, 'p4', 'nothing like it')).toEqual([]);
});

test('hidden entries give their place to their children, silent answers and empty previews differ', () => {
  // x, y and z move up to where h stood. Of them z is dropped, as s is below y: an answer without
  // words isn't listed.
  const roots = [hidden('h', user('x', undefined), user('y', '', answer('s', ' ')), answer('z', undefined))];
  expect(lines(roots, 'h')).toEqual(['  user: (empty)', '  user: ']);
});

test('several roots stand at the left edge, their only children one step in', () => {
  const roots = [user('a', 'A', answer('b', 'B')), user('c', 'C')];
  expect(lines(roots, 'c')).toEqual(['• user: C  ← current', '  user: A', '     assistant: B']);
});

test('a thread of 20,000 entries is listed without delay', async () => {
  let node = user('e20000', 'last');
  // Built from the innermost entry outwards, which gives a chain 20,000 deep. A function that
  // called itself for each level could run out of stack here.
  for (let index = 19_999; index > 0; index--) node = user(`e${index}`, `entry ${index}`, node);
  // The quickest of three: a busy machine may hold up any one of them.
  const times = [1, 2, 3].map(() => {
    const start = performance.now();
    expect(createInitialExpandedState([node]).size).toBe(19_999);
    expect(lines([node], 'e20000')).toHaveLength(20_000);
    return performance.now() - start;
  });
  expect(Math.min(...times)).toBeLessThan(await onThisMachine(250));
});

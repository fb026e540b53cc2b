/*
 * Runs queries against a small case with two stages and their tasks, and compares the matched ids,
 * counts, surrounding structure, page bounds and refusals. Most tests share one view, so a node
 * added to it changes the expected lists and counts of several. `ask` gives the whole answer,
 * `found` just the matched ids.
 */
import { expect, test } from 'vitest';
import type { CaseGraphQuery } from '../graph-records.ts';
import { graphAt } from './graph-at.ts';
import { queryGraphSnapshot } from './query-graph.ts';
import { change, node, relation, rentCase } from './testing/sample-graph.ts';

/**
 * 附件 lies under a task, not directly under its stage, so membership has to reach through several
 * levels. 旧 is archived and must turn up in no result or count.
 */
const view = graphAt(
  change(rentCase, [
    node('起诉', 'stage', { parentId: 'rent' }),
    node('执行', 'stage', { parentId: 'rent' }),
    node('写诉状', 'task', { parentId: '起诉', status: 'done', workCategory: 'drafting', workTags: ['急'] }),
    node('附件', 'task', { parentId: '写诉状', workCategory: '' }),
    node('申请', 'task', { parentId: '执行', body: 'Apply for Enforcement' }),
    relation('supports', '写诉状', 'rent-is-5000'),
    node('旧', 'task', { parentId: '执行' }),
    { op: 'archiveNode', nodeId: '旧' },
  ]),
);
const ask = (query: CaseGraphQuery) => queryGraphSnapshot(view, query);
const found = (query: CaseGraphQuery) => ask(query).query!.matchedNodeIds;

// Expected ids stand in the order of the graph's own list, which is why the older clause-1 and
// rent-is-5000 come before the plan.
test.each<[string, CaseGraphQuery, string[]]>([
  ['the plan, as long as nothing is looked for', {}, ['起诉', '执行', '写诉状', '附件', '申请']],
  ['not what lies in a collapsed stage', { collapsed: ['起诉'] }, ['起诉', '执行', '申请']],
  [
    'the evidence of an expanded task, down to the passage',
    { expandedEvidenceNodeIds: ['写诉状'] },
    ['clause-1', 'rent-is-5000', '起诉', '执行', '写诉状', '附件', '申请'],
  ],
  [
    'not an expanded fact that nothing expanded rests on',
    { expandedEvidenceNodeIds: ['rent-is-5000'] },
    ['clause-1', '起诉', '执行', '写诉状', '附件', '申请'],
  ],
  ['what a text finds, collapsed or not', { filters: { search: ' ENFORCEMENT ' }, collapsed: ['执行'] }, ['申请']],
  ['everything of a stage', { filters: { stageIds: ['起诉'] } }, ['起诉', '写诉状', '附件']],
  ['what has no category', { filters: { workCategories: ['unclassified'], kinds: ['task'] } }, ['附件', '申请']],
  ['any of the chosen values', { filters: { workCategories: ['急', 'x'] } }, ['写诉状']],
  ['tasks that are planned without saying so', { filters: { executionStatuses: ['planned'] } }, ['附件', '申请']],
  ['the neighbours of a node', { relatedToNodeId: 'rent-is-5000' }, ['clause-1', '写诉状']],
])('a page shows %s', (_, query, expected) => {
  expect(found(query)).toEqual(expected);
});

test('each list of values ignores its own choice and honours the others', () => {
  const { facets, stages } = ask({ filters: { kinds: ['task'], executionStatuses: ['done', 'blocked'] } }).query!;
  // Without the choice of kinds, the statuses done and blocked still apply, and 写诉状 alone has one
  // of them.
  expect(facets.kinds).toEqual([{ value: 'task', count: 1 }]);
  // Here only the choice of kinds applies, which leaves three tasks. Nothing is blocked, but a
  // chosen value stays listed with 0.
  expect(facets.executionStatuses).toEqual([
    { value: 'done', count: 1 },
    { value: 'planned', count: 2 },
    { value: 'blocked', count: 0 },
  ]);
  expect(facets.stageIds).toEqual([{ value: '起诉', count: 1, label: '起诉' }]);
  expect(facets.workCategories.map(({ value }) => value)).toEqual(['drafting', '急']);
  // The summaries of stages disregard the filters: 起诉 counts its planned task too.
  expect(stages).toEqual({
    起诉: { total: 2, statuses: { done: 1, planned: 1 }, reviewPending: 2 },
    执行: { total: 1, statuses: { planned: 1 }, reviewPending: 1 },
  });
});

test('the structure around a page comes with it', () => {
  const answer = ask({ filters: { search: '附件' } });
  // Only 附件 matches; its ancestors are added up to the stage. The case itself is left out, and
  // with it the relation from the case to 起诉.
  expect(answer.nodes.map(({ id }) => id)).toEqual(['起诉', '写诉状', '附件']);
  expect(answer.relations.map(({ from, to }) => [from, to])).toEqual([
    ['起诉', '写诉状'],
    ['写诉状', '附件'],
  ]);
  expect(answer).toMatchObject({ truncated: false, progress: view.progress });
});

test('pages are found by their place or by a node', () => {
  const many = graphAt(
    change(
      rentCase,
      Array.from({ length: 250 }, (_, index) => node(`t${index}`, 'task')),
    ),
  );
  const page = (query: CaseGraphQuery) => {
    const { offset, matchedNodeIds, total } = queryGraphSnapshot(many, query).query!;
    return [total, offset, matchedNodeIds.length];
  };
  // 250 matches make three pages of 100, so 400 falls back to the last start, 200, with 50 nodes
  // left.
  expect(page({ offset: 400 })).toEqual([250, 200, 50]);
  // An offset within the range is kept as it is, not rounded to a page.
  expect(page({ offset: 150 })).toEqual([250, 150, 100]);
  // Position 134 lies on the page that starts at 100.
  expect(page({ locateNodeId: 't134' })).toEqual([250, 100, 100]);
  // The wanted node isn't among the matches, so the offset decides.
  expect(page({ locateNodeId: 'rent', offset: 7, limit: 10 })).toEqual([250, 7, 10]);
  expect(page({ offset: 9, filters: { search: 'nothing like it' } })).toEqual([0, 0, 0]);
});

test.each<[unknown, string]>([
  [[], '办案图查询无效'],
  [{ filters: [] }, '办案图筛选无效'],
  [{ filters: { search: 'x'.repeat(2001) } }, '搜索文本无效'],
  [{ filters: { stageIds: [1] } }, '办案图筛选无效'],
  [{ filters: { kinds: ['person'] } }, '办案图筛选值无效'],
  [{ limit: 0 }, '办案图分页无效'],
  [{ limit: 101 }, '办案图分页无效'],
  [{ offset: 1.5 }, '办案图分页无效'],
  [{ collapsed: 'all' }, '办案图展开状态无效'],
  [{ relatedToNodeId: '旧' }, '关联节点不属于当前案件版本'],
])('%j is refused', (query, message) => {
  // The cast lets through shapes that the type forbids, as a caller outside the type checks could
  // send them.
  expect(() => ask(query as CaseGraphQuery)).toThrow(message);
});

/*
 * Seeds small records and reads the nodes, revisions, relations and audit that come out. The
 * records are made by replacing parts of a sample one, often with empty lists so that little
 * besides the item in question is seeded. The expected values fix rules that later saves rely on:
 * derived identifiers, the order of revisions, and which passages count as cited.
 */
import { expect, test } from 'vitest';
import type { ArtifactRecord } from '../../../../common/case.ts';
import { seedFromMatter } from './seed-from-matter.ts';
import { stableId } from './stable-id.ts';
import { documentOf, fileOf, sampleMatter, seeded, versionOf } from '../testing/sample-matter.ts';
import { agent, by, headOf, importer, lawyer } from '../../../../common/case-graph/testing/sample-graph.ts';

test('identifiers are derived as they always were', () => {
  // The identifier is written out, so another way of deriving it fails here. `citePassage` finds a
  // relation by such an identifier and would take a known citation for a new one.
  expect(stableId('abc', 'baseline:abc')).toBe('0c93204f-4d91-5272-a916-f5c3c31f616d');
});

test('the same record gives the same graph, whoever seeds it and when', () => {
  // Keeps what has to depend on the record alone. Commits and audit are left out, since their
  // identifiers come from the context.
  const own = (context: ReturnType<typeof by>) => {
    const { nodes, nodeRevisions, relations, relationRevisions } = seedFromMatter(sampleMatter(), context);
    // The first revision is that of the case, whose actor is whoever seeds, so just its data is
    // compared. The others carry the import actor.
    const [first, ...revisions] = nodeRevisions;
    const isTime = (name: string) => name === 'at' || name === 'createdAt';
    const records = [first!.data, nodes, revisions, relations, relationRevisions];
    // A replacer that returns `undefined` drops the member, here the times, which come from the
    // context where the record has none.
    return JSON.stringify(records, (name, value: unknown) => (isTime(name) ? undefined : value));
  };
  expect(own(by(lawyer, '2026-05-01T00:00:00.000Z'))).toEqual(own(by(importer)));
});

test('a file has one node with all its versions, the current one last', () => {
  // `v2` is the earliest version and the reviewed one, and below it is the current one, though it
  // stands in the middle of the list.
  const [first, second, third] = ['2026-01-02', '2026-01-01', '2026-01-03'].map((day, index) =>
    versionOf(
      { ...documentOf(`v${index + 1}`, `第${index + 1}稿`), importedAt: day },
      index === 1 ? { reviewedAt: '2026-02-01' } : {},
    ),
  );
  const documents = ['v1', 'v2', 'v3'].map((id) => documentOf(id, id));
  const versions = [first!, second!, { ...third!, deliveredAt: '2026-02-03' }];
  const state = seeded({ documents, files: [fileOf('draft', versions, { currentVersionId: 'v2' })], facts: [] });
  // The current version moves to the end and the others keep their order: `v1`, `v2`, `v3` becomes
  // `v1`, `v3`, `v2`.
  expect(state.nodeRevisions.filter(({ nodeId }) => nodeId === 'draft').map(({ id }) => id)).toEqual([
    'v1',
    'v3',
    'v2',
  ]);
  // The case is the first node, so the file is at index 1. It dates from its earliest version, not
  // from `v1`, which is written first.
  expect(state.nodes[1]).toMatchObject({
    id: 'draft',
    kind: 'material',
    currentRevisionId: 'v2',
    createdAt: '2026-01-01',
  });
  expect(headOf(state, 'draft').review).toEqual({ status: 'confirmed', legacy: true, at: '2026-02-01' });
  // Deliveries come before the baseline event and keep the day that the record gives them.
  expect(state.audit.map(({ kind, at, nodeRevisionId }) => [kind, at, nodeRevisionId])).toEqual([
    ['milestone', '2026-02-03', 'v3'],
    ['baseline', by(importer).at, undefined],
  ]);
  // No version is called `gone`, so the list keeps its order and its last one, `v3`, is current.
  const none = seeded({ documents, files: [fileOf('draft', versions, { currentVersionId: 'gone' })], facts: [] });
  expect(headOf(none, 'draft').id).toBe('v3');
});

test('facts and workpapers keep what the record knows of their origin and confirmation', () => {
  // The sample has no passage `unknown-1`, so of the two sources one becomes a relation.
  const base = { sources: ['contract-v1-1', 'unknown-1'], history: [] };
  const paper = { ...base, status: 'confirmed' as const, notes: '' };
  const state = seeded({
    facts: [{ ...base, id: 'sure', text: '甲'.repeat(200), kind: 'confirmed' }],
    workpapers: [
      { ...paper, id: 'ask', kind: 'question', text: '押金退了吗' },
      { ...paper, id: 'days', kind: 'timeline', text: '三月付款' },
    ],
  });
  const confirmed = { status: 'confirmed', legacy: true };
  // Being confirmed says nothing of where a fact came from, hence the unknown origin. The title is
  // cut from 200 characters to 160.
  expect(headOf(state, 'sure')).toMatchObject({
    data: { origin: 'legacyUnknown', title: '甲'.repeat(160) },
    review: confirmed,
  });
  expect(headOf(state, 'ask')).toMatchObject({ data: { title: '押金退了吗' }, review: confirmed });
  expect(headOf(state, 'ask').data).not.toHaveProperty('origin');
  expect(headOf(state, 'days').data.origin).toBe('legacyUnknown');
  const citations = state.relations.filter(({ kind }) => kind === 'cites').map(({ from, to }) => [from, to]);
  expect(citations).toEqual(['sure', 'ask', 'days'].map((from) => [from, 'contract-v1-1']));
});

test('versions of a result without a file share one node, whose citations are those of the last one', () => {
  const version = (id: string, body: string, parentId?: string): ArtifactRecord => ({
    id,
    kind: 'draft',
    title: '起诉状',
    body,
    status: 'draft',
    createdAt: '2026-01-01',
    basedOnRevision: 0,
    ...(parentId !== undefined && { parentId }),
  });
  const artifacts = [
    version('a', '押金[[contract-v1-2]]'),
    version('b', '租金', 'a'),
    version('c', '租金[[contract-v1-1]]，再说一次[[contract-v1-1]]', 'b'),
  ];
  // `b` and `c` lead back to `a` through their parents, so `a` names the node and each version is
  // one of its revisions.
  const state = seeded({ artifacts, facts: [] });
  expect(headOf(state, 'a').id).toBe('c');
  expect(state.nodeRevisions.filter(({ nodeId }) => nodeId === 'a').map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  // The passage cited by `a` alone is gone, and the one that `c` cites twice gives one relation,
  // as both have the same identifier.
  expect(state.relations.filter(({ kind }) => kind === 'cites').map(({ to }) => to)).toEqual(['contract-v1-1']);
});

test('a passage as long as a whole file has its place in the graph, and all of its text stays', () => {
  const line = '长'.repeat(2_000_000);
  const document = documentOf('log', line);
  const { data } = headOf(seeded({ documents: [document], files: [], facts: [] }), 'log-1');
  expect(data.body).toHaveLength(200_000);
  expect(data.legacyData).toMatchObject({ anchor: { text: line } });
});

test('a record that contradicts itself is refused', () => {
  const [document] = sampleMatter().documents;
  // The anchors name another document than the one that holds them.
  const anchors = document!.anchors.map((anchor) => ({ ...anchor, documentId: 'other' }));
  expect(() => seeded({ documents: [{ ...document!, anchors }] })).toThrow('原文锚点不属于其声明的材料版本。');
  expect(() => seedFromMatter(sampleMatter(), by({ ...agent, id: ' ' }))).toThrow('操作者不能为空且不得超过500字。');
});

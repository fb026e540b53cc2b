/*
 * Saves changed versions of a sample case record into its seeded graph and checks which revisions,
 * citations, confirmations and deliveries come out of it. Most tests go through `save`, which
 * syncs the record, compares both ways of looking for changes and hands back the new state
 * together with the record, so that a second save can start from the pair. The state and the
 * record that it starts from have to agree, since only their differences are looked at. `graph`
 * and `matter` are shared by all tests and stay as they are: changes are laid over copies, and a
 * sync returns a new state or the old one.
 */
import { describe, expect, test } from 'vitest';
import type { Actor, CaseFile, Matter } from '../../../../common/case.ts';
import type { CaseGraphState } from '../../../../common/graph-records.ts';
import { graphAt } from '../../../../common/case-graph/graph-at.ts';
import { relationHeadOf } from '../../../../common/case-graph/current-node.ts';
import { syncMatterGraph } from './sync-matter-graph.ts';
import { documentOf, fileOf, sampleMatter, seeded, versionOf } from '../testing/sample-matter.ts';
import {
  agent,
  by,
  change,
  headOf,
  importer,
  lawyer,
  node,
  relation,
} from '../../../../common/case-graph/testing/sample-graph.ts';
import { normalizeGraph } from '../../../../common/case-graph/validate-graph.ts';

const matter = sampleMatter();
const graph = seeded();
const later = '2026-04-01T08:00:00.000Z';

/** Saves the record both ways: comparing only what differs from the one before, and comparing all of it. */
function save(state: CaseGraphState, before: Matter, changes: Partial<Matter>, actor: Actor = lawyer) {
  const record = { ...before, ...changes };
  // Every call counts its ids from one again, for example 1-1 and 1-2 when the state is at commit
  // 0. Both syncs below therefore draw equal ids, without which `toEqual` would fail on the ids
  // alone.
  const numbered = () => {
    let drawn = 0;
    return { ...by(actor, later), id: () => `${state.currentCommit + 1}-${(drawn += 1)}` };
  };
  const next = syncMatterGraph(state, record, numbered(), before);
  // Without `previous` every item of the record is looked at. An equal result shows that the
  // shortcut through the changed items has missed nothing.
  expect(syncMatterGraph(state, record, numbered())).toEqual(next);
  // The very same object has to come back: the sync leaves a graph that needs no normalizing.
  expect(normalizeGraph(next)).toBe(next);
  // A save of the same record has nothing more to say.
  expect(syncMatterGraph(next, structuredClone(record), by(actor))).toBe(next);
  return { state: next, record };
}

/**
 * The changes are laid over the first file, and the list holds just that file. Fields are replaced
 * whole, so `versions` has to name the earlier versions too if they are to stay.
 */
const withFile = (record: Matter, changes: Partial<CaseFile>) => ({ files: [{ ...record.files![0]!, ...changes }] });
const withFact = (record: Matter, changes: object) => ({ facts: [{ ...record.facts[0]!, ...changes }] });

test('what is no news for the graph makes no commit', () => {
  const observed = { size: 1, mtimeMs: 2, ctimeMs: 3 };
  // A label stands beside the text of a passage and is ignored when news is looked for, so a
  // reader that labels differently causes no revision.
  const relabelled = matter.documents.map((document) => ({
    ...document,
    anchors: document.anchors.map((anchor) => ({ ...anchor, label: `${anchor.label} · 第三条` })),
  }));
  for (const changes of [
    { revision: 9 },
    { name: '新案名', objective: '新目标' },
    withFile(matter, { observed }),
    { documents: relabelled },
  ]) {
    // `toBe` asks for the same object, not an equal one: a sync with nothing to say returns the
    // state it was given.
    expect(save(graph, matter, changes).state).toBe(graph);
  }
  // The name alone made no commit above. The parties do count as news, and the revision written
  // for them takes the new name along as its title.
  const { state } = save(graph, matter, { name: '新案名', parties: '张某；王某' });
  expect(headOf(state, 'rent')).toMatchObject({ commit: 1, data: { title: '新案名', body: '收回租金' } });
  expect(() => syncMatterGraph(graph, { ...matter, id: 'other' }, by(lawyer))).toThrow(
    '旧案件数据不能同步到其他案件图。',
  );
});

test('a new version of a file comes with its passages, in one commit', () => {
  const document = documentOf('contract-v2', '月租金六千元');
  const versions = [...matter.files![0]!.versions, versionOf(document)];
  const files = [fileOf('contract', versions)];
  // The second start has the file archived in the graph. Its new passage still has to be attached
  // to it, and the sync must not bring the file back.
  const archived = change(graph, [{ op: 'archiveNode', nodeId: 'contract' }]);
  for (const start of [graph, archived]) {
    const { state } = save(start, matter, { documents: [...matter.documents, document], files }, importer);
    expect(state.currentCommit).toBe(start.currentCommit + 1);
    const head = headOf(state, 'contract');
    expect(head.data.file).toEqual({ fileId: 'contract', versionId: 'contract-v2' });
    expect(head.archived).toBe(start === archived);
    // The current revision is also the last one of this node in the list, so the list can be read
    // as its history.
    expect(state.nodeRevisions.findLast(({ nodeId }) => nodeId === 'contract')).toBe(head);
    expect(headOf(state, 'contract-v2-1').data.body).toBe('月租金六千元');
    expect(state.relations.at(-1)).toMatchObject({ kind: 'contains', from: 'contract', to: 'contract-v2-1' });
  }
});

test('what was set in the graph stays when the record changes', () => {
  // The two fields fare differently. The record says nothing of tags, so they stay; a fact's date
  // is the record's to tell, and one set only in the graph goes with the next revision.
  const tagged = change(graph, [
    { op: 'updateNode', nodeId: 'rent-is-5000', data: { workTags: ['租金'], date: '2026' } },
  ]);
  const { state } = save(tagged, matter, withFact(matter, { text: '月租金六千元' }));
  expect(headOf(state, 'rent-is-5000').data).toMatchObject({
    workTags: ['租金'],
    body: '月租金六千元',
    origin: 'record',
  });
  expect(headOf(state, 'rent-is-5000').data).not.toHaveProperty('date');

  const named = change(graph, [{ op: 'updateNode', nodeId: 'contract', data: { title: '签字的合同' } }]);
  // The file is still called the same in the record, so the title given in the graph wins although
  // a new revision is written. Only a new name in the record, as in the next save, replaces it.
  const moved = save(named, matter, withFile(matter, { source: '委托人' }));
  expect(headOf(moved.state, 'contract').data.title).toBe('签字的合同');
  const renamed = save(moved.state, moved.record, withFile(moved.record, { name: '合同 终稿.pdf' }));
  expect(headOf(renamed.state, 'contract').data.title).toBe('合同 终稿.pdf');
});

describe('citations', () => {
  // Gives one entry for each citation of the passage: true if it holds, false if it is archived.
  // An empty list would mean that none was ever drawn.
  const cites = (state: CaseGraphState, to: string) => {
    const found = state.relations.filter((relation) => relation.kind === 'cites' && relation.to === to);
    return found.map(({ id }) => !relationHeadOf(state, id)!.archived);
  };

  test('that are taken out and put back hold again, but not those that were archived in the graph', () => {
    const without = save(graph, matter, withFact(matter, { sources: [] }));
    expect(cites(without.state, 'contract-v1-1')).toEqual([false]);
    const back = save(without.state, without.record, withFact(matter, { sources: ['contract-v1-1'] }));
    // A single entry shows that the archived relation was taken up again and no second one was
    // drawn beside it.
    expect(cites(back.state, 'contract-v1-1')).toEqual([true]);

    const relationId = graph.relations.find(({ kind }) => kind === 'cites')!.id;
    const archived = change(graph, [{ op: 'archiveRelation', relationId }]);
    // The edit touches the fact, so its citations are gone through again. The record has named
    // this passage all along, and that alone must not undo the archiving.
    const edited = save(archived, matter, withFact(matter, { text: '租金' }));
    expect(cites(edited.state, 'contract-v1-1')).toEqual([false]);
  });

  test('that were drawn in the graph stay when the record names others', () => {
    const drawn = change(graph, [relation('cites', 'rent-is-5000', 'contract-v1-2')]);
    const { state } = save(drawn, matter, withFact(matter, { sources: [] }));
    expect([cites(state, 'contract-v1-1'), cites(state, 'contract-v1-2')]).toEqual([[false], [true]]);
  });

  test('of a passage that comes later are drawn when it is there', () => {
    const cited = save(graph, matter, withFact(matter, { sources: ['letter-1'] }));
    // Only the documents change here. The fact is looked at again because it cites `letter-1`,
    // which the graph gets with this save.
    const { state } = save(cited.state, cited.record, {
      documents: [...matter.documents, documentOf('letter', '催款')],
    });
    expect(cites(state, 'letter-1')).toEqual([true]);
  });
});

describe("a lawyer's confirmation", () => {
  const reviewed = [{ ...matter.files![0]!.versions[0]!, reviewedAt: '2026-03-30T08:00:00.000Z' }];
  const file = save(graph, matter, withFile(matter, { versions: reviewed }));
  const fact = save(graph, matter, withFact(matter, { kind: 'confirmed' }));
  const confirmations = ({ audit }: CaseGraphState) => audit.filter(({ kind }) => kind === 'confirmed').length;
  const isConfirmed = ({ state }: typeof file, id: string) => headOf(state, id).review.status === 'confirmed';

  test('in the record is one in the graph, with its time and with the origin that the fact had', () => {
    expect(headOf(file.state, 'contract').review).toEqual({
      status: 'confirmed',
      actorId: lawyer.id,
      at: '2026-03-30T08:00:00.000Z',
    });
    // A confirmed fact brings no time of its own, so the time of the save counts. Its kind no
    // longer tells where it came from either, and the origin is taken from the revision before.
    expect(headOf(fact.state, 'rent-is-5000')).toMatchObject({ data: { origin: 'record' }, review: { at: later } });
    expect([confirmations(file.state), confirmations(fact.state)]).toEqual([1, 1]);
    // The same change saved by an agent leaves the review pending, since an agent can't confirm.
    const byAgent = save(graph, matter, withFact(matter, { kind: 'confirmed' }), agent);
    expect(isConfirmed(byAgent, 'rent-is-5000')).toBe(false);
  });

  test('stays when a newer reader tells more of the paper', () => {
    const [contract] = matter.documents;
    const anchors = [...contract!.anchors, { ...contract!.anchors[0]!, id: 'contract-v1-3', text: '合同编号 7' }];
    const next = save(file.state, file.record, { documents: [{ ...contract!, anchors }] }, importer);
    // `toMatchObject` leaves room for the `legacy` mark, which a confirmation gets when anybody
    // but the one who gave it carries it on.
    expect(headOf(next.state, 'contract').review).toMatchObject(headOf(file.state, 'contract').review);
    expect(headOf(next.state, 'contract-v1-3').data.body).toBe('合同编号 7');
  });

  test('stays on what cites a passage whose words a newer reader makes out better', () => {
    const cited = save(graph, matter, withFact(matter, { kind: 'confirmed', sources: ['contract-v1-1'] }));
    const [contract] = matter.documents;
    // Puts a space between the characters, so that 月租金 becomes 月 租 金: other words for a
    // comparison, but from a document with the same hash.
    const anchors = contract!.anchors.map((anchor) => ({ ...anchor, text: Array.from(anchor.text).join(' ') }));
    const { state } = save(cited.state, cited.record, { documents: [{ ...contract!, anchors }] }, importer);
    expect(headOf(state, 'contract-v1-1').data.body).toBe(anchors[0]!.text);
    expect(graphAt(state).nodes.filter(({ needsReview }) => needsReview)).toEqual([]);
  });

  test.each([
    ['moves', { name: '合同.txt', relativePath: '合同/合同.txt' }],
    ["can't be reached", { missing: true }],
    ['gets another category', { category: 'reference' as const }],
    ['is delivered', { versions: [{ ...reviewed[0]!, deliveredAt: later }] }],
  ])('stays while the file %s, and nobody confirms it again', (_, changes) => {
    for (const actor of [lawyer, importer, agent]) {
      const next = save(file.state, file.record, withFile(file.record, changes), actor);
      expect(headOf(next.state, 'contract').review).toMatchObject(headOf(file.state, 'contract').review);
      // Carrying a confirmation on adds no audit entry, so the one from the first save stays the
      // only one.
      expect(confirmations(next.state)).toBe(1);
    }
  });

  test('ends with a new text or another basis', () => {
    const document = documentOf('contract-v2', '月租金六千元');
    const versions = [...reviewed, versionOf(document)];
    const replaced = { documents: [...matter.documents, document], files: [fileOf('contract', versions)] };
    expect(isConfirmed(save(file.state, file.record, replaced, importer), 'contract')).toBe(false);
    // In the first two cases the kind still says confirmed. That isn't enough once the text or the
    // sources differ: the record brings no new time of confirmation, so the review falls back to
    // pending.
    for (const changes of [{ text: '六千' }, { sources: [] }, { kind: 'statement' }]) {
      const next = save(fact.state, fact.record, withFact(fact.record, changes));
      expect(isConfirmed(next, 'rent-is-5000')).toBe(false);
    }
  });

  test('given together with new citations holds', () => {
    // Drawing the new citation takes the confirmation back for a moment, as it changes what the
    // fact rests on. The sync puts it back at its end because both came with the same save.
    const next = save(graph, matter, withFact(matter, { kind: 'confirmed', sources: ['contract-v1-2'] }));
    expect(isConfirmed(next, 'rent-is-5000')).toBe(true);
  });
});

test('a delivery is noted once, for the version that was delivered', () => {
  const versions = [{ ...matter.files![0]!.versions[0]!, deliveredAt: later }];
  const { state, record } = save(graph, matter, withFile(matter, { versions }));
  const deliveries = (state: CaseGraphState) => state.audit.filter(({ kind }) => kind === 'milestone');
  // The event names the revision that this save has written, since that one holds the delivered
  // version.
  expect(deliveries(state)).toMatchObject([{ caseCommit: 1, at: later, nodeRevisionId: headOf(state, 'contract').id }]);
  // Renaming writes another revision of the same version. The delivery is recognized by its id or
  // its version, so it isn't noted again.
  const moved = save(state, record, withFile(record, { name: '合同.txt' }));
  expect(deliveries(moved.state)).toHaveLength(1);
});

test('a fact that was made in the graph and then in the record stays one node', () => {
  const made = change(graph, [node('paid', 'fact', { parentId: 'rent' })]);
  const fact = { ...matter.facts[0]!, id: 'paid', text: '已付' };
  // The record's fact has the id of the node, so it is written as a further revision of that node.
  const { state } = save(made, matter, { facts: [...matter.facts, fact] });
  expect(state.nodes.filter(({ id }) => id === 'paid')).toHaveLength(1);
  expect(headOf(state, 'paid').data.body).toBe('已付');
});

test('what rests on a text that has changed needs a new look, and so does all that rests on that', () => {
  // The task rests on the fact, which cites a passage of the contract. The last node rests on
  // nothing and must not turn up in any of the lists.
  const based = change(graph, [
    node('诉讼请求', 'task', { parentId: 'rent' }),
    relation('supports', '诉讼请求', 'rent-is-5000'),
    node('别的事', 'task', { parentId: 'rent' }),
  ]);
  const needing = (state: typeof based) =>
    graphAt(state)
      .nodes.filter((node) => node.needsReview)
      .map(({ id }) => id);
  expect(needing(based)).toEqual([]);
  const withVersion = (texts: string[]) => {
    const document = documentOf('contract-v2', ...texts);
    const versions = [...matter.files![0]!.versions, versionOf(document)];
    const next = { ...matter, documents: [...matter.documents, document], files: [fileOf('contract', versions)] };
    return syncMatterGraph(based, next, by(importer), matter);
  };
  // The need spreads step by step: the passages of the replaced version, the fact that cites one
  // of them, then the task that the fact supports. The contract itself and its new passage aren't
  // among them.
  expect(needing(withVersion(['月租金六千元']))).toEqual([
    'contract-v1-1',
    'contract-v1-2',
    'rent-is-5000',
    '诉讼请求',
  ]);
  // The same bytes under another version are the same evidence.
  expect(needing(withVersion(['月租金五千元', '押金一万元']))).toEqual([]);
  // A new title changes nothing of what the fact says, so the task stays as it is. A new body
  // does, and then the task needs a look but not the fact that was edited.
  const edited = change(based, [{ op: 'updateNode', nodeId: 'rent-is-5000', data: { title: '租金' } }]);
  expect(needing(edited)).toEqual([]);
  expect(needing(change(edited, [{ op: 'updateNode', nodeId: 'rent-is-5000', data: { body: '六千' } }]))).toEqual([
    '诉讼请求',
  ]);
});

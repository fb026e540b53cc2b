/*
 * Checks what can be read of a stored case graph: snapshots, differences, traced sources, single
 * nodes and the saved canvas. openSample builds a small case whose record is in commit 1 and whose
 * stage and task arrive with commit 2. The tests read it, change it through the store or through
 * the graph, and read again, so the commit numbers and node ids they expect rest on that sample.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { CaseGraphLayout, GraphNodeKind } from '../../../common/graph-records.ts';
import { documentOf, fileOf, versionOf } from './testing/sample-matter.ts';
import { changeGraph, newCase, openGraph, reopenGraph } from './testing/open-graph.ts';

/** A contract with two passages, a fact that cites the first, and a task under a stage. */
async function openSample() {
  const opened = await openGraph();
  const { id } = await opened.store.create(newCase);
  // The two passages get the ids contract-1 and contract-2; the fact below cites the first by that
  // id.
  const contract = documentOf('contract', '月租金五千元', '押金一万元');
  await opened.store.mutate(id, (matter) => {
    matter.documents.push(contract);
    matter.files = [fileOf('file', [versionOf(contract)])];
    matter.facts.push({ id: 'fact', text: '月租金为五千元', kind: 'record', sources: ['contract-1'], history: [] });
  });
  // Each operation names nodes that exist by then: the stage comes before its task, and the task
  // before the relation that starts from it.
  await changeGraph(opened, id, [
    { op: 'createNode', id: 'stage', kind: 'stage', data: { title: '起诉' }, parentId: id },
    { op: 'createNode', id: 'task', kind: 'task', data: { title: '写诉状' }, parentId: 'stage' },
    { op: 'createRelation', kind: 'basedOn', from: 'task', to: 'fact' },
  ]);
  return { ...opened, id };
}

const idsOf = (nodes: readonly { id: string }[]) => nodes.map(({ id }) => id);

test('Shows a case, the surroundings of a node, and any earlier state', async () => {
  const { graph, store, id } = await openSample();
  const now = await graph.snapshot(id);
  expect(now).toMatchObject({ readonly: false, truncated: false, warnings: [], commit: 2 });
  expect(idsOf(now.nodes)).toEqual([id, 'file', 'contract-1', 'contract-2', 'fact', 'stage', 'task']);
  expect(JSON.stringify(now)).not.toContain('legacyData');
  // Commit 1 knows neither stage nor task, so it shows the first five of the seven nodes.
  expect(await graph.snapshot(id, 1)).toMatchObject({ readonly: true, nodes: now.nodes.slice(0, 5) });
  // Naming a commit makes the snapshot read-only, even when it is the current one.
  expect((await graph.snapshot(id, 2)).readonly).toBe(true);
  // Two steps, and the case itself isn't a bridge to everything.
  const around = await graph.snapshot(id, undefined, 'task');
  // From the task, stage and fact are one step away and contract-1 is two, by way of the fact. The
  // file would be a third step, and contract-2 is further still, hence truncated.
  expect([around.truncated, idsOf(around.nodes)]).toEqual([true, ['contract-1', 'fact', 'stage', 'task']]);
  await expect(graph.snapshot(id, undefined, 'nobody')).rejects.toThrow('节点不属于当前案件版本');

  const page = await graph.snapshot(id, undefined, undefined, { filters: { search: '押金' } });
  expect([page.query!.matchedNodeIds, page.warnings, page.readonly]).toEqual([['contract-2'], undefined, false]);
  expect(JSON.stringify(await graph.history(id))).not.toContain('contract');
  expect(idsOf((await graph.diff(id, 1, 2)).nodes.map(({ nodeId }) => ({ id: nodeId })))).toEqual(['stage', 'task']);

  await store.mutate(id, (matter) => {
    // With 250 more facts the graph has 257 nodes, but a snapshot shows 200. Case, stage and task
    // stay, which leaves room for 197 of the 251 facts and for no file or passage.
    for (let number = 0; number < 250; number++) {
      matter.facts.push({ id: randomUUID(), text: `${number}`, kind: 'record', sources: [], history: [] });
    }
  });
  const { nodes, truncated } = await graph.snapshot(id);
  const kinds = new Set<GraphNodeKind>(nodes.map(({ kind }) => kind));
  expect([nodes.length, truncated, [...kinds]]).toEqual([200, true, ['case', 'fact', 'stage', 'task']]);
});

test('A file that the lawyer calls a document is one also after a start, whatever its name', async () => {
  const opened = await openSample();
  await opened.store.mutate(opened.id, ({ files = [] }) => {
    // The name imitates the bytes at which parseRevision ends its look at the file. JSON escapes
    // the quotation marks inside a text, so the search must pass over them and still find the
    // role.
    Object.assign(files[0]!, { role: 'document', name: '","version":{.txt' });
  });
  const { graph } = await reopenGraph(opened);
  const kindOf = async (nodeId: string) =>
    (await graph.snapshot(opened.id)).nodes.find((one) => one.id === nodeId)!.kind;
  expect([await kindOf('file'), await kindOf('contract-1')]).toEqual(['artifact', 'source']);
});

test('A long contract that was replaced shows its task and its present passages', async () => {
  const { graph, store, id } = await openSample();
  // Two contracts of 150 passages make 300, more than the 200 nodes of a snapshot, so the old
  // passages compete with the present ones for room.
  const clauses = (name: string) => documentOf(name, ...Array.from({ length: 150 }, (_, index) => `${name} ${index}`));
  for (const name of ['old', 'new']) {
    const contract = clauses(name);
    await store.mutate(id, ({ documents, files = [] }) => {
      documents.push(contract);
      const file = files.find((each) => each.id === 'long');
      const version = versionOf(contract);
      // The second round adds a version to the same file and makes it current, which turns the
      // passages of "old" into replaced ones.
      if (file) Object.assign(file, { versions: [...file.versions, version], currentVersionId: version.id });
      else files.push(fileOf('long', [version]));
    });
  }
  const { commit } = await graph.snapshot(id);
  const changes = [{ op: 'createRelation', kind: 'relatedTo', from: 'task', to: 'long' }] as const;
  await graph.change(id, { expectedCaseCommit: commit, reason: '归入任务', changes }, { kind: 'human', id: 'lawyer' });
  const shown = new Set(idsOf((await graph.snapshot(id, undefined, 'long')).nodes));
  // The filter leaves the ids that are missing, so a failure names them. The first and the last
  // passage show that the new contract wasn't cut off.
  expect(['task', 'new-1', 'new-150'].filter((each) => !shown.has(each))).toEqual([]);
});

test('Follows what a node rests on down to the exact passages', async () => {
  const { graph, store, id } = await openSample();
  // The path runs from the task over basedOn to the fact, and from there to the passage it cites;
  // contract-2 is cited by nobody and stays out.
  const { records, truncated } = await graph.traceSources(id, 'task');
  expect(truncated).toBe(false);
  expect(records.map(({ nodeId, title }) => [nodeId, title])).toEqual([
    ['task', '写诉状'],
    ['fact', '月租金为五千元'],
    ['contract-1', '第1段'],
  ]);
  const old = await graph.node(id, 'fact');
  // A changed text in the record gives the fact a new revision, while the old one stays readable
  // by its id. The task rests on the fact and is flagged in turn.
  await store.mutate(id, ({ facts }) => (facts[0]!.text = '月租金为六千元'));
  const current = await graph.node(id, 'fact');
  expect([old, current].map(({ revision }) => revision.data.body)).toEqual(['月租金为五千元', '月租金为六千元']);
  expect((await graph.node(id, 'fact', old.revision.id)).revision).toEqual(old.revision);
  expect((await graph.node(id, 'task')).needsReview).toBe(true);
  // A revision id counts only together with its own node: this one belongs to the fact.
  await expect(graph.node(id, 'task', old.revision.id)).rejects.toThrow('节点版本不属于当前案件');
  await expect(graph.traceSources(id, 'nobody')).rejects.toThrow('依据版本不属于当前案件');

  expect((await graph.revisionForFile(id, 'file', 'contract')).id).toBe('file');
  await expect(graph.revisionForFile(id, 'file', 'other')).rejects.toThrow('成果的准确文件版本不属于当前案件图');
});

test('Keeps the canvas as the lawyer left it, and no nonsense', async () => {
  const { graph, id } = await openSample();
  const empty = await graph.layout(id);
  expect(empty).toEqual({ positions: {}, collapsed: [], viewport: { x: 0, y: 0, zoom: 1 } });
  const layout = { ...empty, positions: { task: { x: 1, y: 2 } }, selectedNodeId: 'task', later: ['kept'] };
  await graph.saveLayout(id, layout);
  // Each part spoils an otherwise valid layout in one place. Commit 3, for instance, is one past
  // the last commit of the sample.
  const wrong: [string, object][] = [
    ['图布局无效', { viewport: { x: 0, y: 0, zoom: 0 } }],
    ['图布局无效', { later: 'x'.repeat(500_000) }],
    ['节点位置无效', { positions: { task: { x: 1 } } }],
    ['历史布局版本无效', { selectedCaseCommit: 3 }],
    ['历史查看状态无效', { selectedReadonly: 'yes' }],
    ['选中节点不属于当前案件', { selectedNodeId: 'nobody' }],
    ['选中节点版本不属于当前案件', { selectedNodeRevisionId: 'nothing' }],
  ];
  for (const [message, part] of wrong) {
    await expect(graph.saveLayout(id, { ...layout, ...part } as CaseGraphLayout)).rejects.toThrow(message);
  }
  // The refused saves left the stored layout untouched, and the additional key came back as it was
  // saved.
  expect(await graph.layout(id)).toEqual(layout);
});

test('Cards stay where each of two windows has put them, and a closed window shows nothing', async () => {
  const { graph, id } = await openSample();
  const opened = { ...(await graph.layout(id)), positions: { task: { x: 0, y: 0 }, fact: { x: 0, y: 0 } } };
  await graph.saveLayout(id, opened);
  const place = { x: 300, y: 40 };
  // The last argument names the cards this window has moved. The second window still has the task
  // at 0, 0, but names only the fact, so the task keeps its new place.
  await graph.saveLayout(id, { ...opened, positions: { ...opened.positions, task: place } }, ['task']);
  await graph.saveLayout(id, { ...opened, positions: { ...opened.positions, fact: place } }, ['fact']);
  // An empty list moves no card, yet the rest of the layout, here the collapsed stage, is taken
  // over.
  await graph.saveLayout(id, { ...opened, collapsed: ['stage'] }, []);
  expect(await graph.layout(id)).toMatchObject({ positions: { task: place, fact: place }, collapsed: ['stage'] });

  let isOpen = true;
  await graph.saveLayout(id, opened, [], { isOpen: () => isOpen, selectionFor: () => undefined });
  expect(graph.isShown(id)).toBe(true);
  // No further save happens: isShown must ask the window again each time instead of remembering
  // its answer.
  isOpen = false;
  expect(graph.isShown(id)).toBe(false);
});

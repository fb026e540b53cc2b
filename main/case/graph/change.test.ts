/*
 * Checks, against a graph service opened on a temporary folder, that edits of the graph and edits
 * of the case record reach each other. Most tests get their case from one helper whose `change`
 * reads the current commit, submits the changes and then makes sure that syncing the record into
 * the graph brings nothing new, so agreement is asserted after such a step and not just at the
 * end. Tests that need an old commit, a restart, a cancellation or a special request call the
 * service directly, without that check. Steps within a test build on each other: ids given at
 * creation are used by later changes, and whether the lawyer or the agent acts decides what is
 * allowed.
 */
import { randomUUID } from 'node:crypto';
import { readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Actor, ExecutionPolicy, Matter } from '../../../common/case.ts';
import type { CaseGraphChange, CaseGraphNode, NodeData } from '../../../common/graph-records.ts';
import { type OpenCase, openCase, temporaryFolder } from '../testing/open-case.ts';
import { openToolsOf } from '../testing/open-tools.ts';
import { CaseGraphService } from './case-graph-service.ts';
import { headOf } from '../../../common/case-graph/current-node.ts';
import { graphAt } from '../../../common/case-graph/graph-at.ts';
import { syncMatterGraph } from './from-record/sync-matter-graph.ts';
import { lawyer, newCase, openGraph, reopenGraph } from './testing/open-graph.ts';

/**
 * `change` recognises the agent by identity with this object, so a copy with the same fields would
 * be sent without the flag that goes with it.
 */
const agent: Actor = { kind: 'agent', id: 'thread-1', accountId: 'local', sessionId: 'thread-1' };

interface OpenGraphCase extends OpenCase {
  /**
   * For requests that `change` can't express: an old commit, a command id, a cancellation check,
   * or a conflict that is expected.
   */
  graph: CaseGraphService;
  /** Changes the graph, and sees that the record says the same afterwards: saving it again has no news. */
  change: (changes: readonly CaseGraphChange[], actor?: Actor) => Promise<void>;
  /**
   * Asks the service anew on each call, so it shows what the step before it left behind.
   */
  head: (nodeId: string) => Promise<CaseGraphNode['revision']>;
}

/**
 * Has to be called while a test runs, because the closing of the service is registered with that
 * test. Each call opens a folder of its own, so tests share no stored case.
 */
async function openGraphCase(): Promise<OpenGraphCase> {
  const graph = new CaseGraphService(await temporaryFolder(), 'local');
  onTestFinished(() => graph.close());
  const open = await openCase(graph);
  const { id } = open;
  const agrees = async () => {
    const { matter, graph: state } = await graph.state(id);
    // The sync returns the very state it was given when it finds nothing to change, so identity is
    // what counts here. It gets a copy of the matter, so nothing it does to its argument can reach
    // the object the service handed out.
    expect(syncMatterGraph(state, structuredClone(matter), graph.context())).toBe(state);
    // Revisions are compared by reference. Listing the nodes that differ, rather than asking for a
    // yes or no, makes a failure show which ones they are.
    expect(graphAt(state).nodes.filter(({ id, revision }) => revision !== headOf(state, id))).toEqual([]);
  };
  return {
    ...open,
    graph,
    async change(changes, actor = lawyer) {
      // Read immediately before the request, so a test can change the record in between its steps
      // without keeping count of commits.
      const { commit } = await graph.snapshot(id);
      // The argument left undefined is the cancellation check. The last one is true just when the
      // agent acts.
      await graph.change(
        id,
        { expectedCaseCommit: commit, reason: '整理', changes },
        actor,
        undefined,
        actor === agent,
      );
      // A refused change throws before this point, so tests that expect a refusal compare the case
      // themselves.
      await agrees();
    },
    async head(nodeId) {
      return (await graph.node(id, nodeId)).revision;
    },
  };
}

/**
 * The id doubles as the title unless `data` brings one, since `data` is spread last. A fact also
 * gets an origin: `create('押金已付', 'fact', { body: '' })` yields the data `{ title: '押金已付', origin:
 * 'record', body: '' }`.
 */
const create = (id: string, kind: CaseGraphNode['kind'], data: Partial<NodeData> = {}, parentId?: string) => {
  const origin = kind === 'fact' ? { origin: 'record' as const } : {};
  // Without a parent the key is absent instead of undefined. `as const` keeps `op` a literal,
  // which the union of changes needs.
  return {
    op: 'createNode',
    id,
    kind,
    data: { title: id, ...origin, ...data },
    ...(parentId && { parentId }),
  } as const;
};
/**
 * A field that is left out isn't sent at all, which is not the same as sending it empty.
 */
const update = (nodeId: string, data: Partial<NodeData>) => ({ op: 'updateNode', nodeId, data }) as const;

test('the record says of a fact and a question what their cards say, whichever field was filled in', async () => {
  const { id, change, store, head } = await openGraphCase();
  // The editor sends all its fields.
  await change([create('押金已付', 'fact', { body: '' }), create('谁签的字？', 'issue', { body: '', notes: '' })]);
  // Facts come before workpapers, whatever order they were created in. The index used further down
  // relies on that.
  const said = async () => {
    const { facts, workpapers = [] } = await store.get(id);
    return [...facts, ...workpapers].map(({ text }) => text);
  };
  // An empty body doesn't count as a text: both nodes were created with `body: ''`, and the record
  // took their titles.
  expect(await said()).toEqual(['押金已付', '谁签的字？']);

  await store.mutate(id, ({ facts }) => {
    facts.push({ id: 'arrival', text: '4 月 28 日\n到货', kind: 'record', sources: [], history: [] });
  });
  // The title sent here is the old text with its line break removed, while the body is new. Such a
  // title merely repeats the old text, so it follows the body and becomes 4 月 18 日到货 as well.
  await change([update('arrival', { title: '4 月 28 日到货', body: '4 月 18 日到货' })]);
  // Place 1 is the second fact: the list is now 押金已付, then the one with the id `arrival`, then the
  // question.
  expect((await said())[1]).toBe('4 月 18 日到货');
  expect((await head('arrival')).data.title).toBe('4 月 18 日到货');
  // A title of its own stays one.
  await change([update('arrival', { title: '到货' })]);
  // The same fields are sent as before, but now the title differs from the text it had, so it must
  // survive the change of the body.
  await change([update('arrival', { title: '到货', body: '4 月 19 日到货' })]);
  expect((await head('arrival')).data).toMatchObject({ title: '到货', body: '4 月 19 日到货' });
});

test('a result that is written in the graph becomes a Word file, whose passages can be cited', async () => {
  const { id, change, store, read, head, write, files, folder } = await openGraphCase();
  await write('合同.txt', '月租金五千元');
  await files.sync(id);
  const passage = (await store.get(id)).documents[0]!.anchors[0]!.id;
  // A citation is the id of a passage in double square brackets. It must name a passage that
  // exists; an unknown one is refused further down.
  const body = `请求支付租金[[${passage}]]。`;
  await change([create('起诉状', 'artifact', { body }, id)], agent);
  let matter = await store.get(id);
  const file = matter.files!.find((file) => file.id === '起诉状')!;
  expect(file).toMatchObject({
    role: 'document',
    versions: [{ origin: 'agent' }],
    name: expect.stringMatching(/^起诉状-[0-9a-f]{8}\.docx$/),
  });
  expect(matter.artifacts).toMatchObject([{ fileId: '起诉状', body, title: '起诉状', status: 'draft' }]);
  expect(await readdir(join(folder, '文书'))).toEqual([file.name]);
  // The generated file was read back into passages. Their node ids start with the id of the
  // version, so a new version gets passages of its own and citations of the old ones stay
  // distinct.
  expect((await head(`${file.currentVersionId}-1`)).data.file!.fileId).toBe('起诉状');

  await change([{ op: 'confirmNode', nodeId: '起诉状' }]);
  // The confirmed text isn't overwritten. The reviewed entry stays, and the new text becomes a
  // draft that names it as its parent.
  await change([update('起诉状', { body: '请求支付押金。' })]);
  matter = await store.get(id);
  expect(matter.artifacts.map(({ status, parentId }) => [status, parentId])).toEqual([
    ['reviewed', undefined],
    ['draft', matter.artifacts[0]!.id],
  ]);
  expect(await readdir(join(folder, '文书'))).toEqual([file.name]);
  // Two versions for two bodies: the sync recognises the file the service wrote itself and doesn't
  // register it once more.
  expect((await files.sync(id)).files!.find((file) => file.id === '起诉状')!.versions).toHaveLength(2);

  const before = await store.get(id);
  await expect(change([update('起诉状', { body: ' ' })])).rejects.toThrow('成果正文不能为空');
  await expect(change([update('起诉状', { body: '[[x-1]]' })])).rejects.toThrow('成果含无效来源标识');
  const contract = before.files!.find(({ name }) => name === '合同.txt')!;
  await expect(change([update(contract.id, { body: 'x' })])).rejects.toThrow('原件和原文只可调整显示名称');
  // Identity is stricter than equal content: none of the three refused changes may even have
  // replaced the matter.
  expect(await store.get(id)).toBe(before);
  expect(await read('合同.txt')).toBe('月租金五千元');
});

test.each([
  ['a material', 'material' as const],
  ['a document that came from outside', 'document' as const],
])('an older version of %s comes back into the folder, as its newest one', async (_, role) => {
  const { id, graph, write, read, files, file, store } = await openGraphCase();
  await write('函.txt', '第一稿');
  await files.sync(id);
  const { id: fileId } = await file('函.txt');
  // The role is the one thing in which the two runs differ; what follows has to hold for both.
  await files.update(id, fileId, { role });
  await write('函.txt', '第二稿更长');
  await files.sync(id);
  const { commit } = await graph.snapshot(id);
  const history = await graph.history(id);
  // The history has the newest commit first, so the last entry above number 0 is the earliest one
  // after the start, when the file still held the first text.
  const first = history.findLast(({ number }) => number > 0)!.number;
  const request = { expectedCaseCommit: commit, reason: '恢复', fromCommit: first, nodeIds: [fileId] };
  await graph.restore(id, request, lawyer);
  expect(await read('函.txt')).toBe('第一稿');
  const { versions, currentVersionId } = await file('函.txt');
  // Restoring adds and never rewinds: the two written versions stay, and the old text comes back
  // as a third, which is the current one.
  expect([versions.length, versions.at(-1)!.id]).toEqual([3, currentVersionId]);
  expect((await graph.node(id, fileId)).revision.data.file).toEqual({ fileId, versionId: currentVersionId });
  // The service wrote the restored text into the folder itself. This sync must not take it for
  // somebody's edit, which would make a fourth version and a further commit.
  await files.sync(id);
  expect((await store.get(id)).files![0]!.versions).toHaveLength(3);
  expect((await graph.snapshot(id)).commit).toBe(commit + 1);
});

test('a result is called out of date when a fact or a question changes, not when the work is put in order', async () => {
  const { id, change, store } = await openGraphCase();
  const reviewedAt = async () => (await store.get(id)).files![0]!.versions[0]!.reviewedRevision;
  // A review notes the revision of the record it was made at. It is current as long as the record
  // still has that revision.
  const isCurrent = async () => (await reviewedAt()) === (await store.get(id)).revision;
  await change([create('付清', 'fact'), create('起诉状', 'artifact', { body: '请求支付租金。' }, id)], agent);
  // The fact and the result arrive in one change, and the result counts as based on the record
  // with that fact in it, not on the one before.
  expect((await store.get(id)).artifacts[0]!.basedOnRevision).toBe((await store.get(id)).revision);
  const review: CaseGraphChange = { op: 'confirmNode', nodeId: '起诉状' };
  // The steps run in this order on one case, and the boolean says whether the review is current
  // after each. The second review is needed: without it the result would already be out of date,
  // and the question that comes up last would prove nothing.
  const steps: [string, CaseGraphChange[], boolean][] = [
    ['it is reviewed', [review], true],
    [
      'it is put with its task',
      [create('起草', 'task'), { op: 'createRelation', kind: 'produces', from: '起草', to: '起诉状' }],
      true,
    ],
    ['the task is renamed', [update('起草', { title: '写诉状', status: 'done' })], true],
    ['a fact is corrected', [update('付清', { body: '未付清' })], false],
    ['it is reviewed again', [review], true],
    ['a question comes up', [create('何时付', 'issue')], false],
  ];
  for (const [name, changes, expected] of steps) {
    await change(changes);
    expect(await isCurrent(), name).toBe(expected);
  }
});

test('drawing in the graph leaves alone what it says nothing about', async () => {
  const { id, change, store, write, files, file, head } = await openGraphCase();
  await write('合同.txt', '月租金五千元');
  await files.sync(id);
  // These edits go through the record, not the graph, so the later drawing meets values that the
  // graph learned from there.
  await store.withActor(lawyer, async () => {
    await files.review(id, { fileId: (await file('合同.txt')).id }, 'review');
    await store.mutate(id, (matter) => {
      matter.name = '新案名';
      matter.objective = '新目标';
      matter.facts.push({ id: 'paid', text: '已付', kind: 'confirmed', sources: [], history: [] });
    });
  });
  // Kept from before the drawing, to be compared whole: a relation to a fact or a file must not
  // alter even one of their fields.
  const { facts, files: registered } = await store.get(id);
  const { id: fileId } = await file('合同.txt');
  await change([
    create('起诉', 'stage', {}, id),
    { op: 'createRelation', kind: 'relatedTo', from: 'paid', to: '起诉' },
    { op: 'createRelation', kind: 'relatedTo', from: fileId, to: '起诉' },
  ]);
  expect(await store.get(id)).toMatchObject({ name: '新案名', objective: '新目标', revision: expect.any(Number) });
  expect([(await store.get(id)).facts, (await store.get(id)).files]).toEqual([facts, registered]);
  for (const nodeId of ['paid', fileId]) expect((await head(nodeId)).review.status).toBe('confirmed');

  // The id of the case is also the id of its own node, so a new title there renames the case. The
  // objective isn't mentioned and has to stay.
  await change([
    update(id, { title: '第三个名字' }),
    update('paid', { body: '已付清' }),
    create('问', 'issue', { body: '何时付' }, id),
  ]);
  const matter = await store.get(id);
  expect(matter).toMatchObject({
    name: '第三个名字',
    objective: '新目标',
    workpapers: [{ id: '问', text: '何时付', status: 'open' }],
  });
  // A corrected text loses its confirmation even though a lawyer wrote it: the fact falls back to
  // an inference, and the old text goes into the history with the kind it had. Confirming is a
  // step of its own.
  expect(matter.facts).toMatchObject([
    { text: '已付清', kind: 'inference', history: [{ text: '已付', kind: 'confirmed' }] },
  ]);
  await change([{ op: 'confirmNode', nodeId: 'paid' }]);
  expect((await store.get(id)).facts[0]!.kind).toBe('confirmed');
});

test('what a lawyer confirmed stays confirmed until its text or its basis changes', async () => {
  const { id, change, store, write, files, file, head, folder } = await openGraphCase();
  await write('合同.txt', '月租金五千元');
  await files.sync(id);
  const { id: fileId } = await file('合同.txt');
  await store.withActor(lawyer, async () => {
    await files.review(id, { fileId }, 'review');
    await store.mutate(id, (matter) =>
      matter.facts.push({ id: 'paid', text: '已付', kind: 'confirmed', sources: [], history: [] }),
    );
  });
  const context = { commandId: randomUUID(), title: '归档' };
  // The order matters. The file is filed under 证据, taken from there to a place beside the case
  // folder, and brought back to the top of it, with a sync after each move on disk.
  const steps: [string, () => Promise<unknown>][] = [
    ['an agent files it away', () => files.organize(id, [{ fileId, toPath: '证据/合同.txt' }], context)],
    ['an agent notes a fact', () => store.mutate(id, (matter) => addFact(matter))],
    ['the lawyer delivers it', () => store.withActor(lawyer, () => files.review(id, { fileId }, 'deliver'))],
    [
      'somebody takes the file away',
      () => rename(join(folder, '证据/合同.txt'), `${folder}.txt`).then(() => files.sync(id)),
    ],
    ['somebody brings it back', () => rename(`${folder}.txt`, join(folder, '合同.txt')).then(() => files.sync(id))],
    ['it gets another category', () => files.update(id, fileId, { category: 'reference' })],
    ['it is drawn beside a stage', () => change([create('起诉', 'stage'), relate(fileId), relate('paid')])],
  ];
  for (const [name, step] of steps) {
    // The agent is the actor unless a step names another, so a confirmation that survives wasn't
    // quietly given anew by a lawyer.
    await store.withActor(agent, step);
    const reviews = [await head(fileId), await head('paid')].map(({ review }) => review.status);
    expect(reviews, name).toEqual(['confirmed', 'confirmed']);
  }
  // The file was moved, missing for a while and moved back, and is still the same file. Its review
  // would otherwise have nothing to hang on to.
  expect((await file('合同.txt')).id).toBe(fileId);
  await write('合同.txt', '月租金六千元整');
  await files.sync(id);
  await change([{ op: 'createRelation', kind: 'basedOn', from: 'paid', to: fileId }]);
  // Two causes, one for each: the file has a new text, and the fact has a new basis. The
  // `relatedTo` relations drawn before to the stage had no such effect.
  expect([await head(fileId), await head('paid')].map(({ review }) => review.status)).toEqual(['pending', 'pending']);
});

function addFact(matter: Matter): void {
  matter.facts.push({ id: randomUUID(), text: '逾期三个月', kind: 'inference', sources: [], history: [] });
}

/**
 * The stage must exist already or be created earlier in the same list of changes, as it is where
 * this is used.
 */
const relate = (from: string) => ({ op: 'createRelation', kind: 'relatedTo', from, to: '起诉' }) as const;

test('who has confirmed a result since its paper changed has seen the change', async () => {
  const { id, change, graph, store, write, files } = await openGraphCase();
  // Answers in the order of the ids. The conversion to a boolean makes a missing `needsReview`
  // count as false.
  const isStale = async (...ids: string[]) =>
    Promise.all(ids.map(async (nodeId) => Boolean((await graph.node(id, nodeId)).needsReview)));
  await write('聊天.txt', '王某：下月一定付。');
  await files.sync(id);
  const passage = (await store.get(id)).documents[0]!.anchors[0]!.id;
  const body = `被告曾承诺付款[[${passage}]]。`;
  // This makes a chain: the fact rests on the result, and the result cites the passage. A changed
  // paper therefore has to reach the fact through the result, without a relation between the two.
  await change([
    create('起诉状', 'artifact', { body }, id),
    create('承诺', 'fact', { body: '承诺付款' }),
    { op: 'createRelation', kind: 'basedOn', from: '承诺', to: '起诉状' },
  ]);
  expect(await isStale('起诉状', '承诺')).toEqual([false, false]);
  await write('聊天.txt', '王某：下月一定付。\n张某：好。');
  await files.sync(id);
  expect(await isStale('起诉状', '承诺')).toEqual([true, true]);
  // Confirming the result settles the fact too, because the fact was in doubt merely on account of
  // what lies beneath it.
  await change([{ op: 'confirmNode', nodeId: '起诉状' }]);
  expect(await isStale('起诉状', '承诺')).toEqual([false, false]);
  await write('聊天.txt', '全部删去');
  await files.sync(id);
  expect(await isStale('起诉状', '承诺')).toEqual([true, true]);

  // Taken out of the text, the paper is nothing that it rests on; put in again, it is.
  const { documents } = await store.get(id);
  await change([update('起诉状', { body: '被告曾承诺付款。' })]);
  expect(await isStale('起诉状')).toEqual([false]);
  // The citation names the passage as it was before the paper changed, so putting it back brings
  // back the doubt. Citing a passage of the newest document, as in the next change, doesn't.
  await change([update('起诉状', { body })]);
  expect(await isStale('起诉状')).toEqual([true]);
  await change([update('起诉状', { body: `被告未付款[[${documents.at(-1)!.anchors[0]!.id}]]。` })]);
  expect(await isStale('起诉状')).toEqual([false]);
});

test('what a lawyer puts away or drops on one side is gone from the other', async () => {
  const opened = await openGraphCase();
  const { id, graph, change, store, write, files } = opened;
  await write('合同.txt', '月租金五千元\n押金一万元');
  const [rent, deposit] = (await files.sync(id)).documents[0]!.anchors.map((anchor) => anchor.id);
  const question = { kind: 'question', status: 'received', text: '押金退了吗', notes: '' } as const;
  const { workpapers } = await store.withActor(lawyer, () =>
    files.saveWorkpaper(id, { ...question, sources: [rent!] }),
  );
  const { id: paperId } = workpapers![0]!;
  // A relation drawn from the question to a passage ends up among its sources in the record, after
  // the one it had.
  await change([{ op: 'createRelation', kind: 'supports', from: paperId, to: deposit! }]);
  expect((await store.get(id)).workpapers).toMatchObject([{ status: 'received', sources: [rent, deposit] }]);
  // Saving the form with one source drops the other. The graph change that follows is about the
  // notes alone, and would bring the dropped passage back if its relation were still in force.
  await store.withActor(lawyer, () => files.saveWorkpaper(id, { ...question, id: paperId, sources: [rent!] }));
  await change([update(paperId, { notes: '问过' })]);
  expect((await store.get(id)).workpapers).toMatchObject([{ notes: '问过', sources: [rent] }]);

  const { ask } = openToolsOf(opened, graph);
  const known = async () => (await ask<{ total: number }>('case_search', { query: '', scope: 'facts' })).total;
  await change([create('付过款', 'fact')]);
  expect(await known()).toBe(1);
  const { commit: fromCommit } = await graph.snapshot(id);
  await change([{ op: 'archiveNode', nodeId: '付过款' }]);
  // Archiving removes nothing from the record: the fact stays there, marked as archived, and the
  // search of the agent's tools no longer counts it.
  expect([await known(), (await store.get(id)).facts]).toMatchObject([0, [{ archived: true }]]);
  // The archiving made exactly one commit, hence the expected commit is one above the commit to
  // restore from.
  const back = { expectedCaseCommit: fromCommit + 1, reason: '恢复', fromCommit, nodeIds: ['付过款'] };
  await graph.restore(id, back, lawyer);
  expect(await known()).toBe(1);
});

test('a fact that is confirmed again in the record has been looked at, for the graph too', async () => {
  const { id, graph, store, write, files } = await openGraphCase();
  await write('合同.txt', '月租金五千元');
  const [{ anchors }] = (await files.sync(id)).documents as [Matter['documents'][number]];
  const fact = { id: 'rent', text: '月租金五千元', kind: 'confirmed', sources: [anchors[0]!.id], history: [] } as const;
  // `as const` made the arrays read-only, so the record gets copies it may change.
  await store.withActor(lawyer, () =>
    store.mutate(id, (matter) => void matter.facts.push({ ...fact, sources: [...fact.sources], history: [] })),
  );
  const isStale = async () => Boolean((await graph.node(id, 'rent')).needsReview);
  expect(await isStale()).toBe(false);
  await write('合同.txt', '月租金五千元，另付押金');
  await files.sync(id);
  expect(await isStale()).toBe(true);
  // Text and kind are what they were already. The call still counts as a fresh look at the changed
  // paper and clears the doubt.
  await store.withActor(lawyer, () => store.updateFact(id, 'rent', fact.text, 'confirmed'));
  expect(await isStale()).toBe(false);
  expect((await graph.node(id, 'rent')).revision.review).toMatchObject({ status: 'confirmed', actorId: lawyer.id });
});

test('a review that is taken back is gone from the record and the graph', async () => {
  const { id, change, store, head, files } = await openGraphCase();
  await change([create('起诉状', 'artifact', { body: '请付款。' }, id)]);
  // The three places that hold a review, in this order: the version of the file, the artifact, and
  // the node in the graph.
  const reviews = async () => {
    const { files: [file] = [], artifacts } = await store.get(id);
    const isReviewed = file!.versions.at(-1)!.reviewedAt !== undefined;
    return [isReviewed, artifacts.at(-1)!.status === 'reviewed', (await head('起诉状')).review.status === 'confirmed'];
  };
  await store.withActor(lawyer, () => files.review(id, { fileId: '起诉状' }, 'review'));
  // Place 1, the artifact, is left out of this comparison. After a confirmation in the graph, all
  // three are required.
  expect((await reviews()).filter((isReviewed, place) => place !== 1 && !isReviewed)).toEqual([]);
  // A change of the notes is enough to take the review back, although the body stays the same.
  await change([update('起诉状', { notes: '利息待核' })]);
  expect(await reviews()).toEqual([false, false, false]);
  await change([{ op: 'confirmNode', nodeId: '起诉状' }]);
  expect(await reviews()).toEqual([true, true, true]);

  await store.withActor(lawyer, async () => {
    await store.mutate(id, ({ facts }) =>
      facts.push({ id: 'paid', text: '已付', kind: 'statement', sources: [], history: [] }),
    );
    const kindAfter = async (text: string) => {
      const { facts } = await store.updateFact(id, 'paid', text, 'confirmed');
      return [facts[0]!.kind, (await head('paid')).review.status];
    };
    expect(await kindAfter('已付')).toEqual(['confirmed', 'confirmed']);
    // A call that brings a new text and asks for confirmation at once stores just the text; the
    // fact returns to `statement`, the kind it had before. The same call again finds the text
    // unchanged and confirms it.
    expect(await kindAfter('已付清')).toEqual(['statement', 'pending']);
    expect(await kindAfter('已付清')).toEqual(['confirmed', 'confirmed']);
  });
});

test('a delivery that is recorded in the graph is on record, and once', async () => {
  const { id, graph, change, store, files } = await openGraphCase();
  await change([create('函', 'artifact', { body: '请付款。' }, id)]);
  const { commit: expectedCaseCommit } = await graph.snapshot(id);
  const delivery = { op: 'milestone', nodeId: '函', milestone: 'delivered', detail: '寄给对方' } as const;
  await graph.change(id, { expectedCaseCommit, reason: '交付', changes: [delivery] }, lawyer);
  expect((await store.get(id)).files![0]!.versions).toMatchObject([{ deliveredAt: expect.any(String) }]);
  // An unrelated edit through the record, so that the version with its delivery date passes
  // through the sync again. The date must not be taken for a second delivery.
  await files.update(id, '函', { source: '本所' });
  const { audit } = (await graph.state(id)).graph;
  expect(audit.filter(({ milestone }) => milestone === 'delivered')).toHaveLength(1);
});

test('the same command changes nothing twice, also after a restart', async () => {
  const open = await openGraph();
  const { id } = await open.store.create(newCase);
  const request = { expectedCaseCommit: 0, reason: '整理', commandId: 'call-1', changes: [create('起诉', 'stage')] };
  const ask = ({ graph }: typeof open, changes: object = {}) => graph.change(id, { ...request, ...changes }, lawyer);
  // Both are under way at the same time, so the second can't rely on the first having been stored
  // when it starts.
  const [first, second] = await Promise.all([ask(open), ask(open)]);
  const reopened = await reopenGraph(open);
  // The last request still expects commit 0 while the case is at 1. It is answered with 1 and not
  // as a conflict, because a known command is recognised before its commit counts.
  expect([first.commit, second.commit, (await ask(reopened)).commit]).toEqual([1, 1, 1]);
  await expect(ask(reopened, { reason: '别的' })).rejects.toThrow('变更命令标识已用于其他内容');
  // Two who began from the same commit: the later one gets the own request back.
  await expect(ask(reopened, { commandId: 'call-2' })).rejects.toMatchObject({
    name: 'GraphConflictError',
    candidate: { changes: request.changes },
  });
});

test('a graph that is changed during an import loses nothing, and neither does the import', async () => {
  const { id, graph, files, store } = await openGraphCase();
  const outside = await temporaryFolder();
  const names = Array.from({ length: 12 }, (_, index) => `证据${index}.txt`);
  // The name is part of the text, so no two files have the same content and all twelve have to
  // arrive as separate ones.
  for (const name of names) await writeFile(join(outside, name), `${name}：租金五千元`);
  // Deliberately not awaited: the loop below changes the graph while the import is running.
  const importing = files.receiveAll(
    id,
    names.map((name) => ({ path: join(outside, name) })),
    '',
  );
  // Counts successes alone. After a conflict the same task is tried again, with a commit that is
  // read anew.
  for (let made = 0; made < 8;) {
    const { commit: expectedCaseCommit } = await graph.snapshot(id);
    // Gives the import a turn between reading the commit and using it, which is what makes a
    // conflict possible.
    await new Promise(setImmediate);
    const request = { expectedCaseCommit, reason: '整理', changes: [create(`任务${made}`, 'task', {}, id)] };
    try {
      await graph.change(id, request, lawyer);
      made += 1;
    } catch (error) {
      expect(error).toMatchObject({ name: 'GraphConflictError', candidate: { changes: request.changes } });
    }
  }
  expect((await importing).failures).toEqual([]);
  const { matter, graph: state } = await graph.state(id);
  expect(matter.files).toHaveLength(names.length);
  expect(state.nodes.filter(({ kind }) => kind === 'task')).toHaveLength(8);
  expect(state.nodes.filter(({ kind }) => kind === 'source')).toHaveLength(names.length);
  // The numbers have to run 0, 1, 2 and so on, without a gap or a repetition, although two writers
  // took turns.
  expect(state.commits.map(({ number }) => number)).toEqual(state.commits.map((_, index) => index));
  expect(await store.get(id)).toBe(matter);
});

test('a lawyer’s edit of one node asks only whether that node is as it was', async () => {
  const { id, graph, change } = await openGraphCase();
  await change([create('起诉', 'stage'), create('执行', 'stage')]);
  const seen = (await graph.node(id, '起诉')).revision.id;
  // The expected commit of 0 is long outdated on purpose. Together with the id of a node revision
  // it is no obstacle; that revision is what gets compared.
  const edit = (changes: CaseGraphChange[], actor = lawyer, expectedNodeRevisionId = seen) =>
    graph.change(id, { expectedCaseCommit: 0, reason: '改', changes, expectedNodeRevisionId }, actor);
  await change([update('执行', { notes: 'x' })]);
  await edit([update('起诉', { notes: '一' })]);
  // `seen` was current for the edit before, which gave the node a new revision. The same id is now
  // out of date, and this one conflicts.
  await expect(edit([update('起诉', { notes: '二' })])).rejects.toMatchObject({
    name: 'GraphConflictError',
    expected: 0,
  });
  const refusal = '准确版本提交仅用于人工操作同一个节点。';
  await expect(edit([update('起诉', {}), update('执行', {})])).rejects.toThrow(refusal);
  await expect(edit([update('起诉', {})], agent)).rejects.toThrow(refusal);
});

test('an agent works where the lawyer lets it', async () => {
  const { id, graph, change, store } = await openGraphCase();
  await change([
    create('起诉', 'stage', {}, id),
    create('执行', 'stage', {}, id),
    create('写诉状', 'task', {}, '起诉'),
    create('申请', 'task', {}, '执行'),
    create('已付', 'fact'),
  ]);
  // Replaces the whole policy, so a stage that was active before is gone unless it is passed
  // again.
  const policy = (changes: Partial<ExecutionPolicy>) =>
    store.mutate(id, (matter) => {
      matter.executionPolicy = { mode: 'collaborative', commandPermission: 'any', revision: 1, ...changes };
    });
  const attempt = (...changes: CaseGraphChange[]) => change(changes, agent);
  const blocked = '宿主执行策略已阻止图写入，请查看案件执行方式及待确认阶段。';
  // The read-only permission wins over the mode, however free that is.
  await policy({ commandPermission: 'read-only', mode: 'yolo' });
  await expect(attempt(update('写诉状', { notes: 'x' }))).rejects.toThrow(blocked);
  await expect(graph.authorizeLegacyEdit(id, '已付', true)).rejects.toThrow(blocked);
  await policy({});
  await expect(attempt(update('写诉状', { notes: 'x' }))).rejects.toThrow(blocked);
  await policy({ activeStage: { id: '起诉', title: '起诉' } });
  // With a stage active, the agent may change a task inside it and base that task on one outside.
  // A `relatedTo` relation to the same outside task is refused below.
  await attempt(update('写诉状', { notes: 'x' }), {
    op: 'createRelation',
    kind: 'basedOn',
    from: '写诉状',
    to: '申请',
  });
  const elsewhere = '请调用 case_stage_enter 进入目标阶段“执行”并等待律师放行。';
  // The new task would hang under 申请, which belongs to 执行. The stage is found by going up through
  // the parents, and it isn't the active one.
  await expect(attempt(create('x', 'task', {}, '申请'))).rejects.toThrow(elsewhere);
  await expect(attempt({ op: 'createRelation', kind: 'relatedTo', from: '写诉状', to: '申请' })).rejects.toThrow(
    elsewhere,
  );

  const edit = () => store.withActor(agent, () => graph.authorizeLegacyEdit(id, '已付', false));
  await expect(edit()).rejects.toThrow('修改已有节点需要本案有效的节点或分支授权；请先在案件图中授权。');
  const { id: grantId } = await graph.grant(id, { scope: 'nodes', nodeIds: ['已付'] }, lawyer);
  await edit();
  // The grant is what let the edit through: once it is revoked, the same call is refused as
  // before.
  await graph.revoke(id, grantId, lawyer);
  await expect(edit()).rejects.toThrow('修改已有节点需要本案有效');
  await expect(graph.authorizeLegacyEdit(id, 'x', true)).rejects.toThrow('已有成果不属于当前案件图');
});

test('a cancelled change leaves the case as it was, and a file that can’t be written doesn’t fail one', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { id, graph, store, folder } = await openGraphCase();
  const before = await store.get(id);
  // Used twice with the same expected commit. The second attempt can succeed just because the
  // cancelled one left no commit behind.
  const request = { expectedCaseCommit: 0, reason: '写', changes: [create('函', 'artifact', { body: '请付款' })] };
  await expect(graph.change(id, request, lawyer, () => true)).rejects.toThrow('任务已取消，图变更未提交');
  expect(await store.get(id)).toBe(before);
  // A plain file now has the name of the folder into which results are written, so the Word file
  // can't be put there.
  await writeFile(join(folder, '文书'), 'a file where the folder belongs');
  const { warnings, commit } = await graph.change(id, request, lawyer);
  // The change is stored as commit 1 all the same, and the trouble with the file is reported as a
  // warning beside it.
  expect([commit, warnings]).toMatchObject([1, [{ message: '目标位置被同名文件或目录占用，新版本已保留' }]]);
});

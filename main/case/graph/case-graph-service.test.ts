/*
 * Tests the service together with a real store and a real database in a temporary folder. Most
 * tests create a case through the store, change it with `mutate` and then look at the commits,
 * nodes or grants that came of it. A restart is played by `reopenGraph` or by a new service on the
 * same root. Who makes a change is decided by `withActor`, and the later tests use that to run the
 * same change as an agent and as the lawyer. A refusal is mostly recognised by its message, so the
 * Chinese texts here must match those in the code.
 */
import { randomUUID } from 'node:crypto';
import { readFile, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Actor, ExecutionPolicy, FactRecord, Matter } from '../../../common/case.ts';
import { caseFiles } from '../files/case-files.ts';
import { MatterStore } from '../record/matter-store.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { CaseGraphService } from './case-graph-service.ts';
import { databasePath } from './database-path.ts';
import { createGrant } from '../../../common/case-graph/grants.ts';
import { changeGraph, lawyer, newCase, openGraph, type OpenGraph, reopenGraph } from './testing/open-graph.ts';

/**
 * An agent's saves are held against the execution policy of the case; those made without
 * `withActor` here are not.
 */
const agent: Actor = { kind: 'agent', id: 'thread', accountId: 'local', sessionId: 'thread' };

const factOf = (text: string): FactRecord => ({ id: randomUUID(), text, kind: 'record', sources: [], history: [] });

async function commitOf({ graph }: OpenGraph, id: string): Promise<number> {
  return (await graph.state(id)).graph.currentCommit;
}

test('A case and its graph are saved together and are there after a restart', async () => {
  const opened = await openGraph();
  const { store } = opened;
  const { id } = await store.create(newCase);
  // Creating the case is itself commit 0, so the two facts below lead to commit 2.
  expect(await commitOf(opened, id)).toBe(0);
  // Two saves at once are two commits.
  await Promise.all(['已付租金', '未付押金'].map((text) => store.mutate(id, ({ facts }) => facts.push(factOf(text)))));
  expect(await commitOf(opened, id)).toBe(2);
  // The record's own counter isn't part of what the graph shows, so this save is stored without a
  // commit.
  const saved = await store.mutate(id, (matter) => (matter.revision += 1));
  expect(await commitOf(opened, id)).toBe(2);
  // Reading twice gives the very same object, not just an equal one.
  expect(await store.get(id)).toBe(await store.get(id));

  const again = await reopenGraph(opened);
  expect(await again.store.get(id)).toEqual(saved);
  expect(await again.store.list()).toMatchObject([{ id, name: newCase.name }]);
  const { nodes, readonly } = await again.graph.snapshot(id);
  // The case comes first and the facts follow in the order in which they were added, which also
  // shows that neither of the two simultaneous saves was lost.
  expect(nodes.map(({ revision }) => revision.data.title)).toEqual([newCase.name, '已付租金', '未付押金']);
  expect(readonly).toBe(false);
  // What is only saved once more brings nothing new.
  await again.store.mutate(id, () => undefined);
  expect(await commitOf(again, id)).toBe(2);
});

test('After damage a case goes on from the copy of its database, and finds its papers again', async () => {
  const folder = await temporaryFolder();
  const first = await openGraph();
  const { id } = await first.store.create(newCase);
  await first.store.mutate(id, (matter) => void (matter.projectPath = folder));
  await writeFile(join(folder, 'a.txt'), '甲');
  await caseFiles(first.store).sync(id);
  // Once the database has been opened again, a copy lies beside it that knows `a.txt` but not yet
  // `b.txt`.
  const second = await reopenGraph(first);
  const path = databasePath(first.root);
  const copy = await readFile(`${path}.copy`);
  await writeFile(join(folder, 'b.txt'), '乙');
  await caseFiles(second.store).sync(id);
  await second.store.drain();
  await second.graph.close();
  // The earlier copy goes back in place, whatever the later work has left there, so that the
  // restored case is certain to lack `b.txt`. Emptying the database file then forces the next
  // start to use it.
  await writeFile(`${path}.copy`, copy);
  await truncate(path);

  const restored = vi.fn();
  const graph = new CaseGraphService(first.root, 'local', () => true, restored);
  onTestFinished(() => graph.close());
  const store = new MatterStore(first.root, graph);
  await store.initialize();
  expect(restored).toHaveBeenCalledExactlyOnceWith(expect.any(Date));
  const files = caseFiles(store);
  // The restored record knows only `a.txt`. Syncing finds `b.txt` in the folder again, and neither
  // paper counts as missing.
  const matter = await files.sync(id);
  expect(matter.files?.map(({ name, missing }) => [name, missing])).toEqual(
    ['a.txt', 'b.txt'].map((name) => [name, undefined]),
  );
  const { id: fileId, currentVersionId: versionId } = matter.files![1]!;
  // An edit names the version it starts from, so this shows that the paper found again has a
  // version that fits what lies in the folder.
  expect(await files.edit(id, { fileId, versionId }, '乙', '丙')).toMatchObject({ conflict: false });
});

test('A case from before the graph can be read, but waits for its migration', async () => {
  const opened = await openGraph();
  // A store without a graph writes the record alone, which is how a case from before the graph
  // looks.
  const old = await new MatterStore(opened.root).create(newCase);
  expect((await opened.store.get(old.id)).name).toBe(newCase.name);
  const refused = '旧案件迁移尚未通过目标平台验证，原案件和历史已保留';
  await expect(opened.store.mutate(old.id, () => undefined)).rejects.toThrow(refused);
  await expect(opened.graph.snapshot(old.id)).rejects.toThrow(refused);
  // A demonstration case is let in without the migration check refusing it. The snapshot itself
  // brings it into the graph, where it has one node, the case.
  const demonstration = await new MatterStore(opened.root).create(newCase, true);
  expect((await opened.graph.snapshot(demonstration.id)).nodes).toHaveLength(1);
});

test('After a change of account nothing is answered or saved any more', async () => {
  let active = true;
  const { store, graph } = await openGraph(undefined, () => active);
  const { id } = await store.create(newCase);
  const switched = '案件账号已切换，请重新打开当前案件';
  // The reading starts while the account is still active and is awaited only after the change, so
  // it is the check after the operation that refuses it. The two calls below already fail at the
  // check before it.
  const reading = graph.snapshot(id);
  active = false;
  await expect(reading).rejects.toThrow(switched);
  await expect(store.get(id)).rejects.toThrow(switched);
  await expect(store.mutate(id, () => undefined)).rejects.toThrow(switched);
});

test('Leaving an account takes back what its agents were granted, a restart doesn’t', async () => {
  let opened = await openGraph();
  const { id } = await opened.store.create(newCase);
  const { matter, graph } = await opened.graph.state(id);
  const granted = createGrant(graph, { scope: 'case', nodeIds: [] }, opened.graph.context(lawyer));
  // The grant is stored directly on the commit it was computed from, without going through a
  // request.
  await opened.graph.persist(matter, granted, graph.currentCommit, { kind: 'grant' });
  opened = await reopenGraph(opened);
  expect(await opened.graph.grants(id)).toHaveLength(1);

  // As for an owner who isn't there any more.
  await opened.graph.close();
  const dormant = new CaseGraphService(opened.root, 'local', () => false);
  // The store is made only for the service, which needs one to take back grants. The service isn't
  // active, so revoking has to work for an owner who has already left.
  new MatterStore(opened.root, dormant);
  const closing = dormant.close(true);
  // A second call during closing gets the promise of the first one, even though it doesn't ask for
  // revoking.
  expect(dormant.close()).toBe(closing);
  await closing;
  opened = await openGraph(opened.root);
  expect(await opened.graph.grants(id)).toEqual([]);
  // Revoked grants are no longer listed, but they stay in the graph with the name of who revoked
  // them, and the audit keeps an entry.
  const { audit, grants } = (await opened.graph.state(id)).graph;
  expect(audit.at(-1)).toMatchObject({ kind: 'grantRevoked', actor: { id: 'account-switch', accountId: 'local' } });
  expect(grants).toMatchObject([{ revokedBy: 'account-switch' }]);
});

const stage = { id: 'a', title: '起诉' };
/**
 * Each entry holds only what differs from the policy in the test below, which is `yolo` with any
 * command allowed. An empty one therefore allows everything.
 */
const policies: Record<string, Partial<ExecutionPolicy>> = {
  'may do anything': {},
  'may only read': { commandPermission: 'read-only' },
  'has to wait for a stage': { mode: 'collaborative' },
  'works in a stage': { mode: 'collaborative', activeStage: stage },
  'waits for the next stage': {
    mode: 'collaborative',
    activeStage: stage,
    pendingStage: { ...stage, requestedBy: '', requestedAt: '' },
  },
};
/**
 * The three refused cases share this message, whether the reason is the permission or the stage.
 */
const refused = '宿主执行策略已阻止图写入，请查看案件执行方式及待确认阶段。';

test.for<[string, string | undefined]>([
  ['may do anything', undefined],
  ['may only read', refused],
  ['has to wait for a stage', refused],
  ['works in a stage', undefined],
  ['waits for the next stage', refused],
])('An agent that %s changes a fact of the record: %s', async ([name, message]) => {
  const { store } = await openGraph();
  const { id } = await store.create(newCase);
  await store.mutate(id, (matter) => {
    matter.facts.push(factOf('租金五千元'));
    matter.executionPolicy = { mode: 'yolo', commandPermission: 'any', revision: 0, ...policies[name] };
  });
  // Kept so that a refused change can be shown to leave the record exactly as it was.
  const before = await store.get(id);
  const change = (action: (matter: Matter) => unknown) => store.withActor(agent, () => store.mutate(id, action));
  const rewrite = change(({ facts }) => (facts[0]!.text = '租金六千元'));
  if (message === undefined) await rewrite;
  else await expect(rewrite).rejects.toMatchObject({ name: 'GraphPermissionError', message });
  if (message !== undefined) expect(await store.get(id)).toEqual(before);
  // What is new changes nothing that was there.
  await change(({ facts }) => facts.push(factOf('押金一万元')));
});

test('An agent that works in one stage leaves the facts of another one alone', async () => {
  const opened = await openGraph();
  const { store } = opened;
  const { id } = await store.create(newCase);
  const { facts } = await store.mutate(id, (matter) => {
    matter.facts.push(factOf('租金五千元'));
    matter.executionPolicy = { mode: 'collaborative', commandPermission: 'any', revision: 0, activeStage: stage };
  });
  // Puts the fact into stage `b`, while the policy has the agent working in stage `a`. In the test
  // above no stage contained the fact, so working in a stage was enough to change it.
  await changeGraph(opened, id, [
    { op: 'createNode', id: 'b', kind: 'stage', data: { title: '执行' } },
    { op: 'createRelation', kind: 'contains', from: 'b', to: facts[0]!.id },
  ]);
  const rewrite = () => store.mutate(id, ({ facts }) => (facts[0]!.text = '租金六千元'));
  await expect(store.withActor(agent, rewrite)).rejects.toThrow(
    '请调用 case_stage_enter 进入目标阶段“执行”并等待律师放行。',
  );
  // The very same change goes through for the lawyer, since the policy binds agents only.
  await store.withActor(lawyer, rewrite);
});

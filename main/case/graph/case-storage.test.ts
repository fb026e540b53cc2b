/*
 * Tests the storage on a real database file, without the service or a store. The helpers build a
 * minimal case by hand and grow it one fact and one commit at a time, and the tests save these
 * pairs and compare what comes back. Opening again gives a storage with an empty memory, which
 * tells what is in the file from what was only remembered. Two tests reach around the storage: one
 * loses an answer on its way, the other damages rows directly.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { expect, onTestFinished, test } from 'vitest';
import type { FactRecord, Matter } from '../../../common/case.ts';
import type { CaseGraphState } from '../../../common/graph-records.ts';
import { CaseStorage } from './case-storage.ts';
import { GraphWorkerClient } from './graph-worker-client.ts';

const at = '2027-01-01T00:00:00.000Z';
const actor = { kind: 'system', id: 'case-service' } as const;

/**
 * The smallest pair that fits together: one node for the case, its one revision and commit 0, all
 * under the same case id.
 */
function firstCase(id: string): { matter: Matter; graph: CaseGraphState } {
  const rest = { documents: [], facts: [], artifacts: [], runs: [] };
  const text = { name: `案件 ${id}`, position: '原告', objective: '收回租金' };
  const matter = {
    schemaVersion: 1,
    id,
    ...text,
    synthetic: false,
    revision: 0,
    createdAt: at,
    updatedAt: at,
    ...rest,
  };
  const revision = { id: 'r0', nodeId: id, commit: 0, at, actor, data: { title: text.name }, archived: false };
  const commit = {
    id: 'c0',
    number: 0,
    parent: null,
    at,
    actor,
    reason: '',
    nodeRevisionIds: [],
    relationRevisionIds: [],
  };
  const graph: CaseGraphState = {
    schemaVersion: 1,
    caseId: id,
    currentCommit: 0,
    baselineAt: at,
    nodes: [{ id, caseId: id, kind: 'case', currentRevisionId: 'r0', createdAt: at }],
    nodeRevisions: [{ ...revision, review: { status: 'pending' } }],
    relations: [],
    relationRevisions: [],
    commits: [commit],
    audit: [],
    grants: [],
  };
  return { matter: matter as Matter, graph };
}

/** The same case with one more fact, of which only the record tells. */
function withFact({ matter, graph }: ReturnType<typeof firstCase>, text: string): ReturnType<typeof firstCase> {
  const number = graph.currentCommit + 1;
  const fact: FactRecord = { id: `f${number}`, text, kind: 'record', sources: [], history: [] };
  const commit = { ...graph.commits[0]!, id: `c${number}`, number, parent: number - 1 };
  return {
    matter: { ...matter, updatedAt: `${at}${number}`, facts: [...matter.facts, fact] },
    graph: { ...graph, currentCommit: number, commits: [...graph.commits, commit] },
  };
}

async function openStorage() {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-graph-'));
  const path = join(folder, 'cases.lbug');
  const clients: GraphWorkerClient[] = [];
  onTestFinished(async () => {
    // The clients have to let go of the file before its folder can be removed. Earlier ones may be
    // closed a second time here.
    for (const client of clients) await client.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const open = async () => {
    // Closes the client before, so one at a time works on the file.
    await clients.at(-1)?.close();
    const client = new GraphWorkerClient(path);
    clients.push(client);
    return { client, storage: new CaseStorage(client) };
  };
  return { path, open };
}

let commands = 0;
/**
 * Every save is a new command with its own number. Without `expectedCommit` the key is left out
 * entirely, instead of being passed as undefined.
 */
const save = (storage: CaseStorage, stored: ReturnType<typeof firstCase>, expectedCommit?: number) =>
  storage.write({ ...stored, commandId: `${++commands}`, ...(expectedCommit !== undefined && { expectedCommit }) });

test('A case that grows comes back whole, from memory as the same object', async () => {
  const { open } = await openStorage();
  const { storage } = await open();
  let stored = firstCase('a');
  // A case that isn't stored yet can be saved with -1 as its expected commit.
  await save(storage, stored, -1);
  // Texts that are easily spoiled on the way: quotation marks with a line break, half surrogate
  // pairs that UTF-8 can't express, and one of 60,000 characters.
  for (const text of ['租金五千元。', '“押金”一万元。\n', '\ud800'.repeat(3), '已付'.repeat(30_000), '未付']) {
    const before = stored.graph.currentCommit;
    stored = withFact(stored, text);
    await save(storage, stored, before);
  }
  // One in the middle is taken out: what follows it is named where it lay before.
  const [first, , ...others] = stored.matter.facts;
  stored = { ...stored, matter: { ...stored.matter, facts: [first!, ...others] } };
  // The graph is the same as in the save before, so the record shrinks from five facts to four
  // without a new commit.
  await save(storage, stored);
  expect(await storage.readMatter('a')).toBe(stored.matter);
  expect((await storage.readState('a'))!.graph).toBe(stored.graph);

  const { storage: reopened } = await open();
  const matter = await reopened.readMatter('a');
  expect(matter).toEqual(stored.matter);
  const read = (await reopened.readState('a'))!;
  expect(read).toEqual(stored);
  // Record and state share one object in memory, also when the record was read first.
  expect(read.matter).toBe(matter);
  stored = withFact(read, '重启后');
  await save(reopened, stored, read.graph.currentCommit);
  // Without this the next read could be answered from memory and would say nothing about the file.
  reopened.forget('a');
  expect(await reopened.readState('a')).toEqual(stored);
  expect((await reopened.list()).map(({ id }) => id)).toEqual(['a']);
});

test('Of two writes on the same commit one is stored', async () => {
  const { open } = await openStorage();
  const { storage } = await open();
  const stored = firstCase('a');
  await save(storage, stored);
  // Both were made from commit 0 and both want to become commit 1, so whichever comes second no
  // longer finds the commit it expects.
  const both = await Promise.allSettled(['甲', '乙'].map((text) => save(storage, withFact(stored, text), 0)));
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  expect((await storage.readState('a'))!.matter.facts).toHaveLength(1);
});

test('A write whose answer was lost counts as done', async () => {
  const { open } = await openStorage();
  const { client, storage } = await open();
  const call = client.call.bind(client);
  client.call = async (method, args, transfer) => {
    const answer = await call(method, args, transfer);
    // Throws only after the worker has answered, so the case is stored although the caller sees a
    // failure. The storage has to find out that its command went through and still return commit
    // 0.
    if (method === 'putCase') throw new Error('案件图命令超时；提交结果需按命令标识确认');
    return answer;
  };
  const stored = firstCase('a');
  expect(await save(storage, stored)).toEqual({ commit: 0 });
  expect(await storage.readState('a')).toEqual(stored);
  // The stored commit is 0, not 7. A write that was really refused must not pass for one whose
  // answer was lost.
  await expect(save(storage, withFact(stored, ''), 7)).rejects.toThrow('案件图已更新，请刷新后重试');
});

test('Opening a damaged case says so, and the others are there', async () => {
  const { path, open } = await openStorage();
  const { client, storage } = await open();
  for (const id of ['a', 'b', 'c']) await save(storage, firstCase(id));
  await client.close();
  const raw = new DatabaseSync(path);
  // Spoils the JSON of the record of `a`, and below that of the node revisions of `b`, so each
  // read fails at a different part. The client is closed by then, and the rows are changed without
  // it.
  raw.exec(`UPDATE Matter SET payload = replace(payload, '{', '[') WHERE id = 'a'`);
  raw.exec(`UPDATE NodeRevision SET payload = '{"id":' WHERE caseId = 'b'`);
  raw.close();
  const { storage: reopened } = await open();
  // The list still names all three cases, so damage shows only when the case itself is read.
  expect(await reopened.list()).toHaveLength(3);
  await expect(reopened.readMatter('a')).rejects.toThrow('案件记录已损坏');
  await expect(reopened.readState('b')).rejects.toThrow('案件记录已损坏');
  // The undamaged case can be read and also saved as usual.
  await save(reopened, withFact((await reopened.readState('c'))!, '照常'));
});

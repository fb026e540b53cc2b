/*
 * Tests GraphDatabase against real files in temporary folders. firstGraph makes a small case and
 * changed derives its next commit; putCase sends either as the lines of text a real write brings,
 * and readCase joins the pieces that come back. Most tests write a case, do something to the
 * database or its file, and compare what is read afterwards with listsOf of the expected graph.
 * Closing matters in many of them: it empties the memory, so that the next read has to come from
 * the file, and it brings the copy beside the file up to date.
 */
import { randomBytes } from 'node:crypto';
import { copyFile, mkdtemp, open, readFile, rename, rm, stat, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CaseGraphState } from '../common/graph-records.ts';
import { GraphDatabase, IncomingWrite } from './graph-database.ts';
import { type CaseWrite, graphLists, type Piece } from './messages.ts';
import { failureText } from './open-database.ts';

/**
 * Without readonly, so that the tests can put together spoilt graphs with lists of their own.
 */
type Graph = { -readonly [Name in keyof CaseGraphState]: CaseGraphState[Name] };

const at = '2027-01-01T00:00:00.000Z';
const actor = { kind: 'system', id: 'case-service' } as const;

/** A case with a fact that rests on nothing yet. */
function firstGraph(caseId = 'case'): Graph {
  // The current revision is named after the node: 'fact' points to 'fact-1', which
  // revision('fact') makes below. The two have to agree, or the write is refused.
  const node = (id: string, kind: 'case' | 'fact') =>
    ({ id, caseId, kind, currentRevisionId: `${id}-1`, createdAt: at }) as const;
  // The undefined notes are dropped when the record becomes JSON, so a revision comes back without
  // that key. The Chinese title takes text of several bytes a character through the whole way.
  const revision = (nodeId: string) =>
    ({
      id: `${nodeId}-1`,
      nodeId,
      commit: 0,
      at,
      actor,
      data: { title: `标题 ${nodeId}`, notes: undefined as unknown as string },
      archived: false,
      review: { status: 'pending' },
    }) as const;
  // One grant is in force and one is revoked already, since the rules for the two differ. The node
  // and relation revisions belong to commit 0, like the baseline.
  return {
    schemaVersion: 1,
    caseId,
    currentCommit: 0,
    baselineAt: at,
    nodes: [node(caseId, 'case'), node('fact', 'fact')],
    nodeRevisions: [revision(caseId), revision('fact')],
    relations: [
      { id: 'r', caseId, kind: 'contains', from: caseId, to: 'fact', currentRevisionId: 'r-1', createdAt: at },
    ],
    relationRevisions: [{ id: 'r-1', relationId: 'r', commit: 0, at, actor, archived: false }],
    commits: [
      { id: 'c0', number: 0, parent: null, at, actor, reason: '基线', nodeRevisionIds: [], relationRevisionIds: [] },
    ],
    audit: [{ id: 'a0', caseCommit: 0, at, actor, kind: 'baseline', detail: '基线' }],
    grants: [
      { id: 'g', caseId, scope: 'case', nodeIds: [], createdAt: at, createdBy: 'lawyer' },
      {
        id: 'old',
        caseId,
        scope: 'case',
        nodeIds: [],
        createdAt: at,
        createdBy: 'lawyer',
        revokedAt: at,
        revokedBy: 'lawyer',
      },
    ],
  };
}

/** The next commit: the fact gets another title. */
function changed(graph: Graph): Graph {
  // From commit 0 this gives commit 1 with revision 'fact-2', and from there commit 2 with
  // 'fact-3'. History is only added to, so nodeRevisions[1] stays the first revision of the fact
  // however often this is applied.
  const number = graph.currentCommit + 1;
  const id = `fact-${number + 1}`;
  const revision = { ...graph.nodeRevisions[1]!, id, commit: number, data: { title: '改正' } };
  return {
    ...graph,
    currentCommit: number,
    nodes: graph.nodes.map((node) => (node.id === 'fact' ? { ...node, currentRevisionId: id } : node)),
    nodeRevisions: [...graph.nodeRevisions, revision],
    commits: [...graph.commits, { ...graph.commits[0]!, id: `c${number}`, number, parent: number - 1 }],
  };
}

/**
 * Shared by all tests of this file, so that each write has a command of its own unless a test
 * names one. A command used twice for a case would be answered from its receipt and never judged.
 */
let commands = 0;

function putCase(database: GraphDatabase, graph: Graph, options: Partial<CaseWrite> & { record?: object } = {}) {
  // The record is taken out of the options because it travels as a piece, while the rest overrides
  // fields of the write itself.
  const { record = { id: graph.caseId, name: '张某诉王某' }, ...rest } = options;
  const write: CaseWrite = {
    caseId: graph.caseId,
    commandId: `command ${++commands}`,
    signature: 'content',
    entry: { id: graph.caseId },
    currentCommit: graph.currentCommit,
    baselineAt: graph.baselineAt,
    ...rest,
  };
  // The last line has no line break after it, and an empty list becomes an empty text. The reader
  // of incoming pieces has to cope with both.
  const lines = (records: readonly unknown[]) =>
    Buffer.from(records.map((record) => JSON.stringify(record)).join('\n'));
  const pieces: Piece[] = graphLists.map((list) => ({ list, text: lines(graph[list]) }));
  return database.putCase(write, new IncomingWrite().add([{ list: 'matter', text: lines([record]) }, ...pieces]));
}

/**
 * Asks for the whole case: no known command, so the record is sent too, and no choice of lists.
 */
async function readCase(database: GraphDatabase, caseId = 'case') {
  const texts: Record<string, string> = {};
  const head = await database.readCase(caseId, undefined, undefined, async (pieces) => {
    for (const piece of pieces) {
      // A long list comes in several pieces, which are joined in the order of their arrival.
      if ('text' in piece) texts[piece.list] = (texts[piece.list] ?? '') + Buffer.from(piece.text).toString();
    }
  });
  const parse = (text = '') => text.split('\n').flatMap((line) => (line.trim() ? [JSON.parse(line) as unknown] : []));
  const lists = Object.fromEntries(graphLists.map((list) => [list, parse(texts[list])]));
  // Undefined when the case isn't stored, since then there is no head.
  return head && { head, matter: parse(texts['matter'])[0], lists };
}

async function openNew(): Promise<{ database: GraphDatabase; path: string }> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-graph-'));
  // The folder 'graph' doesn't exist yet, so the first write has to make it as well.
  const path = join(folder, 'graph', 'cases.lbug');
  const database = new GraphDatabase(path);
  onTestFinished(async () => {
    // The database is closed before its folder goes: an open file can't be deleted everywhere, and
    // closing may still write a copy.
    await database.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  return { database, path };
}

/**
 * The detour through JSON drops keys that are undefined, as storing does, so that the two sides
 * can be compared.
 */
const listsOf = (graph: Graph) =>
  JSON.parse(JSON.stringify(Object.fromEntries(graphLists.map((list) => [list, graph[list]]))));

test('A case comes back as it was written, also after a restart', async () => {
  const { database, path } = await openNew();
  const graph = firstGraph();
  expect(await readCase(database)).toBeUndefined();
  // For a case that isn't stored yet, the expected commit is -1.
  await putCase(database, graph, { expectedCommit: -1 });
  const next = changed(graph);
  expect(await putCase(database, next, { commandId: 'last', expectedCommit: 0 })).toEqual({ commit: 1 });
  // A second case in the same file must not show up in what is read of the first.
  await putCase(database, firstGraph('other'));
  await database.close();
  const reopened = new GraphDatabase(path);
  onTestFinished(() => reopened.close());
  expect(await readCase(reopened)).toEqual({
    head: { command: 'last', currentCommit: 1, baselineAt: at },
    matter: { id: 'case', name: '张某诉王某' },
    lists: listsOf(next),
  });
  // Only what is new has to be sent, as long as it builds on the last write.
  const third = changed(next);
  // The third graph has four node revisions and three commits. Only the last of each is new, at
  // index 3 and index 2, and of the nodes only the fact at index 1 has changed.
  const news = {
    ...third,
    nodes: [third.nodes[1]!],
    nodeRevisions: [third.nodeRevisions[3]!],
    commits: [third.commits[2]!],
  };
  const rest = { relations: [], relationRevisions: [], audit: [], grants: [] };
  // The last command was 'last', so a write that builds on another one is answered with 'stale'
  // and stores nothing.
  expect(await putCase(reopened, { ...news, ...rest }, { after: 'an earlier one' })).toBe('stale');
  // The database was reopened, so the command this is compared with comes from the file.
  expect(await putCase(reopened, { ...news, ...rest }, { after: 'last' })).toEqual({ commit: 2 });
  expect((await readCase(reopened))!.lists).toEqual(listsOf(third));
});

test('A repeated command is answered, not carried out again', async () => {
  const { database } = await openNew();
  const graph = firstGraph();
  await putCase(database, graph, { commandId: 'first' });
  await putCase(database, changed(graph));
  // The case stands at commit 1 by now, but the answer is the one from the first time, commit 0.
  // The receipt is looked up before the graph is judged; otherwise this older graph would be
  // refused.
  expect(await putCase(database, graph, { commandId: 'first' })).toEqual({ commit: 0 });
  // The same command with another signature is a different write under a used name, and must not
  // get the old answer.
  await expect(putCase(database, graph, { commandId: 'first', signature: 'other' })).rejects.toThrow(
    '提交标识已用于不同内容',
  );
  expect(await database.receipt('case', 'first')).toEqual({
    caseId: 'case',
    commandId: 'first',
    signature: 'content',
    commit: 0,
  });
  // Neither repetition has set the case back to commit 0.
  expect((await readCase(database))!.head.currentCommit).toBe(1);
});

const first = <Item>([item]: readonly Item[]) => item!;

// Each row holds the expected message, a change that spoils a good graph, and options for the
// write where the fault lies there. The graph to be spoilt is at commit 1 and is stored already,
// so an expected commit of 0 or -1 is out of date, a current commit of 3 leaves out 2, and 0 goes
// back.
test.for<[string, (graph: Graph) => Graph, Partial<CaseWrite>?]>([
  ['案件图提交标识无效', (graph) => graph, { signature: '' }],
  ['案件图提交标识无效', (graph) => graph, { entry: { id: 'other' } }],
  ['案件图已更新，请刷新后重试', (graph) => graph, { expectedCommit: 0 }],
  ['案件图已更新，请刷新后重试', (graph) => graph, { expectedCommit: -1 }],
  ['案件图基线或提交序号无效', (graph) => ({ ...graph, currentCommit: 3 })],
  ['案件图基线或提交序号无效', (graph) => ({ ...graph, currentCommit: 0 })],
  ['案件图基线或提交序号无效', (graph) => ({ ...graph, baselineAt: '2028-01-01T00:00:00.000Z' })],
  ['案件图关系不能跨案件或指向缺失节点', (graph) => ({ ...graph, nodes: [...graph.nodes, first(graph.nodes)] })],
  ['案件图关系不能跨案件或指向缺失节点', (graph) => ({ ...graph, nodes: [first(graph.nodes)] })],
  [
    '案件图关系不能跨案件或指向缺失节点',
    (graph) => ({ ...graph, nodes: [...graph.nodes, { ...first(graph.nodes), id: 'new', caseId: 'other' }] }),
  ],
  [
    '案件图版本关联无效',
    (graph) => ({ ...graph, nodes: graph.nodes.map((node) => ({ ...node, currentRevisionId: 'fact-1' })) }),
  ],
  ['案件图节点或关系只能归档，不能删除', (graph) => ({ ...graph, relations: [], relationRevisions: [] })],
  ['节点身份不可修改', (graph) => ({ ...graph, nodes: graph.nodes.map((node) => ({ ...node, kind: 'issue' })) })],
  ['关系身份不可修改', (graph) => ({ ...graph, relations: graph.relations.map((one) => ({ ...one, createdAt: '' })) })],
  ['案件图历史不得删除、重排或重复', (graph) => ({ ...graph, audit: [] })],
  ['案件图历史不得删除、重排或重复', (graph) => ({ ...graph, commits: graph.commits.toReversed() })],
  ['案件图历史不得删除、重排或重复', (graph) => ({ ...graph, audit: [...graph.audit, ...graph.audit] })],
  [
    '案件图历史版本不可覆盖',
    (graph) => ({ ...graph, nodeRevisions: graph.nodeRevisions.map((one) => ({ ...one, archived: true })) }),
  ],
  ['授权记录不得删除', (graph) => ({ ...graph, grants: [] })],
  [
    '授权身份或已撤销记录不可修改',
    (graph) => ({ ...graph, grants: graph.grants.map((grant) => ({ ...grant, createdBy: 'agent' })) }),
  ],
  [
    '授权身份或已撤销记录不可修改',
    (graph) => ({ ...graph, grants: graph.grants.map((grant) => ({ ...grant, revokedAt: '2028' })) }),
  ],
])('Refuses with “%s” and changes nothing', async ([message, spoil, options]) => {
  const { database } = await openNew();
  // Two commits are stored, so that there is a history which a spoilt graph can shorten, reorder
  // or overwrite.
  await putCase(database, firstGraph());
  const graph = changed(firstGraph());
  await putCase(database, graph);
  // Read before the refused write, to compare everything the case holds and not just its commit.
  const before = await readCase(database);
  await expect(putCase(database, spoil(graph), options)).rejects.toThrow(message);
  // From memory and from the file.
  expect(await readCase(database)).toEqual(before);
  // Closing forgets the known cases. The second attempt is therefore judged by what is read from
  // the file, and has to be refused with the same message.
  await database.close();
  await expect(putCase(database, spoil(graph), options)).rejects.toThrow(message);
  expect(await readCase(database)).toEqual(before);
  // A good write still goes through, so the refused ones have left no open transaction behind.
  await putCase(database, changed(graph));
});

test('A grant can be taken back without a new commit, once', async () => {
  const { database } = await openNew();
  const graph = firstGraph();
  await putCase(database, graph);
  // The commit number stays 0. Only the grant 'g' changes; the one named 'old' was revoked from
  // the start.
  const revoke = (revokedAt: string) => ({
    ...graph,
    grants: graph.grants.map((grant) => (grant.id === 'g' ? { ...grant, revokedAt, revokedBy: 'lawyer' } : grant)),
  });
  await putCase(database, revoke('2028'));
  // Another date for a grant that is revoked already would rewrite the record of its revocation.
  await expect(putCase(database, revoke('2029'))).rejects.toThrow('授权身份或已撤销记录不可修改');
  expect((await readCase(database))!.lists).toEqual(listsOf(revoke('2028')));
});

test('Keeps one layout for each stored case', async () => {
  const { database } = await openNew();
  // No case is stored at this point, and a layout can't stand without one.
  await expect(database.saveLayout('case', {})).rejects.toThrow('案件不存在');
  await putCase(database, firstGraph());
  expect(await database.getLayout('case')).toBeUndefined();
  await database.saveLayout('case', { zoom: 1 });
  // The second layout takes the place of the first as a whole, and a key the database knows
  // nothing of is kept.
  await database.saveLayout('case', { zoom: 2, unknown: ['kept'] });
  expect(await database.getLayout('case')).toEqual({ zoom: 2, unknown: ['kept'] });
});

const damagedText = '办理图数据库已损坏，未作任何改动。请保留数据库文件，从完整备份恢复或联系支持。';

// Each row names the damage, does it to the closed file, and may give the message to expect.
// Without one, damagedText is expected.
test.for<[what: string, damage: (path: string) => Promise<unknown>, told?: string]>([
  ['cut to nothing', (path) => truncate(path)],
  ['cut in the middle', async (path) => truncate(path, Math.floor((await stat(path)).size / 2))],
  ['of something else', (path) => writeFile(path, 'PK')],
  [
    'with an overwritten first page',
    async (path) => {
      // Writes 2000 bytes from position 100 on. The header of an SQLite file is its first 100
      // bytes, so the file still looks like a database and the fault shows only behind it.
      const file = await open(path, 'r+');
      await file.write(Buffer.alloc(2000, 7), 0, 2000, 100);
      await file.close();
    },
  ],
  [
    'without our tables',
    async (path) => {
      // A sound SQLite file with a table of a familiar name, but without the others and their
      // columns. Being readable isn't enough to be accepted.
      await rm(path);
      const other = new DatabaseSync(path);
      other.exec('CREATE TABLE GraphNode (id TEXT)');
      other.close();
    },
    '办理图数据库由较早版本的 Corvelane 保存，缺少此版本需要的内容，未作任何改动。请联系支持。',
  ],
  [
    'that is gone while its log is still there',
    async (path) => {
      // The log is made from a copy of the database, and then the database itself is removed. A
      // log left alone means that something was there, so the file mustn't count as one that was
      // never made.
      await copyFile(path, `${path}-wal`);
      await rm(path);
      await writeFile(path, '');
      await rm(path);
    },
  ],
  [
    'of a newer version',
    async (path) => {
      // The file is sound and differs only in its version number.
      const later = new DatabaseSync(path);
      later.exec('PRAGMA user_version = 2');
      later.close();
    },
    '办理图数据库由较新版本的 Corvelane 保存，此版本无法打开，未作任何改动。请更新 Corvelane。',
  ],
])('A file %s is told and left as it is', async ([, damage, told = damagedText]) => {
  const { database, path } = await openNew();
  await putCase(database, firstGraph());
  // Closing also finishes the copy, so from here on nothing else touches the file but the damage
  // below.
  await database.close();
  // The newer one has its copy, and stays all the same.
  if (told === damagedText) await rm(`${path}.copy`);
  await damage(path);
  // Undefined stands for a file that is gone, which must still be gone at the end.
  const before = await readFile(path).catch(() => undefined);
  // If the file were opened after all, this would give the list of cases, which equals none of the
  // messages.
  const reading = database.listMatters().then(undefined, (error: unknown) => failureText(error));
  expect(await reading).toBe(told);
  // Closing after a failed opening must not write anything either.
  await database.close();
  expect(await readFile(path).catch(() => undefined)).toEqual(before);
});

// The number is the part of the file that is left: 0 for none, 0.5 for half. With 1 the whole file
// is moved to the name under which damaged ones are kept, as if a crash had come right after that
// step.
test.each([
  ['cut to nothing', 0],
  ['cut in the middle', 0.5],
  ['that a crash left set aside', 1],
])('A file %s comes back from its copy, and is kept', async (_, part) => {
  const { database, path } = await openNew();
  const graph = firstGraph();
  await putCase(database, graph);
  await putCase(database, changed(graph));
  // The second write came after the first copy had begun, so closing makes another copy. Without
  // it the case could come back at commit 0.
  await database.close();
  const size = Math.floor((await stat(path)).size * part);
  if (part === 1) await rename(path, `${path}.damaged`);
  else await truncate(path, size);
  const dates: Date[] = [];
  // Keeps what is logged on the way out of the test's output.
  const told = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => told.mockRestore());
  const next = new GraphDatabase(path, (from) => dates.push(from));
  onTestFinished(() => next.close());
  expect((await readCase(next))?.lists).toEqual(listsOf(changed(graph)));
  // Told exactly once, with the time of the copy.
  expect(dates).toEqual([expect.any(Date)]);
  // What was left of the damaged file is kept at its full length: cut to half, half its size is
  // found here.
  expect((await stat(`${path}.damaged`)).size).toBe(size);
  // The file that came back can be written to, not only read.
  await putCase(next, changed(changed(graph)));
});

test('A large database is copied while it is written', async () => {
  const { database, path } = await openNew();
  // Three million random bytes make four million characters of base64, so the five cases come to
  // about 20 MB and copying them takes a while.
  const record = (id: string) => ({ id, text: randomBytes(3_000_000).toString('base64') });
  const ids = ['a', 'b', 'c', 'd', 'e'];
  for (const id of ids) await putCase(database, firstGraph(id), { record: record(id) });
  // Waits for the first copy to exist and then dates it back to 1970. That makes it older than the
  // interval between copies, so the next write begins a new one.
  await expect.poll(() => utimes(`${path}.copy`, 0, 0).then(() => 'old')).toBe('old');
  for (const id of ids) await putCase(database, changed(firstGraph(id)), { record: record(id) });
  // The first copy may still be ending, and then only the next change begins another.
  let cases = 0;
  // Each poll writes one more small case, because a copy is begun by a write and not by time
  // alone. A date above 0 shows that a new copy has replaced the one dated back.
  const copiedAfterOneMore = async () => {
    await putCase(database, firstGraph(`later-${++cases}`));
    return (await stat(`${path}.copy`)).mtimeMs;
  };
  await expect.poll(copiedAfterOneMore).toBeGreaterThan(0);
  const copy = new DatabaseSync(`${path}.copy`);
  onTestFinished(() => copy.close());
  // The copy was made while cases were being written, and must be whole nevertheless.
  expect(copy.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }]);
});

// Windows doesn't let go of files that are open, so this can't happen there in the same way.
test.runIf(process.platform !== 'win32')('What is deleted while it is open comes back whole', async () => {
  const { database, path } = await openNew();
  const graph = firstGraph();
  await putCase(database, graph);
  // Takes the database, its log and its copy together, so that only the open connection still has
  // the contents.
  await rm(dirname(path), { recursive: true, maxRetries: 5 });
  const next = changed(graph);
  // The expected commit 0 shows that the earlier write is still known after the folder was lost.
  expect(await putCase(database, next, { expectedCommit: 0 })).toEqual({ commit: 1 });
  await rm(dirname(path), { recursive: true, maxRetries: 5 });
  // Nothing was written since: its end has to notice.
  await database.close();
  const reopened = new GraphDatabase(path);
  onTestFinished(() => reopened.close());
  expect((await readCase(reopened))?.lists).toEqual(listsOf(next));
});

test('A damaged case leaves the others usable', async () => {
  const { database, path } = await openNew();
  for (const id of ['case', 'other']) await putCase(database, firstGraph(id), { entry: { id } });
  await database.close();
  const raw = new DatabaseSync(path);
  // Cuts the entry off in the middle of its JSON. The file remains a sound database, and only this
  // one row can't be read.
  raw.exec(`UPDATE CaseEntry SET payload = '{"id":"ca' WHERE id = 'case'`);
  raw.close();
  // The database was closed above and opens again by itself. Sound entries are given as the stored
  // text, damaged ones by the id of their case.
  expect(await database.listMatters()).toEqual({ entries: ['{"id":"other"}'], damaged: ['case'] });
  await putCase(database, changed(firstGraph('other')), { entry: { id: 'other' } });
});

test('A file that another program uses is left to it', async () => {
  const { database, path } = await openNew();
  await putCase(database, firstGraph());
  // The first database is still open at this point and holds the file.
  const second = new GraphDatabase(path);
  const failure = await second.listMatters().catch(failureText);
  expect(failure).toBe('办理图数据库正被另一个程序使用。请关闭该程序，然后重新打开案件。');
  // The failed attempt of the second has not disturbed the first.
  await putCase(database, changed(firstGraph()));
});

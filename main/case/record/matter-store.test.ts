/*
 * Runs the case store against real files in temporary folders, and checks what it answers as well
 * as what then lies on disk. The tests share one way of opening a store and a parser that makes
 * one passage of a text file. Restarts are played by making a second store on the same root: it
 * begins with nothing remembered and has to read what the first one left. Crashes, damage and
 * locks are staged by writing, removing or mocking single files between two calls, so the order of
 * steps within a test matters.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Anchor, Matter } from '../../../common/case.ts';
import { type DocumentParser, MatterStore } from './matter-store.ts';
import { encodeRecord, parseRecord } from './record-encoding.ts';
import { temporaryFolder } from '../testing/open-case.ts';

// With `spy` the functions still do their real work, but a test can replace one of them for a
// while, which the exports of an ES module otherwise don't allow.
vi.mock('node:fs/promises', { spy: true });

/**
 * The blanks around the name are there to be trimmed: the tests expect 张某诉王某 without them.
 */
const input = { name: ' 张某诉王某 ', position: '原告', objective: '收回租金' };

/**
 * The store gets a folder of its own below the root. Files made by `write` lie beside it, so they
 * never turn up among the case folders.
 */
async function openStore() {
  const root = await temporaryFolder();
  const store = new MatterStore(join(root, 'store'));
  const write = async (name: string, contents: string) => {
    await writeFile(join(root, name), contents);
    return join(root, name);
  };
  return { root, store, write };
}

/** Reads a text as one passage; fails or lacks recognition where the text says so. */
const parser: DocumentParser = async (path, documentId) => {
  const text = await readFile(path, 'utf8');
  if (text.includes('damaged')) throw new Error('材料已损坏');
  // The passage is named after its document, so a test can build a valid citation from the
  // document's id alone, as in `[[<id>-1]]`.
  const anchor: Anchor = { id: `${documentId}-1`, documentId, ordinal: 1, text, label: '第 1 行' };
  return { status: 'ready', anchors: [anchor] };
};

// The date 2023-09-01 counts as the numbers 2023, 9 and 1, and goes when the old text named one of
// them and the new text doesn't. In the first row 1,673 reads as 1 and 673, but 2023, 9 and 1 are
// all still there. The second loses the 1, the third the 9, since September reads as 9 and October
// as 10. The last text named no number before, so none can be lost.
test.each([
  ['押金于2023年9月1日支付。', '押金1,673元于2023年9月1日支付。', true],
  ['押金于2023年9月1日支付。', '押金于2023年9月2日支付。', false],
  ['Paid on 1 September 2023.', 'Paid on 1 October 2023.', false],
  ['押金已付。', '押金1,673元已付。', true],
])('A fact keeps its date while its text names no other: %s → %s', async (text, corrected, isKept) => {
  const { store } = await openStore();
  const { id } = await store.create(input);
  await store.mutate(id, (matter) => {
    matter.facts.push({ id: 'f', text, kind: 'record', date: '2023-09-01', sources: [], history: [] });
  });
  const { facts } = await store.updateFact(id, 'f', corrected, 'confirmed');
  expect(facts[0]!.date).toBe(isKept ? '2023-09-01' : undefined);
});

test('A case survives a restart as compact JSON, and its backup stands in for a damaged record', async () => {
  const { store } = await openStore();
  const created = await store.create(input);
  expect(created).toMatchObject({ name: '张某诉王某', revision: 0, synthetic: false, documents: [], runs: [] });
  // The first change also leaves the state before it as the backup, on which the steps below
  // depend.
  const changed = await store.mutate(created.id, (matter) => {
    matter.parties = '张某、王某';
  });
  expect(await readFile(store.recordPath(created.id), 'utf8')).toBe(JSON.stringify(changed));
  expect(await new MatterStore(store.root).get(created.id)).toEqual(changed);

  // Writing past the store changes the file's stamp, so the same store reads again instead of
  // answering from memory. The cut JSON can't be parsed, and the backup answers with the case as
  // created, without the parties.
  await writeFile(store.recordPath(created.id), '{"schemaVersion":1,"id":');
  expect(await store.get(created.id)).toEqual(created);
  await rm(`${store.recordPath(created.id)}.bak`);
  // This takes a new store: the first one has remembered the backup's contents under the stamp of
  // the damaged file, and would go on answering with them.
  await expect(new MatterStore(store.root).get(created.id)).rejects.toThrow('案件记录损坏，请保留文件并联系支持。');
  await writeFile(store.recordPath(created.id), JSON.stringify({ ...created, schemaVersion: 2 }));
  await expect(store.get(created.id)).rejects.toThrow('不支持的案件格式');
  // Without a file there is no stamp, and a remembered record never matches that. So a missing
  // case is told apart from a damaged one.
  await rm(store.recordPath(created.id));
  await expect(store.get(created.id)).rejects.toThrow('案件不存在');
  // The id becomes part of a path, so one that could lead out of the root is refused before
  // anything is read.
  await expect(store.get('../other')).rejects.toThrow('无效的案件或材料标识');
});

// The two rows differ in whether a backup exists. With one, the store could wrongly go on from the
// older state; without one, it could wrongly call the record damaged. Both must end in the lock's
// own error.
test.each(['its older backup', 'a word of damage'])(
  'While another program keeps a record locked, %s does not take its place',
  async (substitute) => {
    const { store } = await openStore();
    const { id } = await store.create(input);
    // The first change leaves a backup.
    if (substitute === 'its older backup') await store.mutate(id, (matter) => (matter.parties = '张某、王某'));
    const before = await store.get(id);
    const restarted = new MatterStore(store.root);
    // The replacement needs the real function: calling the mocked `readFile` from within would
    // call the replacement again without end.
    const { readFile: read } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
    vi.mocked(readFile).mockImplementation((async (...args: Parameters<typeof read>) => {
      // Only the record itself is locked. Its backup stays readable, so falling back to it would
      // succeed and be noticed.
      if (args[0] === store.recordPath(id)) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
      return read(...args);
    }) as typeof read);
    // Registered at once, so that the real reading also comes back when an expectation below
    // fails.
    onTestFinished(() => void vi.mocked(readFile).mockReset());
    await expect(restarted.mutate(id, (matter) => (matter.name = '新名'))).rejects.toThrow('EBUSY');
    vi.mocked(readFile).mockReset();
    expect(await restarted.get(id)).toEqual(before);
  },
);

test('A case that could not be created leaves all others within reach, also when a crash cut it off', async () => {
  const { store } = await openStore();
  const existing = await store.create(input);
  await expect(store.create({ ...input, position: ' ' })).rejects.toThrow('代理立场不能为空，且不能超过 300 字符');
  // Stands in for a disk that fills up after the folder is made but before the record is written.
  // It is set on this one store, so the restarted one below saves as usual.
  store.persist = async (matter) => {
    await mkdir(store.directory(matter.id));
    throw new Error('disk full');
  };
  await expect(store.create(input)).rejects.toThrow('disk full');
  expect(await store.list()).toMatchObject([{ id: existing.id }]);

  // The name has the form of a case id; folders of any other name are passed over by the clean-up.
  const interrupted = join(store.root, '0b0e7a52-6f2c-4b52-9d0e-0f6f6b1f3a11');
  await mkdir(interrupted);
  // This folder holds nothing but a half-written file, so it goes as a whole. The existing case
  // has other files too, and loses only the half-written one.
  await writeFile(join(interrupted, 'matter.json.77.tmp'), '{"sch');
  await writeFile(join(store.directory(existing.id), 'file-history.json.77.tmp'), '{"sch');
  const restarted = new MatterStore(store.root);
  await restarted.initialize();
  expect(await restarted.list()).toMatchObject([{ id: existing.id }]);
  expect(await readdir(store.root)).not.toContain('0b0e7a52-6f2c-4b52-9d0e-0f6f6b1f3a11');
  // The list is exact: no backup appears, because this case was never changed after it was
  // created.
  expect(await readdir(store.directory(existing.id))).toEqual(['matter.json', 'originals']);
});

test('Changes of one case come one after another, each with its own actor, and a failed one leaves nothing', async () => {
  const { store } = await openStore();
  const { id } = await store.create(input);
  const seen: unknown[] = [];
  // The pause lets later changes overtake if they could. The actor is read after it, which shows
  // that each operation keeps its own actor across waiting and the queue.
  const append = (actorId: string, fails = false) =>
    store.withActor({ kind: 'human', id: actorId }, () =>
      store.mutate(id, async (matter) => {
        matter.name += actorId;
        await new Promise((resolve) => setTimeout(resolve, 5));
        seen.push(store.actor?.id);
        if (fails) throw new Error('no');
      }),
    );
  const results = await Promise.allSettled([append('1'), append('2', true), append('3')]);
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(seen).toEqual(['1', '2', '3']);
  // The second change had already lengthened the name when it failed, but only in its draft. The
  // third starts from the saved record, hence 13 and not 123.
  expect((await store.get(id)).name).toBe('张某诉王某13');
  expect(store.actor).toBeUndefined();

  const late = store.mutate(id, () => Promise.reject(new Error('no')));
  const last = append('4');
  // `drain` has to wait for both changes and must not fail with the first. The name is checked
  // before `last` is awaited, so only `drain` can have made sure that 4 is there.
  await Promise.all([store.drain(), expect(late).rejects.toThrow('no')]);
  expect((await store.get(id)).name).toBe('张某诉王某134');
  await last;
});

test('What a change leaves alone keeps its identity, and no reader sees a change that was not saved', async () => {
  const { store, write } = await openStore();
  const { id } = await store.create(input);
  const before = await store.importFile(id, await write('a.txt', '甲方'), parser);
  const after = await store.mutate(id, (matter) => {
    matter.facts.push({ id: 'f', text: '签约', kind: 'record', sources: [], history: [] });
  });
  // `toBe` asks for the same object, not an equal one: parts that a change leaves alone are taken
  // over from the record before.
  expect(after.documents).toBe(before.documents);
  expect(await store.get(id)).toBe(after);
  await store
    .mutate(id, (matter) => {
      // Had the action been lent the shared record instead of a copy, this name would be seen by
      // every reader although nothing was saved.
      matter.documents[0]!.name = 'other';
      throw new Error('no');
    })
    .catch(() => undefined);
  expect((await store.get(id)).documents[0]!.name).toBe('a.txt');
});

test('A start ends what a crash cut off, and lists cases without reading the others again', async () => {
  const { store, write } = await openStore();
  const { id } = await store.create(input);
  const quiet = await store.create({ ...input, name: '另案' });
  await store.importFile(id, await write('a.txt', '甲方'), parser);
  // Saves the state that a crash would leave in the middle of work: a document being read, one run
  // under way and one waiting. Only the waiting run may outlast the restart as it is.
  await store.mutate(id, (matter) => {
    matter.documents[0]!.status = 'processing';
    const run = { kind: 'draft', instruction: '', startedAt: '', events: [] } as const;
    matter.runs.push(
      { ...run, id: 'r1', status: 'running', events: [] },
      { ...run, id: 'r2', status: 'waiting', events: [] },
    );
  });
  const restarted = new MatterStore(store.root);
  await restarted.initialize();
  const matter = await restarted.get(id);
  expect(matter.documents[0]).toMatchObject({ status: 'failed', error: expect.stringContaining('已中断') as string });
  expect(matter.runs.map(({ status }) => status)).toEqual(['failed', 'waiting']);
  expect(matter.revision).toBe(2);
  expect(await restarted.get(quiet.id)).toEqual(quiet);

  const third = new MatterStore(store.root);
  const read: string[] = [];
  // Counts the records that are read. The stamps in the kept list match the files, so listing has
  // to manage without a single one.
  third.get = (id) => {
    read.push(id);
    return MatterStore.prototype.get.call(third, id);
  };
  expect((await third.list()).map(({ name, documents }) => [name, documents])).toEqual([
    ['张某诉王某', 1],
    ['另案', 0],
  ]);
  expect(read).toEqual([]);
});

test('A damaged case keeps its folder and is in nobody’s way', async () => {
  const { store } = await openStore();
  const [sound, damaged] = [await store.create(input), await store.create({ ...input, name: '另案' })];
  for (const { id } of [sound, damaged]) await store.mutate(id, (matter) => (matter.projectPath = `/cases/${id}`));
  // With the record cut off and its backup gone, only the kept list still knows the name and the
  // folder of this case.
  await writeFile(store.recordPath(damaged.id), '{"schemaVersion":1,"id":');
  await rm(`${store.recordPath(damaged.id)}.bak`);
  // Killed without another word: what is known of the folder was kept when the folder was chosen.
  const told = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => told.mockRestore());
  const restarted = new MatterStore(store.root);
  await restarted.initialize();
  expect((await restarted.list()).map(({ name }) => name).toSorted()).toEqual(['另案', '张某诉王某']);
  // The list is read several times during the start and the listing, but a case that stays
  // unreadable is reported once.
  expect(told).toHaveBeenCalledOnce();
  expect(await restarted.caseOfFolder(`/cases/${sound.id}`)).toBe(sound.id);
  expect(await restarted.caseOfFolder(`/cases/${damaged.id}`)).toBe(damaged.id);
  expect(await restarted.caseOfFolder('/cases/new')).toBeUndefined();
  await expect(restarted.get(damaged.id)).rejects.toThrow('案件记录损坏，请保留文件并联系支持。');
});

test('Neither a later version’s case nor a damaged list lets a folder get a second case', async () => {
  const { store } = await openStore();
  const { id } = await store.create(input);
  const later = await store.create({ ...input, name: '另案' });
  await store.mutate(id, (matter) => (matter.projectPath = '/cases/a'));
  await store.mutate(later.id, (matter) => (matter.projectPath = '/cases/b'));
  await store.drain();
  // A record of another schema, with `documents` in a form this version doesn't know. It can't be
  // opened, but its name and folder must still be told.
  const record = JSON.stringify({ ...(await store.get(later.id)), schemaVersion: 2, documents: { new: 'form' } });
  await writeFile(store.recordPath(later.id), record);
  const told = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => told.mockRestore());
  const list = join(store.root, 'case-list.json');
  // Among these are a list of a later version, which must stay as it is, and one of the right
  // version whose entries are unusable: `null`, and an id without a summary. In each round the
  // cases have to be found from their own records.
  for (const text of ['{"version":2,"cases":{}}', '{"version":1,"cases":[null,{"id":"x"}]}', 'null', '']) {
    await writeFile(list, text);
    // Otherwise the list could be restored from its backup and the damage would go untested.
    await rm(`${list}.bak`, { force: true });
    const restarted = new MatterStore(store.root);
    await restarted.initialize();
    expect((await restarted.list()).map(({ name }) => name).toSorted()).toEqual(['另案', '张某诉王某']);
    expect(await restarted.caseOfFolder('/cases/a')).toBe(id);
    expect(await restarted.caseOfFolder('/cases/b')).toBe(later.id);
    await expect(restarted.mutate(later.id, () => undefined)).rejects.toThrow('不支持的案件格式');
    await restarted.drain();
    if (text.includes('"version":2')) expect(await readFile(list, 'utf8')).toBe(text);
  }
  expect(await readFile(store.recordPath(later.id), 'utf8')).toBe(record);
});

test('The case of a folder is found again after the folder changed hands', async () => {
  const { store } = await openStore();
  const [one, other] = [await store.create(input), await store.create(input)];
  const link = (id: string, folder?: string) =>
    store.mutate(id, (matter) => {
      if (folder) matter.projectPath = folder;
      else delete matter.projectPath;
    });
  await link(one.id, '/cases/a');
  expect(await store.caseOfFolder('/cases/a')).toBe(one.id);
  // The store has just remembered which case has this folder. It must check that against the
  // record, or it would go on naming a case that has let the folder go.
  await link(one.id);
  expect(await store.caseOfFolder('/cases/a')).toBeUndefined();
  await link(other.id, '/cases/a');
  expect(await store.caseOfFolder('/cases/a')).toBe(other.id);
});

test('A document is read once, and again only when that failed', async () => {
  const { store, write } = await openStore();
  const { id } = await store.create(input);
  const source = await write('证据.TXT', 'damaged');
  const shown: Matter[] = [];
  const failed = await store.importFile(id, source, parser, (matter) => shown.push(matter));
  expect(shown[0]!.documents).toMatchObject([{ status: 'processing', name: '证据.TXT', format: 'txt' }]);
  // An import counts two revisions, one for the document being taken in and one for the outcome,
  // also when that is a failure. The second attempt therefore ends at 4, with the same document
  // and not a second one.
  expect(failed).toMatchObject({ revision: 2, documents: [{ status: 'failed', error: '材料已损坏' }] });
  const { id: documentId } = failed.documents[0]!;

  const again = await store.importFile(id, source, parser);
  expect(again).toMatchObject({ revision: 4, documents: [{ id: documentId, status: 'failed' }] });
  // The parser itself asks for another retry while the document is in work, which must be refused.
  // Then it mends the file, so that this attempt succeeds and the old error disappears.
  const retried = await store.retryDocument(id, documentId, async (path, documentId) => {
    await expect(store.retryDocument(id, documentId, parser)).rejects.toThrow('材料仍在处理中，请稍候');
    await writeFile(path, '甲方');
    return parser(path, documentId);
  });
  expect(retried.documents).toMatchObject([{ status: 'ready', anchors: [{ id: `${documentId}-1`, text: '甲方' }] }]);
  expect(retried.documents[0]).not.toHaveProperty('error');
  // A document that is ready isn't read again, so the revision stays. The same holds below for a
  // purpose that the document already has.
  expect((await store.retryDocument(id, documentId, parser)).revision).toBe(retried.revision);
  await expect(store.retryDocument(id, 'none', parser)).rejects.toThrow('材料不存在');

  expect((await store.categorizeDocument(id, documentId, 'evidence')).revision).toBe(retried.revision);
  expect((await store.categorizeDocument(id, documentId, 'template')).revision).toBe(retried.revision + 1);
  await expect(store.categorizeDocument(id, documentId, 'other' as 'template')).rejects.toThrow('材料用途无效');
});

test('Facts keep what they said, and results keep every version and cite only what the case holds', async () => {
  const { store, write } = await openStore();
  const { id } = await store.create(input);
  const { documents } = await store.importFile(id, await write('a.txt', '甲方'), parser);
  const cited = `据合同[[${documents[0]!.id}-1]]。`;
  await store.mutate(id, (matter) => {
    matter.facts.push({ id: 'f', text: '签约', kind: 'inference', sources: [], history: [] });
    const result = {
      kind: 'draft',
      title: '起诉状',
      body: '无',
      status: 'draft',
      createdAt: '',
      basedOnRevision: 0,
    } as const;
    matter.artifacts.push({ id: 'a', fileId: 'file', ...result });
  });
  const { revision } = await store.get(id);
  const corrected = await store.updateFact(id, 'f', ' 已签约 ', 'confirmed');
  expect(corrected.facts[0]).toMatchObject({
    text: '已签约',
    kind: 'confirmed',
    history: [{ text: '签约', kind: 'inference' }],
  });
  expect(corrected.revision).toBe(revision + 1);
  // One character over the limit of 10,000. The old words are put into the history before the
  // length is checked, but only in the draft, so the saved history keeps its single entry.
  await expect(store.updateFact(id, 'f', '字'.repeat(10_001), 'record')).rejects.toThrow('事实不能为空');
  expect((await store.get(id)).facts[0]!.history).toHaveLength(1);

  // A reviewed version is based on the revision of the case at that moment, which the corrected
  // fact has raised by one. Saving a result doesn't raise it.
  const reviewed = await store.saveArtifact(id, 'a', cited, true);
  expect(reviewed.artifacts[1]).toMatchObject({
    parentId: 'a',
    fileId: 'file',
    status: 'reviewed',
    body: cited,
    basedOnRevision: revision + 1,
  });
  // The draft made from a reviewed version inherits its file and the revision it is based on, but
  // not the time of review.
  const draft = await store.saveArtifact(id, reviewed.artifacts[1]!.id, '改', false);
  expect(draft.artifacts[2]).toMatchObject({ status: 'draft', basedOnRevision: revision + 1 });
  expect(draft.artifacts[2]).not.toHaveProperty('reviewedAt');
  await expect(store.saveArtifact(id, 'a', '据[[none-1]]', false)).rejects.toThrow('成果包含无效引用');
  expect((await store.get(id)).artifacts).toHaveLength(3);
});

// Strings full of quotes, brackets and backslashes would mislead an encoder or parser that looks
// for the ends of lists by characters alone. An `undefined` is left out of an object and becomes
// `null` in a list, so what is read is compared with the parsed text and not with the record.
test.each([
  { lists: [[], [{ a: 1 }, { b: '"],[\\' }]], text: '"documents":[]\\', last: [null, 'x', 2, { c: [{ d: '\\"' }] }] },
  { empty: [], gone: undefined, nested: { list: [undefined, 1], more: { a: [] } } },
  { only: 1 },
  {},
])('A record is written as plain JSON and read again: %j', async (record) => {
  const text = JSON.stringify(record);
  expect(Buffer.concat(await encodeRecord(record)).toString()).toBe(text);
  const read = (await parseRecord(Buffer.from(text))) as object;
  expect(read).toEqual(JSON.parse(text));
  expect(Buffer.concat(await encodeRecord(read)).toString()).toBe(text);
});

test('A record with a very long document is written and read in pieces, and both are the same as in one', async () => {
  // Each text contains what looks like the border between two entries. Together the passages come
  // to nearly a million bytes, so pieces below 100,000 show that the list was really divided.
  const anchors = Array.from({ length: 20_000 }, (_, index) => ({ id: `d-${index}`, text: `第 ${index} 行 "]},{"` }));
  const record = { documents: [{ id: 'd', anchors, mixed: [{ a: [1] }, 2, 'x', null, { b: {} }] }, { id: 'e' }], n: 1 };
  const pieces = await encodeRecord(record);
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(100_000);
  expect(Buffer.concat(pieces).toString()).toBe(JSON.stringify(record));
  const read = (await parseRecord(Buffer.concat(pieces))) as typeof record;
  expect(read).toEqual(record);
  // Changing a record after it was read in pieces must show in the next writing, with the long
  // list still complete.
  read.documents[0] = { ...read.documents[0]!, id: 'f' };
  expect(JSON.parse(Buffer.concat(await encodeRecord(read)).toString())).toEqual(read);
});

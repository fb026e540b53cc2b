/*
 * Calls the case tools as an agent would and checks both their answers and what is then in the
 * folder and the store. Most tests start from a contract and a law whose passage ids are written
 * into texts as [[id]] and are expected back as recorded sources. Calls build on one another: the
 * file and version ids that save_result returns go into edit_case_file, and the id of a stored
 * artifact becomes the parent of the next draft. The last tests turn to refusals by policy, by a
 * past state of the graph and by a stage that waits for release.
 */
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Anchor, EditFileResult, FileRef, OrganizationTask, WorkpaperInput } from '../../../../common/case.ts';
import { buildDocx } from '../../documents/build-docx.ts';
import { type OpenTools, openTools } from '../../testing/open-tools.ts';

interface Saved {
  message: string;
  linked: boolean;
  linkError?: string;
  outputs: (FileRef & { name: string; url: string })[];
  conflict?: string;
}

/**
 * Two tests count exactly two entries in the case folder, so a further material here would break
 * them.
 */
const materials = { '合同.txt': '月租金五千元', '民法典.txt': '第七百二十一条 承租人应当按期支付租金' };

/** The passages of the case by the first word of their document's name. */
async function openWithSources() {
  const opened = await openTools(materials);
  const { id, files, file, ask } = opened;
  // As a reference the law can't prove a fact of the case, though an inference may rest on it; the
  // tests of refusals need one passage of each sort.
  await files.update(id, (await file('民法典.txt')).id, { category: 'reference' });
  const { matches } = await ask<{ matches: (Anchor & { name: string })[] }>('case_search', { query: '' });
  const source = (name: string) => matches.find((match) => match.name === name)!.id;
  return { ...opened, contract: source('合同.txt'), law: source('民法典.txt') };
}

/**
 * The fields are spread last, so they can add a title or a parent and could also replace the kind
 * or the body.
 */
const draft = (body: string, fields = {}) => ({ facts: [], artifacts: [{ kind: 'draft', body, ...fields }] });

test('A result becomes a Word file in the case folder, with its facts on record', async () => {
  const { ask, id, store, folder, contract } = await openWithSources();
  const fact = { text: '月租金五千元', kind: 'record', date: '2024-03-01', sources: [contract] };
  // The same fact is sent twice, once with marks in its text and its source and once plain, and
  // only one comes out. The first title loses its outer spaces and its slashes, which can't stand
  // in a file name; the blank one is replaced by a name that fits the timeline.
  const saved = await ask<Saved>('save_result', {
    facts: [{ ...fact, text: `${fact.text} [[${contract}]]`, sources: [`[[${contract}]]`] }, fact],
    artifacts: [
      { kind: 'draft', title: ' 答复 12/03/2024 来函 ', body: `被告应付租金【${contract}】。` },
      { kind: 'timeline', title: '', body: '```markdown\\n2024-03-01\\n签约\\n```' },
    ],
  });
  expect(saved).toMatchObject({
    saved: true,
    linked: false,
    outputs: [{ name: '答复 12-03-2024 来函.docx' }, { name: '事实时间线.docx' }],
  });
  expect(saved.outputs[0]!.url).toBe(`corvelane-file:${saved.outputs[0]!.fileId}:${saved.outputs[0]!.versionId}`);
  // The kind of a result decides its folder: the draft goes to one, the timeline to the other.
  expect(await readdir(join(folder, '文书'))).toEqual(['答复 12-03-2024 来函.docx']);
  expect(await readdir(join(folder, '工作底稿'))).toEqual(['事实时间线.docx']);

  const { facts, artifacts } = await store.get(id);
  expect(facts).toMatchObject([{ ...fact, history: [] }]);
  // Marks around a text, and line breaks written as signs, would stand in the paper.
  expect(artifacts.map(({ body }) => body)).toEqual([`被告应付租金[[${contract}]]。`, '2024-03-01\n签约']);
  // The stored fact now says 六千 and the agent sends 五千 again. The old wording must neither replace
  // the correction nor come back as a second fact.
  await store.updateFact(id, facts[0]!.id, '月租金六千元', 'confirmed');
  await ask('save_result', { facts: [fact], artifacts: [] });
  expect((await store.get(id)).facts.map(({ text }) => text)).toEqual(['月租金六千元']);

  // With a parent the text becomes a new version of the same file, which keeps its name although
  // the title is another one.
  const next = await ask<Saved>('save_result', draft('第二稿', { parentId: artifacts[0]!.id, title: '民事起诉状' }));
  expect(next.outputs).toMatchObject([{ fileId: saved.outputs[0]!.fileId, name: '答复 12-03-2024 来函.docx' }]);
  expect(next).not.toHaveProperty('conflict');
});

test('Who reads a result that was edited since is told so', async () => {
  const { ask, contract } = await openWithSources();
  const { outputs } = await ask<{ outputs: (FileRef & { artifactId: string })[] }>(
    'save_result',
    draft(`租金五千元[[${contract}]]。`),
  );
  const [{ artifactId, fileId, versionId }] = outputs as [(typeof outputs)[number]];
  // Read before and after the edit with the same artifact id, so it's the edit that brings the
  // notice.
  expect(await ask('read_artifact', { artifactId })).not.toHaveProperty('notice');
  await ask('edit_case_file', { fileId, versionId, quote: '五千', replacement: '六千' });
  expect(await ask('read_artifact', { artifactId })).toMatchObject({ fileId, notice: expect.stringContaining('旧文') });
});

test('What rests on nothing is refused, and then nothing of the call is saved', async () => {
  const { ask, id, store, folder, contract, law } = await openWithSources();
  // Kept for a comparison by identity further down: the store must still hold this very object, so
  // even a write that left the content equal would be noticed.
  const before = await store.get(id);
  const good = { kind: 'draft', body: `租金[[${contract}]]` };
  const fact = { text: '事实', kind: 'record', sources: [contract] };
  // Each case holds the expected message, the facts and the artifacts. Except in the case of x-1,
  // something valid stands beside the faulty piece, to show that it isn't saved either. The first
  // message gathers faults from both artifacts in one answer; its id with a 9 added belongs to no
  // passage.
  const cases: [string, unknown[], unknown[]][] = [
    [
      `无效引用 ${contract}9，请改用工具返回的来源标识\n合同.txt，第 1 段：此文件已有文字，请用 read_case_file 找到`,
      [fact],
      [
        { ...good, body: `[[合同.txt，第 1 段]][[扫描件.pdf，印章]]` },
        { ...good, body: `[[${contract}9]]` },
      ],
    ],
    ['材料事实必须提供来源', [fact, { ...fact, sources: [] }], [good]],
    ['事实引用不属于本案', [{ ...fact, kind: 'inference', sources: ['x-1'] }], []],
    ['法律资料与模板不能直接作为本案发生事实的证据', [{ ...fact, sources: [contract, law] }], [good]],
    ['文书标题不能为空，且不能超过 160 字符', [fact], [good, { ...good, title: ' ' }]],
    ['父版本不属于当前案件', [fact], [{ ...good, parentId: 'x' }]],
    ['成果不能为空，且不能超过 200000 字符', [fact], [{ ...good, body: '\n' }]],
  ];
  for (const [message, facts, artifacts] of cases) {
    await expect(ask('save_result', { facts, artifacts })).rejects.toThrow(message);
  }
  // Checked once after the loop, which covers all the refused calls together.
  expect(await store.get(id)).toBe(before);
  expect(await readdir(folder)).toHaveLength(2);
  // The passage of the law that was refused for a record is accepted for an inference. This call
  // does save, so it has to come after the checks that nothing changed.
  await ask('save_result', { facts: [{ ...fact, kind: 'inference', sources: [law] }], artifacts: [] });

  // The text of a scan may have been recognised while the letter that names it was written.
  await store.mutate(id, ({ documents }) => {
    const contractText = documents.find(({ name }) => name === '合同.txt')!;
    // Only the label changes, to that of a recognised page. Naming a page of this document in
    // words is now accepted, whereas naming its first paragraph was refused above.
    contractText.anchors = contractText.anchors.map((anchor) => ({ ...anchor, label: '第 1 页 · OCR 待核对' }));
  });
  await ask('save_result', { facts: [], artifacts: [{ ...good, body: '租金[[合同.txt，第 1 页]]' }] });
});

test('A result of the agent proves no fact, however it got into the case', async () => {
  const { ask } = await openWithSources();
  await ask('save_result', draft('被告承认欠租'));
  const { matches } = await ask<{ matches: (Anchor & { category: string })[] }>('case_search', { query: '承认' });
  expect(matches).toMatchObject([{ category: 'document' }]);
  // The id is a real one, just returned by the search, so the refusal comes from the category of
  // the document and not from an unknown source.
  const fact = { text: '被告承认欠租', kind: 'statement', sources: [matches[0]!.id] };
  await expect(ask('save_result', { facts: [fact], artifacts: [] })).rejects.toThrow('不能直接作为本案发生事实的证据');
});

test('When the lawyer saved the Word file meanwhile, both texts exist and the agent is told', async () => {
  const { ask, id, store, files, folder } = await openWithSources();
  const first = await ask<Saved>('save_result', draft('第一稿', { title: '起诉状' }));
  const path = join(folder, '文书/起诉状.docx');
  const lawyers = await buildDocx({ title: '起诉状', subtitle: '', body: '律师改过的一稿', platform: 'linux' });
  // Written straight to the disk with no sync after it, so save_result has to notice by itself
  // that the file is no longer the one it wrote.
  await writeFile(path, lawyers);
  const [parent] = (await store.get(id)).artifacts;
  const second = await ask<Saved>('save_result', draft('第二稿', { title: '起诉状', parentId: parent!.id }));
  expect(second.conflict).toContain('起诉状.docx');
  // The second text belongs to the same file, but only as a version: the path still holds the
  // lawyer's bytes, and the draft is reached through the version id in the answer.
  expect(second.outputs).toMatchObject([{ fileId: first.outputs[0]!.fileId }]);
  expect(await readFile(path)).toEqual(Buffer.from(lawyers));
  const { document } = await files.locate(id, second.outputs[0]!);
  expect(document.anchors.map(({ text }) => text)).toContain('第二稿');
});

test('A result that can’t be written now is kept, and the agent learns why and that it comes by itself', async () => {
  const { ask, id, store, files, folder, write } = await openWithSources();
  // A plain file under the folder's name keeps the folder from being made, so the artifact can be
  // recorded but its Word file can't be written.
  await write('文书', 'a file where the folder of drafts should be');
  const saving = ask('save_result', draft('第一稿', { title: '起诉状' }));
  await expect(saving).rejects.toThrow(
    /成果记录已保存，但文件同步尚未完成.*已被一个文件占用.*不要再次调用 save_result/s,
  );
  // Once the obstacle is gone a sync alone writes the file. A second save_result would have left
  // two artifacts, which is why the message tells the agent not to call it again.
  await rm(join(folder, '文书'));
  await files.sync(id);
  expect(await readdir(join(folder, '文书'))).toEqual(['起诉状.docx']);
  expect((await store.get(id)).artifacts).toHaveLength(1);
});

test('On a full disk the agent learns it in words, and nothing is half saved', async () => {
  const { id, store, call } = await openTools();
  // The error bears the code that Node sets on a full disk, and only the next attempt to persist
  // fails with it.
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  vi.spyOn(store, 'persist').mockRejectedValueOnce(full);
  const before = await store.get(id);
  const artifacts = [{ kind: 'analysis', title: '分析', body: '租金五千元。' }];
  await expect(call('save_result', { facts: [], artifacts })).rejects.toThrow('磁盘空间不足，请释放空间。');
  // Identity again: the state in memory must not have moved ahead of what could be written.
  expect(await store.get(id)).toBe(before);
});

test('Without a graph a result is saved, and the call says that it belongs to no task', async () => {
  // The whole result is needed here and not just its parsed text, because the failure stands in
  // the details. The call counts as failed although the file exists, since only the link to the
  // task is missing.
  const { call } = await openWithSources();
  const { content, details } = await call('save_result', { ...draft('正文'), taskId: 'task' });
  expect(JSON.parse(content[0].text)).toMatchObject({
    saved: true,
    linked: false,
    linkError: '案件图未启用，成果已保存但未关联任务',
    outputs: [{ name: '文书初稿.docx' }],
  });
  expect(details).toEqual({ operation: 'result_link', failed: true });
});

test('All moves of one turn are one task, and a call that is repeated moves nothing again', async () => {
  const { ask, call, id, files, file, surroundings } = await openWithSources();
  let taskId: string | undefined;
  // Each object takes the task id as it is at that moment, and onTask changes only the variable
  // outside. It must therefore be built anew before each call; the first one has no id, the later
  // ones bring the id of the task that the first call made.
  const organization = () => ({ runId: 'turn', taskId, onTask: async (id: string) => void (taskId = id) });
  surroundings.organization = organization();
  const move = async (from: string, toPath: string) => ({
    title: '整理',
    operations: [{ fileId: (await file(from)).id, toPath }],
  });
  // Kept for the repetition, which must send the same input under the same call id. Looking the
  // file up again would fail, as it's known by its new path after the move.
  const first = await move('合同.txt', '证据/合同.txt');
  await call('organize_case_files', first, 'one');
  surroundings.organization = organization();
  await call('organize_case_files', await move('民法典.txt', '法律/民法典.txt'), 'two');
  surroundings.organization = organization();
  const { content, details } = await call('organize_case_files', first, 'one');
  const answer = JSON.parse(content[0].text) as OrganizationTask;
  // The repeated call answers with the whole task: both moves, each of them once.
  expect(answer.changes.map(({ toPath, status }) => [toPath, status])).toEqual([
    ['证据/合同.txt', 'completed'],
    ['法律/民法典.txt', 'completed'],
  ]);
  expect(details).toEqual({ failed: false });
  // The calls leave the task running, so a later move of the turn can still join it.
  expect((await files.history(id)).tasks).toMatchObject([{ id: taskId, status: 'running' }]);
  await expect(ask('organize_case_files', await move('证据/合同.txt', '../合同.txt'))).rejects.toThrow('目标');
});

test('A question bears its sources beside it, wherever the agent has written them', async () => {
  const { call, id, store, contract, law } = await openWithSources();
  // The mark of the contract goes together with the brackets and the word around it, and the one
  // of the law leaves the question. The spreadsheet isn't in the case, so its mark stays in the
  // notes. The contract is named twice, in the notes and in sources, but is listed once.
  const notes = `合同未约定（见[[${contract}]]），见[[流水.xlsx，第 3 行]]。`;
  await call('save_workpaper', { kind: 'question', text: `押金多少？【${law}】`, notes, sources: [contract] });
  const plain = { text: '押金多少？', notes: '合同未约定，见[[流水.xlsx，第 3 行]]。', sources: [contract, law] };
  expect((await store.get(id)).workpapers).toMatchObject([plain]);
});

test('An edited material stays as it came: the change goes into a copy', async () => {
  const { ask, id, files, file, read, write } = await openWithSources();
  // Below it a list of sources, which isn't the program's.
  const text = (rent: string) => `合同摘要\n月租金${rent}元\n\n引用材料\n[1] 合同`;
  await write('摘要.txt', text('五千'));
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('摘要.txt');
  const edit = { fileId, versionId, quote: '五千', replacement: '六千' };
  const edited = await ask<EditFileResult & { url: string; name: string }>('edit_case_file', edit);
  // The copy is a file of its own, with its own id and a name that tells it from the original, and
  // it lies in the folder of drafts.
  expect(edited).toMatchObject({ name: '摘要-工作稿.txt', conflict: false });
  expect(edited.fileId).not.toBe(fileId);
  // Both texts are compared whole, so the list at the end must have survived in the copy as well.
  expect([await read('摘要.txt'), await read('文书/摘要-工作稿.txt')]).toEqual([text('五千'), text('六千')]);
});

test('A paper that nobody could read is named, though another one of its name was read', async () => {
  const { ask, id, files, write } = await openWithSources();
  await write('1月/回单.txt', '收到五千元');
  // A lone zero byte gives no readable text. The citation names the folder too; matched by the
  // bare name, it would meet the receipt of January, which was read, and be refused like the
  // paragraph of the contract above.
  await write('2月/回单.txt', '\0');
  await files.sync(id);
  const saved = await ask<Saved>('save_result', draft('二月付款五千元[[2月/回单.txt，印章]]。'));
  expect(saved.outputs).toHaveLength(1);
});

test('A paper for others is corrected in one go, shows no source, and still rests on each', async () => {
  const { ask, id, store, files, file: find, contract, write } = await openWithSources();
  // Only the row of April cites a source, so it should be the only row with an entry among the
  // sentences.
  const table = `| 月份 | 租金 |\n|---|---|\n| 3月 | 5,000 |\n| 4月 | 5,000 [[${contract}]] |`;
  const body = `月租金五千元[[${contract}]]。押金另计[[${contract}]]。\n\n${table}`;
  const saved = await ask<Saved>('save_result', draft(body, { title: '函' }));
  await write('补充协议.txt', '月租金六千元');
  await files.sync(id);
  const { matches } = await ask<{ matches: Anchor[] }>('case_search', { query: '六千' });
  const { fileId, versionId } = saved.outputs[0]!;
  // Models mix up the ids of a file and of its version.
  const april = `${fileId}-7`;
  // The first change brings a source of its own, the passage of the new agreement. The second
  // needs its passage, because 5,000 stands in the rows of both March and April.
  const changes = [
    { quote: '五千元', replacement: `**六千元**【${(await find('补充协议.txt')).id}-1】` },
    { quote: '5,000', replacement: '6,000', passage: april },
  ];
  // The same change without a passage is refused, as nothing tells which of the two amounts is
  // meant.
  const twice = { fileId, versionId, changes: [{ quote: '5,000', replacement: '6,000' }] };
  await expect(ask('edit_case_file', twice)).rejects.toThrow('重复');
  const unknown = { fileId, versionId, quote: '五千元', replacement: `六千元[[${contract}9]]` };
  await expect(ask('edit_case_file', unknown)).rejects.toThrow(`无效引用 ${contract}9`);
  const edited = await ask<EditFileResult>('edit_case_file', { fileId, versionId, changes });
  expect(edited.conflict).toBe(false);
  const { file, version, document } = await files.locate(id, edited);
  const texts = document.anchors.map(({ text }) => text);
  // Neither marks nor the signs for bold type appear in the text, and March keeps its 5,000.
  expect(texts).toEqual(['函', '月租金六千元。押金另计。', '月份', '租金', '3月', '5,000', '4月', '6,000']);
  // The first draft and the one edit make two; the refused edits above left no version behind.
  expect(file.versions).toHaveLength(2);
  // The corrected sentence keeps the contract and gains the agreement, the untouched one keeps
  // what it had, and the row of the table is recorded as its cells joined by a dot.
  expect(version).toMatchObject({
    sources: [contract, matches[0]!.id],
    sentences: [
      { text: '月租金六千元。', sources: [contract, matches[0]!.id] },
      { text: '押金另计。', sources: [contract] },
      { text: '4月 · 6,000', sources: [contract] },
    ],
  });
  // The next draft goes on from the corrected file, which is the agent's own work.
  const [artifact] = (await store.get(id)).artifacts;
  const next = await ask<Saved>('save_result', draft('第二稿', { parentId: artifact!.id }));
  expect(next).not.toHaveProperty('conflict');
});

test('The names in a table of signatures are filled in, each in its own cell', async () => {
  const { ask, id, files, store } = await openTools(materials);
  const body = '| 甲方 | 乙方 |\n|---|---|\n| 姓名：____ | 姓名：____ |\n| 日期：____ | 日期：____ |';
  const { outputs } = await ask<Saved>('save_result', draft(body, { title: '协议' }));
  // The quote runs across two cells, with the bar between them as in the written table. The
  // replacement has a bar in the same place, so each half lands in its own cell.
  const edit = { ...outputs[0]!, quote: '姓名：____ | 姓名：____', replacement: '姓名：张三 | 姓名：李四' };
  const edited = await ask<EditFileResult>('edit_case_file', edit);
  const { document } = await files.locate(id, edited);
  const names = document.anchors.filter(({ text }) => text.startsWith('姓名'));
  expect(names.map(({ text }) => text)).toEqual(['姓名：张三', '姓名：李四']);

  // The lawyer marks one of two that read alike.
  const passage = document.anchors.findLast(({ text }) => text === '日期：____')!.id;
  const dated = await store.withActor({ kind: 'human', id: 'lawyer', accountId: 'local' }, () =>
    files.editAll(id, edited, [{ quote: '日期：____', replacement: '日期：今日', passage }]),
  );
  // The cells of the last row are the last two passages: the first must still be blank and the
  // second filled.
  const [first, second] = (await files.locate(id, dated)).document.anchors.slice(-2);
  expect([first!.text, second!.text]).toEqual(['日期：____', '日期：今日']);
});

test('A question that an agent notes makes none of its papers out of date', async () => {
  const { ask, call, id, store } = await openTools(materials);
  const question = { kind: 'question', text: '验收报告在哪？', notes: '', sources: [] };
  await call('save_workpaper', question);
  await ask<Saved>('save_result', draft('催款函'));
  // Noted after the draft was saved. If a question raised the revision of the case, the paper
  // would now rest on an older one.
  await call('save_workpaper', { ...question, text: '押金退了吗？' });
  const { artifacts, revision } = await store.get(id);
  expect(artifacts[0]!.basedOnRevision).toBe(revision);
});

test('A question that is on record is not noted again, and the agent learns what the lawyer wrote', async () => {
  const { ask, call, id, files, store } = await openTools(materials);
  const question: WorkpaperInput = { kind: 'question', status: 'open', text: '验收报告在哪？', notes: '', sources: [] };
  // The agent sends no status, so it's taken out of the input, while the lawyer's change below
  // sets one.
  const { status: _, ...asked } = question;
  await call('save_workpaper', asked);
  const [{ id: itemId } = { id: '' }] = (await store.get(id)).workpapers!;
  // The lawyer rewords the question as well, so the repetition no longer equals the text on record
  // and must be recognised all the same.
  await files.saveWorkpaper(id, { ...question, id: itemId, text: '报告在哪？', notes: '在客户处', status: 'received' });
  expect(await ask('save_workpaper', asked)).toMatchObject({ status: 'received', notes: '在客户处' });
  expect((await store.get(id)).workpapers).toHaveLength(1);
});

test('A workpaper is edited by the words that the agent reads, and keeps its printed numbers', async () => {
  const { ask, id, files, contract, law } = await openWithSources();
  // The law is cited first and so is printed as [1], the contract as [2]; the order of the
  // recorded sources below follows the same numbers.
  const body = `应付租金[[${law}]]。月租金五千元[[${contract}]]。`;
  const saved = await ask<Saved>('save_result', { facts: [], artifacts: [{ kind: 'analysis', body }] });
  const { fileId, versionId } = saved.outputs[0]!;
  // The agent reads the marks with their ids and not the printed numbers, so the quote can be
  // written just as the body was.
  const { text } = await ask<{ text: string[] }>('read_case_file', { fileId, whole: true });
  const quote = `月租金五千元[[${contract}]]。`;
  expect(text.join('\n')).toContain(quote);
  const replacement = `月租金五千元整[[${contract}]]。`;
  // These words stand in the quotations at the end, too, which the agent doesn't see.
  const changes = [{ quote: '五千元', replacement: '六千元' }];
  // The quote and the list work together in one call: 五千元 first becomes 五千元整, and the change then
  // makes it 六千元整. In the other order the quote would no longer be found.
  const edited = await ask<EditFileResult>('edit_case_file', { fileId, versionId, quote, replacement, changes });
  const { document, version } = await files.locate(id, edited);
  const texts = document.anchors.map((anchor) => anchor.text);
  expect(texts).toContain('应付租金[1]。月租金六千元整[2]。');
  // The quotation of the contract at the end keeps the old amount, as it repeats what the material
  // says.
  expect(texts.at(-1)).toContain('月租金五千元');
  expect(version.sources).toEqual([law, contract]);
});

test('A draft of earlier days loses its list of sources with its next edit', async () => {
  const { ask, id, files, contract, write } = await openWithSources();
  const { outputs } = await ask<Saved>('save_result', draft(`月租金五千元[[${contract}]]。`, { title: '函' }));
  const entries = '[1] 合同.txt，第 1 行（材料版本 0123456789）\n月租金五千元';
  // Here the number and the list of sources are plain text in the body, in place of marks that the
  // program would turn into them.
  const old = (more = '') => ({
    title: '函',
    subtitle: '',
    body: `月租金五千元[1]。\n\n## 引用材料\n\n${entries}${more}`,
    platform: 'linux' as const,
  });
  const edit = async (more?: string) => {
    // Overwrites the file each time, so the second run starts from the old form again and not from
    // the result of the first.
    await write('文书/函.docx', await buildDocx(old(more)));
    await files.sync(id);
    const { fileId } = outputs[0]!;
    const { version } = await files.locate(id, { fileId });
    const edited = await ask<EditFileResult>('edit_case_file', {
      fileId,
      versionId: version.id,
      quote: '五千元[1]',
      replacement: '六千元',
    });
    return (await files.locate(id, edited)).document.anchors.map(({ text }) => text);
  };
  // The heading, the entry and its quotation are gone together, and so is the printed number,
  // which was part of the quote.
  expect(await edit()).toEqual(['函', '月租金六千元。']);
  // The lawyer's own words below the list are nobody's to take out.
  expect(await edit('\n\n此致')).toContain('此致');
});

/** One valid call of each tool that writes. */
async function writingCalls({ file }: OpenTools): Promise<Record<string, unknown>> {
  // The inputs must have the right form, or a call could fail for that reason and not because
  // writing is refused.
  const { id: fileId, currentVersionId: versionId } = await file('合同.txt');
  return {
    case_link_result: { taskId: 'task', files: [{ fileId, versionId }] },
    save_result: draft('正文'),
    organize_case_files: { title: '整理', operations: [{ fileId, toPath: 'b.txt' }] },
    edit_case_file: { fileId, versionId, quote: '五千', replacement: '六千' },
    save_workpaper: { kind: 'question', text: '问题', notes: '', sources: [] },
    case_graph_apply: { expectedCaseCommit: 1, reason: '修改', changes: [{ op: 'archiveNode', nodeId: 'a' }] },
  };
}

test('Who only looks, changes nothing: read-only cases and past states of the graph refuse every tool that writes', async () => {
  const opened = await openWithSources();
  const { call, tools, policy, id, store, folder, surroundings } = opened;
  const calls = await writingCalls(opened);
  // Whatever doesn't look like reading by its name counts as writing. A new tool must therefore
  // either fit this pattern or get a call in writingCalls, or the comparison below fails.
  const writing = tools
    .map(({ name }) => name)
    .filter((name) => !/^(case_search|read_|case_(graph|node)_read|case_trace)/.test(name));
  expect(writing.toSorted()).toEqual([...Object.keys(calls), 'case_stage_enter'].toSorted());

  await policy.update(id, { mode: 'yolo', commandPermission: 'read-only' });
  const before = await store.get(id);
  for (const [name, input] of Object.entries(calls)) {
    await expect(call(name, input)).rejects.toThrow('当前案件只允许读取，命令及写入已由宿主阻止。');
  }
  // Commands and writing are allowed again, so the past state of the graph is the only ground left
  // for a refusal. Entering a stage joins the list only in this round, because a read-only case
  // doesn't refuse it.
  await policy.update(id, { mode: 'yolo', commandPermission: 'any' });
  surroundings.graphReadonly = true;
  for (const [name, input] of Object.entries({ ...calls, case_stage_enter: { stageId: 'a', title: 'A' } })) {
    await expect(call(name, input)).rejects.toThrow('当前对话引用历史案件图，仅供查看；请回到当前工作版后再修改');
  }
  await call('case_search', { query: '租金' });
  const after = await store.get(id);
  // The policy was itself updated between the two readings, so it and the time of the last change
  // are left out of the comparison.
  expect({ ...after, executionPolicy: undefined, updatedAt: '' }).toEqual({
    ...before,
    executionPolicy: undefined,
    updatedAt: '',
  });
  expect(await readdir(folder)).toHaveLength(2);
});

test('In collaborative mode the second stage ends the turn until the lawyer releases it', async () => {
  const { ask, call, policy, id } = await openWithSources();
  await policy.update(id, { mode: 'collaborative', commandPermission: 'any' });
  await expect(ask('save_result', draft('正文'))).rejects.toThrow('协作模式须先调用 case_stage_enter');
  // The first stage is opened without waiting for the lawyer, and this works without a graph.
  expect(await ask('case_stage_enter', { stageId: 'a', title: '阅卷' })).toMatchObject({
    stage: { id: 'a', title: '阅卷' },
    executionMode: 'collaborative',
    graph: { available: false, tools: [] },
  });
  await ask('save_result', draft('正文'));
  // A waiting stage isn't an error: the call returns normally with these two signs, whereas saving
  // with no stage at all was thrown back above.
  const paused = { details: { stagePaused: true }, terminate: true };
  expect(await call('case_stage_enter', { stageId: 'b', title: '起草' })).toMatchObject(paused);
  // Another tool called while B waits gets the same pause. Its details hold nothing else, so it
  // doesn't pass for a save.
  const { content, ...rest } = await call('save_result', draft('正文'));
  expect([content[0].text, rest]).toEqual([expect.stringContaining('等待律师放行阶段：起草'), paused]);
  await policy.approveStage(id, 'b');
  // The same call as before the release goes through now, with no need to enter the stage again.
  await ask('save_result', draft('正文'));
});

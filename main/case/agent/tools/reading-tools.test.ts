/*
 * Runs the tools that search and read a case against files in a real folder. Each test opens a
 * case from a map of file names to texts, then calls the tools by name through ask and compares
 * their answers. What is written to the folder later enters the case through files.sync, so a sync
 * stands between a write and the question about it, unless the tool called syncs by itself. States
 * that are hard to bring about with files, such as tracked changes or a document still being read,
 * are put into the store directly.
 */
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Anchor, CaseFile } from '../../../../common/case.ts';
import { buildDocx } from '../../documents/build-docx.ts';
import { openTools } from '../../testing/open-tools.ts';

/**
 * The part of an answer about materials that these tests look at. With the scope "facts", the
 * answer holds facts in place of matches.
 */
interface Found {
  total: number;
  matches: (Anchor & { name: string; category: string })[];
}

test('A search finds words in any order, small or large, and those that a line end cuts', async () => {
  const { ask, id, store } = await openTools({
    '合同.txt': '逾期付款的，按日支付违约金\n乙方不得 单方解除合同\nNotice of Breach\n',
    '往来函件.txt': '违约金过高\n',
  });
  const textsOf = async (query: string) => (await ask<Found>('case_search', { query })).matches.map(({ text }) => text);
  expect(await textsOf('违约金 逾期')).toEqual(['逾期付款的，按日支付违约金']);
  expect(await textsOf('单方解除合同')).toEqual(['乙方不得 单方解除合同']);
  // The words are found across the space in the passage, which a line end in a PDF may leave
  // between two Chinese characters. Between Latin words the space counts, so "ofbreach" below
  // finds nothing.
  expect(await textsOf('不得单方')).toEqual(['乙方不得 单方解除合同']);
  expect(await textsOf('breach NOTICE')).toEqual(['Notice of Breach']);
  expect(await textsOf('ofbreach')).toEqual([]);
  expect(await textsOf('"notice of" breach')).toEqual(['Notice of Breach']);
  expect(await textsOf('"breach notice"')).toEqual([]);
  // Both files speak of 违约金, but a passage is searched together with its file's name, so the
  // second word leaves just the one in 往来函件.txt.
  expect(await textsOf('违约金 往来函件')).toEqual(['违约金过高']);
  // One word may even run from the end of the passage into the name, since searchableTexts puts
  // nothing between them.
  expect(await textsOf('过高往来')).toEqual(['违约金过高']);
  // A blank query yields no terms, and a passage that has to meet none of them matches: three
  // lines from one file and one from the other.
  expect(await textsOf(' ')).toHaveLength(4);

  // Facts are no passages of a file, so this one goes straight into the store. The query below
  // again reaches across a space.
  await store.mutate(id, (matter) => {
    matter.facts.push({ id: 'f', text: '租金为 五千元', kind: 'confirmed', sources: [], history: [] });
  });
  expect(await ask('case_search', { query: '为五千', scope: 'facts' })).toMatchObject({
    total: 1,
    facts: [{ id: 'f' }],
  });
});

test('What is only offered in tracked changes is told apart from what was agreed, and what they take out is found', async () => {
  const { ask, store, id, file } = await openTools({ '合同.txt': '年终奖为回款的0.8%' });
  const redline = '汤敏 删去“由甲方决定”，加入“为回款的0.8%”';
  await store.mutate(id, ({ documents }) => {
    // placeOf cuts "第 1 段 · " from this label and leaves 4.3, which read_case_file sets in 〔〕
    // before the text.
    const label = '第 1 段 · 4.3';
    for (const document of documents) document.anchors = document.anchors.map((one) => ({ ...one, label, redline }));
  });
  const { text } = await ask<{ text: string[] }>('read_case_file', {
    fileId: (await file('合同.txt')).id,
    whole: true,
  });
  // The number that Word counts is no part of the words that can be quoted.
  expect(text[0]).toContain(`〔4.3〕年终奖为回款的0.8%〔尚未接受的修订：${redline}〕 [[`);
  // These words stand in the redline alone. They are found because searchableTexts adds the
  // redline to the text, yet the match keeps the two in separate fields.
  const { matches } = await ask<Found>('case_search', { query: '甲方决定' });
  expect(matches).toMatchObject([{ text: '年终奖为回款的0.8%', redline }]);
  expect(await ask('read_source', { sourceId: matches[0]!.id })).toMatchObject({ redline });
});

test('Papers that bear the same name in two folders are told apart', async () => {
  const { ask } = await openTools({
    '甲公司/章程.txt': '注册资本一千万元',
    '乙公司/章程.txt': '注册资本二百万元',
    '总表.txt': '注册资本',
  });
  const { matches } = await ask<Found>('case_search', { query: '注册资本' });
  const names = ['乙公司/章程.txt', '总表.txt', '甲公司/章程.txt'];
  expect(matches.map(({ name }) => name).toSorted()).toEqual(names.toSorted());
  // Promise.all keeps the order of the matches, so the names can be compared one by one: a source
  // has to bear the same name when it is read as when it was found.
  const sources = await Promise.all(matches.map(({ id }) => ask<{ name: string }>('read_source', { sourceId: id })));
  expect(sources.map(({ name }) => name)).toEqual(matches.map(({ name }) => name));
});

test('A search shows 30 passages at a time and counts all of them', async () => {
  const { ask } = await openTools({
    'a.txt': Array.from({ length: 70 }, (_, n) => `第${n}条 ${'租'.repeat(1600)}`).join('\n'),
  });
  const { total, matches } = await ask<Found>('case_search', { query: '租', offset: 60 });
  expect([total, matches.length, matches[0]!.label, matches[0]!.text.length]).toEqual([70, 10, '第 61 行', 1500]);
  expect(await ask('case_search', { query: '租', offset: 99 })).toEqual({ total: 70, matches: [] });
});

test('A search shows where in a long page it found the words, and papers that only bear them in their name last', async () => {
  // The word ends at character 4003 of 5510, behind the first 1500. excerptOf therefore starts 750
  // characters before that, at 3253, and puts an ellipsis in front.
  const page = `${'其他事项。'.repeat(800)}违约金每日万分之三。${'其他事项。'.repeat(300)}`;
  const { ask } = await openTools({ '违约金条款.txt': '甲方\n乙方', '说明.txt': page, '往来.txt': '违约金' });
  const { total, matches } = await ask<Found>('case_search', {
    query: '违约金',
  });
  // Two passages hold the word themselves. 甲方 and 乙方 match by their file's name alone, which adds
  // 1 to their rank and puts them behind.
  expect([total, matches.slice(2).map(({ text }) => text)]).toEqual([4, ['甲方', '乙方']]);
  expect(matches.find(({ name }) => name === '说明.txt')).toMatchObject({
    text: expect.stringMatching(/^….*违约金每日万分之三。/),
    totalCharacters: page.length,
  });
});

test('Only what a case consists of now is searched, but every version can be read', async () => {
  const { ask, write, files, folder, id, store, file } = await openTools({
    '合同.txt': '租金五千元',
    '起诉状.txt': '租金五千元',
  });
  // The id is kept from before the contract changes, to show further down that an old citation
  // still opens.
  const [old] = (await ask<Found>('case_search', { query: '租金 合同' })).matches;
  await write('合同.txt', '租金六千元');
  await files.sync(id);
  await files.update(id, (await file('起诉状.txt')).id, { role: 'document' });
  const { matches } = await ask<Found>('case_search', { query: '租金' });
  expect(matches.map(({ text, category }) => `${text} ${category}`).toSorted()).toEqual([
    '租金五千元 document',
    '租金六千元 evidence',
  ]);
  expect(await ask('read_source', { sourceId: old!.id })).toMatchObject({ text: '租金五千元', totalCharacters: 5 });
  // The document has one passage. A number that it doesn't hold is refused like an id from
  // elsewhere, not answered with an empty text.
  await expect(ask('read_source', { sourceId: `${old!.documentId}-9` })).rejects.toThrow('来源不属于当前案件');

  // The name changes in the record while the passages stay the same. searchableTexts keeps its
  // prepared texts together with the name they were made for, so a new name has to make them anew.
  await store.mutate(id, (matter) => {
    matter.files!.find(({ name }) => name === '合同.txt')!.name = '补充协议.txt';
  });
  expect(await ask('case_search', { query: '补充协议' })).toMatchObject({
    total: 1,
    matches: [{ name: '补充协议.txt' }],
  });
  // Another client's, for instance, that lay here by mistake.
  await rm(join(folder, '合同.txt'));
  await files.sync(id);
  expect(await ask('case_search', { query: '补充协议' })).toMatchObject({ total: 0 });
  expect(await ask('read_source', { sourceId: old!.id })).toMatchObject({ text: '租金五千元' });
});

test('Long texts are read in windows, and files page by page', async () => {
  const lines = Array.from({ length: 31 }, (_, n) => `第${n}行`);
  // One character more than a window of 12000 holds, so that offset 12000 leaves exactly the last
  // one.
  const { ask } = await openTools({ 'a.txt': '甲'.repeat(12_001), 'b.txt': lines.join('\n') });
  const { matches } = await ask<Found>('case_search', { query: '甲' });
  const rest = await ask('read_source', { sourceId: matches[0]!.id, offset: 12_000 });
  expect(rest).toMatchObject({ text: '甲', totalCharacters: 12_001 });

  // Without a fileId the tool lists the files, and a versionId that a model filled in needlessly
  // has no effect.
  const { total, files } = await ask<{ total: number; files: CaseFile[] }>('read_case_file', { versionId: 'any' });
  expect([total, files.map(({ name }) => name)]).toEqual([2, ['a.txt', 'b.txt']]);
  // An empty versionId counts as left out, so the current version is read. Offset 30 skips the
  // first page of 30 passages and leaves the last of the 31 lines.
  const page = await ask('read_case_file', { fileId: files[1]!.id, versionId: '', offset: 30 });
  expect(page).toMatchObject({ file: { name: 'b.txt' }, status: 'ready', anchors: [{ text: '第30行' }] });
  const { anchors } = await ask<{ anchors: object[] }>('read_case_file', { fileId: files[0]!.id });
  expect(anchors).toMatchObject([{ text: '甲'.repeat(12_000), totalCharacters: 12_001 }]);
});

/** A Word file that the agent or somebody else wrote. */
const docx = (body: string) => buildDocx({ title: '甲', subtitle: '', body, platform: 'linux' });

test('A document is read as a whole, with its tables by rows', async () => {
  const { ask, call, write, files, id, file, store } = await openTools();
  // Fifty paragraphs of a little over 1000 characters make about 50,000, more than the 40,000 that
  // one call gives, so the reading has to go on with next.
  const long = Array.from({ length: 50 }, (_, n) => `${n} ${'租'.repeat(999)}`).join('\n\n');
  await write('合同.docx', await docx(`| 日期 | 已付 | 欠付 |\n|---|---|---|\n| 3月1日 | | 5,000 |\n\n${long}`));
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('合同.docx');
  const first = await ask<{ text: string[]; next: number }>('read_case_file', { fileId, whole: true });
  const lines = first.text;
  // A row is cited by its first cell: the title is passage 1, the heads are 2 to 4, and the second
  // row starts at 5.
  expect(lines.slice(0, 3)).toEqual([
    `甲 [[${versionId}-1]]`,
    `日期 | 已付 | 欠付 [[${versionId}-2]]`,
    `3月1日 |  | 5,000 [[${versionId}-5]]`,
  ]);
  // An id beside the next passage would be taken for that one's.
  const { content } = await call('read_case_file', { fileId, whole: true });
  // Each entry of text has to end its own line in the raw answer. The second is looked for, since
  // the first shares its line with the fields that come before the list.
  expect(content[0].text.split('\n')).toContain(`"${lines[1]}",`);
  const rest = await ask<{ text: string[]; next?: number }>('read_case_file', {
    fileId,
    whole: true,
    offset: first.next,
  });
  const all = [...lines, ...rest.text];
  // The title, two rows and 50 paragraphs make 53 lines. As many distinct ones show that none is
  // lost or repeated where the first call stopped, and a missing next says that the end is
  // reached.
  expect([all.length, new Set(all).size, all.at(-1)!.slice(0, 3), rest.next]).toEqual([53, 53, '49 ', undefined]);

  const { matches } = await ask<Found>('case_search', { query: '3月1日 5,000' });
  expect(matches).toMatchObject([{ id: `${versionId}-5`, text: '3月1日 |  | 5,000' }]);
  // Passage 6 is the cell with 5,000, yet reading it gives the whole row, as a search does.
  expect(await ask('read_source', { sourceId: `${versionId}-6` })).toMatchObject({ text: '3月1日 |  | 5,000' });
  // The empty cell makes no passage: one title, three heads, two filled cells and 50 paragraphs
  // are 56.
  expect((await store.get(id)).documents[0]!.anchors).toHaveLength(56);
});

test('One paper counts once, however often it lies in the folder, and own papers come last', async () => {
  const { ask, write, files, id, file } = await openTools({ '发票 (1).txt': '价款五千元', '发票.txt': '价款五千元' });
  await write('说明.txt', '价款五千元');
  await files.sync(id);
  // It has the same words as the invoices but another category, and is expected below as a match
  // of its own, not among their copies.
  await files.update(id, (await file('说明.txt')).id, { category: 'reference' });
  const [source] = (await ask<Found>('case_search', { query: '价款' })).matches;
  await ask('save_result', { facts: [], artifacts: [{ kind: 'analysis', body: `价款已付[[${source!.id}]]` }] });
  // This paper arrives after the result that was saved, and still has to come before it: papers
  // written in the case get a rank of 2 or more, materials less.
  await write('合同.txt', '价款六千元');
  await files.sync(id);
  const { matches } = await ask<Found>('case_search', { query: '价款' });
  // The saved paper shows the source's id in its text, because paperLines turns the number written
  // there back into the citation it stands for.
  expect(matches.map(({ name, text }) => `${name} ${text}`)).toEqual([
    '发票.txt 价款五千元',
    '说明.txt 价款五千元',
    '合同.txt 价款六千元',
    // Without the quotation at its end.
    `案情分析报告.docx 价款已付[[${source!.id}]]`,
  ]);
  expect(matches[0]).toMatchObject({ copies: ['发票 (1).txt'] });
});

test.each([
  ['Report (1).txt', 'Corrosion report, final.txt'],
  ['Copy of Invoice.txt', 'Invoice.txt'],
  ['Scan_Document_003.txt', '租赁合同.txt'],
  ['Agreement FINAL.txt', 'Agreement - draft 1.txt'],
])('Of two equal papers %j is cited as %j', async (copy, name) => {
  const { ask } = await openTools({ [copy]: 'paid', [name]: 'paid' });
  // The first five characters of the copy's name are searched too. For "Copy" and "Scan_" no other
  // name fits, so the paper has to be found by the name of a copy, though it is cited by the
  // better one.
  const query = `paid ${copy.slice(0, 5)}`;
  expect((await ask<Found>('case_search', { query })).matches).toMatchObject([{ name, copies: [copy] }]);
});

test('What was printed of a result is found once, as the result', async () => {
  const { ask, write, files, id, store } = await openTools({ '合同.txt': '价款五千元' });
  await ask('save_result', { facts: [], artifacts: [{ kind: 'analysis', title: '付款分析', body: '价款未付' }] });
  const print = `${(await store.get(id)).name}-付款分析.txt`;
  // The print is noted as the agent's before it is written and synced. It then has to appear among
  // the copies of the result, and not as a third match, although it repeats the contract's words
  // as well.
  files.agentFiles.note(id, print);
  await write(print, '价款未付\n引用材料 价款五千元');
  await files.sync(id);
  const { matches } = await ask<{ matches: { name: string; copies?: string[] }[] }>('case_search', { query: '价款' });
  expect(matches.map(({ name, copies }) => [name, copies])).toEqual([
    ['合同.txt', undefined],
    ['付款分析.docx', [print]],
  ]);
});

test('A result that bears the name of its print is found, also after an edit', async () => {
  const { ask, folder, files, id, store } = await openTools({ '合同.txt': '价款五千元' });
  await ask('save_result', { facts: [], artifacts: [{ kind: 'draft', title: '催款函', body: '请付清货款。' }] });
  // The name follows the pattern of the print in the test above: the case's name, a hyphen and the
  // title. Here the result itself bears it, and must not drop out of the search as if it were a
  // print.
  const name = `${(await store.get(id)).name}-催款函.docx`;
  await rename(join(folder, '文书/催款函.docx'), join(folder, name));
  // The contract is the first file and the letter the second. The edit needs the version that the
  // letter has after this sync.
  const { files: [, letter] = [] } = await files.sync(id);
  const changes = [{ quote: '付清', replacement: '立即付清' }];
  await ask('edit_case_file', { fileId: letter!.id, versionId: letter!.currentVersionId, changes });
  const { matches } = await ask<{ matches: { name: string }[] }>('case_search', { query: '货款' });
  expect(matches.map((match) => match.name)).toEqual([name]);
});

test('A copy that bears the same name in another folder is told with its folder', async () => {
  const { ask } = await openTools({ '旧/合同.txt': '租金', '新/合同.txt': '租金' });
  const { matches } = await ask<{ matches: { name: string; copies: string[] }[] }>('case_search', { query: '租金' });
  // Which of the two is cited is left open, so names and copies are put together and sorted before
  // they are compared.
  expect(matches.flatMap(({ name, copies }) => [name, ...copies]).toSorted()).toEqual(['新/合同.txt', '旧/合同.txt']);
});

test('Whoever reads a replaced passage is told what it says now, and what the lawyer has changed', async () => {
  const { ask, write, files, id, file } = await openTools({ '合同.txt': '租金五千元\n押金一万元' });
  // An empty query lists every passage: the rent comes first and the deposit second, and both are
  // used by their index below.
  const { matches } = await ask<Found>('case_search', { query: '' });
  await ask('save_result', {
    facts: [],
    artifacts: [{ kind: 'draft', title: '函', body: `请付五千元[[${matches[0]!.id}]]。\n\n此致` }],
  });
  // The new first line moves the deposit from passage 2 to passage 3, so its successor has to be
  // found by its words and not by its number.
  await write('合同.txt', '前言\n租金六千元\n押金一万元');
  // docx gives each document the title 甲, so the letter differs in its title as well as in the
  // amount, and two places are expected below.
  await write('文书/函.docx', await docx('请付六千元。\n\n此致'));
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('合同.txt');
  const read = (sourceId: string) => ask<{ replacedBy: unknown }>('read_source', { sourceId });
  // The rent now reads otherwise, so the new version is named without an id. The deposit is
  // unchanged and gets the id of its new place.
  expect((await read(matches[0]!.id)).replacedBy).toEqual({ fileId, versionId });
  expect((await read(matches[1]!.id)).replacedBy).toEqual({ fileId, versionId, id: `${versionId}-3` });
  const letter = await ask('read_case_file', { fileId: (await file('文书/函.docx')).id, whole: true });
  expect(letter).toMatchObject({
    changes: {
      places: [
        { removed: expect.stringMatching(/^函 \[\[/), added: expect.stringMatching(/^甲 \[\[/) },
        { removed: expect.stringMatching(/^请付五千元。 /), added: expect.stringMatching(/^请付六千元。 /) },
      ],
    },
    earlierVersions: [{ origin: 'agent' }],
    outdated: [{ text: '请付五千元。', sources: [matches[0]!.id] }],
  });
});

test('A contract that comes back tells what it says otherwise, however long the clause, and not as our own wording', async () => {
  // The text repeated 20 times makes the clause far longer than what is shown of a change. The cap
  // at its end has to remain visible all the same.
  const clause = (cap: string) => `5.2 ${'The Seller shall be liable for each claim. '.repeat(20)}The cap is ${cap}.`;
  const contract = (cap: string, last: string) => ['1. Definitions', clause(cap), '6. Notices', last].join('\n');
  const { write, ask, files, id, file } = await openTools({ 'SPA.txt': contract('100%', '7. English law') });
  const { id: fileId, currentVersionId: since } = await file('SPA.txt');
  await write('SPA.txt', contract('20%', '7. English law\n8. No set-off'));
  await files.sync(id);
  const changed = await ask<{ versionId: string; changes: object }>('read_case_file', { fileId, whole: true });
  // The text goes into the pattern as it is, so ".{60}" stands for 60 characters between the
  // ellipsis and the amount. The single digit at the end suits contracts of fewer than ten
  // passages.
  const cited = (text: string, version: string) =>
    expect.stringMatching(new RegExp(`${text} \\[\\[${version}-\\d\\]\\]$`));
  // No since was given, so the contract is compared with the version before it, whose id the
  // answer names. An added clause has an empty text on the side of what was removed.
  expect(changed.changes).toEqual({
    since,
    by: expect.stringContaining('不能当作已经同意'),
    places: [
      { removed: cited('^5.2 The Se….{60}100%.', since), added: cited('^5.2 The Se….{60}20%.', changed.versionId) },
      { removed: '', added: cited('^8. No set-off', changed.versionId) },
    ],
  });

  // Or under another name.
  await write('SPA (seller).txt', contract('20%', '8. No set-off'));
  await files.sync(id);
  // Here since names a file, not a version, and the answer tells which version of it was compared.
  // The two differ by clause 7 alone, and no word on who made the change is expected.
  const other = await ask<{ changes: object }>('read_case_file', {
    fileId: (await file('SPA (seller).txt')).id,
    whole: true,
    since: fileId,
  });
  expect(other.changes).toEqual({
    since: changed.versionId,
    places: [{ removed: cited('^7. English law', changed.versionId), added: '' }],
  });
});

test('A paper that is still being read is not taken for an empty one', async () => {
  const { ask, store, id, file } = await openTools({ '函.txt': '请付五千元。' });
  // The list of passages is emptied too, so text is the same as for a blank paper, and the advice
  // alone tells the two apart.
  await store.mutate(id, ({ documents }) => Object.assign(documents[0]!, { status: 'processing', anchors: [] }));
  const read = await ask('read_case_file', { fileId: (await file('函.txt')).id, whole: true });
  expect(read).toMatchObject({ text: [], advice: expect.stringContaining('再读一次') });
});

test('The agent is told of a change that waits beside a file, until it goes into what was saved there meanwhile', async () => {
  const { ask, files, id, file, write, read, folder } = await openTools({ '文书/函.txt': '请付五千元。\n此致' });
  const { id: fileId, currentVersionId: versionId } = await file('文书/函.txt');
  await files.update(id, fileId, { role: 'document' });
  // A lock file of this form is what LibreOffice leaves beside a document that is open, so the
  // edit that follows is kept as a version of its own and not written into the file.
  await write('文书/.~lock.函.txt#', '');
  const kept = await files.edit(id, { fileId, versionId }, '五千', '六千');
  // The file is saved with changes around the sentence that the edit concerns. Both have to
  // survive when the edit goes in later.
  await write('文书/函.txt', '张女士：\n请付五千元。\n此致敬礼');
  await files.sync(id);
  const readLetter = () => ask<{ waiting?: string }>('read_case_file', { fileId, whole: true });
  expect((await readLetter()).waiting).toContain(
    '尚未写入此文件（versionId ' + kept.versionId + '）：“请付五千元。”改为“请付六千元。”',
  );

  // While the lock is there, the attempt changes nothing: the same version goes on waiting. Once
  // it is removed, the edit is merged into the newer text.
  expect(await files.applyWaiting(id, kept)).toMatchObject({ conflict: true, versionId: kept.versionId });
  await rm(join(folder, '文书/.~lock.函.txt#'));
  expect(await files.applyWaiting(id, kept)).toMatchObject({ conflict: false });
  expect(await read('文书/函.txt')).toBe('张女士：\n请付六千元。\n此致敬礼');
  expect((await readLetter()).waiting).toBeUndefined();
  // The first text, the edit that waited, what was saved meanwhile, and the two merged.
  expect((await file('文书/函.txt')).versions).toHaveLength(4);
});

test('A folder that holds more than is read still lists its files', async () => {
  const { ask, write } = await openTools();
  // One byte more than 50 MiB. The file is missing from the list and from total, so the notice has
  // to name it. No sync is called here, since listing the files does that itself.
  await write('大.txt', new Uint8Array(50 * 1024 * 1024 + 1));
  await write('小.txt', '小');
  expect(await ask('read_case_file', {})).toMatchObject({
    total: 1,
    files: [{ name: '小.txt' }],
    notice: expect.stringContaining('大.txt'),
  });
});

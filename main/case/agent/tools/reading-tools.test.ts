import { expect, test } from 'vitest';
import type { Anchor, CaseFile } from '../../../../common/case.ts';
import { openTools } from '../../testing/open-tools.ts';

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
  expect(await textsOf('不得单方')).toEqual(['乙方不得 单方解除合同']);
  expect(await textsOf('breach NOTICE')).toEqual(['Notice of Breach']);
  expect(await textsOf('ofbreach')).toEqual([]);
  expect(await textsOf('违约金 往来函件')).toEqual(['违约金过高']);
  expect(await textsOf('过高往来')).toEqual(['违约金过高']);
  expect(await textsOf(' ')).toHaveLength(4);

  await store.mutate(id, (matter) => {
    matter.facts.push({ id: 'f', text: '租金为 五千元', kind: 'confirmed', sources: [], history: [] });
  });
  expect(await ask('case_search', { query: '为五千', scope: 'facts' })).toMatchObject({
    total: 1,
    facts: [{ id: 'f' }],
  });
});

test('A search shows 30 passages at a time and counts all of them', async () => {
  const { ask } = await openTools({
    'a.txt': Array.from({ length: 70 }, (_, n) => `第${n}条 ${'租'.repeat(1600)}`).join('\n'),
  });
  const { total, matches } = await ask<Found>('case_search', { query: '租', offset: 60 });
  expect([total, matches.length, matches[0]!.ordinal, matches[0]!.text.length]).toEqual([70, 10, 61, 1500]);
  expect(await ask('case_search', { query: '租', offset: 99 })).toEqual({ total: 70, matches: [] });
});

test('Only what a case consists of now is searched, but every version can be read', async () => {
  const { ask, write, files, id, store, file } = await openTools({
    '合同.txt': '租金五千元',
    '起诉状.txt': '租金五千元',
  });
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
  await expect(ask('read_source', { sourceId: `${old!.documentId}-9` })).rejects.toThrow('来源不属于当前案件');

  await store.mutate(id, (matter) => {
    matter.files!.find(({ name }) => name === '合同.txt')!.name = '补充协议.txt';
  });
  expect(await ask('case_search', { query: '补充协议' })).toMatchObject({
    total: 1,
    matches: [{ name: '补充协议.txt' }],
  });
});

test('Long texts are read in windows, and files page by page', async () => {
  const lines = Array.from({ length: 31 }, (_, n) => `第${n}行`);
  const { ask } = await openTools({ 'a.txt': '甲'.repeat(12_001), 'b.txt': lines.join('\n') });
  const { matches } = await ask<Found>('case_search', { query: '甲' });
  const rest = await ask('read_source', { sourceId: matches[0]!.id, offset: 12_000 });
  expect(rest).toMatchObject({ text: '甲', totalCharacters: 12_001 });

  const { total, files } = await ask<{ total: number; files: CaseFile[] }>('read_case_file', { versionId: 'any' });
  expect([total, files.map(({ name }) => name)]).toEqual([2, ['a.txt', 'b.txt']]);
  const page = await ask('read_case_file', { fileId: files[1]!.id, versionId: '', offset: 30 });
  expect(page).toMatchObject({ file: { name: 'b.txt' }, status: 'ready', anchors: [{ text: '第30行' }] });
  const { anchors } = await ask<{ anchors: object[] }>('read_case_file', { fileId: files[0]!.id });
  expect(anchors).toMatchObject([{ text: '甲'.repeat(12_000), totalCharacters: 12_001 }]);
});

test('A folder that holds more than is read still lists its files', async () => {
  const { ask, write } = await openTools();
  await write('大.txt', new Uint8Array(50 * 1024 * 1024 + 1));
  await write('小.txt', '小');
  expect(await ask('read_case_file', {})).toMatchObject({
    total: 1,
    files: [{ name: '小.txt' }],
    notice: expect.stringContaining('大.txt'),
  });
});

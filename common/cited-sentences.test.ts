/*
 * Checks how citations in double brackets leave a text and which sentences they belong to. Two
 * tests compare the text that remains after removal, and the last compares sentences with their
 * sources. Each works on plain strings and shares no state with the others.
 */
import { expect, test } from 'vitest';
import { withoutCitations } from './cited-sentences.ts';
import { citedSentences } from './paper-sentences.ts';

// Chinese text closes up where a citation stood, while English keeps one blank between words.
// `[[注]]` cites nothing and has to stay.
test.each([
  ['租金为五千元[[a-1]]，已付[[a-2]][[b-3]]。', '租金为五千元，已付。'],
  ['As agreed on 1 March [[a-1]], the rent [[a-2]] [[b-3]] was due.', 'As agreed on 1 March, the rent was due.'],
  ['共付三笔[[银行 流水.XLSX，第 3 行]][[a-1]]，见[[注]]。[[扫描件.pdf，印章]]', '共付三笔，见[[注]]。'],
  ['They knew [[[EXTERNAL] FW [SPAM] rust.eml, body]] in May [[[2023] 12.xlsx, row 3]][[a-1]].', 'They knew in May.'],
  ['“已付。” [[a-1]] 2024年，被告 [[a-2]] [[a-3]] 未付。 [[a-4]] “好”', '“已付。”2024年，被告未付。“好”'],
  ['It was paid in 长沙 [[a-1]] on 1 May.” [[a-2]] 2 May', 'It was paid in 长沙 on 1 May.” 2 May'],
  ['被告未付（[[a-1]]、[[a-2]]）。见附件（一）[[a-3]]', '被告未付。见附件（一）'],
  ['[[a-1]] 起首\n  - 甲 [[a-2]]  \n    乙', '起首\n  - 甲  \n    乙'],
  ['| 合同 [[a-1]] | [[a-2]] |', '| 合同 | |'],
  [
    '被告欠薪（见[[a-1]]、[[a-2]]），已催告，见[[a-3]]。\n来源：[[a-4]]\n见附件（证据：[[a-5]]）',
    '被告欠薪，已催告。\n\n见附件',
  ],
  ['He paid late (see [[a-1]]; [[a-2]]) and said so, see [[a-3]].', 'He paid late and said so.'],
])('A paper for others shows no citation: %s', (text, expected) => {
  expect(withoutCitations(text)).toBe(expected);
});

test('Endless blanks and brackets hold nothing up', () => {
  // Trying the blanks anew from each of 300,000 positions would take quadratic time. The brackets
  // never close, so nothing may be removed.
  const body = `a${' '.repeat(300_000)}b${'[['.repeat(150_000)}`;
  expect(withoutCitations(body)).toBe(body);
});

test('Every cited sentence is found whole, with what it rests on', () => {
  const body = [
    '## 一、**租金**[[a-1]]',
    '原告催告。被告于 2024. 3. 1 未付[[a-2]]；仍在使用[[a-3]]。[[a-4]]没有依据。“不付。”他说[[a-5]]。',
    '共付三笔[[流水.xlsx，第 3 行]]，最后一笔见[[往来.eml，2025-04-18]]。',
    '1. Mr. Roe paid £1,200.50 under No. 5 of the lease [[b-1]]. Nothing else. He left "at once." [[b-2]] Then he came back.',
    '| 日期 | 事实 |\n|---|---|\n| 3月1日 | 付款<br>一次 [[c-1]] |',
  ].join('\n');
  // Uncited sentences such as 原告催告 are left out. `a-4` stands behind the full stop but counts for
  // the sentence before it.
  expect(citedSentences(body)).toEqual([
    { text: '一、租金', sources: ['a-1'] },
    { text: '被告于 2024. 3. 1 未付；仍在使用。', sources: ['a-2', 'a-3', 'a-4'] },
    { text: '“不付。”他说。', sources: ['a-5'] },
    { text: '共付三笔，最后一笔见。', sources: [], papers: ['流水.xlsx，第 3 行', '往来.eml，2025-04-18'] },
    { text: 'Mr. Roe paid £1,200.50 under No. 5 of the lease.', sources: ['b-1'] },
    { text: 'He left "at once."', sources: ['b-2'] },
    { text: '3月1日 · 付款 一次', sources: ['c-1'] },
  ]);
});

import { expect, test } from 'vitest';
import { searchForm } from './search-text.ts';

test.each([
  ['甲方有权单方解\n除合同。', '单方解除合同', true],
  ['签于 2024 年 3 月 1 日', '2024年3月1日', true],
  ['（一）\u3000逾期\r\n  付款', '（一）逾期付款', true],
  ['the Rent\nis  due', 'rent is due', true],
  ['the rent is due', 'therent', false],
  ['account 12 34', '1234', false],
  ['the water-\nproofing of a non-resident', 'waterproofing', true],
  ['the water-\nproofing of a non-\nresident', 'non-resident', true],
  ['the tenant’s “rent”, invoice HT-2024', 'tenant\'s "rent", invoice ht-2024', true],
  ['合同编号：ＨＴ２０２４，共２份', 'HT2024', true],
])('%j holds %j: %s', (text, words, isFound) => {
  expect(searchForm(text).includes(searchForm(words))).toBe(isFound);
});

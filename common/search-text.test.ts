import { expect, test } from 'vitest';
import { searchForm } from './search-text.ts';

test.each([
  ['甲方有权单方解\n除合同。', '单方解除合同', true],
  ['签于 2024 年 3 月 1 日', '2024年3月1日', true],
  ['（一）\u3000逾期\r\n  付款', '（一）逾期付款', true],
  ['the Rent\nis  due', 'rent is due', true],
  ['the rent is due', 'therent', false],
  ['account 12 34', '1234', false],
])('%j holds %j: %s', (text, words, isFound) => {
  expect(searchForm(text).includes(searchForm(words))).toBe(isFound);
});

/*
 * Checks that words are found in a passage once both sides have gone through searchForm, for
 * blanks, hyphens, quotation marks and wide signs, and that huge runs of blanks shrink.
 */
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
  ['a soft \u00ad hyphen', 'soft hyphen', true],
  ['the tenant’s “rent”, invoice HT-2024', 'tenant\'s "rent", invoice ht-2024', true],
  ['出租人（甲方）：张某', '(甲方)', true],
  ['案号 （2025） 苏 01 民初 12 号', '(2025)苏01民初12号', true],
  ['the Landlord (Roe), of 5 High St', 'landlord（roe）， of', true],
  ['an area of 85 m²', '85 m2', true],
  ['合同编号：ＨＴ２０２４，共２份', 'HT2024', true],
])('%j holds %j: %s', (text, words, isFound) => {
  expect(searchForm(text).includes(searchForm(words))).toBe(isFound);
});

// The 300,000 blanks become one, which then goes because it follows a bracket; the line breaks
// between b and c leave one blank.
test('A file padded with endless blanks is compared at once', () => {
  expect(searchForm(`甲(${' '.repeat(300_000)}b${'\n'.repeat(300_000)}c`)).toBe('甲(b c');
});

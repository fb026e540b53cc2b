/*
 * Checks how links and citations are read out of a text, above all what is held back while an
 * answer is still arriving.
 */
import { expect, test } from 'vitest';
import { citedIds, linkedFile, withoutOpenCitation } from './links.ts';

const document = '6ff932f2-0d59-4080-8a41-18af7305c5ce';

// One closing bracket of two still leaves "-42" open, so it goes, with the blank before it. "[[注"
// stays: 注 can't begin a passage's id.
test.each([
  [`付款。[[${document}-7]][[${document}-4`, `付款。[[${document}-7]]`],
  [`付款 [[${document}-42]`, '付款'],
  ['付款[[', '付款'],
  ['付款 [[6ff932f2-0d…', '付款'],
  [`[[${document}-7]]`, `[[${document}-7]]`],
  ['见 a[[1]] 和 [[注', '见 a[[1]] 和 [[注'],
])('of %j is shown %j', (text, shown) => {
  expect(withoutOpenCitation(text)).toBe(shown);
});

test('what is shown of an answer only grows while it is written', () => {
  const answer = `付款 [[${document}-7]] [[${document}-42]]。 \n\n| 1 | [合同](a.md) [[${document}-4]] |\n\n[[${document}-7]]`;
  const shown = Array.from(answer, (_, end) => withoutOpenCitation(answer.slice(0, end + 1)));
  // A state that doesn't continue the one before it is listed here, so a failure shows the text
  // that shrank or changed.
  expect(shown.filter((text, index) => !text.startsWith(shown[index - 1] ?? ''))).toEqual([]);
  expect(shown.at(-1)).toBe(answer);
});

test('a link names one version of a file, and a text its passages in their order', () => {
  expect(linkedFile(`corvelane-file:a-1:${document}`)).toEqual({ fileId: 'a-1', versionId: document });
  expect(linkedFile('corvelane-file:a-1')).toBeUndefined();
  expect(linkedFile('see corvelane-file:a:b')).toBeUndefined();
  expect(citedIds('甲[[d-2]]乙[[d-1]][[d-2]]')).toEqual(['d-2', 'd-1']);
});

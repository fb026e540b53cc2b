/*
 * Checks at which lengths and characters identifiers and texts are refused, and how the passages
 * of a document are numbered.
 */
import { expect, test } from 'vitest';
import { anchors } from '../documents/anchors.ts';
import { requireId, requireText } from './required.ts';

test('identifiers and texts from a page are checked before use', () => {
  expect(requireId('a'.repeat(100))).toHaveLength(100);
  for (const id of ['a'.repeat(101), 'a_b', 'a b', '', '../x', 'a\n', 7, undefined])
    expect(() => requireId(id), String(id)).toThrow('无效的案件或材料标识');
  // The limit counts blanks too: five characters just fit, and three are left.
  expect(requireText(' 起诉状 ', '标题', 5)).toBe('起诉状');
  // The second has six characters before trimming, so it fails.
  for (const text of ['  ', ' 起诉状  ', null])
    expect(() => requireText(text, '标题', 5), String(text)).toThrow('标题不能为空，且不能超过 5 字符');
});

test('only blocks with text are numbered', () => {
  // The blank block uses up no number: B on page 3 becomes `doc-2`.
  expect(
    anchors('doc', [
      { text: 'A', page: 1 },
      { text: ' \n', page: 2 },
      { text: 'B', page: 3 },
    ]),
  ).toEqual([
    { text: 'A', page: 1, id: 'doc-1', documentId: 'doc', ordinal: 1 },
    { text: 'B', page: 3, id: 'doc-2', documentId: 'doc', ordinal: 2 },
  ]);
});

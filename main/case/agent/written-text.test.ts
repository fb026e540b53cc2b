/*
 * Checks when the two signs "\n" become a line break in a paper, and that facts keep them.
 */
import { expect, test } from 'vitest';
import type { Matter } from '../../../common/case.ts';
import { itemForCase, paperForCase } from './written-text.ts';

const matter = { documents: [], files: [] } as unknown as Matter;
const place = String.raw`原件在 D:\new\notes\合同.pdf`;

// Both paths hold "\n" twice, which is enough for conversion; only the path test spares them.
test.each([
  [place, place],
  [String.raw`See \\office\new\notes, please.`, String.raw`See \\office\new\notes, please.`],
  [String.raw`# 起诉状\n\n原告：张某\n被告：王某`, '# 起诉状\n\n原告：张某\n被告：王某'],
])('line breaks that a model wrote as signs are told from folders: %s', (written, kept) => {
  expect(paperForCase(matter, written)).toBe(kept);
});

test('a fact keeps every sign', () => {
  // As a paper this would be broken up: no drive or other backslash marks it as a path.
  const text = String.raw`见 shared\new\notes`;
  expect(itemForCase(matter, text)).toEqual({ text, sources: [] });
});

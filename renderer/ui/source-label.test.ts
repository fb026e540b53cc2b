/*
 * Checks that stored Chinese labels become readable passage names in English and Chinese.
 */
import { expect, test } from 'vitest';
import { createTranslator } from './i18n.tsx';
import { sourceLabel } from './source-label.ts';

// A note's number comes from its label, not its ordinal: 脚注 2 with ordinal 40 stays 2. The OCR
// remark is translated only where it ends the label unquoted.
test.each([
  [{ label: '第 12 段 · 3.2', ordinal: 12 }, 'Passage 12 · 3.2', '第 12 段 · 3.2'],
  [{ label: '脚注 2', ordinal: 40 }, 'Footnote 2', '脚注 2'],
  [{ label: '批注 1 · Li', ordinal: 41 }, 'Comment 1 · Li', '批注 1 · Li'],
  [{ label: '批注 1 · Li · “OCR 待核对”', ordinal: 41 }, 'Comment 1 · Li · “OCR 待核对”', '批注 1 · Li · “OCR 待核对”'],
  [{ label: '第 3 页 · OCR 待核对', ordinal: 1, page: 3 }, 'Page 3 · OCR needs review', '第 3 页 · 识别文字待核对'],
])('the passage %j has its name in both languages', (anchor, inEnglish, inChinese) => {
  expect(sourceLabel(anchor, createTranslator('en'))).toBe(inEnglish);
  expect(sourceLabel(anchor, createTranslator('zh-CN'))).toBe(inChinese);
});

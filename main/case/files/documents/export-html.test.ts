/*
 * Checks what a reader of an exported result sees: numbered citations with their sources, and a
 * page in which markup from the result or the matter stays text.
 */
import { expect, test } from 'vitest';
import type { Anchor, ArtifactRecord, Matter } from '../../../../common/case.ts';
import { exportHtml } from './export-html.ts';
import { readableBody } from './readable-body.ts';

const anchor = (ordinal: number): Anchor => ({
  id: `d-${ordinal}`,
  documentId: 'd',
  ordinal,
  text: `原文${ordinal}`,
  label: `第 ${ordinal} 页`,
});
/**
 * The angle brackets in the name test escaping, and the hash is longer than the ten characters
 * that are printed.
 */
const matter = {
  name: '张某诉<王某>',
  position: '原告',
  documents: [{ id: 'd', name: '合同.pdf', hash: '0123456789abcdef', anchors: [anchor(1), anchor(2)] }],
} as unknown as Matter;
const result = (body: string) => ({ title: '起诉状', body }) as ArtifactRecord;

test('Citations are numbered by their first place, and what they cite follows', () => {
  // The passage d-2 is cited first and twice, so it is 1 in both places and listed once, though
  // d-1 comes before it in the document.
  expect(readableBody(matter, result('甲[[d-2]]乙[[d-2]]丙[[d-1]]'))).toBe(
    '甲[1]乙[1]丙[2]\n\n## 引用材料\n\n' +
      '[1] 合同.pdf，第 2 页（材料版本 0123456789）\n原文2\n\n[2] 合同.pdf，第 1 页（材料版本 0123456789）\n原文1',
  );
  // Single brackets cite nothing, so the body comes back unchanged and without a list of sources.
  expect(readableBody(matter, result('[没有]引用'))).toBe('[没有]引用');
  expect(() => readableBody(matter, result('[[d-3]]'))).toThrow('成果引用失效，无法导出');
});

test('The printed page shows markup as text and leads nowhere', () => {
  const html = exportHtml(
    matter,
    result(
      '<script>alert(1)</script> **甲方：**`a<b` 100~200元，300~400元 [链接](https://example.com) ![图](https://example.com/a.png)',
    ),
  );
  // The head is cut off, so that only what is printed can match.
  const body = html.slice(html.indexOf('<body>'));
  expect(body).toContain(
    '&lt;script&gt;alert(1)&lt;/script&gt; <strong>甲方：</strong><code>a&lt;b</code> 100~200元，300~400元 链接 图',
  );
  expect(body).toContain('张某诉&lt;王某&gt; · 原告');
  expect(html).toContain(`content="default-src 'none'; style-src 'unsafe-inline'"`);
});

/*
 * Checks the text and the page that an exported result becomes. readableBody turns each [[id]]
 * into a number or a bracketed name and puts what is cited below; exportHtml makes the printable
 * page out of that. The tests share one small matter with two anchors and vary only the part they
 * are about. Some expect exact markup, others strip the tags first and compare what a reader would
 * see.
 */
import { expect, test } from 'vitest';
import type { Anchor, ArtifactRecord, Matter } from '../../../common/case.ts';
import { exportHtml } from './export-html.ts';
import { readableBody } from './readable-body.ts';

/**
 * The id is what the bodies below cite: [[d-1]] and [[d-2]] lead to an anchor of the matter,
 * [[d-3]] to none.
 */
const anchor = (ordinal: number): Anchor => ({
  id: `d-${ordinal}`,
  documentId: 'd',
  ordinal,
  text: `原文${ordinal}`,
  label: `第 ${ordinal} 页`,
});
/**
 * The angle brackets in the name show whether it is escaped. Of the 16 signs of the hash, the
 * expected texts carry the first ten.
 */
const matter = {
  name: '张某诉<王某>',
  position: '原告',
  documents: [{ id: 'd', name: '合同.pdf', hash: '0123456789abcdef', anchors: [anchor(1), anchor(2)] }],
} as unknown as Matter;
const result = (body: string) => ({ kind: 'analysis', title: '案情分析', body }) as ArtifactRecord;

test('Citations are numbered by their first place, and what they cite follows', () => {
  // d-2 is cited first and so becomes [1], though d-1 comes before it in the document. Citing it
  // again gives the same number and no second entry.
  expect(readableBody(matter, result('甲[[d-2]]乙[[d-2]]丙[[d-1]]'))).toBe(
    '甲[1]乙[1]丙[2]\n\n## 引用材料\n\n' +
      '[1] 合同.pdf，第 2 页（材料版本 0123456789）\n原文2\n\n[2] 合同.pdf，第 1 页（材料版本 0123456789）\n原文1',
  );
  expect(readableBody(matter, result('[没有]引用[[流水.xlsx]]'))).toBe('[没有]引用（流水.xlsx）');
  // The blank before a citation goes, but not the one behind the list sign: without it "- " would
  // no longer begin an item.
  expect(readableBody(matter, result('已付 [[流水.xlsx]]\n- [[流水.xlsx]]'))).toBe(
    '已付（流水.xlsx）\n- （流水.xlsx）',
  );
  const english = { ...result('Paid [[Ledger.xlsx, row 3]].'), title: 'Analysis' };
  expect(readableBody(matter, english)).toBe('Paid (Ledger.xlsx, row 3).');
  // The file whose versions include document d gives the name, not the document's own 合同.pdf.
  const renamed = { name: '章程修正案.docx', versions: [{ documentId: 'd' }] };
  expect(readableBody({ ...matter, files: [renamed] } as unknown as Matter, result('[[d-1]]'))).toContain(
    '[1] 章程修正案.docx',
  );
  // Both cells are in row 1, so citing the first alone quotes the whole row. The redline on the
  // second is enough to mark the place as revised.
  const cells = ['C-200', '£148.00'].map((text, index) => ({
    ...anchor(index + 1),
    text,
    cell: { row: 1, column: index + 1 },
    ...(index === 1 && { redline: '对方 加入“£148.00”' }),
  }));
  const priced = { ...matter, documents: [{ ...matter.documents[0]!, anchors: cells }] };
  expect(readableBody(priced, result('价格[[d-1]]'))).toContain(
    '第 1 页，含尚未接受的修订（材料版本 0123456789）\nC-200 \\| £148.00',
  );
  // The matter ends at d-2. A citation that leads nowhere stops the export instead of being
  // printed as a name.
  expect(() => readableBody(matter, result('[[d-3]]'))).toThrow('成果引用失效，无法导出');
});

test.each(['draft', 'evidence'] as const)('A paper for others tells nothing of what it rests on: %s', (kind) => {
  const paper = { ...result('# 一\n\n甲[[d-1]]。[乙][[d-2]]'), kind };
  const html = exportHtml(matter, paper);
  // Cutting at the body leaves out the title element and the styles. The three lines expected then
  // prove that neither the line with the matter's name nor a list of sources is there.
  const body = html.slice(html.indexOf('<body>')).replaceAll(/<[^>]*>/g, '');
  expect(body.split('\n').filter(Boolean)).toEqual(['案情分析', '一', '甲。[乙]']);
});

test.each([
  ['<div align="center">\n\n**律师函**\n\n</div>', '律师函'],
  ['<center>律师函</center>致：沐泽', '律师函 致：沐泽'],
  ['面积 120m<sup>2</sup>，<u>三日</u>内。签字：<u>&emsp;&emsp;</u>', '面积 120m²，三日内。签字：________'],
  ['付款。<!-- 底线 80 万 -->', '付款。'],
  ['被告网页写有 `<u>原创</u>` <!-- 见 `a` -->', '被告网页写有 &lt;u&gt;原创&lt;/u&gt;'],
  ['<甲方>应付款；a<b 且 b>c；\\<u>', '&lt;甲方&gt;应付款；a&lt;b 且 b&gt;c；&lt;u&gt;'],
])('What a model writes as HTML is printed as it was meant: %s', (body, expected) => {
  const html = exportHtml(matter, { ...result(body), kind: 'draft', title: '函' });
  // Each tag becomes a blank here, so a tag left inside a phrase would show as a gap: "，三日内"
  // passes only if the underlining is gone altogether.
  const text = html.slice(html.indexOf('</h1>')).replaceAll(/<[^>]*>/g, ' ');
  expect(text.replaceAll(/\s+/g, ' ').trim()).toBe(expected);
});

test('Only the title is printed as one, wherever it stands', () => {
  const headings = (body: string) => exportHtml(matter, { ...result(body), title: 'A & B' }).match(/<h\d>.*<\/h\d>/g);
  // The body doesn't repeat the title, so its "# Facts" steps down to h2, while "## Claim" keeps
  // its level.
  expect(headings('# Facts\n\n## Claim')).toEqual(['<h1>A &amp; B</h1>', '<h2>Facts</h2>', '<h2>Claim</h2>']);
  // Here the body has the title as a heading below a paragraph. It must be printed once, as h1,
  // and not again as h2.
  expect(headings('To him\n\n# A & B\n\n# Facts')).toEqual(['<h1>A &amp; B</h1>', '<h2>Facts</h2>']);
});

test('A document written in English carries no Chinese of ours, unless it cites what is Chinese', () => {
  const labels = ['第 2 页', '第 19 段 · 6.1', '第 4 行', '脚注 3', '第 3 页 · OCR 待核对', '原图 · OCR 待核对'];
  const anchors = labels.map((label, index) => ({ ...anchor(index + 1), text: 'As agreed.', label }));
  const lease = { ...matter.documents[0]!, name: 'Lease.pdf', anchors };
  const english = { ...matter, name: 'Roe v Doe', position: '待确认', documents: [lease] };
  const claim = {
    kind: 'analysis',
    title: 'Claim',
    body: anchors.map(({ id }) => `It is so [[${id}]].`).join('\n'),
  } as ArtifactRecord;
  const html = exportHtml(english, claim);
  expect(html.replaceAll(/<style>.*<\/style>/gs, '')).not.toMatch(/\p{Script=Han}|[，（）]/u);
  // "第 4 行" becomes "passage 3": the number is the anchor's ordinal, not the one in its label. The
  // sixth label isn't listed, so only the check for Chinese signs covers it.
  const places = ['page 2', 'passage 19 · 6.1', 'passage 3', 'footnote 3', 'page 3 · recognized text, to be checked'];
  for (const place of places) expect(html).toContain(`Lease.pdf, ${place} (version 0123456789)`);
  // Whoever is named in Chinese makes it no Chinese paper, nor one who is quoted in English an English one.
  const named = exportHtml(english, { ...claim, title: 'Claim of 林雨晴' });
  expect([named.includes('<html lang="en">'), named.includes('>Sources<')]).toEqual([true, true]);
  const quoting = exportHtml(english, {
    ...claim,
    title: '起诉状',
    body: `对方称：“It is so”，并不属实[[${anchors[0]!.id}]]。`,
  });
  expect([quoting.includes('<html lang="zh-CN">'), quoting.includes('>引用材料<')]).toEqual([true, true]);
});

test('A cited passage is quoted as it stands, whatever its signs mean elsewhere', () => {
  // Each part would mean something in Markdown or HTML: numbers of a list, emphasis, a link,
  // struck text, a heading, a quotation, a paragraph, a rule.
  const text = '5. 付款：- 5,000*2*3 元\n\n7. 见 [附件](a:b) ~~无~~\n# 号\n> 以上\n<p>甲</p>乙\n----';
  const quoted = { ...matter, documents: [{ ...matter.documents[0]!, anchors: [{ ...anchor(1), text }] }] };
  const html = exportHtml(quoted, result('甲[[d-1]]'));
  // Only the page's own paragraph tags are removed, so any other markup made from the quotation
  // would fail the comparison. Unescaping has to come last, or the quoted <p> would be removed
  // too.
  const lines = html
    .slice(html.indexOf('0123456789）'))
    .replaceAll(/<\/?p>|<\/(body|html)>/g, '')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>');
  expect(lines.split('\n').filter(Boolean).slice(1)).toEqual(text.split('\n').filter(Boolean));
});

test('The numbers of a list stand where the items "(a)" below them do', () => {
  const html = exportHtml(matter, result('9. Pay:\n\n(a) rent;\n\n10. (a) Leave.\n\n- ok'));
  const lines = html.slice(html.indexOf('<ol>')).replaceAll('&nbsp;', ' ').split('\n');
  // "10. " is wider than the usual 1em and brings its own --out; "9. " needs none.
  expect(lines.filter((line) => /<li|item/.test(line))).toEqual([
    '<li><span class="sign">9. </span>Pay:</li>',
    '<p><span class="item">(a) rent;</span></p>',
    '<li style="--out: 1.5em"><span class="item"><span class="sign">10. </span>(a) Leave.</span></li>',
    '<li><span class="sign" lang="en">• </span>ok</li>',
  ]);
});

test('The printed page shows markup as text and leads nowhere', () => {
  const html = exportHtml(
    matter,
    result(
      '<script>alert(1)</script> **甲方：**`a<b` 100~200元，300~400元 [链接](https://example.com) ![图](https://example.com/a.png)',
    ),
  );
  const body = html.slice(html.indexOf('<body>'));
  // A single ~ strikes nothing out, a link leaves its address in brackets, and an image leaves
  // only its description.
  expect(body).toContain(
    '&lt;script&gt;alert(1)&lt;/script&gt; <strong>甲方：</strong><code>a&lt;b</code> 100~200元，300~400元 链接（https://example.com） 图',
  );
  expect(body).toContain('张某诉&lt;王某&gt; · 原告');
  const signed = exportHtml(matter, result('716,000*0.05*30\n\n签名：____日期：____\n\n_____\n\n> 引文'));
  // Neither the asterisks between figures nor the underscores become emphasis or a rule. The
  // paragraphs above the line to sign are headlines, which the print style keeps on one page with
  // what follows.
  expect(signed).toContain(
    '<p class="headline">716,000*0.05*30</p>\n<p class="headline">签名：____日期：____</p>\n<p class="to-sign">_____</p>\n<blockquote>\n<p>引文</p>',
  );
  const items = exportHtml(matter, result('Please\n(a) pay;\n(b) **or** say why.\nThank you\nvery much.'));
  expect(items).toContain(
    '<p>Please<span class="item">(a) pay;</span><span class="item">(b) <strong>or</strong> say why.</span>Thank you\nvery much.</p>',
  );
  expect(html).toContain(`content="default-src 'none'; style-src 'unsafe-inline'"`);
});

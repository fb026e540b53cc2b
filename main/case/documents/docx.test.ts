/*
 * Checks how Word documents are written, read and edited, and how table columns are sized. Two
 * kinds of input are used: small XML strings made by the helpers below, which go straight to the
 * text reader or the quote replacer, and whole packages from buildDocx or a hand-filled ZipWriter,
 * which go through patchDocx and come back through readDocxBody or readDocx. Many expectations
 * look at raw WordprocessingML with regular expressions, so they depend on how tags are spelled
 * and not just on the visible text. The tests share nothing but constants and pure helpers, so
 * they can run in any order.
 */
import { TextReader, TextWriter, Uint8ArrayReader, Uint8ArrayWriter, ZipReader, ZipWriter } from '@zip.js/zip.js';
import { expect, test } from 'vitest';
import { buildDocx } from './build-docx.ts';
import { columnWidths } from './column-widths.ts';
import { readDocxBody } from './docx-package.ts';
import { paragraphs } from './docx-text.ts';
import { patchDocx, replaceQuote } from './patch-docx.ts';
import { readDocx } from './read-docx.ts';
import { refitTables } from './word-tables.ts';

const w = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
/**
 * Binds the prefixes w, mc and m, so that fragments may use them without declaring them. The XML
 * declaration is exactly 21 characters long, and a test further down cuts it off by that number:
 * change one and the other must follow.
 */
const body = (xml: string) =>
  `<?xml version="1.0"?><w:document xmlns:w="${w}" xmlns:mc="mc" xmlns:m="m"><w:body>${xml}</w:body></w:document>`;
/**
 * The looks come before the text because run properties must be the first child of a run. The text
 * goes in as it is, so a caller has to escape it, as with '&amp;'.
 */
const run = (text: string, looks = '') => `<w:r>${looks}<w:t>${text}</w:t></w:r>`;
const raised = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>';
/**
 * A symbol and not text: the character exists only as an attribute of w:sym. The cases below
 * expect the reader to show it as ☐.
 */
const box = '<w:sym w:font="Wingdings" w:char="F0A8"/>';
/**
 * Joins its pieces without a separator, so paragraph properties can simply be passed as the first
 * piece.
 */
const p = (...content: string[]) => `<w:p>${content.join('')}</w:p>`;

// The expected list has one string per paragraph. A deleted paragraph mark joins its paragraph to
// the next, hence '前后' from two of them. The text box is in the file twice, as Choice and as
// Fallback, but must be read once, and after the words of its paragraph although its run stands
// before them.
test.each([
  ['runs, breaks and tabs', p(run('甲'), '<w:r><w:br/><w:t>乙</w:t><w:tab/></w:r>', run('&amp;')), ['甲\n乙\t&']],
  ['tracked changes', p(`<w:ins>${run('新')}</w:ins>`, '<w:del><w:r><w:delText>旧</w:delText></w:r></w:del>'), ['新']],
  [
    'a deleted paragraph mark',
    p('<w:pPr><w:rPr><w:del/></w:rPr></w:pPr>', run('前')) + p(run('后')) + p(run('末')),
    ['前后', '末'],
  ],
  [
    'fields: their result, not their code',
    p(`<w:r><w:instrText>DATE</w:instrText></w:r><w:fldSimple>${run('2024年')}</w:fldSimple>`),
    ['2024年'],
  ],
  [
    'text boxes after their paragraph, once',
    p(
      `<w:r><mc:AlternateContent><mc:Choice><w:drawing><w:txbxContent>${p(run('框'))}</w:txbxContent></w:drawing></mc:Choice>` +
        `<mc:Fallback><w:pict><w:txbxContent>${p(run('框'))}</w:txbxContent></w:pict></mc:Fallback></mc:AlternateContent></w:r>`,
      run('文'),
    ),
    ['文', '框'],
  ],
  [
    'tables without deleted rows',
    `<w:tbl><w:tr><w:tc>${p(run('一'))}</w:tc></w:tr><w:tr><w:trPr><w:del/></w:trPr><w:tc>${p(run('二'))}</w:tc></w:tr></w:tbl>`,
    ['一'],
  ],
  ['ticked boxes', p('<w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r>', run('是')), ['☑是']],
  [
    'readings above characters',
    p(`<w:ruby><w:rt>${run('zhong')}</w:rt><w:rubyBase>${run('中')}</w:rubyBase></w:ruby>`),
    ['中'],
  ],
])('The text of a Word document: %s', (_, xml, expected) => {
  // Compares the whole list, so a paragraph too many, such as an empty one left by a deleted row,
  // fails as well as a wrong word.
  expect(paragraphs(body(xml))).toEqual(expected);
});

test('What a workpaper cites is printed small below it: it is there to be looked up', async () => {
  const text = '应付五千元[1]\n\n## 引用材料\n\n[1] 合同\n租金五千元';
  const xml = await readDocxBody(await buildDocx({ title: '分析', subtitle: '', body: text, platform: 'linux' }));
  // The split happens at the words of the heading, so they may occur just once in the document.
  // What formats the heading itself falls into the first part and cannot make the second one pass.
  const [paper, sources] = xml.split('引用材料');
  // Word counts font sizes in half points, so 18 means 9 pt. It has to be absent above the heading
  // and present below it.
  expect([paper, sources].map((part) => /w:sz w:val="18"/.test(part!))).toEqual([false, true]);
});

test('A document that would expand into others or is nested without end is refused', () => {
  // The entity b stands for a twice, which makes 'haha' here; more such steps would double the
  // text each time. The slice removes the XML declaration, which is allowed only at the very start
  // and would otherwise follow the DOCTYPE.
  const bomb = `<!DOCTYPE d [<!ENTITY a "ha"><!ENTITY b "&a;&a;">]>${body(p(run('&b;'))).slice(21)}`;
  expect(() => paragraphs(bomb)).toThrow('DOCX 正文结构异常');
  // 20,000 paragraphs are opened inside each other and none is closed. The message is checked so
  // that an overflowing call stack, which throws an error of its own, does not count as a refusal.
  expect(() => paragraphs(body('<w:p>'.repeat(20_000)))).toThrow('DOCX 正文结构异常');
});

const bold = '<w:rPr><w:b/></w:rPr>';

// Each row gives the XML before, the quote, its replacement and the XML after. In the first, '每'
// is common to both texts and stays in its run; '年六万' goes into the bold run, where the difference
// begins, and the last run keeps just '元'. The last row shows that '$&' is no replacement pattern
// here, that markup signs are escaped, and that U+0001, which XML 1.0 forbids, is dropped.
test.each([
  [
    'over three runs',
    p(run('租金每'), run('月五', bold), run('千元')),
    '每月五千',
    '每年六万',
    p(run('租金每'), run('年六万', bold), run('元')),
  ],
  [
    'as a whole sentence, of which the rest keeps its looks',
    p(run('Rent.', bold), run(' The '), run('Tenant', bold), run(' pays £500 a year.')),
    'Rent. The Tenant pays £500 a year.',
    'Rent. The Tenant promptly pays £600 a year to us.',
    p(run('Rent.', bold), run(' The '), run('Tenant', bold), run(' promptly pays £600 a year to us.')),
  ],
  ['away', p(run('甲方乙方')), '乙方', '', p(run('甲方'))],
  [
    'beside a tab stop and within a bookmark',
    p(
      '<w:pPr><w:tabs><w:tab w:val="left" w:pos="720"/></w:tabs></w:pPr>',
      '<w:bookmarkStart/>',
      run('甲方'),
      '<w:bookmarkEnd/>',
    ),
    '甲方',
    '乙方',
    p(
      '<w:pPr><w:tabs><w:tab w:val="left" w:pos="720"/></w:tabs></w:pPr>',
      '<w:bookmarkStart/>',
      run('乙方'),
      '<w:bookmarkEnd/>',
    ),
  ],
  // The window marks a tab as a wide blank.
  [
    'around a tab and a line break, which stay',
    p('<w:r><w:t>1.</w:t><w:tab/><w:t>租金</w:t><w:br/><w:t>五千元</w:t></w:r>'),
    '1.\u2003租金\n五千元',
    '2.\u2003租金\n六千元',
    p('<w:r><w:t>2.</w:t><w:tab/><w:t>租金</w:t><w:br/><w:t>六千元</w:t></w:r>'),
  ],
  [
    'with a line break more',
    p('<w:r><w:t>甲</w:t><w:tab/><w:t>乙</w:t></w:r>'),
    '甲\t乙',
    '甲\n乙\n丙',
    p('<w:r><w:t>甲</w:t><w:br/><w:t>乙</w:t><w:br/><w:t>丙</w:t><w:t></w:t></w:r>'),
  ],
  [
    'with a line break for its tab',
    p('<w:r><w:t>甲</w:t><w:tab/><w:t>乙</w:t></w:r>'),
    '甲\t乙',
    '甲\n乙',
    p('<w:r><w:t>甲</w:t><w:br/><w:t>乙</w:t><w:t></w:t></w:r>'),
  ],
  [
    'before a raised number, which becomes no digit of the sum',
    p(run('£1,850'), run('2', raised), run('.')),
    '£1,850².',
    '£1,900².',
    p(run('£1,900'), run('2', raised), run('.')),
  ],
  [
    'around a hyphen and a box that are no text to Word',
    p(`<w:r><w:t>twelve</w:t><w:noBreakHyphen/><w:t>month </w:t>${box}<w:t> fee</w:t></w:r>`),
    'twelve-month ☐ fee',
    'two-month ☐ rent',
    p(`<w:r><w:t>two</w:t><w:noBreakHyphen/><w:t>month </w:t>${box}<w:t> rent</w:t></w:r>`),
  ],
  [
    'with a ticked box',
    p(`<w:r><w:t>Agreed: </w:t>${box}</w:r>`),
    'Agreed: ☐',
    'Agreed: ☒',
    p(`<w:r><w:t>Agreed: ☒</w:t></w:r>`),
  ],
  ['with signs of its own', p(run('A &amp; B')), 'A & B', '$& <\u0001>', p(run('$&amp; &lt;&gt;'))],
])('A quotation is replaced %s', (_, before, quote, replacement, after) => {
  // Both sides lose the attribute that preserves blanks and any emptied text element. These cases
  // therefore say nothing about either; the next test checks the attribute.
  const plain = (xml: string) => xml.replaceAll(' xml:space="preserve"', '').replaceAll('<w:t></w:t>', '');
  expect(plain(replaceQuote(body(before), quote, replacement))).toBe(plain(body(after)));
});

test('Only the touched texts change, and their blanks count from then on', () => {
  // The comment, the double blank in the tag and the single quotes would not survive parsing and
  // writing the XML anew. They are here to show that the rest of the string is kept character for
  // character.
  const xml = body(
    `<!-- as it was --><w:p  w:rsid='1'><w:r><w:t xml:space='default'>甲 方</w:t></w:r>${run('乙')}</w:p>`,
  );
  // The new text ends in a blank, which Word would drop without xml:space="preserve". The old
  // value 'default' has to be replaced, since a second attribute of the same name would make the
  // XML invalid.
  const expected = xml.replace("<w:t xml:space='default'>甲 方", '<w:t xml:space="preserve">丙 ');
  expect(replaceQuote(xml, '甲 方', '丙 ')).toBe(expected);
});

// Each row gives the Markdown, the paragraphs that must be kept with the next one, and the one
// that gets room above it for a signature. Undefined means that no paragraph gets such room. The
// two tables without a signature, one ending in a total and one with a blank page number, must
// stay unmarked. In the last row the dates are missing from the list because nothing follows them.
test.each([
  ['甲\n\n- 一\n- 二\n\nYours sincerely\n\n____', ['• 二', 'Yours sincerely'], '____'],
  [
    'A long sentence that stands above the rest.\n\nYours faithfully,\n\nSmith LLP\n\nEnc: lease',
    ['A long sentence that stands above the rest.', 'Yours faithfully,'],
    'Smith LLP',
  ],
  [
    '此致\n北京市海淀区人民法院\n\n具状人（盖章）：恒岳公司\n2026年1月2日\n\n附：副本',
    ['此致', '北京市海淀区人民法院', '具状人（盖章）：恒岳公司'],
    undefined,
  ],
  ['| 甲 |\n|---|\n| 一 |\n| **合计** |\n\n以上。', [], undefined],
  ['| 证据 | 页数 |\n|---|---|\n| 租约 | ____ |', [], undefined],
  ['| Landlord | Tenant |\n|---|---|\n| ____ | |', ['Landlord', 'Tenant'], '____'],
  [
    '双方签署本协议。\n\n| 甲方 | 乙方 |\n|---|---|\n| 签字： | 签字： |\n| 日期： | 日期： |',
    ['双方签署本协议。', '甲方', '乙方', '签字：', '签字：'],
    undefined,
  ],
])('A signature has room, and stays with the words above it: %j', async (body, together, signed) => {
  const written = await readDocxBody(await buildDocx({ title: 'A', subtitle: '', body, platform: 'linux' }));
  // The blank or bracket after 'w:p' keeps tags such as w:pPr from matching. The match ends at the
  // first closing tag, which is right as long as no paragraph holds another. The name hides the
  // imported reader within this test.
  const paragraphs = written.match(/<w:p[ >].*?<\/w:p>/gs)!;
  const wordsOf = (sign: string) =>
    paragraphs.filter((one) => one.includes(sign)).map((one) => one.replace(/<[^>]+>/g, ''));
  expect(wordsOf('<w:keepNext')).toEqual(together);
  // Spacing is given in twentieths of a point, so 800 is 40 pt of room above the line.
  expect(wordsOf('w:before="800"')).toEqual(signed ? [signed] : []);
});

test('A table whose head is blank has none', async () => {
  const body = '| | |\n|-|-|\n| Anna Norris | Claimant |\n| Mark Pryce | Defendant |';
  const written = await readDocxBody(await buildDocx({ title: 'A', subtitle: '', body, platform: 'linux' }));
  // The Markdown has a head and two rows. Two rows in the result mean that the blank head was left
  // out and not written as an empty row.
  expect(written.match(/<w:tr>/g)).toHaveLength(2);
  // w:tblHeader makes Word repeat a row on each page. With the head gone, the first row of data
  // must not take over its part.
  expect(written).not.toMatch(/<w:tblHeader\/>|F0F0F0/);
});

test('Two tables that follow each other stay two', async () => {
  const body = '| A | B |\n|-|-|\n| 1 | 2 |\n\n| Signed | Date |\n|-|-|\n| ____ | ____ |';
  const written = await readDocxBody(await buildDocx({ title: 'A', subtitle: '', body, platform: 'linux' }));
  // Word joins tables that touch into one, so a paragraph has to stand between them. This line
  // asks for a paragraph after the first table, the next one forbids that two tables touch
  // anywhere.
  expect(written).toMatch(/<\/w:tbl><w:p\b.*<w:tbl>/s);
  expect(written).not.toMatch(/<\/w:tbl>\s*<w:tbl>/);
});

test('A letter has its title where it puts it, and any other paper on top', async () => {
  // Returns the words of each paragraph and puts '# ' before those in the style Title. A common
  // heading gets no such mark, which is how 'Facts' below differs from a title.
  const words = async (body: string, title = 'Letter before claim') =>
    (await readDocxBody(await buildDocx({ title, subtitle: '', body, platform: 'linux' })))
      .match(/<w:p[ >].*?<\/w:p>/gs)!
      .map((paragraph) => (paragraph.includes('"Title"') ? '# ' : '') + paragraph.replace(/<[^>]+>/g, ''));
  expect(await words('Dear Sirs')).toEqual(['# Letter before claim', 'Dear Sirs']);
  // The heading that equals the given title becomes the title where it stands, below the
  // salutation, and none is added on top.
  expect(await words('Dear Sirs\n\n# Letter before claim\n\n# Facts')).toEqual([
    'Dear Sirs',
    '# Letter before claim',
    'Facts',
  ]);
  // The name of the file may say more, such as the number of a draft.
  expect(await words('# LETTER\n\nDear Sirs\n\n# Facts', 'Letter - draft (3)')).toEqual([
    '# LETTER',
    'Dear Sirs',
    'Facts',
  ]);
  // The first heading serves as the title although the given name is worded differently, with a
  // part in brackets.
  expect(await words('# 甲公司董事会决议\n\n一、同意', '董事会决议（成都合资公司）')).toEqual([
    '# 甲公司董事会决议',
    '一、同意',
  ]);
  // A numbered heading is a section and not a title, so the given title is put on top.
  expect(await words('# 一、初步意见\n\n# 二、建议', '意见')).toEqual(['# 意见', '一、初步意见', '二、建议']);
  // The heading repeats the beginning of the given title, yet it names a section further down and
  // stays a heading.
  expect(await words('结论\n\n# 证据目录', '证据目录审查意见')).toEqual(['# 证据目录审查意见', '结论', '证据目录']);
});

test('A paper of thousands of short lines becomes a Word document', async () => {
  // The blank lines between them make each of the 10,000 lines a paragraph of its own. With the
  // title that gives the 10,001 expected below; the empty subtitle adds none.
  const body = Array.from({ length: 10_000 }, (_, row) => `第 ${row} 笔`).join('\n\n');
  const bytes = await buildDocx({ title: '流水', subtitle: '', body, platform: 'linux' });
  expect(paragraphs(await readDocxBody(bytes))).toHaveLength(10_001);
});

test('Of several changes, the one that cannot be made is named', async () => {
  const bytes = await buildDocx({ title: '甲', subtitle: '', body: '一\n\n二\n\n二', platform: 'linux' });
  const changes = [
    { quote: '一', replacement: '三' },
    { quote: '二', replacement: '四' },
  ];
  // '二' stands in two paragraphs, so its place is not clear. The number in the message counts from
  // 1 and follows the order of the list. As the promise rejects, the caller gets no document in
  // which only the first change was made.
  await expect(patchDocx(bytes, changes)).rejects.toThrow('第 2 处（二）：选区跨段落、重复或已变化');
});

test('New lines of an edit are paragraphs like the one they stand in', async () => {
  // The constant assertion keeps 'linux' a literal type; otherwise it would widen to string in an
  // object that is declared apart from the call.
  const content = {
    title: '起诉状',
    subtitle: '',
    platform: 'linux',
    body: '1. 付清货款；\n\n由被告负担诉讼费。',
  } as const;
  const patched = await patchDocx(await buildDocx(content), [
    { quote: '付清货款；', replacement: '付清货款；\n付清违约金；\n负担律师费。' },
  ]);
  const paragraphs = (await readDocxBody(patched)).match(/<w:p[ >].*?<\/w:p>/gs)!;
  // Takes the paragraph properties as a string, so two paragraphs look alike when these are the
  // same to the letter. Without any, the result is undefined.
  const looks = (index: number) => /<w:pPr>.*?<\/w:pPr>/s.exec(paragraphs[index]!)?.[0];
  const words = paragraphs.map((paragraph) => paragraph.replace(/<[^>]+>/g, ''));
  expect(words).toEqual(['起诉状', '1. 付清货款；', '付清违约金；', '负担律师费。', '由被告负担诉讼费。']);
  expect([looks(2), looks(3)]).toEqual([looks(1), looks(1)]);
  // Guards the line above: if all paragraphs had the same properties, or none, that comparison
  // would hold without proving anything.
  expect(looks(1)).not.toBe(looks(4));
});

test('A clause that is added behind one whose number is typed is a clause, too', async () => {
  // The number is plain text before a tab, not a Word list. The hanging indent is thus the one
  // sign in the properties that this paragraph is a clause.
  const clause = (number: string, text: string) =>
    p('<w:pPr><w:ind w:hanging="720"/></w:pPr>', `<w:r><w:t>${number}</w:t><w:tab/><w:t>${text}</w:t></w:r>`);
  const writer = new ZipWriter(new Uint8ArrayWriter());
  await writer.add('word/document.xml', new TextReader(body(clause('3.2', 'The Seller delivers.'))));
  const quote = '3.2\tThe Seller delivers.';
  // The replacement repeats the quote and adds a line. The old clause stays as it was, and the new
  // line becomes a paragraph with the same indent, counted below by its two occurrences.
  const changes = [{ quote, replacement: `${quote}\n3.3\tThe Buyer pays.` }];
  const patched = await readDocxBody(await patchDocx(await writer.close(), changes));
  expect(paragraphs(patched)).toEqual([quote, '3.3\tThe Buyer pays.']);
  expect(patched.match(/w:hanging/g)).toHaveLength(2);
});

// The number is the index of the paragraph whose properties the added one must share: 1 is the
// body text at the top, 2 the line it was added behind. Both lines are written as headings, but
// the second is a full sentence, so what follows it is taken for another clause.
test.each([
  ['heading', '因果关系', 1],
  ['clause that has the style of a heading', '乙方应当按期付款。', 2],
])('Text that is added behind a %s looks like others of its kind', async (_, before, alike) => {
  const body = `本案经过如下。\n\n## ${before}\n\n## 损失`;
  const bytes = await buildDocx({ title: '起诉状', subtitle: '', body, platform: 'linux' });
  const patched = await patchDocx(bytes, [{ quote: before, replacement: `${before}\n被告的行为造成损失。` }]);
  const written = (await readDocxBody(patched)).match(/<w:p[ >].*?<\/w:p>/gs)!;
  const looks = written.map((paragraph) => /<w:pPr>.*?<\/w:pPr>/s.exec(paragraph)?.[0]);
  // The order is title, body text, the line before, the added line, the last heading. The fourth
  // entry is the one under test; the others show that their neighbours kept their looks.
  expect(looks).toEqual([looks[0], looks[1], looks[2], looks[alike], looks[2]]);
  expect(looks[2]).not.toBe(looks[1]);
});

// A paragraph that loses its words goes as a whole, number included, unless something else depends
// on it. '七' holds a footnote reference and '五' the properties of a section, so both paragraphs
// stay without words. The cell loses both its texts but keeps one empty paragraph, since Word
// needs at least one in a cell.
test('A clause that is taken out takes its number along, where its place can do without a paragraph', async () => {
  const cell = (...paragraphs: string[]) => `<w:tbl><w:tr><w:tc>${paragraphs.join('')}</w:tc></w:tr></w:tbl>`;
  // The second run holds just a blank. It remains after the quote is removed, and the paragraph
  // must still count as empty.
  const clause = (text: string) => p('<w:pPr><w:numPr/></w:pPr>', run(text, bold), run(' '));
  const page = p('<w:pPr><w:sectPr/></w:pPr>', run('五'));
  const noted = p(run('七'), '<w:r><w:footnoteReference/></w:r>');
  const content = clause('一') + clause('二') + noted + cell(p(run('三')), p(run('四'))) + page + p(run('六'));
  const writer = new ZipWriter(new Uint8ArrayWriter());
  await writer.add('word/document.xml', new TextReader(body(content)));
  const changes = ['二', '三', '四', '五', '七'].map((quote) => ({ quote, replacement: '' }));
  const patched = await readDocxBody(await patchDocx(await writer.close(), changes));
  const empty = p(run(''));
  expect(patched.replaceAll(' xml:space="preserve"', '')).toBe(
    body(clause('一') + noted.replace('七', '') + cell(empty) + page.replace('五', '') + p(run('六'))),
  );
});

// Each row gives the XML, a part of the expected message and, where it is not '甲方', the quote. A
// quote has to name one place within one paragraph, and that place must be plain text that can be
// rewritten. Content under tracked changes, in alternate versions or bound to stored data is
// refused, as a change there would miss its other copy or source.
test.each([
  ['twice in a paragraph', p(run('甲方甲方')), '选区跨段落、重复或已变化'],
  ['in two paragraphs', p(run('甲方')) + p(run('甲方')), '选区跨段落、重复或已变化'],
  ['across paragraphs', p(run('甲')) + p(run('方')), '选区跨段落、重复或已变化'],
  [
    'with the marks of struck words',
    p(run('乙', '<w:rPr><w:strike/></w:rPr>'), run('甲方')),
    '已划掉的文字',
    '[-乙-]甲方',
  ],
  ['beside a tracked change', p(run('甲方'), `<w:ins>${run('丙')}</w:ins>`), '选区包含修订'],
  [
    'in a box that is there twice',
    `<mc:AlternateContent><mc:Choice>${p(run('甲方'))}</mc:Choice><mc:Fallback/></mc:AlternateContent>`,
    '选区包含修订',
  ],
  [
    'in a control that shows what is stored elsewhere',
    `<w:sdt><w:sdtPr><w:dataBinding/></w:sdtPr><w:sdtContent>${p(run('甲方'))}</w:sdtContent></w:sdt>`,
    '选区包含修订',
  ],
  ['that was moved elsewhere', p(`<w:moveFrom>${run('甲方')}</w:moveFrom>`), '选区包含修订'],
  ['without a place for other words', p(`<w:r>${box}</w:r>`), '选区包含修订', '☐'],
  ['over the end of a page', p(run('甲'), '<w:r><w:br w:type="page"/></w:r>', run('方')), '选区跨段落'],
])('A quotation %s is not replaced', (_, xml, message, quote = '甲方') => {
  expect(() => replaceQuote(body(xml), quote, '乙方')).toThrow(message);
});

test('What the reader has made of a formula is not said to stand there twice', () => {
  // The '1' belongs to the formula and not to a text element of Word. The quote is found once in
  // what the reader shows, so the refusal has to speak of what cannot be edited and not of a
  // repeated quote.
  const formula = `<m:oMath xmlns:m="m"><m:r><m:t>1</m:t></m:r></m:oMath>`;
  expect(() => replaceQuote(body(p(run('利息'), formula)), '利息1', '利息2', undefined, true)).toThrow('选区包含修订');
});

test('A result becomes a Word document whose text can be read, edited and read again', async () => {
  // Holds signs that Markdown could take for its own: the tildes of two price ranges must not
  // strike out what lies between them, the line with '[1]:' must not vanish as a link definition,
  // and the bold text across a line break must leave no asterisks in either line.
  const markdown = [
    '# 一、事实',
    '**甲方：**张三，租金100~200元，押金300~400元。',
    '5. 其一\n6. 其二',
    '| 日期 | 金额 |\n|---|---|\n| 一月 | 五千 |',
    '[1]: 租赁合同第三条',
    '具状人：**王五\n二〇二七年**一月一日',
  ].join('\n\n');
  const content = { title: '起诉状', subtitle: '张某诉王某 · 原告', body: markdown, platform: 'linux' } as const;
  const bytes = await buildDocx(content);
  const text = ['起诉状', '张某诉王某 · 原告', '一、事实', '甲方：张三，租金100~200元，押金300~400元。'];
  const rest = ['5. 其一', '6. 其二', '日期', '金额', '一月', '五千', '[1]: 租赁合同第三条'];
  rest.push('具状人：王五', '二〇二七年一月一日');
  expect(paragraphs(await readDocxBody(bytes))).toEqual([...text, ...rest]);

  const patched = await patchDocx(bytes, [{ quote: '张三', replacement: '李四' }]);
  expect(paragraphs(await readDocxBody(patched))).toEqual(
    [...text, ...rest].map((line) => line.replace('张三', '李四')),
  );
  // Both packages are unpacked without their main text. Equal lists mean that the edit changed no
  // other part, dropped none and kept their order.
  const [before, after] = await Promise.all([bytes, patched].map(otherParts));
  expect(after).toEqual(before);
});

// The title is '甲' throughout and is cut off before comparing, so the expected lists begin with
// the body. Notes come in the order in which they are first cited, not defined: '戊' before '丁'. A
// second reference to the same note shows as the raised number '¹'. The number of a year opens no
// list, and a link whose words already give its address does not repeat it.
test.each([
  ['paragraphs numbered through, over a heading', '1. 甲\n2. 乙\n\n## 二\n\n3. 丙', ['1. 甲', '2. 乙', '二', '3. 丙']],
  ['a list in a list', '1. 甲：\n   - 乙\n\n     丙\n2. 丁', ['1. 甲：', '• 乙', '丙', '2. 丁']],
  ['what is done and what is not', '- [x] 合同\n- [ ] 收据', ['• ☑ 合同', '• ☐ 收据']],
  ['a sum', '716,000*0.05%*30 天，单价*数量*税率', ['716,000*0.05%*30 天，单价*数量*税率']],
  ['lines to write on', '签名：____日期：____\n\n_____\n\n\\_\\_', ['签名：____日期：____', '_____', '__']],
  ['the name of a case', '*Roe v Doe*, `s 5`', ['Roe v Doe, s 5']],
  [
    'a row that names those below it',
    '| 编号 | 证据 | 页数 |\n|---|---|---|\n| 一、合同 |\n| 1 | 租约 | 6 |',
    ['编号', '证据', '页数', '一、合同', '1', '租约', '6'],
  ],
  ['a line break in a cell', '| 日期 |\n|---|\n| 一月<br>二月 |', ['日期', '一月', '二月']],
  [
    'clauses that stand further in, and a line below others',
    '1. 甲\n\n    2.1 **乙**\n\n        (a) **丙**\n\n丁\n---\n戊',
    ['1. 甲', '2.1 乙', '(a) 丙', '丁', '戊'],
  ],
  ['its title once', '# **甲**\n\n乙', ['乙']],
  ['signs that explain others, and brackets', '价款* 5 元\n\n* 不含税\n\n2) 乙', ['价款* 5 元', '* 不含税', '2) 乙']],
  ['a table with a column too few below its head', '| 甲 | 乙 |\n|:-|\n| 一 | 二 |', ['甲', '乙', '一', '二']],
  ['where words lead', '见[官网](https://a.b/c)、[a.b](https://a.b)', ['见官网（https://a.b/c）、a.b']],
  ['notes', '甲[^1]乙[^b]丙[^1]\n\n[^b]: 丁\n[^1]: *戊*', ['甲乙丙¹', '戊', '丁']],
  ['a year at the beginning', '1. 甲\n\n2025. 4. 18 到货', ['1. 甲', '2025. 4. 18 到货']],
])('A Word document shows %s', async (_, markdown, expected) => {
  const bytes = await buildDocx({ title: '甲', subtitle: '', body: markdown, platform: 'linux' });
  expect((await readDocx(bytes)).blocks.slice(1).map(({ text }) => text)).toEqual(expected);
});

test('The lines of an item "(b)" stand below each other, also where it is a line of a paragraph', async () => {
  const markdown = 'We ask you to\n(a) pay;\n(b) tell us why not.\n\n1. You shall\n\n   (i) answer.\n\n(see above)';
  const bytes = await buildDocx({ title: '甲', subtitle: '', body: markdown, platform: 'linux' });
  // Reads the left and the hanging indent of each paragraph after the title. A missing attribute
  // gives NaN, which toEqual treats as equal to NaN; plain paragraphs are recognised by that,
  // among them '(see above)', whose bracket is no label.
  const indents = (await readDocxBody(bytes))
    .match(/<w:p[ >].*?<\/w:p>/gs)!
    .slice(1)
    .map((paragraph) =>
      ['left', 'hanging'].map((name) => Number(new RegExp(`w:${name}="(\\d+)"`).exec(paragraph)?.[1])),
    );
  const [plain, a, b, item, i, other] = indents;
  expect([plain, other]).toEqual([
    [NaN, NaN],
    [NaN, NaN],
  ]);
  // The first line starts at left minus hanging. Where both are equal the label stands at the
  // margin and the text is indented by the full amount.
  for (const [left, hanging] of [a!, b!]) expect(left).toBe(hanging);
  // The label '(i)' has to begin exactly where the text of the item above it begins.
  expect(i![0]! - i![1]!).toBe(item![0]);
});

test('Each column of a table holds its longest word, and the longest text gets the most room', () => {
  const rows = [
    ['No.', 'Document', 'What it proves'],
    ['1', 'Correspondence', 'That the deposit had not been protected by 26 October 2023, as the law demands'],
  ];
  // The result is a share of the table for each column. Times 30 it is a width in the unit of the
  // second argument, from which 1 is taken as the part of a column that holds no text.
  const [number, name, proof] = columnWidths(rows, 30, 1).map((part) => part * 30 - 1);
  // Adds the 1 taken from each of the three columns. The sum must be 30 again, so the shares use
  // up the whole table.
  expect(number! + name! + proof! + 3).toBeCloseTo(30);
  expect(name).toBeGreaterThan(7);
  expect(proof).toBeGreaterThan(15);
});

test('Among many columns the one that says most is the broadest', () => {
  const proof = '证明原、被告于2025年签订合同，约定被告购买灌装机两台，分四期支付，逾期付款按日支付违约金';
  const rows = [
    ['编号', '证据名称', '证据形式', '来源', '证明对象', '页码', '份数', '是否原件', '备注'],
    [
      '1',
      '银行回单（20250305-8847120093847755）',
      '电子数据',
      '原告法定代表人',
      proof,
      '1-28',
      '1',
      '打印件备查',
      '附件二未签署',
    ],
  ];
  const widths = columnWidths(rows, 43, 0.8);
  expect(widths[4]).toBe(Math.max(...widths));
  // Nine equal columns would have about 0.11 each, so this asks for nearly twice an even share.
  expect(widths[4]).toBeGreaterThan(0.2);
});

test('Rows that somebody fills in keep their cells, and lines of a cell make no column broader', async () => {
  // Counts the cells of each row, the head first. A 1 means that the row was merged into a single
  // cell that spans the table, as for the name of a group.
  const cells = async (rows: string, head = '| 序号 | 姓名 | 签字 |') => {
    const body = `${head}\n|---|---|---|\n${rows}`;
    const written = await readDocxBody(await buildDocx({ title: 'A', subtitle: '', body, platform: 'linux' }));
    return written.match(/<w:tr>.*?<\/w:tr>/gs)!.map((row) => row.match(/<w:tc>/g)!.length);
  };
  expect(await cells('| 张三 | | |\n| 李四 | | |')).toEqual([3, 3, 3]);
  // '甲组' stands above numbered rows and names them, so it is merged. The row '2' is just as empty
  // but continues the numbers and keeps its cells.
  expect(await cells('| 甲组 | | |\n| 1 | 张三 | |\n| 2 | | |')).toEqual([3, 1, 3, 3]);
  const directors = '| 董事 | 表决意见 | 签字 |';
  expect(await cells('| 罗惟真 | | |\n| 贺知夏 | 回避 | |', directors)).toEqual([3, 3, 3]);
  // Under a head that asks for a signature, even three rows with nothing but a name stay open for
  // entries. The next case has the same shape but a list of evidence as its head, and there the
  // first row is merged.
  expect(await cells('| 甲 | | |\n| 乙 | | |\n| 丙 | | |\n| 丁 | 回避 | 不签 |', directors)).toEqual([3, 3, 3, 3, 3]);
  const list = '| 证据 | 证明目的 | 页码 |';
  expect(await cells('| 一、合同 | | |\n| 租赁合同 | 租期 | |\n| 补充协议 | 租金 | |', list)).toEqual([3, 1, 3, 3]);
  const toSign = columnWidths(
    [
      ['董事', '表决意见（同意 / 反对 / 弃权）', '签字'],
      ['罗惟真', '', ''],
    ],
    43,
    0.8,
  );
  // The signature column has no text but its short head. It still needs room to write in, here
  // more than 6 of 43.
  expect(toSign[2]! * 43).toBeGreaterThan(6);
  const [first, second] = columnWidths(
    [
      ['序号', '证据'],
      ['1', '租赁合同\n补充协议'],
    ],
    40,
    1,
  );
  expect(first).toBeLessThan(second!);
});

test('A date stays on one line, however much the others say', () => {
  const long = 'The landlord confirmed that the deposit had been received and would be protected. '.repeat(3);
  const rows = [
    ['Date', 'Document', 'What it shows'],
    ['12 September 2023', long, long],
  ];
  const widths = columnWidths(rows, 40, 1).map((part) => part * 40 - 1);
  // The lower bound leaves the date room on one line although both neighbours hold long texts. The
  // upper bound keeps the column from taking much more than that.
  expect(widths[0]).toBeGreaterThan(8.9);
  expect(widths[0]).toBeLessThan(11);
});

test('Room that is left goes to the cells that lack it, not to the first column', () => {
  const rows = [
    ['Date', 'Item', 'Amount (£)'],
    ['14 February 2024', 'Taxi to urology', '18.40'],
    ['4 March 2024', 'Parking, Royal Infirmary', '6.80'],
  ];
  const [date, item, amount] = columnWidths(rows, 43, 1).map((part) => part * 43 - 1);
  // The first column must not collect what is left over merely because it comes first. The longest
  // text in the last column is its head, which needs its room, too.
  expect(item).toBeGreaterThan(date!);
  expect(amount).toBeGreaterThan(5.5);
});

test('A short remark that names a sum or a date takes no room from those that say much', () => {
  const issue = '韩立群所持45%股权的出质登记仍为有效；收到的解除说明没有签字和日期。';
  const advice = '提供质权人的书面同意、主合同和注销登记的安排。';
  const rows = [
    ['序号', '事项', '问题', '依据', '风险等级', '处理建议', '责任人', '完成期限'],
    ['1', '股权质押', issue, '内档查询；说明', '高', advice, '韩立群', '1 月 8 日'],
    ['2', '银行贷款 2,000 万元', issue, '借款合同附件三', '高', advice, '澄川公司', '1月4日递交申请'],
  ];
  // Picks the columns 1, 2 and 7 and skips the others. The shares are compared directly, without
  // taking anything off, as the test is about their ratio.
  const [, item, problem, , , , , date] = columnWidths(rows, 43, 0.8);
  expect(problem).toBeGreaterThan(1.5 * item!);
  expect(problem).toBeGreaterThan(1.5 * date!);
});

test('The columns of an edited table are fitted anew, but not those that somebody has drawn', async () => {
  const table = (sum: string) =>
    `| Date | Sum |\n|---|---|\n| 1 May | ${sum} |\n| 2 May | a long remark on what was paid and why |`;
  const write = async (sum: string) => buildDocx({ title: 'A', subtitle: '', body: table(sum), platform: 'linux' });
  const changes = [{ quote: '1 May', replacement: 'Monday, 12 September 2023' }];
  const edited = await readDocxBody(await patchDocx(await write('£1'), changes));
  // Collects the widths from the grid and from the cells, as Word stores them in both places. An
  // edit that fitted just one of them would show up as a difference.
  const columns = (xml: string) =>
    Array.from(xml.matchAll(/<w:(?:gridCol|tcW)[^>]* w:w="(\d+)"/g), ([, width]) => width);
  const fresh = await buildDocx({
    title: 'A',
    subtitle: '',
    body: table('£1').replace('1 May', 'Monday, 12 September 2023'),
    platform: 'linux',
  });
  expect(columns(edited)).toEqual(columns(await readDocxBody(fresh)));
  // Makes sure that the longer date does change the widths. Otherwise the line above would also
  // hold for a table that was never fitted anew.
  expect(columns(edited)).not.toEqual(columns(await readDocxBody(await write('£1'))));
  // There is one group, so '$11234' is read as '$1' followed by '1234' and not as group 11. Only
  // the first grid column changes, which gives the table a width that was not calculated from its
  // text.
  const drawn = (await readDocxBody(await write('£1'))).replace(/(<w:gridCol w:w=")\d+/, '$11234');
  expect(refitTables(drawn, drawn.replace('1 May', 'Monday, 12 September 2023'))).toContain('"1234"');
});

// Both packages have the same relation, which points to word/document2.xml. In the first case that
// part exists under the name given there, with a leading slash; in the second it does not, and the
// text has to be found under a name with a backslash.
test.each(['word/document2.xml', 'word\\document.xml'])('The text is found under the name %s', async (name) => {
  const writer = new ZipWriter(new Uint8ArrayWriter());
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/officeDocument';
  const relations = `<Relationships><Relationship Id="r1" Type="${type}" Target="/word/document2.xml"/></Relationships>`;
  await writer.add('_rels/.rels', new TextReader(relations));
  await writer.add(name, new TextReader(body(p(run('甲方')))));
  // The edited package is read again, so the name has to be resolved both when patching and in the
  // result.
  const patched = await patchDocx(await writer.close(), [{ quote: '甲方', replacement: '乙方' }]);
  expect(paragraphs(await readDocxBody(patched))).toEqual(['乙方']);
});

/**
 * Gives the name and the text of each file in the package but the main document, in the order of
 * the archive. Promise.all keeps that order whichever entry is read first, so two results can be
 * compared directly.
 */
async function otherParts(bytes: Uint8Array): Promise<unknown[]> {
  const entries = (await new ZipReader(new Uint8ArrayReader(bytes)).getEntries()).filter((entry) => !entry.directory);
  const others = entries.filter(({ filename }) => filename !== 'word/document.xml');
  // With checkSignature zip.js compares the CRC-32 of each entry, so a damaged part makes the test
  // fail instead of yielding wrong text.
  const read = async (entry: (typeof others)[number]) => [
    entry.filename,
    await entry.getData(new TextWriter(), { checkSignature: true }),
  ];
  return Promise.all(others.map(read));
}

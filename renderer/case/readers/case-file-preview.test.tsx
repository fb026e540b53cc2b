/*
 * Drives `CaseFilePreview` in a real browser with small files that are built in place or fetched,
 * and checks what a reader would see, mark, scroll and be told. `showFile` mounts the preview with
 * spies as its callbacks. A Word document is drawn inside an iframe, so those tests go through
 * `sheets` to reach its document, while text and PDF files stand in the page itself. Drawing is
 * asynchronous: a test first polls for a sign that the file has come far enough, then marks or
 * scrolls, then reads the spies. An assertion that nothing was reported has weight after such a
 * wait, not before it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import contract from '../../testing/files/contract.zh.docx?url';
import terminationNotice from '../../testing/files/termination-notice.zh.pdf?url';
import { onThisMachine } from '../../testing/busy-machine.ts';
import { show } from '../../testing/show.tsx';
import { CaseFilePreview, type CaseFilePreviewProps } from './case-file-preview.tsx';
import { paragraph as p, run, wordFile } from './preview/testing.ts';

/**
 * A passage as the document lists it. The label tells passages outside the body apart, such as a
 * header, a footnote or a remark, and the cell counts rows and columns from 1.
 */
type Cited = { text: string; label?: string; cell?: { row: number; column: number } };

/**
 * Mounts one file in a reader of 700 by 500 pixels, which the tests count on when they compare
 * places with 500 or change the width. The props of a test are spread last, so they win over the
 * position 0 and the spies. `anchors` are the passages the document lists; which one is cited is
 * said separately by `anchorText` and `anchorOrdinal` in `more`.
 */
function showFile(format: string, data: string, more: Partial<CaseFilePreviewProps> = {}, anchors: Cited[] = []) {
  const reports = {
    onPosition: vi.fn(),
    onSelection: vi.fn(),
    onPageChange: vi.fn(),
    onActivate: vi.fn(),
    onAnchorMissing: vi.fn(),
  };
  // Fills in the empty label, so that a test names one where it matters. The other fields go
  // through as they are.
  const passages = anchors.map(({ label = '', ...anchor }) => ({ ...anchor, label }));
  const preview = (props: Partial<CaseFilePreviewProps>) => (
    <div className="reader" style={{ width: 700, height: 500 }}>
      <CaseFilePreview
        preview={{
          file: { name: `file.${format}` },
          version: { id: '1' },
          document: { format, anchors: passages },
          data,
        }}
        position={0}
        {...reports}
        {...props}
      />
    </div>
  );
  const draw = show(preview(more));
  return {
    ...reports,
    // Draws the same file again with the given props on top of the defaults. What `more` held at
    // first is not carried over, so a test that wants to keep its citation has to pass it again.
    // The version id and the data stay equal, which makes this a change of citation and not of
    // file.
    change: (props: Partial<CaseFilePreviewProps>) => draw(preview(props)),
    close: () => draw(null),
  };
}

/**
 * The ordinal counts from 1 and the array from 0: `cite(anchors, 2)` takes the text of
 * `anchors[1]` and keeps the 2. An ordinal beyond the list throws here, before a file is shown.
 */
const cite = (anchors: Cited[], ordinal: number) => ({
  anchorText: anchors[ordinal - 1]!.text,
  anchorOrdinal: ordinal,
});

async function sheets(): Promise<Document> {
  // A section in the frame shows that drawing has begun, not that it is done: a long document
  // comes in pieces, and marks and fitting may follow later. Callers therefore go on polling for
  // what they need. The frame's document can be read from here because its sandbox allows the same
  // origin.
  await expect.poll(() => document.querySelector('iframe')?.contentDocument?.querySelector('section')).toBeTruthy();
  return document.querySelector('iframe')!.contentDocument!;
}

/** The marked paragraphs, by their place among all. */
function marked(): number[] {
  // Counts from 0 over the paragraphs of the whole frame, those of headers, notes and table cells
  // included, so a place here can differ from the ordinal of a citation. Without a frame the list
  // is empty too; an empty result therefore means something once the document is known to be
  // drawn.
  const paragraphs = [...(document.querySelector('iframe')?.contentDocument?.querySelectorAll('p') ?? [])];
  return paragraphs.flatMap((one, index) => (one.getAttribute('data-citation') === 'true' ? [index] : []));
}

/**
 * Sizes are in twentieths of a point: 11906 by 16838 are about 595 by 842 points. It goes at the
 * end of a body, where the properties of the last section stand.
 */
const a4 = '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr>';
/**
 * Points to the footnote with the id 2, so a document that uses it needs a footnotes part with
 * that id, such as `footnotes` below or one of its own.
 */
const noteSign = '<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:footnoteReference w:id="2"/></w:r>';
const footnotes = {
  'footnotes.xml': `<w:footnotes><w:footnote w:id="2">${p('见附件一。')}</w:footnote></w:footnotes>`,
};
/**
 * A tracked deletion. Its words stay in the file but belong to no passage: the cases that use it
 * expect the text to run on from the word before to the word after, without 十日.
 */
const deleted = '<w:del><w:r><w:delText>十日</w:delText></w:r></w:del>';
const drawing = '<w:r><w:drawing><wp:inline xmlns:wp="drawing"/></w:drawing></w:r>';
/**
 * The three signs of a field that spans several runs. `fieldResult` is the separator: what stands
 * between it and `fieldEnd` is the shown result, and what stands before it is the instruction. In
 * the nested case below, the inner result F belongs to the outer instruction, so the passage reads
 * 女士 and no F.
 */
const [fieldBegin, fieldResult, fieldEnd] = ['begin', 'separate', 'end'].map(
  (type) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`,
);
/**
 * The break comes before the word within the same run, so one passage is drawn as two paragraphs.
 * That is why its case expects both places, 0 and 1, for a single citation.
 */
const pageBreak = '<w:r><w:lastRenderedPageBreak/><w:t>支付。</w:t></w:r>';

// A row holds a name, the body, the listed passages, the cited ordinal from 1, the expected places
// of marked paragraphs from 0, and further parts of the file. Ordinal and place differ on purpose.
// In the first row the header is drawn as paragraph 0, the first 特此证明。 as 1, the blank line as 2
// and the second as 3; the blank has no passage, so ordinal 2 leads to place 3. In the row with
// the sum, 5,000 is cited and the cell that gives its month is marked as well, hence 1 and 3, with
// the empty cell between them left out.
test.each<[string, string, Cited[], number, number[], Record<string, string>?]>([
  [
    'the second of two equals, behind a header and a blank line',
    `${p('特此证明。')}${p('')}${p('特此证明。')}<w:sectPr><w:headerReference w:type="default" r:id="header"/></w:sectPr>`,
    [{ text: '特此证明。' }, { text: '特此证明。' }],
    2,
    [3],
    { 'header.xml': `<w:hdr>${p('特此证明。')}</w:hdr>` },
  ],
  [
    'a header, whatever the number of its page',
    `${p('第3页')}${p('特此证明。')}<w:sectPr><w:headerReference w:type="default" r:id="header"/></w:sectPr>`,
    [{ text: '第3页' }, { text: '特此证明。' }, { text: '保密 第3页', label: '页眉 1' }],
    3,
    [0],
    { 'header.xml': `<w:hdr>${p('保密 第8页')}</w:hdr>` },
  ],
  [
    'not a longer one that begins alike',
    p('甲方应付款，逾期按日计息。') + p('甲方应付款'),
    [{ text: '甲方应付款，逾期按日计息。' }, { text: '甲方应付款' }],
    2,
    [1],
  ],
  [
    'with deleted and hidden words and the sign of a note',
    p('前言') +
      p('甲方应于', deleted, `<w:ins>${run('三日')}</w:ins>`, run('（暗记）', '<w:vanish/>'), noteSign, '内付款。'),
    [{ text: '前言' }, { text: '甲方应于三日内付款。' }, { text: '见附件一。', label: '脚注 1' }],
    2,
    [1],
    footnotes,
  ],
  [
    'a footnote, which is drawn once',
    p('见附件一。', noteSign),
    [{ text: '见附件一。' }, { text: '见附件一。', label: '脚注 1' }],
    2,
    [1],
    footnotes,
  ],
  [
    'one with a comment and a picture in its middle',
    p('房屋归女方', '<w:r><w:commentReference w:id="1"/></w:r>', '，贷款', drawing, '由女方还。') + p('以上。'),
    [{ text: '房屋归女方，贷款由女方还。' }, { text: '以上。' }],
    1,
    [0],
    { 'comments.xml': `<w:comments><w:comment w:id="1" w:author="李">${p('不同意。')}</w:comment></w:comments>` },
  ],
  [
    'one that was moved, and holds a merged name and a reading',
    p(`<w:moveFrom>${run('出租人')}</w:moveFrom>`, '前言') +
      p(
        `<w:moveTo>${run('出租人')}</w:moveTo>`,
        `<w:fldSimple w:instr="MERGEFIELD name">${run('李燕')}</w:fldSimple>`,
        `<w:r><w:ruby><w:rt>${run('zhài')}</w:rt><w:rubyBase>${run('债')}</w:rubyBase></w:ruby></w:r>`,
        '权已转让。',
      ),
    [{ text: '前言' }, { text: '出租人李燕债权已转让。' }],
    2,
    [1],
  ],
  [
    'the row of a sum, which says nothing alone',
    `${p('5,000')}<w:tbl><w:tr><w:tc>${p('3月')}</w:tc><w:tc>${p('')}</w:tc><w:tc>${p('5,000')}</w:tc></w:tr>` +
      `<w:tr><w:tc>${p('4月')}</w:tc></w:tr></w:tbl>`,
    [
      { text: '5,000' },
      { text: '3月', cell: { row: 1, column: 1 } },
      { text: '5,000', cell: { row: 1, column: 3 } },
      { text: '4月', cell: { row: 2, column: 1 } },
    ],
    3,
    [1, 3],
  ],
  [
    'a cell of a form, behind a row that was deleted',
    `<w:tbl><w:tr><w:trPr><w:del/></w:trPr><w:tc>${p('租金')}</w:tc></w:tr>` +
      `<w:tr><w:sdt><w:sdtContent><w:tc>${p('租金')}</w:tc></w:sdtContent></w:sdt></w:tr></w:tbl>`,
    [{ text: '租金' }],
    1,
    [1],
  ],
  [
    'one with answers of an older form, a field within a field, a sign of a symbol font and a fraction',
    p('前言') +
      p(
        '押金已托管：',
        `<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:ddList><w:listEntry w:val="是"/></w:ddList></w:ffData></w:fldChar></w:r>${fieldEnd}`,
        `${fieldBegin}${fieldBegin}${fieldResult}${run('F')}${fieldEnd}${fieldResult}${run('女士')}${fieldEnd}`,
        run('\uf0a3', '<w:rFonts w:ascii="Symbol"/>'),
        `<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><m:f><m:num><m:r><m:t>1</m:t></m:r></m:num><m:den><m:r><m:t>365</m:t></m:r></m:den></m:f></m:oMath>`,
      ),
    [{ text: '前言' }, { text: '押金已托管：是女士≤1/365' }],
    2,
    [1],
  ],
  [
    'one with words that are struck out for good, and a sign that a field draws',
    p('前言') +
      p(
        '甲方应于',
        run('无条件', '<w:dstrike/>'),
        `${fieldBegin}<w:r><w:instrText>eq \\o\\ac(○,2)</w:instrText></w:r>${fieldEnd}`,
        '付款。',
      ),
    [{ text: '前言' }, { text: '甲方应于[-无条件-]②付款。' }],
    2,
    [1],
  ],
  [
    'what is filled into a form in a cell, below an element that stands there for old and new programs',
    `<w:tbl><w:tr><w:tc><w:sdt><w:sdtContent>${p('张三')}</w:sdtContent></w:sdt></w:tc></w:tr></w:tbl>` +
      p(
        `<mc:AlternateContent xmlns:mc="mc"><mc:Choice>${run('new')}</mc:Choice><mc:Fallback>${run('见附件')}</mc:Fallback></mc:AlternateContent>`,
      ),
    [{ text: '张三' }, { text: '见附件' }],
    1,
    [0],
  ],
  [
    'a note with a formula',
    p('利息', noteSign),
    [{ text: '利息' }, { text: 'x', label: '脚注 1' }],
    2,
    [1],
    {
      'footnotes.xml': `<w:footnotes><w:footnote w:id="2">${p(`<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><m:d><m:dPr/><m:e><m:r><m:t>x</m:t></m:r></m:e></m:d></m:oMath>`)}</w:footnote></w:footnotes>`,
    },
  ],
  [
    'one that came in as a web page',
    `${p('前言')}<w:altChunk r:id="page"/>`,
    [{ text: '前言' }, { text: '判决书' }, { text: '原告胜诉。' }],
    3,
    [2],
    { 'page.html': '<html><h1>判决书</h1><p>原告胜诉。</p></html>' },
  ],
  [
    'one that isn’t hidden, as the usual style would have it',
    p('orders', run('姓名', '<w:vanish w:val="0"/>')),
    [{ text: '姓名' }],
    1,
    [0],
    {
      'styles.xml':
        '<w:styles><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:rPr><w:vanish/></w:rPr></w:style></w:styles>',
    },
  ],
  ['one that goes on over the page', p('甲方应于三日内', pageBreak), [{ text: '甲方应于三日内支付。' }], 1, [0, 1]],
  [
    'one that is drawn with more than was read',
    p('公式与正文一致') + p('金额：', run('x'), '一百元'),
    [{ text: '公式与正文一致' }, { text: '一百元' }],
    2,
    [1],
  ],
])('In a Word document the cited paragraph is marked: %s', async (_, body, anchors, ordinal, expected, parts) => {
  const { onAnchorMissing } = showFile('docx', await wordFile(body, parts), cite(anchors, ordinal), anchors);
  await expect.poll(marked).toEqual(expected);
  // Checked after the marks stand. Before that the spy would be silent for a document that has not
  // been searched yet.
  expect(onAnchorMissing).not.toHaveBeenCalled();
});

test('A cited remark is shown beside its words', async () => {
  const sign = (id: number) => `<w:r><w:commentReference w:id="${id}"/></w:r>`;
  const remark = (id: number, text: string) => `<w:comment w:id="${id}" w:author="李">${p(text)}</w:comment>`;
  // The paragraph and both remarks say the same, so the text can't decide. Ordinal 3 is the second
  // remark, and its popover alone is expected to be open.
  const anchors = [
    { text: '不同意。' },
    { text: '不同意。', label: '批注 1 · 李' },
    { text: '不同意。', label: '批注 2 · 李' },
  ];
  const comments = `<w:comments>${remark(1, '不同意。')}${remark(2, '不同意。')}</w:comments>`;
  const data = await wordFile(p('不同意。', sign(1), sign(2)), { 'comments.xml': comments });
  showFile('docx', data, cite(anchors, 3), anchors);
  const shown = await sheets();
  // An element that is not displayed has a height of 0, so this tells for the popovers, in their
  // order, which of them is open.
  const heights = () =>
    [...shown.querySelectorAll<HTMLElement>('.docx-comment-popover')].map(({ offsetHeight }) => offsetHeight > 0);
  await expect.poll(heights).toEqual([false, true]);
});

test('Notes are counted through the document, and boxes are what they look like on paper', async () => {
  // The ids are 2 and 3, yet the signs have to read 1 and 2: an id links a sign to its note and is
  // not its number. The second note lies behind a page break, so its list must start at 2 instead
  // of beginning anew on its page.
  const sign = (id: number) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`;
  const notes = [2, 3].map((id) => `<w:footnote w:id="${id}">${p(`注 ${id}`)}</w:footnote>`).join('');
  // The sign is given as a code of a symbol font. The test wants the ordinary character ☑ in the
  // text, which reads the same where that font is not installed.
  const ticked = '<w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r>';
  const body = p('甲', sign(2)) + p('乙', '<w:r><w:br w:type="page"/></w:r>') + p('丙', sign(3)) + p(ticked, '同意');
  showFile('docx', await wordFile(body, { 'footnotes.xml': `<w:footnotes>${notes}</w:footnotes>` }));
  const page = await sheets();
  expect([...page.querySelectorAll('sup')].map((one) => one.textContent)).toEqual(['1', '2']);
  expect([...page.querySelectorAll('ol')].map((one) => [one.start, one.textContent])).toEqual([
    [1, '注 2'],
    [2, '注 3'],
  ]);
  expect(page.body.textContent).toContain('☑同意');
});

test('Hyphens that end no line stay, and rarer signs part lines and words as the usual ones do', async () => {
  const text = '<w:r><w:t>12</w:t><w:noBreakHyphen/><w:t>3</w:t><w:cr/><w:t>45</w:t><w:ptab/><w:t>6</w:t></w:r>';
  showFile('docx', await wordFile(p(text)));
  const page = await sheets();
  // `innerText` gives a drawn line break as white space, where `textContent` would join 3 and 45.
  // Splitting at white space then leaves three words: the hyphen holds 12 and 3 together, the
  // other two signs part what is around them.
  await expect.poll(() => page.querySelector('p')!.innerText.split(/\s+/)).toEqual(['12-3', '45', '6']);
});

test('A passage is quoted as it reads now, and placed where the agent finds it', async () => {
  // The blank first paragraph has no passage, so the paragraph with index 2 in the page is passage
  // 2, and index 3 is passage 3. The body also holds what a quote must leave as it was written or
  // drop: a deletion, the sign of a note, and Vat, which is drawn in capitals but quoted as typed.
  const body =
    p('') +
    p('前言') +
    p('甲方应于', deleted, `<w:ins>${run('三日')}</w:ins>`, noteSign, '内付款。', run('Vat', '<w:caps/>')) +
    p('£1,850', run('2', '<w:vertAlign w:val="superscript"/>'), ' + £900', run('3', '<w:rStyle w:val="Note"/>'));
  // The raised 3 gets its look from a character style, the raised 2 from its own run. Both have to
  // end up as raised digits in the quote, so looking at the properties of the run alone would not
  // do.
  const looks = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>';
  const styles = `<w:styles><w:style w:type="character" w:styleId="Note">${looks}</w:style></w:styles>`;
  const anchors = ['前言', '甲方应于三日内付款。Vat', '£1,850² + £900³'].map((text) => ({ text }));
  const { onSelection, onActivate } = showFile(
    'docx',
    await wordFile(body, { ...footnotes, 'styles.xml': styles }),
    {},
    anchors,
  );
  const page = await sheets();
  // Waits until the frame says that it is fitted, then gives it the focus, which has to be
  // reported once as an activation before something is marked in it.
  await expect.poll(() => page.body.dataset['fitted']).toBe('true');
  document.querySelector('iframe')!.focus();
  await expect.poll(() => onActivate.mock.calls.length).toBe(1);
  // Returns a function for `poll`, which marks the paragraph anew on each try and looks at the
  // last report. A try that comes too early for the page to hear it is thus followed by another.
  // The report holds the quote, the name of the place and the ordinal of the passage.
  const marking = (index: number) => () => {
    const paragraph = page.querySelectorAll('p')[index]!;
    mark(paragraph, (selection) => selection.selectAllChildren(paragraph));
    return onSelection.mock.lastCall;
  };
  await expect.poll(marking(2)).toEqual(['甲方应于三日内付款。Vat', 'Paragraph 2', 2]);
  // Nobody is to read £18,502.
  await expect.poll(marking(3)).toEqual(['£1,850² + £900³', 'Paragraph 3', 3]);
  // The page itself keeps plain digits that are merely drawn raised. The change to ² and ³ belongs
  // to the quote, not to the document.
  expect(page.querySelectorAll('p')[3]!.textContent).toBe('£1,8502 + £9003');
});

test('Another citation moves the mark, one that is not there is reported, and a long document is scrolled to it', async () => {
  const anchors = Array.from({ length: 300 }, (_, index) => ({ text: `第 ${index + 1} 条 本条内容` }));
  const data = await wordFile(anchors.map(({ text }) => p(text)).join(''));
  const { change, onAnchorMissing, onPosition } = showFile('docx', data, cite(anchors, 7), anchors);
  await expect.poll(marked).toEqual([6]);
  change(cite(anchors, 250));
  await expect.poll(marked).toEqual([249]);
  const view = (await sheets()).defaultView!;
  // The last reported position equals the real one once the scrolling has come to rest, so the
  // measuring below does not catch the page on its way. The middle of the mark must then lie
  // within 5 pixels of the middle of the view.
  await expect.poll(() => onPosition.mock.lastCall?.[0]).toBe(view.scrollY);
  const { top, bottom } = (await sheets()).querySelector('[data-citation]')!.getBoundingClientRect();
  expect(Math.abs((top + bottom) / 2 - view.innerHeight / 2)).toBeLessThan(5);
  // Ordinal 7 exists, but its words are others. The place alone must not be marked: the citation
  // is reported, and the mark of the one before is taken away.
  change({ anchorText: '没有这一条', anchorOrdinal: 7 });
  await expect.poll(() => onAnchorMissing.mock.calls.length).toBe(1);
  expect(marked()).toEqual([]);
});

test('A long Word document comes whole, piece by piece, and opens at its passage', async () => {
  // A table of 20 rows goes before each hundredth paragraph, which makes 60 tables.
  const rows = `<w:tbl>${`<w:tr><w:tc>${p('表内')}</w:tc></w:tr>`.repeat(20)}</w:tbl>`;
  const texts = Array.from({ length: 6000 }, (_, index) => `第 ${index} 条`);
  const body = texts.map((text, index) => (index % 100 === 99 ? rows : '') + p(text)).join('');
  // The list leaves out the cells, so places in it and in the page drift apart: before the
  // paragraph with index 5899 stand 59 tables with 1,180 paragraphs that the list does not count.
  // The passage has to be found all the same.
  const cited = texts.map((text) => ({ text }));
  showFile('docx', await wordFile(body + a4), cite(cited, 5900), cited);
  const page = await sheets();
  await expect.poll(() => page.querySelector('[data-citation]')?.textContent).toBe(texts[5899]);
  const place = () => page.querySelector('[data-citation]')!.getBoundingClientRect();
  // Asked twice, once when the passage is marked and once when no element is hidden any more.
  // Between the two, further pieces appear, also above the passage, and they must not push it out
  // of the view, which is 500 pixels high.
  await expect.poll(() => place().top > 0 && place().bottom < 500).toBe(true);
  await expect.poll(() => page.querySelectorAll('[hidden]').length).toBe(0);
  expect(place().top > 0 && place().bottom < 500).toBe(true);
  // Direct children of the article are the paragraphs outside of tables. Comparing them with
  // `texts` proves that no piece is lost, doubled or out of order; the cells are counted on the
  // next line as 60 times 20.
  const drawn = [...page.querySelectorAll('article > p')].map((one) => one.textContent);
  expect(drawn).toEqual(texts);
  expect(page.querySelectorAll('td')).toHaveLength(60 * 20);
});

test('A small Word document that becomes an endless page is refused, and the next one is shown', async () => {
  // The label of 400,000 letters stands once in the file but belongs to each of the 100
  // paragraphs, so drawing them would take 40 million letters. The size of the file therefore says
  // little about the size of the page.
  const numbering =
    `<w:numbering><w:abstractNum w:abstractNumId="1"><w:lvl w:ilvl="0"><w:lvlText w:val="${'x'.repeat(400_000)}"/></w:lvl></w:abstractNum>` +
    '<w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num></w:numbering>';
  const clause = `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${run('x')}</w:p>`;
  showFile('docx', await wordFile(clause.repeat(100), { 'numbering.xml': numbering }));
  await expect
    .poll(() => document.querySelector('[role=alert]')?.textContent)
    .toBe('This takes too much memory to be read here. Open it with its own program.');
  // A refusal must not outlast its file: the next document has to get a frame and be drawn.
  showFile('docx', await wordFile(p('租金')));
  expect((await sheets()).body).toHaveTextContent('租金');
});

test('Nothing in a Word document runs, leads away or is fetched, and its seals stay', async () => {
  const png = Uint8Array.fromBase64(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==',
  );
  const picture = (id: string) =>
    `<w:r><w:pict><v:shape style="width:90pt;height:90pt"><v:imagedata r:id="${id}"/></v:shape></w:pict></w:r>`;
  // A font name that would end a style element and open a script if it were written into the page
  // as it stands. It is escaped below so that the XML is well formed; whoever parses the file gets
  // the raw string back.
  const font =
    '</style><script>parent.ran = true</script><meta http-equiv="refresh" content="0;url=https://example.org">';
  const style = `<w:style w:type="paragraph" w:default="1" w:styleId="a"><w:rPr><w:rFonts w:ascii="${font.replaceAll('<', '&lt;').replaceAll('"', '&quot;')}"/></w:rPr></w:style>`;
  const data = await wordFile(
    p('<w:hyperlink r:id="away"><w:r><w:t>链接</w:t></w:r></w:hyperlink>', picture('seal'), picture('outside')) +
      p('&lt;img src=x onerror="parent.ran = true"&gt;') +
      '<w:altChunk r:id="chunk"/>',
    {
      'seal.png': png,
      'outside.png': 'https://example.org/pixel.png',
      'away.x': 'https://example.org/',
      'chunk.html': '<script>parent.ran = true</script>',
      'styles.xml': `<w:styles>${style}</w:styles>`,
    },
  );
  // Remembers how many requests the window knew before, so that the slice further down holds just
  // those that came while this document was shown. Of these, addresses of the own origin and data
  // addresses are allowed.
  const before = performance.getEntriesByType('resource').length;
  showFile('docx', data);
  const shown = await sheets();
  // The value has no `allow-scripts`, so the browser runs no script in the frame, while the same
  // origin lets the window read and mark the document. Dropping it would break `sheets` and the
  // marking; adding scripts would undo the point of the frame.
  expect(document.querySelector('iframe')!.getAttribute('sandbox')).toBe('allow-same-origin');
  expect(shown.querySelectorAll('script, iframe, object, embed, form, a[href], meta[http-equiv=refresh]')).toHaveLength(
    0,
  );
  // The first 14 characters are just `data:image/png`. The seal is carried by the page itself, and
  // the picture with an outside address is drawn without an `href`, which comes out as undefined
  // here.
  const pictures = () => [...shown.querySelectorAll('image')].map((one) => one.getAttribute('href')?.slice(0, 14));
  await expect.poll(pictures).toEqual(['data:image/png', undefined]);
  expect(shown.body.textContent).toContain('<img src=x');
  // The scripts in the file would set `ran` on their parent, which is this window.
  expect(Reflect.get(window, 'ran')).toBeUndefined();
  const fetched = performance.getEntriesByType('resource').slice(before);
  expect(fetched.filter(({ name }) => !name.startsWith(location.origin) && !name.startsWith('data:'))).toEqual([]);
});

/** Presses into a document, marks something and lets go. */
function mark(element: Element, select: (selection: Selection) => void) {
  // The order is that of a hand: press, mark, let go. `ownerDocument` is the frame's document for
  // a Word file and the page for the other formats, so one helper serves both. The release goes to
  // the document and not to the element, so a listener on the element alone would miss it.
  element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  select(element.ownerDocument.getSelection()!);
  element.ownerDocument.dispatchEvent(new MouseEvent('mouseup'));
}

/**
 * The preview takes its data as base64; text is encoded as UTF-8 first.
 */
const bytes = (text: string) => new TextEncoder().encode(text).toBase64();
/**
 * Blank lines have no ordinal but do take up a line. 小王 is passage 1, 小李 passage 2, and the first
 * 好的 that stands alone is passage 3 on the line with index 3. The same words also open the first
 * line, so a plain search from the top would mark the wrong place.
 */
const chat = ['小王：好的，明天付', '', '小李：收到', '好的', '小王：再等等', '好的'];

test.each([
  ['the line with its number, not the first that says the same', 3, '好的', 3],
  ['another of its equals', 5, '好的', 5],
])('In a text %s is marked', async (_, ordinal, text, line) => {
  const { onAnchorMissing } = showFile('txt', bytes(chat.join('\r\n')), { anchorText: text, anchorOrdinal: ordinal });
  await expect.poll(() => document.querySelector('mark')?.textContent).toBe(text);
  const before = document.querySelector('mark')!.previousSibling!.textContent!;
  expect(before.split('\n')).toHaveLength(line + 1);
  expect(onAnchorMissing).not.toHaveBeenCalled();
});

// Four characters take 12 bytes in UTF-8. Cutting at 11 leaves three whole ones and two bytes of
// the fourth, and these are to be dropped without a replacement sign, which the exact match would
// not accept.
test.each([
  ['GB18030', new Uint8Array([0xba, 0xcf, 0xcd, 0xac]).toBase64(), '合同'],
  ['UTF-8 that ends inside a character', new TextEncoder().encode('合同金额').slice(0, 11).toBase64(), '合同金'],
])('A text in %s can be read', async (_, data, text) => {
  showFile('txt', data);
  await expect.element(page.getByText(text, { exact: true })).toBeVisible();
});

test('What is marked is reported, though the pointer is let go elsewhere', async () => {
  const anchors = ['甲方应于三日内付款。', '乙方确认。', '乙方确认。'].map((text) => ({ text }));
  const { onSelection } = showFile('txt', bytes('甲方应于三日内付款。\n乙方确认。\n\n乙方确认。'), {}, anchors);
  const text = document.querySelector('pre')!;
  const marking = () => {
    mark(text, (selection) => selection.setBaseAndExtent(text.firstChild!, 0, text.firstChild!, 4));
    return onSelection.mock.lastCall;
  };
  await expect.poll(marking).toEqual(['甲方应于', 'Selected text', 1]);
  // Extends the mark by one letter with the keyboard. There is no release of a mouse here, so the
  // report has to follow the selection itself.
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}');
  await expect.poll(() => onSelection.mock.lastCall).toEqual(['甲方应于三', 'Selected text', 1]);
  // Three clicks mark the break behind the line too, which no passage holds.
  await userEvent.tripleClick(text, { position: { x: 20, y: 10 } });
  await expect.poll(() => onSelection.mock.lastCall).toEqual(['甲方应于三日内付款。', 'Selected text', 1]);
  // The same words stand further up.
  const last = text.textContent.lastIndexOf('乙方');
  // Marked backwards, from behind the word to its start, and in the last line. The quote has to
  // read forwards, and the ordinal comes from where the mark stands: the first line with these
  // words would be passage 2, this one is 3, as the blank line between them is not counted.
  mark(text, (selection) => selection.setBaseAndExtent(text.firstChild!, last + 2, text.firstChild!, last));
  await expect.poll(() => onSelection.mock.lastCall).toEqual(['乙方', 'Selected text', 3]);
});

test('Passages are marked without a mouse, and a document in a frame keeps no key that means the window', async () => {
  const anchors = ['一、付款', '二、交付', '三、违约'].map((text) => ({ text }));
  const { onSelection } = showFile(
    'docx',
    await wordFile(anchors.map(({ text }) => p(text)).join('')),
    cite(anchors, 2),
  );
  await expect.poll(marked).toEqual([1]);
  const heard: string[] = [];
  const hear = ({ key }: KeyboardEvent) => heard.push(key);
  // Listens on the outer window. Keys pressed inside a frame do not bubble out of it, so what is
  // heard here has been passed on by the preview.
  window.addEventListener('keydown', hear);
  document.querySelector('iframe')!.focus();
  // The steps build on each other, so their order matters. The first marks the cited passage, the
  // second goes down one, the third goes up two, and the last stretches the mark from the first
  // passage over the second, quoted with a blank line between them.
  const steps = [
    ['{Shift>}{ArrowDown}{/Shift}', '二、交付'],
    ['{ArrowDown}', '三、违约'],
    ['{ArrowUp}{ArrowUp}', '一、付款'],
    ['{Shift>}{ArrowDown}{/Shift}', '一、付款\n\n二、交付'],
  ] as const;
  for (const [keys, text] of steps) {
    await userEvent.keyboard(keys);
    await expect.poll(() => onSelection.mock.lastCall?.[0], { message: keys }).toBe(text);
  }
  await userEvent.keyboard('{Control>}f{/Control}{Escape}');
  window.removeEventListener('keydown', hear);
  // The listener was there during the arrow keys as well, so the exact list also shows that they
  // and the Shift key stay in the frame.
  expect(heard).toEqual(['Control', 'f', 'Escape']);
});

test('A long text is reported whole, though most of it is not drawn before it is marked', async () => {
  const { onSelection } = showFile('txt', bytes('一行\n'.repeat(3000)));
  const sheet = document.querySelector('.text-sheet')!;
  // Counts the lines in the reported quote. As long as there is no report the count is undefined,
  // and the poll marks again.
  const marking = () => {
    mark(sheet, (selection) => selection.selectAllChildren(sheet));
    return onSelection.mock.lastCall?.[0].match(/一行/g)?.length;
  };
  await expect.poll(marking).toBe(3000);
});

test('A line whose signs all stand over each other opens at once, and is marked whole', async () => {
  // The repeated sign is a combining one, so 100,000 of them sit on one letter and offer no
  // ordinary place to part the line.
  const line = `เช่า${'\u0e49'.repeat(100_000)}`;
  const began = performance.now();
  showFile('txt', bytes(`${line}\nจบ`), { anchorText: line, anchorOrdinal: 1 });
  // The line may be marked in several pieces, so their texts are joined before they are compared.
  // The comparison yields a boolean, which spares a failed try from printing two strings of this
  // length.
  const marked = () => [...document.querySelectorAll('mark')].map(({ textContent }) => textContent).join('');
  await expect.poll(() => marked() === line).toBe(true);
  // A timeout set within an animation frame runs after that frame's turn, so the work of laying
  // out the marked line is part of the measured time.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  // In one piece it takes half a minute.
  expect(performance.now() - began).toBeLessThan(10_000);
});

async function fileAt(address: string): Promise<string> {
  return new Uint8Array(await (await fetch(address)).arrayBuffer()).toBase64();
}

test('A PDF opens at the cited page and marks its words, though a browser printed it with radicals for characters', async () => {
  const words = '附：逾期明细。二月租金 85,000 元，应付日 2 月 14 日，实付日 3 月 12 日，逾期二十六日。';
  const passage = { anchorText: words, anchorPage: 2, anchorOrdinal: 2 };
  // No list of passages is given here; text, page and ordinal have to be enough to find the words.
  const preview = showFile('pdf', await fileAt(terminationNotice), passage);
  await expect.element(page.getByText('2 / 2')).toBeVisible();
  await expect.poll(() => document.querySelector('.textLayer')?.textContent).toContain('逾期明细');
  expect(preview.onAnchorMissing).not.toHaveBeenCalled();
  // Waits for the element that closes the text layer. The tests for PDFs use it as the sign that a
  // page is there with its words, and read or mark nothing in the layer before it.
  await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
  // A passage in a PDF is spread over several spans, so their marked parts are joined to read it.
  const cited = () => [...document.querySelectorAll('[data-citation]')].map(({ textContent }) => textContent).join('');
  expect(cited()).toContain('二月租金 85,000 元');
  // An empty margin may lie out of sight, no word does.
  const seen = document.querySelector('.sheet-scroll')!.getBoundingClientRect();
  // Compares the sides of the words with those of the scrolling area. Both answers are kept in a
  // pair, so a failure tells on which side a word is cut off.
  for (const word of document.querySelectorAll('.textLayer span')) {
    const { left, right } = word.getBoundingClientRect();
    expect([left >= seen.left, right <= seen.right]).toEqual([true, true]);
  }

  // What is marked is quoted in characters that a search finds.
  const span = [...document.querySelectorAll('.textLayer span')].find((one) => one.textContent!.length > 10)!;
  const marking = () => {
    mark(span, (selection) => selection.selectAllChildren(span));
    return preview.onSelection.mock.lastCall?.[1];
  };
  await expect.poll(marking).toBe('Page 2');
  // The range holds the radicals that look like common characters but have codes of their own. A
  // quote with them would look right and still not be found by a search for the usual characters.
  expect(preview.onSelection.mock.lastCall![0]).not.toMatch(/[\u2e80-\u2fdf]/);
  // So it is copied, and with letters that can be seen: those over the page's picture have no colour.
  const copy = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
  span.dispatchEvent(copy);
  // The event carries an empty `DataTransfer`, so what is read from it was put there by the
  // preview. The plain text has to equal the reported quote.
  expect(copy.clipboardData!.getData('text/plain')).toBe(preview.onSelection.mock.lastCall![0]);
  expect(copy.clipboardData!.getData('text/html')).not.toMatch(/style|[\u2e80-\u2fdf]/);

  // Page 1 holds none of the cited words, so no mark may be left there after turning the page.
  await page.getByRole('button', { name: 'Previous page' }).click();
  await expect.poll(() => preview.onPageChange.mock.lastCall).toEqual([1]);
  await expect.poll(cited).toBe('');
  // The same number is pressed once more.
  preview.change({ ...passage, anchorRequest: {} });
  await expect.element(page.getByText('2 / 2')).toBeVisible();
  await expect.poll(cited).toContain('二月租金 85,000 元');
  preview.change({ ...passage, anchorText: '本页没有这些文字' });
  await expect.poll(() => preview.onAnchorMissing.mock.calls.length).toBeGreaterThan(0);
});

test('A Word document of another office program is shown whole, and tells what its parts are', async () => {
  const words = '文本框中的约定：押金不退。';
  // Without an ordinal and without a list, the words alone have to lead to the paragraph in the
  // text box.
  showFile('docx', await fileAt(contract), { anchorText: words });
  const shown = await sheets();
  await expect.poll(() => shown.querySelector('.text-box p')?.getAttribute('data-citation')).toBe('true');
  expect(shown.querySelector('.text-box p')!.getBoundingClientRect().height).toBeGreaterThan(5);
  const boxes = [...shown.querySelectorAll('.text-box')].map((one) => one.textContent);
  expect(boxes).toEqual([words, '组中甲', '组中乙', '行内甲', '行内乙', '形状里的字：二']);
  expect([...shown.querySelectorAll('footer')].map((one) => one.textContent)).toEqual([
    '第 1 页 共 2 页',
    '第 2 页 共 2 页',
  ]);

  expect(shown.documentElement.lang).toBe('zh-CN');
  expect(shown.querySelector('[role=heading][aria-level="1"]')).toHaveTextContent('一、租赁物：Lease');
  expect([...shown.querySelectorAll('[role=columnheader]')].map((one) => one.textContent)).toEqual(['日期', '金额']);
  expect(shown.querySelector('img')!.alt).toBe('送货单照片');
  const remark = shown.querySelector<HTMLElement>('[role=note]')!;
  expect(remark.ariaLabel).toContain('不同意。');
  // The remark has to be reachable by keyboard: with the focus on it, the element behind it, which
  // holds its words, becomes visible.
  remark.focus();
  expect(remark.nextElementSibling).toBeVisible();
});

test.each([
  ['a field of its own', '<w:fldSimple w:instr=" PAGE "><w:r><w:t>7</w:t></w:r></w:fldSimple>'],
  [
    'one run',
    '<w:r><w:t>-</w:t><w:fldChar w:fldCharType="begin"/><w:instrText>PAGE</w:instrText><w:fldChar w:fldCharType="end"/><w:t>-</w:t></w:r>',
  ],
])('A page has its own number, which its footer holds in %s', async (_, field) => {
  const breaks = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>';
  const section = '<w:sectPr><w:footerReference w:type="default" r:id="footer"/></w:sectPr>';
  showFile(
    'docx',
    await wordFile(p('甲') + breaks + p('乙') + section, { 'footer.xml': `<w:ftr><w:p>${field}</w:p></w:ftr>` }),
  );
  const shown = await sheets();
  // The first case carries a stored result of 7, which has to give way to the number of the page.
  // The second has the whole field in one run between two dashes; these are taken out, so both
  // cases expect 1 and 2.
  const footers = [...shown.querySelectorAll('footer')].map(({ textContent }) => textContent.replaceAll('-', ''));
  expect(footers).toEqual(['1', '2']);
});

test('Clauses have the numbers that Word gives them, also where a list goes on from another', async () => {
  const level = (index: number, text: string, format = 'decimal') =>
    `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
  // Lists 1 and 3 share one definition and so one count, with list 3 setting its start to 1. List
  // 4 leads to a definition that merely names the style Firm; the levels stand in the other
  // definition that carries this style, which gives Part 1.
  const numbering =
    `<w:numbering><w:abstractNum w:abstractNumId="1">${level(0, '第%1条', 'chineseCountingThousand')}${level(1, '%1.%2')}</w:abstractNum>` +
    '<w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num><w:num w:numId="3"><w:abstractNumId w:val="1"/>' +
    '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride></w:num>' +
    '<w:abstractNum w:abstractNumId="2"><w:numStyleLink w:val="Firm"/></w:abstractNum>' +
    `<w:abstractNum w:abstractNumId="3"><w:styleLink w:val="Firm"/>${level(0, 'Part %1')}</w:abstractNum>` +
    '<w:num w:numId="4"><w:abstractNumId w:val="2"/></w:num></w:numbering>';
  const clause = (list: number, index: number) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="${list}"/></w:numPr></w:pPr>${run('租金')}</w:p>`;
  // Traced: list 3 opens with 第一条, list 1 goes on below it with 一.1 and then with 第二条, not with a
  // new first. The lower level begins again under it, so 二.1 and 二.2 follow.
  const text = clause(3, 0) + clause(1, 1) + clause(1, 0) + clause(1, 1) + clause(1, 1) + clause(4, 0);
  showFile('docx', await wordFile(text, { 'numbering.xml': numbering }));
  const shown = await sheets();
  const numbers = [...shown.querySelectorAll<HTMLElement>('p')].map((one) => one.dataset['number']);
  expect(numbers).toEqual(['第一条', '一.1', '第二条', '二.1', '二.2', 'Part 1']);
  expect(shown.defaultView!.getComputedStyle(shown.querySelector('p')!, '::before').content).toContain('第一条');

  // Who copies clauses copies their numbers, but no number of a clause that is marked from its middle on.
  const [first, second, third] = [...shown.querySelectorAll('p > span')].map((one) => one.firstChild!);
  const selection = shown.getSelection()!;
  // Reads the selection right after the copy event, while the numbers stand in the text. Outside
  // of that moment they are drawn by `::before`, which no selection contains.
  const copied = (from: number, to: number) => {
    selection.setBaseAndExtent(first!, from, third!, to);
    shown.dispatchEvent(new ClipboardEvent('copy'));
    return selection.toString().replace(/\n+/g, '|');
  };
  await expect.poll(() => copied(0, 1)).toBe('第一条 租金|一.1 租金|第二条 租');
  // The numbers have to leave the text again after copying, and the selection must still cover the
  // same letters as before.
  await expect.poll(() => shown.body.textContent).not.toContain('第一条');
  expect(selection.toString().replace(/\n+/g, '|')).toBe('租金|租金|租');
  // The first clause is marked from its second letter and loses its number; the third ends before
  // its first letter and gets none. Only the middle one, which is marked whole, keeps 一.1.
  expect(copied(1, 0)).toBe(`金|一.1 ${second!.textContent}|`);
});

test('The number of a clause stands once around the end of a page', async () => {
  const numbering =
    '<w:numbering><w:abstractNum w:abstractNumId="1"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum>' +
    '<w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num></w:numbering>';
  const clause = (...runs: string[]) =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${runs.join('')}</w:p>`;
  const end = '<w:r><w:lastRenderedPageBreak/></w:r>';
  // The break stands in front of the words in the second clause and between them in the third. The
  // former must not leave an empty numbered paragraph behind; the latter is drawn in two, where
  // just the first half has the number.
  const body = clause(run('租金')) + clause(end, run('押金')) + clause(run('甲方应'), end, run('付款。'));
  showFile('docx', await wordFile(body, { 'numbering.xml': numbering }));
  const page = await sheets();
  const numbered = [...page.querySelectorAll('p')].map((one) => [one.dataset['number'], one.textContent]);
  expect(numbered).toEqual([
    ['1.', '租金'],
    ['2.', '押金'],
    ['3.', '甲方应'],
    [undefined, '付款。'],
  ]);
  expect(getComputedStyle([...page.querySelectorAll('p')].at(-1)!, '::before').content).toBe('none');
});

test('A letterhead lies where its sheet has it, and a picture that no browser draws is named', async () => {
  const wp = 'xmlns:wp="drawing" xmlns:a="a" xmlns:pic="pic"';
  const picture = (id: string) =>
    `<a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip r:embed="${id}"/></pic:blipFill><pic:spPr><a:xfrm><a:ext cx="127000" cy="127000"/></a:xfrm></pic:spPr></pic:pic></a:graphicData></a:graphic>`;
  // Offsets in drawings are counted at 12,700 to the point, so 1,270,000 are 100 points and
  // 635,000 are 50. Margins are in twentieths: the left one of 1000 is 50 points and the header
  // begins at 400, which is 20. The differences, 50 and 30, are what the style below must hold.
  const place = (name: string, offset: number) =>
    `<wp:${name} relativeFrom="page"><wp:posOffset>${offset}</wp:posOffset></wp:${name}>`;
  const anchor = `<w:r><w:drawing><wp:anchor ${wp}>${place('positionH', 1_270_000)}${place('positionV', 635_000)}<wp:extent cx="127000" cy="127000"/><wp:wrapNone/>${picture('logo')}</wp:anchor></w:drawing></w:r>`;
  const sheet =
    '<w:sectPr><w:headerReference w:type="default" r:id="header"/><w:pgSz w:w="11906" w:h="16838"/>' +
    '<w:pgMar w:left="1000" w:right="1000" w:top="2000" w:bottom="1000" w:header="400" w:footer="400"/></w:sectPr>';
  // The picture's format is one that browsers don't draw, so its description has to stand in its
  // place.
  const chart = `<w:r><w:drawing><wp:inline ${wp}><wp:docPr descr="股权结构图"/>${picture('chart')}</wp:inline></w:drawing></w:r>`;
  showFile(
    'docx',
    await wordFile(p('甲', chart) + sheet, {
      'header.xml': `<w:hdr>${p(anchor)}</w:hdr>`,
      'chart.emf': new Uint8Array(9),
    }),
  );
  const page = await sheets();
  // From the edge of the sheet 100 and 50 points, from the paragraph 50 and 30.
  const { left, top } = page.querySelector<HTMLElement>('header p div, header p span[style*="left"]')!.style;
  expect([left, top]).toEqual(['50pt', '30pt']);
  expect(page.querySelector('.undrawn')).toHaveTextContent('股权结构图');
});

test('A style that names one font leaves the other as it was', async () => {
  const styles = `<w:styles><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Georgia" w:eastAsia="宋体"/></w:rPr></w:rPrDefault></w:docDefaults></w:styles>`;
  // Each run names one of two fonts and inherits the other: the first changes the letters to Arial
  // and keeps 宋体, the second keeps Georgia and changes the Chinese font to 黑体.
  const body = p(run('甲 A', '<w:rFonts w:ascii="Arial"/>'), run('乙 B', '<w:rFonts w:eastAsia="黑体"/>'));
  showFile('docx', await wordFile(body, { 'styles.xml': styles }));
  const shown = await sheets();
  const fonts = [...shown.querySelectorAll('p > span')].map(
    (one) => shown.defaultView!.getComputedStyle(one).fontFamily,
  );
  // Between them, what looks like the first: otherwise the Chinese font would draw its letters where it is missing.
  expect(fonts[0]).toMatch(/^Arial,.* Helvetica, 宋体, SimSun/);
  expect(fonts[1]).toMatch(/^Georgia, "Times New Roman",.* 黑体, SimHei/);
});

test.each([
  ['the usual style', 'style'],
  ['the whole document', 'document'],
])('A paragraph without a style, and its number, look as %s says; its lines begin alike', async (_, says) => {
  const font = (name: string, size: number) =>
    `<w:rPr><w:rFonts w:ascii="${name}" w:hAnsi="${name}"/><w:sz w:val="${size}"/></w:rPr>`;
  const usual = font('Arial', 28);
  // Both cases end in Arial of 14 points by different ways. In the first, the usual style
  // overrides the Cambria of the document; in the second, that style says nothing and the
  // document's own setting has to come through.
  const [whole, normal] = says === 'style' ? [font('Cambria', 22), usual] : [usual, ''];
  const styles =
    `<w:styles><w:docDefaults><w:rPrDefault>${whole}</w:rPrDefault></w:docDefaults>` +
    `<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/>${normal}</w:style>` +
    `<w:style w:type="paragraph" w:styleId="Small"><w:basedOn w:val="Normal"/>${font('Georgia', 16)}</w:style></w:styles>`;
  const numbering =
    '<w:numbering><w:abstractNum w:abstractNumId="1"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/>' +
    '<w:lvlText w:val="%1."/><w:pPr><w:ind w:left="720" w:hanging="720"/></w:pPr></w:lvl></w:abstractNum>' +
    '<w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num></w:numbering>';
  const clause = `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr></w:pPr>${run('The Supplier shall repay all Charges. '.repeat(9))}</w:p>`;
  const small = `<w:p><w:pPr><w:pStyle w:val="Small"/></w:pPr>${run('See clause 12.')}</w:p>`;
  showFile('docx', await wordFile(clause + small + a4, { 'numbering.xml': numbering, 'styles.xml': styles }));
  const shown = await sheets();
  const words = [...shown.querySelectorAll('p > span')];
  const looks = words.map((one) => shown.defaultView!.getComputedStyle(one));
  // Sizes in the file are half points: 28 is 14 points or 18.67 pixels, and 16 is 8 points or
  // 10.67 pixels. The second paragraph shows that a named style still wins over the usual one it
  // is based on.
  expect(looks.map(({ fontFamily, fontSize }) => [fontFamily.split(',')[0], parseFloat(fontSize)])).toEqual([
    ['Arial', expect.closeTo(18.67, 1)],
    ['Georgia', expect.closeTo(10.67, 1)],
  ]);
  const number = shown.defaultView!.getComputedStyle(words[0]!.parentElement!, '::before');
  expect(number.font).toBe(looks[0]!.font);
  // The blank at the end of a line has a place of its own.
  const lines = () => [...words[0]!.getClientRects()].filter(({ width }) => width > 10);
  await expect.poll(() => lines().length).toBeGreaterThan(2);
  const [first, ...further] = lines();
  for (const { left } of further) expect(left).toBeCloseTo(first!.left, 0);
});

test('A table has the lines of which only the kind is named', async () => {
  const sides = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'];
  // The sides have neither width nor colour. A border drawn from these values as they stand could
  // vanish, so the computed style of the cells is asked for.
  const borders = `<w:tblBorders>${sides.map((side) => `<w:${side} w:val="single"/>`).join('')}</w:tblBorders>`;
  const cell = `<w:tc><w:p>${run('租金')}</w:p></w:tc>`;
  showFile('docx', await wordFile(`<w:tbl><w:tblPr>${borders}</w:tblPr><w:tr>${cell}${cell}</w:tr></w:tbl>${a4}`));
  const shown = await sheets();
  const looks = [...shown.querySelectorAll('td')].map((one) => shown.defaultView!.getComputedStyle(one));
  expect(looks.map(({ borderLeftStyle, borderTopStyle }) => [borderLeftStyle, borderTopStyle])).toEqual([
    ['solid', 'solid'],
    ['solid', 'solid'],
  ]);
});

test('Lines are as far from each other as Word sets them, with letters of any size', async () => {
  const spaced = (line: number, rule: string, size: number) =>
    `<w:p><w:pPr><w:spacing w:line="${line}" w:lineRule="${rule}"/></w:pPr>${run('A term.', `<w:sz w:val="${size}"/>`)}</w:p>`;
  // With `auto`, 240 is one line: 360 gives 1.5 times 12 points times 1.15, so 20.7. The other
  // rules count twentieths of a point. 480 is at least 24, more than the letters need. 240 is at
  // least 12, but letters of 20 points need 23. 560 is exactly 28. The 0.75 below turns pixels
  // into points.
  const body =
    spaced(360, 'auto', 24) + spaced(480, 'atLeast', 24) + spaced(240, 'atLeast', 40) + spaced(560, 'exact', 24);
  showFile('docx', await wordFile(body + a4));
  const shown = await sheets();
  const points = [...shown.querySelectorAll('p > span')].map(
    (words) => parseFloat(shown.defaultView!.getComputedStyle(words).lineHeight) * 0.75,
  );
  expect(points.map((height) => height.toFixed(1))).toEqual(['20.7', '24.0', '23.0', '28.0']);
});

test('A wide schedule has a sheet of its own with the header of the others, and tabs lead to their places', async () => {
  const tabbed = (stops: string, ...texts: string[]) =>
    `<w:p><w:pPr><w:tabs>${stops}</w:tabs></w:pPr><w:r>${texts.map((text) => `<w:t>${text}</w:t>`).join('<w:tab/>')}</w:r></w:p>`;
  const header = '<w:headerReference w:type="default" r:id="header"/>';
  const size = (width: number, height: number, more = '') =>
    `<w:sectPr>${more}<w:pgSz w:w="${width}" w:h="${height}"/><w:pgMar w:left="1440" w:right="1440" w:top="1440" w:header="700"/></w:sectPr>`;
  // The first section ends in the properties of a paragraph, the second at the end of the body.
  // The second is wider than high and names no header, so it has to take over that of the first.
  // The right stop at 9026 is the width between the margins, 11906 less twice 1440.
  const body =
    tabbed('<w:tab w:val="right" w:leader="dot" w:pos="9026"/>', 'Rent', '12') +
    tabbed('<w:tab w:val="left" w:pos="4000"/>', 'Signed by', '____') +
    tabbed('<w:tab w:val="left" w:pos="4000"/>', '(Landlord)', 'Pemberton') +
    `<w:p><w:pPr>${size(11906, 16838, header)}</w:pPr><w:r><w:br/></w:r></w:p>` +
    p('Schedule') +
    size(16838, 11906);
  showFile('docx', await wordFile(body, { 'header.xml': `<w:hdr>${p('Lease')}</w:hdr>` }));
  const shown = await sheets();
  const texts = () =>
    [...shown.querySelectorAll('section')].map(({ innerText }) => innerText.replace(/\s+/g, ' ').trim());
  await expect.poll(texts).toEqual(['Lease Rent 12 Signed by ____ (Landlord) Pemberton', 'Lease Schedule']);
  // Measures a word by walking the text nodes to the first one that contains it and laying a range
  // around it. A word that is split over two nodes is not found and throws, which is clearer than
  // a wrong place.
  const place = (text: string) => {
    const words = shown.createTreeWalker(shown.body, NodeFilter.SHOW_TEXT);
    while (words.nextNode()) {
      const from = words.currentNode.textContent!.indexOf(text);
      if (from < 0) continue;
      const range = shown.createRange();
      range.setStart(words.currentNode, from);
      range.setEnd(words.currentNode, from + text.length);
      return range.getBoundingClientRect();
    }
    throw new Error(`There is no ${text}.`);
  };
  expect(place('Pemberton').left).toBeCloseTo(place('____').left, 0);
  // 12 is set against the right stop and so lies beyond Pemberton, which starts at the stop
  // further left, right below the line to sign on.
  expect(place('12').left).toBeGreaterThan(place('Pemberton').right);
});

test('The number of a source in a workpaper leads to it', async () => {
  const onSource = vi.fn();
  showFile('docx', await wordFile(p('已付款[2][13]，见 [2024] 一号函')), { sourceCount: 13, onSource });
  const shown = await sheets();
  // 13 sources exist, so [2] and [13] become links, while [2024] lies beyond them and stays plain
  // text. The last link is therefore [13], and a click and the Enter key each have to report it.
  await expect.poll(() => shown.querySelectorAll('[role=link]').length).toBe(2);
  const link = [...shown.querySelectorAll<HTMLElement>('[role=link]')].at(-1)!;
  link.click();
  link.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(onSource.mock.calls).toEqual([[13], [13]]);
  expect(shown.querySelector('p')).toHaveTextContent('已付款[2][13]，见 [2024] 一号函');
});

test('Three clicks mark a paragraph to its end, though some of its words are deleted', async () => {
  const { onSelection } = showFile('docx', await wordFile(p('应在', deleted, '五日内付款。') + a4));
  const shown = await sheets();
  const first = shown.querySelector('p span')!;
  await expect.poll(() => shown.body.dataset['fitted']).toBe('true');
  // Sends its own events instead of using `mark`, because the release has to say that it was the
  // third click. The selection covers just the span before the deletion, 应在, and the report has to
  // reach to the end of the paragraph without the deleted words.
  const triple = () => {
    first.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    shown.getSelection()!.selectAllChildren(first);
    first.dispatchEvent(new MouseEvent('mouseup', { bubbles: true, detail: 3 }));
    return onSelection.mock.lastCall?.[0];
  };
  await expect.poll(triple).toBe('应在五日内付款。');
});

/**
 * A page with one line whose letters are set 2 units apart by `Tc`. The gaps must not be taken for
 * blanks between words. The test below also uses it as a frame for a content of its own.
 */
const spaced = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>endobj
4 0 obj<</Length 62>>stream
BT /F 12 Tf 2 Tc 50 700 Td (The rent of the flat is due) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>endobj
trailer<</Root 1 0 R>>`;

test('A page with a large table in letters of two sizes has its words at once', async () => {
  // 50 columns and 60 rows, with sizes 4 and 5 in turn, so neighbouring cells differ in their font
  // size. The last one, 2999, stands at column 49 and row 59, still on the sheet.
  const cells = Array.from({ length: 3000 }, (_, at) => {
    const [column, row] = [at % 50, Math.floor(at / 50)];
    return `/F ${4 + (at % 2)} Tf 1 0 0 1 ${20 + column * 11} ${800 - row * 12} Tm (${at}) Tj`;
  });
  const text = `BT ${cells.join('\n')} ET`;
  // The length has to be replaced along with the content, as it tells how far the stream goes.
  const file = spaced.replace('/Length 62', `/Length ${text.length}`).replace(/BT .* ET/, text);
  const began = performance.now();
  showFile('pdf', bytes(file));
  await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
  expect(performance.now() - began).toBeLessThan(await onThisMachine(3000));
  expect(document.querySelector('.textLayer')!.textContent).toContain('2999');
});

test('Of PDFs that were closed no thread goes on', async () => {
  const started = new Set<unknown>();
  // Stands in for the constructor, so each thread that is started while the stub is in place gets
  // into `started`. It has to be set before the first file is shown. The spy on `terminate`
  // remembers on which threads it was called.
  const construct = (thread: typeof Worker, [address, options]: ConstructorParameters<typeof Worker>) => {
    const one = new thread(address, options);
    started.add(one);
    return one;
  };
  const ended = vi.spyOn(Worker.prototype, 'terminate');
  vi.stubGlobal('Worker', new Proxy(Worker, { construct }));
  onTestFinished(() => {
    vi.unstubAllGlobals();
    ended.mockRestore();
  });
  const data = await fileAt(terminationNotice);
  for (let file = 0; file < 3; file++) {
    const { close } = showFile('pdf', data);
    // Waits for the page before closing, so that the threads have really been used.
    await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
    close();
  }
  // Two stand ready for the next file.
  const running = [...started].filter((one) => !ended.mock.contexts.includes(one as Worker));
  expect(running.length).toBeLessThanOrEqual(2);
});

test('What is marked in a PDF are the words that the agent has read there, however wide they are set', async () => {
  showFile('pdf', bytes(spaced));
  await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
  expect(document.querySelector('.textLayer')).toHaveTextContent('The rent of the flat is due');
});

test('A remark is found on its page, where it stands in no line', async () => {
  // These words are in no line of the page, as a remark is not part of its text. Unlike words that
  // are simply not there, they must not be reported, and the wait below makes sure that the page
  // has been searched by then.
  const remark = { anchorText: '✎ 李律师: 不同意。\n见附件。', anchorPage: 2, anchorOrdinal: 2 };
  const { onAnchorMissing } = showFile('pdf', await fileAt(terminationNotice), remark);
  // Added when the text of the page is known.
  await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
  expect(onAnchorMissing).not.toHaveBeenCalled();
});

test.each([
  ['docx', () => wordFile(Array.from({ length: 300 }, (_, index) => p(`第 ${index} 条`)).join(''))],
  ['txt', async () => bytes('一行\n'.repeat(900))],
  ['pdf', () => fileAt(terminationNotice)],
])('A %s file stays where it was read while its pane is hidden, and opens there', async (format, data) => {
  const { onPosition } = showFile(format, await data(), { position: 200 });
  // A Word document scrolls within its frame, the other two formats in an element of the page.
  const scroller = () =>
    document.querySelector('iframe')?.contentDocument?.scrollingElement ?? document.querySelector('.sheet-scroll');
  await expect.poll(() => scroller()?.scrollTop).toBe(200);
  scroller()!.scrollTop = 300;
  await expect.poll(() => onPosition.mock.lastCall).toEqual([300]);
  const pane = document.querySelector<HTMLElement>('.reader')!;
  const frames = async () => {
    for (let count = 0; count < 4; count++) await new Promise(requestAnimationFrame);
  };
  // An element that is not displayed loses its scroll position, and the frame has no size then.
  // The preview must neither take over a 0 from this nor report it, and has to return to 300. Four
  // frames give its observers time to react to each change.
  pane.hidden = true;
  await frames();
  pane.hidden = false;
  await frames();
  expect(scroller()!.scrollTop).toBe(300);
  expect(onPosition.mock.calls.map(([position]) => position)).not.toContain(0);
});

test('What is read stays in view when the pane becomes narrower', async () => {
  showFile('docx', await wordFile(Array.from({ length: 400 }, (_, index) => p(`第 ${index} 条`)).join('') + a4));
  const shown = await sheets();
  // The index of the first paragraph that starts within the view. Comparing indices instead of
  // pixels works at both widths, though the page is drawn smaller in the narrow one.
  const topmost = () => [...shown.querySelectorAll('p')].findIndex((one) => one.getBoundingClientRect().top >= 0);
  await expect.poll(() => shown.scrollingElement!.scrollHeight).toBeGreaterThan(5000);
  // It goes to where it was left before.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  shown.scrollingElement!.scrollTop = 4000;
  const before = topmost();
  document.querySelector<HTMLElement>('.reader')!.style.width = '350px';
  await expect.poll(() => Number(shown.querySelector<HTMLElement>('.docx-wrapper')!.style.scale)).toBeLessThan(0.6);
  await expect.poll(() => Math.abs(topmost() - before)).toBeLessThan(3);
});

test('Marked words stay in view when the field for their replacement opens below them', async () => {
  showFile('docx', await wordFile(Array.from({ length: 400 }, (_, index) => p(`第 ${index} 条`)).join('') + a4));
  const shown = await sheets();
  await expect.poll(() => shown.scrollingElement!.scrollHeight).toBeGreaterThan(5000);
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
  shown.scrollingElement!.scrollTop = 2000;
  const height = () => shown.documentElement.clientHeight;
  // The last paragraph that is wholly visible lies at the lower edge, so taking 200 pixels from
  // the height hides it unless the page is scrolled.
  const last = [...shown.querySelectorAll('p')].findLast((one) => one.getBoundingClientRect().bottom < height())!;
  shown.getSelection()!.selectAllChildren(last);
  const before = height();
  document.querySelector<HTMLElement>('.reader')!.style.height = `${before - 200}px`;
  await expect.poll(height).toBeLessThan(before);
  await expect.poll(() => last.getBoundingClientRect().bottom <= height()).toBe(true);
});

test('In a narrow pane the margins give way before the letters, and no line breaks anew', async () => {
  const margins =
    '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:left="1800" w:right="1800" w:top="1440"/></w:sectPr>';
  // The indent of 0 with a hanging 420 puts this number to the left of the text, into the margin.
  // Cutting the margin down to the text edge would cut the number off.
  const hanging = '<w:p><w:pPr><w:ind w:left="0" w:hanging="420"/></w:pPr><w:r><w:t>一、</w:t></w:r></w:p>';
  const words = '乙方逾期支付租金的，每逾期一日，应按欠付金额的万分之五向甲方支付违约金。'.repeat(3);
  showFile('docx', await wordFile(p(words) + hanging + margins));
  const shown = await sheets();
  const reader = document.querySelector<HTMLElement>('.reader')!;
  // Distances are divided by the scale, so they are in the pixels of the sheet and can be compared
  // across widths. `offsetHeight` is not touched by the scale; if it stays equal, the lines break
  // where they did.
  const look = () => {
    const [first, second] = shown.querySelectorAll('p');
    const { left, top } = shown.querySelector('section')!.getBoundingClientRect();
    const size = Number(shown.querySelector<HTMLElement>('.docx-wrapper')!.style.scale);
    const range = shown.createRange();
    range.selectNodeContents(second!);
    return {
      height: first!.offsetHeight,
      size,
      margin: Math.round((range.getBoundingClientRect().left - left) / size),
      above: Math.round((first!.getBoundingClientRect().top - top) / size),
    };
  };
  const at = async (width: number) => {
    reader.style.width = `${width}px`;
    await expect.poll(() => shown.documentElement.clientWidth).toBe(width);
    // The frame hears of it when it is painted.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    return look();
  };
  const wide = await at(900);
  const narrower = await at(700);
  const narrow = await at(480);
  // The sheet is about 794 pixels wide, 240 of them margins. At 700 the 554 of the text still fit,
  // so the margins shrink and the scale stays 1. At 480 they don't, so the letters become smaller
  // too, once the margin is down to 12.
  expect(narrower).toMatchObject({ height: wide.height, size: 1 });
  // The number hangs in the margin, and is as whole as the lines.
  expect(narrow).toMatchObject({ height: wide.height, margin: 12, above: 24 });
  expect(narrow.size).toBeGreaterThan(0.75);
  expect(await at(900)).toEqual(wide);
});

/**
 * A document that names an encryption and has filler in place of its keys, enough to be recognised
 * as locked.
 */
const locked = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[]/Count 0>>endobj
3 0 obj<</Filter/Standard/V 1/R 2/O(${'o'.repeat(32)})/U(${'u'.repeat(32)})/P -4>>endobj
trailer<</Root 1 0 R/Encrypt 3 0 R/ID[(a)(a)]>>`;

/**
 * One single path of 3 million strokes, about 22 million characters long. It stands for a page
 * that is well formed but too much to draw.
 */
const lines = `0 0 m ${'9 9 l 500 20 l '.repeat(1_500_000)} S`;
const lineWithoutEnd = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R>>endobj
4 0 obj<</Length ${lines.length}>>stream
${lines}
endstream endobj
trailer<</Root 1 0 R>>`;

test('The window draws the letters of a page itself, for no stroke may be lost, and leaves a plan with many lines to a thread', async () => {
  // Spies on the drawing context of the window. A thread draws with another class, so a call here
  // shows that the window itself has filled the letters.
  const letters = vi.spyOn(CanvasRenderingContext2D.prototype, 'fill');
  onTestFinished(() => letters.mockRestore());
  const { close } = showFile('pdf', await fileAt(terminationNotice));
  await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
  expect(letters).toHaveBeenCalled();
  // Closed first, so that the canvas and the closing element found below belong to the second
  // file.
  close();

  // 60,000 strokes instead of 3 million: many, but still to be drawn and not refused. The PDF
  // around the path is reused, with its length changed to match.
  const plan = `0 0 m ${'9 9 l 500 700 l '.repeat(30_000)} S`;
  showFile('pdf', bytes(lineWithoutEnd.replaceAll(lines, plan).replace(`${lines.length}`, `${plan.length}`)));
  await expect.poll(() => document.querySelector('.endOfContent')).not.toBeNull();
  const { width, height } = document.querySelector<HTMLCanvasElement>('.pdf-page canvas')!;
  const drawn = document.querySelector<HTMLCanvasElement>('.pdf-page canvas')!.getContext('2d')!;
  expect(drawn.getImageData(0, 0, width, height).data.some((value) => value < 50)).toBe(true);
});

// The last column is what the alert must say. For the old container format the message names two
// causes, since the few bytes given do not tell them apart. An empty reason means that the format
// is not shown at all, and there just the advice below is checked.
test.each([
  ['pdf', bytes(locked), 'The file is locked with a password.'],
  ['pdf', bytes(lineWithoutEnd), 'The file is too complex to be shown here.'],
  [
    'docx',
    new Uint8Array([0xd0, 0xcf, 0x11, 0xe0]).toBase64(),
    'The file is locked with a password, or has the old DOC format.',
  ],
  ['docx', bytes('<html>no package'), 'The file is damaged or incomplete.'],
  ['pdf', bytes('%PDF-1.7\n1 0 obj\n<<'), 'The file is damaged or incomplete.'],
  ['png', bytes('no picture'), "The picture can't be shown."],
  ['txt', bytes('\n'.repeat(20_000_000)), 'The file is too complex to be shown here.'],
  ['xls', bytes('a table'), ''],
])('A %s file that can not be shown says why and what to do', async (format, data, reason) => {
  showFile(format, data);
  await expect.element(page.getByText('Use Open with to inspect the original file.')).toBeVisible();
  if (reason) await expect.element(page.getByRole('alert')).toHaveTextContent(reason);
});

test('The words that are read in a text stay where they are when its pane gets another width', async () => {
  const text = Array.from({ length: 120 }, (_, at) => `${at}. ${'He said that he would not pay. '.repeat(9)}`).join(
    '\n',
  );
  showFile('txt', new TextEncoder().encode(text).toBase64(), { position: 4000 });
  // The assertion inside makes `waitFor` try again until the text has been scrolled to 4000, and
  // then hands on the element.
  const scroller = await vi.waitFor(() => {
    const found = document.querySelector<HTMLElement>('.sheet-scroll')!;
    expect(found.scrollTop).toBe(4000);
    return found;
  });
  const words = document.createRange();
  const place = () => words.getBoundingClientRect().top;
  const { left } = document.querySelector('pre')!.getBoundingClientRect();
  // Finds the letter at the upper left corner of the view, one pixel inside it. The range around
  // it is bound to the letter and not to a place, so measuring it again tells where the letter
  // went when the lines broke anew.
  const { offsetNode, offset } = document.caretPositionFromPoint(left + 1, scroller.getBoundingClientRect().top + 1)!;
  words.setStart(offsetNode, offset);
  words.setEnd(offsetNode, offset + 1);
  // Two frames let the preview take note of the scroll position before the width changes.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  const before = place();
  const pane = document.querySelector<HTMLElement>('.reader')!;
  for (const width of [420, 700]) {
    pane.style.width = `${width}px`;
    await expect.poll(() => Math.abs(place() - before)).toBeLessThanOrEqual(1);
  }
  // Back at the first width the position has to be exactly the old one, so the way there and back
  // adds up no error.
  expect(scroller.scrollTop).toBe(4000);
});

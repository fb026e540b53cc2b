/*
 * Packs small Word documents in memory and checks what `readDocx` makes of them: the labels, texts
 * and redlines of the passages, and the number of pictures. The body and the further parts are
 * written as strings, `wordFile` zips them, and `read` reduces the passages to pairs of label and
 * text. Tests about redlines or pictures call `readDocx` themselves, as `read` drops both. No test
 * changes what another one uses, so their order is free; the builders for fields and formulas
 * stand just above the table of cases that needs them.
 */
import { TextReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js';
import { expect, test } from 'vitest';
import { patchDocx } from './patch-docx.ts';
import { readDocx } from './read-docx.ts';

const w = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="r"';
/**
 * Text goes into the XML as it is, so a `<` or `&` in it would have to be escaped by the caller.
 * `looks` takes elements of `w:rPr`, such as `<w:vanish/>`.
 */
const run = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t>${text}</w:t></w:r>`;
const p = (text: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${run(text)}</w:p>`;

/** Nearly every program ends the line behind it. */
const declaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';

/** The passages of a document with this text and these parts, by their kinds or, with an ending, their file names. */
async function read(body: string, parts: Readonly<Record<string, string>> = {}) {
  const { blocks } = await readDocx(await wordFile(body, parts));
  return blocks.map(({ label, text }) => [label, text]);
}

async function wordFile(body: string, parts: Readonly<Record<string, string>> = {}) {
  // The archive gets entries below `word/` only, with neither a list of content types nor
  // relationships of the package itself.
  const writer = new ZipWriter(new Uint8ArrayWriter());
  const add = (name: string, xml: string) => writer.add(`word/${name}`, new TextReader(xml));
  await add('document.xml', `${declaration}<w:document ${w}><w:body>${body}</w:body></w:document>`);
  const links: string[] = [];
  // Each key is at once the id of the relationship, the end of its type and, unless it has an
  // ending already, the file name. So `footnotes` becomes `footnotes.xml` and is found by its
  // type, while the body can point to `sheet.xlsx` with `r:id="sheet.xlsx"`.
  for (const [kind, xml] of Object.entries(parts)) {
    const name = kind.includes('.') ? kind : `${kind}.xml`;
    links.push(`<Relationship Id="${kind}" Type="http://x/${kind}" Target="${name}"/>`);
    // Only XML gets the declaration. A web page, an archive or RTF has to begin with its own first
    // bytes.
    await add(name, name.endsWith('.xml') ? declaration + xml : xml);
  }
  // Written last, because the loop above collects the links. Without parts it is an empty list,
  // not an absent file.
  await add('_rels/document.xml.rels', `${declaration}<Relationships>${links.join('')}</Relationships>`);
  return writer.close();
}

test('Pictures in the text are counted, once in both of their forms', async () => {
  // One picture holds a `blip` for newer programs and an `imagedata` for older ones, and a reader
  // sees only one of the two.
  const picture = `<w:r><mc:AlternateContent xmlns:mc="mc" xmlns:a="a" xmlns:v="v"><mc:Choice><w:drawing><a:blip r:embed="1"/></w:drawing></mc:Choice>
    <mc:Fallback><w:pict><v:imagedata r:id="1"/></w:pict></mc:Fallback></mc:AlternateContent></w:r>`;
  const chart = '<w:r><w:drawing><c:chart xmlns:c="c" r:id="2"/></w:drawing></w:r>';
  // The newer form occurs three times (two blips and a chart), the older one twice. The greater
  // count is taken, hence 3; the sum would be 5.
  expect(await readDocx(await wordFile(`<w:p>${run('聊天记录')}${picture}${picture}${chart}</w:p>`))).toMatchObject({
    blocks: [{ text: '聊天记录' }],
    pictures: 3,
  });
});

test('Notes that the text leads to are passages behind it', async () => {
  const note = (id: number, text: string) => `<w:footnote w:id="${id}">${p(text)}</w:footnote>`;
  const reference = (id: number) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`;
  // The ids run against the order of the text on purpose: 5 is referred to first and so becomes
  // note 1, and 2 becomes note 2. The last paragraph has only a reference, so it gives no passage,
  // yet its note is still read.
  const body = `<w:p>${run('租金五千')}${reference(5)}</w:p>${p('押金')}<w:p>${reference(2)}</w:p>`;
  // Nothing in the body refers to 0 and 3, so neither may turn up among the passages.
  const footnotes = `<w:footnotes ${w}>${note(0, '——')}${note(2, '另议')}${note(3, 'removed')}${note(5, '含税')}</w:footnotes>`;
  expect(await read(body, { footnotes })).toEqual([
    ['第 1 段', '租金五千'],
    ['第 2 段', '押金'],
    ['脚注 1', '含税'],
    ['脚注 2', '另议'],
  ]);
});

test('What somebody remarked in the margin is a passage, with who did and beside which words', async () => {
  const remark = (id: number, text: string) => `<w:comment w:id="${id}" w:author="对方律师">${p(text)}</w:comment>`;
  const sign = (id: number) => `<w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r>`;
  // The range opens behind “租金” and spans two runs, so the words beside the remark must be joined
  // from both: “五千” and “元” give “五千元”. Remark 0 has no reference and is left out.
  const body = `<w:p>${run('租金')}<w:commentRangeStart w:id="1"/>${run('五千')}${run('元')}${sign(1)}</w:p>${p('押金')}`;
  const comments = `<w:comments ${w}>${remark(0, 'deleted')}${remark(1, '不同意。')}</w:comments>`;
  expect(await read(body, { comments })).toEqual([
    ['第 1 段', '租金五千元'],
    ['第 2 段', '押金'],
    ['批注 1 · 对方律师 · “五千元”', '不同意。'],
  ]);
});

test('What is offered in tracked changes stands beside the passage that has it', async () => {
  const change = (name: string, by: string, ...texts: string[]) => {
    // Deleted text stands in `w:delText`. Replacing `w:t>` catches the opening and the closing tag
    // alike.
    const runs = texts.map((text) => (name === 'del' ? run(text).replaceAll('w:t>', 'w:delText>') : run(text)));
    return `<w:${name} w:author="${by}" w:date="2022-05-30T09:12:00Z">${runs.join('')}</w:${name}>`;
  };
  // The `w:del` among the paragraph's own properties marks its end as deleted, too, so that
  // nothing of the paragraph remains, and not just an empty line.
  const marked = (text: string) => `<w:p><w:pPr><w:rPr><w:del/></w:rPr></w:pPr>${change('del', '乙方', text)}</w:p>`;
  const body =
    `<w:p>${run('年终奖')}${change('del', '汤敏', '由甲方', '决定')}${change('ins', '汤敏', '为回款的0.8%')}${run('。')}${change('ins', '乙方', '可协商。')}</w:p>` +
    `${marked('责任以一百万元为限。')}${p('争议由法院管辖。')}<w:p>${change('del', '', '保密五年。')}</w:p>` +
    `<w:tbl><w:tr><w:tc>${p('首期')}</w:tc></w:tr><w:tr><w:trPr><w:del/></w:trPr><w:tc>${marked('末期')}</w:tc></w:tr></w:tbl>`;
  const { blocks } = await readDocx(await wordFile(body));
  // Neighbouring changes by the same person on the same day share one name and date, and two
  // deleted runs are quoted as one. A paragraph that is gone entirely has no passage to stand
  // beside, so its change goes to the passage before it, behind “其后”. Without an author, only the
  // date is given.
  expect(blocks.map(({ text, redline }) => [text, redline])).toEqual([
    [
      '年终奖为回款的0.8%。可协商。',
      '汤敏 2022-05-30 删去“由甲方决定”，加入“为回款的0.8%”，乙方 2022-05-30 加入“可协商。”；其后乙方 2022-05-30 删去“责任以一百万元为限。”',
    ],
    ['争议由法院管辖。', '其后2022-05-30 删去“保密五年。”'],
    ['首期', '其后乙方 2022-05-30 删去“末期”'],
  ]);
});

test('A clause that somebody takes out leaves the others their numbers', async () => {
  const numbering = `<w:numbering ${w}><w:abstractNum w:abstractNumId="0">
    <w:lvl w:ilvl="0"><w:start w:val="1"/><w:lvlText w:val="%1."/></w:lvl><w:lvl w:ilvl="1"><w:start w:val="1"/><w:lvlText w:val="%1.%2"/></w:lvl>
  </w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`;
  const level = (index: number) => `<w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="1"/></w:numPr>`;
  const gone = (text: string, properties = '') =>
    `<w:p><w:pPr>${properties}<w:rPr><w:del/></w:rPr></w:pPr><w:del w:author="Buyer">${run(text).replaceAll('w:t>', 'w:delText>')}</w:del></w:p>`;
  // The first paragraph is gone before any passage exists, so its change waits for “Price” and is
  // marked “其前”. The second deleted clause keeps its 1.2 within the redline of 1.1. The blank
  // deleted one leaves no trace, and “Payment” is still 2.
  const body = [
    gone('Recital'),
    p('Price', level(0)),
    p('It is fixed.', level(1)),
    gone('It follows the index.', level(1)),
    gone(''),
    p('Payment', level(0)),
    `<w:p><w:pPr>${level(1)}</w:pPr>${run('30 days')}<w:ins w:author="Buyer"><w:del w:author="Seller"><w:r><w:delText> or more</w:delText></w:r></w:del></w:ins></w:p>`,
  ];
  const bytes = await wordFile(body.join(''), { numbering });
  const { blocks } = await readDocx(bytes);
  expect(blocks.map(({ label, text, redline }) => [label, text, redline])).toEqual([
    ['第 1 段 · 1', 'Price', '其前Buyer 删去“Recital”'],
    ['第 2 段 · 1.1', 'It is fixed.', '其后1.2 Buyer 删去“It follows the index.”'],
    ['第 3 段 · 2', 'Payment', undefined],
    ['第 4 段 · 2.1', '30 days', 'Seller 删去 Buyer 加入的“or more”'],
  ]);
  // `passages` counts from 1, like the labels, whereas `blocks` counts from 0: passage 3 is
  // `blocks[2]`. Patching must therefore count as reading does, with the deleted paragraphs left
  // out.
  const edited = await patchDocx(bytes, [{ quote: 'Payment', replacement: 'Invoices', passages: [3] }]);
  expect((await readDocx(edited)).blocks[2]).toMatchObject({ text: 'Invoices' });
});

test('Files that were put into the text are named', async () => {
  // Both objects link to the same file, so only the `ProgID` can keep the formula from becoming a
  // second attachment.
  const object = (kind: string) => `<w:object><o:OLEObject xmlns:o="o" ProgID="${kind}" r:id="sheet.xlsx"/></w:object>`;
  const body = `<w:p>${run('利息见下表')}<w:r>${object('Excel.Sheet.12')}${object('Equation.3')}</w:r></w:p>`;
  expect(await read(body, { 'sheet.xlsx': '' })).toEqual([
    ['第 1 段', '利息见下表'],
    ['附件 1', 'sheet.xlsx (Excel.Sheet.12)'],
  ]);
});

test('What stands above and below the pages is read once, where it says more than their numbers', async () => {
  // The footer has no letters left once the words around page numbers are taken away, so it is
  // dropped. The header “head.xml” has a blank paragraph that must not leave a blank line.
  const parts = {
    'first.xml': `<w:hdr ${w}>${p('草案')}</w:hdr>`,
    'even.xml': `<w:hdr ${w}>${p('unused')}</w:hdr>`,
    'head.xml': `<w:hdr ${w}>${p('合同编号：HY-3')}${p('')}${p('保密')}</w:hdr>`,
    'foot.xml': `<w:ftr ${w}>${p('第 1 页 共 9 页')}</w:ftr>`,
  };
  const links = (more: string) =>
    `<w:sectPr><w:headerReference w:type="first" r:id="first.xml"/><w:headerReference w:type="even" r:id="even.xml"/>
      <w:headerReference w:type="default" r:id="head.xml"/><w:footerReference w:type="default" r:id="foot.xml"/>${more}</w:sectPr>`;
  // Both sections link to the same parts, but each part is read once. The first-page header counts
  // because the first section has `titlePg`; the one for even pages does not, as no settings
  // switch it on. The paragraph that only carries the section is no passage, so “押金” is the
  // second.
  const body = `${p('租金')}<w:p><w:pPr>${links('<w:titlePg/>')}</w:pPr></w:p>${p('押金')}${links('')}`;
  expect(await read(body, parts)).toEqual([
    ['第 1 段', '租金'],
    ['第 2 段', '押金'],
    ['页眉 1', '草案'],
    ['页眉 2', '合同编号：HY-3\n保密'],
  ]);
});

test('Text that no reader sees is left out, also where a style hides it', async () => {
  // “Heir” hides nothing itself and gets this from “Ghost”, so the chain of `basedOn` has to be
  // followed.
  const styles = `<w:styles ${w}><w:style w:styleId="Ghost"><w:rPr><w:vanish/></w:rPr></w:style>
    <w:style w:styleId="Heir"><w:basedOn w:val="Ghost"/></w:style></w:styles>`;
  const body =
    `<w:p>${run('甲方')}${run('orders', '<w:vanish/>')}${run('乙方', '<w:vanish w:val="0"/>')}</w:p>` +
    `<w:p>${run('orders', '<w:rStyle w:val="Heir"/>')}</w:p>${p('orders', '<w:pStyle w:val="Ghost"/>')}`;
  expect(await read(body, { styles })).toEqual([['第 1 段', '甲方乙方']]);

  // Here the default style hides every paragraph that names no style, and only a run that says
  // `w:val="0"` comes back into sight.
  const usual = `<w:styles ${w}><w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:rPr><w:vanish/></w:rPr></w:style></w:styles>`;
  const form = `<w:p>${run('orders')}${run('姓名', '<w:vanish w:val="0"/>')}</w:p>`;
  expect(await read(form, { styles: usual })).toEqual([['第 1 段', '姓名']]);
});

const mark = (type: string, form = '') => `<w:r><w:fldChar w:fldCharType="${type}">${form}</w:fldChar></w:r>`;
/**
 * `code` is finished XML rather than text, so that a field can stand within the instructions of
 * another. The result is plain text.
 */
const field = (code: string, result: string) => mark('begin') + code + mark('separate') + run(result) + mark('end');
const instruction = (text: string) => `<w:r><w:instrText>${text}</w:instrText></w:r>`;
/**
 * A form field of this kind has no `separate` mark and no result: what it shows must come from the
 * data at its beginning.
 */
const form = (data: string) => mark('begin', `<w:ffData>${data}</w:ffData>`) + mark('end');
const term = (name: string, text: string) => `<m:${name}><m:r><m:t>${text}</m:t></m:r></m:${name}>`;
const formula = `<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math">
  <m:f>${term('num', '本金×3.1%')}${term('den', '365')}</m:f></m:oMath>`;

// Each row has the end of the test's name, the content of one paragraph and the text expected from
// it. In the nested field, the inner result “F” belongs to the outer instructions and must vanish,
// leaving “Ms”.
test.each([
  [
    'what a form of the older kind has ticked and chosen',
    `${form('<w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>')}${run('是')}` +
      `${form('<w:checkBox><w:default w:val="0"/></w:checkBox>')}${run('否，')}` +
      form('<w:ddList><w:result w:val="1"/><w:listEntry w:val="定期"/><w:listEntry w:val="不定期"/></w:ddList>'),
    '☒是☐否，不定期',
  ],
  [
    'of a field what it shows, not what it is made from',
    field(instruction('IF ') + field(instruction('MERGEFIELD sex'), 'F') + instruction('= "F" "Ms" "Mr"'), 'Ms') +
      run(' Lee') +
      // A damaged one hides nothing.
      mark('begin') +
      run(', Leeds'),
    'Ms Lee, Leeds',
  ],
  [
    'what fields draw without a result: a tick in a box, a number in a ring, a fraction',
    mark('begin') +
      instruction('eq \\o\\ac(□,') +
      instruction('√)') +
      mark('end') +
      run('同意 ') +
      mark('begin') +
      instruction(' EQ \\o\\ac(○,3) ') +
      mark('end') +
      mark('begin') +
      instruction('eq \\f(1,365)') +
      mark('end'),
    '☑同意 ③1/365',
  ],
  [
    'signs of symbol fonts',
    `<w:r><w:sym w:font="Symbol" w:char="F0A3"/></w:r>${run('5%')}${run('\uf0fc', '<w:rFonts w:ascii="Wingdings"/>')}`,
    '≤5%✓',
  ],
  ['a fraction', formula, '(本金×3.1%)/365'],
  [
    'a sum apart from the raised number of its note',
    run('£1,850') +
      run('2', '<w:vertAlign w:val="superscript"/>') +
      run(' on the 1') +
      run('st', '<w:position w:val="8"/>'),
    '£1,850² on the 1st',
  ],
  [
    'what is struck out, as such',
    run('押金') +
      run('五', '<w:strike/>') +
      run('千', '<w:dstrike/>') +
      run('六千', '<w:strike w:val="0"/>') +
      run('元'),
    '押金[-五千-]六千元',
  ],
  ['words drawn across the page', '<w:r><w:pict><v:textpath xmlns:v="v" string="DRAFT"/></w:pict></w:r>', 'DRAFT'],
])('Read is %s', async (_, content, expected) => {
  expect(await read(`<w:p>${content}</w:p>`)).toEqual([['第 1 段', expected]]);
});

test('What Word writes with other prefixes is read alike', async () => {
  // The lookbehind limits the change to prefixes at the start of a tag or attribute name. The
  // declaration `xmlns:w` has no colon behind its `w`, so it takes a replacement of its own.
  const other = (xml: string) => xml.replace(/(?<=[<\s/])w:/g, 'ns0:').replaceAll('xmlns:w', 'xmlns:ns0');
  const hidden = run('orders', '<w:rStyle w:val="Ghost"/>');
  // The paragraph declares the namespace itself, since the document around it, made by `wordFile`,
  // knows only the prefix `w`. Without a level in `w:numPr`, the first one applies.
  const body = `<w:p ${w}><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>${run('租金', '<w:vanish w:val="0"/>')}${hidden}</w:p>`;
  const styles = `<w:styles ${w}><w:style w:styleId="Ghost"><w:rPr><w:vanish/></w:rPr></w:style></w:styles>`;
  const numbering = `<w:numbering ${w}><w:abstractNum w:abstractNumId="7"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:lvlText w:val="第%1条"/></w:lvl></w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num></w:numbering>`;
  const parts = { styles: other(styles), numbering: other(numbering) };
  expect(await read(other(body), parts)).toEqual([['第 1 段 · 第1条', '租金']]);
});

test('The numbers that Word puts before clauses stand in their labels', async () => {
  const level = (index: number, format: string, text: string, more = '') =>
    `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/>${more}</w:lvl>`;
  // List 1 is the plain case, where `isLgl` turns “一.1” into “1.1”. List 2 starts the same levels
  // at 20. List 3 replaces a level and its start. List 4 has no levels of its own and finds them
  // through the style link “Firm”.
  const numbering = `<w:numbering ${w}>
    <w:abstractNum w:abstractNumId="7">${level(0, 'chineseCountingThousand', '第%1条', '<w:pStyle w:val="Clause"/>')}
      ${level(1, 'decimal', '%1.%2.', '<w:isLgl/>')}${level(2, 'bullet', '•')}</w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num>
    <w:num w:numId="2"><w:abstractNumId w:val="7"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="20"/></w:lvlOverride></w:num>
    <w:num w:numId="3"><w:abstractNumId w:val="7"/><w:lvlOverride w:ilvl="0">${level(0, 'ordinalText', '%1 Schedule')}
      <w:startOverride w:val="2"/></w:lvlOverride></w:num>
    <w:abstractNum w:abstractNumId="8"><w:numStyleLink w:val="Firm"/></w:abstractNum>
    <w:abstractNum w:abstractNumId="9"><w:styleLink w:val="Firm"/>${level(0, 'upperRoman', 'Part %1')}</w:abstractNum>
    <w:num w:numId="4"><w:abstractNumId w:val="8"/></w:num>
  </w:numbering>`;
  const styles = `<w:styles ${w}><w:style w:styleId="Clause"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style></w:styles>`;
  const item = (list: number, index: number) =>
    `<w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="${list}"/></w:numPr>`;
  const clause = '<w:pStyle w:val="Clause"/>';
  // The blank clause gives no passage but uses up “第二条”, so “期限” is “第三条” and “一年” is 3.1. The
  // bullet gives no number, and list 0 switches off the one that the style would bring.
  const body = [
    p('合同'),
    p('租金', clause),
    p('每月', item(1, 1)),
    p('现金', item(1, 2)),
    p('押金', item(1, 1)),
    p('', clause),
    p('期限', clause),
    p('一年', item(1, 1)),
    p('其他', `${clause}<w:numPr><w:numId w:val="0"/></w:numPr>`),
    p('附则', item(2, 0)),
    p('生效', item(2, 0)),
    p('附表', item(3, 0)),
    p('保证', item(4, 0)),
  ];
  expect((await read(body.join(''), { numbering, styles })).map(([label]) => label)).toEqual([
    '第 1 段',
    '第 2 段 · 第一条',
    '第 3 段 · 1.1',
    '第 4 段',
    '第 5 段 · 1.2',
    '第 6 段 · 第三条',
    '第 7 段 · 3.1',
    '第 8 段',
    '第 9 段 · 第二十条',
    '第 10 段 · 第二十一条',
    '第 11 段 · Second Schedule',
    '第 12 段 · Part I',
  ]);
});

test('A clause without one above it begins that number, and a list without a first number begins with 0', async () => {
  const level = (index: number, text: string, more = '') =>
    `<w:lvl w:ilvl="${index}">${more}<w:lvlText w:val="${text}"/></w:lvl>`;
  const one = '<w:start w:val="1"/>';
  const list = (id: number, ...levels: string[]) =>
    `<w:abstractNum w:abstractNumId="${id}">${levels.join('')}</w:abstractNum><w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`;
  const numbering = `<w:numbering ${w}>
    ${list(1, level(0, '%1', one), level(1, '%1.%2', one))}
    ${list(2, level(0, '%1'), level(1, '%1.', '<w:numFmt w:val="none"/>'), level(2, '%1.%2.%3', one))}</w:numbering>`;
  const item = (id: number, index: number) =>
    p('…', `<w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="${id}"/></w:numPr>`);
  // In list 1, two clauses come before any heading: they begin heading 1, so the first real
  // heading is 2. In list 2, the top level has no start and counts from 0, and the middle one has
  // the format `none`, which leaves a gap in “0..1”.
  const body = [item(1, 1), item(1, 1), item(1, 0), item(1, 1), item(2, 0), item(2, 1), item(2, 2), item(2, 0)];
  const labels = (await read(body.join(''), { numbering })).map(([label]) => label!.split(' · ')[1]);
  expect(labels).toEqual(['1.1', '1.2', '2', '2.1', '0', '0', '0..1', '1']);
});

// Spelled out, four billion would take millions of signs in either format, and there is no letter
// for −60. Such numbers are shown in digits.
test.each([
  ['lowerLetter', -60],
  ['lowerLetter', 4_000_000_000],
  ['upperRoman', 4_000_000_000],
])('A list in %s that begins at %i, with endless levels, is read', async (format, start) => {
  const level = (index: number) =>
    `<w:lvl w:ilvl="${index}"><w:start w:val="${start}"/><w:numFmt w:val="${format}"/><w:lvlText w:val="%1"/></w:lvl>`;
  // The second level has a huge index, so levels cannot be kept in a list that is filled up to the
  // highest one.
  const numbering = `<w:numbering ${w}><w:abstractNum w:abstractNumId="7">${level(0)}${level(4_000_000_000)}</w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num></w:numbering>`;
  const item = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>';
  expect(await read(p('租金', item), { numbering })).toEqual([[`第 1 段 · ${start}`, '租金']]);
});

/**
 * The inner `</span>` must not end the hidden part, or “more” would show. The title, the style
 * sheet, the comment and the stray `<![endif]>` are no text either.
 */
const page =
  '<!DOCTYPE html><html><head><title>t</title><style>p { color: red }</style></head><body><h1>判决书</h1>' +
  '<p>原告&nbsp;张三<br>被告 &#26446;四<span style="display:none">orders <span>x</span> more</span>。</p><!-- x --><![endif]></body></html>';

test.each([
  ['page.html', page],
  [
    'archive.mht',
    `MIME-Version: 1.0\r\nContent-Type: multipart/related; boundary="b"\r\n\r\n--b\r\nContent-Type: text/html; charset="utf-8"\r\n` +
      `Content-Transfer-Encoding: base64\r\n\r\n${Buffer.from(page).toString('base64')}\r\n--b--`,
  ],
])('What web systems put into a document whole is read: %s', async (name, contents) => {
  const body = `<w:altChunk r:id="${name}"/>${p('末')}`;
  // The inserted page stands before “末”, where the body has it. The `<br>` is a single line break,
  // and only a blank line would part the passage in two.
  expect((await read(body, { [name]: contents })).map(([, text]) => text)).toEqual([
    '判决书',
    '原告 张三\n被告 李四。',
    '末',
  ]);
  // An insert that cannot be read fails the whole document, rather than leaving a gap nobody
  // notices. The string given here need only be part of the message.
  await expect(read('<w:altChunk r:id="a.rtf"/>', { 'a.rtf': '{\\rtf1}' })).rejects.toThrow(
    'DOCX 中嵌入了无法直接读取的内容',
  );
});

/*
 * Builds small documents in code, sends them through the readers and compares the text, page
 * numbers and refusals that come back. Most PDF pages are written as raw drawing operators, which
 * makePdf wraps into a file, so a case can place each word, line or picture by its coordinates.
 * The file is stored on disk, and then either readBlocks tells which pages hold text and which are
 * missing, or readPdf gives the exact text of a page. Further tests draw pages as pictures, let a
 * fake recogniser answer for scans, and check the rules for plain text and paragraphs. The
 * expected results rest on limits in the readers, such as the fewest characters of a page or the
 * share of its edges, so a change there can call for new texts here.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { makePdf, pdfText } from '../testing/make-pdf.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { parseDocument } from './parse-document.ts';
import { isNothingReadable } from './recognised-text.ts';
import { drawPdfPage, readPdf } from './pdf.ts';
import { paragraphBlocks } from './read-docx.ts';
import { lineBlocks, readBlocks } from './read-blocks.ts';

/**
 * Sixteen characters, one more than minPageCharacters asks for, so a page with this line alone is
 * not short and needs no second look for pictures.
 */
const line = '甲方应于每月第一日向乙方支付租金';

/**
 * The promise is handed back inside an object on purpose: an async function would wait for a
 * promise that it returned directly, and a refusal would then be thrown here instead of where a
 * test expects it. The ending of the name decides which reader is taken.
 */
async function readFile(name: string, contents: string | Uint8Array) {
  const path = join(await temporaryFolder(), name);
  await writeFile(path, contents);
  return { path, blocks: readBlocks(path) };
}

const jpeg = createCanvas(20, 20).toBuffer('image/jpeg');
/**
 * Every call opens and closes a text object of its own, so x and y count from the origin of the
 * page and not from the words before. Calls can therefore be joined in any order, which the cases
 * about drawing order need. The line break at the end keeps the next operator apart.
 */
const write = (text: string, x: number, y: number, font = '/F 12') =>
  `BT ${font} Tf ${x} ${y} Td ${pdfText(text)} Tj ET\n`;
/**
 * The box reaches from 776 to 794, around the baseline 780 at which the cases write their first
 * line, so a value that is filled in belongs to that line. The details are raw dictionary entries.
 */
const field = (details: string, left = 100, right = 200) =>
  `<< /Type /Annot /Subtype /Widget /Rect [${left} 776 ${right} 794] ${details} >>`;

// The first sign of page one is a radical that merely looks like the usual 方, and the text must
// hold the usual one. The empty page in the middle gives neither a block nor a missing page, yet
// it counts: the next text is labelled page 3.
test('A PDF is read line by line, also in a font that it does not bring along', async () => {
  const { blocks } = await readFile('a.pdf', makePdf([['⽅案一', line], [], ['证据二']]));
  expect(await blocks).toEqual({
    blocks: [
      { text: `方案一\n${line}`, label: '第 1 页', page: 1 },
      { text: '证据二', label: '第 3 页', page: 3 },
    ],
    missingPages: [],
  });
});

/** Letters that are none for a reader of text. */
const outline = `0 0 m ${'1 2 3 4 5 6 c '.repeat(80)}f\n`;

// All three pages have fewer than 15 characters, so each is asked whether it shows more. The first
// holds a picture, the second a path of eighty curves, and both go missing. The two stroked boxes
// of the third are too little to count as outlines, so its text stays.
test('Of a page is missing what it shows besides hardly any text', async () => {
  const pages = [
    { jpeg, width: 20, height: 20 },
    { drawing: write('3', 50, 780) + outline },
    { drawing: write('证据三', 50, 780) + '40 770 200 30 re S 30 760 220 50 re S\n' },
  ];
  expect(await (await readFile('a.pdf', makePdf(pages))).blocks).toMatchObject({
    blocks: [{ text: '证据三' }],
    missingPages: [1, 2],
  });
});

test('A scanned page is missing though a number was stamped on it, as on the pages of a bundle', async () => {
  // At height 30 the words stand on the lower edge, but outlines add nothing to the area of
  // pictures, so the check for stamped scans in the page loop doesn't catch these pages. Only the
  // comparison of pages with each other can.
  const page = (text: string) => ({ drawing: write(text, 50, 30) + outline });
  // Each text has 20 characters and so isn't short. Without digits and blanks all three read the
  // same and follow each other, so alikePages groups them, and the outlines found on one make all
  // three partial.
  const stamped = [12, 13, 14].map((number) => page(`原告证据材料 第 ${number} 页 共 86 页`));
  // It shows outlines too, but its words are long enough and no neighbour shares them, so it keeps
  // its text.
  const photograph = page('照片一：二零二五年九月三十日台面烧痕');
  // These two are alike and neighbours as well, but nothing is drawn besides their words, so
  // showMore is false for both and they stay.
  const blank = [1, 2].map((number) => ({ drawing: write(`此页留空，不作为证据使用 ${number}`, 50, 30) }));
  const { blocks } = await readFile('a.pdf', makePdf([...stamped, photograph, ...blank]));
  expect((await blocks).missingPages).toEqual([1, 2, 3]);
});

test('A scanned page is missing, though a telephone or a court put names and numbers on its edges', async () => {
  // An inline picture of a single grey pixel, stretched to 595 by the given height. Its area on
  // the page counts, not its pixels: 842 covers far more than half of the page, 90 far less.
  const picture = (height: number) => `q 595 0 0 ${height} 0 0 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q `;
  const name = 'Scanned with a telephone by somebody';
  // The first page has a large picture and words on the edge only. The second has words in the
  // middle, the third a low picture, and either is enough to keep the text. The last has three
  // lines, more than alikePages accepts, so it is found by its edges alone: 822, 50 and 30 all lie
  // within the outer 12 per cent. The words of the second and third differ because alike
  // neighbours with a picture would go missing together.
  const pages = [
    { drawing: picture(842) + write(name, 50, 30) },
    { drawing: picture(842) + write(name.replace('Scanned', 'Photograph taken'), 50, 400) },
    { drawing: picture(90) + write(name.replace('Scanned', 'Letter written'), 50, 30) },
    { drawing: picture(842) + [822, 50, 30].map((y) => write(`${name}, ${y}`, 50, y)).join('') },
  ];
  expect((await (await readFile('a.pdf', makePdf(pages))).blocks).missingPages).toEqual([1, 4]);
});

test('A page is missing whose text is none, and to be checked where a scanner has read it', async () => {
  const codes = Array.from({ length: 20 }, (_, index) => String.fromCharCode(index + 1)).join('');
  // The first two must count as garbled: control characters, and loose signs with hardly a word.
  // The row of dots in a table of contents is full of signs as well, but must pass.
  const pages = [codes, '~ ^ % 7 ] [ fi _ , : i | ; . -- = * ( ? l', '目录 ................................ 3'];
  // Windows' own numbers for quotation marks and dashes are none of them.
  pages.push('\x93the tenant\x92s rent\x94 \x96 not \x91paid\x92');
  // Mode 3 of the operator Tr draws letters that nobody sees, the way recognised words are laid
  // over a scan. It makes the page count as recognised, which adds the note to its label but
  // doesn't make it missing.
  const scanned = { drawing: `BT 3 Tr /F 12 Tf 50 780 Td ${pdfText('被告应支付货款一万二千元整。')} Tj ET` };
  const file = await readFile('a.pdf', makePdf([...pages.map((text) => [text]), scanned]));
  expect(await file.blocks).toMatchObject({
    blocks: [{ label: '第 3 页' }, { text: '“the tenant’s rent” – not ‘paid’' }, { label: '第 5 页 · OCR 待核对' }],
    missingPages: [1, 2],
  });
});

test("The sheets that part a bundle are none of its scans, though they show a firm's sign", async () => {
  // Without its number the text of both sheets is the same, and both show outlines. What saves
  // them is their place: they are pages 1 and 3, and alikePages keeps a group only if two of its
  // pages follow each other.
  const parting = (number: number) => ({
    drawing: write(`Exhibit JS${number} to the statement of J Smith`, 50, 400) + outline,
  });
  const letter = { drawing: write('Dear Sir, the rent of May has not been paid.', 50, 780) };
  const { blocks } = await readFile('a.pdf', makePdf([parting(1), letter, parting(2), letter]));
  expect((await blocks).missingPages).toEqual([]);
});

/**
 * The blanks are part of what is expected. The heads begin at 0, 10, 20 and 30, and as 3 May has
 * no debit, 15 blanks bring its 500.00 to 20, below Credit.
 */
const account = [
  'Date      Debit     Credit    Balance',
  '3 May               500.00    612.30',
  '4 May     186.00              426.30',
].join('\n');
/**
 * Columns stand 120 apart and rows 20, so Credit is at 50 + 2 × 120 = 290 and the last row at 740.
 * An empty cell draws nothing at all: the reader can tell the column of a sum only from its
 * position. Cases that add a row reuse these numbers, with 720 as the next height.
 */
const drawnAccount = [
  ['Date', 'Debit', 'Credit', 'Balance'],
  ['3 May', '', '500.00', '612.30'],
  ['4 May', '186.00', '', '426.30'],
]
  .flatMap((row, line) => row.map((cell, column) => cell && write(cell, 50 + column * 120, 780 - line * 20)))
  .join('');

// A row holds the name of the case, the exact text and the one page to read. Several pages draw
// their parts out of reading order, so a reader that merely followed the file would fail them.
test.each([
  [
    'neighbouring columns',
    'HT-2024-001 6222020200112233',
    { drawing: write('HT-2024-001', 50, 780) + write('6222020200112233', 90, 780) },
  ],
  ['sums below the heads of their columns', account, { drawing: drawnAccount }],
  // So do browsers print.
  ['the columns of a page that is drawn smaller', account, { drawing: `0.75 0 0 0.75 0 0 cm ${drawnAccount}` }],
  [
    'the columns below a watermark',
    `${account}\nFOR REFERENCE`,
    { drawing: `${drawnAccount}BT /F 50 Tf 0.7 0.7 -0.7 0.7 50 50 Tm ${pdfText('FOR REFERENCE')} Tj ET` },
  ],
  [
    'the column of a sum behind words that take two lines',
    `${account}\n5 May\nRent\n                    7.50      433.80`,
    {
      drawing:
        drawnAccount +
        write('5 May', 50, 720) +
        write('Rent', 50, 705) +
        write('7.50', 290, 720) +
        write('433.80', 410, 720),
    },
  ],
  [
    'the rows of a table whose longer cells were drawn after all others',
    ['Work      Price', 'Replace   4,200.00', 'roof', 'Paint     860.00'].join('\n'),
    {
      drawing: [
        ['Work', 50, 780],
        ['Price', 170, 780],
        ['4,200.00', 170, 760],
        ['Paint', 50, 730],
        ['860.00', 170, 730],
        ['Replace', 50, 760],
        ['roof', 50, 745],
      ]
        .map(([text, x, y]) => write(String(text), Number(x), Number(y)))
        .join(''),
    },
  ],
  [
    'lines beside the notes in their margin, which were drawn after them',
    ['Rent is due', 'each month', 'in advance.', 'Payment', 'of rent'].join('\n'),
    {
      drawing: [
        ['Rent is due', 150, 780],
        ['each month', 150, 765],
        ['in advance.', 150, 750],
        ['Payment', 50, 780],
        ['of rent', 50, 768],
      ]
        .map(([text, x, y]) => write(String(text), Number(x), Number(y)))
        .join(''),
    },
  ],
  [
    'the numbers of its lines, though they are drawn apart, one below another',
    ['1   Q. Did you sign?', '2   A. No.', '3', '4   Q. Who did?', '5   A. 7'].join('\n'),
    {
      drawing:
        [1, 2, 3, 4, 5].map((number) => write(`${number}`, 50, 780 - number * 24)).join('') +
        [...['Q. Did you sign?', 'A. No.', '', 'Q. Who did?', 'A. 7'].entries()]
          .map(([line, text]) => text && write(text, 80, 758 - line * 24))
          .join(''),
    },
  ],
  [
    'what was filled in, but not what is hidden',
    '姓名 张三 ☑                      已婚\n住址 No. 8',
    {
      drawing: write('姓名', 50, 780) + write('已婚', 250, 780) + write('住址', 50, 700),
      annotations: [
        field(`/FT /Tx /T (name) /V <feff${Buffer.from('张三', 'utf16le').swap16().toString('hex')}>`),
        field('/FT /Tx /T (secret) /F 2 /V (hidden)'),
        field('/FT /Btn /T (m) /V /Yes /AS /Yes', 235, 245),
        `<< /Type /Annot /Subtype /FreeText /Rect [100 696 200 714] /DA (/F 12 Tf) /Contents (No. 8) >>`,
      ],
    },
  ],
  [
    'what somebody remarked on it, behind its own text',
    '租金每月五千元，逾期付违约金\n✎ Lee · “租金每月”: Not agreed.\n✎ Roe: Withdrawn.',
    {
      drawing: write('租金每月五千元，逾期付违约金', 50, 780),
      annotations: [
        '<< /Type /Annot /Subtype /Highlight /Rect [50 778 100 792] /QuadPoints [50 792 100 792 50 778 100 778] /T (Lee) /Contents (Not agreed.) >>',
        '<< /Type /Annot /Subtype /Highlight /Rect [50 778 100 792] /QuadPoints [50 792 100 792 50 778 100 778] /T (Lee) >>',
        '<< /Type /Annot /Subtype /Text /Rect [50 778 60 792] /F 30 /IRT 3 0 R /T (Roe) /Contents (Withdrawn.) >>',
      ],
    },
  ],
  // Measures like these are usual; the reader takes the signs of the lower half for such as lie outside.
  [
    'vertical text',
    '租金每月五千元，逾期付违约金',
    { drawing: `0.1 0 0 0.1 0 0 cm ${write('租金每月五千元，逾期付违约金', 5000, 8000, '/V 500')}` },
  ],
])('The text of a PDF holds %s', async (_, expected, page) => {
  const {
    pages: [read],
  } = await readPdf((await readFile('a.pdf', makePdf([page]))).path);
  // Compared as a whole, since the number of blanks and the line breaks carry the columns and rows
  // that these cases are about.
  expect(read?.text).toBe(expected);
});

/**
 * The steps begin at 50, 700 and are raw text operators. Numbers within TJ are thousandths of the
 * font size and are subtracted: -80 at size 12 opens a gap of 0.96 points, while 80 would draw the
 * letters together. Tc widens every sign, Tw blanks only, Tz scales the width in per cent, and Ts
 * raises or lowers.
 */
const latin = (steps: string, font = '/L 12') => ({ drawing: `BT ${font} Tf 50 700 Td ${steps} ET` });
const rent = 'The rent of the flat is due today';

test.each([
  ['spaced letters', rent, latin(`2 Tc (${rent}) Tj`)],
  ['letters spaced one by one', 'The rent', latin('[(T)-150(h)-150(e)-400(r)-150(e)-150(n)-150(t)] TJ')],
  ['narrow blanks', rent, latin(`-2.8 Tw (${rent}) Tj`)],
  ['narrow gaps instead of blanks', rent, latin(`[(${rent.replaceAll(' ', ')-80(')})] TJ`)],
  ['gaps that kerning makes', 'AVATAR of the', latin('[(A)120(V)80(A)-30(TAR)-250(of)-250(the)] TJ')],
  // So do programs lay recognised words over a scan.
  ['narrowed words', 'The rent of the', latin('30 Tz (The) Tj 7.2 0 Td (rent) Tj 6.9 0 Td (of) Tj 4.2 0 Td (the) Tj')],
  ['slanted letters in a sum', 'rent 1,234', latin('(rent 1,2) Tj 1 0 0.25 1 86.66 700 Tm (34) Tj')],
  ['words drawn twice to be bold', rent, latin(`(${rent}) Tj 0.4 0 Td (${rent}) Tj`)],
  ['a font of drawings', 'ab c ab c', latin('[(ab)-20000(c)-30000(ab)-20000(c)] TJ', '/D 0.1')],
  ['Chinese letters spaced to fill the line', line, latin(`1.5 Tc ${pdfText(line)} Tj`, '/F 12')],
  [
    'Chinese letters set far apart, one by one',
    '民事起诉状',
    latin(Array.from('民事起诉状', (letter) => `${pdfText(letter)} Tj 18 0 Td`).join(' '), '/F 12'),
  ],
  [
    'a spaced name before a column',
    '原告张三      甲方',
    latin(`3 Tc ${pdfText('原告张三')} Tj 100 0 Td ${pdfText('甲方')} Tj`, '/F 12'),
  ],
  [
    'signs that the font lacks, drawn before their line',
    '借款人王喆称“已还清”',
    latin(
      `48 0 Td ${pdfText('喆')} Tj 24 0 Td ${pdfText('“')} Tj 48 0 Td ${pdfText('”')} Tj -120 0 Td ` +
        `[${pdfText('借款人王')}-1000${pdfText('称')}-1000${pdfText('已还清')}] TJ`,
      '/F 12',
    ),
  ],
  [
    'a raised number behind a sum',
    'rent 1,850² due',
    latin('(rent 1,850) Tj /L 7 Tf 4 Ts (2) Tj /L 12 Tf 0 Ts ( due) Tj'),
  ],
  [
    'words with a line through them, and a line of the table above',
    'within [-30-] 60 days',
    { drawing: `${latin('(within 30 60 days) Tj').drawing} 83 703.5 13 0.6 re f 40 703 400 0.6 re f` },
  ],
  [
    'a number with a line through it that touches the valid one',
    '£[-50-]40 for CO2',
    // Words are underlined part by part, also below a number that stands lower.
    {
      drawing:
        `${latin('(\\2435040 for CO) Tj /L 9 Tf -3 Ts (2) Tj').drawing} 56 704.2 12 0.6 re f ` +
        '110 698.4 4.5 0.6 re f',
    },
  ],
  [
    'a sum that was painted over to write another one',
    'rent 900 due',
    { drawing: `${latin('(rent 850 due) Tj').drawing} 1 g 73 698 19 12 re f 0 g BT /L 12 Tf 73 700 Td (900) Tj ET` },
  ],
  [
    'an answer that was painted anew',
    'rent 850 due',
    { drawing: `${latin('(rent 850 due) Tj').drawing} 1 g 73 698 19 12 re f 0 g BT /L 12 Tf 73 700 Td (850) Tj ET` },
  ],
  [
    'words below a black box or of its colour, and others that were marked with a pen',
    'paid        to      by      or him',
    {
      drawing:
        '85 698 20 12 re f ' +
        `BT /L 12 Tf 50 700 Td (paid) Tj 38 0 Td (Lee) Tj 24 0 Td (to) Tj 18 0 Td (Roe) Tj 26 0 Td (by) Tj ET` +
        ' 129 698 22 12 re f /Pen gs 1 1 0 rg 40 698 30 12 re f ' +
        '/OC /Off BDC BT /L 12 Tf 173 700 Td (Fox) Tj ET EMC 0 g BT /L 12 Tf 198 700 Td (or him) Tj ET',
    },
  ],
  [
    'words below the strips of the scan in which they were recognised, and its white ground',
    'rent 850 due',
    {
      drawing:
        `${latin('(rent 850 due) Tj').drawing} 1 g 0 0 595 842 re f ` +
        [0, 421].map((y) => `q 595 0 0 421 0 ${y} cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q`).join(' '),
    },
  ],
  [
    'words that a broad pen marks, and not those that it strikes out',
    rent,
    { drawing: `/Pen gs 1 1 0 RG 12 w 45 704 m 230 704 l S ${latin(`(${rent}) Tj`).drawing}` },
  ],
  [
    'words that somebody struck out by hand',
    `[-${rent}-]`,
    {
      ...latin(`(${rent}) Tj`),
      annotations: [
        '<< /Type /Annot /Subtype /Ink /Rect [45 698 230 712] /InkList [[49 702 90 705 140 703 220 705]] /C [1 0 0] >>',
      ],
    },
  ],
  [
    'letters set one by one in a font for vertical text',
    'Rent is due',
    latin(Array.from('Rent is due', (letter) => `${pdfText(letter)} Tj 12 0 Td`).join(' '), '/V 12'),
  ],
  [
    'a few letters that the font does not name',
    'The tenant is in di\ufffdculties since May',
    latin(`${pdfText('The tenant is in di\x01culties since May')} Tj`, '/F 12'),
  ],
  ['sums of cells that hardly part', '1,200 500', latin('80 Tz [(1,200)-90(500)] TJ')],
  ['columns of one sign', '1 2 3 4 5', latin('(1) Tj 20 0 Td (2) Tj 20 0 Td (3) Tj 20 0 Td (4) Tj 20 0 Td (5) Tj')],
])('The words of a PDF stand apart as people see them: %s', async (_, expected, page) => {
  // readPdf is asked directly because it gives the text of partial pages too. The 12 characters
  // over the strips of a scan make a short page with pictures, for which readBlocks would return
  // no block.
  const {
    pages: [read],
  } = await readPdf((await readFile('a.pdf', makePdf([page]))).path);
  expect(read?.text).toBe(expected);
});

test('A page of a table with shaded cells takes no longer for it', async () => {
  // Seventy columns by seventy rows, 8 by 12 points apart, with cells of 7 by 11, so thin gaps
  // remain between them.
  const cells = Array.from(
    { length: 4900 },
    (_, cell) => `${(cell % 70) * 8} ${Math.floor(cell / 70) * 12} 7 11 re f `,
  );
  // The places repeat after 560 letters, so each is drawn on about 179 times. Comparing every
  // letter with every cell would take 490 million steps.
  const letters = Array.from({ length: 100_000 }, (_, at) => `1 0 0 1 ${at % 560} ${(at % 70) * 12 + 2} Tm (a) Tj `);
  const page = { drawing: `0.9 g ${cells.join('')} 0 g BT /L 8 Tf ${letters.join('')} ET` };
  const { path } = await readFile('a.pdf', makePdf([page]));
  // Taken once the file is written, so building it doesn't count towards the limit.
  const start = performance.now();
  expect((await readPdf(path)).pages[0]!.text).toContain('a');
  // Each letter was compared with each cell, which took a minute and more.
  expect(performance.now() - start).toBeLessThan(20_000);
});

test('A form whose only page says which program shows it is not taken for what it says', async () => {
  const text = 'Please wait, or open this form in Adobe Reader.';
  // The entry goes into the catalog in front of one that is there already, which $& puts back.
  // Latin-1 maps each byte to one character and back, so the rest of the file survives the detour
  // through a string.
  const form = (catalog: string) =>
    Buffer.from(
      makePdf([latin(`(${text}) Tj`)])
        .toString('latin1')
        .replace('/OCProperties', `${catalog}$&`),
      'latin1',
    );
  // Three things must meet for the refusal: a dynamic form, no ordinary fields, which the empty
  // list provides, and a text that names the program. The second file has the same words without
  // the form, and is read as usual.
  const { blocks } = await readFile('a.pdf', form('/AcroForm << /Fields [] /XFA 8 0 R >> '));
  await expect(blocks).rejects.toThrow('动态表单');
  expect(await (await readFile('b.pdf', form(''))).blocks).toMatchObject({ blocks: [{ text }] });
});

// The scale is 1.5 unless the longer side would then pass 1800 pixels. For 842 points it stays at
// 1.5, and 892.5 is rounded up to 893; for 2400 it falls to 1800 / 2400 = 0.75.
test.each([
  { size: [595, 842], pixels: [893, 1263] },
  { size: [1200, 2400], pixels: [900, 1800] },
])('A page of $size points is drawn with its text in $pixels pixels', async ({ size, pixels }) => {
  const { path } = await readFile('a.pdf', makePdf([[line]], size));
  const { png, isBlank } = await drawPdfPage(path, 1);
  expect(isBlank).toBe(false);
  const image = await loadImage(Buffer.from(png));
  expect([image.width, image.height]).toEqual(pixels);
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);
  const { data } = context.getImageData(0, 0, image.width, image.height);
  // Every fourth value is the red of a pixel. Over a hundred dark ones show that letters were
  // really drawn, which the size of the picture alone wouldn't tell.
  expect(data.filter((value, index) => index % 4 === 0 && value < 128).length).toBeGreaterThan(100);
  await expect(drawPdfPage(path, 2)).rejects.toThrow('页码不存在');
});

/** A page as a scanner makes it, with a punched hole at its edge. */
function scan(text: string) {
  const canvas = createCanvas(1240, 1754);
  const context = canvas.getContext('2d');
  // Paper is not pure white on a scan. Its green is 230, and isBlank measures from the usual
  // brightness of the page, so only what is about 180 or darker counts as ink.
  context.fillStyle = '#e8e6e0';
  context.fillRect(0, 0, 1240, 1754);
  context.fillStyle = '#222';
  // The hole ends at 70 of 1240, less than 6 per cent of the width, and so lies within the 8 per
  // cent that isBlank leaves out on either side. Further in, its 1600 dark pixels would make a
  // blank back look written on.
  context.fillRect(30, 800, 40, 40);
  context.font = '30px sans-serif';
  context.fillText(text, 300, 700);
  return { jpeg: canvas.toBuffer('image/jpeg'), width: 1240, height: 1754 };
}

test('A scan with blank backs is recognised, and goes on at the page that failed', async () => {
  const { path } = await readFile('a.pdf', makePdf([scan('Received 5,000'), scan(''), scan('On 3 May'), scan('')]));
  // The first attempt uses two answers, for page 1 and for page 3, where it fails on the refusal.
  // The second asks for page 3 alone and fails on the unreadable mark, and the third gets the
  // date. Blank backs use none.
  const answers = ['收到五千元', "I'm sorry, but I can't help with that.", '【整页无法辨认】', '五月三日'];
  // A request too many, such as for page 1 again or for a blank back, would shift the answers or
  // bring this sentence into the passages, and the comparison at the end would fail.
  const recognise = async () => answers.shift() ?? 'Asked too often.';
  for (const _ of ['refused', 'unreadable'])
    await expect(parseDocument(path, 'd', recognise)).rejects.toThrow('第 3 页无法识别');
  const { anchors } = await parseDocument(path, 'd', recognise);
  expect(anchors.map(({ text, page }) => [text, page])).toEqual([
    ['收到五千元', 1],
    ['五月三日', 3],
  ]);
});

// The rows with false open like a refusal or contain the mark for unreadable words, but say
// something of their own. An apology for a late payment must stay in the case, so the opening
// words alone can't decide.
test.each([
  ['【无法辨认】', true],
  ['【整页无法辨认】。', true],
  ['[illegible]\n\n[illegible]', true],
  ["I'm sorry, but I can't help with that request.", true],
  ['I’m unable to read the text in this image.', true],
  ['I cannot transcribe this document.', true],
  ['This page is blank.', true],
  ['抱歉，我无法识别图片中的文字。', true],
  ['很抱歉，我不能协助处理这个请求。', true],
  ['图片中没有可识别的文字。', true],
  ['收到【无法辨认】元', false],
  ["I'm sorry, but I can't pay before Friday.", false],
  ['I cannot accept the deduction.', false],
  ['抱歉，我方无法在月底前付款。', false],
  ['对不起，我没法按时还钱，下周一定还。', false],
  ['此页无正文', false],
])('Of an answer “%s” nothing is a document’s text: %s', (answer, isNothing) => {
  expect(isNothingReadable(answer)).toBe(isNothing);
});

test('Paragraphs are parted by blank lines, lines keep the numbers of the file', () => {
  // Paragraphs are numbered after the empty ones are gone, and one entry can hold several: the
  // line with a single blank parts 四 from the two lines before it.
  expect(paragraphBlocks([' 一 ', '', '二\n三\n \n四'].map((text) => ({ text })))).toEqual([
    { text: '一', label: '第 1 段' },
    { text: '二\n三', label: '第 2 段' },
    { text: '四', label: '第 3 段' },
  ]);
  expect(lineBlocks(' 一\r\n\u3000\r\n三')).toEqual([
    { text: ' 一', label: '第 1 行' },
    { text: '三', label: '第 3 行' },
  ]);
});

// The large cases lie just above their limits: 251 pages, 2,000,001 characters, 200,001 lines. The
// lines hold one letter each, far below the limit for characters, so it is their count that is
// refused.
test.each([
  ['a.pdf', makePdf(Array.from({ length: 251 }, () => [line])), '至多 250 页'],
  ['a.pdf', makePdf([[line]]).subarray(0, 300), 'PDF 文件已损坏或不完整'],
  [
    'a.pdf',
    makePdf([[line]])
      .toString('latin1')
      .replace('/Root', '/Encrypt << /Filter /Adobe.PubSec /V 4 >> /ID [(a) (a)] /Root'),
    'PDF 已用证书加密',
  ],
  ['a.pdf', '<html>not a PDF</html>', 'PDF 文件已损坏或不完整'],
  ['a.docx', Buffer.from('d0cf11e0a1b11ae1', 'hex'), '设有密码或为旧版 DOC 格式'],
  ['a.docx', 'PK and nothing else', 'DOCX 文件已损坏或不完整'],
  ['a.txt', Buffer.from([0xd6, 0xd0, 0xb9, 0xfa]), '不是 UTF-8 编码'],
  ['a.txt', Buffer.from('rent', 'utf16le'), '不是 UTF-8 编码'],
  ['a.txt', '字'.repeat(2_000_001), '超过首版处理上限'],
  ['a.csv', 'a\n'.repeat(200_001), '超过首版处理上限'],
  ['a.xlsx', 'x', '暂不支持此格式'],
])('%s that cannot be read is refused in one sentence: %#', async (name, contents, message) => {
  const { blocks } = await readFile(name, contents);
  await expect(blocks).rejects.toThrow(message);
});

// With the mark the file has 2,000,001 characters, which would be refused. It passes only if the
// mark is taken off before the length is checked.
test('A text at the limit is read, without the mark at its beginning', async () => {
  const { blocks } = await readFile('a.txt', `\ufeff${'字'.repeat(2_000_000)}`);
  expect((await blocks).blocks[0]!.text).toHaveLength(2_000_000);
});

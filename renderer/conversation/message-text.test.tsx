/*
 * Draws messages into a real page and checks the markup, the clicks, the copied text and the time
 * it takes. Most tests go through one React root per test: drawing again into it with a longer
 * text is how an answer grows, since the component keeps its state between calls. The first
 * drawing is there as soon as the call returns, but the rest of a long or growing text may come
 * later, so such tests poll for the final state. One test calls drawMarkdown directly to see what
 * is kept from one drawing to the next.
 */
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { caseContextBlock } from '../../common/case-context.ts';
import { caseSourceEvent } from '../../common/links.ts';
import { copyWithoutStyles } from '../ui/copied-text.ts';
import { onThisMachine } from '../testing/busy-machine.ts';
import { drawMarkdown } from './markdown-drawing.ts';
import { MessageText } from './message-text.tsx';

let container: HTMLElement;
let root: Root;
// The container has to hang in the document: selections and innerText depend on it, and so do
// clicks that are heard further up.
beforeEach(() => {
  container = document.createElement('div');
  document.body.append(container);
  root = createRoot(container);
});
afterEach(() => {
  root.unmount();
  container.remove();
});

/**
 * Shared by all tests and not reset between them, so a test that counts or lists calls clears it
 * first.
 */
const opened = vi.fn();
/**
 * flushSync puts the drawing into the page before this returns, so a test can look at it on the
 * next line. Leaving out onOpen, or passing undefined, gives `opened`; a message without the
 * callback has to be rendered directly.
 */
const show = (text: string, onOpen: ((path: string) => void) | undefined = opened) =>
  flushSync(() => root.render(<MessageText text={text} onOpenLocalFile={onOpen} />));
const html = (text: string) => {
  show(text);
  return container.innerHTML.replace(/ (type|title|target|rel)="[^"]*"/g, '');
};

/**
 * Counts from 0 and puts no line break after the last line, so a text made this way ends in the
 * middle of a block.
 */
const lines = (count: number, line: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => line(at)).join('\n');

/**
 * Two ids, so that the same passage number can belong to different papers. This one ends in
 * capital letters and the other has none: both ways of writing have to be read as citations.
 */
const A = '0b5f3c1e-1111-4222-8333-44445555AAAA';
const B = '1c6f3c1e-1111-4222-8333-444455556666';

test('passages are numbered by their first appearance, wherever it stands', () => {
  // A-1 stands twice and is 1 both times; B-12 in the table is the second passage met, so it is 2.
  // The one inside code, the plain word and the id without a passage number are no citations and
  // stay as written.
  show(`One [[${A}-1]].\n\n- again [[${A}-1]]\n\n| a |\n|-|\n| [[${B}-12]] |\n\n\`[[${A}-9]]\` [[word]] [[${B}]]`);
  const citations = [...container.querySelectorAll<HTMLElement>('.citation')];
  expect(citations.map((citation) => citation.textContent)).toEqual(['1', '1', '2']);
  expect(container.textContent).toContain(`[[${A}-9]] [[word]] [[${B}]]`);

  const asked = vi.fn();
  // The button sends its event to the document and lets it bubble, which is why the window hears
  // it. The listener goes away after one call and can't catch the clicks of later tests.
  window.addEventListener(caseSourceEvent, (event) => asked((event as CustomEvent).detail), { once: true });
  citations[2]!.click();
  expect(asked).toHaveBeenCalledWith(`${B}-12`);
});

// Each row has a name, the text and the exact markup that html() leaves. Several rows hold signs
// that Markdown would take for emphasis, strikethrough, definitions or HTML, where a reader means
// sums, blanks, price ranges or plain words.
test.each([
  [
    'bold beside Chinese punctuation',
    '**注意：**请核对**《民法典》**第',
    '<p><strong>注意：</strong>请核对<strong>《民法典》</strong>第</p>',
  ],
  ['lines of a signature block', 'Ann Lee\n*Solicitor*', '<p>Ann Lee<br>\n<em>Solicitor</em></p>'],
  ['a sum', '£1,200*12*0.5 = £7,200，高 2*2 米，宽 3*4 米', '<p>£1,200*12*0.5 = £7,200，高 2*2 米，宽 3*4 米</p>'],
  ['lines to write on', '签名：____日期：____', '<p>签名：____日期：____</p>'],
  ['a range of prices', '租金100~200元，押金300~400元', '<p>租金100~200元，押金300~400元</p>'],
  [
    'bare addresses in a Chinese sentence',
    '见https://a.b/c，以及https://d.e。',
    '<p>见<a href="https://a.b/c">https://a.b/c</a>，以及<a href="https://d.e">https://d.e</a>。</p>',
  ],
  ['an amount written backwards', '付\u202e000,61元&#x202e;。', '<p>付000,61元。</p>'],
  ['markup in a line', 'for <name> <b>x</b>', '<p>for &lt;name&gt; &lt;b&gt;x&lt;/b&gt;</p>'],
  ['markup of its own', '<script>\nalert(1)\n</script>', '<p>&lt;script&gt;<br>\nalert(1)<br>\n&lt;/script&gt;</p>'],
  [
    'an address that is a program',
    '[x](javascript:alert(1)) [y](JaVaScript&colon;alert(1))',
    '<p><span>x</span> <span>y</span></p>',
  ],
  [
    'lines that Markdown takes for addresses and notes',
    '[证据1]: 租赁合同\n[证据2]: a.docx\n\n[^1]: 见第**3**条',
    '<p>[证据1]: 租赁合同</p>\n<p>[证据2]: a.docx</p>\n<p>[^1]: 见第<strong>3</strong>条</p>',
  ],
  ['a picture from the web', '![plan](https://a.b/p.png)', '<p><a href="https://a.b/p.png">plan</a></p>'],
])('%s', (_, text, expected) => {
  expect(html(text)).toBe(expected);
});

// A reference is turned into the path on disk: percent signs are decoded, and #L3 or :12 at the
// end is dropped. A fence without a language may name a file, but one marked as text has a class
// and stays code. The plain word, the web address in code and the link to no file don't open
// either.
test('files that a message names open with their real path', () => {
  show(
    [
      '[lease](docs/%E5%90%88%E5%90%8C.docx#L3) [a](<docs/合同 二.docx>) `notes/a.md:12` `word` `https://a.b/c.md`',
      '[b](C:\\案件\\a.docx) [c](Letters/Notice 14 April (1).txt) [d](no file at all)',
      '```\nnotes/b.md\n```',
      '```text\nnotes/c.md\n```',
      `[the *new* lease](corvelane-file:${A}:${B})`,
    ].join('\n\n'),
  );
  opened.mockClear();
  for (const link of container.querySelectorAll<HTMLElement>('.file-link')) link.click();
  // Each call is a list of its arguments, so flat() gives the paths in the order of the links, and
  // a second argument would show up as well.
  expect(opened.mock.calls.flat()).toEqual([
    'docs/合同.docx',
    'docs/合同 二.docx',
    'notes/a.md',
    'C:\\案件\\a.docx',
    'Letters/Notice 14 April (1).txt',
    'notes/b.md',
  ]);
  // The name is gathered from the words inside the link, emphasised ones too.
  expect(container.querySelector('.file-card strong')!.textContent).toBe('the new lease');
});

// Cards are for paragraphs that hold nothing but files and the signs between them, as in the
// second one here. In a sentence or a cell the file is a button in the line, and it gets the same
// link when clicked.
test('a file that a sentence or a table names stands in its line; alone it is a card', () => {
  const link = (name: string) => `[${name}](corvelane-file:${A}:${B})`;
  show(
    `第一阶段已完成：${link('证据清单.docx')}列出十项。\n\n${link('起诉状.docx')}、${link('合同.docx')}\n\n| 文书 |\n|---|\n| ${link('信.docx')} |`,
  );
  const [sentence, files] = container.querySelectorAll('p');
  expect(sentence!.textContent).toBe('第一阶段已完成：证据清单.docx列出十项。');
  expect(sentence!.querySelector('.file-card')).toBeNull();
  expect(files!.querySelectorAll('.file-card')).toHaveLength(2);
  expect(container.querySelector('td .file-card')).toBeNull();
  expect(container.querySelector('td button')!.textContent).toBe('信.docx');
  opened.mockClear();
  sentence!.querySelector('button')!.click();
  expect(opened).toHaveBeenCalledWith(`corvelane-file:${A}:${B}`);
});

// The half-written second citation must not flash up as brackets or as part of an id. Once its end
// arrives it becomes 2, and the words before it stay as they were.
test('an answer that was cut off inside a citation shows nothing of it', async () => {
  show(`已付款。[[${A}-7]] 到期`);
  show(`已付款。[[${A}-7]] 到期[[${B}-4`);
  await vi.waitFor(() => expect(container.textContent).toBe('已付款。1 到期'), 15_000);
  show(`已付款。[[${A}-7]] 到期[[${B}-42]]`);
  await vi.waitFor(() => expect(container.textContent).toBe('已付款。1 到期2'), 15_000);
});

// The signs right behind a file are drawn in one element with it, so that no line can begin with a
// comma or a full stop. A closing bracket goes along, the opening one doesn't. The last file has
// nothing behind it, which leaves three ends for four files.
test('a full stop stays with the file that a sentence names', () => {
  const letter = `[Letter.docx](corvelane-file:${A}:${B})`;
  show(`See ${letter}, the lease ${letter}. It says (${letter}).[[${A}-1]] And ${letter}`);
  const ends = [...container.querySelectorAll('.citation-end')];
  expect(ends.map((end) => end.textContent)).toEqual(['Letter.docx,', 'Letter.docx.', 'Letter.docx).']);
  expect(container.textContent).toBe('See Letter.docx, the lease Letter.docx. It says (Letter.docx).1 And Letter.docx');
});

test('a prompt shows what it is about below its text', () => {
  const context = caseContextBlock({ files: [{ fileId: A, versionId: B, name: 'Lease.docx' }], quote: 'One *line*.' });
  show(`Ask${context}`);
  expect(container.querySelector('.file-card strong')!.textContent).toBe('Lease.docx');
  expect(container.querySelector('blockquote')!.textContent).toBe('One *line*.');
  // Rendered directly, as show() would fill in a callback. Without one the file is a bare name,
  // and a prompt that is only context still shows it and its quote.
  flushSync(() => root.render(<MessageText text={context} />));
  expect(container.textContent).toBe('Lease.docxOne *line*.');
});

// Nothing typed may be read as Markdown: the asterisks stay, and "2024." at the start of a line
// begins no list. Only the web address and the files after an @ become links. The address ends
// before the Chinese full stop, a file name may have spaces in it, and the mail address is no
// file.
test('a prompt reads as it was typed; what it names can be opened', () => {
  const typed =
    '￥5,000*3个月*2人\n2024. 3月签订 https://a.b/c。见@Letters/Notice 14 April.txt 和 ann@firm.com、@合同.docx';
  flushSync(() => root.render(<MessageText isPrompt text={typed} onOpenLocalFile={opened} />));
  expect(container.textContent).toBe(typed);
  expect(container.querySelector('a')!.href).toBe('https://a.b/c');
  const files = [...container.querySelectorAll('.file-link')].map((link) => link.textContent);
  expect(files).toEqual(['Letters/Notice 14 April.txt', '合同.docx']);
});

test('a question of many pages is copied as it was typed', () => {
  // Every third line is empty, the first among them, and the others hold an address. So line
  // breaks, blank lines and links all have to come through the copying unchanged.
  const typed = lines(900, (at) => (at % 3 ? `${at} see https://a.b/${at}` : ''));
  flushSync(() => root.render(<MessageText isPrompt text={`a${typed}`} />));
  expect(container.textContent).toBe(`a${typed}`);
  getSelection()!.selectAllChildren(container);
  const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true });
  // The handler is called with a made-up event, whose own DataTransfer is read afterwards. The
  // real clipboard isn't touched.
  copyWithoutStyles(event);
  expect(event.clipboardData!.getData('text/plain')).toBe(`a${typed}`);
});

// The dark wrapper and the Fork button stand for the page around an answer. Neither may get into
// the copy. The citation becomes [1], so that it can't be taken for a number of the text, and the
// item written as 5 keeps its number although it is the second.
test('a copied answer is a document: no styles, no words of buttons', () => {
  flushSync(() =>
    root.render(
      <div className="dark" style={{ color: 'white' }}>
        <MessageText text={`One [[${A}-1]].\nTwo **bold**\n\n1. a\n5. b\n\n| x | y |\n|-|-|\n| 1 | 2 |`} />
        <button type="button">Fork</button>
      </div>,
    ),
  );
  getSelection()!.selectAllChildren(container);
  const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true });
  copyWithoutStyles(event);
  const html = event.clipboardData!.getData('text/html').replaceAll('\n', '');
  expect(html).toMatch(
    /^<p>One \[1\]\.<br>Two <strong>bold<\/strong><\/p><ol><li>a<\/li><li value="5">b<\/li>.*<table border="1">/,
  );
  expect(html).not.toMatch(/style|class|Fork/);
  expect(event.clipboardData!.getData('text/plain').trim()).toBe('One [1].\nTwo bold\n\n1. a\n5. b\nx\ty\n1\t2');
});

test('points and rows of an answer are copied with their numbers, ticks and columns', () => {
  show(
    '1. a\n2. b\n\n   more\n3. c[^1]\n4. d\n\n- [x] served\n- [ ] filed\n\n| x | y |\n|-|-|\n| 1 | 2 |\n| 3 | 4 |\n\n[^1]: Note',
  );
  // Selects from the start of one element to the end of another, as a reader does who drags across
  // part of an answer. Line breaks are dropped from the markup, and runs of them become one in the
  // text, so only order and content are compared.
  const copied = (first: Node, last: Node) => {
    getSelection()!.setBaseAndExtent(first, 0, last, last.childNodes.length);
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), cancelable: true });
    copyWithoutStyles(event);
    const [html, text] = ['text/html', 'text/plain'].map((type) => event.clipboardData!.getData(type));
    return [html!.replaceAll('\n', ''), text!.trim().replaceAll(/\n+/g, '\n')];
  };
  // Items 0 to 3 are the numbered ones, 4 and 5 those with ticks, and 6 is the footnote. A
  // selection that starts at the second item has to carry value="2", or the copy would count from
  // 1 again.
  const items = container.querySelectorAll('li');
  expect(copied(items[1]!, items[2]!)).toEqual([
    '<ol><li value="2"><p>b</p><p>more</p></li><li value="3"><p>c<sup><a>1</a></sup></p></li></ol>',
    '2. b\nmore\n3. c¹',
  ]);
  expect(copied(items[4]!, items[5]!)[1]).toBe('• ☑ served\n• ☐ filed');
  expect(copied(items[6]!, items[6]!)[1]).toBe('Note');
  const rows = container.querySelectorAll('tr');
  // Rows 1 and 2 are those below the header. Though the selection starts inside the table, the
  // copy has a table around them.
  expect(copied(rows[1]!, rows[2]!)).toEqual([
    '<table border="1"><tbody><tr><td>1</td><td>2</td></tr><tr><td>3</td><td>4</td></tr></tbody></table>',
    '1\t2\n3\t4',
  ]);
});

// Draws the answer at once to have a model, empties the message, then lets it grow by one
// character at a time. The text puts a rule, a loose list, a lazy quotation, code with a blank
// line and a table behind each other, each of which can look like something else while half of it
// is there.
test('an answer that grows ends up as if it had come at once, and keeps its finished parts', async () => {
  const answer = `# Title\ntext\n***\n\n1. one\n2. two\n\n   more [[${A}-1]]\n\n> quote\nlazy\n\n\`\`\`\ncode\n\n# no title\n\`\`\`\n\nlast [[${B}-2]] [[${A}-1]]\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\nend`;
  show(answer);
  const whole = container.innerHTML;
  show('');
  let first: Element | null = null;
  for (let length = 1; length <= answer.length; length++) {
    show(answer.slice(0, length));
    // At 60 characters the title is long finished and the first citation is still being written.
    // At the end the same element must stand there, not just an equal one.
    if (length === 60) first = container.firstElementChild;
  }
  // On a busy machine the last words wait for a moment.
  await vi.waitFor(() => expect(container.innerHTML).toBe(whole), 15_000);
  expect(container.firstElementChild).toBe(first);
});

test('bold words are bold while they are written, and no sign of a table is seen before it is one', async () => {
  const answer =
    '**沐泽尚欠 902,000 元**，已经**全部**到期：\n\n- **先发**律师函\n\n| 日期 | **事实** |\n|---|---|\n| 1 月 | **送到** |';
  // Collects what a reader would see after each character, so that an asterisk or a bar that shows
  // up only once is found too.
  const seen = new Set<string>();
  for (let length = 1; length <= answer.length; length++) {
    show(answer.slice(0, length));
    seen.add(container.innerText);
  }
  expect([...seen].filter((text) => /[*|]/.test(text))).toEqual([]);
  expect(container.querySelector('p > strong')?.textContent).toBe('沐泽尚欠 902,000 元');
  // Emptied first, so that the open bold words begin a new text. They are bold at first; when
  // nothing follows for a while the block no longer counts as growing, and the asterisks come
  // back.
  show('');
  show('**注意');
  expect(container.querySelector('strong')?.textContent).toBe('注意');
  // Nobody ends it.
  await expect.poll(() => container.innerText).toBe('**注意');
});

// The class is-growing belongs to a table only while it is the last block. Without a table the
// answer is undefined, with one it is true, and as soon as a note follows it is false, also when
// the definition of that note makes the whole message be read again.
test('only the columns of the table that is being written are held still', async () => {
  const table = '| a | b |\n|-|-|\n| 1 | 2 |\n\n';
  /** A message that took long to draw goes on a moment later. */
  const expectHeld = (text: string, isHeld: boolean | undefined) => {
    show(text);
    const held = () => container.querySelector('.prose-table')?.classList.contains('is-growing');
    return expect.poll(held).toBe(isHeld);
  };
  await expectHeld('', undefined);
  await expectHeld(table, true);
  await expectHeld(`${table}Note[^1]`, false);
  // The definition may change all that stands before it.
  await expectHeld(`${table}Note[^1]\n\n[^1]: The lease.`, false);
});

/** What is drawn, whichever came first, a box to be ticked or the item's number. */
const drawn = ({ innerHTML }: Element) =>
  innerHTML.replaceAll(/message-\d+-/g, '').replaceAll(/<li( value="\d+")( class="[^"]*")/g, '<li$2$1');

// Each answer grows twice, by 1 and by 4 characters a step, so that the cuts fall in different
// places, such as between \r and \n or inside a fence.
test('oddly written answers end up the same, however they are cut into pieces', async () => {
  const answers = [
    'text\n***bold***\n\nTitle\n==\n\n#\n#no title\n# title #',
    '1. one\n\n2. two\n\n   more\n\n3) other\n\n3\n\n- a\n- b\n\n-\n\n-- c\n\n+ d\n\n    code',
    '> quote\nlazy\n\n> other\n> - a\n>\n>   b\n\n    code\n\n    more\n\n\ttab',
    '```js\na\n\n# b\n```\nafter\n~~~\n```\n~~~\n\n``` never ends\n\n**a**',
    'a | b\n--|--\n1 | `|`\n\n| a |\n|-|\ntext\n\n|not|\n\n|a table|',
    '<div>\n*a*\n\n*b*\n</div>\n\n<!-- a\n\nb -->\n\nfor <name>\n<b>x</b>',
    `**注意：**请核对**《民法典》**第[[${A}-1]]，\r\n见https://a.b/c。\r\n\r\n\r\n[[${B}-2]] [合同](a (1).docx) [[${A}-1]] [[`,
    'a\\\n\\# b  \n&amp; &nbsp; ~~c~~ 100~200 *d\n\ne* __f__ _g\n***\n- - a\n  - b\n- [ ] c\n\n  [x]',
    'see [lease][1] and [^a]\n\n- item\n\n[1]: https://a.b/c\n\n[^a]: The *note*\n\nend [lease][1]',
  ];
  const draw = (texts: readonly string[]) =>
    flushSync(() =>
      root.render(
        texts.map((text, index) => (
          <div key={index}>
            <MessageText text={text} />
          </div>
        )),
      ),
    );
  const pieces = [1, 4];
  const longest = Math.max(...answers.map(({ length }) => length));
  // The copies that grow faster reach their end early and are then drawn again with the same text,
  // which must change nothing.
  for (let step = 0; step <= longest; step++) {
    draw(pieces.flatMap((length) => answers.map((answer) => answer.slice(0, step * length))));
  }
  // The fresh copies are added at the end. Keys are positions, so the growing ones keep their
  // state, and the last ones are drawn whole and serve as the model for both groups.
  draw([...pieces.flatMap(() => answers), ...answers]);
  const shown = () => [...container.children].map(drawn);
  await vi.waitFor(() => {
    const whole = shown().slice(-answers.length);
    expect(shown()).toEqual([...pieces.flatMap(() => whole), ...whole]);
  }, 15_000);
});

test.each([
  ['a list', `${lines(300, (at) => `- item **${at}** [[${at % 2 ? A : B}-${at % 7}]]`)}\n\nend [[${A}-99]]`, 'li'],
  ['a numbered list behind words', `so:\n${lines(300, (at) => `${at + 1}. [ ] one\n   two`)}\n* other`, 'li'],
  ['a list whose last items stand apart', `${lines(300, (at) => ` - item ${at}\n   - *sub*`)}\n\n - last\nlazy`, 'li'],
  ['items apart', lines(200, (at) => `* item ${at}\n\n  more\n`), 'li'],
  [
    'a table',
    `text\n\n| a | b |\n|--:|---|\n${lines(300, (at) => `| ${at} | [[${A}-${at}]] |`)}\nno | pipe\n\nend`,
    'tr',
  ],
  ['code', `a\n  \`\`\`js\n${lines(400, (at) => `${at % 5 ? `  line ${at}` : ''}`)}\n\n  \`\`\`\n**end**`, 'code'],
  ['code that never ends', `~~~\n${lines(500, (at) => `# line ${at}`)}\n\n`, 'code'],
  [
    'a paragraph',
    `${Array.from({ length: 400 }, (_, at) => `第${at}条：**甲方** [[${A}-${at % 9}]] pays. Then a_b. It ends;`).join(' ')}\n\nend`,
    'strong',
  ],
])('%s of many pages grows as it would be drawn whole, and its beginning stays', async (_, answer, inside) => {
  // Three copies grow side by side: in small steps, in large ones, and at once, as Infinity gives
  // the whole text from the first drawing on.
  const pieces = [97, 1300, Infinity];
  const draw = (step: number) =>
    flushSync(() =>
      root.render(
        pieces.map((length) => (
          <div key={length}>
            <MessageText text={answer.slice(0, step * length || 0)} />
          </div>
        )),
      ),
    );
  const firsts = () => [...container.children].map((message) => message.querySelector(inside));
  // Fifteen steps give the slowest copy 1,455 characters, enough to have the first element that is
  // looked for at the end.
  draw(15);
  const before = firsts();
  // One step more than the length divided by 97, so that the slowest copy gets its last characters
  // too.
  for (let step = 16; step <= answer.length / 97 + 1; step++) draw(step);
  const shown = () => [...container.children].map(drawn);
  // A set of one means that all three copies have the same markup.
  await vi.waitFor(() => expect(new Set(shown()).size).toBe(1), 15_000);
  expect(firsts()).toEqual(before);
  expect(container.textContent).not.toContain('**');
});

// Works on drawMarkdown without React, passing the earlier drawing in with the longer text. Less
// than 100 characters at the end may be left open to be read again, and what stands before them
// has to be the very same object, not a copy.
test.each([
  ['list', lines(200, (at) => `- item ${at} is **paid**`)],
  ['table', `| a | b |\n|---|---|\n${lines(200, (at) => `| ${at} | is *paid* |`)}`],
  ['code', `\`\`\`\n${lines(200, (at) => `line ${at} of the code`)}`],
  ['paragraph', Array.from({ length: 300 }, (_, at) => `Sentence ${at} is **short**.`).join(' And ')],
])('another word in a long %s leaves all but its end as it was drawn', (_, text) => {
  const drawn = drawMarkdown(undefined, text);
  const grown = drawMarkdown(drawn, `${text} more`);
  expect(text.length - drawn.begun!.restStart).toBeLessThan(100);
  expect(grown.begun).toBe(drawn.begun);
});

test('link definitions and footnotes reach the whole message and no other', () => {
  show('[lease][1] and note[^a]\n\n[1]: https://a.b/c\n\n[^a]: The note');
  expect(container.querySelector('a[href="https://a.b/c"]')!.textContent).toBe('lease');
  const reference = container.querySelector<HTMLAnchorElement>('sup a')!;
  expect(container.querySelector(reference.hash)!.textContent).toContain('The note');
  // The number in front belongs to one message. Without it, notes with the same name in two
  // messages would share an id, and a click could lead into the wrong one.
  expect(reference.hash).toMatch(/^#message-\d+-/);
});

// Texts that nest deeply, never close or are just huge. The time is that of the first drawing,
// which show() waits for. It is taken before onThisMachine is asked for the limit, so that call
// doesn't count.
test.each([
  ['lists inside each other', '- '.repeat(5000)],
  ['quotations inside each other', `${'>'.repeat(20_000)}a`],
  ['an open fence', `\`\`\`\n${'a line of code\n'.repeat(60_000)}`],
  ['a table of 10,000 rows', `|a|b|\n|-|-|\n${'|1|2|\n'.repeat(10_000)}`],
  ['links that never close', '[a]('.repeat(5000)],
  ['one word of a megabyte', 'x'.repeat(1_000_000)],
  ['an answer of a megabyte', 'A paragraph with **bold** words and a [link](https://a.b).\n\n'.repeat(17_000)],
])('%s: the page goes on and the text stays readable', async (_, text) => {
  const start = performance.now();
  show(text);
  // What goes on and on takes minutes.
  expect(performance.now() - start).toBeLessThan(await onThisMachine(15_000));
  expect(container.textContent.length).toBeGreaterThan(0);
});

test('code of 5,000 lines is code, and what follows it is read', async () => {
  show(`\`\`\`js\n${lines(5000, (at) => `const value${at} = compute(${at}, 'a text');`)}\n\`\`\`\n\nThe **end**.`);
  // The bold word stands behind the fence, so once it is there the code has been read to its end
  // and closed.
  await vi.waitFor(() => expect(container.querySelector('strong')?.textContent).toBe('end'), 18_000);
  // Exactly 5,000, as the line break before the closing fence is not part of what is shown.
  expect(container.querySelector('pre')!.textContent.split('\n')).toHaveLength(5000);
});

test('a long message is drawn to its end, piece by piece', async () => {
  // Four pieces.
  show('A **paragraph**.\n\n'.repeat(3000));
  // Right after the call only the beginning may be there. Finding all 3,000 would mean that the
  // page had stood still for the whole text.
  expect(container.querySelectorAll('strong').length).toBeLessThan(1000);
  await vi.waitFor(() => expect(container.querySelectorAll('strong')).toHaveLength(3000), 18_000);
});

/*
 * Runs the native tools by name against real files in one temporary folder, and checks both their
 * answers and what is left on disk. The folder and the record of known texts are shared by the
 * tests, so what one test leaves there the later ones can see; most keep to names or subfolders of
 * their own. Helpers write a file past the tools, call a tool with a made-up context, and join the
 * text of its answer.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { onThisMachine } from '../../../tests/support/busy-machine.ts';
import { KnownTexts } from './known-texts.ts';
import { nativeTools } from './native-tools.ts';
import { readingWork } from '../reading-work.ts';
import { encodeText } from '../text-encoding.ts';
import type { NativeContext, NativeToolResult } from './tool.ts';

let cwd = '';
beforeAll(() => {
  // The real path, because the temporary folder may itself be reached by a link, while the tests
  // compare it with what "pwd" and refusals print.
  cwd = realpathSync(mkdtempSync(join(tmpdir(), 'corvelane-tools-')));
});
afterAll(() => rmSync(cwd, { recursive: true, force: true }));

/**
 * One for all calls, since write depends on what earlier calls of read and edit have seen.
 */
const knownTexts = new KnownTexts();

/**
 * Calls a tool as a session would. Unless a test gives a signal of its own, the call is never
 * aborted. The key file is not created here, so no search result is dropped on its account.
 */
function run(name: string, params: object, signal = new AbortController().signal): Promise<NativeToolResult> {
  const tool = nativeTools.find((other) => other.name === name);
  if (!tool) throw new Error(name);
  return tool.execute('call', params, signal, () => {}, {
    cwd,
    keyFile: join(cwd, 'home/auth.json'),
    knownTexts,
    reading: readingWork,
    getContextUsage: () => undefined,
    isTrusted: () => true,
  } as unknown as NativeContext);
}

const text = async (name: string, params: object) =>
  (await run(name, params)).content.map((part) => part.text).join('');

/**
 * Writes directly, without the tools knowing. That is also how a test plays somebody else who
 * changes a file between two calls.
 */
function put(path: string, content: string | Buffer): string {
  const file = join(cwd, path);
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, content);
  return file;
}

test('read: parts of a long file, a line without end, pictures, and what is no text', async () => {
  // Windows line ends in the file, plain ones in the answer: the expected text below has only
  // "\n".
  put('long.txt', Array.from({ length: 5000 }, (_, index) => `Line ${index + 1}`).join('\r\n'));
  expect(await text('read', { path: 'long.txt' })).toMatch(
    /^Line 1\nLine 2\n[\s\S]*Line 2000\n\n\[Lines 1 to 2000 of 5000\. Read on with offset 2001\.\]$/,
  );
  // The quotes belong to the path as a model might write it; resolvePath takes them off.
  expect(await text('read', { path: '"long.txt"', offset: 4999 })).toBe(
    'Line 4999\nLine 5000\n\n[Lines 4999 to 5000 of 5000.]',
  );
  await expect(run('read', { path: 'long.txt', offset: 5001 })).rejects.toThrow('has only 5000 lines');
  // One line of 90,000 characters, 270,000 bytes in UTF-8, is too much for one answer. Each part
  // names the column at which the next one begins.
  const judgment = '判'.repeat(90_000);
  put('one-line.txt', judgment);
  const first = await text('read', { path: 'one-line.txt' });
  const column = Number(/column (\d+)/.exec(first)?.[1]);
  const second = await text('read', { path: 'one-line.txt', offset: 1, column });
  const third = await text('read', {
    path: 'one-line.txt',
    offset: 1,
    column: Number(/column (\d+)/.exec(second)?.[1]),
  });
  // The exact count shows that no character is lost or given twice where the parts meet.
  expect([first, second, third].join('').match(/判/g)).toHaveLength(90_000);
  put('scan.png', Buffer.from([137, 80, 78, 71]));
  expect((await run('read', { path: 'scan.png' })).pictures).toEqual([{ data: 'iVBORw==', mimeType: 'image/png' }]);
  put('contract.PDF', '%PDF');
  put('ledger.xlsx', 'PK');
  put('fax.tif', 'II*');
  // A zero byte near the start marks it as no text.
  put('data.bin', Buffer.from([1, 0, 2]));
  put('empty.txt', '');
  expect(await text('read', { path: 'empty.txt' })).toBe('[The file is empty.]');
  // Each kind of file gets its own advice, so the model knows which tool to turn to. The expected
  // strings are parts of the messages.
  for (const [path, problem] of [
    ['contract.PDF', "contract.PDF is a PDF, which can't be read as plain text. The case tools"],
    ['ledger.xlsx', 'The case tools have no text of it either. Extract it with bash'],
    ['fax.tif', 'Make a PNG copy with bash'],
    ['data.bin', 'data.bin is no text file'],
    ['missing.txt', 'missing.txt does not exist. Use find or ls'],
    ['.', '. is a folder. Use ls'],
  ] as const) {
    await expect(run('read', { path })).rejects.toThrow(problem);
  }
});

test.each([
  ['utf-8', '\n'],
  ['utf-8-bom', '\r\n'],
  ['utf-16le', '\r\n'],
  ['gb18030', '\r\n'],
] as const)('edit and write keep %s and its line ends', async (encoding, lineEnd) => {
  // The character "𠮷" lies beyond U+FFFF: it takes two units in UTF-16 and four bytes in GB18030,
  // where a simple conversion would break it. The empty last item gives the text a final line end.
  const before = ['第一条 甲方应于2024年付款。', '第二条 “乙方”交付𠮷。', ''].join(lineEnd);
  const file = put('合同.txt', encodeText(before, encoding));
  // Rights other than the usual ones, to see that edit keeps them.
  chmodSync(file, 0o640);
  expect(await text('read', { path: '合同.txt' })).toBe('第一条 甲方应于2024年付款。\n第二条 “乙方”交付𠮷。');
  // The old text has straight quotes where the file has curly ones, and must be found all the
  // same. The "\n" in the new text has to become the line end of the file.
  const result = await run('edit', { path: '合同.txt', old_text: '第二条 "乙方"交付', new_text: '第二条\n“丙方”交付' });
  const after = ['第一条 甲方应于2024年付款。', '第二条', '“丙方”交付𠮷。', ''].join(lineEnd);
  // Compared as bytes, so a lost mark or a changed line end would show.
  expect(readFileSync(file).equals(encodeText(after, encoding))).toBe(true);
  expect(statSync(file).mode & 0o777).toBe(0o640);
  expect(result).toEqual({
    content: [{ type: 'text', text: 'Changed 合同.txt at line 2.' }],
    details: {
      diff: '--- 合同.txt\n+++ 合同.txt\n@@ -1,2 +1,3 @@\n 第一条 甲方应于2024年付款。\n-第二条 “乙方”交付𠮷。\n+第二条\n+“丙方”交付𠮷。\n',
    },
  });
  // The plain "\n" is written with the line end that the file had before, and in its encoding.
  await run('write', { path: '合同.txt', content: '新\n' });
  expect(readFileSync(file).equals(encodeText(`新${lineEnd}`, encoding))).toBe(true);
});

test('a text from a Western computer, one that was cut off, and one with both kinds of line ends', async () => {
  const letter = '“The tenant’s deposit is £500” – see § 5, José.';
  const file = put('letter.txt', encodeText(letter, 'windows-1252'));
  expect(await text('read', { path: 'letter.txt' })).toBe(letter);
  // The euro sign exists in windows-1252, so the file stays in that encoding.
  await run('edit', { path: 'letter.txt', old_text: '£500', new_text: '€600' });
  expect(readFileSync(file).equals(encodeText(letter.replace('£500', '€600'), 'windows-1252'))).toBe(true);
  // Chinese characters have no place in windows-1252, so the whole file is expected in UTF-8 from
  // here on.
  await run('edit', { path: 'letter.txt', old_text: 'José', new_text: '李某' });
  expect(readFileSync(file, 'utf8')).toBe(letter.replace('£500', '€600').replace('José', '李某'));

  // Three lines: one in UTF-8, one in GB18030, and one in UTF-8 that stops after 5 of its 6 bytes,
  // in the middle of the second character.
  const log = Buffer.concat([
    Buffer.from('租金争议\n'),
    encodeText('违约金\n', 'gb18030'),
    Buffer.from('解除').subarray(0, 5),
  ]);
  const cut = put('log.txt', log);
  // Each line is read in its own encoding, and the half character appears as U+FFFD.
  expect(await text('read', { path: 'log.txt' })).toBe('租金争议\n违约金\n解\uFFFD');
  // Writing the text back could not restore the cut bytes, so edit must refuse and leave the file
  // as it was.
  await expect(run('edit', { path: 'log.txt', old_text: '租金', new_text: '' })).rejects.toThrow(
    'which a change would destroy',
  );
  expect(readFileSync(cut).equals(log)).toBe(true);

  // The replaced lines keep their "\r\n" and the untouched ones their "\n": line ends are not made
  // uniform.
  const mixed = put('mixed.txt', 'one\r\ntwo\r\nthree\nfour\n');
  await run('edit', { path: 'mixed.txt', old_text: 'one\ntwo', new_text: '1\n2' });
  expect(readFileSync(mixed, 'utf8')).toBe('1\r\n2\r\nthree\nfour\n');
});

test('edit says what is wrong and changes nothing', async () => {
  const file = put('terms.md', 'a\nb\na\n');
  // Not found, found twice without replace_all, and no change at all. The second names the lines,
  // so that the model can give more text around the right one.
  for (const [params, problem] of [
    [{ old_text: 'c', new_text: 'd' }, 'terms.md: old_text was not found'],
    [{ old_text: 'a', new_text: 'd' }, 'stands there 2 times (lines 1, 3)'],
    [{ old_text: 'a', new_text: 'a' }, 'are the same'],
  ] as const) {
    await expect(run('edit', { path: 'terms.md', ...params })).rejects.toThrow(problem);
  }
  expect(readFileSync(file, 'utf8')).toBe('a\nb\na\n');
  // In a JavaScript replacement string "$&" means the matched text. Here it must arrive as the two
  // characters it is.
  expect(await text('edit', { path: 'terms.md', old_text: 'a', new_text: '$&', replace_all: true })).toBe(
    'Changed terms.md at 2 places (lines 1, 3).',
  );
  expect(readFileSync(file, 'utf8')).toBe('$&\nb\n$&\n');
  await expect(run('write', { path: 'claim.docx', content: 'x' })).rejects.toThrow('save_result makes a document');
  expect(existsSync(join(cwd, 'claim.docx'))).toBe(false);
});

test('write puts nothing in place of words that the agent has not seen', async () => {
  const file = put('notes.md', 'Ask for the deposit.\r\n');
  const write = () => run('write', { path: 'notes.md', content: 'Ask for the deposit.\nAsk for the keys.\n' });
  // Nothing has read the file yet, so it may not be overwritten.
  await expect(write()).rejects.toThrow('Read it with "read"');
  await run('read', { path: 'notes.md' });
  // Stands for another person who adds a line after the agent has read the file.
  put('notes.md', 'Ask for the deposit.\r\nNever mention the offer.\r\n');
  // Succeeds because its old text still fits, but it must not count as having seen the added line:
  // the write after it is refused.
  await run('edit', { path: 'notes.md', old_text: 'deposit', new_text: 'deposit of £500' });
  await expect(write()).rejects.toThrow('somebody has changed');
  expect(readFileSync(file, 'utf8')).toBe('Ask for the deposit of £500.\r\nNever mention the offer.\r\n');
  await run('read', { path: 'notes.md' });
  await write();
  // The agent's own change to a text it knows keeps that text known, so the last write needs no
  // new read.
  await run('edit', { path: 'notes.md', old_text: 'keys', new_text: 'key' });
  await write();
});

test("a link that came with the folder leads no tool into another client's papers", async () => {
  const other = realpathSync(mkdtempSync(join(tmpdir(), 'corvelane-other-client-')));
  writeFileSync(join(other, 'lease.txt'), 'Rent: 2000');
  // One link to a folder and one to a file, both inside the project and both leading out of it.
  symlinkSync(other, join(cwd, 'exhibits'));
  symlinkSync(join(other, 'lease.txt'), join(cwd, 'lease.txt'));
  // The message has to name the real target, not just refuse.
  const refusal = (place: string) => expect.objectContaining({ message: expect.stringContaining(`to ${place}.`) });
  // By the linked file, through the linked folder, and as a whole path: the three forms must end
  // alike.
  for (const path of ['lease.txt', 'exhibits/lease.txt', join(cwd, 'exhibits/lease.txt')]) {
    const file = join(other, 'lease.txt');
    await expect(run('read', { path })).rejects.toEqual(refusal(file));
    await expect(run('edit', { path, old_text: '2000', new_text: '1' })).rejects.toEqual(refusal(file));
    await expect(run('grep', { pattern: 'rent', path })).rejects.toEqual(refusal(file));
  }
  // Neither "new" nor the file exists. The check climbs to the nearest folder that does,
  // "exhibits", and so finds the other client's folder.
  await expect(run('write', { path: 'exhibits/new/a.txt', content: 'x' })).rejects.toEqual(refusal(other));
  for (const tool of ['ls', 'find', 'grep'])
    await expect(run(tool, { path: 'exhibits', pattern: 'lease' }), tool).rejects.toEqual(refusal(other));
  // The lawyer may have named the place itself.
  expect(await text('read', { path: join(other, 'lease.txt') })).toBe('Rent: 2000');
  // Later tests share the project folder, so the links must not stay in it.
  rmSync(other, { recursive: true });
  rmSync(join(cwd, 'exhibits'));
  rmSync(join(cwd, 'lease.txt'));
});

test('write makes folders, follows links, and shows a new file as a diff', async () => {
  const { details } = await run('write', { path: 'drafts/new/letter.md', content: 'Dear\nSir\n' });
  expect(details).toEqual({ diff: '--- /dev/null\n+++ drafts/new/letter.md\n@@ -0,0 +1,2 @@\n+Dear\n+Sir\n' });
  // This link stays within the project, so it is followed: the text goes into its target.
  symlinkSync(join(cwd, 'drafts/new/letter.md'), join(cwd, 'link.md'));
  await run('write', { path: 'link.md', content: 'Madam' });
  expect(readFileSync(join(cwd, 'drafts/new/letter.md'), 'utf8')).toBe('Madam');
  // As long as the system allows.
  const longName = `${'长'.repeat(84)}.md`;
  // The name has 84 characters of three bytes and ".md", together 255 bytes, which is the limit of
  // common file systems. A helper file named by adding to it could not be made.
  await run('write', { path: longName, content: '旧' });
  await run('edit', { path: longName, old_text: '旧', new_text: '新' });
  expect(readFileSync(join(cwd, longName), 'utf8')).toBe('新');
  // The two texts share no line, as every line begins with "a" in one and with "b" in the other,
  // and each value comes back 30 times. That is a hard case for a diff.
  const [one, other] = ['a', 'b'].map((letter) =>
    Array.from({ length: 30_000 }, (_, index) => `${letter}${(index * 7919) % 1000}`).join('\n'),
  );
  await run('write', { path: 'big.txt', content: one });
  const before = performance.now();
  const { details: big } = await run('write', { path: 'big.txt', content: other });
  // One block that replaces everything is enough, starting with the first old line, "a0".
  expect((big as { diff: string }).diff).toMatch(/^--- big\.txt\n\+\+\+ big\.txt\n@@ -1,30000 \+1,30000 @@\n-a0/);
  expect(performance.now() - before).toBeLessThan(onThisMachine(3000));
});

test('a search that is stopped ends as one error, and leaves none that nobody takes', async () => {
  put('stopped/note.txt', 'rent');
  const controller = new AbortController();
  const search = run('grep', { pattern: 'rent', path: 'stopped' }, controller.signal);
  // Aborted right after the start, while the search is still under way. An unhandled rejection
  // from one of its parts would make vitest fail the run.
  controller.abort();
  await expect(search).rejects.toThrow('abort');
});

test('grep finds text in every encoding, also in hidden and ignored files', async () => {
  // The log file below is named here and has to be found nevertheless, as has the one in the
  // hidden folder.
  put('search/.gitignore', '*.log\n');
  put('search/old.txt', encodeText('甲方\r\n违约金 500 元\r\n', 'gb18030'));
  put('search/new.txt', '违约金 600 元\n');
  put('search/evidence.log', '违约金 700 元\n');
  put('search/.hidden/a.txt', 'x违约金\n');
  // A match deep in a very long line is shown with some text around it, and "…" on both sides for
  // what was cut.
  put('search/para.txt', `${'前'.repeat(5000)}违约金${'后'.repeat(5000)}\n`);
  // Sorted here, because ripgrep searches files in parallel and their order may change.
  const lines = (await text('grep', { pattern: '违约金', path: 'search' })).split('\n').toSorted();
  expect(lines).toEqual([
    'search/.hidden/a.txt:1: x违约金',
    'search/evidence.log:1: 违约金 700 元',
    'search/new.txt:1: 违约金 600 元',
    'search/old.txt:2: 违约金 500 元',
    expect.stringMatching(/^search\/para\.txt:1: …前+违约金后+…$/),
  ]);
  // A pattern of ASCII signs gets no GB18030 pass, yet the line it finds in the old file must
  // still be shown in readable Chinese.
  expect(await text('grep', { pattern: '500', path: 'search' })).toBe('search/old.txt:2: 违约金 500 元');
  put('search/lease.txt', 'Rent is due.\n');
  expect(await text('grep', { pattern: 'rent', path: 'search' })).toBe('search/lease.txt:1: Rent is due.');
  expect(await text('grep', { pattern: 'rent', path: 'search', match_case: true })).toContain('Nothing found');
  expect(await text('grep', { pattern: 'none', path: 'search' })).toContain(
    'Other mails (.msg), PDF, Word and Excel files, pictures and what is attached to mails were not searched',
  );
  // The glob fits in spite of its capitals. Context is asked for, but the file has only one line.
  expect(await text('grep', { pattern: '600', path: 'search', glob: '*.TXT', context: 1 })).toBe(
    'search/new.txt:1: 违约金 600 元',
  );
  await expect(run('grep', { pattern: '(', path: 'search' })).rejects.toThrow(
    'The pattern is no valid expression: unclosed group. To find it as it stands, set "literal".',
  );
  expect(await text('grep', { pattern: '(', path: 'search', literal: true })).toContain('Nothing found');
});

test('grep finds the words of coded mails, where read shows them', async () => {
  // The body is in base64, so a search of the raw file would not find its words.
  const mail = (subject: string, body: string) =>
    [
      'From: a@example.com',
      `Subject: ${subject}`,
      'Content-Type: text/plain; charset=utf-8',
      'Content-Transfer-Encoding: base64',
      '',
      Buffer.from(body).toString('base64'),
    ].join('\r\n');
  put('mails/in/brackets.eml', mail('Brackets', 'Dermot,\ngrade 1.4301 will rust (雨水).\nMarkus'));
  put('mails/in/later.EML', mail('Later', 'Markus,\nthey know.'));
  put('mails/list.txt', 'brackets: 1.4301\n');
  const found = 'mails/in/brackets.eml:5: grade 1.4301 will rust (雨水).';
  expect(await text('grep', { pattern: '1\\.4301', path: 'mails' })).toBe(
    `mails/list.txt:1: brackets: 1.4301\n${found}`,
  );
  expect(await text('read', { path: 'mails/in/brackets.eml', offset: 5, limit: 1 })).toContain('grade 1.4301');
  expect(await text('grep', { pattern: '雨水', path: 'mails', glob: '*.eml' })).toBe(found);
  // The path is itself a mail, here with capitals in its ending, so only the mail search runs.
  expect(await text('grep', { pattern: 'MARKUS', path: 'mails/in/later.EML' })).toBe('mails/in/later.EML:4: Markus,');
  // A colon after the number marks a match and a dash marks a line of context. The first mail has
  // no line after its match, because the text ends there.
  expect(await text('grep', { pattern: 'markus', path: 'mails', context: 1 })).toBe(
    [
      'mails/in/brackets.eml:5- grade 1.4301 will rust (雨水).',
      'mails/in/brackets.eml:6: Markus',
      'mails/in/later.EML:3- ',
      'mails/in/later.EML:4: Markus,',
      'mails/in/later.EML:5- they know.',
    ].join('\n'),
  );
  expect(await text('grep', { pattern: 'nobody', path: 'mails', glob: '*.eml' })).toContain('Nothing found');
});

test('find and ls', async () => {
  // Numbers that sort differently as text, with "10" before "2", and names in both small and
  // capital letters.
  for (const name of ['Exhibit 10.pdf', 'Exhibit 2.PDF', 'sub/exhibit 1.txt']) put(`files/${name}`, 'x');
  expect(await text('find', { pattern: 'exhibit', path: 'files' })).toBe(
    'files/Exhibit 2.PDF\nfiles/Exhibit 10.pdf\nfiles/sub/exhibit 1.txt',
  );
  expect(await text('find', { pattern: '*.pdf', path: 'files' })).toBe('files/Exhibit 2.PDF\nfiles/Exhibit 10.pdf');
  expect(await text('ls', { path: 'files' })).toBe('sub/\nExhibit 2.PDF  (1 bytes)\nExhibit 10.pdf  (1 bytes)');
  await expect(run('ls', { path: 'none' })).rejects.toThrow('none does not exist');
  put('court/[2023]京01民终5号.txt', 'x');
  put('court/证据/票据.pdf', 'x');
  // A link to a folder within the project: ls shows where it leads, while find doesn't go into it.
  symlinkSync(join(cwd, 'files'), join(cwd, 'court/link'));
  // The brackets stand for themselves here, although the pattern also counts as a glob.
  expect(await text('find', { pattern: '[2023]京01', path: 'court' })).toBe('court/[2023]京01民终5号.txt');
  // The file itself lacks the word and is found by its folder, hence the heading.
  expect(await text('find', { pattern: '证据', path: 'court' })).toBe(
    '[In folders of that name:]\ncourt/证据/票据.pdf',
  );
  expect(await text('ls', { path: 'court' })).toContain(`link/ -> ${join(cwd, 'files')}`);
});

test('bash: output, failure, time limit, stop, and nothing left behind', async () => {
  // Put into this program's own environment to show that a command doesn't receive it: the output
  // has empty brackets.
  process.env['SECRET_API_KEY'] = 'k-123';
  expect(await text('bash', { command: 'pwd; echo "[$SECRET_API_KEY]" >&2' })).toBe(`${cwd}\n[]`);
  delete process.env['SECRET_API_KEY'];
  await expect(run('bash', { command: 'echo no; exit 3' })).rejects.toThrow('no\n\n[Exit code 3.]');
  // What was printed before the time limit stays in the message.
  await expect(run('bash', { command: 'echo begun; sleep 30', timeout: 1 })).rejects.toThrow(
    'begun\n\n[Ended after 1 seconds.',
  );
  const controller = new AbortController();
  setTimeout(() => controller.abort(), 50);
  const before = performance.now();
  await expect(run('bash', { command: 'sleep 30 & sleep 30' }, controller.signal)).rejects.toThrow(
    'Stopped by the user',
  );
  // The command is done at once, but leaves a process that would write a file a second later. The
  // call must neither wait for that process nor let it live.
  await run('bash', { command: '(sleep 1; touch late) & echo done' });
  // Counted from before the stopped command, so neither the 30 seconds of sleep nor the second
  // here may have been waited for.
  expect(performance.now() - before).toBeLessThan(onThisMachine(900));
  // With setsid the process leaves the command's group but keeps its output open. The answer must
  // come without waiting 20 seconds for that to close.
  expect(await text('bash', { command: 'setsid sleep 20 & echo independent' })).toBe('independent');
  // 20,000 characters of three bytes and one "!" make 60,001 bytes. The part shown has to begin
  // with a whole character, not in the middle of one.
  const line = await text('bash', { command: `node -e "process.stdout.write('判'.repeat(20000) + '!')"` });
  expect(line).toMatch(/^判+!\n\n\[Only the end of 60001 bytes/);
  const long = await text('bash', { command: 'seq 1 20000' });
  const [, path = ''] = /Everything is in ([^:]+):/.exec(long) ?? [];
  expect(long).toMatch(/19999\n20000\n\n\[Only the end of 108894 bytes/);
  // 20,000 numbers and the empty piece after the last line end: the file holds the whole output,
  // not only the part shown.
  expect(readFileSync(path, 'utf8').split('\n')).toHaveLength(20_001);
  // Waits longer than the second that the background process would have needed; only then does the
  // missing file prove that it was ended.
  await new Promise((resolve) => setTimeout(resolve, 1100));
  expect(existsSync(join(cwd, 'late'))).toBe(false);
});

/*
 * Runs the listing, preview and text functions for a workspace against real files, links and Git
 * repositories on disk. The tests that use write share one temporary folder, made before the first
 * of them and deleted after the last, and what one test writes is still there for the next. The
 * Git test works in a folder of its own, since it turns it into a repository halfway. Lists are
 * compared in full, so an extra entry fails as surely as a missing one.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  listCaseFolderFiles,
  listWorkspaceDirectory,
  listWorkspaceFiles,
  previewWorkspaceFile,
  readWorkspaceFile,
} from './workspace-files.ts';

let workspace: string;

async function write(path: string, content: string | Buffer = ''): Promise<void> {
  await mkdir(dirname(join(workspace, path)), { recursive: true });
  await writeFile(join(workspace, path), content);
}

beforeAll(async () => {
  workspace = await mkdtemp(join(tmpdir(), 'corvelane-files-'));
});

afterAll(() => rm(workspace, { recursive: true, force: true }));

test('a folder shows its entries in the order a reader expects, without the traces of work in progress', async () => {
  // The one capital letter is deliberate input: the pattern for hidden names takes hexadecimal
  // digits in either case.
  const id = '0b9d6f2e-7C1a-4f8e-9d3b-5a6c7e8f9012';
  for (const name of ['证据10.txt', '证据2.txt', '.gitignore', `.corvelane-${id}.move`, `a.docx.corvelane-${id}.tmp`])
    await write(`列表/${name}`);
  for (const name of ['.git', '卷宗10', '卷宗9']) await mkdir(join(workspace, '列表', name));
  await symlink(tmpdir(), join(workspace, '列表', '证据3.lnk'));

  const entries = await listWorkspaceDirectory(workspace, '列表/');
  // Folders come first, then files and links together. Digits compare as numbers, so 9 stands
  // before 10, and the link 3 falls between 2 and 10.
  expect(entries.map((entry) => `${entry.kind} ${entry.path}`)).toEqual([
    'directory 列表/卷宗9',
    'directory 列表/卷宗10',
    'file 列表/.gitignore',

    'file 列表/证据2.txt',
    'symlink 列表/证据3.lnk',
    'file 列表/证据10.txt',
  ]);
  // The empty path means the workspace itself. 列表 stands alone only because no earlier test has
  // written to the top level.
  expect((await listWorkspaceDirectory(workspace, '')).map((entry) => entry.path)).toEqual(['列表']);
  // The link is listed by name, but it leads to the system's temporary folder, outside the
  // workspace, so it can't be opened as a folder.
  await expect(listWorkspaceDirectory(workspace, '列表/证据3.lnk')).rejects.toThrow('Path escapes workspace');
});

test('a long text is cut, and a cut character does no harm', async () => {
  // One byte for the a and three for each 律 make 1 + 300,000 = 300,001 bytes.
  const text = `a${'律'.repeat(100_000)}`;
  await write('long.txt', text);
  const preview = await previewWorkspaceFile(workspace, 'long.txt');
  expect(preview).toMatchObject({ format: 'txt', truncated: true, sizeBytes: 300_001 });
  // The cut is made at 200 × 1024 = 204,800 bytes, not at a character: after the a come 68,266
  // whole characters and the first byte of another.
  expect(Buffer.from(preview.data, 'base64')).toEqual(Buffer.from(text).subarray(0, 204_800));
  const read = await readWorkspaceFile(workspace, 'long.txt');
  expect(read).toMatchObject({ truncated: true, binary: false });
  // That lone byte decodes to a replacement character, which may stand only at the end.
  expect(read.content).toMatch(/^a律+\uFFFD*$/);
});

test('a mail shows its words, not their code', async () => {
  const head = 'Subject: Brackets\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: base64';
  await write('FW.eml', `${head}\r\n\r\n${Buffer.from('1.4301 会生锈').toString('base64')}`);
  const words = 'Subject: Brackets\n\n1.4301 会生锈';
  const { data } = await previewWorkspaceFile(workspace, 'FW.eml');
  expect(Buffer.from(data, 'base64').toString()).toBe(words);
  expect(await readWorkspaceFile(workspace, 'FW.eml')).toMatchObject({ content: words, truncated: false });
});

test('what cannot be shown as text says so', async () => {
  // A zero byte is what marks content as not being text.
  await write('data.bin', Buffer.from([1, 0, 2]));
  await write('scan.PNG', Buffer.from([1, 0, 2]));
  await write('huge.pdf');
  // Lengthens the empty file to 80 MiB without writing the content. That is over the 50 MiB limit
  // for documents, so the preview is refused on size alone.
  await truncate(join(workspace, 'huge.pdf'), 80 * 1024 * 1024);

  expect(await previewWorkspaceFile(workspace, 'data.bin')).toMatchObject({ unavailable: 'unsupported', data: '' });
  expect(await readWorkspaceFile(workspace, 'data.bin')).toMatchObject({ binary: true, content: '' });
  expect(await previewWorkspaceFile(workspace, 'scan.PNG')).toMatchObject({ format: 'png', data: 'AQAC' });
  expect(await previewWorkspaceFile(workspace, 'huge.pdf')).toMatchObject({
    unavailable: 'too-large',
    sizeBytes: 83_886_080,
  });
  await expect(previewWorkspaceFile(workspace, '')).rejects.toThrow('Select a file to preview');
  // Here the path names the workspace folder. The preview throws for it, while reading answers as
  // for a binary file.
  expect(await readWorkspaceFile(workspace, '')).toMatchObject({ binary: true, truncated: false });
});

test('the file list follows the ignore rules of a repository, but for papers, and walks any other folder', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-list-'));
  try {
    const beside = ['文书/~$起诉状.docx', '.~lock.合同.docx#', 'Thumbs.db'];
    for (const path of [...beside, '.note', '文书/起诉状.docx', '.cache/x', 'node_modules/y', 'ignored.log']) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), '');
    }
    const walked = ['.note', 'ignored.log', '文书/起诉状.docx'];
    const trusted = true;
    expect(await listWorkspaceFiles(folder, { trusted })).toEqual(walked);

    execFileSync('git', ['init', '-q'], { cwd: folder });
    execFileSync('git', ['init', '-q', '文书/inner'], { cwd: folder });
    await writeFile(join(folder, '.gitignore'), '*.log\nnode_modules\n文书\n');
    // In the middle of a merge, with the two sides of one file.
    const blob = execFileSync('git', ['hash-object', '-w', '.note'], { cwd: folder, encoding: 'utf8' }).trim();
    // An index line with stage 2 or 3 is one side of a conflict, so git ls-files names .note twice
    // and the list must still hold it once.
    const sides = [2, 3].map((side) => `100644 ${blob} ${side}\t.note\n`).join('');
    execFileSync('git', ['update-index', '--index-info'], { cwd: folder, input: sides });
    // Without force the walk made a moment ago is still returned from the cache, so neither the
    // repository nor .gitignore shows yet.
    expect(await listWorkspaceFiles(folder, { trusted })).toEqual(walked);
    // Git leaves out ignored.log and node_modules but not .cache. The complaint in the ignored 文书
    // comes back from the walk, because it counts as a paper.
    expect(await listWorkspaceFiles(folder, { trusted, force: true })).toEqual([
      '.cache/x',
      '.gitignore',
      '.note',
      '文书/起诉状.docx',
    ]);
    // Without trust Git isn't asked: ignored.log returns, and .cache is passed over again.
    expect(await listWorkspaceFiles(folder, { trusted: false, force: true })).toEqual(['.gitignore', ...walked]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});

test("a whole user's folder as a case holds none of the papers that the program keeps of other cases", async () => {
  const home = join(workspace, 'home');
  await write('home/Library/Application Support/Corvelane/legal/originals/other client.docx');
  await write('home/Library/Corvelane/lease.docx');
  vi.stubEnv('CORVELANE_USER_DATA_DIR', `${home}/Library/Application Support/Corvelane/`);
  try {
    // The program's folder is recognised by its whole path, so another folder called Corvelane
    // keeps its lease. The slash at the end of the variable must not matter.
    expect((await listCaseFolderFiles(home)).files).toEqual(['Library/Corvelane/lease.docx']);
  } finally {
    vi.unstubAllEnvs();
  }
});

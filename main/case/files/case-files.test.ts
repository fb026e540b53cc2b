/*
 * Tests the files of a case from the folder to the record: a test opens a case on a temporary
 * folder, changes that folder as people, office programs or sync programs would, and checks the
 * register, the text that was read and the bytes on the disk. The register learns of changes on
 * the disk by a scan, so tests usually call `files.sync` before they ask it. States that an
 * earlier reader or a broken process would leave are written into the record with `store.mutate`.
 * `reopen` plays a restart on the same case. References hold the version they were made with, so
 * tests take the current one again after each change.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import {
  chmod,
  copyFile,
  cp,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { TextWriter, Uint8ArrayReader, ZipReader } from '@zip.js/zip.js';
import { Document, Header, Packer, Paragraph } from 'docx';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  type ArtifactRecord,
  type CaseFile,
  isUntouched,
  type Matter,
  unnamedObjective,
  unnamedPosition,
} from '../../../common/case.ts';
import { copySampleCase } from '../../../tests/support/sample-case.ts';
import { buildDocx } from '../documents/build-docx.ts';
import { readDocxBody, replaceDocxBody } from '../documents/docx-package.ts';
import { parseDocument } from '../documents/parse-document.ts';
import { patchDocx } from '../documents/patch-docx.ts';
import { paragraphs } from '../documents/docx-text.ts';
import { MatterStore } from '../record/matter-store.ts';
import { reader } from '../record/read-again.ts';
import { ScanNotice } from './scan-folder.ts';
import { makePdf } from '../testing/make-pdf.ts';
import { openCase, type OpenCase, temporaryFolder } from '../testing/open-case.ts';
import { publishStoredVersion } from './working-copies.ts';

// With `spy` the module keeps its real functions and wraps them, so files are written as usual
// until a test replaces a single call of `publishStoredVersion`.
vi.mock(import('./working-copies.ts'), { spy: true });

/**
 * Moving an entry takes a function for the trash as well. This one rejects, so a move that tried
 * to throw something away would fail its test.
 */
const noTrash = () => Promise.reject(new Error('nothing is to be trashed'));
/**
 * The paths come in the register's order, which several tests check, and include those of missing
 * files.
 */
const pathsOf = ({ files = [] }: Matter) => files.map(({ relativePath }) => relativePath);

test('The register follows what people do in the folder, and the history tells it', async () => {
  const opened = await openCase();
  const { id, files, folder, write, file } = opened;
  await write('材料/合同.txt', '租金五千');
  // What is written here and in the next three lines must stay out of the register: lock files of
  // office programs, the program's own folder, a Mac's notes beside a file, and an archive. The
  // list expected below holds the three papers alone.
  for (const lock of ['~$合同.docx', '.~合同.docx']) await write(lock, 'lock');
  await write('.corvelane/skills/letters/SKILL.md', 'name: letters');
  await write('__MACOSX/._合同.docx', 'a note of a Mac');
  await write('notes.zip', 'x');
  await write('收据.txt', '收到');
  await write('材料/照片.txt', '照片');
  const first = await files.sync(id);
  expect(pathsOf(first)).toEqual(['收据.txt', '材料/合同.txt', '材料/照片.txt']);
  expect(first.documents.map(({ status, anchors }) => [status, anchors[0]?.text])).toContainEqual([
    'ready',
    '租金五千',
  ]);
  expect(first.revision).toBe(3);
  // `toBe` asks for the very same object. A scan that finds nothing new has to hand back the
  // matter it had instead of building and saving an equal one.
  expect(await files.sync(id)).toBe(first);

  // Taken before the file changes, so `currentVersionId` goes on naming the first version, whose
  // bytes are asked for further down.
  const contract = await file('材料/合同.txt');
  await write('材料/合同.txt', '租金六千');
  await rename(join(folder, '收据.txt'), join(folder, '收款收据.txt'));
  await rm(join(folder, '材料/照片.txt'));
  const second = await files.sync(id);
  const changed = await file('材料/合同.txt');
  expect(changed.versions.map(({ origin }) => origin)).toEqual(['received', 'external']);
  expect((await files.bytes(id, { fileId: contract.id, versionId: contract.currentVersionId })).bytes.toString()).toBe(
    '租金五千',
  );
  // The renamed receipt keeps its entry and its single version, since its contents are the same.
  // The deleted photograph keeps its entry too, third in the list, and is marked as missing.
  expect(second.files).toMatchObject([{ name: '收款收据.txt', versions: [{}] }, {}, { missing: true }]);

  // The same file at its old place takes up its old entry again. The mark is removed altogether
  // and not set to false, hence the check for the property.
  await write('材料/照片.txt', '照片');
  expect((await files.sync(id)).files?.[2]).not.toHaveProperty('missing');
  const { entries } = await files.history(id);
  const story = (fileId: string) => entries.filter((entry) => entry.fileId === fileId).map(({ kind }) => kind);
  // The kinds are sorted because the order of entries made by one scan is no part of what is
  // checked.
  expect(second.files!.map((file) => story(file.id).toSorted())).toEqual([
    ['created', 'moved'],
    ['created', 'modified'],
    ['created', 'missing', 'restored'],
  ]);
  const log = execFileSync('git', ['--git-dir', files.versions.gitdir(id), 'log', '--format=%s', 'history'], {
    encoding: 'utf8',
  });
  // Git lists the newest commit first, so the last line is the first commit. Four scans have run
  // by now, and the one that found nothing new added no commit, which leaves three.
  expect(log.trim().split('\n').at(-1)).toBe('Existing file baseline');
  expect(log.trim().split('\n')).toHaveLength(3);
});

/** Nobody waits for it but tests. */
async function readAgain(store: MatterStore, id: string) {
  // The second reading goes on after `sync` has resolved. Its end shows in the case's `reader`,
  // which then equals the number of the present reader; this polls for it for up to 60 seconds.
  await vi.waitFor(async () => expect((await store.get(id)).reader).toBe(reader), 60_000);
  return store.get(id);
}

test('Papers that an earlier reader has read get what it left out, unless citations would move', async () => {
  const { id, files, folder, store, file } = await openCase();
  const agreement = '01 Tenancy agreement 1 Sept 2023.docx';
  const sample = join(await copySampleCase('en', await temporaryFolder()), agreement);
  const raised = '<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>2</w:t></w:r></w:p>';
  // A string as pattern replaces the first match alone, so the raised 2 goes to the end of the
  // first paragraph. `raised` brings the closing tag along that it takes the place of.
  const bytes = await replaceDocxBody(await readFile(sample), (xml) => xml.replace('</w:p>', raised));
  for (const name of ['same.docx', 'other.docx']) await writeFile(join(folder, name), bytes);
  const read = await files.sync(id);
  const { documentId: other } = (await file('other.docx')).versions[0]!;
  // Plays a case that an earlier reader has read: a lower `reader`, labels that count paragraphs
  // alone, no pound signs, and the raised figure as a plain one.
  await store.mutate(id, (matter) => {
    matter.reader = 2;
    for (const document of matter.documents) {
      const anchors = document.anchors.map((anchor) => ({
        ...anchor,
        label: `第 ${anchor.ordinal} 段`,
        text: anchor.text.replace('£', '').replace('²', '2'),
      }));
      // The two papers lack different paragraphs. Without the last one the others still stand
      // where they stood, so the new reading can replace the old. Without the first one all are
      // shifted by one, and citations would lead to the wrong paragraph.
      document.anchors = document.id === other ? anchors.slice(1) : anchors.slice(0, -1);
    }
  });
  const savers: unknown[] = [];
  // The spy sits on this one store, so the real method is reached through the prototype with the
  // store as `this`. Calling `store.persist` here would call the spy again without end.
  vi.spyOn(store, 'persist').mockImplementation((matter) => {
    savers.push(store.actor?.kind);
    return MatterStore.prototype.persist.call(store, matter);
  });
  await store.withActor({ kind: 'human', id: 'lawyer' }, () => files.sync(id));
  const { documents } = await readAgain(store, id);
  // Who opens the case has changed none of its papers.
  expect(new Set(savers)).toEqual(new Set(['system']));
  // The paper that lacked its last paragraph now equals a full reading. The other keeps its
  // earlier anchors, which is why the same paragraph is labelled "第 19 段" in one and "第 19 段 · 2"
  // in the other.
  expect(documents[1]).toEqual(read.documents[1]);
  const labels = documents.map(({ anchors }) => anchors.find(({ text }) => text.startsWith('The deposit'))?.label);
  expect(labels).toEqual(['第 19 段', '第 19 段 · 2']);
});

test('Papers whose reading was ended with its process are read at the next look, and those that can not be read stay so', async () => {
  const { id, files, store, write } = await openCase();
  for (const name of ['中断.txt', '损坏.txt']) await write(name, `货款五万元。${name}`);
  await files.sync(id);
  // The first message is the one that a reading leaves when its process has gone, the second tells
  // of the file itself. Both files hold readable text, so it is the stored message that decides
  // whether one is read again.
  const errors = ['材料处理服务已退出，请重试。', '文件已损坏'];
  await store.mutate(id, ({ documents }) =>
    documents.forEach((document, index) =>
      Object.assign(document, { status: 'failed', error: errors[index], anchors: [] }),
    ),
  );
  // The interrupted paper comes back with its one paragraph. The other isn't tried again, though a
  // new reading would succeed here.
  const { documents } = await files.sync(id);
  expect(documents.map(({ status, error, anchors }) => [status, error, anchors.length])).toEqual([
    ['ready', undefined, 1],
    ['failed', '文件已损坏', 0],
  ]);
});

test('A scan of which only a refusal was kept can be recognised again, and what was cited of it keeps its place', async () => {
  const { id, files, folder, store, file } = await openCase();
  for (const name of ['refused.png', 'read.png']) await writeFile(join(folder, name), name);
  await files.sync(id);
  const { documentId } = (await file('refused.png')).versions[0]!;
  await store.mutate(id, (matter) => {
    matter.reader = 1;
    for (const document of matter.documents) {
      // One paper holds a model's refusal in place of recognised words, the other a plausible
      // text. Both are marked as ready, so the wording has to tell them apart.
      const text = document.id === documentId ? "I'm sorry, but I can't help with that." : 'Received 5,000';
      const anchor = { id: `${document.id}-1`, documentId: document.id, ordinal: 1, text, label: '原图 · OCR 待核对' };
      Object.assign(document, { status: 'ready', error: undefined, anchors: [anchor] });
    }
  });
  await files.sync(id);
  // The refusal's paper asks for recognition again but keeps its one anchor, so a citation of it
  // still finds something. The real text stays ready.
  for (const { id: document, status, anchors } of (await readAgain(store, id)).documents) {
    expect([status, anchors.length]).toEqual([document === documentId ? 'needs-ocr' : 'ready', 1]);
  }
});

test('PDFs of an existing case are read again while it is used, and no citation moves', async () => {
  const { id, files, folder, store, published } = await openCase();
  const text = '毕节市小河村的租金 2006 元，每月第一日支付。';
  // Three results of an earlier reading of the same page: letters doubled and blanks put into
  // words, sentences in another order, and no text at all.
  const before = {
    words: '毕节市小小河村的租 金 2 006 元，每月第一日支付。',
    order: '每月第一日支付。毕节市小河村的租金 2006 元，',
    none: '',
  };
  for (const name of Object.keys(before)) await writeFile(join(folder, `${name}.pdf`), makePdf([[text, name]]));
  const { documents } = await files.sync(id);
  await store.mutate(id, (matter) => {
    matter.reader = 5;
    for (const document of matter.documents) {
      const known = before[document.name.replace('.pdf', '') as keyof typeof before];
      const anchors = document.anchors.map((anchor) => ({
        ...anchor,
        text: `${known}\n${document.name.slice(0, -4)}`,
      }));
      // An empty text is falsy, so `none.pdf` takes the other branch and is left without anchors,
      // as a paper that needs recognition.
      if (known) Object.assign(document, { anchors });
      else Object.assign(document, { status: 'needs-ocr', error: '1 页需要识别', anchors: [] });
    }
  });
  await files.sync(id);
  const read = (await readAgain(store, id)).documents;
  // Mended letters and blanks leave each sentence where it was, and a paper without text had
  // nothing that could be cited; both take the new reading. In `order.pdf` the new reading would
  // move the sentences, so its old text is expected.
  const texts = documents.map(({ name, anchors }) =>
    name === 'order.pdf' ? `${before.order}\norder` : anchors[0]!.text,
  );
  expect(read.map(({ status, error, anchors }) => [status, error, anchors[0]?.text])).toEqual(
    texts.map((text) => ['ready', undefined, text]),
  );
  // The new reading has to be published too, and not just saved: whoever shows the case would
  // otherwise go on with the old text.
  expect(published.at(-1)!.documents).toEqual(read);
});

// Each row gives another way in which a living file comes to the place of a deleted one. They run
// before any scan has noticed the deletion, while the register still has the old file there.
test.each<[string, (opened: OpenCase) => Promise<unknown>]>([
  [
    'organised there',
    async ({ id, files, file }) =>
      files.organize(id, [{ fileId: (await file('b.txt')).id, toPath: '文书/a-工作稿.txt' }], {
        commandId: 'c',
        title: 't',
      }),
  ],
  [
    'moved there in the tree',
    ({ id, files }) =>
      files.mutateProjectEntry(id, { operation: 'move', path: 'b.txt', toPath: '文书/a-工作稿.txt' }, noTrash),
  ],
  [
    'made there by an edit',
    async ({ id, files, file }) => {
      // Editing a material leaves it alone and makes a working copy, whose name for `a.txt` is
      // just the place that has been freed.
      const { id: fileId, currentVersionId: versionId } = await file('a.txt');
      await files.edit(id, { fileId, versionId }, '甲', '丙');
    },
  ],
])('The place of a deleted file belongs to the one that was %s', async (_, take) => {
  const opened = await openCase();
  const { id, files, folder, write } = opened;
  const place = '文书/a-工作稿.txt';
  for (const path of ['a.txt', 'b.txt', place]) await write(path, `甲 ${path}`);
  const deleted = (await files.sync(id)).files!.find(({ relativePath }) => relativePath === place)!;
  await rm(join(folder, place));
  await take(opened);
  await files.sync(id);
  // The second scan must confirm what the first one found. Two entries now have the same path, one
  // of them missing, and each has a single version: the new file was not taken for a later version
  // of the deleted one.
  const there = (await files.sync(id)).files!.filter(({ relativePath }) => relativePath === place);
  expect(there.map(({ versions }) => versions.length)).toEqual([1, 1]);
  expect(there.filter(({ missing }) => missing).map((file) => file.id)).toEqual([deleted.id]);
  // A path leads to the file that lies there now, although the missing one still carries the same
  // path in the register.
  const { fileId, versionId } = await files.resolveFile(id, place);
  expect(fileId).not.toBe(deleted.id);
  expect((await files.bytes(id, { fileId, versionId })).bytes).toEqual(await readFile(join(folder, place)));
  const old = { fileId: deleted.id, versionId: deleted.currentVersionId };
  // The deleted file's version is opened as a separate copy. Its recorded path would show the
  // contents of the other file.
  expect(await files.workingPath(id, old)).toContain('opened-copies');
  // Restoring in place is refused as well, since it would write the old contents over the file
  // that has taken the place.
  expect((await files.previewRestore(id, old)).items).toMatchObject([
    { conflict: '当前工作文件不存在，请先恢复其位置' },
  ]);
});

test('A file that answers to several names is registered once', async () => {
  const { id, files, folder, write } = await openCase();
  // The working directory is the case folder itself, so `init` makes a repository out of it, and
  // an empty `input` closes the standard input of commands that read none.
  const git = (args: string[], input = '') =>
    execFileSync('git', args, { cwd: folder, encoding: 'utf8', input, stdio: 'pipe' }).trim();
  await write('证据/a.txt', '甲');
  await files.sync(id);
  // As where letter case doesn't count, the old name still leads to the renamed folder.
  await rename(join(folder, '证据'), join(folder, '证据材料'));
  // The link makes the same file reachable under two paths. The scan has to settle on the real
  // one, and the paper goes on there instead of being doubled.
  await symlink('证据材料', join(folder, '证据'));
  expect(pathsOf(await files.sync(id))).toEqual(['证据材料/a.txt']);

  // During a merge git lists a file once for each side.
  await write('b.txt', '乙');
  git(['init']);
  const oid = git(['hash-object', '-w', 'b.txt']);
  // The lines put one path into the index at stages 1, 2 and 3, as an unmerged file has them. Git
  // then names `b.txt` three times, and the register must still hold it once.
  git(['update-index', '--index-info'], [1, 2, 3].map((side) => `100644 ${oid} ${side}\tb.txt\n`).join(''));
  expect(pathsOf(await files.sync(id))).toEqual(['证据材料/a.txt', 'b.txt']);
});

test('A stored copy that something took away comes back from the case folder, or its loss is told', async () => {
  const { id, files, folder, write, store } = await openCase();
  await write('合同.txt', '租金五千。');
  const [file] = (await files.sync(id)).files!;
  const [document] = (await store.get(id)).documents;
  const path = store.originalPath(id, document!);
  await rm(path);
  // The file in the folder still has the contents of the version, so it serves the request and
  // refills the stored copy, as the next line checks.
  expect((await files.bytes(id, { fileId: file!.id })).bytes.toString()).toBe('租金五千。');
  expect(await readFile(path, 'utf8')).toBe('租金五千。');
  await rm(path);
  // Now the folder holds other contents, and no scan has run. They must not be passed off as the
  // version that was lost, so the request fails.
  await write('合同.txt', '租金六千。');
  await expect(files.bytes(id, { fileId: file!.id })).rejects.toThrow('此版本保存的副本已丢失');
  // Its text is on record, and so is what is said of it.
  expect((await files.locate(id, { fileId: file!.id })).document.anchors).toHaveLength(1);
  await rm(join(folder, '合同.txt'));
  await expect(files.handoff(id, [{ fileId: file!.id }])).rejects.toThrow('此版本保存的副本已丢失');
  // After the failed attempts nothing lies where the copies are kept, neither a half copy nor one
  // with the changed contents.
  expect(await readdir(dirname(path))).toEqual([]);
});

test('A paper whose room a sync program has freed is not fetched again', async () => {
  const { id, files, folder, write } = await openCase();
  await write('合同.txt', '租金五千。'.repeat(1000));
  const path = join(folder, '合同.txt');
  const day = new Date('2025-09-01');
  await utimes(path, day, day);
  const before = await files.sync(id);
  const { size } = await stat(path);
  await truncate(path);
  // Cutting the file to nothing and stretching it again leaves its size but no contents, as if its
  // room had been freed. With the old time set back, name, size and time are as before, and the
  // scan must not read the zeros as a new version.
  await truncate(path, size);
  await utimes(path, day, day);
  const after = await files.sync(id);
  expect(after.files).toEqual(before.files);
});

test('Of two equal papers that are renamed at once, each goes on under one of the new names', async () => {
  const { id, files, folder, write } = await openCase();
  await write('a.txt', '同样');
  await write('b.txt', '同样');
  await files.sync(id);
  await rename(join(folder, 'a.txt'), join(folder, 'c.txt'));
  await rename(join(folder, 'b.txt'), join(folder, 'd.txt'));
  const matter = await files.sync(id);
  // Equal contents don't tell which paper became which, and either pairing would do. What must not
  // happen is a missing entry beside a new one, so two entries are expected and neither is
  // missing.
  expect(matter.files?.map(({ relativePath, missing = false }) => [relativePath, missing])).toEqual([
    ['c.txt', false],
    ['d.txt', false],
  ]);
});

test('Neither thousands of photographs beside them nor ignore rules of the folder keep papers out of the case', async () => {
  const { id, files, folder, write } = await openCase();
  await mkdir(join(folder, '照片/1'), { recursive: true });
  // By name, the photographs come between the two folders with papers. A scan that counted them
  // towards a limit would stop before it reached `证据/判决.txt`.
  for (let number = 0; number < 12_000; number++) writeFileSync(join(folder, `照片/1/${number}.heic`), '');
  await write('合同/买卖合同.txt', '甲');
  await write('证据/判决.txt', '乙');
  // Together with the repository made in the next line, this would hide the folder from a listing
  // that follows Git's ignore rules.
  await write('.gitignore', '证据\n');
  execFileSync('git', ['init', '-q'], { cwd: folder });
  expect(pathsOf(await files.sync(id))).toEqual(['合同/买卖合同.txt', '证据/判决.txt']);
});

test('Papers keep their identity when they are moved while nobody looks', async () => {
  const { id, files, folder, write, store } = await openCase();
  // The first three papers share one text, and two of those share a name as well, so neither
  // contents nor names are enough to tell them apart after the move. The fourth gets a text of its
  // own in the line below the loop.
  for (const path of ['文书/甲/函.txt', '文书/乙/函.txt', '文书/丙/诉状.txt', '文书/丁/清单.txt'])
    await write(path, '同样的话');
  await write('文书/丁/清单.txt', '三张收据');
  const before = await files.sync(id);
  const drafts = before.files!.filter(({ name }) => name !== '函.txt');
  for (const { id: fileId } of drafts) await files.update(id, fileId, { role: 'document' });

  // The copy has the same contents as the moved list, so two files could claim its identity. The
  // one that kept its name must get it, and the copy is registered as a new material at the end.
  await copyFile(join(folder, '文书/丁/清单.txt'), join(folder, '备份.txt'));
  await rename(join(folder, '文书'), join(folder, '往来'));
  // This paper has changed both its folder and its contents before the next scan, so its hash
  // matches nothing. It still has to go on as the same file, with a second version.
  await write('往来/丙/诉状.txt', '改过的话');
  const after = await files.sync(id);
  const placesOf = ({ files = [] }: Matter) => Object.fromEntries(files.map((file) => [file.id, file.relativePath]));
  // The expected place of each file is its old path with the first folder renamed, looked up by
  // the file's id. A file that had been registered anew would lack its old id there.
  const moved = Object.entries(placesOf(before)).map(([fileId, path]) => [fileId, path!.replace('文书', '往来')]);
  expect(placesOf(after)).toMatchObject(Object.fromEntries(moved));
  expect(after.files!.slice(before.files!.length)).toMatchObject([{ name: '备份.txt', role: 'material' }]);
  expect((await store.get(id)).files!.find(({ name }) => name === '诉状.txt')!.versions).toHaveLength(2);
});

test('A draft that was corrected and renamed in an office program goes on as the same document', async () => {
  const { id, files, folder, store, file, write } = await openCase();
  const text = { kind: 'draft', body: '请付款五千元。', status: 'draft', createdAt: '', basedOnRevision: 0 } as const;
  await store.mutate(id, ({ artifacts }) => {
    // Two drafts, so that the corrected one has to be matched to the right one of them. Neither
    // has a `fileId` of its own here.
    for (const title of ['催款函', '起诉状']) artifacts.push({ ...text, id: title, title });
  });
  await files.sync(id);
  const draft = await file('文书/催款函.docx');
  const corrected = await patchDocx(await readFile(join(folder, '文书/催款函.docx')), [
    { quote: '五千', replacement: '六千' },
  ]);
  // Between two scans the old name disappears and a file with another name and other contents
  // turns up. Neither path nor hash connects the two.
  await rm(join(folder, '文书/催款函.docx'));
  await writeFile(join(folder, '文书/催款函 定稿.docx'), corrected);
  // Another new Word file comes in the same scan. It must not be taken for a draft that has moved,
  // and stays a material.
  await write('材料/对方来函.docx', await buildDocx({ title: '复函', subtitle: '', body: '不付', platform: 'linux' }));
  await files.sync(id);
  expect(await file('文书/催款函 定稿.docx')).toMatchObject({ id: draft.id, role: 'document', versions: [{}, {}] });
  expect(await file('材料/对方来函.docx')).toMatchObject({ role: 'material' });
});

test('A paper that has lost its ending is read on, and one that was taken for another format can be read again', async () => {
  const { id, files, folder, store, file } = await openCase();
  const letter = async (body: string) => buildDocx({ title: '函', subtitle: '', body, platform: 'linux' });
  await writeFile(join(folder, '函.docx'), await letter('付五千'));
  await files.sync(id);
  // In the new name a point is followed by "2 定稿", which would pass for an ending. The version
  // saved afterwards must still be read as a Word file.
  await files.mutateProjectEntry(id, { operation: 'move', path: '函.docx', toPath: '催款函 v1.2 定稿' }, noTrash);
  const changed = await letter('付六千');
  await writeFile(join(folder, '催款函 v1.2 定稿'), changed);
  await files.sync(id);
  const { currentVersionId } = await file('催款函 v1.2 定稿');
  const readNow = async () => (await store.get(id)).documents.find((document) => document.id === currentVersionId)!;
  expect(await readNow()).toMatchObject({ format: 'docx', status: 'ready' });

  // As earlier versions have left it.
  const path = store.originalPath(id, await readNow());
  // The format is also the ending of the stored copy's name, so the copy is renamed along with the
  // change of the record. With one of them alone, the retry couldn't find its file.
  await rename(path, path.replace('docx', '2'));
  await store.mutate(id, ({ documents }) =>
    Object.assign(documents.at(-1)!, { format: '2', status: 'failed', anchors: [] }),
  );
  // The retry has to tell the format from the contents. It must also keep the stored copy
  // reachable, which is why the bytes are asked for afterwards and compared with what was written.
  await store.retryDocument(id, currentVersionId, parseDocument);
  expect(await readNow()).toMatchObject({ format: 'docx', status: 'ready' });
  expect((await files.bytes(id, { fileId: (await file('催款函 v1.2 定稿')).id })).bytes).toEqual(changed);
});

test('Our own drafts are no evidence in a copy of their folder, nor their copies in it', async () => {
  const first = await openCase();
  const text = { body: '已收到押金。', status: 'draft', createdAt: '', basedOnRevision: 0 } as const;
  await first.store.mutate(first.id, ({ artifacts }) => {
    artifacts.push(
      { ...text, id: 'a', kind: 'draft', title: '答辩状' },
      { ...text, id: 'b', kind: 'analysis', title: '弱点' },
    );
  });
  await first.write('合同.txt', '押金五千');
  // A judgment in the folder for our drafts. It shows that the folder alone makes nothing a draft:
  // its role stays `material` in both cases.
  await first.write('文书/判决.txt', '判决如下');
  await first.files.sync(first.id);
  const contract = await first.file('合同.txt');
  // Editing the material adds a working copy, so that the folder holds a third kind of paper of
  // our own beside the results and the copied draft.
  await first.files.edit(first.id, { fileId: contract.id, versionId: contract.currentVersionId }, '五千', '六千');
  await copyFile(join(first.folder, '文书/答辩状.docx'), join(first.folder, '文书/答辩状 (1).docx'));

  const second = await openCase();
  // The second case has recorded none of these papers. Their roles have to follow from what was
  // copied with the folder.
  await cp(first.folder, second.folder, { recursive: true });
  for (const { files, id, store } of [first, second]) {
    await files.sync(id);
    const roles = Object.fromEntries(
      (await store.get(id)).files!.map(({ relativePath, role }) => [relativePath, role]),
    );
    expect(roles).toEqual({
      '合同.txt': 'material',
      '文书/判决.txt': 'material',
      '文书/合同-工作稿.txt': 'document',
      '文书/答辩状.docx': 'document',
      '文书/答辩状 (1).docx': 'document',
      '工作底稿/弱点.docx': 'workpaper',
    });
  }
  // The case that the folder had before can still take its place.
  const { matter } = await second.files.syncAnyway(second.id);
  // Position and objective are set to their unnamed values for the check, so that what is left to
  // decide it are the papers found by the scan.
  expect(isUntouched({ ...matter, position: unnamedPosition, objective: unnamedObjective })).toBe(true);
});

test('A paper of the other side is evidence, though a draft of its name was deleted some time ago', async () => {
  const { id, files, folder, write, file } = await openCase();
  await write('文书/答辩状.txt', '我方的初稿');
  await files.sync(id);
  await files.update(id, (await file('文书/答辩状.txt')).id, { role: 'document' });
  await rm(join(folder, '文书'), { recursive: true });
  // This scan records the draft as missing before the other paper comes. In a single scan the same
  // name at another place could be a move; after this it must begin a file of its own.
  await files.sync(id);
  await write('对方/答辩状.txt', '不同意原告的请求');
  await files.sync(id);
  expect(await file('对方/答辩状.txt')).toMatchObject({ role: 'material', versions: [{}] });
});

test('What a scan can only complain of keeps nobody from working with the case', async () => {
  const { id, files, folder, write, published } = await openCase();
  await write('0 大.pdf', '');
  // `truncate` stretches the empty file to 52,428,801 bytes, one more than the limit, without
  // writing them.
  await truncate(join(folder, '0 大.pdf'), 50 * 1024 * 1024 + 1);
  await write('a.txt', '甲');
  // The scan does its work and then rejects with a notice that carries the finished matter.
  // Callers that treated it like any other failure would lose a good result.
  const notice = await files.sync(id).catch((error: unknown) => error);
  expect(notice).toBeInstanceOf(ScanNotice);
  const tooLarge = '以下文件超过单文件 50 MB 上限，未解析：0 大.pdf';
  expect(notice).toMatchObject({ message: tooLarge, matter: published.at(-1) });
  expect(pathsOf((notice as ScanNotice).matter)).toEqual(['a.txt']);
  // Looking up a path and moving a file both go on, although the large file is still there to be
  // complained of.
  expect(await files.resolveFile(id, 'a.txt')).toMatchObject({ fileId: published.at(-1)!.files![0]!.id });
  await files.mutateProjectEntry(id, { operation: 'move', path: 'a.txt', toPath: 'b.txt' }, async () => undefined);

  // 500 new papers and the registered `b.txt` make 501, one more than fit. The registered one
  // keeps its room, so a newcomer is left out and nothing is marked as missing.
  for (let number = 100; number < 600; number++) await write(`${number}.txt`, String(number));
  const crowded = (await files.sync(id).catch((error: unknown) => error)) as ScanNotice;
  expect(crowded.message).toBe(`${tooLarge}\n当前显示并处理前 500 份材料，请将大型目录分为多个案件。`);
  expect(crowded.matter.files).toHaveLength(500);
  expect(crowded.matter.files!.some(({ missing }) => missing)).toBe(false);
  // However many come before it by name, a registered paper is looked at, also at another place.
  const [last, moved] = crowded.matter.files!.slice(-2).map(({ relativePath }) => relativePath!);
  // By name `10.txt` comes before `100.txt`, since the point sorts before the zero. The five
  // newcomers thus stand ahead of the last registered papers and would push them out if the first
  // 500 names were taken.
  for (let number = 10; number < 15; number++) await write(`${number}.txt`, `新 ${number}`);
  await write(last!, '改过');
  await rename(join(folder, moved!), join(folder, '改名.txt'));
  const { matter } = await files.syncAnyway(id);
  expect(matter.files).toHaveLength(500);
  // One of the two has its new contents as a second version, the other its new name with a single
  // version. Neither gave way to a newcomer.
  expect(matter.files!.slice(-2)).toMatchObject([{ versions: [{}, {}] }, { relativePath: '改名.txt', versions: [{}] }]);
});

test('Where not all papers find room, copies are left out first', async () => {
  const { id, files, write } = await openCase();
  const numbers = Array.from({ length: 250 }, (_, number) => `${number}.txt`);
  // A file's text is its name, so each paper in one folder has its equal in the other. That makes
  // 500 files with 250 different contents, and the two court papers bring them to 502. In order of
  // names the court's folder comes last and would be cut off.
  for (const folder of ['0 备份', '卷宗']) await Promise.all(numbers.map((name) => write(`${folder}/${name}`, name)));
  for (const name of ['判决.txt', '裁定.txt']) await write(`法院/${name}`, name);
  const { matter } = (await files.sync(id).catch((error: unknown) => error)) as ScanNotice;
  expect(matter.files).toHaveLength(500);
  expect(pathsOf(matter)).toEqual(expect.arrayContaining(['法院/判决.txt', '法院/裁定.txt']));
});

test('Imported files are copied into the folder, those in it stay where they are, and one failure stops no other', async () => {
  const opened = await openCase();
  const { id, files, folder, write, read, file } = opened;
  const outside = await temporaryFolder();
  await mkdir(join(outside, '证据', '子'), { recursive: true });
  await writeFile(join(outside, '证据', '子', '合同.txt'), '租金');
  await writeFile(join(outside, '大.pdf'), '');
  await truncate(join(outside, '大.pdf'), 50 * 1024 * 1024 + 1);
  await write('材料/合同.txt', '已有');
  await write('起诉状.txt', '请求');

  // The first path keeps its folders below `材料`. The second would become `材料/合同.txt`, which is
  // taken, and gets a number. The next two fail. The last two name one file in the case folder,
  // which is registered once and not copied.
  const { matter, failures } = await files.receiveAll(
    id,
    [
      { path: join(outside, '证据', '子', '合同.txt'), nestedPath: '证据/子/合同.txt' },
      { path: join(outside, '证据', '子', '合同.txt') },
      { path: join(outside, '大.pdf') },
      { path: join(outside, 'none.txt') },
      { path: join(folder, '起诉状.txt') },
      { path: join(folder, '起诉状.txt') },
    ],
    '第一批',
  );
  expect(pathsOf(matter)).toEqual(['材料/证据/子/合同.txt', '材料/合同 (1).txt', '起诉状.txt']);
  expect(matter.files).toMatchObject([
    { importedFrom: join(outside, '证据', '子', '合同.txt'), batch: '第一批' },
    {},
    {},
  ]);
  expect(failures.map(({ path }) => path)).toEqual([join(outside, '大.pdf'), join(outside, 'none.txt')]);
  expect(await read('材料/合同.txt')).toBe('已有');
  expect((await readdir(join(folder, '材料'))).toSorted()).toEqual(['合同 (1).txt', '合同.txt', '证据']);

  // Receiving a registered file again renews its batch. With unchanged contents it gets no second
  // version.
  await files.receive(id, join(folder, '起诉状.txt'), '第二批');
  expect(await file('起诉状.txt')).toMatchObject({ batch: '第二批', versions: [{ origin: 'received' }] });
  await expect(files.receive(id, join(outside, '大.pdf'), 'x')).rejects.toThrow('每份材料须不超过 50 MB');
  // The import avoided the name of `材料/合同.txt` without registering it. It is this scan that adds
  // the file, behind those that were imported.
  const scanned = await files.sync(id);
  expect(pathsOf(scanned)).toEqual([...pathsOf(matter), '材料/合同.txt']);
});

test('An import that failed leaves no copy behind, which the next try would double', async () => {
  const { id, store, files, folder } = await openCase();
  const outside = join(await temporaryFolder(), '收据.txt');
  await writeFile(outside, '收到');
  const originals = join(store.directory(id), 'originals');
  await rename(originals, `${originals}-away`);
  // A file where the folder of stored copies should be makes each write into it fail, while the
  // case folder itself still takes files.
  await writeFile(originals, 'as if the disk were full');
  await expect(files.receive(id, outside, '')).rejects.toThrow();
  expect(await readdir(join(folder, '材料'))).toEqual([]);
  await rm(originals);
  await rename(`${originals}-away`, originals);
  // The name comes without a number. A copy left by the first attempt would have made this one `收据
  // (1).txt`.
  expect(pathsOf(await files.receive(id, outside, ''))).toEqual(['材料/收据.txt']);
});

test('A folder reached through a link out of the case folder gets no copies', async () => {
  const { id, files, folder } = await openCase();
  const outside = await temporaryFolder();
  await writeFile(join(outside, 'a.txt'), '甲');
  await symlink(outside, join(folder, '材料'));
  // The import folder is a link to the place the file comes from, so a copy would have been
  // written outside the case. The refusal must come before anything is written, as the next line
  // checks.
  await expect(files.receive(id, join(outside, 'a.txt'), '')).rejects.toThrow('Path escapes workspace');
  expect(await readdir(outside)).toEqual(['a.txt']);
});

test('Names of every kind can be imported, edited and handed over', async () => {
  const { id, files, folder, file, store } = await openCase();
  const outside = await temporaryFolder();
  // The first name has 80 characters of three bytes each in UTF-8, 240 in all, close to the 255
  // that many file systems allow. The others bring characters with a meaning in links, patterns
  // and commands, a letter with a separate accent, a leading point, a leading hyphen and an emoji.
  const names = [
    `${'长'.repeat(80)}.txt`,
    "a'b&c%20 [1] (2)，。！.txt",
    'e\u0301mile.txt',
    '.hidden.txt',
    '-rf.txt',
    '😀.txt',
  ];
  for (const name of names) await writeFile(join(outside, name), `正文 ${name}`);
  const { matter, failures } = await files.receiveAll(
    id,
    names.map((name) => ({ path: join(outside, name) })),
    '',
  );
  expect(failures).toEqual([]);
  // However a long name is dealt with, its ending must stay, since the format of a new file is
  // told by it.
  expect(matter.files!.every(({ name }) => name.endsWith('.txt'))).toBe(true);
  for (const { id: fileId, currentVersionId: versionId } of matter.files!) {
    expect(await files.edit(id, { fileId, versionId }, '正文', '修订')).toMatchObject({ conflict: false });
  }
  const edited = await file(`文书/${"a'b&c%20 [1] (2)，。！"}-工作稿.txt`);
  // The first reference names no version. The package must settle on the one that is current now
  // and give it back in `refs`.
  const { save, refs } = await files.handoff(id, [
    { fileId: edited.id },
    ...matter.files!.map(({ id: fileId }) => ({ fileId })),
  ]);
  expect(refs[0]).toEqual({ fileId: edited.id, versionId: edited.currentVersionId });
  const target = join(folder, '..', '交接.zip');
  await save(target);
  const entries = await new ZipReader(new Uint8ArrayReader(await readFile(target))).getEntries();
  const list = entries.map(({ filename }) => filename);
  // Six imported files, the edited one and the list of contents make eight entries.
  expect(list).toHaveLength(names.length + 2);
  expect(list.at(-1)).toBe('交接清单.json');
  // The number is the place in the order asked for. It also keeps files of equal names apart in
  // the package.
  expect(list[0]).toMatch(/^001-a'b&c%20/);
  const last = entries.at(-1);
  const text = last?.directory === false ? await last.getData(new TextWriter()) : '';
  const manifest = JSON.parse(text) as { files: object[] };
  expect(manifest.files[0]).toEqual({ name: list[0], ...refs[0], sha256: edited.versions[0]!.hash });

  // A kept version that somebody has tampered with is not handed over under its old hash, and no half package stays.
  const { document } = await files.locate(id, refs[0]!);
  const path = store.originalPath(id, document);
  // Permission to write is set first, so that the change goes through whatever mode the stored
  // copy has.
  await chmod(path, 0o600);
  await writeFile(path, '换过的内容');
  const second = join(folder, '..', '再次交接.zip');
  // Preparing the package still works; the hash is compared when it is saved. The check after this
  // one looks for any name with the target's words in it, so a temporary file would be found too.
  await expect((await files.handoff(id, refs)).save(second)).rejects.toThrow('保存的副本已被改动');
  expect((await readdir(join(folder, '..'))).filter((name) => name.includes('再次交接'))).toEqual([]);
});

/**
 * Registers a file and gives it the role `document`, so that edits go into it and not into a
 * working copy. The scan must come first, since the role is set by the file's id, and the entry is
 * read again at the end to return it with its role.
 */
async function withDocument(opened: OpenCase, path: string, contents: string | Uint8Array): Promise<CaseFile> {
  await opened.write(path, contents);
  await opened.files.sync(opened.id);
  await opened.files.update(opened.id, (await opened.file(path)).id, { role: 'document' });
  return opened.file(path);
}

test('Lines of a file made on Windows are found as the window shows them, and new ones end as the others do', async () => {
  const opened = await openCase();
  const draft = await withDocument(opened, '文书/a.txt', '租金\r\n五千元\r\n押金\r\n');
  const ref = { fileId: draft.id, versionId: draft.currentVersionId };
  // The quote has a plain line feed where the file has a carriage return as well. Both lines must
  // be found as one passage, and the added line gets the file's own ending.
  await opened.files.edit(opened.id, ref, '租金\n五千元', '租金\n每月\n六千元');
  expect(await opened.read('文书/a.txt')).toBe('租金\r\n每月\r\n六千元\r\n押金\r\n');
});

test('An edit goes into the working file only while that is what was edited', async () => {
  const opened = await openCase();
  const { id, files, read, write, file } = opened;
  const draft = await withDocument(opened, '文书/a.txt', '\ufeff租金五千，五千元');
  const ref = { fileId: draft.id, versionId: draft.currentVersionId };
  // "五千" stands in the text twice, so it can't be told which one is meant. "五千元" stands there once
  // and is accepted below.
  await expect(files.edit(id, ref, '五千', '六千')).rejects.toThrow('选中文字不唯一');
  // Without a version nobody knows which text the quote was taken from, so the edit is refused
  // although the words occur just once.
  await expect(files.edit(id, { fileId: draft.id }, '五千元', '')).rejects.toThrow('修改必须指定材料版本');
  // In a replacement string of JavaScript "$&" means the matched words. It has to arrive as it
  // stands, and the byte order mark at the start of the file must survive the edit.
  expect(await files.edit(id, ref, '五千元', '$&六千元')).toMatchObject({
    conflict: false,
    message: '已保存文件，供律师复核。',
  });
  expect(await read('文书/a.txt')).toBe('\ufeff租金五千，$&六千元');

  // Somebody else saved meanwhile, and the edit is of a version that is no longer the current one.
  await write('文书/a.txt', '他人所写');
  // No scan has run since the foreign text was written, so the current version is still the edited
  // one. The quote is found in that version, but the file on the disk no longer matches it.
  const late = { fileId: draft.id, versionId: (await file('文书/a.txt')).currentVersionId };
  const result = await files.edit(id, late, '租金', '押金');
  expect(result).toMatchObject({ conflict: true, message: '文件已在外部更新；候选修改已保留，未覆盖工作文件。' });
  expect(await read('文书/a.txt')).toBe('他人所写');
  await files.sync(id);
  const { versions, currentVersionId } = await file('文书/a.txt');
  // The candidate is recorded when the edit comes, the foreign text with the scan after it, hence
  // this order. The candidate carries the mark of a conflict and the foreign version becomes the
  // current one.
  expect(versions.map(({ origin, conflict = false }) => [origin, conflict])).toEqual([
    ['received', false],
    ['agent', false],
    ['agent', true],
    ['external', false],
  ]);
  expect(currentVersionId).toBe(versions[3]!.id);
  expect(await files.workingPath(id, { fileId: draft.id })).toBe(join(opened.folder, '文书/a.txt'));
  // The candidate isn't what lies in the folder, so it is opened as a copy elsewhere. The mask
  // 0o222 covers the write permission of owner, group and others, and all three must be off.
  const copy = await files.workingPath(id, result);
  expect(copy).toContain('opened-copies');
  expect((await stat(copy)).mode & 0o222, 'a copy that another program would save to, and nobody would read').toBe(0);
});

test('Words that are taken out leave no blank too many', async () => {
  const opened = await openCase();
  const { id, files, read } = opened;
  const text = 'First. We sue without notice.\nThe whole rent (in part) is due\n约定 不明确 的';
  let { id: fileId, currentVersionId: versionId } = await withDocument(opened, '文书/a.txt', text);
  // Each edit gives the version for the next. Taking out "First." takes the blank behind it,
  // "without notice" the one before the full stop, "whole" and "(in part)" one of their two. "明确"
  // touches "不", so the blank behind it is the only one there and stays.
  for (const words of ['First.', 'without notice', 'whole', '(in part)', '明确']) {
    ({ fileId, versionId } = await files.edit(id, { fileId, versionId }, words, ''));
  }
  expect(await read('文书/a.txt')).toBe('We sue.\nThe rent is due\n约定 不 的');
});

test('An edit follows a file that was renamed, and stays beside one that an office program has open', async () => {
  const opened = await openCase();
  const { id, files, folder, read, write, file } = opened;
  const draft = await withDocument(opened, '文书/民事起诉状.txt', '租金五千');
  // No scan follows the renaming. The edit has to find the file under its new name by itself and
  // write there, instead of making the old name again.
  await rename(join(folder, '文书/民事起诉状.txt'), join(folder, '文书/民事起诉状（二稿）.txt'));
  const edited = await files.edit(id, { fileId: draft.id, versionId: draft.currentVersionId }, '五千', '六千');
  expect(edited.conflict).toBe(false);
  expect(await read('文书/民事起诉状（二稿）.txt')).toBe('租金六千');

  const place = '文书/民事起诉状（二稿）.txt';
  // Two ways of marking an open file: one puts "~$" in the place of the first two characters of a
  // longer name, the other wraps the whole name. Both must be recognised as belonging to this
  // paper.
  for (const lock of ['~$起诉状（二稿）.txt', '.~lock.民事起诉状（二稿）.txt#']) {
    await write(`文书/${lock}`, '');
    const { currentVersionId } = await file(place);
    const kept = await files.edit(id, { fileId: draft.id, versionId: currentVersionId }, '六千', '七千');
    expect(kept).toMatchObject({ conflict: true, message: expect.stringContaining('正在其他程序中打开') });
    // The change is kept as a version beside the file. Neither the file nor the current version
    // may move, since the other program would later save over them.
    expect([await read(place), (await file(place)).currentVersionId]).toEqual(['租金六千', currentVersionId]);
    await rm(join(folder, '文书', lock));
  }

  // The drive is in the office.
  await rename(folder, `${folder} away`);
  const { currentVersionId } = await file(place);
  // With the folder away, the edit still becomes the current version and is no conflict. The file
  // is owed to the folder, and the scan after its return writes it there.
  const waiting = await files.edit(id, { fileId: draft.id, versionId: currentVersionId }, '六千', '八千');
  expect(waiting).toMatchObject({ conflict: false, message: expect.stringContaining('尚未同步') });
  await rename(`${folder} away`, folder);
  await files.sync(id);
  expect(await read(place)).toBe('租金八千');
});

test('A header is no text that an edit could look for', async () => {
  const { id, files, write, file } = await openCase();
  const headers = { default: new Header({ children: [new Paragraph('草案三')] }) };
  const contract = new Document({ sections: [{ headers, children: [new Paragraph('租金五千元。')] }] });
  await write('合同.docx', await Packer.toBuffer(contract));
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('合同.docx');
  // The words are in the file, but in its header and not in the body that edits work on. The
  // refusal says so, instead of claiming that they don't occur.
  await expect(files.edit(id, { fileId, versionId }, '草案三', '草案四')).rejects.toThrow('页眉和页脚请使用 Word');
});

test('A material is never edited itself, and bytes that are no text are left alone', async () => {
  const opened = await openCase();
  const { id, files, read, write, file } = opened;
  // The asterisks make the word bold, so "未付租金" runs across a plain and a bold piece of the
  // paragraph. The edit has to find it nevertheless.
  const content = { title: '答辩状', subtitle: '案', body: '被告未付**租金**。', platform: 'linux' } as const;
  await write('材料/答辩.docx', await buildDocx(content));
  // In UTF-8 0xd6 opens a sequence of two bytes, and 0xd0 can't be its second, so strict decoding
  // fails. A lenient one would put replacement characters into the working copy.
  await write('材料/旧.txt', Buffer.from([0xd6, 0xd0]));
  const { files: registered = [] } = await files.sync(id);
  const [old, answer] = ['材料/旧.txt', '材料/答辩.docx'].map((path) => {
    const { id: fileId, currentVersionId: versionId } = registered.find(({ relativePath }) => relativePath === path)!;
    return { fileId, versionId };
  });
  const before = await read('材料/答辩.docx');
  await files.edit(id, answer!, '未付租金', '已付租金');
  expect(await read('材料/答辩.docx')).toBe(before);
  const copy = await file('文书/答辩-工作稿.docx');
  expect(copy).toMatchObject({ role: 'document', versions: [{ origin: 'agent' }] });
  const { bytes, document } = await files.bytes(id, { fileId: copy.id });
  expect(paragraphs(await readDocxBody(bytes))).toContain('被告已付租金。');
  expect(document.status).toBe('ready');
  await expect(files.edit(id, old!, '中', '外')).rejects.toThrow('不是 UTF-8 编码');

  await write('Letter.txt', 'The rent is due.');
  await files.sync(id);
  const letter = await file('Letter.txt');
  // The working copy of an English paper gets an English addition to its name, where the Chinese
  // ones get "-工作稿".
  await files.edit(id, { fileId: letter.id, versionId: letter.currentVersionId }, 'is due', 'was due');
  expect(await read('文书/Letter-working copy.txt')).toBe('The rent was due.');
});

/**
 * A version of a result as the record keeps it. Those made here share one `fileId`, so they become
 * versions of one file, and `parentId` tells which version each follows. The slash in the title
 * can't stand in a file name and becomes a hyphen in the tests below.
 */
const result = (fields: Partial<ArtifactRecord>): ArtifactRecord => ({
  id: 'r1',
  fileId: 'result',
  kind: 'draft',
  title: '起诉状/最终',
  body: '请求支付租金。',
  status: 'draft',
  createdAt: '2027-01-01T00:00:00.000Z',
  basedOnRevision: 0,
  ...fields,
});

test('Every version of a result becomes a version of its Word file, beside what somebody changed there', async () => {
  const opened = await openCase();
  const { id, store, files, folder, file } = opened;
  const add = (artifact: ArtifactRecord) => store.mutate(id, (matter) => matter.artifacts.push(artifact));
  const textOf = async (path: string) => paragraphs(await readDocxBody(await readFile(join(folder, path))));
  await add(result({}));
  await files.sync(id);
  expect(await textOf('文书/起诉状-最终.docx')).toContain('请求支付租金。');
  await add(result({ id: 'r2', parentId: 'r1', body: '请求支付租金和利息。' }));
  const saves = (await files.sync(id)).updatedAt;
  // A scan that has nothing to write must not save the case either, or its time of change would
  // move each time somebody looks.
  expect((await files.sync(id)).updatedAt).toBe(saves);
  expect(await file('文书/起诉状-最终.docx')).toMatchObject({
    id: 'result',
    role: 'document',
    versions: [{}, { artifactId: 'r2' }],
  });
  expect(await textOf('文书/起诉状-最终.docx')).toContain('请求支付租金和利息。');

  const theirs = await buildDocx({ title: '律师稿', subtitle: '', body: '律师所改', platform: 'linux' });
  // The foreign file and the model's next version both wait for one scan. It must record the
  // foreign text first, make it current and keep `r3` beside it, rather than write over what
  // somebody has just saved.
  await opened.write('文书/起诉状-最终.docx', theirs);
  await add(result({ id: 'r3', parentId: 'r2', body: '模型所改' }));
  await files.sync(id);
  expect(await textOf('文书/起诉状-最终.docx')).toContain('律师所改');
  const { versions, currentVersionId } = await file('文书/起诉状-最终.docx');
  expect(versions.map(({ artifactId, origin, conflict = false }) => [artifactId, origin, conflict])).toEqual([
    ['r1', 'agent', false],
    ['r2', 'agent', false],
    [undefined, 'external', false],
    ['r3', 'agent', true],
  ]);
  expect(currentVersionId).toBe(versions[2]!.id);

  // Renamed by the lawyer before the next version came: the case must not be stuck on the old name.
  await rename(join(folder, '文书/起诉状-最终.docx'), join(folder, '文书/定稿.docx'));
  await add(result({ id: 'r4', parentId: 'r3', body: '又改' }));
  // The new version looks for its file by id and finds it under the new name. Nothing may depend
  // on the name made from the title.
  await files.sync(id);
  expect((await file('文书/定稿.docx')).id).toBe('result');
});

test('A result that was open in Word during one save gets its next versions again', async () => {
  const opened = await openCase();
  const { id, store, files, folder, write, file } = opened;
  const place = '文书/起诉状-最终.docx';
  const textOf = async () => paragraphs(await readDocxBody(await readFile(join(folder, place)))).join('');
  // Adds a version and tells three things after the scan: whether it was kept beside the file,
  // whether it is the current version, and whether its text is in the working file. The two
  // triples below are the outcomes that make sense together.
  const draft = async (artifactId: string, parentId?: string) => {
    const body = `第${artifactId}稿`;
    await store.mutate(id, ({ artifacts }) =>
      artifacts.push(result({ id: artifactId, body, ...(parentId && { parentId }) })),
    );
    await files.sync(id);
    const { versions, currentVersionId } = await file(place);
    const { conflict = false, id: versionId } = versions.find((version) => version.artifactId === artifactId)!;
    return [conflict, currentVersionId === versionId, (await textOf()).includes(body)];
  };
  const written = [false, true, true];
  const keptBeside = [true, false, false];
  expect(await draft('一')).toEqual(written);
  await write('文书/~$起诉状-最终.docx', '');
  expect(await draft('二', '一')).toEqual(keptBeside);
  await rm(join(folder, '文书/~$起诉状-最终.docx'));
  // The second version never reached the file, yet the third, which follows it, is written. One
  // save kept beside must not hold up the whole chain.
  expect(await draft('三', '二')).toEqual(written);

  const [first] = (await file(place)).versions;
  const { token } = await files.previewRestore(id, { fileId: 'result', versionId: first!.id });
  await write('文书/~$起诉状-最终.docx', '');
  // The preview was made before the file was opened. The refusal must not use up its token, since
  // the same one works after the program is closed; once applied, it has expired.
  await expect(files.applyRestore(id, token)).rejects.toThrow('请在那里保存并关闭后再恢复');
  await rm(join(folder, '文书/~$起诉状-最终.docx'));
  await files.applyRestore(id, token);
  await expect(files.applyRestore(id, token)).rejects.toThrow('恢复预览已过期');
  expect(await textOf()).toContain('第一稿');
  // The file now holds the first text again, while the new version follows the third. A restored
  // file must still take the next version.
  expect(await draft('四', '三')).toEqual(written);
  expect((await readdir(join(folder, '文书'))).filter((name) => name.includes('.corvelane-'))).toEqual([]);
});

test('A result whose file a crash kept from being written gets it at the next start, but not after it was deleted', async ({
  skip,
}) => {
  const opened = await openCase();
  const { id, store, files, folder } = opened;
  skip(store.graph !== undefined, 'There, what writes the file is loaded before it can be held up here.');
  await store.mutate(id, (matter) => matter.artifacts.push(result({ title: '意见' })));
  const registered = new Promise<void>((resolve) => {
    // Stops the scan between registering the version and writing its file: the call reports that
    // it was reached, then waits for good, as if the process had died there.
    vi.mocked(publishStoredVersion).mockImplementationOnce(() => {
      resolve();
      return new Promise(() => undefined);
    });
  });
  // This scan won't end, so it isn't awaited. The empty `catch` keeps a late failure from being
  // reported as an unhandled rejection.
  files.sync(id).catch(() => undefined);
  await registered;
  expect(await readdir(folder)).toEqual(['文书']);

  const restarted = await opened.reopen();
  // The version is registered but its file was never written, so it is still owed and this scan
  // writes it, without a second version.
  await restarted.files.sync(id);
  const { id: fileId, versions } = await restarted.file('文书/意见.docx');
  expect(versions).toHaveLength(1);
  await restarted.files.organize(id, [{ fileId, toPath: '意见.docx' }], { commandId: 'c', title: '归档' });
  // From the record, a file deleted by hand looks much like one that was never written. It must
  // stay missing, also after the next restart, or people could never get rid of a result.
  await rm(join(folder, '意见.docx'));
  expect((await restarted.files.sync(id)).files).toMatchObject([{ missing: true }]);
  expect((await (await restarted.reopen()).files.sync(id)).files).toMatchObject([{ missing: true }]);
});

test('Documents from before there were case files get one each', async () => {
  const opened = await openCase();
  const { id, store, files, write, folder } = opened;
  const outside = join(await temporaryFolder(), '旧合同.txt');
  await writeFile(outside, '租金');
  await write('在内.txt', '收据');
  const parser = async () => ({ status: 'ready', anchors: [] }) as const;
  // `importFile` adds a document to the record without a case file, which gives the state that the
  // scan has to complete.
  for (const path of [outside, join(folder, '在内.txt')])
    await store.importFile(id, path, async () => ({ ...(await parser()), anchors: [] }));
  const matter = await files.sync(id);
  // The paper from outside is copied into the folder, the one inside stays where it is. Each case
  // file takes its document's id, and no document is added for a file that already has one.
  expect(pathsOf(matter)).toEqual(['材料/旧合同.txt', '在内.txt']);
  expect(matter.files!.map(({ id, versions }) => [id, versions[0]!.origin])).toEqual(
    matter.documents.map(({ id }) => [id, 'legacy']),
  );
  expect(matter.documents).toHaveLength(2);
});

test('A lost original keeps nothing else from being recorded, an altered one does', async () => {
  const opened = await openCase();
  const { id, store, files, write } = opened;
  await write('a.txt', '甲');
  await write('b.txt', '乙');
  // `scan` registers the papers without waiting for the history, so that a stored copy can be
  // taken away before the reopened case records it.
  const serial = files.scan(id);
  const { files: registered = [] } = await serial;
  const original = (index: number) =>
    store.originalPath(id, { id: registered[index]!.currentVersionId, format: 'txt' });
  const reopened = await opened.reopen();
  await rm(original(0));
  await reopened.files.sync(id);
  // The history takes up what it can: the paper whose copy is gone is left out, the other is
  // recorded.
  expect((await reopened.files.versions.load(id)).manifest.map(({ fileId }) => fileId)).toEqual([registered[1]!.id]);

  await write('c.txt', '丙');
  const { files: all = [] } = await reopened.files.scan(id);
  const again = await reopened.reopen();
  // A lost copy is merely absent, but an altered one would go into the history as something that
  // was never received. So the recording fails as a whole.
  await writeFile(store.originalPath(id, { id: all[2]!.currentVersionId, format: 'txt' }), 'altered');
  await expect(again.files.sync(id)).rejects.toThrow('版本记录失败：材料快照完整性检查失败');
});

test('A lost history is written anew from the kept versions, and says that it was broken', async () => {
  const opened = await openCase();
  const { id, files, write } = opened;
  await write('a.txt', '甲');
  await files.sync(id);
  await rm(files.versions.gitdir(id), { recursive: true });
  const told = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => told.mockRestore());
  const reopened = await opened.reopen();
  const { entries, breaks } = await reopened.files.history(id);
  expect(entries).toHaveLength(1);
  expect(breaks).toHaveLength(1);
  expect(told).toHaveBeenCalledOnce();
  const git = (...args: string[]) =>
    execFileSync('git', ['--git-dir', files.versions.gitdir(id), ...args], { encoding: 'utf8', stdio: 'pipe' });
  expect(git('show', 'history:workspace/a.txt')).toBe('甲');
  expect(git('log', 'history')).toContain('The history begins anew');
  // The objects written anew must pass Git's own strict check. Objects that no name leads to are
  // left aside.
  git('fsck', '--strict', '--no-dangling');
  await write('a.txt', '乙');
  await reopened.files.sync(id);
  // The rebuilt history has one commit for the kept versions, and the new text adds a second one
  // on top.
  expect(git('log', '--format=%H', 'history').trim().split('\n')).toHaveLength(2);
});

test.each([
  { damaged: 'the name of the last commit', place: () => 'refs/heads/history', commits: 3 },
  { damaged: 'the last commit', place: (head: string) => `objects/${head.slice(0, 2)}/${head.slice(2)}`, breaks: 1 },
  { damaged: 'the trail of events', place: () => '../file-history.json' },
  { damaged: 'the trail of events with its copy', place: () => '../file-history.json', andCopy: true, breaks: 1 },
])('Where $damaged was emptied, questions and edits go on', async ({ place, breaks, commits, andCopy }) => {
  const opened = await openCase();
  const { id, files, write } = opened;
  for (const text of ['甲', '乙']) {
    await write('a.txt', text);
    await files.sync(id);
  }
  const { head } = await files.versions.load(id);
  // The places are relative to the repository, so `../` leads to the file beside it. With
  // `andCopy` the backup is emptied as well, and there is nothing left to mend the trail from.
  for (const copy of andCopy ? ['', '.bak'] : [''])
    await writeFile(join(files.versions.gitdir(id), place(head!) + copy), '');
  const told = vi.spyOn(console, 'error').mockReturnValue();
  // Within the same second, the same changes give the same commit.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5000 });
  onTestFinished(() => void (told.mockRestore(), vi.useRealTimers()));
  const reopened = await opened.reopen();
  await reopened.files.sync(id);
  await write('a.txt', '丙');
  await reopened.files.sync(id);
  const git = (...args: string[]) =>
    execFileSync('git', ['--git-dir', files.versions.gitdir(id), ...args], { encoding: 'utf8', stdio: 'pipe' });
  expect(git('show', 'history:workspace/a.txt')).toBe('丙');
  // For the rows without a number the history must have no `breaks` at all: the optional chaining
  // gives undefined, which is what is expected there.
  expect((await reopened.files.history(id)).breaks?.length).toBe(breaks);
  if (commits) expect(git('log', '--format=%H', 'history').trim().split('\n')).toHaveLength(commits);
});

test('References lead to exactly what they name, in whichever case it is', async () => {
  const opened = await openCase();
  const { id, store, files, write, file } = opened;
  await write('a.txt', '甲');
  await write('x.zip', 'x');
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('a.txt');
  const ref = { fileId, versionId };
  const other = await store.create({ name: '另案', position: '被告', objective: '驳回' });
  // A link with both ids, an absolute path in the case folder and, in other tests, a relative path
  // all lead to the same reference.
  expect(await files.resolveFile(id, `corvelane-file:${fileId}:${versionId}`)).toEqual(ref);
  expect(await files.resolveFile(id, join(opened.folder, 'a.txt'))).toEqual(ref);
  await expect(files.resolveFile(id, 'x.zip')).rejects.toThrow('当前文件暂不支持案件预览');
  await expect(files.resolveFile(id, '/etc/hosts')).rejects.toThrow('Path escapes workspace');
  await expect(files.locate(id, { fileId, versionId: 'x' })).rejects.toThrow('文件版本不属于当前案件');

  const found = { matterId: id, matterName: '张某诉王某', fileName: 'a.txt', ref };
  // An anchor's id is that of its document with the number of the paragraph behind it, so the
  // first paragraph of this version ends in "-1".
  const anchor = { text: '甲', id: `${versionId}-1` };
  expect(await files.resolveHistoricalReference(other.id, ref)).toEqual(found);
  expect(await files.resolveHistoricalReference(other.id, { anchorId: anchor.id })).toMatchObject({ ...found, anchor });
  // Each wrong reference gets its own message. An empty `fileId` beside an anchor already counts
  // as naming both, and a file without its version is too vague to be looked up across cases.
  for (const [reference, message] of [
    [{ anchorId: anchor.id, fileId: '' }, '不能同时指定'],
    [[], '必须提供明确的来源标识'],
    [{ fileId, versionId: 'gone' }, '在当前账号中不可用'],
    [{ fileId }, '无效的案件或材料标识'],
  ] as const) {
    await expect(files.resolveHistoricalReference(id, reference)).rejects.toThrow(message);
  }
});

test('Notes on files change only what they are about', async () => {
  const opened = await openCase();
  const { id, files, write, file } = opened;
  await write('a.txt', '甲');
  const { revision } = await files.sync(id);
  const { id: fileId, currentVersionId, versions } = await file('a.txt');
  // The last two fields are none that a note may set. The cast gets them past the type check, and
  // the expected entry shows that id and versions stay as they were.
  const noted = await files.update(id, fileId, {
    category: 'evidence',
    source: '客户',
    id: 'x',
    versions: [],
  } as object);
  expect(noted.files).toMatchObject([{ id: fileId, category: 'evidence', source: '客户', versions }]);
  // The category is kept at the document as well, and both must change together. The whole update
  // counts as one revision.
  expect(noted.documents[0]!.category).toBe('evidence');
  expect(noted.revision).toBe(revision + 1);
  await expect(files.update(id, fileId, { batch: 'x'.repeat(301) })).rejects.toThrow('来源或批次过长');
  const reviewed = await files.review(id, { fileId }, 'review');
  // The review notes the revision it was made on, so that later changes of the case can be told
  // from what was reviewed.
  expect(reviewed.files![0]!.versions[0]).toMatchObject({ reviewedRevision: noted.revision });

  const item = {
    kind: 'evidence',
    status: 'open',
    text: ' 付款 ',
    notes: '',
    sources: [`${currentVersionId}-1`],
  } as const;
  const { workpapers } = await files.saveWorkpaper(id, { ...item, sources: [...item.sources] });
  const changed = { ...item, id: workpapers![0]!.id, status: 'confirmed', sources: [] } as const;
  // Saving with a known id replaces the entry and puts its former state into its history. The
  // blanks around the text are kept, and emptying the sources is allowed.
  expect((await files.saveWorkpaper(id, { ...changed, sources: [] })).workpapers).toMatchObject([
    { text: ' 付款 ', status: 'confirmed', history: [{ status: 'open', text: ' 付款 ' }] },
  ]);
  await expect(files.saveWorkpaper(id, { ...item, sources: ['x-1'] })).rejects.toThrow('来源不属于当前案件');
});

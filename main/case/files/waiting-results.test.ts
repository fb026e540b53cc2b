import { readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { expect, test, vi } from 'vitest';
import type { ArtifactRecord } from '../../../common/case.ts';
import { openCase, temporaryFolder } from '../testing/open-case.ts';

const closed = vi.hoisted((): { folder?: string | undefined; disc?: string | undefined } => ({}));
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const opendir: typeof fs.opendir = async (path, options) => {
    if (path === closed.folder) throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
    return fs.opendir(path, options);
  };
  const mkdir = (async (path: string, options) => {
    if (closed.disc && path.startsWith(closed.disc)) throw Object.assign(new Error('EROFS'), { code: 'EROFS' });
    return fs.mkdir(path, options);
  }) as typeof fs.mkdir;
  return { ...fs, opendir, mkdir };
});

const result = (id: string, fields: Partial<ArtifactRecord> = {}): ArtifactRecord => ({
  id,
  kind: 'draft',
  title: '起诉状',
  body: '请求支付租金。',
  status: 'draft',
  createdAt: '2027-01-01T00:00:00.000Z',
  basedOnRevision: 0,
  ...fields,
});

test('A result that can’t be written into the folder waits, and the case goes on', async () => {
  const { id, store, files, folder, write, file } = await openCase();
  await write('文书', 'a file where the folder of drafts should be');
  await write('合同.txt', '租金五千');
  await store.mutate(id, (matter) => matter.artifacts.push(result('r1'), result('r2', { parentId: 'r1' })));
  const { matter, notice } = await files.syncAnyway(id);
  expect(matter.files?.map(({ relativePath }) => relativePath)).toEqual(['合同.txt']);
  const reason = '所需文件夹的名称已被一个文件占用，请将该文件改名或移走。';
  expect(notice?.message).toBe(
    `已保存在案件中，但暂时无法写入案件文件夹，稍后会自动重试：起诉状、起诉状。原因：${reason}`,
  );
  expect(notice?.waiting.map((record) => [record.id, record.reason])).toEqual([
    ['r1', reason],
    ['r2', reason],
  ]);
  expect(inspect(notice)).not.toContain('租金五千');

  await rm(join(folder, '文书'));
  expect((await files.syncAnyway(id)).notice).toBeUndefined();
  expect(await file('文书/起诉状.docx')).toMatchObject({ versions: [{ artifactId: 'r1' }, { artifactId: 'r2' }] });
  expect(await readdir(join(folder, '文书'))).toEqual(['起诉状.docx']);

  // Older versions linked them only afterwards, and a crash could come in between.
  await store.mutate(id, (matter) => matter.artifacts.forEach((artifact) => delete artifact.fileId));
  const { artifacts } = await files.sync(id);
  const { id: fileId } = await file('文书/起诉状.docx');
  expect(artifacts.map((artifact) => artifact.fileId)).toEqual([fileId, fileId]);
});

test('A draft for a case on a disc can be read and sent at once, and is written when the folder takes it', async ({
  onTestFinished,
}) => {
  const { id, store, files, folder, write, file } = await openCase();
  await write('合同.txt', '租金五千');
  closed.disc = folder;
  onTestFinished(() => void (closed.disc = undefined));
  await store.mutate(id, (matter) => matter.artifacts.push(result('r1')));
  const { notice } = await files.syncAnyway(id);
  expect(notice?.message).toBe(
    '已保存在案件中，但暂时无法写入案件文件夹，稍后会自动重试：起诉状.docx。原因：文件夹不可写入，请检查权限，或确认磁盘不是只读的。',
  );
  const { id: fileId, currentVersionId: versionId } = await file('文书/起诉状.docx');
  expect(await readFile(await files.workingPath(id, { fileId, versionId }))).toEqual(
    (await files.bytes(id, { fileId, versionId })).bytes,
  );
  const outside = join(await temporaryFolder(), '收据.txt');
  await writeFile(outside, '收到');
  await expect(files.receive(id, outside, '')).rejects.toThrow('EROFS');

  closed.disc = undefined;
  expect((await files.syncAnyway(id)).notice).toBeUndefined();
  expect(await readdir(join(folder, '文书'))).toEqual(['起诉状.docx']);
});

test('While the drive with the folder is away, nothing is written in its place and no file counts as deleted', async () => {
  const { id, store, files, folder, write } = await openCase();
  await write('合同.txt', '租金五千');
  await files.sync(id);
  const elsewhere = join(await temporaryFolder(), 'drive');
  await rename(folder, elsewhere);
  await store.mutate(id, (matter) => matter.artifacts.push(result('r1')));
  const { matter, notice } = await files.syncAnyway(id);
  expect(matter.files).toMatchObject([{ relativePath: '合同.txt' }]);
  expect(matter.files![0]).not.toHaveProperty('missing');
  expect(notice?.message).toContain(`无法访问案件文件夹：${folder}。`);
  const outside = join(await temporaryFolder(), '收据.txt');
  await writeFile(outside, '收到');
  await expect(files.receive(id, outside, '')).rejects.toThrow('无法访问案件文件夹');
  await expect(readdir(folder)).rejects.toThrow('ENOENT');

  await rename(elsewhere, folder);
  expect((await files.syncAnyway(id)).notice).toBeUndefined();
  expect((await readdir(folder)).toSorted()).toEqual(['合同.txt', '文书'].toSorted());
  expect((await files.history(id)).entries.map(({ kind }) => kind)).toEqual(['created', 'created']);
});

test('A folder that the system keeps closed is not taken for an empty one', async ({ onTestFinished }) => {
  const { id, files, folder, write } = await openCase();
  await write('合同.txt', '租金五千');
  await files.sync(id);
  closed.folder = folder;
  onTestFinished(() => void (closed.folder = undefined));
  const { matter, notice } = await files.syncAnyway(id);
  expect(notice?.message).toContain(`系统不允许本程序读取案件文件夹：${folder}。`);
  expect(matter.files![0]).not.toHaveProperty('missing');
});

import { truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { documentJobs } from '../documents/document-jobs.ts';
import { openCase } from '../testing/open-case.ts';

const refused = vi.hoisted(() => ({ copyFile: 'none', lstat: 'none', folder: 'none', freeBytes: Infinity }));
/** Windows refuses files with a virus, and those that lie only in the cloud, for reasons that Node has no name for. */
const refuse = () => Promise.reject(Object.assign(new Error('UNKNOWN: unknown error, open'), { code: 'UNKNOWN' }));
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const copyFile: typeof fs.copyFile = (source, ...args) =>
    String(source).endsWith(refused.copyFile) ? refuse() : fs.copyFile(source, ...args);
  const lstat = (path: string, ...args: []) =>
    String(path).endsWith(refused.lstat) ? refuse() : fs.lstat(path, ...args);
  const readdir = ((path: string, ...args: []) =>
    String(path).endsWith(refused.folder) ? refuse() : fs.readdir(path, ...args)) as typeof fs.readdir;
  const statfs = async () => ({ bavail: refused.freeBytes, bsize: 1 });
  return { ...fs, copyFile, lstat, readdir, statfs };
});

test('A file that the system refuses to read is named, and the others are taken in', async () => {
  const { id, files, write } = await openCase();
  await write('已知.txt', '旧');
  await files.sync(id);

  await write('已知.txt', '已改');
  await write('病毒.txt', '甲');
  await write('云端.txt', '乙');
  await write('合同.txt', '丙');
  Object.assign(refused, { copyFile: '病毒.txt', lstat: '云端.txt' });
  const hash = vi.spyOn(documentJobs, 'hash').mockImplementationOnce(refuse);
  const { matter, notice } = await files.syncAnyway(id);
  expect(hash.mock.calls[0]).toEqual([expect.stringContaining('已知.txt')]);
  expect(notice?.message.match(/[^：、]+\.txt/g)?.toSorted()).toEqual(['云端.txt', '已知.txt', '病毒.txt'].toSorted());
  expect(matter.files).toMatchObject([{ name: '已知.txt', versions: [{}] }, { name: '合同.txt' }]);
  expect(matter.files!.some(({ missing }) => missing)).toBe(false);

  refused.copyFile = refused.lstat = 'none';
  expect((await files.sync(id)).files).toHaveLength(4);
});

test('A folder in the case that nobody may look into is named, and its papers don’t count as deleted', async () => {
  const { id, files, write } = await openCase();
  await write('证据/密件/已知.txt', '旧');
  await write('合同.txt', '丙');
  await write('$RECYCLE.BIN/已删除.txt', '丁');
  expect((await files.sync(id)).files).toHaveLength(2);

  Object.assign(refused, { folder: '密件', lstat: '已知.txt' });
  const { matter, notice } = await files.syncAnyway(id);
  expect(notice?.message).toBe('以下文件无法读取，未更新：证据/密件/。请关闭占用它的程序或检查权限后重试。');
  expect(matter.files!.some(({ missing }) => missing)).toBe(false);
  Object.assign(refused, { folder: 'none', lstat: 'none' });
  expect((await files.syncAnyway(id)).notice).toBeUndefined();
});

test('Papers that would fill the disk are named until there is room; letters are taken in all the same', async () => {
  const { id, files, write, folder } = await openCase();
  await write('信.txt', '甲');
  await write('空.pdf', '');
  await truncate(join(folder, '空.pdf'), 40_000_000);
  refused.freeBytes = 2_020_000_000;
  const { matter, notice } = await files.syncAnyway(id);
  expect(matter.files).toMatchObject([{ name: '信.txt' }]);
  expect(notice?.message).toBe('磁盘剩余空间不足 2 GB，以下文件未加入案件：空.pdf。请腾出空间。');
  refused.freeBytes = Infinity;
  expect((await files.sync(id)).files).toHaveLength(2);
});

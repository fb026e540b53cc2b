import { randomUUID } from 'node:crypto';
import { readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { patiently } from '../../../base/patiently.ts';
import { hash } from '../record/file-identity.ts';
import { openCase, temporaryFolder } from '../testing/open-case.ts';
import { publishWorkingVersion } from './working-copies.ts';

/** Whether another program holds the files so that the system lets nobody move them. */
const held = vi.hoisted(() => ({ isHeld: false }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const renameSync: typeof fs.renameSync = (from, to) => {
    if (held.isHeld) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
    fs.renameSync(from, to);
  };
  return { ...fs, renameSync };
});

const bytes = (text: string) => Buffer.from(text);

test('A working file is replaced only while it holds what is expected', async () => {
  const folder = await temporaryFolder();
  const path = join(folder, 'a.txt');
  const old = await hash(bytes('旧'));
  expect(await publishWorkingVersion(path, bytes('旧'), old)).toBe('conflict');
  expect(await publishWorkingVersion(path, bytes('旧'))).toBe('published');
  const files = await readdir(folder);
  expect(await publishWorkingVersion(path, bytes('旧'))).toBe('published');
  expect(await readdir(folder)).toEqual(files);
  expect(await publishWorkingVersion(path, bytes('另'))).toBe('conflict');
  expect(await readdir(folder)).toEqual(files);

  const both = [publishWorkingVersion(path, bytes('一'), old), publishWorkingVersion(path, bytes('二'), old)];
  expect(await Promise.all(both)).toEqual(['published', 'conflict']);
  expect(await readFile(path, 'utf8')).toBe('一');
  await expect(publishWorkingVersion(path, bytes('三'), undefined, () => true)).rejects.toThrow('任务已取消');
});

test('A name as long as the system allows can still be replaced', async () => {
  const path = join(await temporaryFolder(), `${'长'.repeat(83)}.txt`);
  await writeFile(path, '旧');
  expect(await publishWorkingVersion(path, bytes('新'), await hash(bytes('旧')))).toBe('published');
});

test.each(['by writing a new file', 'into the file itself'])(
  'Two programs that save at once, the other one %s, lose neither text',
  async (way) => {
    const folder = await temporaryFolder();
    const path = join(folder, 'a.txt');
    for (let round = 0; round < 150; round++) {
      const [before, ours, theirs] = ['旧', '我方', '律师'].map((text) => bytes(`${text} ${round}`.repeat(50)));
      await writeFile(path, before!);
      const publishing = publishWorkingVersion(path, ours!, await hash(before!));
      await new Promise((resolve) => setTimeout(resolve, Math.random() * 6));
      if (way === 'into the file itself') {
        await writeFile(path, theirs!);
      } else {
        await writeFile(`${path}.${round}`, theirs!);
        await patiently(() => rename(`${path}.${round}`, path));
      }
      // Ours is kept as a version of the case in any case, so theirs is what must be found here.
      await publishing;
      expect(await readFile(path, 'utf8'), `round ${round}`).toBe(theirs!.toString());
    }
  },
);

test('A file that another program holds without a sign of it keeps its text, and the edit is kept beside it', async ({
  onTestFinished,
}) => {
  const { id, files, folder, write, read, file } = await openCase();
  await write('起诉状.txt', '租金五千');
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('起诉状.txt');
  await files.update(id, fileId, { role: 'document' });
  held.isHeld = true;
  onTestFinished(() => void (held.isHeld = false));
  const edited = await files.edit(id, { fileId, versionId }, '五千', '六千');
  expect(edited).toMatchObject({ conflict: true, message: expect.stringContaining('正在其他程序中打开') });
  expect(await file('起诉状.txt')).toMatchObject({ currentVersionId: versionId, versions: [{}, { conflict: true }] });
  held.isHeld = false;
  // The lawyer has it put in later, from the version beside the file.
  expect(await files.edit(id, edited, '六千', '七千')).toMatchObject({ conflict: false });
  expect([await readdir(folder), await read('起诉状.txt')]).toEqual([['起诉状.txt'], '租金七千']);
});

test('A working file that a crash caught being replaced is there again, and a deleted one stays deleted', async () => {
  const opened = await openCase();
  const { id, folder, write, read } = opened;
  const name = '起诉状.txt';
  await write(name, '旧');
  await opened.files.sync(id);
  const hidden = `${name}.taken.corvelane-${randomUUID()}.tmp`;
  await rename(join(folder, name), join(folder, hidden));
  // Half of a version that was being written, a copy that older versions left, and a text that is kept nowhere else.
  const left = ['.new', '', ''].map((mark) => `${name}${mark}.corvelane-${randomUUID()}.tmp`);
  for (const [index, text] of ['半', '旧', '律师所写'].entries()) await write(left[index]!, text);
  const { files, reopen } = await opened.reopen();
  await files.history(id);
  expect(await read(name)).toBe('旧');
  expect((await files.sync(id)).files).toMatchObject([{ relativePath: name, versions: [{}] }]);
  expect((await readdir(folder)).toSorted()).toEqual([name, left[2]!].toSorted());
  await rm(join(folder, name));
  expect((await (await reopen()).files.sync(id)).files).toMatchObject([{ missing: true }]);
});

import { randomUUID } from 'node:crypto';
import { readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hash } from '../record/file-identity.ts';
import { openCase, temporaryFolder } from '../testing/open-case.ts';
import { publishWorkingVersion } from './working-copies.ts';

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
        await rename(`${path}.${round}`, path);
      }
      // Ours is kept as a version of the case in any case, so theirs is what must be found here.
      await publishing;
      expect(await readFile(path, 'utf8'), `round ${round}`).toBe(theirs!.toString());
    }
  },
);

test('A working file that a crash caught being replaced is there again, and a deleted one stays deleted', async () => {
  const opened = await openCase();
  const { id, folder, write, read } = opened;
  const name = '起诉状.txt';
  await write(name, '旧');
  await opened.files.sync(id);
  const taken = async () => (await readdir(folder)).filter((name) => name.includes('.taken.'));
  const hidden = `${name}.taken.corvelane-${randomUUID()}.tmp`;
  await rename(join(folder, name), join(folder, hidden));
  const { files, reopen } = await opened.reopen();
  await files.history(id);
  expect(await read(name)).toBe('旧');
  expect((await files.sync(id)).files).toMatchObject([{ relativePath: name, versions: [{}] }]);
  expect(await taken()).toEqual([]);
  await rm(join(folder, name));
  expect((await (await reopen()).files.sync(id)).files).toMatchObject([{ missing: true }]);
});

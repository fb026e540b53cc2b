/*
 * Checks on real folders that a case recovers after its drive was away, which renaming the folder
 * stands for. The first test has a draft waiting to be written and no watch on the folder; the
 * second loses a watch and needs it back. Only intervals are faked, so the 20-second retry can be
 * brought on at will, while the file system and the short quiet time before a scan run in real
 * time.
 */
import { existsSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openCase } from '../testing/open-case.ts';
import { FolderWatchers } from './folder-watchers.ts';

test('A draft that was made while the drive was away is in its folder soon after, though nobody opens the case', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { id, store, files, folder } = await openCase();
  const watchers = new FolderWatchers();
  onTestFinished(() => watchers.close());
  watchers.keepWriting(files);
  await rename(folder, `${folder} away`);
  const text = { kind: 'draft', title: '意见', body: '请付款。', status: 'draft' } as const;
  await store.mutate(id, ({ artifacts }) => artifacts.push({ id: 'r', ...text, createdAt: '', basedOnRevision: 0 }));
  await files.syncAnyway(id);
  // Goes past the 20 seconds of a retry, so one comes while the folder is still gone, and the
  // draft has to stay owed through it.
  vi.advanceTimersByTime(30_000);
  await rename(`${folder} away`, folder);
  // A look that began while the drive was away may end later.
  const isWritten = () => {
    vi.advanceTimersByTime(30_000);
    expect(existsSync(join(folder, '文书/意见.docx'))).toBe(true);
  };
  await vi.waitFor(isWritten, { timeout: 20_000, interval: 500 });
  await files.drain();
  expect(await store.owing()).toEqual([]);
});

// Other systems tell of an unplugged drive, and not of a renamed folder.
test.runIf(process.platform === 'linux')('A folder whose drive was away for a while is watched again', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { id, store, files, folder, write } = await openCase();
  await write('函.txt', '第一稿');
  const watchers = new FolderWatchers();
  onTestFinished(() => watchers.close());
  watchers.keepWriting(files);
  watchers.watch(await files.sync(id), files);
  const versions = async () => (await store.get(id)).files![0]!.versions.length;
  await rename(folder, `${folder} away`);
  // Told by the system, which takes its time.
  await vi.waitFor(() => expect(watchers['watchers'].size).toBe(0), { timeout: 20_000 });
  await rename(`${folder} away`, folder);
  // Nothing watches the folder at this moment, so this text is found by the reading that follows
  // the new watch.
  await write('函.txt', '第二稿，写于离线时');
  vi.advanceTimersByTime(30_000);
  await vi.waitFor(async () => expect(await versions()).toBe(2), { timeout: 20_000 });
  // The watch is set before the second version is read, so by now it is there to notice this one.
  await write('函.txt', '第三稿');
  await vi.waitFor(async () => expect(await versions()).toBe(3), { timeout: 20_000 });
  await files.drain();
});

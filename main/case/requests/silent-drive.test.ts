import { join, sep } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { listCases } from './project-actions.ts';
import { openCase } from '../testing/open-case.ts';
import { FolderWatchers } from '../owners/folder-watchers.ts';

const drive = vi.hoisted(() => ({ asked: 0 }));

/** Whatever lies in a folder "drive" never answers. */
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const silent = <Path, Answer>(ask: (path: Path) => Promise<Answer>) => {
    return (path: Path, ...more: []): Promise<Answer> => {
      if (!String(path).includes(`${sep}drive${sep}`)) return ask(path, ...more);
      drive.asked++;
      return new Promise(() => undefined);
    };
  };
  return { ...real, stat: silent(real.stat), opendir: silent(real.opendir) };
});

vi.mock('node:timers/promises', async (original) => {
  const real = await original<typeof import('node:timers/promises')>();
  const setTimeout: typeof real.setTimeout = (ms = 0, ...more) => real.setTimeout(ms / 50, ...more);
  return { ...real, setTimeout };
});

test('Cases on a drive that never answers hold up no others, and take hardly a thread of the program', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { store, files, folder } = await openCase();
  const text = { kind: 'draft', title: '意见', body: '请付款。', status: 'draft', basedOnRevision: 0 } as const;
  for (let index = 0; index < 30; index++) {
    const { id } = await store.create({ name: '他案', position: '原告', objective: '收回租金' });
    await store.mutate(id, (matter) => {
      matter.projectPath = join(folder, 'drive', String(index));
      // The last one changed is the first in the list.
      if (index === 29) matter.artifacts.push({ id: 'r', ...text, createdAt: '' });
    });
  }
  expect((await listCases({ store })).filter(({ isFree }) => isFree)).toEqual([]);

  const watchers = new FolderWatchers();
  onTestFinished(() => watchers.close());
  watchers.keepWriting(files);
  const owing = vi.spyOn(store, 'owing');
  for (let minute = 1; minute <= 10; minute++) {
    vi.advanceTimersByTime(60_000);
    await Promise.all(owing.mock.results.map(({ value }) => value));
  }
  await files.drain();
  expect(drive.asked).toBeLessThanOrEqual(2);
});

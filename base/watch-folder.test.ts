/*
 * Runs the folder watcher on real temporary folders and checks which changes it reports and when
 * it declares the watch ended. Each test gets its own tree and mocked callbacks from `watch`, then
 * wraps a change in `isTold`, which turns the calls of `onChange` into a yes or no. The outcome
 * rests on short pauses, since the system reports changes with a delay.
 */
import { chmodSync, mkdirSync, renameSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchFolder } from './watch-folder.ts';

async function watch() {
  // The watched folder lies one level below, so a test can rename it to a sibling and the cleanup
  // still removes both.
  const parent = await mkdtemp(join(tmpdir(), 'corvelane-watch-'));
  const root = join(parent, 'case');
  await mkdir(join(root, 'a', 'b'), { recursive: true });
  await writeFile(join(root, 'a', 'b', 'letter.txt'), '1');
  const onChange = vi.fn();
  const onEnd = vi.fn();
  const watcher = watchFolder(root, { isIgnored: (name) => name === '.git', onChange, onEnd });
  onTestFinished(async () => {
    watcher.close();
    await rm(parent, { recursive: true, force: true });
  });
  const quiet = () => new Promise((resolve) => setTimeout(resolve, 100));
  await quiet();
  /** Whether the watcher told of what was done. */
  const isTold = async (work: () => Promise<unknown>) => {
    // Events of earlier steps must arrive before the mock is cleared, or they would count as
    // caused by `work`.
    await quiet();
    onChange.mockClear();
    await work();
    await quiet();
    return onChange.mock.calls.length > 0;
  };
  return { parent, root, onEnd, isTold, at: (...names: string[]) => join(root, ...names) };
}

test('Every save is told, also of a file that was saved by renaming, and in folders that came later', async () => {
  const { at, isTold } = await watch();
  const save = async (path: string) => {
    await writeFile(`${path}.new`, 'text');
    await rename(`${path}.new`, path);
  };
  // One save proves little: a watch bound to the replaced file would only fall silent from the
  // second save on.
  for (let time = 0; time < 3; time++) expect(await isTold(() => save(at('a', 'b', 'letter.txt')))).toBe(true);
  expect(await isTold(() => writeFile(at('a', 'b', 'letter.txt'), 'in place'))).toBe(true);

  await mkdir(at('new', 'deep', 'deeper'), { recursive: true });
  expect(await isTold(() => writeFile(at('new', 'deep', 'deeper', 'note.txt'), 'text'))).toBe(true);
  // The watches below still carry the old path; they have to be dropped and set again under the
  // new one.
  await rename(at('new'), at('moved'));
  expect(await isTold(() => save(at('moved', 'deep', 'deeper', 'note.txt')))).toBe(true);
  await rm(at('moved'), { recursive: true });
  await mkdir(at('moved'));
  expect(await isTold(() => writeFile(at('moved', 'note.txt'), 'text'))).toBe(true);
});

test('What is left out says nothing, and a folder that goes away says so once', async () => {
  const { parent, root, at, isTold, onEnd } = await watch();
  // On Linux the new folder itself is reported, because `onChange` runs before `isIgnored` is
  // asked. The first pause in `isTold` absorbs that, so only the write inside is judged.
  await mkdir(at('.git'));
  expect(await isTold(() => writeFile(at('.git', 'index'), 'x'))).toBe(false);
  expect(onEnd).not.toHaveBeenCalled();
  await rename(root, join(parent, 'elsewhere'));
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledTimes(1));
});

// Nothing is closed to root.
test.skipIf(process.getuid?.() === 0)('A folder that nobody may look into ends no watch', async () => {
  const { at, isTold, onEnd } = await watch();
  await mkdir(at('closed'));
  chmodSync(at('closed'), 0);
  await mkdir(at('open'));
  expect(await isTold(() => writeFile(at('open', 'note.txt'), 'text'))).toBe(true);
  expect(onEnd).not.toHaveBeenCalled();
});

test('A folder that is replaced by another one is told as gone', async () => {
  const { parent, root, onEnd } = await watch();
  // Both calls are synchronous, so the watcher can't look in between. It finds a folder at the old
  // path, and only device and inode number tell that it is another one.
  renameSync(root, join(parent, 'elsewhere'));
  mkdirSync(root);
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledTimes(1));
});

test('What is left out says nothing either where the system itself watches whole trees', async () => {
  const { platform } = process;
  // `watchFolder` reads the platform when it is called, so this has to come before `watch()` to
  // reach the branch with a single recursive watch.
  if (platform === 'linux') Object.defineProperty(process, 'platform', { value: 'darwin' });
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  const { at, isTold } = await watch();
  await mkdir(at('.git'));
  expect(await isTold(() => writeFile(at('.git', 'index'), 'x'))).toBe(false);
  expect(await isTold(() => writeFile(at('note.txt'), 'x'))).toBe(true);
});

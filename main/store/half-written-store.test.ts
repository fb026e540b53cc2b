/*
 * Runs HalfWrittenStore on temporary folders and plays a restart by opening a second store on the
 * same folder. Changes stay in memory until save(), so each test saves before it opens the next
 * store or looks at the files. The next store then shows what really reached the disk.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { HalfWrittenStore } from './half-written-store.ts';
import { temporaryFolder } from './testing/start-store.ts';

/**
 * The constructor reads nothing: problems fill up later, when a place is first read.
 */
async function open(folder: string) {
  const problems: string[] = [];
  return { store: new HalfWrittenStore(folder, (problem) => problems.push(problem)), problems };
}

test('words are there at the next start, each thing in a file of its own; what is taken away stays away', async () => {
  const folder = await temporaryFolder();
  const files = join(folder, 'half-written');
  const { store } = await open(folder);
  await store.change('new-thread:a', { prompt: 'Is the notice', door: { kind: 'image' } });
  await store.save();
  const before = new Map(
    await Promise.all(
      (await readdir(files)).map(async (name) => [name, await readFile(join(files, name), 'utf8')] as const),
    ),
  );
  await store.change('new-thread:a', { prompt: 'Is the notice valid?' });
  await store.change('new-thread:b', { prompt: 'Another case' });
  await store.save();
  // Each name of a place has a file of its own, so a new prompt leaves the text in the door's file
  // as it was.
  for (const [name, text] of before)
    if (text.includes('"door"')) expect(await readFile(join(files, name), 'utf8')).toBe(text);

  const { store: next } = await open(folder);
  expect((await next.read('new-thread:a')).words).toEqual({ prompt: 'Is the notice valid?', door: { kind: 'image' } });
  // Null takes a name away: the next save removes its file.
  await next.change('new-thread:a', { prompt: null });
  await next.save();
  const { store: last, problems } = await open(folder);
  // The order follows the file names, which are hashes, so it is not compared.
  expect(await last.readAll()).toEqual(
    expect.arrayContaining([
      { place: 'new-thread:a', words: { door: { kind: 'image' } } },
      { place: 'new-thread:b', words: { prompt: 'Another case' } },
    ]),
  );
  expect(problems).toEqual([]);
});

test('words that are written while what stood there is being taken away stay', async () => {
  const folder = await temporaryFolder();
  const { store } = await open(folder);
  await store.change('new-thread:a', { prompt: 'Sent' });
  await store.save();
  await store.change('new-thread:a', { prompt: null, other: 'x' });
  // Not awaited, so that the next change comes in between. This save already has its list and
  // writes other before it turns to the null. If the prompt's entry has been replaced by then,
  // saveOne leaves the file alone.
  const removing = store.save();
  await store.change('new-thread:a', { prompt: 'The next one' });
  await Promise.all([removing, store.save()]);
  const { store: next } = await open(folder);
  expect((await next.read('new-thread:a')).words).toEqual({ prompt: 'The next one', other: 'x' });
});

// Each row holds a title, the damage, a part of the expected report, and whether readAll() still
// answers.
test.each([
  [
    'a newer version has written it',
    (text: string) => text.replace('"version":1', '"version":2'),
    'newer version',
    false,
  ],
  ['the disk has cut it off', (text: string) => text.slice(0, 20), 'could not be read', true],
])('words that can not be read are told and kept: %s', async (_, damage, told, isAll) => {
  const folder = await temporaryFolder();
  const files = join(folder, 'half-written');
  const { store } = await open(folder);
  await store.change('workpapers:c', { new: { text: 'Who pays?' } });
  await store.save();
  const [name] = await readdir(files);
  const damaged = damage(await readFile(join(files, name!), 'utf8'));
  await writeFile(join(files, name!), damaged);

  const { store: next, problems } = await open(folder);
  const written = { new: { text: 'Something else' } };
  await next.change('workpapers:c', written);
  await next.save();
  expect((await next.read('workpapers:c')).words).toEqual(written);
  // Told once: after the first read the place is kept in memory. readAll() below goes through the
  // files again, so this check comes before it.
  expect(problems).toEqual([expect.stringContaining(told)]);
  const texts = await Promise.all((await readdir(files)).map((file) => readFile(join(files, file), 'utf8')));
  expect(texts).toContain(damaged);
  // Whoever throws away what nobody names must not take this for all.
  expect(await next.readAll().then(Boolean, () => false)).toBe(isAll);
});

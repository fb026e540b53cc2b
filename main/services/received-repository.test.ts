/*
 * Checks that listing, comparing and staging files of a received folder start no program, reveal
 * no secret and change nothing of the user's own. Each case prepares a fresh folder below home,
 * runs the same services on it and then asks which programs have run. The last test does the same
 * for a converter from the user's own Git settings, which may run only when the caller passes
 * trusted.
 */
import { appendFile, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { attacks, closingAttacks, OWN_SECRET, receiveFolder } from '../../tests/support/received-folder.ts';
import { listWorkspaceFiles } from '../threads/workspace-files.ts';
import { getChangedFiles, getFileDiff, stageFile } from './git-changes.ts';

let home: string;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'corvelane-received-'));
});
afterEach(() => rm(home, { recursive: true, force: true }));
// The second test replaces the global Git settings through the environment; this puts them back
// even if it fails.
afterEach(() => vi.unstubAllEnvs());

async function contentsOf(folder: string): Promise<Record<string, string>> {
  // Maps each path to its content. Latin-1 gives every byte a character of its own, so that a
  // change in a binary file shows up too.
  const files = (await readdir(folder, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  const paths = files.map((file) => join(file.parentPath, file.name));
  return Object.fromEntries(await Promise.all(paths.map(async (path) => [path, await readFile(path, 'latin1')])));
}

test.each(Object.entries({ ...attacks, ...closingAttacks }))(
  'a folder does nothing by being looked at: %s',
  async (name, attack) => {
    const received = await receiveFolder(home);
    await attack(received);
    const { folder, own } = received;
    // Taken after the folder was prepared, so that the comparison at the end sees only what the
    // services did.
    const before = await contentsOf(own);

    const files = await listWorkspaceFiles(folder, { force: true });
    expect(files).toContain('letter.md');
    const result = await getChangedFiles(folder);
    const changed = result.state === 'available' ? result.files.map(({ path }) => path) : [];
    // For the cases of closingAttacks no list of changes is demanded; the checks on programs,
    // secrets and the user's files hold for them all the same.
    if (name in attacks) expect(changed).toContain('letter.md');
    // Refusals become text instead of failing the test, so that the words of an error are searched
    // for the secret as well.
    const shown = await Promise.all(
      [...changed, 'papers/key.txt', 'key.txt'].map((path) => getFileDiff(folder, path).catch(String)),
    );
    // Whoever clicks twice stages twice.
    for (const path of [...changed, ...changed, 'papers/key.txt', 'key.txt'])
      await stageFile(folder, path).catch(() => undefined);

    expect(await received.ran()).toEqual([]);
    // The m flag lets $ match at the end of each line, so a listed path that ends in key.txt is
    // found anywhere in the joined text.
    expect([...files, ...changed, ...shown].join('\n')).not.toMatch(new RegExp(`${OWN_SECRET}|key\\.txt$`, 'm'));
    expect(await contentsOf(own)).toEqual(before);
    // A tool of its own says what has been staged.
    if (name in attacks) expect(changed.includes('papers')).toBe(name === 'a linked folder');
  },
);

test('a converter of the user’s own, which may obey settings of the folder, does not run either', async () => {
  const received = await receiveFolder(home);
  const { folder } = received;
  const settings = join(home, 'settings');
  // Because the filter is required, Git treats its failure as an error instead of taking the file
  // unconverted.
  await writeFile(settings, `[filter "large"]\n\tclean = ${join(home, 'program.sh')} large\n\trequired = true\n`);
  vi.stubEnv('GIT_CONFIG_GLOBAL', settings);
  // Ties the converter to all Markdown files, but from inside the received folder.
  await appendFile(join(folder, '.git', 'info', 'attributes'), '*.md filter=large\n');

  const result = await getChangedFiles(folder);
  // The array must match in length too, so letter.md has to be the only change reported.
  expect(result).toMatchObject({ files: [{ path: 'letter.md' }] });
  // Without the converter the file itself would be stored instead of what stands for it.
  await expect(stageFile(folder, 'letter.md')).rejects.toThrow('Trust this project');
  // The refused staging must have left the file as it was.
  expect(await getChangedFiles(folder)).toMatchObject({ files: [{ path: 'letter.md', staged: false }] });
  expect(await received.ran()).toEqual([]);
  await appendFile(join(folder, 'reply.md'), 'A line more.\n');
  // With trust given the converter does run, exactly once. This also proves that ran would have
  // noticed it before.
  await stageFile(folder, 'reply.md', undefined, { trusted: true });
  expect(await received.ran()).toEqual(['large']);
});

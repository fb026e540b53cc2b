/*
 * Runs the refresh over empty files in a real temporary folder, while the shortcut service answers
 * from a table and records the paths it is told to describe. The table never changes, so the
 * second run, in the other language, meets the same descriptions as the first.
 */
import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../store/testing/start-store.ts';
import { refreshWindowsShortcutDescriptions } from './shortcut-descriptions.ts';

test('only this program’s shortcuts with an old description get the new one, in the user’s language', async () => {
  const folder = await temporaryFolder();
  const shortcuts: Record<string, [target: string, description: string]> = {
    'old.LNK': ['C:\\Apps\\corvelane\\Corvelane.exe', 'An OLD phrase of ours'],
    'chinese.lnk': ['c:\\apps\\Corvelane\\corvelane.exe', 'Corvelane 律所案件工作区'],
    'english.lnk': ['c:\\apps\\Corvelane\\corvelane.exe', 'Corvelane, the workspace for your cases'],
    'other.lnk': ['C:\\Apps\\Other.exe', 'old phrase'],
    'notes.txt': ['C:\\Apps\\Corvelane\\Corvelane.exe', 'old phrase'],
  };
  // broken.lnk has a file but no row in the table, so reading it throws, and the others must still
  // be handled.
  for (const name of [...Object.keys(shortcuts), 'broken.lnk']) await writeFile(join(folder, name), '');
  const written: string[] = [];
  const services = {
    async read(path: string) {
      const [target, description] = shortcuts[path.slice(folder.length + 1)]!;
      return { target, description };
    },
    describe: async (path: string) => written.push(path) > 0,
  };
  const program = 'C:\\Apps\\Corvelane\\bin\\..\\Corvelane.exe';
  // The folder listed twice must count once, and the missing one must count as empty.
  const folders = [folder, folder, join(folder, 'missing')];
  const refresh = (language: 'en' | 'zh-CN') =>
    refreshWindowsShortcutDescriptions(services, program, folders, ['old phrase'], language);
  // Emptying the record lets each run be judged alone.
  const rewritten = () =>
    written
      .splice(0)
      .map((path) => basename(path))
      .toSorted();
  expect([await refresh('en'), rewritten()]).toEqual([2, ['chinese.lnk', 'old.LNK']]);
  expect([await refresh('zh-CN'), rewritten()]).toEqual([2, ['english.lnk', 'old.LNK']]);
});

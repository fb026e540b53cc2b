/*
 * Drives the file menu in a browser page whose bridge functions a test can replace, and checks the
 * rows that end up on screen. The first test needs no page and feeds the normalizing function
 * directly. The other two swap one bridge function once `showPane` has returned: one makes opening
 * fail, one holds answers back so that the test can release them in the order it wants.
 */
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { showPane } from '../testing/show.tsx';
import { FileActions, normalizedFileApplications } from './file-actions.tsx';

const application = (id: string, name: string, isDefault = false) => ({ id, name, isDefault });

test('each application appears once, by the name people know', () => {
  // "writer" and "Writer.app" share the key "writer", and the one under /Applications/ is sorted
  // ahead, so it stays. The wide "Ｒ" becomes a plain "R", and 9 comes before 10 because digits
  // compare as numbers.
  const shown = normalizedFileApplications([
    application('default', 'Whatever', true),
    application('/opt/writer', 'writer'),
    application('/Applications/Writer.app', 'Writer.app'),
    application('blank', '  '),
    application('a10', 'Reader 10'),
    application('a9', 'Ｒeader \t 9'),
    application('last', 'Zulu', true),
  ]);
  expect(shown.map(({ id, name }) => [id, name])).toEqual([
    ['last', 'Zulu'],
    ['a9', 'Reader 9'],
    ['a10', 'Reader 10'],
    ['/Applications/Writer.app', 'Writer'],
  ]);
});

test('a case file is found anew for each action, and a failure reaches the menu and its owner', async () => {
  const resolveFile = vi.fn(async () => ({ id: 'case', ref: { fileId: 'f', versionId: 'v' } }));
  const onError = vi.fn();
  const bridges = showPane(<FileActions resolveFile={resolveFile} onError={onError} />, { platform: 'darwin' });
  bridges.legal.openFile = () => {
    throw new Error('The file is gone');
  };
  await page.getByRole('button', { name: 'Open with' }).click();
  await expect.element(page.getByRole('menuitem', { name: 'Show in folder' })).toBeVisible();
  await page.getByRole('menuitem', { name: 'Default application' }).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The file is gone');
  expect(onError).toHaveBeenCalledOnce();
  await page.getByRole('menuitem', { name: 'Save a copy' }).click();
  await expect.poll(() => page.getByRole('menu').elements()).toHaveLength(0);
  const asked = bridges.asked.map(({ name }) => name).filter((name) => /^(open|reveal|copy)/.test(name));
  expect(asked).toEqual(['openFile', 'copyFile']);
  // One for the listing, one for the failed opening, one for the copy.
  expect(resolveFile.mock.calls.length).toBeGreaterThanOrEqual(3);
});

test('a list that comes late for another file is dropped', async () => {
  let showFile = (_path: string) => {};
  function Actions() {
    const [path, setPath] = useState('a');
    showFile = setPath;
    return <FileActions workspaceFile={{ workspaceId: 'w', path }} contextMenuRequest={1} />;
  }
  const bridges = showPane(<Actions />, { platform: 'darwin' });
  const answers: (() => void)[] = [];
  bridges.desktop.workspaceFileApplications = (_workspace, path) =>
    new Promise((resolve) => answers.push(() => resolve([application(path, `For ${path}`)])));
  await expect.element(page.getByRole('menuitem', { name: 'Show in Finder' })).toBeVisible();
  flushSync(() => showFile('b'));
  await expect.poll(() => answers.length).toBeGreaterThan(1);
  // The list for b arrives first and the one for a last, so a menu that simply kept the latest
  // answer would show "For a".
  answers.reverse().forEach((answer) => answer());
  await expect.element(page.getByRole('menuitem', { name: 'For b' })).toBeVisible();
  expect(page.getByRole('menuitem', { name: 'For a' }).elements()).toHaveLength(0);
  // A workspace file has no copy action, so the row is missing even after the list has come.
  expect(page.getByRole('menuitem', { name: 'Save a copy' }).elements()).toHaveLength(0);
});

import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { installFakeBridges } from '../testing/fake-bridges.ts';
import { show } from '../testing/show.tsx';
import { FileActions, normalizedFileApplications } from './file-actions.tsx';

const application = (id: string, name: string, isDefault = false) => ({ id, name, isDefault });

test('each application appears once, by the name people know', () => {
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
  const bridges = installFakeBridges({ platform: 'darwin' });
  bridges.legal.openFile = () => {
    throw new Error('The file is gone');
  };
  const resolveFile = vi.fn(async () => ({ id: 'case', ref: { fileId: 'f', versionId: 'v' } }));
  const onError = vi.fn();
  show(<FileActions resolveFile={resolveFile} onError={onError} />);
  await page.getByRole('button', { name: 'Open with' }).click();
  await expect.element(page.getByRole('menuitem', { name: 'Show in folder' })).toBeVisible();
  await page.getByRole('menuitem', { name: 'Default application' }).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The file is gone');
  expect(onError).toHaveBeenCalledOnce();
  await page.getByRole('menuitem', { name: 'Save a copy' }).click();
  await expect.poll(() => page.getByRole('menu').elements()).toHaveLength(0);
  expect(bridges.asked.map(({ name }) => name).filter((name) => name !== 'fileApplications')).toEqual([
    'openFile',
    'copyFile',
  ]);
  expect(resolveFile.mock.calls.length).toBeGreaterThanOrEqual(3);
});

test('a list that comes late for another file is dropped', async () => {
  const bridges = installFakeBridges({ platform: 'darwin' });
  const answers: (() => void)[] = [];
  bridges.desktop.workspaceFileApplications = (_workspace, path) =>
    new Promise((resolve) => answers.push(() => resolve([application(path, `For ${path}`)])));
  const draw = show(<FileActions workspaceFile={{ workspaceId: 'w', path: 'a' }} contextMenuRequest={1} />);
  await expect.element(page.getByRole('menuitem', { name: 'Show in Finder' })).toBeVisible();
  draw(<FileActions workspaceFile={{ workspaceId: 'w', path: 'b' }} contextMenuRequest={1} />);
  await expect.poll(() => answers.length).toBeGreaterThan(1);
  answers.reverse().forEach((answer) => answer());
  await expect.element(page.getByRole('menuitem', { name: 'For b' })).toBeVisible();
  expect(page.getByRole('menuitem', { name: 'For a' }).elements()).toHaveLength(0);
  expect(page.getByRole('menuitem', { name: 'Save a copy' }).elements()).toHaveLength(0);
});

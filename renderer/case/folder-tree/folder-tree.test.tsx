/*
 * Runs the whole folder tree in a browser against a folder kept in memory. `showTree` replaces the
 * bridge calls that list and change entries, so a change made through the interface alters `paths`
 * and shows up in the next listing. The tests then look at the rows, the focus, the stored folders
 * and the mutations that were sent. Several of them swap a bridge call for a failing or delayed
 * one and put the working one back before they go on.
 */
import axe from 'axe-core';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ProjectEntryMutation } from '../../../common/case.ts';
import type { FakeBridges } from '../../testing/fake-bridges.ts';
import { showPane } from '../../testing/show.tsx';
import { FolderTree, type FolderTreeProps } from './folder-tree.tsx';

/**
 * Exact, because a looser match for 'a' would also find 'a.txt'.
 */
const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
const focused = () => document.activeElement?.getAttribute('data-path');

/** The tree over a folder in memory, which does what it is asked. */
async function showTree(files: readonly string[], props: Partial<FolderTreeProps> = {}) {
  // Open folders are stored under this key, so those left by an earlier test would change which
  // rows appear.
  localStorage.removeItem('corvelane:project-folders:v1:harbour');
  let paths = files;
  const onOpenFile = vi.fn<FolderTreeProps['onOpenFile']>();
  const bridges = showPane(<FolderTree workspaceId="harbour" onOpenFile={onOpenFile} {...props} />);
  bridges.desktop.listWorkspaceDirectory = (_workspace, folder) => {
    // For the root the prefix is the empty string, which fits every path. For 'Law' it is 'Law/',
    // so a sibling such as 'Lawyer.txt' stays out.
    const inside = paths.filter((path) => path.startsWith(folder && `${folder}/`));
    // Keeps the first part below the folder: in 'Letters', the path 'Letters/Old/Reply.md' gives
    // 'Old'. The set merges files that share a subfolder.
    const names = new Set(inside.map((path) => path.slice(folder ? folder.length + 1 : 0).split('/')[0]!));
    // A path such as 'empty/' leaves an empty name inside its own folder. Dropping that name makes
    // 'empty' a directory without entries.
    return [...names].filter(Boolean).map((name) => {
      const path = folder ? `${folder}/${name}` : name;
      // Directories are never stated: a name whose full path is not in `paths` must be the start
      // of a longer one.
      const kind = name.endsWith('.lnk') ? 'symlink' : paths.includes(path) ? 'file' : 'directory';
      return { name, path, kind };
    });
  };
  // Paths are compared whole, so moving and trashing work on single files here. A rename arrives
  // as a 'move' too.
  const answer = ({ operation, path, toPath = '' }: ProjectEntryMutation) => {
    if (operation === 'trash') paths = paths.filter((one) => one !== path);
    else if (operation === 'move') paths = paths.map((one) => (one === path ? toPath : one));
    else paths = [...paths, path];
  };
  bridges.legal.mutateProjectEntry = (_workspace, mutation) => {
    answer(mutation);
    return bridges.legalApp.project('harbour');
  };
  // The component was rendered before the bridge had its in-memory answers, so the event is sent
  // once these are in place.
  window.dispatchEvent(new Event('focus'));
  return { bridges, onOpenFile, setPaths: (next: readonly string[]) => (paths = next) };
}

/**
 * The second argument of each recorded call is the mutation, the first being the project.
 */
const changes = (bridges: FakeBridges) =>
  bridges.asked.filter(({ name }) => name === 'mutateProjectEntry').map(({ args }) => args[1]);

test('only open folders are listed; one that fails says so, can be tried again, and disturbs no other', async () => {
  const { bridges, onOpenFile } = await showTree(['Law/Act.pdf', 'Letters/Old/Reply.md', 'Lease.docx']);
  const list = bridges.desktop.listWorkspaceDirectory!;
  bridges.desktop.listWorkspaceDirectory = (workspaceId, folder) => {
    if (folder === 'Law') throw new Error('The drive is gone.');
    return list(workspaceId, folder);
  };
  await row('Law').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The drive is gone.');
  await row('Letters').click();
  await expect.element(row('Old')).toHaveAttribute('aria-level', '2');
  // 'Old' is visible but closed, so its content must not have been asked for.
  expect(bridges.asked.some(({ args }) => args[1] === 'Letters/Old')).toBe(false);

  bridges.desktop.listWorkspaceDirectory = list;
  await page.getByRole('button', { name: 'Retry' }).click();
  await row('Act.pdf').dblClick();
  // The first click opens the file at once, and the second opens it again with `pin`. The click of
  // the second half adds no third call.
  expect(onOpenFile.mock.calls).toEqual([['Law/Act.pdf'], ['Law/Act.pdf', { pin: true }]]);
  // Stored in the order of opening. 'Law' stays in the list although its first listing failed.
  expect(localStorage.getItem('corvelane:project-folders:v1:harbour')).toBe('["Law","Letters"]');
});

test('by keyboard alone: a file is found, renamed and thrown away, and the focus stays beside it', async () => {
  const { bridges } = await showTree(['Letters/a.txt', 'Letters/b.txt', 'Lease.docx', 'Other.lnk']);
  await expect.element(row('Letters')).toBeVisible();
  row('Letters').element().focus();
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(row('a.txt')).toBeVisible();
  // On an open folder the right arrow steps to its first child, so F2 then applies to 'a.txt'.
  await userEvent.keyboard('{ArrowRight}{F2}');
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus();
  await userEvent.keyboard('x/y{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('without path separators');
  // The name was refused in the dialog, before anything reached the bridge.
  expect(changes(bridges)).toEqual([]);
  // Nobody could open it any more without its ending.
  await userEvent.keyboard('{Control>}a{/Control}c{Enter}');
  await expect.element(row('c.txt')).toBeVisible();
  expect(changes(bridges)).toEqual([{ operation: 'move', path: 'Letters/a.txt', toPath: 'Letters/c.txt' }]);
  await expect.poll(focused).toBe('Letters/c.txt');

  await userEvent.keyboard('{Delete}');
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus();
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(row('c.txt')).not.toBeInTheDocument();
  // The trashed row took the focused element with it, so the focus must pass to the neighbour
  // instead of getting lost.
  await expect.poll(focused).toBe('Letters/b.txt');
  await userEvent.keyboard('{ArrowLeft}');
  expect(focused()).toBe('Letters');
  // The last row is a symlink, for which both keys do nothing: the focus stays and no dialog
  // opens.
  await userEvent.keyboard('{End}{F2}{Delete}');
  expect(focused()).toBe('Other.lnk');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

test('a new file is marked in its folder; what fails is said in the dialog, which keeps the name', async () => {
  const { bridges } = await showTree(['Letters/a.txt']);
  const change = bridges.legal.mutateProjectEntry!;
  // Throws in Chinese, while the dialog is expected to show the English wording: the message is
  // translated when it is shown.
  bridges.legal.mutateProjectEntry = () => {
    throw new Error('目标位置已存在同名文件或文件夹，未覆盖任何内容。');
  };
  await row('Letters').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'New file' }).click();
  await userEvent.keyboard('b.txt{Enter}');
  await expect.element(page.getByRole('dialog').getByRole('alert')).toHaveTextContent(/already/);
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveValue('b.txt');
  bridges.legal.mutateProjectEntry = change;
  // The same dialog is sent again without retyping, which works because a failed change leaves it
  // open.
  await page.getByRole('button', { name: 'Save' }).click();
  await expect.element(row('b.txt')).toHaveAttribute('aria-selected', 'true');
});

test('a reported move takes open folders and the marked file along; older answers are void', async () => {
  const { bridges, setPaths } = await showTree(['a/c/d.txt', 'a/e.txt']);
  await row('a').click();
  await row('c').click();
  await row('d.txt').click();
  const list = bridges.desktop.listWorkspaceDirectory!;
  // Holds the resolver of the latest delayed listing, so that the test decides when the outdated
  // answer arrives.
  let answerLate = () => {};
  bridges.desktop.listWorkspaceDirectory = () => new Promise((resolve) => (answerLate = () => resolve([])));
  await page.getByRole('button', { name: 'Refresh project files' }).click();
  bridges.desktop.listWorkspaceDirectory = list;
  setPaths(['b/c/d.txt', 'b/e.txt']);
  // Reports 'a' as now being 'b'. The open folders 'a' and 'a/c' must become 'b' and 'b/c', and
  // the marked file 'b/c/d.txt'.
  bridges.push('onProjectEntryMoved', { workspaceId: 'harbour', matterId: 'matter', fromPath: 'a', toPath: 'b' });
  await expect.element(row('b')).toHaveAttribute('aria-expanded', 'true');
  // This answer is an empty list from before the move. If it were accepted, the tree would show
  // 'Empty folder' in place of the files.
  answerLate();
  await expect.element(row('d.txt')).toHaveAttribute('aria-selected', 'true');
  await expect.element(page.getByText('Empty folder')).not.toBeInTheDocument();
});

test('a dragged file lands in the folder of the row below it; one from another project moves nothing', async () => {
  const { bridges } = await showTree(['Letters/a.txt', 'Lease.docx']);
  await row('Letters').click();
  const drop = (workspaceId: string, path: string, onto: string) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('application/x-corvelane-workspace-file', JSON.stringify({ workspaceId, path, kind: 'file' }));
    const event = { bubbles: true, cancelable: true, dataTransfer };
    // The bubbling events reach the handlers on the surrounding `nav`, which find the row from the
    // event target.
    row(onto).element().dispatchEvent(new DragEvent('dragover', event));
    row(onto).element().dispatchEvent(new DragEvent('drop', event));
  };
  await expect.element(row('a.txt')).toBeVisible();
  // The payload names another project, so it is ignored even though its type is the right one.
  drop('osei', 'Will.pdf', 'a.txt');
  drop('harbour', 'Lease.docx', 'a.txt');
  // While one change runs, another is refused and never sent.
  drop('harbour', 'Letters/a.txt', 'Letters');
  await expect
    .poll(() => changes(bridges))
    .toEqual([{ operation: 'move', path: 'Lease.docx', toPath: 'Letters/Lease.docx' }]);
  await expect.element(row('Lease.docx')).toHaveAttribute('aria-level', '2');
});

test('a file that is read elsewhere is shown with its folders open; nothing serious for axe', async () => {
  // Given with backslashes to show that such a path still matches the row 'a/b/c.txt' and opens
  // 'a' and 'a/b'.
  await showTree(['a/b/c.txt', 'empty/', 'Lease.docx'], { selectedPath: String.raw`a\b\c.txt` });
  await expect.element(row('c.txt')).toHaveAttribute('aria-selected', 'true');
  await row('empty').click();
  await expect.element(page.getByText('Empty folder')).toBeVisible();
  const { violations } = await axe.run();
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);
});

test('a shown file is scrolled to once, and a refresh never pulls the tree back to it', async () => {
  // Enough rows to overflow the 300 pixels set below, with the shown file at the very end.
  const files = Array.from({ length: 90 }, (_, index) => `Letter ${index}.txt`);
  await showTree(files, { selectedPath: 'Letter 89.txt' });
  await expect.element(row('Letter 89.txt')).toBeVisible();
  const tree = page.getByRole('tree').element() as HTMLElement;
  tree.style.maxHeight = '300px';
  tree.scrollTop = 0;
  // Opening and closing the dialog renders the tree again without a change of the shown file.
  await page.getByRole('button', { name: 'New file' }).click();
  await userEvent.keyboard('{Escape}');
  window.dispatchEvent(new Event('focus'));
  // A fixed wait, since polling for 0 would pass at once, before an unwanted scroll had time to
  // happen.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(tree.scrollTop).toBe(0);
  await page.getByRole('button', { name: 'New file' }).click();
  await userEvent.keyboard('Zoo.txt{Enter}');
  // 'Zoo.txt' comes after the ninety others, so showing the new file has to scroll far down.
  await expect.poll(() => tree.scrollTop).toBeGreaterThan(1000);
});

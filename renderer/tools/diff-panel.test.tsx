/*
 * Runs the panel in a real browser page against a sample desk and checks what the user sees. Each
 * test draws the panel through showPane, which hands back a desktop whose methods can be replaced
 * and, where needed, a log of the calls made. Answers arrive later than the press that asked for
 * them, so most checks poll. The tree of files is tested without a page, as it is built by plain
 * functions.
 */
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { ChangedFilesResult } from '../../common/services.ts';
import { sampleDesk } from '../testing/sample-cases.ts';
import { showPane } from '../testing/show.tsx';
import { useAppState } from '../ui/app-state.tsx';
import { readReviewed } from '../ui/changed-files.ts';
import { DiffPanel, type DiffPanelProps } from './diff-panel.tsx';
import { buildFileTree, treeRows } from './file-tree.ts';

/** The first project of the sample alone, and its first thread. */
function Pane(props: Partial<DiffPanelProps>) {
  const workspace = useAppState((state) => state.workspaces[0]!);
  // With one context the list draws no folder heading.
  const contexts = [{ role: 'thread', workspace } as const];
  return (
    <div style={{ display: 'flex', height: 700 }}>
      <DiffPanel session={workspace.sessions[0]!} contexts={contexts} fileRequest={undefined} {...props} />
    </div>
  );
}

/**
 * A row's text runs together without spaces: the quoted path, the status, then the label of the
 * stage button.
 */
const rows = () => [...document.querySelectorAll('.change-row')].map((row) => row.textContent);
const viewer = () => document.querySelector('.file-viewer-body')?.textContent;
const row = (name: string) => page.getByRole('button', { name, exact: false }).first();
/**
 * Any code but git-status-failed counts as a fault, so the panel stays and shows the message in
 * its list.
 */
const unavailable: ChangedFilesResult = { state: 'unavailable', error: { code: 'x', message: 'Git is not there.' } };

// What one test stores would otherwise still be there for the next.
beforeEach(() => localStorage.clear());

test('a changed file shows what has changed, or says why it can’t', async () => {
  const { desktop, asked } = showPane(<Pane />, { desk: sampleDesk('zh-CN') });
  await expect.poll(() => rows()[2]).toBe('"Letters/答辩状 \\"终稿\\".md"已重命名已暂存');
  await row('"Letters/Reply to landlord.md"').click();
  await expect.poll(viewer).toContain('does not name the fire door');
  // The change of this file has no lines to draw, so the viewer says so instead of staying blank.
  await row('"Letters/Notice 14 April.pdf"').click();
  await expect.poll(viewer).toBe('此文件没有可显示的差异。');
  await page.getByRole('button', { name: '文件', exact: true }).click();
  await expect.poll(viewer).toBe('二进制文件和文件夹无法预览。');
  // Its text was shown: the press asks for its changes, and only the next one lets it go.
  await row('"Letters/Notice 14 April.pdf"').click();
  // The file was selected, but in the mode of its text, so this press switches to the diff and
  // keeps the selection.
  await expect.poll(viewer).toBe('此文件没有可显示的差异。');
  await row('"Letters/Notice 14 April.pdf"').click();
  await expect.poll(viewer).toBe('从目录或已变更的文件中选择一个文件。');

  // The exact name leaves out files already staged, whose button reads 已暂存.
  await page.getByRole('button', { name: '暂存', exact: true }).first().click();
  await expect.poll(() => rows()[0]).toContain('已暂存');
  // Staging reads the changes again, so there is more than the first call.
  expect(asked.filter(({ name }) => name === 'getChangedFiles').length).toBeGreaterThan(1);
  desktop.stageFile = () => Promise.reject(new Error("fatal: Unable to create 'index.lock': File exists."));
  await page.getByRole('button', { name: '暂存', exact: true }).first().click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('无法暂存 Letters/Notice 14 April.pdf');
});

test('a folder without Git says only where the versions of its files are, in a whole sentence', async () => {
  const message =
    'This folder has no Git records, so its changes can’t be listed here. Each file’s versions are under Materials and Results.';
  const { desktop } = showPane(
    <div style={{ width: 360 }}>
      <Pane />
    </div>,
  );
  // This code turns the failure into a note, and with nothing selected the panel draws the note
  // alone.
  desktop.getChangedFiles = () => ({ state: 'unavailable', error: { code: 'git-status-failed', message } });
  const sentence = page.getByText('Each file’s versions are under Materials and Results.');
  await expect.element(sentence).toBeVisible();
  // These words belong to the viewer, so their absence shows that the viewer is not drawn.
  await expect.element(page.getByText('Select a file')).not.toBeInTheDocument();
  const { scrollWidth, clientWidth } = sentence.element();
  // A larger scrollWidth would mean that the sentence runs out of its box.
  expect(scrollWidth).toBeLessThanOrEqual(clientWidth);
});

test('marks stay with their files, also while the changes can’t be read', async () => {
  const { desktop, getState } = showPane(<Pane />);
  const { id, sessions } = getState().workspaces[0]!;
  // A key is a JSON array with the path as its second item.
  const marks = () => [...readReviewed(id, sessions[0]!.id)].map((key) => (JSON.parse(key) as string[])[1]);
  const refresh = () => page.getByRole('button', { name: 'Refresh' }).click();
  for (const name of ['Old offer.md', 'Letters/Reply to landlord.md'])
    await page.getByRole('checkbox', { name: `Mark ${name} reviewed` }).click();
  await expect.element(page.getByText('Reviewed 2 of 5')).toBeVisible();
  const before = desktop.getChangedFiles!;
  desktop.getChangedFiles = () => unavailable;
  await refresh();
  await expect.element(page.getByText('Git is not there.')).toBeVisible();
  // A failed read tells nothing about which files have changed, so it must not drop any mark.
  expect(marks()).toHaveLength(2);
  desktop.getChangedFiles = async (workspaceId) => {
    const result = await before(workspaceId);
    // Old offer.md is not among the first three files, so its mark goes and one of three remains.
    return result.state === 'available' ? { ...result, files: result.files.slice(0, 3) } : result;
  };
  await refresh();
  await expect.element(page.getByText('Reviewed 1 of 3')).toBeVisible();
  await expect.poll(marks).toEqual(['Letters/Reply to landlord.md']);
});

test('a file that a tool row names is shown, and of many changes only the rows in view are drawn', async () => {
  const { desktop, changeSession, getState, asked } = showPane(
    <Pane fileRequest={{ path: 'file 1500.md', nonce: 1 }} />,
  );
  const files = Array.from({ length: 2000 }, (_, index) => ({
    path: `file ${index}.md`,
    status: 'modified' as const,
    staged: false,
  }));
  desktop.getChangedFiles = () => ({ state: 'available', files });
  const { id: workspaceId, sessions } = getState().workspaces[0]!;
  const session = { workspaceId, sessionId: sessions[0]!.id };
  // Refresh is not pressed here: the test relies on the end of a run to have the replaced list
  // read.
  changeSession(session, { status: 'running' });
  changeSession(session, { status: 'idle' });
  await expect.poll(() => rows().some((text) => text.startsWith('"file 1500.md"'))).toBe(true);
  // Far below 2000, with room for windows of different heights.
  expect(rows().length).toBeLessThan(80);
  await expect.poll(viewer).toContain('fire door');
  await userEvent.click(row('"file 1500.md"'));
  // The arrow moves on to the next row and Enter presses it, so the last diff asked for is that of
  // file 1501.
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.poll(() => asked.findLast(({ name }) => name === 'getFileDiff')?.args[1]).toBe('file 1501.md');
});

test('the tree of a folder has folders first, and a file beside a folder of its name', () => {
  // The path a is given both as a file and, through a/b, as a folder; both must appear, the folder
  // marked with a slash.
  const tree = treeRows(buildFileTree(['src/b.ts', 'src/a/c.ts', 'README.md', 'a', 'a/b']));
  expect(tree.map(({ node, level }) => `${level} ${node.kind === 'file' ? '' : '/'}${node.path}`)).toEqual([
    '1 /a',
    '2 a/b',
    '1 /src',
    '2 /src/a',
    '3 src/a/c.ts',
    '2 src/b.ts',
    '1 a',
    '1 README.md',
  ]);
});

test('in the mode of files a file shows its text', async () => {
  showPane(<Pane panelMode="files" />);
  await page.getByRole('button', { name: 'Reply to landlord.md' }).click();
  await expect.poll(viewer).toContain('Dear Sirs');
});

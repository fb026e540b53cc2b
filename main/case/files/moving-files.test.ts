import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ProjectEntryMutation } from '../../../common/case.ts';
import type { OrganizeContext } from './history/organize-files.ts';
import { withoutSpareCopies } from '../../../common/spare-copies.ts';
import { portable } from '../record/file-identity.ts';
import { openCase, type OpenCase, temporaryFolder } from '../testing/open-case.ts';

const links = vi.hoisted(() => ({ areKnown: true }));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, link: async (from: string, to: string) => (links.areKnown ? real.link(from, to) : refuseLink()) };
});
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  return { ...real, linkSync: (from: string, to: string) => (links.areKnown ? real.linkSync(from, to) : refuseLink()) };
});

function refuseLink(): never {
  throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
}

/** Moving files within the case folder: organising them, undoing that, and what the lawyer does in the project's tree. */

async function openWithFiles(contents: Record<string, string>) {
  const opened = await openCase();
  for (const [path, text] of Object.entries(contents)) await opened.write(path, text);
  await opened.files.sync(opened.id);
  const idOf = async (path: string) => (await opened.file(path)).id;
  const organize = async (moves: Record<string, string>, context: Partial<OrganizeContext> = {}) => {
    const operations = await Promise.all(
      Object.entries(moves).map(async ([from, toPath]) => ({ fileId: await idOf(from), toPath })),
    );
    return opened.files.organize(opened.id, operations, { commandId: crypto.randomUUID(), title: '归档', ...context });
  };
  return { ...opened, idOf, organize };
}

/** The files that people see in the folder, with their contents. */
async function visible({ folder, read }: OpenCase): Promise<Record<string, string>> {
  const paths = (await readdir(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile() && !entry.name.includes('.corvelane-'))
    .map((entry) => portable(join(entry.parentPath, entry.name).slice(folder.length + 1)));
  return Object.fromEntries(await Promise.all(paths.toSorted().map(async (path) => [path, await read(path)])));
}

test('A turn moves files in batches, a repeated call moves nothing, and all of it can be undone', async () => {
  const opened = await openWithFiles({ 'a.txt': '甲', 'b.txt': '乙' });
  const { id, files, folder, organize } = opened;
  const turn = { runId: 'run', sessionId: 'session' };
  const first = await organize({ 'a.txt': '证据/合同/a.txt' }, { ...turn, commandId: 'one' });
  expect(first).toMatchObject({
    status: 'running',
    changes: [{ status: 'completed' }],
    createdDirectories: ['证据', '证据/合同'],
  });
  const repeated = { commandId: 'one', title: '归档', ...turn };
  const operations = [{ fileId: first.changes[0]!.fileId, toPath: '证据/合同/a.txt' }];
  expect(await files.organize(id, operations, repeated)).toEqual(first);
  await expect(files.organize(id, [{ ...operations[0]!, toPath: 'c.txt' }], repeated)).rejects.toThrow(
    '整理调用标识已用于不同内容',
  );

  const second = await organize(
    { '证据/合同/a.txt': '证据/a.txt', 'b.txt': '证据/b.txt' },
    { ...turn, taskId: first.id },
  );
  expect(second.id).toBe(first.id);
  await expect(files.previewUndo(id, first.id)).rejects.toThrow('整理任务仍在执行');
  await files.closeOrganization(id, first.id);
  expect(await visible(opened)).toEqual({ '证据/a.txt': '甲', '证据/b.txt': '乙' });

  const preview = await files.previewUndo(id, first.id);
  expect(preview.items.map(({ fromPath, toPath }) => [fromPath, toPath])).toEqual([
    ['证据/a.txt', 'a.txt'],
    ['证据/b.txt', 'b.txt'],
  ]);
  await expect(files.applyRestore(id, preview.token, ['x'])).rejects.toThrow('请选择预览中的文件');
  const undone = await files.applyRestore(id, preview.token);
  expect(undone).toMatchObject({ completedFileIds: preview.items.map(({ fileId }) => fileId), conflicts: [] });
  await expect(files.applyRestore(id, preview.token)).rejects.toThrow('恢复预览已过期');
  expect(await visible(opened)).toEqual({ 'a.txt': '甲', 'b.txt': '乙' });
  expect(existsSync(join(folder, '证据'))).toBe(false);
  const { tasks, entries } = await files.history(id, { fileId: preview.items[0]!.fileId });
  expect(tasks.map(({ status, undoOf }) => [status, undoOf])).toEqual([
    ['completed', first.id],
    ['completed', undefined],
  ]);
  expect(entries.filter(({ kind }) => kind === 'moved')).toHaveLength(3);
});

test('What was moved again since then is not undone', async () => {
  const { id, files, folder, organize } = await openWithFiles({ 'a.txt': '甲' });
  const task = await organize({ 'a.txt': '证据/a.txt' });
  expect(task.status).toBe('completed');
  await rename(join(folder, '证据/a.txt'), join(folder, '证据/b.txt'));
  const preview = await files.previewUndo(id, task.id);
  expect(preview.items).toMatchObject([{ conflict: '文件在此任务之后又被移动，不能自动撤销' }]);
  await expect(files.applyRestore(id, preview.token)).rejects.toThrow('选择中包含冲突文件');
});

test.each([
  [{ 'a.txt': 'a.txt' }, '文件已经在目标位置，无需整理'],
  [{ 'a.txt': 'b.txt' }, 'a.txt：目标位置已有文件'],
  [{ 'a.txt': 'A.TXT', 'b.txt': 'a.txt' }, '多个文件不能移到同一目标位置'],
  [{ 'a.txt': '../a.txt' }, '目标包含不安全或跨平台不可用的名称'],
  [{ 'a.txt': '/a.txt' }, '目标须为项目内的相对文件路径'],
  [{ 'a.txt': '.GIT/a.txt' }, '目标包含不安全或跨平台不可用的名称'],
  [{ 'a.txt': 'x/.Corvelane-1/a.txt' }, '目标包含不安全或跨平台不可用的名称'],
  [{ 'a.txt': 'con.txt' }, '目标包含不安全或跨平台不可用的名称'],
  [{ 'a.txt': 'leak/a.txt' }, 'Path escapes workspace'],
])('A batch that asks for %j moves nothing', async (moves, message) => {
  const opened = await openWithFiles({ 'a.txt': '甲', 'b.txt': '乙' });
  await symlink('/tmp', join(opened.folder, 'leak'));
  await expect(opened.organize(moves)).rejects.toThrow(message);
  expect(await visible(opened)).toEqual({ 'a.txt': '甲', 'b.txt': '乙' });
  expect((await opened.files.history(opened.id)).tasks).toEqual([]);
});

test('A paper that an office program has open stays where that will save it', async () => {
  const { id, files, folder, write, organize } = await openWithFiles({ '往来/函.txt': '甲' });
  await write('往来/.~lock.函.txt#', '');
  const open = '文件正在其他程序中打开';
  await expect(organize({ '往来/函.txt': '函.txt' })).rejects.toThrow(open);
  const move = (path: string) => files.mutateProjectEntry(id, { operation: 'move', path, toPath: '新的位置' }, noTrash);
  for (const path of ['往来/函.txt', '往来']) await expect(move(path)).rejects.toThrow(open);
  await rm(join(folder, '往来/.~lock.函.txt#'));
  expect((await organize({ '往来/函.txt': '函.txt' })).status).toBe('completed');
});

test('A batch stops where the turn was cancelled, and every file is at one of its places', async () => {
  const opened = await openWithFiles({ 'a.txt': '甲', 'b.txt': '乙', 'c.txt': '丙' });
  let steps = 0;
  const task = await opened.organize(
    { 'a.txt': 'x/a.txt', 'b.txt': 'x/b.txt', 'c.txt': 'x/c.txt' },
    { runId: 'run', cancelled: () => ++steps > 5 },
  );
  expect(task.status).toBe('cancelled');
  expect(task.changes.map(({ status, error }) => [status, error])).toEqual([
    ['completed', undefined],
    ['failed', '整理任务已取消'],
    ['failed', '上次整理已中断，未完成的文件保留在原位置'],
  ]);
  expect(await visible(opened)).toEqual({ 'x/a.txt': '甲', 'b.txt': '乙', 'c.txt': '丙' });
});

test('An old version comes back as the newest one, unless the file changed after the preview', async () => {
  const opened = await openWithFiles({ 'a.txt': '一' });
  const { id, files, write, read, file } = opened;
  const { id: fileId, currentVersionId } = await file('a.txt');
  await write('a.txt', '二');
  await files.sync(id);
  const stale = await files.previewRestore(id, { fileId, versionId: currentVersionId });
  await write('a.txt', '三');
  await expect(files.applyRestore(id, stale.token)).rejects.toThrow('文件在预览后已变化，请重新预览');
  expect(await read('a.txt')).toBe('三');

  const preview = await files.previewRestore(id, { fileId, versionId: currentVersionId });
  expect(await files.applyRestore(id, preview.token, [fileId])).toEqual({ completedFileIds: [fileId], conflicts: [] });
  expect(await read('a.txt')).toBe('一');
  const { versions } = await file('a.txt');
  expect(versions.map(({ origin }) => origin)).toEqual(['received', 'external', 'external', 'restored']);
  expect((await files.history(id)).entries[0]).toMatchObject({
    kind: 'restored',
    restoredFromVersionId: currentVersionId,
  });
});

test('A deleted file comes back to its place, byte for byte, unless another one lies there now', async () => {
  const opened = await openWithFiles({ '证据/a.txt': '一', 'b.txt': '二' });
  const { id, files, folder, write, read, file } = opened;
  const [first, second] = [await file('证据/a.txt'), await file('b.txt')];
  await rm(join(folder, '证据'), { recursive: true });
  await rm(join(folder, 'b.txt'));
  const preview = await files.previewRestore(id, { fileId: first.id, versionId: first.currentVersionId });
  expect(preview.items[0]).not.toHaveProperty('conflict');
  await files.applyRestore(id, preview.token);
  expect(await read('证据/a.txt')).toBe('一');
  expect(await file('证据/a.txt')).toMatchObject({ id: first.id, versions: [{}, { origin: 'restored' }] });
  expect((await files.history(id)).entries[0]).toMatchObject({ kind: 'restored', origin: 'restored' });
  expect((await files.sync(id)).files).toMatchObject([{ name: 'b.txt', missing: true }, { name: 'a.txt' }]);

  const late = await files.previewRestore(id, { fileId: second.id, versionId: second.currentVersionId });
  await write('b.txt', '别的');
  await expect(files.applyRestore(id, late.token)).rejects.toThrow('文件在预览后已变化，请重新预览');
  expect(await read('b.txt')).toBe('别的');
});

test('Who copies a folder and deletes the old one later has moved its papers', async () => {
  const { id, files, folder, write, file } = await openWithFiles({ '来函/一.txt': '甲', '来函/二.txt': '乙' });
  const cited = await file('来函/一.txt');
  await files.update(id, cited.id, { category: 'reference' });
  for (const [name, text] of Object.entries({ '一.txt': '甲', '二.txt': '乙' })) await write(`整理后/${name}`, text);
  await files.sync(id);
  await rm(join(folder, '来函'), { recursive: true });
  for (let look = 0; look < 2; look++) {
    const { files: all = [] } = await files.sync(id);
    expect(withoutSpareCopies(all)).toMatchObject([
      { id: cited.id, relativePath: '整理后/一.txt', category: 'reference' },
      { relativePath: '整理后/二.txt' },
    ]);
    expect(all.map(({ missing = false }) => missing)).toEqual([false, false, true, true]);
  }
  expect((await files.history(id, { fileId: cited.id })).entries[0]).toMatchObject({ kind: 'moved' });
  await rm(join(folder, '整理后'), { recursive: true });
  expect(withoutSpareCopies((await files.sync(id)).files!)).toHaveLength(4);
});

test.each([
  { names: ['发票 (1).txt', '发票.txt'], cited: 1 },
  { names: ['a/发票.txt', 'b/发票.txt'], cited: 0 },
  { names: ['扫描.txt', '购房合同.txt'], cited: 0 },
])('Whichever of the equal papers $names is deleted, nothing that was noted is lost', async ({ names, cited }) => {
  for (const deleted of [0, 1]) {
    for (const reviewed of [0, 1]) {
      const opened = await openWithFiles(Object.fromEntries(names.map((name) => [name, '甲'])));
      const { id, files, folder, file, store } = opened;
      const papers = [await file(names[0]!), await file(names[1]!)];
      const sources = [`${papers[cited]!.currentVersionId}-1`];
      await store.mutate(id, ({ facts }) =>
        facts.push({ id: '1', text: '已付款', kind: 'record', sources, history: [] }),
      );
      await files.review(id, { fileId: papers[reviewed]!.id }, 'review');
      await files.review(id, { fileId: papers[1 - reviewed]!.id }, 'deliver');
      await files.update(id, papers[reviewed]!.id, { source: '客户' });
      await files.update(id, papers[1 - reviewed]!.id, { category: 'reference' });
      await rm(join(folder, names[deleted]!));
      const matter = await files.sync(id);
      const [left, ...others] = withoutSpareCopies(matter.files!);
      expect(others).toEqual([]);
      expect(left).toMatchObject({ id: papers[cited]!.id, relativePath: names[1 - deleted] });
      expect(left).toMatchObject({ source: '客户', category: 'reference' });
      expect(left!.versions[0]).toMatchObject({ reviewedAt: expect.any(String), deliveredAt: expect.any(String) });
      expect(matter.documents.map(({ category }) => category)).toEqual(['reference', 'reference']);
    }
  }
});

test('On a drive that knows no second names, files are moved, replaced and taken in by copying', async ({
  onTestFinished,
}) => {
  links.areKnown = false;
  onTestFinished(() => void (links.areKnown = true));
  const opened = await openWithFiles({ 'a.txt': '甲', 'b.txt': '乙' });
  const { id, files, folder, file, organize } = opened;
  await files.mutateProjectEntry(id, { operation: 'move', path: 'a.txt', toPath: '甲.txt' }, noTrash);
  expect((await organize({ 'b.txt': '证据/乙.txt' })).status).toBe('completed');
  const { id: fileId, currentVersionId: versionId } = await file('甲.txt');
  await files.update(id, fileId, { role: 'document' });
  await files.edit(id, { fileId, versionId }, '甲', '丙');
  await files.receive(id, await outsideFile('丁.txt', '丁'), '');
  expect(Object.keys(await visible(opened))).toEqual(['材料/丁.txt', '甲.txt', '证据/乙.txt']);
  expect(await readFile(join(folder, '甲.txt'), 'utf8')).toBe('丙');
  expect((await files.sync(id)).files!.some(({ missing }) => missing)).toBe(false);
});

async function outsideFile(name: string, text: string): Promise<string> {
  const path = join(await temporaryFolder(), name);
  await writeFile(path, text);
  return path;
}

const noTrash = () => Promise.reject(new Error('nothing is to be trashed'));

test('In the tree, moved files and folders keep their identity, and the windows are told', async () => {
  const opened = await openWithFiles({ '证据/a.txt': '甲', '证据/子/b.txt': '乙', '证据2/c.txt': '丙' });
  const { id, files, idOf } = opened;
  const [a, b] = [await idOf('证据/a.txt'), await idOf('证据/子/b.txt')];
  const moved = vi.fn<(matter: unknown, from: string, to: string) => void>();
  files.projectEntryMoved = moved;
  const mutate = (mutation: ProjectEntryMutation) => files.mutateProjectEntry(id, mutation, noTrash);
  await mutate({ operation: 'create-directory', path: '材料' });
  await mutate({ operation: 'move', path: '证据', toPath: '材料/证据' });
  await mutate({ operation: 'move', path: '材料/证据/a.txt', toPath: '材料/甲.txt' });
  await mutate({ operation: 'create-file', path: '材料/空.txt' });
  expect(await visible(opened)).toEqual({
    '材料/甲.txt': '甲',
    '材料/空.txt': '',
    '材料/证据/子/b.txt': '乙',
    '证据2/c.txt': '丙',
  });
  expect([await idOf('材料/甲.txt'), await idOf('材料/证据/子/b.txt')]).toEqual([a, b]);
  expect(moved.mock.calls.map(([, from, to]) => [from, to])).toEqual([
    ['证据', '材料/证据'],
    ['材料/证据/a.txt', '材料/甲.txt'],
  ]);
  const trashed: string[] = [];
  const after = await files.mutateProjectEntry(id, { operation: 'trash', path: '证据2' }, async (path) => {
    trashed.push(path);
    await rm(path, { recursive: true });
  });
  expect(trashed).toEqual([join(opened.folder, '证据2')]);
  expect(after.files!.filter(({ missing }) => missing).map(({ name }) => name)).toEqual(['c.txt']);
  expect((await files.history(id)).entries[0]).toMatchObject({ kind: 'missing', origin: 'user' });
});

test.each<[ProjectEntryMutation, string]>([
  [{ operation: 'trash', path: '' }, '不能修改项目根目录'],
  [{ operation: 'trash', path: 'C:\\a' }, '不能修改项目根目录'],
  [{ operation: 'trash', path: '子/../..' }, '名称无效'],
  [{ operation: 'create-file', path: 'x/a.txt' }, '文件或目标文件夹不存在'],
  [{ operation: 'create-file', path: 'a.txt/b.txt' }, '目标的上级路径不是文件夹'],
  [{ operation: 'create-file', path: 'leak/b.txt' }, '不能通过符号链接修改文件'],
  [{ operation: 'move', path: 'leak', toPath: 'b' }, '不能通过符号链接修改文件'],
  [{ operation: 'move', path: '子', toPath: '子/孙' }, '不能把文件夹移入它自身'],
  [{ operation: 'move', path: 'a.txt', toPath: '子' }, '目标位置已存在同名文件或文件夹'],
  [{ operation: 'move', path: 'none', toPath: 'b' }, '文件或目标文件夹不存在'],
])('In the tree, %j is refused', async (mutation, message) => {
  const opened = await openWithFiles({ 'a.txt': '甲' });
  await mkdir(join(opened.folder, '子'));
  await symlink('/tmp', join(opened.folder, 'leak'));
  await expect(opened.files.mutateProjectEntry(opened.id, mutation, noTrash)).rejects.toThrow(message);
  expect(await visible(opened)).toEqual({ 'a.txt': '甲' });
});

test('A move recorded for another folder stops everything and touches nothing', async () => {
  const opened = await openWithFiles({ 'a.txt': '甲' });
  const { id, files } = opened;
  await files.mutateProjectEntry(id, { operation: 'move', path: 'a.txt', toPath: 'b.txt' }, noTrash);
  const path = files.projectEntries.journalPath(id);
  const journal = JSON.parse(await readFile(path, 'utf8')) as object;
  await writeFile(path, JSON.stringify({ ...journal, state: 'pending', root: '/elsewhere' }));
  await expect(files.sync(id)).rejects.toThrow('项目目录已变化，未修改文件移动恢复记录。');
  await writeFile(path, '{');
  await rm(`${path}.bak`);
  await expect(files.sync(id)).rejects.toThrow('文件移动恢复记录损坏');
});

/** Counts the saves that `work` makes, or stops the program for good at one of them. */
function watchSaves({ files }: OpenCase, stopAt = Infinity) {
  let saves = 0;
  let stop!: () => void;
  const stopped = new Promise<void>((resolve) => (stop = resolve));
  for (const writer of [files.versions, files.projectEntries] as {
    save(id: string, state: unknown): Promise<void>;
  }[]) {
    const save = writer.save.bind(writer);
    writer.save = async (id, state) => {
      saves += 1;
      // At a half number the program dies after the file was written.
      if (saves === Math.floor(stopAt) && stopAt !== saves) await save(id, state);
      if (saves >= Math.floor(stopAt)) {
        stop();
        await new Promise(() => undefined);
      }
      await save(id, state);
    };
  }
  return { stopped, count: () => saves };
}

test.each([
  [
    'organising files',
    (opened: Awaited<ReturnType<typeof openWithFiles>>) =>
      opened.organize({ 'a.txt': '新/a.txt', 'b.txt': '新/乙.txt' }),
  ],
  [
    'moving a file in the tree',
    ({ id, files }: OpenCase) =>
      files.mutateProjectEntry(id, { operation: 'move', path: 'a.txt', toPath: '甲.txt' }, noTrash),
  ],
  [
    'moving a folder in the tree',
    ({ id, files }: OpenCase) => files.mutateProjectEntry(id, { operation: 'move', path: '子', toPath: '孙' }, noTrash),
  ],
])('Wherever the program dies while %s, the next start has every file once', async (_, work) => {
  const open = () => openWithFiles({ 'a.txt': '甲', 'b.txt': '乙', '子/c.txt': '丙' });
  const undisturbed = await open();
  const { count } = watchSaves(undisturbed);
  await work(undisturbed);
  expect(count()).toBeGreaterThan(2);
  const moments = Array.from({ length: 2 * count() }, (_, index) => 1 + index / 2);

  await Promise.all(
    moments.map(async (moment) => {
      const opened = await open();
      const { id } = opened;
      const ids = (await opened.store.get(id)).files!.map((file) => file.id);
      const { stopped } = watchSaves(opened, moment);
      work(opened).catch(() => undefined);
      await stopped;

      const restarted = await opened.reopen();
      const matter = await restarted.files.sync(id);
      const files = await visible(restarted);
      expect(Object.values(files).toSorted(), `save ${moment}`).toEqual(['丙', '乙', '甲']);
      expect(matter.files!.map((file) => [file.id, file.missing])).toEqual(ids.map((id) => [id, undefined]));
      expect(matter.files!.map(({ relativePath }) => relativePath!).toSorted()).toEqual(Object.keys(files));
      const { tasks } = await restarted.files.history(id);
      const states = tasks.flatMap(({ status, changes }) => [status, ...changes.map((change) => change.status)]);
      expect(states.filter((state) => state === 'pending' || state === 'running')).toEqual([]);
    }),
  );
});

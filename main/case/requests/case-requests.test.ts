/*
 * Exercises the case requests through openCaseSide, which provides the request functions, a case
 * folder on disk, a write helper and a shell whose dialogs are answered from queues. Tests put
 * files into the folder, sync, and compare the matter that comes back. Much turns on identity:
 * which case a folder keeps when it is renamed, moved, copied or replaced. The rest covers
 * imports, exports, attachments, watching and requests made without an account. The order of steps
 * matters, since a sync or an opening in between decides what the next request finds.
 */
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readdir, readFile, rename, rm, rmdir, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { addWorkspace, renameWorkspace } from '../../threads/workspaces.ts';
import { graphOwnerRoot } from '../owners/owner-context.ts';
import { MatterStore } from '../record/matter-store.ts';
import { openCaseSide, type OpenCaseSide } from '../testing/open-case-side.ts';

test('A project has one case, which bears its name', async () => {
  const { legal, application } = await openCaseSide();
  // Both requests start before either has finished, so a race that made two cases would show here
  // and in the length of the list below.
  const [first, second] = await Promise.all([legal.project('case'), legal.project('case')]);
  expect(first).toMatchObject({ name: '张某诉王某', position: '待确认', objective: '根据对话中的律师要求办理' });
  expect(second.id).toBe(first.id);
  await renameWorkspace(application, 'case', '张某诉王某（二审）');
  expect(await legal.project('case')).toMatchObject({ id: first.id, name: '张某诉王某（二审）' });
  expect(await legal.list()).toHaveLength(1);
  await expect(legal.project('gone')).rejects.toThrow('项目不存在');
});

test('A case can take over a project that is still empty, and no other', async () => {
  const { legal, folder } = await openCaseSide();
  // The project holds no materials yet, so the case may move in. It keeps its id but takes the
  // project's name: 旧案 becomes 张某诉王某.
  const created = await legal.create({ name: '旧案', position: '原告', objective: '收回租金' });
  const linked = await legal.linkProject('case', created.id);
  expect(linked).toMatchObject({ id: created.id, name: '张某诉王某', projectPath: folder });
  await writeFile(join(folder, '借条.txt'), '今借到五万元。');
  // Registers the paper just written. From here on the project counts as occupied, and the second
  // case is turned away.
  await legal.syncFiles(created.id);
  const other = await legal.create({ name: '另案', position: '原告', objective: '收回租金' });
  await expect(legal.linkProject('case', other.id)).rejects.toThrow('当前项目已有案件材料，请建立新项目后关联');
});

// Each row leaves a different trace on the case before the move: a review of a file, or a changed
// execution policy. Both traces are compared afterwards.
test.each<[string, (legal: OpenCaseSide['legal'], id: string, fileId: string) => Promise<unknown>]>([
  ['a review', (legal, id, fileId) => legal.reviewFile(id, { fileId }, 'review')],
  [
    'what the agent may do',
    (legal, id) => legal.setExecutionPolicy(id, { mode: 'yolo', commandPermission: 'read-only' }),
  ],
])('A folder that is renamed or moved takes its case along, and back again: %s', async (_what, work) => {
  const { legal, application, folder, write } = await openCaseSide();
  const { id } = await legal.project('case');
  await write('projects/张某诉王某/借条.txt', '今借到五万元。');
  const [paper] = (await legal.syncFiles(id)).files!;
  await work(legal, id, paper!.id);
  // Taken before the move, as the state that must come back unchanged from the new place.
  const { executionPolicy, files } = await legal.get(id);
  const moved = join(dirname(folder), '已结', '张某诉王某（一审）');
  await mkdir(dirname(moved));
  await rename(folder, moved);
  await addWorkspace(application, moved);
  const project = application.state.workspaces.find(({ path }) => path === moved)!.id;
  // The window may still show the old project, for which there is nothing now.
  expect((await legal.project('case')).id).toBe(id);
  // Opening the project at the new path is what moves the case over: the id stays, while name and
  // projectPath follow the folder. Only after this does the old project refuse to open.
  expect(await legal.project(project)).toMatchObject({ id, name: '张某诉王某（一审）', projectPath: moved });
  const after = await legal.syncFiles(id);
  expect([after.executionPolicy, after.files![0]!.versions]).toEqual([executionPolicy, files![0]!.versions]);
  // The project of the old name and its conversations are still there, and must not begin a case that nobody looks at.
  await expect(legal.project('case')).rejects.toThrow(`此案件的文件夹现在位于 ${moved}。`);

  // With the folder back at its first path, the first project finds the case again, although it
  // refused a moment ago.
  await rename(moved, folder);
  expect((await legal.project('case')).id).toBe(id);
  // Another folder in its place, which nobody has looked at yet, has a case of its own.
  await mkdir(moved);
  // The path is the one where the case was last opened, but the folder there is new and empty, so
  // the path alone must not bring the case back.
  expect((await legal.project(project)).id).not.toBe(id);
});

test.each([
  ['is opened', '王某'],
  ['was read first', '已结/王某'],
])(
  'A new folder of the same name gets nothing of another client: it %s, and the other is now %s',
  async (how, name) => {
    const { legal, application, folder, write } = await openCaseSide();
    const template = await mkdtemp(join(tmpdir(), 'template-'));
    onTestFinished(() => rm(template, { recursive: true }));
    await writeFile(join(template, '委托书.txt'), '委托人：');
    // Keeping the timestamps makes 委托书.txt identical in both folders, in content and in time, so
    // that paper cannot tell one client's folder from the other's.
    const copyTemplate = () => cp(template, folder, { recursive: true, preserveTimestamps: true });
    await copyTemplate();
    await write('projects/张某诉王某/借条.txt', '今借到五万元。');
    const { id } = await legal.project('case');
    await legal.syncFiles(id);

    const renamed = join(dirname(folder), name);
    await mkdir(dirname(renamed), { recursive: true });
    await rename(folder, renamed);
    await copyTemplate();
    // Syncs the old case while a different folder already stands at its path. That scan must not
    // tie the case to the newcomer.
    if (how === 'was read first') await legal.syncFiles(id);
    const next = await legal.project('case');
    expect(next.id).not.toBe(id);
    // Only the template's paper may appear; 借条.txt here would mean that the other client's
    // material had leaked in.
    expect((await legal.syncFiles(next.id)).files!.map(({ name }) => name)).toEqual(['委托书.txt']);
    await addWorkspace(application, renamed);
    const project = application.state.workspaces.find(({ path }) => path === renamed)!.id;
    expect((await legal.project(project)).id).toBe(id);
    // The renamed folder still has both papers under the old id, and neither may be marked missing
    // because of the scan in between.
    const { files } = await legal.syncFiles(id);
    expect(files!.map(({ name, missing }) => [name, missing])).toEqual([
      ['借条.txt', undefined],
      ['委托书.txt', undefined],
    ]);
  },
);

test('A backup that is put in the place of its case folder goes on as that case', async () => {
  const { legal, folder, write } = await openCaseSide();
  await write('projects/张某诉王某/借条.txt', '今借到五万元。');
  const { id } = await legal.project('case');
  await legal.syncFiles(id);
  // The damaged folder stays on disk under another name, so two folders now hold the same papers.
  // The case must go on with the one at its own path, though that is the copy.
  await rename(folder, `${folder}（损坏）`);
  await cp(`${folder}（损坏）`, folder, { recursive: true, preserveTimestamps: true });
  expect((await legal.project('case')).id).toBe(id);
});

test('A folder takes its case along that an earlier version has made and nobody has opened since', async () => {
  const { legal, application, folder } = await openCaseSide();
  // The folder lies two levels below the test's root, as in projects/张某诉王某, so going up twice and
  // into legal reaches the stored cases.
  const root = graphOwnerRoot(join(dirname(dirname(folder)), 'legal'), 'local');
  const earlier = new MatterStore(root);
  const { id } = await earlier.create({ name: '旧案', position: '原告', objective: '收回租金' });
  // Writes the path straight into the record, so no request has opened or synced this case as a
  // project.
  await earlier.mutate(id, (matter) => void (matter.projectPath = folder));
  await legal.list();
  const list = () => readFile(join(root, 'case-list.json'), 'utf8');
  // The folder's id may reach the list file only after the request has answered, hence the wait.
  // Renaming before it is written would leave nothing to recognise the folder by.
  await vi.waitFor(async () => expect(await list()).toContain('folderId'));
  const renamed = `${folder}（已结）`;
  await rename(folder, renamed);
  // An empty folder takes over the old path, so a match by path alone would pick the wrong one.
  await mkdir(folder);
  expect((await legal.project('case')).id).not.toBe(id);
  await addWorkspace(application, renamed);
  const project = application.state.workspaces.find(({ path }) => path === renamed)!.id;
  expect((await legal.project(project)).id).toBe(id);
});

/** A second drive is at hand on Linux only. */
const moves = {
  'another drive': { parent: '/dev/shm', leaves: (folder: string) => folder },
  'another computer': { parent: tmpdir(), leaves: dirname },
};

test.for(Object.entries(moves).filter(([, { parent }]) => existsSync(parent)))(
  'A folder that is moved to %s takes its case along, too',
  async ([, { parent, leaves }]) => {
    const { legal, application, folder, write } = await openCaseSide();
    const { id } = await legal.project('case');
    await write('projects/张某诉王某/借条.txt', '今借到五万元。');
    await legal.syncFiles(id);
    // Gives the case words that no scan of the papers could produce. Finding the objective again
    // at the end shows that the record itself came along.
    await legal.updateProject('case', { position: '原告', objective: '收回借款' });
    const place = await mkdtemp(join(parent, 'moved-'));
    onTestFinished(() => rm(place, { recursive: true, force: true }));
    // Copies at once but opens only when the returned function is called, so that the original can
    // be removed between the two steps.
    const copyTo = async (path: string) => {
      await cp(folder, path, { recursive: true, preserveTimestamps: true });
      return async () => {
        await addWorkspace(application, path);
        return legal.project(application.state.workspaces.find((workspace) => workspace.path === path)!.id);
      };
    };
    // While the original still stands, a copy is just a second folder and begins a case of its
    // own.
    const openCopy = await copyTo(join(place, '副本', basename(folder)));
    expect((await openCopy()).id).not.toBe(id);
    const openMoved = await copyTo(join(place, basename(folder)));
    // For another drive only the folder itself goes. For another computer dirname takes its parent
    // as well, so nothing of the old place is left.
    await rm(leaves(folder), { recursive: true });
    expect(await openMoved()).toMatchObject({ id, objective: '收回借款' });
  },
);

test('A folder that was copied elsewhere gets its case back, though its papers are registered by then', async () => {
  const { legal, application, folder, write } = await openCaseSide();
  const renamed = `${folder}（一审）`;
  const { id } = await legal.create({ name: '旧案', position: '原告', objective: '收回租金' });
  await legal.linkProject('case', id);
  await write('projects/张某诉王某/借条.txt', '今借到五万元。');
  const before = await legal.syncFiles(id);
  await mkdir(renamed);
  await addWorkspace(application, renamed);
  const project = application.state.workspaces.find(({ path }) => path === renamed)!.id;
  // The case's own folder still exists at this point, so the case is not free to be linked
  // elsewhere.
  await expect(legal.linkProject(project, id)).rejects.toThrow('此案件已关联其他项目');
  await rmdir(renamed);
  // Unlike the other copies this one does not keep the timestamps, so the papers cannot be matched
  // by their time.
  await cp(folder, renamed, { recursive: true });
  await rm(folder, { recursive: true });
  const empty = await legal.project(project);
  // This sync registers the paper under the new project's interim case, so the link below must
  // succeed for a project that is no longer empty.
  expect((await legal.syncFiles(empty.id)).files).toHaveLength(1);
  // Once its folder is gone the old case is on offer again. The interim case belongs to the open
  // project and is not.
  expect((await legal.list()).filter(({ isFree }) => isFree).map((one) => one.id)).toEqual([id]);
  await legal.linkProject(project, id);
  const { files } = await legal.syncFiles(id);
  // Versions equal to those from before the copy show that the history came back with the case and
  // was not begun anew by the scan.
  expect(files!.map(({ versions, missing }) => [versions, missing])).toEqual([[before.files![0]!.versions, undefined]]);
  expect((await legal.project(project)).id).toBe(id);
  // What the scan had found stays nobody's, and is offered to nobody.
  expect((await legal.list()).filter(({ isFree }) => isFree)).toEqual([]);
});

test('The lawyer’s words about a case are kept as a whole or not at all', async () => {
  const { legal } = await openCaseSide();
  const { id } = await legal.project('case');
  const details = { matterId: id, parties: '  ', position: ' 原告 ', objective: '收回租金' };
  // Spaces around a value are cut, so ' 原告 ' is stored as 原告 and parties of blanks alone become an
  // empty string.
  expect(await legal.updateProject('case', details)).toMatchObject({ parties: '', position: '原告', revision: 1 });
  // The position is valid and only the parties are too long. Finding 原告 and revision 1 at the end
  // proves that the good half was not stored either.
  const tooLong = { ...details, position: '被告', parties: '张'.repeat(4001) };
  await expect(legal.updateProject('case', tooLong)).rejects.toThrow('当事人信息过长或无效');
  // The details name the case they were written for, and are refused when the project's case is a
  // different one.
  await expect(legal.updateProject('case', { ...details, matterId: 'other' })).rejects.toThrow('请重试');
  expect(await legal.get(id)).toMatchObject({ position: '原告', revision: 1 });
});

test('An import takes all it can and names the rest; what refuses it whole changes nothing', async () => {
  const { legal, write, shell, window } = await openCaseSide();
  const { id } = await legal.project('case');
  const chosen = dirname(await write('outside/证据/子/a.txt', '租金五千元。'));
  await write('outside/证据/子/.hidden.txt', '看不见。');
  // Neither these system leftovers nor the hidden file may be imported or named: the pattern below
  // is anchored at both ends and allows 大.txt alone.
  for (const left of ['Thumbs.db', '~$合同.docx', '$RECYCLE.BIN/b.txt']) await write(`outside/证据/子/${left}`, 'x');
  await write('outside/证据/子/坏.pdf', '不是 PDF');
  // One byte over 50 MB, the smallest size that must be refused.
  await write('outside/证据/子/大.txt', Buffer.alloc(50 * 1024 * 1024 + 1));
  const folder = dirname(chosen);
  shell.answers.folders.push(folder);
  // The request rejects although two papers were taken in, so the result has to be read with a
  // separate get.
  await expect(legal.importFiles(id, undefined, true)).rejects.toThrow(/^大\.txt：每份材料须不超过 50 MB$/);
  expect(shell.dialogs).toEqual([{ kind: 'folders', title: 'Choose a folder of case materials', parent: window }]);
  const { files = [] } = await legal.get(id);
  const paths = new Set(files.map(({ relativePath }) => relativePath));
  // 坏.pdf is taken in despite its content: a paper that cannot be read is still a paper of the
  // case.
  expect(paths).toEqual(new Set(['材料/证据/子/a.txt', '材料/证据/子/坏.pdf']));

  await symlink(folder, join(folder, 'link'));
  await expect(legal.importFiles(id, [folder])).rejects.toThrow('请导入实际文件，暂不接受符号链接：link');
  // 500 numbered files and the one named last make 501.
  for (let index = 1; index <= 500; index++) await write(`outside/many/${index}.txt`, '');
  const many = dirname(await write('outside/many/last', ''));
  await expect(legal.importFiles(id, [many])).rejects.toThrow('文件夹层级或文件数量超过限制，请分批导入');
  const list = Array.from({ length: 501 }, () => folder);
  await expect(legal.importFiles(id, list)).rejects.toThrow('材料列表无效，单次最多导入 500 份材料');
  // An empty list imports nothing. It is not the same as undefined, which opened the folder dialog
  // above. The equal files also show that the three refusals left no trace.
  expect((await legal.importFiles(id, [])).files).toEqual(files);
});

// Linux lets a file name hold bytes that are not valid UTF-8, which this test depends on.
test.skipIf(process.platform !== 'linux')(
  'Names from a Chinese Windows are understood in an import, and told in the case folder',
  async () => {
    const { legal, folder, write } = await openCaseSide();
    const { id } = await legal.project('case');
    const contract = Buffer.from([0xba, 0xcf, 0xcd, 0xac]);
    // Paths are joined as buffers because a string would be encoded as UTF-8 on its way to the
    // disk, and the raw bytes of the name would be lost.
    const within = (parent: string, ending = '') =>
      Buffer.concat([Buffer.from(`${parent}/`), contract, Buffer.from(ending)]);
    const chosen = dirname(await write('outside/证据/a.txt', '租金五千元。'));
    await writeFile(within(chosen, '.txt'), '租金六千元。');
    await mkdir(within(chosen));
    await writeFile(Buffer.concat([within(chosen), Buffer.from('/b.txt')]), '租金七千元。');
    const { files = [] } = await legal.importFiles(id, [chosen]);
    const paths = new Set(files.map(({ relativePath }) => relativePath));
    expect(paths).toEqual(new Set(['材料/证据/a.txt', '材料/证据/合同.txt', '材料/证据/合同/b.txt']));

    // The same names put directly into the case folder are not translated as in an import; the
    // sync rejects and lists them.
    await writeFile(within(join(folder, '材料'), '.pdf'), 'x');
    await mkdir(within(folder));
    await writeFile(Buffer.concat([within(folder), Buffer.from('/b.txt')]), 'x');
    // Either order is accepted, as the order in which a folder is read is not fixed. The b.txt
    // inside is not listed, since its folder is named already.
    await expect(legal.syncFiles(id)).rejects.toThrow(
      /^以下文件或文件夹的名称使用旧编码，未加入案件：(材料\/合同\.pdf、合同|合同、材料\/合同\.pdf)。请将其改名。$/,
    );
  },
);

test('What is exported goes where the lawyer chose, and replaces a file only when it is complete', async () => {
  const { legal, folder, write, shell } = await openCaseSide();
  await writeFile(join(folder, '借条.txt'), '今借到五万元。');
  const matter = await legal.syncFiles((await legal.project('case')).id);
  const [file] = matter.files!;
  // No save path is queued, which counts as a dialog given up: the answer is null.
  expect(await legal.copyFile(matter.id, { fileId: file!.id })).toBeNull();
  const target = await write('out/借条.txt', '旧');
  shell.answers.savePaths.push(target);
  expect(await legal.copyFile(matter.id, { fileId: file!.id })).toBe(target);
  expect(await readFile(target, 'utf8')).toBe('今借到五万元。');

  const refs = [{ fileId: file!.id, versionId: file!.currentVersionId }];
  expect(await legal.exportHandoff(matter.id, refs)).toBeNull();
  // A handoff that was given up must not be recorded as one that took place.
  expect((await legal.get(matter.id)).handoffs).toBeUndefined();
  shell.answers.savePaths.push(join(dirname(target), '交接.zip'));
  await legal.exportHandoff(matter.id, refs);
  expect((await legal.get(matter.id)).handoffs).toMatchObject([{ files: refs }]);

  await writeFile(join(folder, '借条.txt'), '今借到六万元。');
  shell.answers.savePaths.push(join(dirname(target), '交接.zip'));
  // The reference has no version, so the export syncs first. The text just written becomes the
  // second version, and the record names that one.
  await legal.exportHandoff(matter.id, [{ fileId: file!.id }]);
  const corrected = await legal.get(matter.id);
  expect(corrected.files![0]!.versions).toHaveLength(2);
  expect(corrected.handoffs![1]!.files).toEqual([
    { fileId: file!.id, versionId: corrected.files![0]!.currentVersionId },
  ]);

  const demo = await legal.demo('complete');
  const [analysis] = demo.artifacts;
  for (const format of ['docx', 'pdf'] as const) {
    shell.answers.savePaths.push(join(dirname(target), `分析.${format}`));
    await legal.exportArtifact(demo.id, analysis!.id, format);
  }
  // The format is checked before the case is looked up, so the invented id does not matter. The
  // cast is there to get a wrong format past the type checker.
  await expect(legal.exportArtifact('no case', '', 'txt' as 'pdf')).rejects.toThrow('导出格式无效');
  const { files = [] } = await legal.syncFiles(demo.id);
  const result = files.find(({ versions }) => versions.some(({ artifactId }) => artifactId === analysis!.id))!;
  shell.answers.savePaths.push(join(dirname(target), '分析.pdf'));
  await legal.printVersion(demo.id, { fileId: result.id, versionId: result.currentVersionId }, 'as it is now');
  // The test shell writes the html after %PDF, so the content proves that the window's own text
  // was printed and that it replaced the earlier PDF.
  expect(await readFile(join(dirname(target), '分析.pdf'), 'utf8')).toBe('%PDF as it is now');
  // The comparison is exact, so a temporary file left behind by a replacement would fail here.
  expect(new Set(await readdir(dirname(target)))).toEqual(new Set(['交接.zip', '借条.txt', '分析.docx', '分析.pdf']));
});

test('A paper of our own that is saved into the case’s folder is no evidence there', async () => {
  const { legal, folder, shell } = await openCaseSide();
  const { id } = await legal.project('case');
  await mkdir(join(folder, '文书'));
  await writeFile(join(folder, '借条.txt'), '今借到五万元。');
  const [note] = (await legal.syncFiles(id)).files!;
  const draft = await legal.editFile(id, { fileId: note!.id, versionId: note!.currentVersionId }, '五万', '六万');
  // Both copies land in the case folder, but only the draft is our own. Its role is noted before
  // the write, while evidence gets no note and is found as material.
  for (const [fileId, name] of [
    [draft.fileId, '我方文书.txt'],
    [note!.id, '证据副本.txt'],
  ] as const) {
    shell.answers.savePaths.push(join(folder, name));
    await legal.copyFile(id, { fileId });
  }
  const { files = [] } = await legal.syncFiles(id);
  const roleOf = (name: string) => files.find((file) => file.name === name)?.role;
  expect([roleOf('我方文书.txt'), roleOf('证据副本.txt')]).toEqual(['document', 'material']);

  // Nor is a workpaper a document for others, whether it is copied or printed there.
  await legal.updateFile(id, draft.fileId, { role: 'workpaper' });
  shell.answers.savePaths.push(join(folder, '底线.txt'));
  await legal.copyFile(id, { fileId: draft.fileId });
  // A get is enough, because saving our own paper into the folder syncs the case before copyFile
  // answers.
  expect((await legal.get(id)).files?.find(({ name }) => name === '底线.txt')?.role).toBe('workpaper');
});

test('A file that the lawyer attached is taken into the case once, and no other path of an answer is', async () => {
  const { legal, write, shown } = await openCaseSide();
  const { id } = await legal.project('case');
  const [attached, secret] = [await write('outside/来函.txt', '请付款。'), await write('outside/secret.txt', '密码')];
  const attachment = { kind: 'file', fsPath: attached, mimeType: 'text/plain', name: '来函.txt' } as const;
  const message = {
    kind: 'message',
    id: '1',
    createdAt: '',
    role: 'user',
    text: '',
    attachments: [attachment],
  } as const;
  // The file exists on disk, but no conversation shows it as attached yet, and that alone decides.
  await expect(legal.resolveFile(id, attached)).rejects.toThrow();
  shown.transcript = { workspaceId: 'case', sessionId: 'one', transcript: [message] };
  const ref = await legal.resolveFile(id, attached);
  expect(await legal.previewFile(id, ref)).toMatchObject({ file: { name: '来函.txt' } });
  // The second request finds the file by the path it was imported from, so it gives the same
  // reference and adds no second file.
  expect(await legal.resolveFile(id, attached)).toEqual(ref);
  expect((await legal.get(id)).files).toHaveLength(1);
  // This path lies right beside the attached one; being a neighbour does not help it.
  await expect(legal.resolveFile(id, secret)).rejects.toThrow();
});

test('A watched folder is read again when something in it changed', async () => {
  const { legal, folder, published } = await openCaseSide();
  const { id } = await legal.project('case');
  // This sync is what starts the watch; no further one is requested below, so the new paper can
  // only be found through the watch.
  await legal.syncFiles(id);
  // These folders are made after the watch began, so it must also reach folders that did not exist
  // at the start.
  await mkdir(join(folder, '证据', '往来'), { recursive: true });
  await writeFile(join(folder, '证据', '往来', '信.txt'), '请付款。');
  // Looks at the newest onChanged event only, because other events and earlier states of the case
  // may have been published as well.
  const lastNames = () =>
    published.flatMap(([event, payload]) => (event === 'onChanged' ? [payload] : [])).at(-1)?.files;
  await vi.waitFor(() => expect(lastNames()).toMatchObject([{ relativePath: '证据/往来/信.txt' }]));
});

test('Requests about cases wait for nobody while the account changes, and tell nobody of another’s cases', async () => {
  const { legal, bridge } = await openCaseSide();
  const { id } = await legal.project('case');
  expect(await legal.bootstrap()).toMatchObject({ account: { user: null }, matters: [{ id }] });
  expect(bridge.account.ownerId).toBe('local');
  // With nobody signed in there is no graph, yet the case was listed above all the same.
  expect(await legal.graphAvailable()).toBe(false);
  await expect(legal.graphHistory(id)).rejects.toThrow('案件图暂未启用，现有案件和历史保持可用');
  await expect(legal.beginBrowserLogin()).rejects.toThrow('尚未配置账号服务');
});

test('What leaves a case is offered its own folder, and not the one that was used last', async () => {
  const { legal, shell, folder, write } = await openCaseSide();
  const { id } = await legal.project('case');
  await write('projects/张某诉王某/借条.txt', '今借到五万元。');
  const [file] = (await legal.syncFiles(id)).files!;
  const ref = { fileId: file!.id, versionId: file!.currentVersionId };
  // Replaced to record what the dialog is offered. Undefined means given up, so nothing is written
  // and both requests answer null.
  const choose = vi.spyOn(shell, 'chooseSavePath').mockResolvedValue(undefined);
  expect([await legal.copyFile(id, ref), await legal.exportHandoff(id, [ref])]).toEqual([null, null]);
  // The suggested names differ between the two exports, so only their folder is compared.
  const offered = choose.mock.calls.map(([{ defaultPath }]) => dirname(defaultPath!));
  expect(offered).toEqual([folder, folder]);
});

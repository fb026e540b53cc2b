/*
 * Runs a case graph service on temporary folders with real files and checks how new versions
 * travel from the stored case into its working folder. Versions come from imports, edits or
 * changed graph nodes; a sync or writeAllOwed then works off the open orders, and the assertions
 * compare the disk, the record and the warnings of a snapshot. The last test leaves the folder
 * aside and notes commits of the file history in the graph.
 */
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ordersOf } from '../../../common/case.ts';
import type { CaseGraphChange } from '../../../common/graph-records.ts';
import { writeAllOwed } from '../files/write-owed.ts';
import { publishStoredVersion } from '../files/working-copies.ts';
import { openCase, temporaryFolder } from '../testing/open-case.ts';
import { CaseGraphService } from './case-graph-service.ts';
import { lawyer } from './testing/open-graph.ts';

// With spy the real functions keep running and are only watched, so a test can replace a single
// call of publishStoredVersion.
vi.mock(import('../files/working-copies.ts'), { spy: true });

async function openGraph(): Promise<CaseGraphService> {
  const graph = new CaseGraphService(await temporaryFolder(), 'local');
  onTestFinished(() => graph.close());
  return graph;
}

test('Imports reach the case folder at once, and the next scan has nothing to read', async () => {
  const { id, files, read, store } = await openCase(await openGraph());
  // The folder itself is noted at the first look.
  await files.sync(id);
  const outside = await temporaryFolder();
  for (const name of ['a', 'b']) await writeFile(join(outside, `${name}.txt`), `${name} 租金五千`);
  // The first file comes twice, so its second copy finds the name a.txt taken and lands as "a
  // (1).txt" with the same text.
  const sources = ['a', 'b', 'a'].map((name) => ({ path: join(outside, `${name}.txt`) }));
  expect((await files.receiveAll(id, sources, '')).failures).toEqual([]);
  expect(await read('材料/a (1).txt')).toBe('a 租金五千');
  const imported = await store.get(id);
  // toBe compares identity: a scan that stored the record anew would fail here even with equal
  // content.
  expect(await files.sync(id)).toBe(imported);
  expect((await files.history(id)).entries.every(({ graphCaseCommit }) => graphCaseCommit !== undefined)).toBe(true);
});

test('What can’t be written says why, keeps no other case shut, and is written at the next start', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const graph = await openGraph();
  const { id, files, folder, write, read, file, store } = await openCase(graph);
  await write('a.txt', '租金五千');
  await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = await file('a.txt');
  // Somebody put a folder where the edited copy belongs.
  vi.mocked(publishStoredVersion).mockImplementationOnce(async (path, ...rest) => {
    await mkdir(path, { recursive: true });
    // The replacement serves one call and is used up by now, so this reaches the real function,
    // with a directory at the destination.
    return publishStoredVersion(path, ...rest);
  });
  const edited = await files.edit(id, { fileId, versionId }, '五千', '六千');
  // The edit resolves although the write failed: publishPending keeps the error in the order, and
  // the snapshot shows it as a warning.
  expect(edited.message).toBe('文件版本已保存，工作副本尚未同步；请预览登记的准确版本。');
  expect((await graph.snapshot(id)).warnings).toMatchObject([
    { name: 'a-工作稿.txt', message: '目标位置被同名文件或目录占用，新版本已保留' },
  ]);

  // While the drive is away, nothing is made in its place.
  await rename(folder, `${folder} away`);
  await writeAllOwed(store);
  expect((await store.get(id)).graphPublications).toMatchObject([{ status: 'failed' }]);
  // Without force, rm rejects with ENOENT only when nothing is there, which proves that the
  // attempt made no new case folder.
  await expect(rm(folder)).rejects.toThrow('ENOENT');
  await rename(`${folder} away`, folder);
  // This removes the obstacle together with its parent folder, which publish makes again before it
  // writes.
  await rm(join(folder, '文书'), { recursive: true });
  await writeAllOwed(store);
  expect(await read('文书/a-工作稿.txt')).toBe('租金六千');
  expect((await graph.snapshot(id)).warnings).toEqual([]);
  expect(log).toHaveBeenCalled();
});

test('A result that was renamed in the folder a moment ago is written there, not a second time', async () => {
  const graph = await openGraph();
  const { id, files, folder, store } = await openCase(graph);
  const change = async (...changes: CaseGraphChange[]) => {
    const { commit } = await graph.snapshot(id);
    await graph.change(id, { expectedCaseCommit: commit, reason: '写', changes }, lawyer);
  };
  await change({ op: 'createNode', id: 'letter', kind: 'artifact', parentId: id, data: { title: '函', body: '五千' } });
  const [file] = (await files.sync(id)).files!;
  // The record still holds the old path here; the next version must follow the file to its new
  // name.
  await rename(join(folder, file!.relativePath!), join(folder, '文书/催款函.docx'));
  await change({ op: 'updateNode', nodeId: 'letter', data: { body: '六千' } });
  const matter = await files.sync(id);
  expect(matter.files).toMatchObject([{ id: file!.id, relativePath: '文书/催款函.docx', versions: [{}, {}] }]);
  expect(await readdir(join(folder, '文书'))).toEqual(['催款函.docx']);

  // A deleted file is written again at its last known path, and no order stays open.
  await rm(join(folder, '文书/催款函.docx'));
  await change({ op: 'updateNode', nodeId: 'letter', data: { body: '七千' } });
  await files.sync(id);
  expect(await readdir(join(folder, '文书'))).toEqual(['催款函.docx']);
  expect(ordersOf(await store.get(id))).toEqual([]);
});

test('Each commit of the file history belongs to one commit of the case', async () => {
  const graph = await openGraph();
  const { id } = await openCase(graph);
  const change = { gitCommit: 'f00', fileIds: ['a'], restored: false };
  const commit = await graph.recordFileHistory(id, change);
  // The same gitCommit is noted once: the second call answers the first commit, and its restored
  // flag doesn't alter the kind of the event.
  expect(await graph.recordFileHistory(id, { ...change, restored: true })).toBe(commit);
  const { audit, currentCommit } = (await graph.state(id)).graph;
  expect([commit, audit.filter(({ gitCommit }) => gitCommit === 'f00')]).toMatchObject([
    currentCommit,
    [{ kind: 'change' }],
  ]);
});

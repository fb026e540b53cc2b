/*
 * Plays one case through with the given graph: an import of three files, an agent's edit, an edit
 * that collides with the lawyer's, and a result that becomes a document. The steps build on one
 * another, so their order matters; the second edit, for one, starts from the draft that the first
 * one made. A method of the graph is spied on and later replaced without being put back here, so
 * the graph should belong to this check alone.
 */
import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import type { CaseGraph } from '../record/case-graph.ts';
import { openCase, temporaryFolder } from './open-case.ts';

/** What becomes of imports, edits and results when a graph writes the files. */
export async function publishThroughGraph(graph: CaseGraph): Promise<void> {
  const { id, files, write, read, file, store } = await openCase(graph);
  const outside = await temporaryFolder();
  for (const name of ['a', 'b']) await writeFile(join(outside, `${name}.txt`), `${name} 租金五千`);
  // `a` comes twice so that its second copy meets a taken name and becomes `a (1).txt`.
  const sources = ['a', 'b', 'a'].map((name) => ({ path: join(outside, `${name}.txt`) }));
  const publishing = vi.spyOn(graph, 'publishPendingForCase');
  expect((await files.receiveAll(id, sources, '')).failures).toEqual([]);
  expect(await read('材料/a (1).txt')).toBe('a 租金五千');
  // All three at once, and the next scan has nothing to read.
  expect(publishing).toHaveBeenCalledTimes(1);
  const imported = await store.get(id);
  // Compared by identity: a scan that finds nothing new returns the very same matter.
  expect(await files.sync(id)).toBe(imported);

  const material = await file('材料/a.txt');
  const edited = await files.edit(id, { fileId: material.id, versionId: material.currentVersionId }, '五千', '六千');
  expect(edited).toMatchObject({ conflict: false, message: '已保存文件，供律师复核。' });
  expect(await read('文书/a-工作稿.txt')).toBe('a 租金六千');
  const draft = await file('文书/a-工作稿.txt');
  await files.sync(id);
  // Not awaited yet, because the graph's method must be replaced before the edit comes to
  // publishing.
  const saving = files.edit(id, { fileId: draft.id, versionId: edited.versionId }, '六千', '七千');
  const publishPending = graph.publishPendingForCase.bind(graph);
  // The lawyer's text arrives after the edit has begun and just before the graph writes, so the
  // file no longer holds the 六千 that the edit started from.
  graph.publishPendingForCase = async (id) => {
    await write('文书/a-工作稿.txt', '律师所写');
    return publishPending(id);
  };
  expect(await saving).toMatchObject({
    conflict: true,
    message: '工作文件已有变化；新版本候选已保留，未覆盖工作文件。',
  });
  await files.sync(id);
  // The first draft, the agent's 七千 kept as a conflict, and the lawyer's own text, which the scan
  // took in from outside.
  expect((await file('文书/a-工作稿.txt')).versions.map(({ origin, conflict }) => [origin, conflict])).toEqual([
    ['agent', undefined],
    ['agent', true],
    ['external', undefined],
  ]);
  expect((await files.history(id)).entries.every(({ graphCaseCommit }) => graphCaseCommit !== undefined)).toBe(true);

  const artifact = {
    kind: 'draft',
    title: '起诉状',
    body: '请求',
    status: 'draft',
    createdAt: '',
    basedOnRevision: 0,
  } as const;
  // The artifact has no file yet; the next scan makes one that bears the artifact's id.
  await store.mutate(id, (matter) => matter.artifacts.push({ ...artifact, id: randomUUID() }));
  const matter = await files.sync(id);
  expect(matter.files!.at(-1)).toMatchObject({ id: matter.artifacts[0]!.id, relativePath: '文书/起诉状.docx' });
  expect(matter.graphPublications!.at(-1)!.status).toBe('synced');
}

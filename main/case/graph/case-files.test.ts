/*
 * Runs the whole suite of the case files again on stores that have a graph behind them, then adds
 * one test about review marks, which are read from the nodes of that graph. The order at the top
 * matters: the way to open a graph is handed over first, and the suite is imported after it.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openCase, openCasesWith, temporaryFolder } from '../testing/open-case.ts';
import { systemActor } from '../record/system-actor.ts';
import { CaseGraphService } from './case-graph-service.ts';
import { lawyer } from './testing/open-graph.ts';

// Everything that the case files promise holds with a graph too.
async function openGraph(): Promise<CaseGraphService> {
  // Each call gets a folder of its own, so no test meets the cases of another.
  const graph = new CaseGraphService(await temporaryFolder(), 'local');
  onTestFinished(() => graph.close());
  return graph;
}
openCasesWith(openGraph);
// A static import would be evaluated before `openCasesWith` has run, so this one has to be
// dynamic.
await import('../files/case-files.test.ts');

test('Marks that the program carries over to an equal paper, or past a new reading, stay confirmed', async () => {
  const graph = await openGraph();
  const { id, files, store, folder, write, file } = await openCase(graph);
  await write('a.txt', '甲');
  await write('b.txt', '甲');
  await files.sync(id);
  const [first, second] = [await file('a.txt'), await file('b.txt')];
  const reviewOf = async (nodeId: string) => (await graph.node(id, nodeId)).revision.review;
  await store.withActor(lawyer, () => files.review(id, { fileId: second.id }, 'review'));
  expect([await reviewOf(first.id), await reviewOf(second.id)]).toMatchObject([
    { status: 'pending' },
    { status: 'confirmed' },
  ]);
  // With the confirmed paper gone, its equal takes over the mark, flagged as `legacy`.
  await rm(join(folder, 'b.txt'));
  await files.sync(id);
  expect(await reviewOf(first.id)).toMatchObject({ status: 'confirmed', legacy: true });

  await store.withActor(systemActor(store, 'case-folder'), () =>
    store.mutate(id, ({ documents }) => {
      for (const document of documents) document.anchors = document.anchors.map((one) => ({ ...one, text: '甲方' }));
    }),
  );
  expect(await reviewOf(first.id)).toMatchObject({ status: 'confirmed' });
});

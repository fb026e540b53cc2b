/*
 * Opens a graph service and a matter store over one folder, for tests that need both. The store is
 * built on the graph, so opening goes graph first, and reopening drains the store before it closes
 * the graph. Changes are applied to the state just read and then persisted against the commit they
 * started from.
 */
import { onTestFinished } from 'vitest';
import type { Actor } from '../../../../common/case.ts';
import type { CaseGraphChange } from '../../../../common/graph-records.ts';
import { temporaryFolder } from '../../testing/open-case.ts';
import { writeAllOwed } from '../../files/write-owed.ts';
import { MatterStore } from '../../record/matter-store.ts';
import { CaseGraphService } from '../case-graph-service.ts';
import { applyChangeSet } from '../../../../common/case-graph/apply-change-set.ts';

export interface OpenGraph {
  root: string;
  graph: CaseGraphService;
  store: MatterStore;
}

/** The cases of one owner with their graph, as they are when the program has started. */
export async function openGraph(root?: string, active?: () => boolean): Promise<OpenGraph> {
  const folder = root ?? (await temporaryFolder());
  const graph = new CaseGraphService(folder, 'local', active);
  // Registered before anything is initialized, so a failing start still closes the graph. After
  // `reopenGraph` the first graph is closed a second time here.
  onTestFinished(() => graph.close());
  const store = new MatterStore(folder, graph);
  await store.initialize();
  await writeAllOwed(store);
  return { root: folder, graph, store };
}

/** The same cases after a start of the program. */
export async function reopenGraph({ root, graph, store }: OpenGraph): Promise<OpenGraph> {
  await store.drain();
  await graph.close();
  // An `active` callback given to `openGraph` is not carried over to the reopened graph.
  return openGraph(root);
}

export const newCase = { name: '张某诉王某', position: '原告', objective: '收回租金' };

export const lawyer: Actor = { kind: 'human', id: '李律师', accountId: 'local' };

/** A lawyer's changes, as one commit. */
export async function changeGraph(
  { graph, store }: Pick<OpenGraph, 'graph' | 'store'>,
  id: string,
  changes: readonly CaseGraphChange[],
): Promise<void> {
  // Reading, applying and persisting share one turn on the case's queue, so `currentCommit` is
  // still the expected one when `persist` runs.
  await store.serial(id, async () => {
    const { matter, graph: state } = await graph.state(id);
    const request = { expectedCaseCommit: state.currentCommit, reason: '整理', changes };
    const next = applyChangeSet(state, request, graph.context(lawyer));
    await graph.persist(matter, next, state.currentCommit, request);
  });
}

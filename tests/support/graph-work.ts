import { randomUUID } from 'node:crypto';
import type { Actor } from '../../common/case.ts';
import type { CaseGraphState } from '../../common/graph-records.ts';
import { applyChangeSet } from '../../main/case/graph/model/apply-change-set.ts';
import { restoreNodes } from '../../main/case/graph/model/restore-nodes.ts';
import type { TrustedContext } from '../../main/case/graph/model/trusted-context.ts';
import { openCases, randomNumbers, workStep } from './case-work.ts';

/** What the program may rely on from the moment it is told. */
export interface Acknowledged {
  commit: number;
  factId?: string;
  nodeId?: string;
}

const lawyer: Actor = { kind: 'human', id: 'lawyer', accountId: 'local' };

/**
 * A program that works on a case with a graph until it is killed. Now and then it kills the graph's process itself, which
 * it has to get over.
 */
export async function workOnGraph(
  root: string,
  id: string,
  seed: number,
  acknowledge: (what: Acknowledged) => void,
): Promise<void> {
  const { graph, store, files } = await openCases(root, true);
  if (!graph) return;
  const random = randomNumbers(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
  const endProcess = () => {
    const pid = graph['database']['child']?.pid;
    if (pid !== undefined) process.kill(pid, 'SIGKILL');
  };
  const changeGraph = async (change: (state: CaseGraphState, context: TrustedContext) => CaseGraphState) =>
    store.serial(id, async () => {
      const { matter, graph: state } = await graph.state(id);
      const next = change(state, graph.context(lawyer));
      await graph.persist(matter, next, state.currentCommit, randomUUID());
      return next.currentCommit;
    });
  const commit = async () => (await graph.state(id)).graph.currentCommit;

  const steps: (() => Promise<Acknowledged>)[] = [
    async () => {
      const factId = randomUUID();
      await store.mutate(id, ({ facts, documents }) => {
        const passage = pick(documents.flatMap(({ anchors }) => anchors));
        const sources = passage ? [passage.id] : [];
        facts.push({ id: factId, text: `事实 ${facts.length}`, kind: 'record', sources, history: [] });
      });
      return { factId, commit: await commit() };
    },
    async () => {
      await workStep(files, root, id, random);
      return { commit: await commit() };
    },
    async () => {
      const nodeId = randomUUID();
      const data = { title: `任务 ${nodeId}` };
      const changes = [{ op: 'createNode', id: nodeId, kind: 'task', data }] as const;
      return {
        nodeId,
        commit: await changeGraph((state, context) =>
          applyChangeSet(state, { expectedCaseCommit: state.currentCommit, reason: '安排', changes }, context),
        ),
      };
    },
    async () => ({
      commit: await changeGraph((state, context) => {
        const nodeIds = [pick(state.nodes.filter(({ kind }) => kind === 'task' || kind === 'fact'))!.id];
        const fromCommit = Math.floor(random() * (state.currentCommit + 1));
        const request = { expectedCaseCommit: state.currentCommit, reason: '恢复', fromCommit, nodeIds };
        return restoreNodes(state, request, context);
      }),
    }),
  ];
  for (;;) {
    if (random() < 0.05) setTimeout(endProcess, random() * 50);
    // Whatever fails then may or may not be stored. What is acknowledged is.
    const done = await pick(steps)!().catch(() => undefined);
    if (done) acknowledge(done);
  }
}

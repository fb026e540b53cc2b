import { randomUUID } from 'node:crypto';
import type { Actor } from '../../common/case.ts';
import type { CaseGraphChange } from '../../common/graph-records.ts';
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
  const change = async (changes: readonly CaseGraphChange[]) => {
    const request = { expectedCaseCommit: await commit(), reason: '安排', changes };
    return (await graph.change(id, request, lawyer)).commit;
  };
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
      return { nodeId, commit: await change([{ op: 'createNode', id: nodeId, kind: 'task', data }]) };
    },
    async () => {
      // A result becomes a Word file, and the next time another version of it.
      const { nodes } = (await graph.state(id)).graph;
      const known = pick(nodes.filter(({ kind }) => kind === 'artifact'))?.id;
      const body = `请于三日内付款 ${randomUUID()}`;
      if (known && random() < 0.7)
        return { commit: await change([{ op: 'updateNode', nodeId: known, data: { body } }]) };
      const nodeId = randomUUID();
      const data = { title: '催款函', body };
      return { nodeId, commit: await change([{ op: 'createNode', id: nodeId, kind: 'artifact', data }]) };
    },
    async () => {
      const { nodes, currentCommit } = (await graph.state(id)).graph;
      const { id: nodeId } = pick(nodes.filter(({ kind }) => kind !== 'case' && kind !== 'source'))!;
      const request = { expectedCaseCommit: currentCommit, reason: '恢复', nodeIds: [nodeId] };
      const fromCommit = Math.floor(random() * (currentCommit + 1));
      return { commit: (await graph.restore(id, { ...request, fromCommit }, lawyer)).commit };
    },
  ];
  for (;;) {
    if (random() < 0.05) setTimeout(endProcess, random() * 50);
    // Whatever fails then may or may not be stored. What is acknowledged is.
    const done = await pick(steps)!().catch(() => undefined);
    if (done) acknowledge(done);
  }
}

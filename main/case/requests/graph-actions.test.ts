import { expect, onTestFinished, test, vi } from 'vitest';
import type { CaseGraphChange } from '../../../common/graph-records.ts';
import { caseGraph } from '../graph/open-case-graph.ts';
import { openCaseSide } from '../testing/open-case-side.ts';

test('A stage that waits for its release is called as in the graph, and waits no more once it is put away there', async () => {
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { legal, bridge, folder, published } = await openCaseSide({ graphs: caseGraph });
  const { id } = await legal.project('case');
  const change = async (...changes: CaseGraphChange[]) => {
    const { commit } = await legal.graphSnapshot(id);
    await legal.graphChange(id, { expectedCaseCommit: commit, reason: '计划', changes });
  };
  const waiting = async () => (await legal.get(id)).executionPolicy?.pendingStage?.title;
  await change({ op: 'createNode', id: 'b', kind: 'stage', data: { title: '起草' } });
  await legal.setExecutionPolicy(id, { mode: 'collaborative', commandPermission: 'any' });
  const { policy } = await bridge.forPath(folder);
  await policy.enterStage(id, 'run', 'a', '阅卷');
  await policy.enterStage(id, 'run', 'b', '起草').catch(() => undefined);
  expect(await waiting()).toBe('起草');

  await change({ op: 'updateNode', nodeId: 'b', data: { title: '起草诉状' } });
  expect(await waiting()).toBe('起草诉状');
  await change({ op: 'archiveNode', nodeId: 'b' });
  expect(await waiting()).toBeUndefined();
  expect(published.at(-1)).toMatchObject(['onChanged', { executionPolicy: { activeStage: { id: 'a' } } }]);
});

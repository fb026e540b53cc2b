/*
 * Checks what the graph requests do beyond the graph itself: to the stage that the execution
 * policy holds back, to the node selected for a conversation, and to the name that case and
 * project share. Each test opens a case side with the graph enabled, acts through `legal` and then
 * looks at the other place where the effect must show.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CaseGraphChange } from '../../../common/graph-records.ts';
import { renameWorkspace } from '../../threads/workspaces.ts';
import { refreshState } from '../../store/rebuild.ts';
import { caseGraph } from '../graph/open-case-graph.ts';
import { openCaseSide } from '../testing/open-case-side.ts';

test('A stage that waits for its release is called as in the graph, and waits no more once it is put away there', async () => {
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { legal, bridge, folder, published } = await openCaseSide({ graphs: caseGraph });
  const { id } = await legal.project('case');
  // Takes the current commit before each change, so that several changes in a row don't conflict.
  const change = async (...changes: CaseGraphChange[]) => {
    const { commit } = await legal.graphSnapshot(id);
    await legal.graphChange(id, { expectedCaseCommit: commit, reason: '计划', changes });
  };
  const waiting = async () => (await legal.get(id)).executionPolicy?.pendingStage?.title;
  // The node gets a fixed id because `enterStage` below names the stage by the same `b`; that id
  // links the waiting stage to its node.
  await change({ op: 'createNode', id: 'b', kind: 'stage', data: { title: '起草' } });
  await legal.setExecutionPolicy(id, { mode: 'collaborative', commandPermission: 'any' });
  const { policy } = await bridge.forPath(folder);
  await policy.enterStage(id, 'run', 'a', '阅卷');
  // `a` has become the active stage, so `b` has to wait and the call is refused. The refusal is
  // expected; the pending stage it leaves is what the test is about.
  await policy.enterStage(id, 'run', 'b', '起草').catch(() => undefined);
  expect(await waiting()).toBe('起草');

  await change({ op: 'updateNode', nodeId: 'b', data: { title: '起草诉状' } });
  expect(await waiting()).toBe('起草诉状');
  await change({ op: 'archiveNode', nodeId: 'b' });
  expect(await waiting()).toBeUndefined();
  // Putting `b` away clears only the waiting stage. `a` stays active, and the window is told of
  // it.
  expect(published.at(-1)).toMatchObject(['onChanged', { executionPolicy: { activeStage: { id: 'a' } } }]);
});

test('A selected task is for one message of the conversation beside the graph, as long as the graph is in view', async () => {
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { legal, bridge, driver, folder, application } = await openCaseSide({ graphs: caseGraph });
  driver.addSession('case', { id: 'letter' });
  // The new session has to be in the application's state, since saving a layout tells known
  // conversations from new ones by that state.
  await refreshState(application);
  const { id } = await legal.project('case');
  const layout = { ...(await legal.graphGetLayout(id)), selectedNodeId: id };
  const { graph } = await bridge.forPath(folder);
  // Saves the layout with or without a choice, then asks for each session what is selected. The
  // answer is the choice's `at`, here 1, or undefined.
  const selectedFor = async (conversation: string | undefined, ...sessions: string[]) => {
    const made = conversation === undefined ? undefined : { conversation, at: 1 };
    await legal.graphSaveLayout(id, layout, [], made);
    return sessions.map((session) => graph!.selectionFor(id, session));
  };
  expect(await selectedFor('opinion', 'opinion', 'letter')).toEqual([1, undefined]);
  // An empty conversation stands for one that has not begun. An unknown session id therefore gets
  // the selection, while `letter`, which exists already, does not.
  expect(await selectedFor('', 'begun by the next message', 'letter')).toEqual([1, undefined]);
  expect(await selectedFor(undefined, 'opinion', 'letter')).toEqual([undefined, undefined]);
  // Moving a card afterwards is no new choice.
  graph!.endSelection(id, 1);
  // The choice carries the same `at` of 1 as the one just ended, and so it stays ended.
  expect(await selectedFor('opinion', 'opinion')).toEqual([undefined]);
});

test('The last name that the lawyer gave a case holds in the graph, in its record and for the project', async () => {
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { legal, application } = await openCaseSide({ graphs: caseGraph });
  const { id } = await legal.project('case');
  // Gathers the name from the case record, the project and the case's own node, whose id is that
  // of the case. Compared as a set, the three must be one and the same.
  const names = async () => {
    const { name } = await legal.project('case');
    return [name, application.state.workspaces[0]!.name, (await legal.graphNode(id, id)).revision.data.title];
  };
  const { commit } = await legal.graphSnapshot(id);
  const changes = [{ op: 'updateNode', nodeId: id, data: { title: '张某诉王某 租赁纠纷' } }] as const;
  await legal.graphChange(id, { expectedCaseCommit: commit, reason: '改名', changes });
  expect(new Set(await names())).toEqual(new Set(['张某诉王某 租赁纠纷']));
  // Now the name comes from the other side: the project is renamed, and record and graph have to
  // follow.
  await renameWorkspace(application, 'case', '租赁纠纷');
  expect(new Set(await names())).toEqual(new Set(['租赁纠纷']));
});

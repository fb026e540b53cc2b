/*
 * Drives `graphGenerateFlow` end to end against a scripted model server and checks what ends up in
 * the case graph. `openPlanning` builds the case, the driver and the server; a test then queues
 * answers with `server.script`, starts the planning and compares `titles()` with `planned`. The
 * answers must be queued before planning starts, and a `save_case_flow` call is followed by one
 * more answer, because the model speaks again after the tool's result. The tests cover unusable
 * plans, changes made during planning, cancelling, permissions, large cases, progress and leftover
 * grants.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CaseGraphChange } from '../../../common/graph-records.ts';
import { createTestDriver, partsFor } from '../../../runtime-driver/src/testing/test-driver.ts';
import { type ModelAnswer, startModelServer } from '../../../tests/support/model-server.ts';
import { now } from '../../../base/now.ts';
import { MatterStore } from '../record/matter-store.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { CaseGraphService } from '../graph/case-graph-service.ts';
import { caseGraph } from '../graph/open-case-graph.ts';
import { lawyer } from '../graph/testing/open-graph.ts';
import { graphOwnerRoot } from '../owners/owner-context.ts';
import { openCaseSide } from '../testing/open-case-side.ts';

/** A case with a graph and one paper, and a model that answers from a script. */
async function openPlanning() {
  // The flag is set before the case side is opened, and the cleanup below takes it away again so
  // that it can't reach the next test.
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  const server = await startModelServer();
  const { driver, end } = await createTestDriver(partsFor(server, 'chat'));
  const side = await openCaseSide({ driver, graphs: caseGraph });
  // Registered before the first file is written, so the side, the driver and the server are closed
  // even when a later step of the setup fails. The server goes last, after those that talk to it.
  onTestFinished(async () => {
    await side.bridge.close();
    await end();
    await server.close();
    vi.unstubAllEnvs();
  });
  await side.write('projects/张某诉王某/合同.txt', '月租金五千元。');
  const { id } = await side.legal.syncFiles((await side.legal.project('case')).id);
  // Reads a new snapshot on each call and leaves out the case and its papers, so an empty list
  // means that no plan was stored. The order of the nodes is kept, and the tests rely on it.
  const titles = async () =>
    (await side.legal.graphSnapshot(id)).nodes
      .filter(({ kind }) => kind === 'stage' || kind === 'task')
      .map(({ revision }) => revision.data.title);
  return { ...side, id, server, titles };
}

/**
 * `stages` is unknown on purpose: the same helper sends valid plans and ones that must be refused.
 */
const save = (stages: unknown): ModelAnswer => ({ pieces: [{ tool: 'save_case_flow', arguments: { stages } }] });
/**
 * `after` holds zero-based positions in the same list of stages. In `plan`, `[0, 2]` makes 起诉 wait
 * for 阅卷 and for 取证, which is listed after it.
 */
const stage = (title: string, after: number[] = []) => ({ title, after, tasks: [{ title: `${title}的任务` }] });
/** The second waits for the third. */
const plan = [stage('阅卷'), stage('起诉', [0, 2]), stage('取证')];
/**
 * Each stage is followed directly by its one task: 阅卷, 阅卷的任务, 起诉, 起诉的任务 and so on, six titles in
 * the order that `titles()` gives.
 */
const planned = plan.flatMap(({ title, tasks }) => [title, tasks[0]!.title]);

// Each row holds a name, the model's answers and a part of the expected error, since `toThrow`
// with a string looks for a substring. In the third row 7 points outside a list with one stage; in
// the last the arguments break off in the middle of the JSON.
test.each<[string, ModelAnswer[], string]>([
  ['nothing but words', ['先阅卷，再起诉。'], 'Agent 未保存办理流程，请调整要求后重试'],
  ['stages that wait for each other', [save([stage('甲', [1]), stage('乙', [0])]), '好了。'], '形成循环'],
  ['a stage that is none of them', [save([stage('甲', [7])]), '好了。'], '阶段依赖无效'],
  ['a title without words', [save([stage('阅卷'), stage(' ')]), '好了。'], '阶段不能为空'],
  [
    'half an object',
    [{ pieces: [{ tool: 'save_case_flow', arguments: '{"stages":[{"title":"阅' }] }, '好了。'],
    'Agent 未保存办理流程',
  ],
])('a plan that can’t be used leaves the case as it was and says why: %s', async (_case, answers, reason) => {
  const { legal, id, server, titles } = await openPlanning();
  server.script(...answers);
  await expect(legal.graphGenerateFlow(id, '追回租金')).rejects.toThrow(reason);
  expect(await titles()).toEqual([]);
  // Planning works under a grant of its own, so a failed attempt must not leave one behind.
  expect(await legal.graphGrants(id)).toEqual([]);
  // The model, or the lawyer, may try again.
  server.script(save([stage('甲', [7])]), save(plan), '好了。');
  // One request uses all three answers: the first save is refused, the model sends a usable one in
  // the same run, and the closing words end it.
  await legal.graphGenerateFlow(id, '追回租金');
  expect(await titles()).toEqual(planned);
});

test('a paper that comes in while a model plans costs nothing; what the lawyer plans meanwhile is not planned over', async () => {
  const { legal, id, server, titles, write } = await openPlanning();
  // `happens()` starts as the script is written, and its promise stands before the tool call in
  // the same answer. The work is therefore done before the plan arrives, while the planning is
  // still waiting for the model.
  const during = async (happens: () => Promise<unknown>) => {
    server.script({ pieces: [{ wait: happens() }, { tool: 'save_case_flow', arguments: { stages: plan } }] }, '好了。');
    return legal.graphGenerateFlow(id, '追回租金');
  };
  await during(async () => {
    await write('projects/张某诉王某/回函.txt', '不同意付款。');
    await legal.syncFiles(id);
  });
  expect(await titles()).toEqual(planned);
  const add = async () => {
    // The commit is read inside the callback, so the lawyer's own change is accepted; it is the
    // plan that comes too late.
    const { commit } = await legal.graphSnapshot(id);
    const changes = [{ op: 'createNode', kind: 'stage', parentId: id, data: { title: '调解' } }] as const;
    await legal.graphChange(id, { expectedCaseCommit: commit, reason: '先调解', changes });
  };
  await expect(during(add)).rejects.toThrow('案件已在其他操作中更新');
  // `planned` is there once, from the first run. The refused second plan added nothing, and 调解
  // survived.
  expect(await titles()).toEqual([...planned, '调解']);
});

test('a plan is stopped at once while the model is silent; one that is only being explained stands in the graph', async () => {
  const { legal, id, server, titles } = await openPlanning();
  // A promise that never settles keeps an answer open, so only the cancelling can end the run.
  const never = new Promise(() => undefined);
  const stopped = async (...answers: ModelAnswer[]) => {
    // The last answer is the silent one, so the test waits until all of them have been asked for.
    // The first call expects 0 + 1 = 1 request, the second 1 + 2 = 3.
    const asked = server.requests.length + answers.length;
    server.script(...answers);
    // Both outcomes become plain values at once, so the rejection caused by `cancel` is already
    // handled when it comes.
    const plan = legal.graphGenerateFlow(id, '追回租金').then(
      () => 'planned',
      (error: Error) => error.message,
    );
    await vi.waitFor(() => expect([server.requests.length, server.openAnswers()]).toEqual([asked, 1]));
    await legal.cancel(id);
    return [await plan, (await legal.get(id)).runs.at(-1)!.status, await titles()];
  };
  expect(await stopped({ pieces: [{ wait: never }] })).toEqual(['任务已取消', 'cancelled', []]);
  // Here the plan was saved before the cancelling, which only cuts off the explanation: the
  // request succeeds and the run counts as completed.
  expect(await stopped(save(plan), { pieces: [{ wait: never }] })).toEqual(['planned', 'completed', planned]);
});

test('a plan that the lawyer orders waits for no stage; “Read only” forbids it before a model is asked', async () => {
  const { legal, bridge, folder, id, server, titles } = await openPlanning();
  const { policy } = await bridge.forPath(folder);
  await legal.setExecutionPolicy(id, { mode: 'collaborative', commandPermission: 'read-only' });
  await expect(legal.graphGenerateFlow(id, '追回租金')).rejects.toThrow('当前案件只允许读取');
  // The refusal must come before any request, so no paper of the case has gone to the model.
  expect(server.requests).toEqual([]);
  await legal.setExecutionPolicy(id, { mode: 'collaborative', commandPermission: 'any' });
  // Entering two stages in a row leaves one waiting for its release. Refusals are swallowed
  // because only that state matters, and the next line makes sure that it was reached.
  for (const stage of ['一', '二']) await policy.enterStage(id, 'thread', stage, stage).catch(() => undefined);
  expect((await legal.get(id)).executionPolicy?.pendingStage).toBeDefined();
  server.script(save(plan), '好了。');
  await legal.graphGenerateFlow(id, '追回租金');
  expect(await titles()).toEqual(planned);
  // What isn't offered there would only lead the model astray.
  expect(server.requests[0]!.system).not.toMatch(/save_result|case_stage_enter|bash|子对话/);
});

test('a plan for a large case begins with the number of its papers, not only with those that find room', async () => {
  const { legal, id, server, write } = await openPlanning();
  for (let number = 0; number < 100; number++) await write(`projects/张某诉王某/日志 ${number}.txt`, `第 ${number} 日`);
  await legal.syncFiles(id);
  server.script(save(plan), '好了。');
  await legal.graphGenerateFlow(id, '追回租金');
  // The case is described as JSON in the last message of the first request. 100 diaries and the
  // contract make 101 papers, of which 100 are listed.
  const { totalMaterials, materials } = JSON.parse(server.requests[0]!.messages.at(-1)!.text) as Record<
    string,
    unknown[]
  >;
  expect([totalMaterials, materials!.length]).toEqual([101, 100]);
});

test('a planned stage is complete with the tasks that the lawyer has left and added', async () => {
  const { legal, id, server } = await openPlanning();
  const tasks = [{ title: '核对合同' }, { title: '核对付款' }];
  server.script(save([{ title: '阅卷', tasks }, stage('起诉', [0])]), '好了。');
  let graph = await legal.graphGenerateFlow(id, '');
  // Looks in the latest `graph`, which `change` replaces, so a task added by one change can be
  // found for the next.
  const idOf = (title: string) => graph.nodes.find(({ revision }) => revision.data.title === title)!.id;
  // Each change builds on the commit that the previous one returned; an older commit would be
  // refused as a conflict.
  const change = async (...changes: CaseGraphChange[]) => {
    graph = await legal.graphChange(id, { expectedCaseCommit: graph.commit, reason: '调整', changes });
    return [graph.progress[idOf('阅卷')]!.displayed, graph.progress[idOf('起诉')]!.blockedBy?.length ?? 0];
  };
  const add = { op: 'createNode', kind: 'task', parentId: idOf('阅卷'), data: { title: '核对发票' } } as const;
  const done = (title: string) => ({ op: 'updateNode', nodeId: idOf(title), data: { status: 'done' } }) as const;
  // Archived tasks don't count. 核对合同 is done and the added 核对发票 is open, which makes 1 of 2, or
  // 50, and 起诉 is still blocked by one stage. Once 核对发票 is done, it is 100 and nothing blocks.
  expect(await change({ op: 'archiveNode', nodeId: idOf('核对付款') }, add, done('核对合同'))).toEqual([50, 1]);
  expect(await change(done('核对发票'))).toEqual([100, 0]);
});

test('what a plan was allowed ends with the next start, when the program was killed meanwhile', async () => {
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  // The services are built by hand on a folder of their own, so that the test can leave behind
  // what an interrupted program would: a run still marked as running and the grant made for it.
  const root = await temporaryFolder();
  const ownerRoot = graphOwnerRoot(root, 'local');
  const graph = new CaseGraphService(ownerRoot, 'local');
  const store = new MatterStore(ownerRoot, graph);
  const { id } = await store.create({ name: '张某诉王某', position: '原告', objective: '追回租金' });
  const run = { id: 'run', kind: 'analyze', instruction: '', status: 'running', startedAt: now(), events: [] } as const;
  await store.mutate(id, (matter) => matter.runs.push({ ...run, events: [] }));
  // `agentId` ties this grant to the run. The next one has none, is the lawyer's own and must
  // outlive the start.
  await graph.grant(id, { scope: 'case', nodeIds: [], agentId: 'run' }, lawyer);
  const own = await graph.grant(id, { scope: 'nodes', nodeIds: [id] }, lawyer);
  await graph.close();
  // Opening the same root again is the next start; the clearing has to be done by the time the
  // grants are read.
  const { legal } = await openCaseSide({ root, graphs: caseGraph });
  expect(await legal.graphGrants(id)).toEqual([own]);
});

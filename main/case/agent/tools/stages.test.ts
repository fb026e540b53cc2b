/*
 * Runs agent work under five execution policies and compares how each attempt ends with a table of
 * expected outcomes. A case with a graph and a folder is built once per test; a policy is then
 * written to it, one piece of work is tried, and what is kept of the case is compared before and
 * after. Refusal texts are reduced to digits, so that one short string covers all five policies.
 * The last test instead follows a single case from one stage into the next, with the lawyer's
 * release between them.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { ExecutionPolicy } from '../../../../common/case.ts';
import type { CaseGraphChange } from '../../../../common/graph-records.ts';
import { CaseGraphService } from '../../graph/case-graph-service.ts';
import { openCase, temporaryFolder } from '../../testing/open-case.ts';
import { openToolsOf } from '../../testing/open-tools.ts';
import { AgentExecutionPolicyService } from '../policy/execution-policy.ts';

/**
 * These serve both as nodes of the graph and as stages in the policies, so the ids must agree in
 * both places.
 */
const a = { id: 'a', title: '阅卷' };
const b = { id: 'b', title: '起诉' };

/** A case with two stages, a task in each, and a paper in each task, beside one that lies in no stage. */
async function openPlanned() {
  const graph = new CaseGraphService(await temporaryFolder(), 'local');
  onTestFinished(() => graph.close());
  const opened = openToolsOf(await openCase(graph), graph);
  const { ask, call, id, store, files, write, surroundings } = opened;
  const change = async (changes: readonly CaseGraphChange[]) => {
    // The commit is read just before each call, because a number kept from an earlier change would
    // be out of date by the next one.
    const { commit } = await graph.snapshot(id);
    return call('case_graph_apply', { expectedCaseCommit: commit, reason: '规划', changes });
  };
  const paper = (name: string, parentId: string): CaseGraphChange => {
    return { op: 'createNode', id: name, kind: 'artifact', parentId, data: { title: name, body: `${name}的正文` } };
  };
  await write('合同.txt', '月租金五千元');
  await files.sync(id);
  // Parents stand before their children, and the relation comes after both stages that it joins.
  // Stage a yields the nodes a, a-task and a-paper.
  await change([
    ...[a, b].flatMap(({ id: stage, title }): CaseGraphChange[] => [
      { op: 'createNode', id: stage, kind: 'stage', parentId: id, data: { title } },
      { op: 'createNode', id: `${stage}-task`, kind: 'task', parentId: stage, data: { title: `${title}的任务` } },
      paper(`${stage}-paper`, `${stage}-task`),
    ]),
    paper('free-paper', id),
    { op: 'createRelation', id: 'order', kind: 'dependsOn', from: 'b', to: 'a' },
  ]);
  // Read from the store at each use, since an earlier round of the same test may have added
  // versions.
  const fileOf = async (name: string) => (await store.get(id)).files!.find((file) => file.name.startsWith(name))!;
  const draft = (fields: object, input: object) => {
    const artifacts = [{ kind: 'draft', title: '起诉状', body: '新的正文', ...fields }];
    return call('save_result', { facts: [], artifacts, ...input });
  };
  return {
    ...opened,
    graph,
    change,
    draft,
    save: (taskId: string) => draft({}, { taskId }),
    renew: async (name: string, taskId = '') => {
      // The newest version names the parent, so a second renewal goes on from the first and not
      // from the planned paper.
      const { versions } = await fileOf(name);
      return draft({ parentId: versions.at(-1)!.artifactId }, { taskId });
    },
    edit: async (name: string) => {
      const { id: fileId, currentVersionId: versionId } = await fileOf(name);
      // The quote is taken from the file as it stands, so it's found even after an earlier round
      // has replaced the text.
      const { anchors } = await ask<{ anchors: { text: string }[] }>('read_case_file', { fileId, versionId });
      return call('edit_case_file', { fileId, versionId, quote: anchors.at(-1)!.text, replacement: '改过的正文' });
    },
    link: async (name: string, taskId: string) => {
      const { id: fileId, currentVersionId: versionId } = await fileOf(name);
      return call('case_link_result', { taskId, files: [{ fileId, versionId }] });
    },
    /** What the lawyer chose, and how far the work has come. */
    begin: async (policy: Omit<ExecutionPolicy, 'revision'>) => {
      // Written straight into the store, so a round can start with a stage already open or waiting
      // without going through the tools. The new service below begins each round without what the
      // last one held in memory.
      await store.mutate(id, (matter) => void (matter.executionPolicy = { ...policy, revision: 0 }));
      surroundings.policy = new AgentExecutionPolicyService(store, files.publish);
    },
    /** All that is kept of the work, also after the next look into the folder. */
    kept: async () => {
      // The look into the folder comes first, so a file left there by a refused call would be
      // counted too.
      const { artifacts, files: all = [] } = await files.sync(id);
      return [artifacts.length, all.flatMap(({ versions }) => versions).length, (await graph.snapshot(id)).commit];
    },
  };
}

type Planned = Awaited<ReturnType<typeof openPlanned>>;

const waiting = { ...b, requestedBy: 'thread', requestedAt: '2027-01-01T00:00:00.000Z' };
/**
 * The order gives the places in the expected strings. '- 1 2 - 3' reads: done under YOLO, refusal
 * 1 when read-only, 2 with no stage yet, done with A open, 3 while B waits.
 */
const columns: readonly Omit<ExecutionPolicy, 'revision'>[] = [
  { mode: 'yolo', commandPermission: 'any', activeStage: a },
  { mode: 'yolo', commandPermission: 'read-only', activeStage: a },
  { mode: 'collaborative', commandPermission: 'any' },
  { mode: 'collaborative', commandPermission: 'any', activeStage: a },
  { mode: 'collaborative', commandPermission: 'any', activeStage: a, pendingStage: waiting },
];

/**
 * Each key is the digit used in the table, each value a part of the message. 4 answers a call that
 * itself asks for B, 3 one that meets B already waiting.
 */
const refusals: Readonly<Record<string, string>> = {
  1: '当前案件只允许读取',
  2: '协作模式须先调用 case_stage_enter',
  3: '等待律师放行阶段：起诉',
  4: '阶段“起诉”待律师放行',
  5: '请调用 case_stage_enter 进入目标阶段“起诉”',
  6: '协作模式下，一次只能',
  7: '办理图中没有这个阶段',
};

const asTool = (name: string) => (planned: Planned) => planned.surroundings.policy!.assertTool(planned.id, name);
const inOpenStage = '- 1 2 - 3';

/** Every way of working, with what becomes of it: YOLO, read only, no stage yet, A is open, B waits. */
test.each<[string, string, (planned: Planned) => Promise<unknown>]>([
  ['reads', '- - - - -', ({ call }) => call('case_search', { query: '租金' })],
  ['writes a paper for no task', inOpenStage, ({ save }) => save('')],
  ['writes a paper for a task of A', inOpenStage, ({ save }) => save('a-task')],
  ['writes a paper of A anew', inOpenStage, ({ renew }) => renew('a-paper')],
  ['writes a paper of no stage anew', inOpenStage, ({ renew }) => renew('free-paper', 'a-task')],
  ['corrects a paper of A', inOpenStage, ({ edit }) => edit('a-paper')],
  ['corrects a paper of no stage', inOpenStage, ({ edit }) => edit('free-paper')],
  ['copies a material', inOpenStage, ({ edit }) => edit('合同')],
  ['writes a paper for a task of B', '- 1 2 4 3', ({ save }) => save('b-task')],
  [
    'changes the graph in B',
    '- 1 2 4 3',
    ({ change }) => change([{ op: 'updateNode', nodeId: 'b-task', data: { title: '写诉状' } }]),
  ],
  ['writes a paper of B anew', '- 1 2 5 3', ({ renew }) => renew('b-paper')],
  ['corrects a paper of B', '- 1 2 5 3', ({ edit }) => edit('b-paper')],
  ['writes a paper of B anew for a task of A', '- 1 2 6 3', ({ renew }) => renew('b-paper', 'a-task')],
  ['links a paper of B to a task of A', '- 1 2 6 3', ({ link }) => link('b-paper', 'a-task')],
  [
    'changes a relation between A and B',
    '- 1 2 6 3',
    ({ change }) => change([{ op: 'updateRelation', relationId: 'order', note: '阅卷在先' }]),
  ],
  ['runs a command', inOpenStage, asTool('bash')],
  ['does what the lawyer ordered', '- 1 - - -', ({ id, surroundings }) => surroundings.policy!.assertOrdered(id)],
  ['enters B', '- - - 4 4', ({ call }) => call('case_stage_enter', { stageId: 'suing', title: ' 起诉' })],
  ['enters a stage of its own', '- 7 7 7 7', ({ call }) => call('case_stage_enter', { stageId: 'x', title: '执行' })],
])('An agent %s: %s', async (_what, expected, work) => {
  // One case serves all five rounds, so what a permitted round saved is still there in the next.
  const planned = await openPlanned();
  const outcomes: string[] = [];
  for (const policy of columns) {
    await planned.begin(policy);
    const before = await planned.kept();
    // A thrown error gives its message, a pause its text and success an empty string. An error
    // thrown in the first handler isn't caught by the second, so work done only in part fails the
    // test and doesn't pass for a refusal.
    const refusal = await work(planned).then(
      (result) => {
        const { details, content } = Object(result) as Partial<Awaited<ReturnType<Planned['call']>>>;
        if (details?.failed) throw new Error(content![0].text);
        return details?.stagePaused ? content![0].text : '';
      },
      (error: Error) => error.message,
    );
    // A text that matches no entry stays whole and shows up in the failed comparison.
    const [number] = Object.entries(refusals).find(([, text]) => refusal.includes(text)) ?? [refusal || '-'];
    outcomes.push(number);
    if (refusal) expect(await planned.kept()).toEqual(before);
  }
  expect(outcomes.join(' ')).toBe(expected);
});

test('A stage that was entered before the plan is the planned one, and the work goes on stage by stage', async () => {
  const { begin, call, save, renew, edit, surroundings, id, store } = await openPlanned();
  // No node is called 'reading', and the title ends in a space; the title alone ties this stage to
  // the planned one.
  await begin({ mode: 'collaborative', commandPermission: 'any', activeStage: { id: 'reading', title: '阅卷 ' } });
  expect(await save('a-task')).toMatchObject({ details: { failed: false } });
  await call('case_stage_enter', { stageId: 'a', title: '阅卷' });
  expect((await store.get(id)).executionPolicy).toMatchObject({ activeStage: a });

  // This call only asks for B and saves nothing, which is why the same call is made again after
  // the release.
  expect((await save('b-task')).content[0].text).toContain('没有保存，放行后须重新调用');
  await surroundings.policy!.approveStage(id, 'b');
  await save('b-task');
  await renew('b-paper', 'b-task');
  await edit('b-paper');
  await expect(edit('a-paper')).rejects.toThrow('进入目标阶段“阅卷”');
});

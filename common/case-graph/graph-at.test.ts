/*
 * Tests what can be read from a graph's history: views at a commit, differences, progress and
 * restored contents. The tests start from the same sample case and build on it with change, which
 * gives back a new state, so earlier states remain at hand for comparison.
 */
import { expect, test } from 'vitest';
import { diffGraph } from './diff-graph.ts';
import { graphAt } from './graph-at.ts';
import { restoreNodes } from './restore-nodes.ts';
import { agent, by, change, headOf, lawyer, node, relation, rentCase } from './testing/sample-graph.ts';

const start = rentCase;
const nodeAt = (view: ReturnType<typeof graphAt>, id: string) => view.nodes.find((node) => node.id === id);

test('every commit can be looked at again as it was', () => {
  // The sample stands at commit 0, and the three changes make commits 1 to 3.
  const made = change(start, [node('起诉', 'stage', { parentId: 'rent' })]);
  const renamed = change(made, [{ op: 'updateNode', nodeId: '起诉', data: { title: '起诉阶段' } }]);
  const archived = change(renamed, [{ op: 'archiveNode', nodeId: '起诉' }]);
  expect(nodeAt(graphAt(archived, 0), '起诉')).toBeUndefined();
  // toBe asks for the same object: a view hands out the graph's own revisions, not copies.
  expect(nodeAt(graphAt(archived, 1), '起诉')!.revision).toBe(headOf(made, '起诉'));
  expect(graphAt(archived, 2)).toMatchObject({ commit: 2, readonly: true, progress: { 起诉: { total: 0 } } });
  expect(graphAt(archived)).toMatchObject({ readonly: false, progress: { rent: { total: 0 } } });
  // An archived node has no progress, though at commit 2, before it was archived, it had.
  expect(graphAt(archived).progress).not.toHaveProperty('起诉');
  for (const commit of [-1, 4, 1.5]) {
    // The replacement yields the exact message that viewAt throws.
    expect(() => graphAt(archived, commit)).toThrow(
      '该历史提交不存在；迁移前全案时间旅行不可用。'.replace('时间旅行不可用', '状态不可重建'),
    );
  }
  expect(diffGraph(archived, 1, 1)).toMatchObject({ nodes: [], relations: [] });
  const [before, after] = [headOf(made, '起诉'), headOf(archived, '起诉')];
  // Archiving is a change of revision, so the node has both sides instead of vanishing from the
  // later one.
  expect(diffGraph(archived, 1, 3).nodes).toEqual([{ nodeId: '起诉', kind: 'stage', before, after }]);
  expect(diffGraph(archived, 3, 1).nodes).toEqual([{ nodeId: '起诉', kind: 'stage', before: after, after: before }]);
  // Creating the stage with a parentId also made a relation, which has no before at commit 0.
  expect(diffGraph(archived, 0, 1).relations).toEqual([{ relationId: expect.any(String), after: expect.any(Object) }]);
});

test('progress counts what is really done', () => {
  const stage = change(start, [
    node('起诉', 'stage', { parentId: 'rent' }),
    node('组', 'task', { parentId: '起诉', status: 'done' }),
    node('一', 'task', { parentId: '组', status: 'skipped' }),
    node('二', 'task', { parentId: '组' }),
    node('执行', 'stage', { parentId: 'rent' }),
    node('申请执行', 'task', { parentId: '执行', status: 'done' }),
    relation('dependsOn', '执行', '起诉'),
  ]);
  const progress = (state: typeof stage) => graphAt(state).progress;
  // Three tasks lie in the stage, two of them directly in 组. 组 is done and 一 skipped, which counts
  // as done; 2 of 3 gives 67. That 二 is open doesn't hold back 组, since containing is not
  // depending.
  expect(progress(stage)['起诉']).toEqual({ automatic: 67, displayed: 67, completed: 2, total: 3 });
  // Its only task is done, but the stage it depends on isn't finished: the percentage falls to 0
  // while the counts stay.
  expect(progress(stage)['执行']).toEqual({ automatic: 0, displayed: 0, completed: 1, total: 1, blockedBy: ['起诉'] });
  const waiting = change(stage, [relation('dependsOn', '组', '二')]);
  // Now 组 waits for 二 and no longer counts despite its status, which leaves 一: 1 of 3 gives 33.
  expect(progress(waiting)['起诉']).toMatchObject({ automatic: 33, completed: 1 });
  const done = change(waiting, [{ op: 'updateNode', nodeId: '二', data: { status: 'done' } }]);
  // With 二 done, 组 counts as well, and the finished stage frees the next. The case counts the four
  // tasks of both stages, however deep they lie.
  expect(progress(done)).toMatchObject({
    起诉: { automatic: 100 },
    执行: { automatic: 100 },
    rent: { total: 4, automatic: 100 },
  });
  const judged = change(done, [
    { op: 'setProgress', nodeId: '执行', percent: 40, reason: '法院未立案' },
    {
      op: 'updateNode',
      nodeId: '起诉',
      data: {
        completionCriteria: [
          { kind: 'milestone', nodeId: 'contract', milestone: 'filed' },
          { kind: 'reviewConfirmed', nodeId: 'rent-is-5000' },
        ],
      },
    },
  ]);
  // Criteria take the place of the tasks: the three finished ones no longer matter, and neither
  // criterion is met yet.
  expect(progress(judged)['起诉']).toMatchObject({ completed: 0, total: 2 });
  // The stage is blocked again, so automatic is 0, but the lawyer's 40 is still what is displayed.
  expect(progress(judged)['执行']).toMatchObject({ automatic: 0, displayed: 40, blockedBy: ['起诉'] });
  const met = change(judged, [
    { op: 'confirmNode', nodeId: 'rent-is-5000' },
    { op: 'milestone', nodeId: 'contract', milestone: 'filed', detail: '已提交' },
  ]);
  expect(progress(met)['起诉']).toMatchObject({ completed: 2, automatic: 100 });
  // Only t0 is left open. 199 of 200 is 99.5, which would round to 100, so the cap at 99 shows.
  const many = Array.from({ length: 200 }, (_, index) =>
    node(`t${index}`, 'task', { parentId: '起诉', ...(index > 0 && { status: 'done' as const }) }),
  );
  expect(progress(change(start, [node('起诉', 'stage'), ...many]))['起诉']).toMatchObject({
    completed: 199,
    automatic: 99,
  });
});

test('a long chain of tasks is no trouble', () => {
  const tasks = Array.from({ length: 1000 }, (_, index) => node(`t${index}`, 'task', { status: 'done' }));
  // The slice shifts the index by one, so t0 depends on t1 and so on up to t999. Asking for t0 has
  // to settle all the others first, which a recursive walk would do a thousand calls deep.
  const order = tasks.slice(1).map(({ id }, index) => relation('dependsOn', `t${index}`, id));
  const state = change(start, [...tasks, ...order]);
  expect(graphAt(state).progress['t0']).toMatchObject({ completed: 1 });
  expect(() => change(state, [relation('dependsOn', 't999', 't0')])).toThrow('办理前置依赖形成循环：t0 → t1 → ');
});

test('old contents come back as new revisions, with what they rested on', () => {
  const edited = change(start, [
    { op: 'updateNode', nodeId: 'rent-is-5000', data: { title: '押金', body: '押金一万元' } },
    relation('cites', 'rent-is-5000', 'clause-2'),
  ]);
  // The request is spread last, so each case below replaces just the field it is about.
  const restore = (request: object, actor = lawyer) =>
    restoreNodes(
      edited,
      { expectedCaseCommit: 1, reason: '恢复', fromCommit: 0, nodeIds: ['rent-is-5000'], ...request },
      by(actor),
    );
  const restored = restore({});
  const [old, now] = [headOf(start, 'rent-is-5000'), headOf(restored, 'rent-is-5000')];
  expect(now).toMatchObject({
    commit: 2,
    data: old.data,
    restoredFromRevisionId: old.id,
    review: { status: 'pending' },
  });
  // The citation of clause-2 came after commit 0 and is no longer active once the node is
  // restored.
  const cited = graphAt(restored).relations.filter(({ kind, revision }) => kind === 'cites' && !revision.archived);
  expect(cited.map(({ to }) => to)).toEqual(['clause-1']);
  expect(restored.audit.at(-1)!.kind).toBe('restored');
  // This node first appears at commit 2, so commit 0 has no content to give back.
  const made = change(edited, [node('新', 'task')]);
  const request = { expectedCaseCommit: 2, reason: '恢复', fromCommit: 0, nodeIds: ['新'] };
  expect(() => restoreNodes(made, request, by(lawyer))).toThrow('该历史版本没有可恢复的节点内容。');
  expect(() => restore({ fromCommit: 99 })).toThrow('该历史提交不存在');
  expect(() => restore({ nodeIds: [] })).toThrow('请选择要恢复的节点。');
  expect(() => restore({}, agent)).toThrow('案件图修改授权不存在、已撤销或属于其他账号。');
});

/*
 * Checks change requests against one small case: which are refused and with what words, what a
 * commit records, when a confirmation lapses, and how far a grant carries an agent. The tests
 * start from the shared state `planned` and rely on requests leaving it as it was. Changes that
 * should succeed mostly go through the `change` helper, while refusals and grants call
 * `applyChangeSet` directly to control commit number, actor and authorization.
 */
import { describe, expect, test } from 'vitest';
import type { CaseGraphChange, CaseGraphState, Grant } from '../graph-records.ts';
import { applyChangeSet } from './apply-change-set.ts';
import { createGrant, invalidateGrantsForAccount, matchingGrantedScope, revokeGrant } from './grants.ts';
import { agent, by, change, headOf, importer, lawyer, node, relation, rentCase } from './testing/sample-graph.ts';
import { normalizeGraph } from './validate-graph.ts';

/**
 * These six changes make one commit, number 1, which is why later requests on this state expect
 * commit 1. 旧任务 is created and archived in the same request, so that there is an archived node to
 * run into.
 */
const planned = change(rentCase, [
  node('起诉', 'stage', { parentId: 'rent' }),
  node('执行', 'stage', { parentId: 'rent' }),
  node('写诉状', 'task', { parentId: '起诉' }),
  node('交诉状', 'task', { parentId: '起诉' }),
  node('旧任务', 'task', { parentId: '起诉' }),
  { op: 'archiveNode', nodeId: '旧任务' },
]);

/**
 * Has no `id`, and that is how the test below tells it from `agent` and `importer` and puts the
 * lawyer in its place.
 */
const person = { kind: 'human' } as const;
/**
 * A row holds its name, one change or several, who asks, and the message. A message that begins
 * with an error name is compared as it stands; the others are validation errors and get that name
 * in front.
 */
const refusals: [string, CaseGraphChange | CaseGraphChange[], { kind: string }, string][] = [
  ['a second case', node('x', 'case'), person, '核心节点类型无效，且不能另建案件根节点。'],
  ['a material by hand', node('x', 'material'), person, 'GraphPermissionError: 材料与原文锚点由可信文件导入创建。'],
  ['a taken id', node('写诉状', 'task'), person, '节点标识已经存在。'],
  ['an id with a path', node('../x', 'task'), person, '对象标识不能包含路径或控制字符。'],
  [
    'a fact without origin',
    { ...node('x', 'fact'), data: { title: 'x' } },
    person,
    '事实必须区分材料记载、当事人陈述、推断或旧数据未分类。',
  ],
  ['a task with an origin', node('x', 'task', { origin: 'record' }), person, '事实来源类型无效。'],
  ['a stage with a status', node('x', 'stage', { status: 'done' }), person, '办理状态仅适用于任务节点。'],
  ['an unknown field', node('x', 'task', { colour: 'red' } as object), person, '节点字段不受支持：colour'],
  ['a blank title', node('x', 'task', { title: '　' }), person, '节点名称不能为空且不得超过500字。'],
  ['an endless text', node('x', 'task', { body: 'x'.repeat(200_001) }), person, '节点body无效。'],
  ['a blank tag', node('x', 'task', { workTags: [' '] }), person, '工作标签无效。'],
  ['conditions of a fact', node('x', 'fact', { completionCriteria: [] }), person, '完成条件仅适用于阶段和任务。'],
  [
    'a forged source',
    node('x', 'fact', { anchorId: 'clause-1' }),
    person,
    '原始文件、来源及旧记录须通过可信导入创建。',
  ],
  [
    'a task under a fact',
    node('x', 'task', { parentId: 'rent-is-5000' }),
    person,
    '此类型节点不能拥有子节点；成果仅可包含其自身文件的原文锚点。',
  ],
  ['a task under an archived one', node('x', 'task', { parentId: '旧任务' }), person, '流程关系不能指向已归档节点。'],
  ['a citation of a fact', relation('cites', '写诉状', 'rent-is-5000'), person, '引用必须指向材料或原文锚点。'],
  ['a node in itself', relation('contains', '起诉', '起诉'), person, '节点不能依赖或包含自己。'],
  [
    'a stage before a task',
    relation('dependsOn', '写诉状', '执行'),
    person,
    '前置依赖必须连接两个任务或两个阶段，不能跨类型连接。',
  ],
  [
    'tasks that wait for each other',
    [relation('dependsOn', '写诉状', '交诉状'), relation('dependsOn', '交诉状', '写诉状')],
    person,
    '办理前置依赖形成循环：写诉状 → 交诉状 → 写诉状',
  ],
  [
    'a task that is done when one after it is',
    [
      relation('dependsOn', '写诉状', '交诉状'),
      { op: 'updateNode', nodeId: '交诉状', data: { completionCriteria: [{ kind: 'taskDone', nodeId: '写诉状' }] } },
    ],
    person,
    '办理前置依赖形成循环：写诉状 → 交诉状 → 写诉状',
  ],
  [
    'new stages inside each other',
    [
      node('甲', 'stage', { parentId: 'rent' }),
      node('乙', 'stage', { parentId: '甲' }),
      relation('contains', '乙', '甲'),
    ],
    person,
    '流程归属形成循环：rent → 甲 → 乙 → 甲',
  ],
  [
    'a task that waits for itself',
    { op: 'updateNode', nodeId: '写诉状', data: { completionCriteria: [{ kind: 'taskDone', nodeId: '写诉状' }] } },
    person,
    '任务完成条件须指向其他任务。',
  ],
  [
    'another text for a material',
    { op: 'updateNode', nodeId: 'contract', data: { body: 'x' } },
    person,
    '原件和原文只可调整显示名称、备注及工作分类。',
  ],
  [
    'an edit of an archived task',
    { op: 'updateNode', nodeId: '旧任务', data: { title: 'x' } },
    person,
    '请先恢复归档节点再编辑。',
  ],
  ['archiving the case', { op: 'archiveNode', nodeId: 'rent' }, person, '不能归档案件根节点。'],
  [
    'progress of a task',
    { op: 'setProgress', nodeId: '写诉状', percent: 50, reason: 'x' },
    person,
    '只有案件或阶段可调整显示进度。',
  ],
  [
    'more than all',
    { op: 'setProgress', nodeId: '起诉', percent: 101, reason: 'x' },
    person,
    '显示进度须在0到100之间。',
  ],
  [
    'a pin on another node',
    [
      relation('supports', '写诉状', '起诉'),
      { op: 'updateRelation', relationId: '写诉状-supports-起诉', targetRevisionId: 'contract-r0' },
    ],
    person,
    '依据版本与关系目标或历史时点不匹配。',
  ],
  ['an unknown operation', { op: 'deleteNode', nodeId: '写诉状' } as never, person, '图修改操作不受支持。'],
  [
    'a confirmation by an agent',
    { op: 'confirmNode', nodeId: 'rent-is-5000' },
    agent,
    'GraphPermissionError: 该动作只能由用户确认。',
  ],
  [
    'a confirmation by the system',
    { op: 'confirmNode', nodeId: 'rent-is-5000' },
    importer,
    'GraphPermissionError: 该动作只能由用户确认。',
  ],
  [
    'a delivery by an agent',
    { op: 'milestone', nodeId: 'contract', milestone: 'delivered', detail: 'x' },
    agent,
    'GraphPermissionError: Agent不能记录用户确认、交付或提交事件。',
  ],
];

// The last argument of the call lets agents work without a grant, so the rows with an agent are
// refused for the action itself and not for a missing grant.
test.each(refusals)('refuses %s, and nothing of the request takes effect', (_, changes, actor, message) => {
  const before = JSON.stringify(planned);
  // A valid new node goes first, so that the refusal comes after something was already done to the
  // draft.
  const list = [node('新任务', 'task'), ...[changes].flat()];
  const request = { expectedCaseCommit: 1, reason: '整理', changes: list };
  const who = 'id' in actor ? (actor as typeof agent) : lawyer;
  const name = message.startsWith('Graph') ? '' : 'GraphValidationError: ';
  // Stays empty if nothing is thrown, and then the comparison below fails.
  let refused = '';
  try {
    applyChangeSet(planned, request, by(who), true);
  } catch (error) {
    // `String` of an error gives its name and its message, so the kind of error is checked along
    // with the words.
    refused = String(error);
  }
  expect(refused).toBe(name + message);
  expect(JSON.stringify(planned)).toBe(before);
});

// Each request still has a later fault when it is refused, which shows the order of the checks and
// not only that they exist.
test('a request is refused by its form, then by its commit, then by its reason', () => {
  const apply = (request: object) => () => applyChangeSet(planned, request as never, by(lawyer));
  const changes = [node('x', 'task')];
  expect(apply({ changes: [] })).toThrow('一次修改须包含1到2000项。');
  // One more than the limit of 2000.
  expect(apply({ changes: Array(2001).fill(changes[0]) })).toThrow('一次修改须包含1到2000项。');
  expect(apply({ changes, expectedCaseCommit: 1.5 })).toThrow('预期案件提交号无效。');
  // Commit 0 is out of date here, yet the malformed change is reported first.
  expect(apply({ changes: [1], expectedCaseCommit: 0 })).toThrow('每项图修改必须是操作对象。');
  // Out of date and without a reason: the conflict must win. Its error carries the request, so the
  // caller still has what was asked for.
  const stale = { changes, expectedCaseCommit: 0, reason: '' };
  expect(apply(stale)).toThrow(
    expect.objectContaining({ name: 'GraphConflictError', actual: 1, expected: 0, candidate: stale }),
  );
  // With the right commit the same request gets as far as its empty reason.
  expect(apply({ ...stale, expectedCaseCommit: 1 })).toThrow('修改理由不能为空且不得超过2000字。');
});

// The update and the citation need the node that the first change makes, so this works only if
// each change sees the draft as the ones before it left it.
test('one request is one commit, whose later changes see the earlier ones', () => {
  const next = change(planned, [
    node('证据目录', 'artifact', { parentId: '写诉状' }),
    { op: 'updateNode', nodeId: '证据目录', data: { notes: '三份', workCategory: '' } },
    relation('cites', '证据目录', 'clause-1'),
    { op: 'confirmNode', nodeId: 'rent-is-5000' },
    { op: 'milestone', nodeId: 'contract', milestone: 'filed', detail: '已提交' },
  ]);
  expect(next.commits.at(-1)).toMatchObject({ number: 2, parent: 1, reason: '整理' });
  // The commit lists the node revisions that were added after those of `planned`, in their order.
  expect(next.commits.at(-1)!.nodeRevisionIds).toEqual(
    next.nodeRevisions.slice(planned.nodeRevisions.length).map(({ id }) => id),
  );
  // The empty category was given in an update and stays as an empty string.
  expect(headOf(next, '证据目录').data).toEqual({ title: '证据目录', notes: '三份', workCategory: '' });
  expect(headOf(next, 'rent-is-5000').review).toMatchObject({ status: 'confirmed', actorId: lawyer.id });
  // Confirmation and milestone are noted as they are applied, the entry for the whole change comes
  // last, and all three carry the new commit number.
  expect(next.audit.slice(planned.audit.length).map(({ kind, caseCommit }) => [kind, caseCommit])).toEqual([
    ['confirmed', 2],
    ['milestone', 2],
    ['change', 2],
  ]);
  // What nobody touched is still the same record.
  expect(next.nodes[0]).toBe(planned.nodes[0]);
  // `toBe` asks for the same object: a graph that came out of a change needs no repair when it is
  // read.
  expect(normalizeGraph(next)).toBe(next);
});

// `relatedTo` says nothing about why a fact holds, so the confirmation survives it. `supports` and
// `cites` change what the fact rests on and put it back to pending.
test('a confirmation holds only for what the node rests on', () => {
  const confirmed = change(planned, [{ op: 'confirmNode', nodeId: 'rent-is-5000' }]);
  const related = change(confirmed, [relation('relatedTo', 'rent-is-5000', '写诉状')]);
  expect(headOf(related, 'rent-is-5000').review.status).toBe('confirmed');
  const supported = change(related, [relation('supports', 'rent-is-5000', '写诉状')]);
  expect(headOf(supported, 'rent-is-5000').review.status).toBe('pending');
  // The order within a request counts too: the citation comes after the confirmation and undoes
  // it, though both belong to one commit.
  const both = change(planned, [
    { op: 'confirmNode', nodeId: 'rent-is-5000' },
    relation('cites', 'rent-is-5000', 'contract'),
  ]);
  expect(headOf(both, 'rent-is-5000').review.status).toBe('pending');
  // The log still says that the user confirmed, even though the confirmation no longer holds.
  expect(both.audit.some(({ kind }) => kind === 'confirmed')).toBe(true);
});

// Both requests add a node `b` to the same state, one as a task and one as a fact. Each result
// must show its own `b`, which would fail if the two wrote into a common index or list.
test('two requests that begin from the same state know nothing of each other', () => {
  const one = change(planned, [node('a', 'task'), node('b', 'task')]);
  const other = change(planned, [node('b', 'fact'), node('c', 'task')]);
  expect([headOf(one, 'b').data.origin, headOf(other, 'b').data.origin]).toEqual([undefined, 'record']);
  expect(() => headOf(one, 'c')).toThrow('节点不存在于当前案件。');
  expect(() => headOf(planned, 'a')).toThrow('节点不存在于当前案件。');
  // The id `c` is taken in the other result only, so it is still free here.
  expect(headOf(change(one, [node('c', 'stage')]), 'c').data.title).toBe('c');
});

describe('an agent with a grant', () => {
  // Creating a grant makes no commit: requests on the resulting state still expect commit 1.
  const granted = (scope: Grant['scope'], nodeIds: string[], agentId?: string) =>
    createGrant(planned, { scope, nodeIds, ...(agentId && { agentId }) }, by(lawyer));
  // Uses the newest grant of the state, or none where there is none. It returns a function so that
  // `toThrow` can catch the error, and leaves out host authorization so that the grant decides.
  const attempt = (state: CaseGraphState, changes: CaseGraphChange[], actor = agent) => {
    const grantId = state.grants.at(-1)?.id;
    const request = { expectedCaseCommit: 1, reason: '整理', changes, ...(grantId && { grantId }) };
    return () => applyChangeSet(state, request, by(actor));
  };
  const outside = '修改对象超出用户授权节点范围。';
  const invalid = '案件图修改授权不存在、已撤销或属于其他账号。';

  test('changes what was granted, what belongs to it, and what it made itself', () => {
    const edit = (nodeId: string): CaseGraphChange => ({ op: 'updateNode', nodeId, data: { notes: 'x' } });
    // The scope `nodes` covers the named stage but not the tasks in it.
    const stage = granted('nodes', ['起诉']);
    expect(attempt(stage, [edit('起诉')])().currentCommit).toBe(2);
    expect(attempt(stage, [edit('写诉状')])).toThrow(outside);
    // The scope `branch` reaches down from 起诉 to 写诉状. The new node `x` joins the scope when it is
    // made, so the same request may go on to edit it; the neighbouring stage 执行 stays outside.
    const branch = granted('branch', ['起诉']);
    expect(
      attempt(branch, [edit('写诉状'), node('x', 'task', { parentId: '写诉状' }), edit('x')])().currentCommit,
    ).toBe(2);
    expect(attempt(branch, [edit('执行')])).toThrow(outside);
    // Without a parent the new node would belong to no granted branch. Under a grant for the whole
    // case, as in the next line, that doesn't matter.
    expect(attempt(branch, [node('x', 'task')])).toThrow('授权内新增节点须指定已授权父节点。');
    expect(attempt(granted('case', []), [node('x', 'task'), edit('执行')])().currentCommit).toBe(2);
    // The cited passage lies outside the branch. That is allowed because provenance needs only its
    // `from` end in scope, whereas `relatedTo` in the next line needs both.
    expect(attempt(branch, [relation('cites', '写诉状', 'clause-1')])().currentCommit).toBe(2);
    expect(attempt(branch, [relation('relatedTo', '写诉状', '执行')])).toThrow(outside);
  });

  test('can use only a grant that is its own and in force', () => {
    // A harmless change under a whole-case grant, so that only the grant itself can be the cause
    // of a refusal.
    const changes = [node('x', 'task')];
    expect(attempt(planned, changes)).toThrow(invalid);
    expect(attempt(granted('case', [], 'thread-2'), changes)).toThrow(invalid);
    expect(attempt(granted('case', []), changes, { ...agent, accountId: 'account:1' })).toThrow(invalid);
    const open = granted('case', []);
    expect(matchingGrantedScope(open, agent).size).toBe(open.nodes.length);
    // A grant can end by the user's revocation or with its account. Neither way makes a commit, so
    // the old commit number still fits and the refusal comes from the ended grant, not from a
    // conflict.
    for (const ended of [
      revokeGrant(open, open.grants[0]!.id, by(lawyer)),
      invalidateGrantsForAccount(open, 'local', by(importer)),
    ]) {
      expect(ended.currentCommit).toBe(1);
      expect(ended.audit.at(-1)!.kind).toBe('grantRevoked');
      expect(attempt(ended, changes)).toThrow(invalid);
      expect(matchingGrantedScope(ended, agent).size).toBe(0);
    }
    // No grant belongs to this account, so the very same state comes back.
    expect(invalidateGrantsForAccount(open, 'account:1', by(importer))).toBe(open);
    expect(() => createGrant(planned, { scope: 'case', nodeIds: [] }, by(agent))).toThrow('该动作只能由用户确认。');
    // An empty list is refused here, while `case` takes one because it names no nodes.
    expect(() => createGrant(planned, { scope: 'nodes', nodeIds: [] }, by(lawyer))).toThrow('请选择授权节点。');
  });
});

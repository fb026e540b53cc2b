/*
 * Runs the graph tools against a CaseGraphService in a temporary folder and checks both the
 * answers that an agent gets and what the case holds afterwards. openWithStages prepares each test
 * with two stages and hands out the tools together with the store, files and policy behind them.
 * `ask` yields the parsed answer of a tool, `call` its raw result, and `apply` sends changes on
 * top of the latest commit. What the lawyer is looking at is set by writing to `surroundings`,
 * which later calls read.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { CaseGraphChange, Grant } from '../../../../common/graph-records.ts';
import { openCase, temporaryFolder } from '../../testing/open-case.ts';
import { CaseGraphService } from '../../graph/case-graph-service.ts';
import { openToolsOf } from '../../testing/open-tools.ts';

interface Node {
  id: string;
  kind: string;
  revisionId: string;
  title: string;
  body?: string;
  review: string;
}

interface Read {
  commit: number;
  readonly: boolean;
  nodes: Node[];
  relations: { kind: string; from: string; to: string; targetRevisionId?: string }[];
  grants: Grant[];
}

interface Saved {
  linked: boolean;
  linkError?: string;
  outputs: { fileId: string; versionId: string }[];
}

/**
 * `fields` is spread last, so a test can replace the title or add a parentId, which saves the
 * draft as the next version of an earlier artifact.
 */
const draft = (body: string, fields = {}) => ({
  facts: [],
  artifacts: [{ kind: 'draft', title: '起诉状', body, ...fields }],
});

/** A case with two stages, each with one task of the same id and a "-task" behind it. */
async function openWithStages() {
  // Each test has its own folder and service, closed when the test ends, so no state passes from
  // one to the next.
  const graph = new CaseGraphService(await temporaryFolder(), 'local');
  onTestFinished(() => graph.close());
  const opened = openToolsOf(await openCase(graph), graph);
  const { ask, id } = opened;
  const apply = async (changes: readonly CaseGraphChange[], callId?: string) => {
    // Reads the commit anew before each change, because a change that expects an outdated commit
    // is refused. The test of that refusal goes through `call` with a commit that it has kept.
    const { commit } = await ask<Read>('case_graph_read', {});
    return opened.call('case_graph_apply', { expectedCaseCommit: commit, reason: '规划', changes }, callId);
  };
  // Each stage stands before its task, which names it as parent. The text has 12,001 characters:
  // one more than a window of case_node_read, and far more than the 800 that the overview shows.
  await apply(
    ['evidence', 'drafting'].flatMap((stage): CaseGraphChange[] => [
      { op: 'createNode', id: stage, kind: 'stage', parentId: id, data: { title: stage } },
      {
        op: 'createNode',
        id: `${stage}-task`,
        kind: 'task',
        parentId: stage,
        data: { title: `${stage} task`, body: '甲'.repeat(12_001) },
      },
    ]),
  );
  return { ...opened, graph, apply };
}

test('The graph is read as it stands, and a node in windows of its text', async () => {
  const { ask } = await openWithStages();
  const { nodes, relations, readonly, commit } = await ask<Read>('case_graph_read', {});
  // The first node is the case itself, which slice(1) leaves out.
  expect(nodes.map(({ id, kind }) => `${kind} ${id}`).slice(1)).toEqual([
    'stage evidence',
    'task evidence-task',
    'stage drafting',
    'task drafting-task',
  ]);
  expect(nodes.at(-1)).toMatchObject({ title: 'drafting task', body: '甲'.repeat(800) });
  expect(relations).toContainEqual(
    expect.objectContaining({ kind: 'contains', from: 'evidence', to: 'evidence-task' }),
  );
  expect(readonly).toBe(false);
  // A read that names a commit is read-only, even when that commit is the latest one.
  expect((await ask<Read>('case_graph_read', { commit })).readonly).toBe(true);
  // `total` counts both tasks, though the limit lets just the first onto the page.
  const page = await ask('case_graph_read', { query: { filters: { kinds: ['task'] }, limit: 1 } });
  expect(page).toMatchObject({ query: { total: 2, limit: 1, matchedNodeIds: ['evidence-task'] } });

  // The second window: from offset 12,000 of 12,001 a single character is left, while
  // totalCharacters still counts the whole text.
  const rest = await ask('case_node_read', { nodeId: 'drafting-task', offset: 12_000 });
  expect(rest).toMatchObject({ kind: 'task', data: { title: 'drafting task', body: '甲' }, totalCharacters: 12_001 });
  await expect(ask('case_node_read', { nodeId: 'none' })).rejects.toThrow('节点版本不属于当前案件');
});

test('An agent sees the whole work, and of hundreds of long passages as many as reach its model whole when it asks for them', async () => {
  const { ask, call, write, files, file, id } = await openWithStages();
  // 300 lines of over 200 characters each give some 60,000 characters, so that a read around this
  // file can't return all its passages.
  await write('笔录.txt', Array.from({ length: 300 }, (_, line) => `第 ${line} 问：${'答'.repeat(200)}`).join('\n'));
  await files.sync(id);
  const kindsIn = ({ nodes }: Read) => [...new Set(nodes.map(({ kind }) => kind))].toSorted();
  // Without a root or query the passages are taken out before `truncated` is decided. That is why
  // no `source` appears and the read still counts as complete.
  const work = await ask<Read & { truncated: boolean }>('case_graph_read', {});
  expect(kindsIn(work)).toEqual(['case', 'material', 'stage', 'task']);
  expect(work.truncated).toBe(false);

  // Uses `call` because the length of the raw text is measured below, not only its parsed content.
  const { content } = await call('case_graph_read', { rootNodeId: (await file('笔录.txt')).id });
  const around = JSON.parse(content[0].text) as typeof work;
  expect(kindsIn(around)).toContain('source');
  expect(around.truncated).toBe(true);
  // Half the window of a model that reads 100,000 tokens.
  expect(content[0].text.length).toBeLessThan(50_000);
});

test('Who looks at a past state reads that one, and the selected version before all others', async () => {
  const { ask, apply, surroundings } = await openWithStages();
  const { commit, nodes } = await ask<Read>('case_graph_read', {});
  // Read before the change, so it keeps the id of the old revision for the lookups below.
  const old = nodes.find(({ id }) => id === 'drafting-task')!;
  await apply([{ op: 'updateNode', nodeId: 'drafting-task', data: { title: 'new' } }]);
  const titleOf = async (input = {}) =>
    (await ask<{ data: { title: string } }>('case_node_read', { nodeId: 'drafting-task', ...input })).data.title;
  expect([await titleOf(), await titleOf({ revisionId: old.revisionId })]).toEqual(['new', 'drafting task']);
  // The call names no revision now, so the version that the lawyer has selected goes before the
  // current one.
  surroundings.selectedGraphNode = { nodeId: 'drafting-task', revisionId: old.revisionId };
  expect(await titleOf()).toBe('drafting task');
  // The selection has to go first. It would be chosen before the version of the past commit, and
  // the next check would pass without testing that commit.
  surroundings.selectedGraphNode = undefined;
  // Both fields are needed: the commit counts only while graphReadonly is set.
  Object.assign(surroundings, { graphReadonly: true, graphCaseCommit: commit });
  expect(await titleOf()).toBe('drafting task');
  expect((await ask<Read>('case_graph_read', {})).commit).toBe(commit);
});

test('A change enters the stage of what it touches; a second stage waits for the lawyer before anything changes', async () => {
  const { apply, policy, id, ask } = await openWithStages();
  const rename = (nodeId: string): CaseGraphChange => ({ op: 'updateNode', nodeId, data: { title: 'new' } });
  await policy.update(id, { mode: 'collaborative', commandPermission: 'any' });
  // The first stage is entered without a release; it is the step into a further one that waits.
  await ask('case_stage_enter', { stageId: 'evidence', title: 'evidence' });
  const added: CaseGraphChange = {
    op: 'createNode',
    id: 'more',
    kind: 'task',
    parentId: 'evidence',
    data: { title: 'more' },
  };
  // The relation starts at a task that this same batch creates, so its stage can't be found in the
  // stored graph alone. Both of its ends lie in the evidence stage.
  await apply([added, { op: 'createRelation', kind: 'dependsOn', from: 'more', to: 'evidence-task' }]);

  // Taken after the successful change, so that the same number further down proves that neither
  // the refused batch nor the paused one altered the graph.
  const { commit } = await ask<Read>('case_graph_read', {});
  // The release of one would close the other again.
  await expect(apply([rename('evidence-task'), rename('drafting-task')])).rejects.toThrow('请按阶段分开提交');
  // A waiting stage is no error: the call returns a result marked `terminate`, whereas the batch
  // across two stages above is rejected.
  const paused = await apply([rename('drafting-task')]);
  expect(paused).toMatchObject({ details: { stagePaused: true }, terminate: true });
  expect((await ask<Read>('case_graph_read', {})).commit).toBe(commit);
  await policy.approveStage(id, 'drafting');
  // After the release a relation may point back into the earlier stage, because only drafting-task
  // is changed and evidence-task is merely referred to. Both changes together make one commit.
  await apply([
    rename('drafting-task'),
    { op: 'createRelation', kind: 'basedOn', from: 'drafting-task', to: 'evidence-task' },
  ]);
  expect((await ask<Read>('case_graph_read', {})).commit).toBe(commit + 1);
});

test('A stage of the graph with a long title can be worked in', async () => {
  const { apply, store, id } = await openWithStages();
  // 500 characters is the longest title that the schema describes, but the active stage in the
  // policy keeps just 300 of them.
  await apply([{ op: 'updateNode', nodeId: 'evidence', data: { title: '证'.repeat(500) } }]);
  await apply([{ op: 'archiveNode', nodeId: 'drafting-task' }]);
  // Archiving a task enters its stage. The evidence stage comes last because the check reads the
  // active stage, which has to be the one with the long title.
  await apply([{ op: 'archiveNode', nodeId: 'evidence-task' }]);
  expect((await store.get(id)).executionPolicy?.activeStage?.title).toHaveLength(300);
});

test('A repeated call changes nothing again, and no agent does what only a lawyer may', async () => {
  const { apply, ask, call } = await openWithStages();
  const { commit } = await ask<Read>('case_graph_read', {});
  const changes = [{ op: 'createNode', kind: 'issue', parentId: 'evidence', data: { title: '争议' } }];
  const request = { expectedCaseCommit: commit, reason: '补充', changes };
  // The call id 'same' goes into the command id, by which the graph recognises a repetition.
  const first = await call('case_graph_apply', request, 'same');
  expect(JSON.parse(first.content[0].text)).toMatchObject({
    saved: true,
    commit: commit + 1,
    nodes: [{ title: '争议' }],
  });
  // This request still expects the old commit, yet it passes as a repetition and leaves the commit
  // alone. The same content under the id 'other' is a new command and is refused as outdated.
  await call('case_graph_apply', request, 'same');
  expect((await ask<Read>('case_graph_read', {})).commit).toBe(commit + 1);
  await expect(call('case_graph_apply', request, 'other')).rejects.toThrow('案件已在其他操作中更新');
  // The schema admits 100 percent, so it is the graph that refuses: only the user may confirm
  // completion.
  await expect(apply([{ op: 'setProgress', nodeId: 'evidence', percent: 100, reason: '完成' }])).rejects.toThrow(
    '只能由用户确认',
  );
});

test('A file of the folder is a result in the graph as long as the lawyer says that it is a document', async () => {
  const { ask, call, files, id, write } = await openWithStages();
  await write('损失计算.txt', '一万元');
  const { files: [file] = [] } = await files.sync(id);
  const { id: fileId, currentVersionId: versionId } = file!;
  // The node of a file has the id of the file, so the same id serves as root and for the search.
  const kindOf = async () =>
    (await ask<Read>('case_graph_read', { rootNodeId: fileId })).nodes.find((one) => one.id === fileId)!.kind;
  const link = () => call('case_link_result', { taskId: 'drafting-task', files: [{ fileId, versionId }] });
  expect(await kindOf()).toBe('material');
  await expect(link()).rejects.toThrow('任务成果必须是');
  await files.update(id, fileId, { role: 'document' });
  expect(await kindOf()).toBe('artifact');
  await link();
  // The link from the task doesn't hold the kind in place: with the role set back, the linked file
  // is a material again.
  await files.update(id, fileId, { role: 'material' });
  expect(await kindOf()).toBe('material');
});

test('A saved result belongs to its task, with the version that was saved last', async () => {
  const { ask, surroundings, store, id } = await openWithStages();
  const linksOf = async () => {
    const { relations } = await ask<Read>('case_graph_read', { rootNodeId: 'drafting-task' });
    return relations.filter(({ kind }) => kind === 'produces');
  };
  // The first save names no task, so the selected node supplies it.
  surroundings.selectedGraphNode = { nodeId: 'drafting-task' };
  const first = await ask<Saved>('save_result', draft('第一稿'));
  expect(first).toMatchObject({ linked: true, taskId: 'drafting-task' });
  const [link, ...others] = await linksOf();
  // `others` has to be empty, which proves that the save made exactly one link.
  expect([link!.from, link!.to, others]).toEqual(['drafting-task', first.outputs[0]!.fileId, []]);
  // Saving a result for a task enters the stage of that task, as a change to the graph does.
  expect((await store.get(id)).executionPolicy?.activeStage?.id).toBe('drafting');

  // Linking the same version again leaves the one link exactly as it was.
  await ask('case_link_result', { taskId: 'drafting-task', files: first.outputs });
  expect(await linksOf()).toEqual([link]);
  const [artifact] = (await store.get(id)).artifacts;
  // The second draft continues the first, so the link still points to the same file and only its
  // targetRevisionId moves on. A second link would show up in `more`.
  await ask('save_result', draft('第二稿', { parentId: artifact!.id }));
  const [renewed, ...more] = await linksOf();
  expect([renewed!.to, more]).toEqual([link!.to, []]);
  expect(renewed!.targetRevisionId).not.toBe(link!.targetRevisionId);

  // A stage can't have a result. The draft is saved all the same, with the reason in linkError, so
  // a wrong taskId doesn't cost the text.
  const refused = await ask<Saved>('save_result', { ...draft('甲', { title: '其他' }), taskId: 'evidence' });
  expect(refused).toMatchObject({ linked: false, linkError: '成果只能关联办理任务', outputs: [{}] });
});

test('A letter that is written in the graph is printed like any other', async () => {
  const { apply, ask, store, files, id, write } = await openWithStages();
  await write('合同.txt', '月租金五千元');
  await files.sync(id);
  const { matches } = await ask<{ matches: { id: string }[] }>('case_search', { query: '月租金' });
  const source = matches[0]!.id;
  // Neither the code fence nor the citation mark may reach the printed letter; the cited id
  // appears in the sources of the file version instead.
  const body = `\`\`\`markdown\n应付租金【${source}】。\n\`\`\``;
  await apply([{ op: 'createNode', kind: 'artifact', parentId: 'drafting-task', data: { title: '催款函', body } }]);
  const { documents, files: kept = [] } = await store.get(id);
  expect(documents.at(-1)!.anchors.map(({ text }) => text)).toEqual(['催款函', '应付租金。']);
  expect(kept.at(-1)!.versions).toMatchObject([{ sources: [source] }]);
});

test('What an agent notes in the graph bears its sources beside it, each once', async () => {
  const { apply, ask, store, files, id, write } = await openWithStages();
  await write('合同.txt', '月租金五千元\n押金一万元');
  await files.sync(id);
  const { matches } = await ask<{ matches: { id: string }[] }>('case_search', { query: '元' });
  const [rent, deposit] = matches.map((match) => match.id) as [string, string];
  // Title and body cite the same passage, which has to appear once in the sources of the fact.
  const data = { title: `月租金五千元[[${rent}]]`, body: `月租金五千元[[${rent}]]。`, origin: 'record' } as const;
  const question = { title: '押金退还了吗？', notes: `约定一万元（见[[${deposit}]]）` };
  // The deposit is cited twice over, in the notes and by a relation of its own, and still has to
  // count once.
  await apply([
    { op: 'createNode', kind: 'fact', data },
    { op: 'createNode', id: 'question', kind: 'issue', data: question },
    { op: 'createRelation', kind: 'cites', from: 'question', to: deposit },
  ]);
  // Cites the deposit again and the rent for the first time, so the sources become deposit, then
  // rent. The notes aren't named here and have to survive the update.
  await apply([{ op: 'updateNode', nodeId: 'question', data: { body: `押金退还了吗[[${deposit}]][[${rent}]]？` } }]);
  const { facts, workpapers } = await store.get(id);
  expect(facts).toMatchObject([{ text: '月租金五千元。', sources: [rent] }]);
  expect(workpapers).toMatchObject([{ text: '押金退还了吗？', notes: '约定一万元', sources: [deposit, rent] }]);
  const { nodes, relations } = await ask<Read>('case_graph_read', { rootNodeId: 'question' });
  expect(nodes.find(({ kind }) => kind === 'fact')!.title).toBe('月租金五千元');
  const cited = relations.filter(({ kind, from }) => kind === 'cites' && from === 'question');
  expect(cited.map(({ to }) => to)).toEqual([deposit, rent]);
  // A real id with a 0 behind it looks right but belongs to no passage, and the whole change is
  // refused for it.
  const invented = { title: `押金两万元[[${deposit}0]]`, origin: 'record' } as const;
  await expect(apply([{ op: 'createNode', kind: 'fact', data: invented }])).rejects.toThrow('无效引用');
});

test('A task of a stage that waits saves nothing yet', async () => {
  const { call, policy, id, store } = await openWithStages();
  await policy.update(id, { mode: 'collaborative', commandPermission: 'any' });
  await call('case_stage_enter', { stageId: 'evidence', title: 'evidence' });
  // This task lies in the stage already entered, so its result is saved. It is the one artifact
  // counted at the end.
  await call('save_result', { ...draft('甲'), taskId: 'evidence-task' });
  expect(await call('save_result', { ...draft('乙'), taskId: 'drafting-task' })).toMatchObject({ terminate: true });
  expect((await store.get(id)).artifacts).toHaveLength(1);
});

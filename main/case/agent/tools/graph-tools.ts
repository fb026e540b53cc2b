/*
 * Defines the tools by which an agent reads a case graph, follows a node to its sources and
 * submits changes, each put behind the common gate. Every run first gets the graph through
 * graphOf, which fails for a cancelled job or a case without one. Reads follow the lawyer's view:
 * a past commit, or for a single node the selected version, takes the place of the current state
 * unless the call names its own. A change needs an earlier read, whose commit it hands back, and
 * passes the stage checks before it is saved.
 */
import type { CaseGraphChange, CaseGraphNode, CaseGraphQuery, NodeProgress } from '../../../../common/graph-records.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';
import { behindGate, type CaseTool, type CaseToolCall, type GuardedTool } from './case-tool.ts';
import { changesForCase } from './changes-for-case.ts';
import { commandId } from './command-id.ts';
import { overviewOf } from './graph-overview.ts';
import { graphAgentChangeSchema, graphQuerySchema } from './graph-schemas.ts';
import { enterStagesOf, requireOneStage } from './stage-tool.ts';
import { type CaseToolContext, jsonResult } from './tool-context.ts';

/** The tools by which an agent reads and changes the graph of a case. */
export function createGraphTools(
  getContext: () => Promise<CaseToolContext>,
  cancelled: () => boolean = () => false,
): GuardedTool[] {
  const tools: CaseTool[] = [readGraphTool, readNodeTool, traceSourcesTool, changeGraphTool];
  return tools.map((tool) => behindGate(tool, getContext, cancelled));
}

/**
 * The description of case_node_read tells the model this same number, so the two have to change
 * together.
 */
const windowLength = 12_000;

const text = { type: 'string' };
const count = { type: 'integer', minimum: 0 };

function graphOf({ context, cancelled }: CaseToolCall): CaseGraphOperations {
  if (cancelled()) throw new Error('任务已取消');
  if (!context.graph) throw new Error('当前案件图未启用');
  return context.graph;
}

const readGraphTool: CaseTool<{ rootNodeId?: string; commit?: number; query?: CaseGraphQuery }> = {
  name: 'case_graph_read',
  label: '读取案件办理图',
  description: [
    '读取当前案件的办理图，或一个节点周围的局部关系，并返回提交号 commit 和有效的修改授权 grants。原文段落（source）只在给出 rootNodeId 或 query 时列出。',
    '空的和通常的不列出：直接属于案件、待复核、未分类、尚无进度、没有授权。文件和段落的正文只在它是 rootNodeId、或由 query 的 search 或 kinds 找出时给出；事实和问题的全文在 title 中。',
    '给出 query 时在整个案件版本中按标题或正文、阶段、工作类别、执行或复核状态筛选，返回一页节点；query.total 是全部匹配数。',
    'truncated 为 true 不代表没有更多结果：用 query 的 offset 和 limit 翻页，或用 locateNodeId 定位。',
    '给出历史 commit 就读取那时的图，不会换成最新的。',
  ].join('\n'),
  parameters: { type: 'object', properties: { rootNodeId: text, commit: count, query: graphQuerySchema } },
  async run(call) {
    const { context, caseId, input } = call;
    const graph = graphOf(call);
    // A commit named in the call wins over the one on the lawyer's screen; if neither is given,
    // the graph is read as it stands now.
    const commit = input.commit ?? viewedCommit(context);
    const snapshot = await graph.snapshot(caseId, commit, input.rootNodeId || undefined, input.query);
    const { query } = snapshot;
    // An agent reads the whole graph before each change, and knows the passages from the papers. They come last.
    const work = input.rootNodeId || query ? snapshot.nodes : snapshot.nodes.filter(({ kind }) => kind !== 'source');
    // Passages come last, so if even one was in the snapshot, a cut fell among them and all other
    // nodes are here. With 500 nodes, 40 of them passages, `work` has 460 and counts as complete.
    // With a root or a query nothing is filtered out, and every cut is reported.
    const hasAll = !snapshot.truncated || work.length < snapshot.nodes.length;
    const { search, kinds } = input.query?.filters ?? {};
    // Decides whose text is given although it stands in a file. A search or a filter by kind asks
    // for text; a filter by stage alone finds nodes without asking for it.
    const isAsked = ({ id, kind }: CaseGraphNode) =>
      id === input.rootNodeId ||
      Boolean(kinds?.includes(kind)) ||
      Boolean(search && query?.matchedNodeIds.includes(id));
    // All that lies nowhere else lies in the case itself.
    const joining = snapshot.relations.filter(({ kind, from }) => kind !== 'contains' || from !== snapshot.caseId);
    const { nodes, relations, isCut } = overviewOf({ nodes: work, relations: joining }, isAsked);
    // The case is added by hand, so that its progress is told even when its own node found no
    // room.
    const ids = new Set([snapshot.caseId, ...nodes.map(({ id }) => id)]);
    // Compared with undefined, so that a set value counts even if it is falsy, such as 0.
    const isBegun = ({ completed, override, blockedBy }: NodeProgress) =>
      completed > 0 || override !== undefined || blockedBy !== undefined;
    const progress = Object.entries(snapshot.progress).filter(([id, one]) => ids.has(id) && isBegun(one));
    const grants = await graph.grants(caseId);
    return jsonResult({
      caseId: snapshot.caseId,
      commit: snapshot.commit,
      readonly: snapshot.readonly || context.graphReadonly === true,
      selectedNode: context.selectedGraphNode,
      truncated: !hasAll || isCut,
      query: query && {
        total: query.total,
        offset: query.offset,
        limit: query.limit,
        filtering: query.filtering,
        matchedNodeIds: query.matchedNodeIds,
        facets: query.facets,
        stages: query.stages,
      },
      nodes,
      relations,
      progress: progress.length > 0 ? Object.fromEntries(progress) : undefined,
      grants: grants.length > 0 ? grants : undefined,
    });
  },
};

interface NodeVersion {
  nodeId: string;
  revisionId?: string;
}

const readNodeTool: CaseTool<NodeVersion & { offset?: number }> = {
  name: 'case_node_read',
  label: '读取节点版本',
  description:
    '分页读取当前案件中一个节点的准确内容版本，每次最多 12000 个字符，用 offset 接着读。不给 revisionId 则读当前工作版；历史版本只供查看和比较。',
  parameters: {
    type: 'object',
    properties: { nodeId: text, revisionId: text, offset: count },
    required: ['nodeId'],
  },
  async run(call) {
    const graph = graphOf(call);
    const { nodeId, offset = 0 } = call.input;
    const { id, kind, revision, needsReview } = await graph.node(
      call.caseId,
      nodeId,
      await chosenRevision(call, graph),
    );
    // legacyData is kept from the model, and the body is taken out to be cut into windows. An
    // offset behind the end gives an empty body, no error; totalCharacters tells the reader when
    // to stop.
    const { legacyData: _legacyData, body = '', ...data } = revision.data;
    return jsonResult({
      id,
      kind,
      revisionId: revision.id,
      data: { ...data, body: body.slice(offset, offset + windowLength) },
      totalCharacters: body.length,
      review: revision.review,
      needsReview,
    });
  },
};

const traceSourcesTool: CaseTool<NodeVersion> = {
  name: 'case_trace_sources',
  label: '追溯节点依据',
  description:
    '沿依据关系，找出一个节点版本所采用的材料和原文版本，不会换成最新的材料。返回的 anchorId 就是来源标识，可用 read_source 读原文并引用。',
  parameters: { type: 'object', properties: { nodeId: text, revisionId: text }, required: ['nodeId'] },
  async run(call) {
    const graph = graphOf(call);
    const revisionId = await chosenRevision(call, graph);
    const { records, truncated } = await graph.traceSources(call.caseId, call.input.nodeId, revisionId);
    return jsonResult({ records, truncated });
  },
};

/** The version that is meant: the one named, else the one the lawyer looks at, else the current one. */
async function chosenRevision(
  { context, caseId, input }: CaseToolCall<NodeVersion>,
  graph: CaseGraphOperations,
): Promise<string | undefined> {
  const { nodeId, revisionId } = input;
  if (revisionId) return revisionId;
  const commit = viewedCommit(context);
  // Fails for a node that didn't exist then.
  const past = commit === undefined ? undefined : await graph.snapshot(caseId, commit, nodeId);
  const { selectedGraphNode: selected } = context;
  // A selection counts only for the node asked about, and only if it names a version. Otherwise
  // the version of the viewed commit follows.
  if (selected?.nodeId === nodeId && selected.revisionId !== undefined) return selected.revisionId;
  // Without a past state this is undefined, which stands for the current version.
  return past?.nodes.find(({ id }) => id === nodeId)?.revision.id;
}

/**
 * graphReadonly is the switch: without it a commit that is still set in the context is ignored.
 */
function viewedCommit({ graphReadonly, graphCaseCommit }: CaseToolContext): number | undefined {
  return graphReadonly ? graphCaseCommit : undefined;
}

/**
 * The batch is meant for the case as it was at expectedCaseCommit. If something else has changed
 * the case since, it is refused, and the agent has to read again.
 */
interface ChangesToApply {
  expectedCaseCommit: number;
  grantId?: string;
  reason: string;
  changes: CaseGraphChange[];
}

const changeGraphTool: CaseTool<ChangesToApply> = {
  name: 'case_graph_apply',
  label: '修改获授权案件节点',
  description: [
    '在宿主执行策略内修改办理图，一批修改要么全部生效，要么都不生效。',
    '协作模式下，一批修改只能在一个阶段之内：先提交当前阶段的，其他阶段的逐个另行提交，每进入一个阶段都要律师放行。',
    'expectedCaseCommit 填 case_graph_read 读到的 commit；提示案件已在其他操作中更新时，重新读取后再提交。grantId 可不填，填写则必须有效。',
    '可以起草内容、调整流程和关系，每次修改都生成新版本；不得改动原件、历史和授权，也不得冒充律师复核或交付。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      expectedCaseCommit: count,
      grantId: text,
      reason: { type: 'string', description: '律师在历史中看到的修改理由。' },
      changes: { type: 'array', minItems: 1, maxItems: 300, items: graphAgentChangeSchema },
    },
    required: ['expectedCaseCommit', 'reason', 'changes'],
  },
  async run(call) {
    const { context, caseId, input, policy, actor, cancelled } = call;
    const graph = graphOf(call);
    // The order matters. A batch across several stages is refused before any stage is entered, and
    // a stage that waits for the lawyer ends the run before anything is saved.
    await requireOneStage(call, input.changes, onlyOneStage);
    await enterStagesOf(call, input.changes);
    await policy.assertTool(caseId, 'case_graph_apply');

    const { expectedCaseCommit, grantId, reason } = input;
    // The same call in the same session gives the same name, by which the graph knows a repeated
    // request and doesn't apply it twice.
    const callName = commandId(actor.sessionId ?? actor.id, call.id);
    const changes = await changesForCase(graph, await context.store.get(caseId), input.changes, callName);
    // An empty grantId is left out, so it counts as no grant and not as an invalid one.
    const request = {
      expectedCaseCommit,
      ...(grantId && { grantId }),
      reason,
      changes,
      commandId: callName,
      ...(actor.sessionId !== undefined && { sourceSessionId: actor.sessionId }),
    };
    const { commit, nodes } = await graph.change(caseId, request, actor, cancelled, true);
    // Read again because a change to the graph also alters the case record, for example its facts
    // and documents; the record fetched above is outdated by now.
    context.publish(await context.store.get(caseId));
    // Lists just the nodes whose revision this commit made, with the new revision ids that a later
    // relation or read can name.
    return jsonResult({
      message: '修改已保存，新的工作版本不继承旧的人工确认。',
      saved: true,
      lawyerReviewed: false,
      commit,
      nodes: nodes
        .filter(({ revision }) => revision.commit === commit)
        .map(({ id, revision: { id: revisionId, data, review } }) => ({
          id,
          revisionId,
          title: data.title,
          review: review.status,
          file: data.file,
        })),
    });
  },
};

/**
 * Can stand below the tool that uses it, because `run` reads it only when called, after the module
 * has loaded.
 */
const onlyOneStage =
  '协作模式下，一次只能修改一个阶段的节点。请按阶段分开提交，先提交当前阶段的，其他阶段由律师放行。两个阶段之间的关系，请律师在界面中修改。';

import type { CaseGraphOperations } from '../record/case-graph.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';
import { graphCapabilityContext, stagesToEnter } from '../agent/tools/graph-capability.ts';

/** What the lawyer looks at in the case graph when a turn begins. */
export interface GraphView {
  /** A past state: it may be talked about, not worked on. */
  isReadonly: boolean;
  caseCommit?: number;
  selectedNode?: { nodeId: string; revisionId?: string };
  /** The choice by which it was selected. */
  selection?: number;
  /** What the model is told of it. */
  description: object;
}

const longestBody = 2000;

const instruction = [
  '用户在图中看到的节点名称，以这里的标识为准来定位。',
  '修改前先用 case_graph_read 读取最新提交，再用 case_graph_apply 在宿主执行策略允许的范围内修改；明确给出的授权标识必须仍然有效。',
  '查看历史提交时只能讨论，不能修改当前工作图；须先由律师恢复该版本或回到当前版本。',
  '不得伪造律师的复核或交付。',
].join('');

const unreadable = '办理图的当前状态读取失败。不要猜测节点和授权；先用办理图的读取工具查看。';

/** Nothing without a graph. One that can't be read keeps nobody from working on the case. */
export async function readGraphView(project: ProjectCaseContext, sessionId: string): Promise<GraphView | undefined> {
  const { graph, snapshot, policy } = project;
  if (!graph) return undefined;
  const view: GraphView = { isReadonly: false, description: {} };
  const capability = graphCapabilityContext(true);
  try {
    const layout = await graph.layout(snapshot.id);
    // Only a past that is in view now is one that the lawyer talks about.
    const isPast = layout.selectedReadonly === true && graph.isShown(snapshot.id);
    view.isReadonly = isPast;
    if (isPast && layout.selectedCaseCommit !== undefined) view.caseCommit = layout.selectedCaseCommit;
    const { selectedNodeId: nodeId, selectedNodeRevisionId: revisionId } = layout;
    const selection = graph.selectionFor(snapshot.id, sessionId);
    if (selection !== undefined) view.selection = selection;
    if (nodeId !== undefined && (isPast || selection !== undefined)) {
      view.selectedNode = { nodeId, ...(isPast && revisionId !== undefined && { revisionId }) };
    }
    const stages = await stagesToEnter(graph, snapshot.id, await policy.policyOf(snapshot.id));
    view.description = {
      ...capability,
      stages,
      readonly: view.isReadonly,
      caseCommit: view.caseCommit,
      selectedNode:
        view.selectedNode && (await describeNode(graph, snapshot.id, view.selectedNode, stages !== undefined)),
      grants: await graph.grants(snapshot.id),
      instruction,
    };
  } catch (error) {
    view.description = {
      ...capability,
      contextAvailable: false,
      error: (error instanceof Error && error.message) || '案件图上下文暂不可用',
      instruction: unreadable,
    };
  }
  return view;
}

/**
 * What was selected held for the message that has been worked on. Where its stage waits for the lawyer, the work goes on with
 * the next one.
 */
export async function endSelection(
  { graph, snapshot: { id }, policy }: ProjectCaseContext,
  { selectedNode, selection }: GraphView,
): Promise<void> {
  if (!graph || !selectedNode || selection === undefined) return;
  const [stage] = await graph.stagesTouched(id, [selectedNode.nodeId]);
  const { pendingStage } = await policy.policyOf(id);
  if (!stage || stage.id !== pendingStage?.id) graph.endSelection(id, selection);
}

async function describeNode(
  graph: CaseGraphOperations,
  caseId: string,
  { nodeId, revisionId }: NonNullable<GraphView['selectedNode']>,
  isStaged: boolean,
): Promise<object> {
  const { id, kind, revision, needsReview } = await graph.node(caseId, nodeId, revisionId);
  const { title, body } = revision.data;
  return {
    id,
    kind,
    revisionId: revision.id,
    title,
    stage: isStaged ? (await graph.stagesTouched(caseId, [nodeId]))[0] : undefined,
    body: body?.slice(0, longestBody),
    review: revision.review.status,
    needsReview,
  };
}

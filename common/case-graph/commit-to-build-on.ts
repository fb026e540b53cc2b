import type { Actor } from '../case.ts';
import type { CaseGraphChangeRequest, CaseGraphState } from '../graph-records.ts';
import { isRecord } from '../read-json.ts';
import { headOf } from './current-node.ts';
import { GraphConflictError, GraphPermissionError } from './errors.ts';

const singleNodeOps: ReadonlySet<string> = new Set([
  'updateNode',
  'confirmNode',
  'archiveNode',
  'setProgress',
  'milestone',
]);

/**
 * The commit that a request may build on. A lawyer who edits one node sees only that one: whatever else has changed in
 * the case since is no reason to refuse.
 */
export function commitToBuildOn(graph: CaseGraphState, request: CaseGraphChangeRequest, actor: Actor): number {
  const { changes, expectedNodeRevisionId, expectedCaseCommit } = request;
  if (expectedNodeRevisionId === undefined) return expectedCaseCommit;
  const nodeIds = (Array.isArray(changes) ? changes : []).map((change: unknown) =>
    isRecord(change) && singleNodeOps.has(String(change['op'])) ? change['nodeId'] : undefined,
  );
  const [nodeId] = nodeIds;
  const isOneNode = typeof nodeId === 'string' && nodeIds.every((id) => id === nodeId);
  if (actor.kind !== 'human' || typeof expectedNodeRevisionId !== 'string' || !isOneNode) {
    throw new GraphPermissionError('准确版本提交仅用于人工操作同一个节点。');
  }
  const head = headOf(graph, nodeId);
  if (head?.id !== expectedNodeRevisionId || head.archived) {
    throw new GraphConflictError(graph.currentCommit, expectedCaseCommit, request);
  }
  return graph.currentCommit;
}

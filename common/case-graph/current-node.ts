import type { CaseGraphNode, CaseGraphState, NodeRevision, RelationRevision } from '../graph-records.ts';
import { requireValue } from './errors.ts';
import { findById } from './growing-lists.ts';

/** A node as it is now. */
export function currentNode(state: CaseGraphState, nodeId: string): CaseGraphNode {
  const node = findById(state.nodes, nodeId);
  requireValue(node, '节点不存在于当前案件。');
  const revision = headOf(state, nodeId);
  requireValue(revision, '节点版本不存在。');
  return { ...node, revision };
}

export function headOf(state: CaseGraphState, nodeId: string): NodeRevision | undefined {
  return findById(state.nodeRevisions, findById(state.nodes, nodeId)?.currentRevisionId ?? '');
}

export function relationHeadOf(state: CaseGraphState, relationId: string): RelationRevision | undefined {
  return findById(state.relationRevisions, findById(state.relations, relationId)?.currentRevisionId ?? '');
}

export function isActiveNode(state: CaseGraphState, nodeId: string): boolean {
  return headOf(state, nodeId)?.archived === false;
}

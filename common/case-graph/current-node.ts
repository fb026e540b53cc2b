import type { CaseFile, CaseFileRole } from '../case.ts';
import type {
  CaseGraphNode,
  CaseGraphState,
  GraphNode,
  GraphNodeKind,
  NodeRevision,
  RelationRevision,
} from '../graph-records.ts';
import { requireValue } from './errors.ts';
import { findById } from './growing-lists.ts';

/** A node as it is now. */
export function currentNode(state: CaseGraphState, nodeId: string): CaseGraphNode {
  const node = findById(state.nodes, nodeId);
  requireValue(node, '节点不存在于当前案件。');
  const revision = headOf(state, nodeId);
  requireValue(revision, '节点版本不存在。');
  return nodeAt(node, revision);
}

/**
 * A node as it is at one of its revisions. A file keeps its node, and a node its kind, when the lawyer says what the file is:
 * an agent's calculation is found in the folder like any evidence, and a document only afterwards.
 */
export function nodeAt(node: GraphNode, revision: NodeRevision): CaseGraphNode {
  const { file } = (revision.data.legacyData ?? {}) as { file?: Partial<CaseFile> };
  return { ...node, ...(file?.role && { kind: kindOfRole(file.role) }), currentRevisionId: revision.id, revision };
}

export function kindOfRole(role: CaseFileRole): GraphNodeKind {
  return role === 'material' ? 'material' : 'artifact';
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

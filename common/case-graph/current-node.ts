import type { CaseFile, CaseFileRole } from '../case.ts';
import type {
  CaseGraphNode,
  CaseGraphState,
  GraphNode,
  GraphNodeKind,
  NodeData,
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
  const role = node.kind === 'material' || node.kind === 'artifact' ? recordedFile(revision.data)?.role : undefined;
  return { ...node, ...(role && { kind: kindOfRole(role) }), currentRevisionId: revision.id, revision };
}

type RecordedFile = Partial<Pick<CaseFile, 'role'>>;

const readers = new WeakMap<NodeData, () => RecordedFile>();

/**
 * For who leaves unread what the case record says of a node: of its file it is asked at the first look at the graph, and
 * behind that stands the whole text of the paper.
 */
export function readFileAlone(data: NodeData, read: () => RecordedFile): void {
  readers.set(data, read);
}

function recordedFile(data: NodeData): RecordedFile | undefined {
  return readers.get(data)?.() ?? (data.legacyData as { file?: RecordedFile } | undefined)?.file;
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

import {
  type AuditEvent,
  type CaseGraphState,
  type GraphNode,
  type GraphRelation,
  type NodeData,
  type NodeReview,
  type NodeRevision,
  provenanceKinds,
  type RelationRevision,
} from '../graph-records.ts';
import { currentNode, relationHeadOf } from './current-node.ts';
import { requireValue } from './errors.ts';
import { findById, growList, positionById, ungrowList } from './growing-lists.ts';
import type { TrustedContext } from './trusted-context.ts';
import { validateData } from './validate-data.ts';

/**
 * A graph while a change is being made. Its lists are its own, so they can grow and their items be replaced; the items
 * themselves are shared with the state before and never changed.
 */
export type GraphDraft = { -readonly [Field in keyof CaseGraphState]: Changeable<CaseGraphState[Field]> };
type Changeable<Value> = Value extends readonly (infer Item)[] ? Item[] : Value;

export function draftGraph(state: CaseGraphState): GraphDraft {
  return {
    ...state,
    nodes: growList(state.nodes),
    nodeRevisions: growList(state.nodeRevisions),
    relations: growList(state.relations),
    relationRevisions: growList(state.relationRevisions),
    commits: [...state.commits],
    audit: [...state.audit],
    grants: [...state.grants],
  };
}

const indexedLists = ['nodes', 'nodeRevisions', 'relations', 'relationRevisions'] as const;

/**
 * The state that a draft has become. A list in which nothing is new stays the same one, and whoever stores or compares it
 * has nothing to do.
 */
export function stateOf(before: CaseGraphState, draft: GraphDraft): CaseGraphState {
  const unchanged: Partial<CaseGraphState> = Object.fromEntries(
    indexedLists
      .filter((name) => draft[name].every((item, position) => item === before[name][position]))
      .map((name) => [name, before[name]]),
  );
  for (const name of indexedLists) if (unchanged[name]) ungrowList(before[name], draft[name]);
  return { ...draft, ...unchanged };
}

export interface RevisionOptions {
  archived?: boolean;
  review?: NodeReview;
  restoredFromRevisionId?: string;
}

/** Unless a review is given, the new revision waits for one: nobody has seen it yet. */
export function appendNodeRevision(
  state: GraphDraft,
  nodeId: string,
  data: MaybeEmpty<NodeData>,
  { actor, at, id }: TrustedContext,
  { archived, review = { status: 'pending' }, restoredFromRevisionId }: RevisionOptions = {},
): NodeRevision {
  const node = currentNode(state, nodeId);
  validateData(node.kind, data);
  const revision: NodeRevision = {
    id: id(),
    nodeId,
    commit: state.currentCommit,
    at,
    actor,
    data: withoutEmpty(data),
    archived: archived ?? node.revision.archived,
    review,
    ...(restoredFromRevisionId !== undefined && { restoredFromRevisionId }),
  };
  addNodeRevision(state, revision);
  return revision;
}

/** Makes the revision the current one of its node. */
function addNodeRevision(state: GraphDraft, revision: NodeRevision): void {
  state.nodeRevisions.push(revision);
  const position = positionById(state.nodes, revision.nodeId)!;
  state.nodes[position] = { ...state.nodes[position]!, currentRevisionId: revision.id };
}

/** Only for the current revision of a node, and only while its commit is being made. */
export function replaceNodeRevision(state: GraphDraft, revision: NodeRevision): void {
  state.nodeRevisions[positionById(state.nodeRevisions, revision.id)!] = revision;
  // Whoever remembers something of the node as it was sees by this that it has changed.
  const position = positionById(state.nodes, revision.nodeId)!;
  state.nodes[position] = { ...state.nodes[position]! };
}

export function addNode(state: GraphDraft, node: GraphNode, revision: NodeRevision): void {
  state.nodes.push(node);
  state.nodeRevisions.push(revision);
}

/** What a node rests on has changed, so its confirmation no longer holds. */
export function invalidateBasisReview(state: GraphDraft, nodeId: string, context: TrustedContext): void {
  const { revision } = currentNode(state, nodeId);
  if (revision.commit !== state.currentCommit) appendNodeRevision(state, nodeId, revision.data, context);
  else if (revision.review.status !== 'pending') {
    replaceNodeRevision(state, { ...revision, review: { status: 'pending' } });
  }
}

type RelationChanges = Pick<RelationRevision, 'archived' | 'targetRevisionId' | 'note' | 'restoredFromRevisionId'>;

export function appendRelationRevision(
  state: GraphDraft,
  relationId: string,
  context: TrustedContext,
  changes: Partial<MaybeEmpty<RelationChanges>>,
): RelationRevision {
  const relation = findById(state.relations, relationId);
  requireValue(relation, '关系不存在于当前案件。');
  const { actor, at, id } = context;
  const old = relationHeadOf(state, relationId)!;
  const revision = withoutUndefined<RelationRevision>({
    ...old,
    ...changes,
    archived: changes.archived ?? old.archived,
    id: id(),
    commit: state.currentCommit,
    at,
    actor,
  });
  addRelationRevision(state, relation, revision);
  if (provenanceKinds.has(relation.kind)) invalidateBasisReview(state, relation.from, context);
  return revision;
}

function addRelationRevision(state: GraphDraft, relation: GraphRelation, revision: RelationRevision): void {
  state.relationRevisions.push(revision);
  const position = positionById(state.relations, relation.id)!;
  state.relations[position] = { ...relation, currentRevisionId: revision.id };
}

type EventFields = Omit<AuditEvent, 'id' | 'caseCommit' | 'at' | 'actor'>;

export function appendAudit(state: GraphDraft, { actor, at, id }: TrustedContext, event: EventFields): void {
  state.audit.push({ id: id(), caseCommit: state.currentCommit, at, actor, ...event });
}

/** Data in which a member without a value may be named. */
export type MaybeEmpty<Data> = { readonly [Key in keyof Data]: Data[Key] | undefined };

/** A member without a value is the same as none, and stored records have none of them. */
export function withoutEmpty(data: MaybeEmpty<NodeData>): NodeData {
  const { file, progressOverride, completionCriteria } = data;
  // Only these three may come as null, and mean the same by it.
  if (file !== null && progressOverride !== null && completionCriteria !== null) return withoutUndefined(data);
  return withoutUndefined({
    ...data,
    file: file ?? undefined,
    progressOverride: progressOverride ?? undefined,
    completionCriteria: completionCriteria ?? undefined,
  });
}

function withoutUndefined<Data extends object>(data: MaybeEmpty<Data>): Data {
  const fields = Object.entries(data);
  const given = fields.filter(([, value]) => value !== undefined);
  return (given.length === fields.length ? data : Object.fromEntries(given)) as Data;
}

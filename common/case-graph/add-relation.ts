/*
 * Adds a relation between two nodes of a draft, as a record and its first revision. Checks of
 * kind, ends and basis come before the first push, so a refusal leaves no half-written relation. A
 * provenance relation also calls the basis of its `from` node into question once it is in place.
 */
import { type CaseGraphChange, type GraphNodeKind, graphRelationKinds, provenanceKinds } from '../graph-records.ts';
import { currentNode } from './current-node.ts';
import { identity, requireValue } from './errors.ts';
import { type GraphDraft, invalidateBasisReview } from './graph-draft.ts';
import { findById } from './growing-lists.ts';
import type { TrustedContext } from './trusted-context.ts';

export type NewRelation = Omit<Extract<CaseGraphChange, { op: 'createRelation' }>, 'op'>;

const relationKinds: readonly unknown[] = graphRelationKinds;
const owners: readonly GraphNodeKind[] = ['case', 'stage', 'task', 'material'];

/**
 * `underArchived` is for what the case record brings: a new version of an archived file has its passages like any other.
 */
export function addRelation(
  state: GraphDraft,
  { id, kind, from, to, targetRevisionId, note }: NewRelation,
  context: TrustedContext,
  { underArchived = false } = {},
): void {
  requireValue(relationKinds.includes(kind), '关系类型无效。');
  const [source, target] = [currentNode(state, from), currentNode(state, to)];
  requireValue(from !== to || kind === 'relatedTo', '节点不能依赖或包含自己。');
  const isProvenance = provenanceKinds.has(kind);
  const isArchived = source.revision.archived || target.revision.archived;
  requireValue(isProvenance || underArchived || !isArchived, '流程关系不能指向已归档节点。');
  if (kind === 'contains') {
    // An artifact may hold only passages of its own file: the passage's `fileId` has to equal the
    // artifact's node id.
    const isOwnPassage =
      source.kind === 'artifact' && target.kind === 'source' && target.revision.data.file?.fileId === from;
    const mayOwn = owners.includes(source.kind) || isOwnPassage;
    requireValue(mayOwn, '此类型节点不能拥有子节点；成果仅可包含其自身文件的原文锚点。');
  }
  const canBeCited = target.kind === 'source' || target.kind === 'material';
  requireValue(kind !== 'cites' || canBeCited, '引用必须指向材料或原文锚点。');

  const relationId = id ?? context.id();
  identity(relationId);
  requireValue(!findById(state.relations, relationId), '关系标识已经存在。');
  // A given revision wins. Otherwise provenance is pinned to what the target says now, and other
  // kinds stay unpinned and get no `targetRevisionId` at all.
  const pin = targetRevisionId ?? (isProvenance ? target.currentRevisionId : undefined);
  // An older revision of the target will do, but an unknown one or one of another node is refused.
  const isPinned = pin === undefined || findById(state.nodeRevisions, pin)?.nodeId === to;
  requireValue(isPinned, '关系依据版本与目标不匹配。');

  const { actor, at } = context;
  // Drawn before either push, because the relation and its revision name each other.
  const revisionId = context.id();
  state.relations.push({
    id: relationId,
    caseId: state.caseId,
    kind,
    from,
    to,
    currentRevisionId: revisionId,
    createdAt: at,
  });
  state.relationRevisions.push({
    id: revisionId,
    relationId,
    commit: state.currentCommit,
    at,
    actor,
    archived: false,
    ...(pin !== undefined && { targetRevisionId: pin }),
    ...(note !== undefined && { note }),
  });
  if (isProvenance) invalidateBasisReview(state, from, context);
}

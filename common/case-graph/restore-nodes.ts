/*
 * Looks up the chosen nodes as they stood at an earlier commit and hands those contents to a draft
 * of the present graph as new revisions. Nodes go before relations, because a relation's check
 * asks which nodes are active in the draft by then. What a restored node rested on comes along
 * without being asked for.
 */
import {
  type CaseGraphRestoreRequest,
  type CaseGraphSnapshot,
  type CaseGraphState,
  provenanceKinds,
} from '../graph-records.ts';
import { relationAllowed } from './apply-change-set.ts';
import { currentNode, isActiveNode } from './current-node.ts';
import { requireValue } from './errors.ts';
import { nodeAllowed } from './grants.ts';
import { graphAt } from './graph-at.ts';
import { appendNodeRevision, appendRelationRevision, type GraphDraft } from './graph-draft.ts';
import { findById } from './growing-lists.ts';
import { beginChange, finishChange } from './one-change.ts';
import { relationsOf } from './relations-of.ts';
import type { TrustedContext } from './trusted-context.ts';

/** Brings older contents of chosen nodes back as new revisions, with what they rested on then. */
export function restoreNodes(
  state: CaseGraphState,
  request: CaseGraphRestoreRequest,
  context: TrustedContext,
): CaseGraphState {
  const nodeIds: unknown = request?.nodeIds;
  requireValue(Array.isArray(nodeIds) && nodeIds.length > 0, '请选择要恢复的节点。');
  const then = graphAt(state, request.fromCommit);
  const { draft, scope } = beginChange(state, request, context);
  const restored = new Set(request.nodeIds);
  for (const nodeId of restored) {
    nodeAllowed(scope, nodeId);
    restoreNode(draft, then, nodeId, context);
  }
  // In the order of the graph, whatever the order of the nodes.
  const own = [...restored].flatMap((nodeId) => relationsOf(state, 'from', nodeId));
  // Read from the present graph, so that a basis added since is handled too. If a fact cited A at
  // the chosen commit and B only later, restoring it brings A back and archives B.
  const ownBases = new Set(own.filter(({ kind }) => provenanceKinds.has(kind)).map(({ id }) => id));
  const bases = state.relations.filter(({ id }) => ownBases.has(id)).map(({ id }) => id);
  for (const relationId of new Set([...(request.relationIds ?? []), ...bases])) {
    const relation = findById(draft.relations, relationId);
    requireValue(relation, '选择的关系不属于当前案件。');
    relationAllowed(scope, relation);
    restoreRelation(draft, then, relationId, context);
  }
  return finishChange(state, draft, request, context);
}

function restoreNode(draft: GraphDraft, then: CaseGraphSnapshot, nodeId: string, context: TrustedContext): void {
  const old = findById(then.nodes, nodeId)?.revision;
  requireValue(old && !old.archived, '该历史版本没有可恢复的节点内容。');
  const { kind, revision } = currentNode(draft, nodeId);
  // Title and date aren't compared, so a passage that differs only in these can still be restored.
  const passage = ({ body, anchorId, file }: typeof old.data) =>
    JSON.stringify([body, anchorId, file?.fileId, file?.versionId]);
  const isSamePassage = kind !== 'source' || passage(old.data) === passage(revision.data);
  requireValue(isSamePassage, '原文锚点不能被恢复动作改写，请预览准确的历史原文。');
  appendNodeRevision(draft, nodeId, old.data, context, { archived: false, restoredFromRevisionId: old.id });
}

function restoreRelation(
  draft: GraphDraft,
  then: CaseGraphSnapshot,
  relationId: string,
  context: TrustedContext,
): void {
  const old = findById(then.relations, relationId);
  // A relation that didn't exist then, or was archived, ends up archived now.
  if (!old || old.revision.archived) {
    appendRelationRevision(draft, relationId, context, { archived: true });
    return;
  }
  // A provenance relation may point to an archived node; any other needs both ends active, and
  // nodes restored in this same call count.
  const canStand = provenanceKinds.has(old.kind) || (isActiveNode(draft, old.from) && isActiveNode(draft, old.to));
  requireValue(canStand, '恢复流程关系需要先明确选择不可用的目标节点。');
  // The target revision of that time is handed on instead of the current one, so a basis that has
  // changed since can still be noticed.
  const { id, targetRevisionId, note } = old.revision;
  appendRelationRevision(draft, relationId, context, {
    archived: false,
    restoredFromRevisionId: id,
    targetRevisionId,
    note,
  });
}

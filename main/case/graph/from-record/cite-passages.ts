import type { Matter } from '../../../../common/case.ts';
import { type CaseGraphState, provenanceKinds } from '../../../../common/graph-records.ts';
import { addRelation } from '../../../../common/case-graph/add-relation.ts';
import { currentNode, headOf, relationHeadOf } from '../../../../common/case-graph/current-node.ts';
import { appendRelationRevision, type GraphDraft } from '../../../../common/case-graph/graph-draft.ts';
import { findById } from '../../../../common/case-graph/growing-lists.ts';
import { relationsOf } from '../../../../common/case-graph/relations-of.ts';
import { baselineId, citedBy, type RelationSeed, seededRelationId, type Seeds } from './seeds.ts';
import type { TrustedContext } from '../../../../common/case-graph/trusted-context.ts';

/** The citations of the record as relations of the graph, on whichever road the record changed. */

export interface Citing {
  /** As it was when the record last agreed with it. */
  readonly before: CaseGraphState;
  /** What the draft began with. */
  readonly state: CaseGraphState;
  readonly draft: GraphDraft;
  readonly matter: Matter;
  readonly context: TrustedContext;
  readonly seeds: Seeds;
}

/** What somebody archived in the graph stays archived until the passage is cited anew, and what they drew isn't drawn again. */
export function citePassage(
  { before, state, draft, context }: Citing,
  { id, from, to }: Pick<RelationSeed, 'id' | 'from' | 'to'>,
): void {
  if (!findById(state.relations, id)) {
    const isDrawn = relationsOf(state, 'from', from).some(
      (other) => other.kind === 'cites' && other.to === to && !relationHeadOf(state, other.id)!.archived,
    );
    if (!isDrawn) addRelation(draft, { id, kind: 'cites', from, to }, context, { underArchived: true });
    return;
  }
  const old = headOf(before, from);
  if (!relationHeadOf(state, id)!.archived || (old && citedBy(old.data).includes(to))) return;
  const { currentRevisionId } = currentNode(draft, to);
  appendRelationRevision(draft, id, context, { archived: false, targetRevisionId: currentRevisionId });
}

/** One that was drawn in the graph stays, unless the record knew of its passage and has dropped that. */
export function archiveDroppedCitations(
  { before, state, draft, matter, context, seeds }: Citing,
  nodeId: string,
): void {
  const relations = relationsOf(state, 'from', nodeId);
  // As of each passage of a new paper.
  if (relations.length === 0) return;
  const old = headOf(before, nodeId);
  const current = seeds.nodes.get(nodeId)?.current;
  const now = new Set(current && citedBy(current.data));
  const dropped = new Set(old && citedBy(old.data).filter((passage) => !now.has(passage)));
  for (const { id, kind, to } of relations) {
    if (!provenanceKinds.has(kind) || seeds.relations.has(id) || relationHeadOf(state, id)!.archived) continue;
    if (isCitationOfRecord(matter, id, nodeId, to) || dropped.has(to)) {
      appendRelationRevision(draft, id, context, { archived: true });
    }
  }
}

export function isCitationOfRecord(matter: Pick<Matter, 'id'>, relationId: string, from: string, to: string): boolean {
  return relationId === seededRelationId(matter, 'cites', from, to, baselineId(matter, to));
}

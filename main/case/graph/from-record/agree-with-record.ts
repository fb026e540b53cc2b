/*
 * Merges into an unstored commit what the record says of the nodes this commit has written. Nodes
 * come first, then new sources, then relations, so that these find their sources in the draft.
 * Dropped citations are archived next, and confirmations are put back last, because the citing
 * before may have taken them away.
 */
import type { Matter } from '../../../../common/case.ts';
import type { CaseGraphState } from '../../../../common/graph-records.ts';
import { addRelation } from '../../../../common/case-graph/add-relation.ts';
import { archiveDroppedCitations, citePassage } from './cite-passages.ts';
import { headOf } from '../../../../common/case-graph/current-node.ts';
import { addNode, replaceNodeRevision, withoutEmpty } from '../../../../common/case-graph/graph-draft.ts';
import { findById } from '../../../../common/case-graph/growing-lists.ts';
import { amendChange } from '../../../../common/case-graph/one-change.ts';
import { seedItems } from './seed-items.ts';
import { writeSeeds } from './seeds.ts';
import type { TrustedContext } from '../../../../common/case-graph/trusted-context.ts';

/**
 * Completes a commit that isn't stored yet with what the record made of it, so that the next save of that record has no
 * news for the graph. Files in `renewed` have got a new version, which comes with its passages.
 */
export function agreeWithRecord(
  before: CaseGraphState,
  state: CaseGraphState,
  matter: Matter,
  context: TrustedContext,
  renewed: ReadonlySet<string>,
): CaseGraphState {
  // Compares objects by position: unchanged nodes must be the same objects, and new ones must
  // stand at the end. If the second of three was replaced and a fourth added, these two are
  // written.
  const written = state.nodes.filter((node, position) => node !== before.nodes[position]).map(({ id }) => id);
  const concerned = new Set(written);
  // Asks the state, not the draft, so a source added below still counts as new when its relations
  // are made.
  const isNew = (id: string) => !findById(state.nodes, id);
  const items = seedItems(matter).filter(
    ({ key, passages }) => concerned.has(key) || (passages[0] !== undefined && isNew(passages[0].id)),
  );
  const seeds = writeSeeds(matter, items);
  return amendChange(before, state, (draft) => {
    for (const id of written) {
      const seed = seeds.nodes.get(id)?.current.data;
      if (seed?.legacyData === undefined) continue;
      const revision = headOf(draft, id)!;
      const { file, legacyId, legacyData } = seed;
      // The revision keeps its id and its other data. The file and the legacyId are replaced
      // together, and only if the record has a file.
      const data = { ...revision.data, legacyData, ...(file && { file, legacyId }) };
      replaceNodeRevision(draft, { ...revision, data: withoutEmpty(data) });
    }
    const { actor, at } = context;
    const { currentCommit: commit, caseId } = draft;
    for (const { id, kind, current } of seeds.nodes.values()) {
      if (kind !== 'source' || !isNew(id)) continue;
      const { id: revisionId, data, review } = current;
      addNode(
        draft,
        { id, caseId, kind, currentRevisionId: revisionId, createdAt: at },
        { id: revisionId, nodeId: id, commit, at, actor, data: withoutEmpty(data), archived: false, review },
      );
    }
    const citing = { before, state, draft, matter, context, seeds };
    for (const { id, kind, from, to } of seeds.relations.values()) {
      // Citations are followed only from written nodes. Other relations are added only when they
      // lead to something new.
      if (kind === 'cites' && concerned.has(from)) citePassage(citing, { id, from, to });
      else if (isNew(to)) addRelation(draft, { id, kind, from, to }, context, { underArchived: true });
    }
    for (const id of renewed) archiveDroppedCitations(citing, id);
    // Citations that only catch up with the record take no confirmation back.
    for (const id of written) {
      // The state still has the review from before the citing. Only a confirmed one is put back.
      const { review } = headOf(state, id)!;
      const revision = headOf(draft, id)!;
      if (review.status === 'confirmed' && revision.review !== review)
        replaceNodeRevision(draft, { ...revision, review });
    }
  });
}

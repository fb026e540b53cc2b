import type { CaseGraphNode, CaseGraphRelation } from '../../../../common/graph-records.ts';
import { importance } from '../../../../common/case-graph/read-graph.ts';
import { titleOf } from '../../../../common/case-graph/title-of-text.ts';

/** How much of a node's text the overview shows. */
const excerptLength = 800;

/** In characters. More would be cut out of the middle before a model gets it, and there stand its stages and tasks. */
const roomForNodes = 32_000;
const roomForRelations = 16_000;

/**
 * The graph as an agent reads it: without what is empty, usual or said elsewhere. In a case of many papers it also goes without
 * those passages that find no room. `isAsked` tells whose text is wanted, though it stands in a file.
 */
export function overviewOf(
  graph: { nodes: readonly CaseGraphNode[]; relations: readonly CaseGraphRelation[] },
  isAsked: (node: CaseGraphNode) => boolean,
) {
  const show = (node: CaseGraphNode) => nodeInOverview(node, isAsked(node));
  const weighed = graph.nodes.toSorted((one, other) => importance.indexOf(one.kind) - importance.indexOf(other.kind));
  const kept = new Set(fitting(weighed, show, roomForNodes));
  const nodes = graph.nodes.filter((node) => kept.has(node));
  const ids = new Set(nodes.map(({ id }) => id));
  const joining = graph.relations.filter(({ from, to }) => ids.has(from) && ids.has(to));
  const relations = fitting(joining, relationInOverview, roomForRelations);
  return {
    nodes: nodes.map(show),
    relations: relations.map(relationInOverview),
    isCut: nodes.length < graph.nodes.length || relations.length < joining.length,
  };
}

function fitting<Item>(items: readonly Item[], show: (item: Item) => object, room: number): readonly Item[] {
  let length = 0;
  const end = items.findIndex((item) => (length += JSON.stringify(show(item)).length) > room);
  return end < 0 ? items : items.slice(0, end);
}

function nodeInOverview({ id, kind, needsReview, revision }: CaseGraphNode, isAsked: boolean) {
  const { title, body = '', notes, status, workCategory, workTags, file, anchorId } = revision.data;
  // A fact has no title but its text.
  const isTitled = titleOf(body) !== title;
  const text = file && !isAsked ? '' : body.slice(0, excerptLength);
  return {
    id,
    kind,
    revisionId: revision.id === file?.versionId ? undefined : revision.id,
    title: isTitled ? title : text || title,
    body: (isTitled && text) || undefined,
    // What a task needs and what it is to produce.
    notes: notes?.slice(0, excerptLength) || undefined,
    status,
    workCategory: workCategory === 'unclassified' ? undefined : workCategory || undefined,
    workTags: workTags?.length ? workTags : undefined,
    review: revision.review.status === 'confirmed' ? revision.review.status : undefined,
    needsReview: needsReview || undefined,
    file,
    anchorId: anchorId === id ? undefined : anchorId,
  };
}

function relationInOverview({ id, kind, from, to, revision }: CaseGraphRelation): object {
  return { id, kind, from, to, targetRevisionId: revision.targetRevisionId };
}

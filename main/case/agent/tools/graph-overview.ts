import type { CaseGraphNode, CaseGraphRelation } from '../../../../common/graph-records.ts';
import { importance } from '../../../../common/case-graph/read-graph.ts';

/** How much of a node's text the overview shows. */
const excerptLength = 800;

/** In characters. More would be cut out of the middle before a model gets it, and there stand its stages and tasks. */
const roomForNodes = 32_000;
const roomForRelations = 16_000;

/** The graph as an agent reads it: in a case of many papers it goes without those passages that find no room. */
export function overviewOf(graph: { nodes: readonly CaseGraphNode[]; relations: readonly CaseGraphRelation[] }) {
  const weighed = graph.nodes.toSorted((one, other) => importance.indexOf(one.kind) - importance.indexOf(other.kind));
  const kept = new Set(fitting(weighed, nodeInOverview, roomForNodes));
  const nodes = graph.nodes.filter((node) => kept.has(node));
  const ids = new Set(nodes.map(({ id }) => id));
  const joining = graph.relations.filter(({ from, to }) => ids.has(from) && ids.has(to));
  const relations = fitting(joining, relationInOverview, roomForRelations);
  return {
    nodes: nodes.map(nodeInOverview),
    relations: relations.map(relationInOverview),
    isCut: nodes.length < graph.nodes.length || relations.length < joining.length,
  };
}

function fitting<Item>(items: readonly Item[], show: (item: Item) => object, room: number): readonly Item[] {
  let length = 0;
  const end = items.findIndex((item) => (length += JSON.stringify(show(item)).length) > room);
  return end < 0 ? items : items.slice(0, end);
}

function nodeInOverview({ id, kind, needsReview, revision }: CaseGraphNode) {
  const { title, body, notes, status, workCategory, workTags, file, anchorId } = revision.data;
  return {
    id,
    kind,
    revisionId: revision.id,
    title,
    body: body?.slice(0, excerptLength),
    // What a task needs and what it is to produce.
    notes: notes?.slice(0, excerptLength),
    status,
    workCategory: workCategory ?? 'unclassified',
    workTags: workTags ?? [],
    review: revision.review.status,
    needsReview,
    file,
    anchorId,
  };
}

function relationInOverview({ id, kind, from, to, revision }: CaseGraphRelation): object {
  return { id, kind, from, to, targetRevisionId: revision.targetRevisionId };
}

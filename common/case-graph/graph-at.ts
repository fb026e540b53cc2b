/*
 * Works out the graph as it stood at a commit: nodes and relations with their revisions of that
 * time, marks for review, milestones and progress. graphAt answers from a small store for each
 * state, and viewAt builds what isn't there, from the current records or by going through the
 * revisions. The store goes by the state object, so a state must not be changed in place after it
 * was looked at; a change needs a new object. prepareGraph does the same work ahead, in steps.
 */
import {
  type CaseGraphNode,
  type CaseGraphRelation,
  type CaseGraphSnapshot,
  type CaseGraphState,
  type GraphNode,
  type GraphRelation,
  type Milestone,
  type NodeRevision,
  type RelationRevision,
} from '../graph-records.ts';
import type { Steps } from './steps.ts';
import { computeProgress } from './compute-progress.ts';
import { nodeAt } from './current-node.ts';
import { requireValue } from './errors.ts';
import { alignList, findById, ListForm, ofKinds, positionById } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';
import { isSameFile, outdatedPassages, staleNodes, type View } from './stale-nodes.ts';

/**
 * Held weakly by state, so the views go when nothing else holds the state.
 */
const views = new WeakMap<CaseGraphState, Map<number, CaseGraphSnapshot>>();
/** The current one, and those that a comparison looks at. */
const maxViews = 3;

/** The graph as it stood at a commit. It is worked out once; the revisions in it are the graph's own. */
export function graphAt(state: CaseGraphState, commit = state.currentCommit): CaseGraphSnapshot {
  let known = views.get(state);
  if (!known) views.set(state, (known = new Map()));
  const view = known.get(commit) ?? viewAt(state, commit);
  // Taking the commit out and putting it back moves it to the end, so the first key is the one
  // unused for longest. With 5, 1 and 2 known, asking for 5 and then 3 leaves 2, 5 and 3.
  known.delete(commit);
  known.set(commit, view);
  const [oldest] = known.keys();
  if (known.size > maxViews) known.delete(oldest!);
  return view;
}

/**
 * To be run after a graph was read: works out what is remembered of its records from then on. What grew from it knows
 * all of that already.
 */
export function* prepareGraph(state: CaseGraphState): Steps<void> {
  if (currentNodes.isBegun(state.nodes)) return;
  const { nodes, nodeRevisions, relations, relationRevisions } = state;
  for (const list of [nodes, nodeRevisions, relations, relationRevisions] satisfies (readonly { id: string }[])[]) {
    // The result is dropped; the lookup is made only for what is remembered of the list
    // afterwards. The same goes for the calls below.
    findById<{ id: string }>(list, '');
    // Each yield is a place where the caller can pause between two pieces of work.
    yield;
  }
  relationsOf(state, 'from', '');
  yield;
  ofKinds(nodes);
  ofKinds(relations);
  yield;
  currentView(state);
  yield;
  outdatedPassages(currentView(state).nodes);
  yield;
  graphAt(state);
}

function viewAt(state: CaseGraphState, commit: number): CaseGraphSnapshot {
  // Being a whole number isn't enough: the commit must be recorded in this state.
  const isKnown = Number.isInteger(commit) && state.commits.some(({ number }) => number === commit);
  requireValue(isKnown, '该历史提交不存在；迁移前全案状态不可重建。');
  const { caseId, baselineAt, currentCommit } = state;
  const view = commit === currentCommit ? currentView(state) : historicalView(state, commit);
  const stale = staleNodes(state, view, commit);
  let { nodes } = view;
  if (stale.size > 0) {
    // The list can be the one that currentNodes remembers, so the marks go into a copy. Nodes
    // without a mark remain the same objects.
    const marked = [...nodes];
    for (const id of stale) {
      const position = positionById(nodes, id)!;
      marked[position] = { ...nodes[position]!, needsReview: true };
    }
    // Marking moves nothing: an id has the same place in both lists.
    alignList(nodes, marked);
    nodes = marked;
  }
  const snapshot = {
    caseId,
    commit,
    baselineAt,
    readonly: commit !== currentCommit,
    nodes,
    relations: view.relations,
    ...milestonesAt(state, commit, nodes),
  };
  // Progress comes last because it reads the marks and the milestones: a reviewConfirmed criterion
  // isn't met by a node that needs review.
  return { ...snapshot, progress: computeProgress(snapshot) };
}

const currentNodes = new ListForm<GraphNode, CaseGraphNode>();
const currentRelations = new ListForm<GraphRelation, CaseGraphRelation>();

function currentView({ nodes, nodeRevisions, relations, relationRevisions }: CaseGraphState): View {
  // Relies on the current revision of a node being in nodeRevisions; the same holds for relations
  // below.
  return {
    nodes: currentNodes.of(nodes, (node) => nodeAt(node, findById(nodeRevisions, node.currentRevisionId)!)),
    relations: currentRelations.of(relations, (relation) => ({
      ...relation,
      revision: findById(relationRevisions, relation.currentRevisionId)!,
    })),
  };
}

/** The last revision in the order of the list counts, whatever the numbers of the commits. */
function historicalView(state: CaseGraphState, commit: number): View {
  const nodeHeads = new Map<string, NodeRevision>();
  for (const revision of state.nodeRevisions) if (revision.commit <= commit) nodeHeads.set(revision.nodeId, revision);
  const relationHeads = new Map<string, RelationRevision>();
  for (const revision of state.relationRevisions) {
    if (revision.commit <= commit) relationHeads.set(revision.relationId, revision);
  }
  // A node without a revision up to this commit didn't exist yet and is left out.
  const nodes = state.nodes.flatMap((node) => {
    const revision = nodeHeads.get(node.id);
    return revision ? nodeAt(node, revision) : [];
  });
  const relations = state.relations.flatMap((relation) => {
    const revision = relationHeads.get(relation.id);
    // currentRevisionId is set back as well, so that it names the revision shown and not today's.
    return revision ? { ...relation, currentRevisionId: revision.id, revision } : [];
  });
  // What came later stands behind, so the places are the same.
  alignList(state.nodes, nodes);
  alignList(state.relations, relations);
  return { nodes, relations };
}

function milestonesAt(
  state: CaseGraphState,
  commit: number,
  nodes: readonly CaseGraphNode[],
): Pick<CaseGraphSnapshot, 'milestones' | 'historicalMilestones'> {
  const current = new Map<string, Milestone[]>();
  const historical = new Map<string, Milestone[]>();
  const add = (lists: Map<string, Milestone[]>, nodeId: string, milestone: Milestone) => {
    const known = lists.get(nodeId) ?? [];
    if (!known.includes(milestone)) lists.set(nodeId, [...known, milestone]);
  };
  for (const { kind, caseCommit, nodeId, milestone, nodeRevisionId } of state.audit) {
    if (kind !== 'milestone' || caseCommit > commit || !nodeId || !milestone) continue;
    // Added before the node is looked up, so a milestone once reached stays in the historical list
    // whatever happens to its node.
    add(historical, nodeId, milestone);
    const head = findById(nodes, nodeId)?.revision;
    if (!head) continue;
    const named = findById(state.nodeRevisions, nodeRevisionId ?? '');
    const isSameVersion = head.data.file !== undefined && isSameFile(head.data, named?.data);
    // A milestone is current while the node is at the revision it was recorded for, or still has
    // the same file. Recorded at r1 and edited to r2, a node without a file keeps it only as
    // historical; a paper whose file is unchanged keeps it in both lists.
    if (head.id === nodeRevisionId || isSameVersion) add(current, nodeId, milestone);
  }
  return { milestones: Object.fromEntries(current), historicalMilestones: Object.fromEntries(historical) };
}

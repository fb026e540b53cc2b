/*
 * Checks that the records of a graph fit together: unique ids, current revisions that belong to
 * their owners, and commits that lie within the history. The work is a chain of generators that
 * pause between portions, so one caller can run it through at once and another can spread it out.
 * Records are looked up by id in the whole state, which therefore must not change between two
 * steps.
 */
import {
  type CaseGraphState,
  type GraphNode,
  graphNodeKinds,
  type GraphRelation,
  graphRelationKinds,
  type NodeRevision,
  provenanceKinds,
  type RelationRevision,
} from '../graph-records.ts';
import { atOnce, type Steps } from './steps.ts';
import { identity, requireValue } from './errors.ts';
import { findById } from './growing-lists.ts';
import { validateData } from './validate-data.ts';
import { validateTopology } from './validate-topology.ts';
import type { GraphRecords } from './checked-records.ts';

/** Checks a whole graph, its history included, and gives it back. */
export function normalizeGraph(state: CaseGraphState): CaseGraphState {
  return atOnce(checkStepwise(state));
}

export function* checkStepwise(state: CaseGraphState): Steps<CaseGraphState> {
  requireValue(state.schemaVersion === 1 && typeof state.caseId === 'string', '案件图格式不受支持。');
  requireValue(Number.isInteger(state.currentCommit) && state.currentCommit >= 0, '案件提交号无效。');
  // The graph is both the whole and the part to be checked, so each of its records is looked at.
  yield* checkRecords(state, state);
  requireValue(
    state.commits.some(({ number }) => number === state.currentCommit),
    '案件当前提交不存在。',
  );
  yield;
  // Has to come last: it takes for granted that current revisions are found, which the record
  // checks have just established.
  validateTopology(state);
  return state;
}

/** Checks records against the graph that they are part of. The first broken rule is told. */
export function* checkRecords(state: CaseGraphState, records: GraphRecords): Steps<void> {
  const { nodes, nodeRevisions, relations, relationRevisions } = records;
  // Compares objects, not contents. Of two records with one id, the lookup can give back only one,
  // so the other fails; a copy of a record in the state would fail as well.
  const single = (list: readonly { id: string }[], message: string) => (item: { id: string }) =>
    requireValue(findById(list, item.id) === item, message);
  const sameNode = '节点或版本标识重复。';
  // Ids come before everything else, since the later checks find records by them.
  yield* eachOf(nodes, single(state.nodes, sameNode));
  yield* eachOf(nodeRevisions, single(state.nodeRevisions, sameNode));
  const sameRelation = '关系或关系版本标识重复。';
  yield* eachOf(relations, single(state.relations, sameRelation));
  yield* eachOf(relationRevisions, single(state.relationRevisions, sameRelation));
  yield* eachOf(nodes, (node) => checkNode(state, node));
  yield* eachOf(nodeRevisions, (revision) => checkNodeRevision(state, revision));
  yield* eachOf(relations, (relation) => checkRelation(state, relation));
  yield* eachOf(relationRevisions, (revision) => checkRelationRevision(state, revision));
}

const stepLength = 1000;

function* eachOf<Item>(items: readonly Item[], check: (item: Item) => void): Steps<void> {
  for (const [index, item] of items.entries()) {
    check(item);
    // Pauses after the items at 0, 1000, 2000 and so on: 2500 items make three pauses, an empty
    // list none.
    if (index % stepLength === 0) yield;
  }
}

const nodeKinds: readonly unknown[] = graphNodeKinds;
const relationKinds: readonly unknown[] = graphRelationKinds;

function checkNode(state: CaseGraphState, node: GraphNode): void {
  identity(node.id);
  requireValue(node.caseId === state.caseId && nodeKinds.includes(node.kind), '节点越过案件边界或类型无效。');
  const current = findById(state.nodeRevisions, node.currentRevisionId);
  requireValue(current?.nodeId === node.id, '节点当前版本无效。');
}

function checkNodeRevision(state: CaseGraphState, revision: NodeRevision): void {
  const node = findById(state.nodes, revision.nodeId);
  requireValue(node && isPast(state, revision.commit), '节点历史版本无效。');
  validateData(node.kind, revision.data);
  const { review, actor } = revision;
  requireValue(review.status === 'pending' || review.status === 'confirmed', '节点复核状态无效。');
  // A confirmed review stands only on a revision written by the same human who reviewed it, unless
  // it is marked as legacy. A revision by an agent can't carry one, whoever is named as reviewer.
  const isForged =
    review.status === 'confirmed' && !review.legacy && (actor.kind !== 'human' || actor.id !== review.actorId);
  requireValue(!isForged, '系统或Agent不能伪造人工复核。');
}

function checkRelation(state: CaseGraphState, relation: GraphRelation): void {
  identity(relation.id);
  const isOurs = relation.caseId === state.caseId && relationKinds.includes(relation.kind);
  requireValue(isOurs, '关系越过案件边界或类型无效。');
  const hasEnds = findById(state.nodes, relation.from) && findById(state.nodes, relation.to);
  requireValue(hasEnds, '关系指向不存在的节点。');
  const current = findById(state.relationRevisions, relation.currentRevisionId);
  requireValue(current?.relationId === relation.id, '关系当前版本无效。');
}

function checkRelationRevision(state: CaseGraphState, revision: RelationRevision): void {
  const relation = findById(state.relations, revision.relationId);
  requireValue(relation && isPast(state, revision.commit), '关系历史版本无效。');
  const { targetRevisionId } = revision;
  if (targetRevisionId) {
    const target = findById(state.nodeRevisions, targetRevisionId);
    // A revision made at commit 5 may rest on a target revision from commit 3 or 5, but not on one
    // from 6.
    const isOfThen = target?.nodeId === relation.to && target.commit <= revision.commit;
    requireValue(isOfThen, '依据版本与关系目标或历史时点不匹配。');
  }
  // Kinds outside provenanceKinds may go without a target revision; one that is given is checked
  // above all the same.
  requireValue(targetRevisionId || !provenanceKinds.has(relation.kind), '依据关系必须锁定准确版本。');
}

/**
 * Both ends count: at current commit 7, 0 and 7 pass, while 8 and 2.5 fail.
 */
function isPast({ currentCommit }: CaseGraphState, commit: number): boolean {
  return Number.isInteger(commit) && commit >= 0 && commit <= currentCommit;
}

/*
 * Builds small case graphs for tests, in two ways. Nodes and relations can be made as finished
 * revisions and folded by graphOf into a whole state, without going through the rules for changes.
 * Or changes can be built as plain records and applied to such a state through applyChangeSet.
 * Both ways name relations by the same pattern, so one made either way can be found by the same
 * id.
 */
import type { Actor } from '../../case.ts';
import type {
  CaseGraphChange,
  CaseGraphNode,
  CaseGraphRelation,
  CaseGraphState,
  GraphNodeKind,
  GraphRelationKind,
  NodeData,
  NodeRevision,
} from '../../graph-records.ts';
import { applyChangeSet } from '../apply-change-set.ts';
import { currentNode } from '../current-node.ts';
import type { TrustedContext } from '../trusted-context.ts';

export const lawyer: Actor = { kind: 'human', id: '李律师', accountId: 'local' };
export const agent: Actor = { kind: 'agent', id: 'thread-1', accountId: 'local', sessionId: 'thread-1' };
export const importer: Actor = { kind: 'system', id: 'case-service', accountId: 'local' };

/**
 * Shared by all contexts, so ids don't repeat between them, but which number comes next depends on
 * what ran before.
 */
let drawn = 0;

/**
 * The default time lies almost a year after commit 0, so a change comes later than the sample's
 * own commits as long as these stay below about 690.
 */
export function by(actor: Actor, at = '2026-03-02T08:00:00.000Z'): TrustedContext {
  return { actor, at, id: () => `fresh-${(drawn += 1)}` };
}

/** Two commits a day. */
const timeOf = (commit: number) => new Date(Date.parse('2025-03-21T02:00:00Z') + commit * 12 * 3_600_000).toISOString();

/** A node as a commit wrote it; its revision is called after both. */
export function sampleNode(
  id: string,
  kind: GraphNodeKind,
  commit: number,
  data: NodeData,
  { confirmed = false }: { confirmed?: boolean } = {},
): CaseGraphNode {
  const at = timeOf(commit);
  // The revision id can be foretold: clause-1 written by commit 0 has clause-1-r0, which a
  // relation can name as its target revision.
  const revision: NodeRevision = {
    id: `${id}-r${commit}`,
    nodeId: id,
    commit,
    at,
    actor: confirmed ? lawyer : agent,
    data,
    archived: false,
    review: confirmed ? { status: 'confirmed', actorId: lawyer.id, at } : { status: 'pending' },
  };
  // The case id here is only provisional, since graphOf puts in that of the first node given.
  return { id, caseId: 'case', kind, currentRevisionId: revision.id, createdAt: timeOf(0), revision };
}

export function sampleRelation(
  kind: GraphRelationKind,
  from: string,
  to: string,
  commit: number,
  targetRevisionId?: string,
): CaseGraphRelation {
  // A fact f that cites p gets f-cites-p, so two relations of one kind between the same nodes
  // would share an id.
  const id = `${from}-${kind}-${to}`;
  const revision = {
    id: `${id}-r${commit}`,
    relationId: id,
    commit,
    at: timeOf(commit),
    actor: agent,
    archived: false,
    ...(targetRevisionId !== undefined && { targetRevisionId }),
  };
  return { id, caseId: 'case', kind, from, to, currentRevisionId: revision.id, createdAt: timeOf(0), revision };
}

/** The graph that these have become, commit by commit. A node that is given again has been revised. */
export function graphOf(given: readonly CaseGraphNode[], joined: readonly CaseGraphRelation[]): CaseGraphState {
  // Sorting is stable, so entries of one commit stay in the order in which they were given.
  const byCommit = (one: { revision: { commit: number } }, other: typeof one) =>
    one.revision.commit - other.revision.commit;
  const [nodes, relations] = [given.toSorted(byCommit), joined.toSorted(byCommit)];
  // The case itself has to be given first, and the list can't be empty. This reads the list as
  // given, not as sorted.
  const caseId = given[0]!.id;
  // A later revision replaces the earlier entry but keeps its place. Given f at commits 0 and 4,
  // the graph has one node f whose current revision is f-r4, and both revisions in the list below.
  const current = new Map(
    nodes.map(({ id, kind, currentRevisionId, createdAt }) => [id, { id, caseId, kind, currentRevisionId, createdAt }]),
  );
  const nodeRevisions = nodes.map(({ revision }) => revision);
  // Only nodes count here: a relation with a higher commit than every node would lie beyond the
  // current one.
  const currentCommit = Math.max(...nodeRevisions.map(({ commit }) => commit));
  // Relations aren't folded as nodes are, so each should be given once. Commits run from 0 without
  // gaps, so a commit's number is also its position.
  return {
    schemaVersion: 1,
    caseId,
    currentCommit,
    baselineAt: timeOf(0),
    nodes: [...current.values()],
    nodeRevisions,
    relations: relations.map(({ id, kind, from, to, currentRevisionId, createdAt }) => ({
      id,
      caseId,
      kind,
      from,
      to,
      currentRevisionId,
      createdAt,
    })),
    relationRevisions: relations.map(({ revision }) => revision),
    commits: Array.from({ length: currentCommit + 1 }, (_, number) => ({
      id: `commit-${number}`,
      number,
      parent: number === 0 ? null : number - 1,
      at: timeOf(number),
      actor: lawyer,
      reason: number === 0 ? '迁移基线' : '更新办案记录',
      nodeRevisionIds: [],
      relationRevisionIds: [],
    })),
    audit: [],
    grants: [],
  };
}

/**
 * The material and its passages share this version, which keeps the passages from counting as
 * outdated.
 */
const contract = { file: { fileId: 'contract', versionId: 'contract-v1' } };

/** A case about a rent: one contract with two passages, a fact that cites the first, and nothing else. */
export const rentCase = graphOf(
  [
    sampleNode('rent', 'case', 0, { title: '张某诉王某' }),
    sampleNode('contract', 'material', 0, { title: 'contract.txt', ...contract }),
    sampleNode('clause-1', 'source', 0, { title: '第1段', body: '月租金五千元', anchorId: 'clause-1', ...contract }),
    sampleNode('clause-2', 'source', 0, { title: '第2段', body: '押金一万元', anchorId: 'clause-2', ...contract }),
    sampleNode('rent-is-5000', 'fact', 0, { title: '月租金为五千元', body: '月租金为五千元', origin: 'record' }),
  ],
  [
    sampleRelation('contains', 'rent', 'contract', 0),
    sampleRelation('contains', 'contract', 'clause-1', 0),
    sampleRelation('contains', 'contract', 'clause-2', 0),
    sampleRelation('contains', 'rent', 'rent-is-5000', 0),
    sampleRelation('cites', 'rent-is-5000', 'clause-1', 0, 'clause-1-r0'),
  ],
);

/**
 * Expects the commit of the state it is given, so several changes are chained by passing each
 * result on to the next call.
 */
export function change(state: CaseGraphState, changes: readonly CaseGraphChange[], actor = lawyer): CaseGraphState {
  return applyChangeSet(state, { expectedCaseCommit: state.currentCommit, reason: '整理', changes }, by(actor));
}

export function node(id: string, kind: GraphNodeKind, more: Partial<NodeData> & { parentId?: string } = {}) {
  // The parent belongs to the change and not to the node's data, so it is taken out first. What is
  // given wins over the defaults for title and origin.
  const { parentId, ...data } = more;
  const title = { title: id, ...(kind === 'fact' && { origin: 'record' as const }) };
  return { op: 'createNode', id, kind, data: { ...title, ...data }, ...(parentId && { parentId }) } as const;
}

export function relation(
  kind: 'contains' | 'dependsOn' | 'cites' | 'supports' | 'relatedTo',
  from: string,
  to: string,
) {
  return { op: 'createRelation', id: `${from}-${kind}-${to}`, kind, from, to } as const;
}

export const headOf = (state: CaseGraphState, id: string): NodeRevision => currentNode(state, id).revision;

import {
  type CaseCommit,
  type CaseGraphDiff,
  type CaseGraphNode,
  type CaseGraphQuery,
  type CaseGraphSnapshot,
  type CaseGraphState,
  type Grant,
  type GraphNodeKind,
  type NodeData,
  type NodeRevision,
  provenanceKinds,
} from '../graph-records.ts';
import { diffGraph } from './diff-graph.ts';
import { graphAt } from './graph-at.ts';
import { byPlace, findById, ofKinds } from './growing-lists.ts';
import { queryStepwise } from './query-graph.ts';
import { relationsOf } from './relations-of.ts';
import type { Steps } from './steps.ts';

/** What windows and agents read of a case graph. */

const maxNodes = 200;
const maxRelations = 1000;

/** One page of what a query finds, the surroundings of a node, or the most important nodes. */
export function* readSnapshot(
  graph: CaseGraphState,
  commit?: number,
  rootNodeId?: string,
  query?: CaseGraphQuery,
): Steps<CaseGraphSnapshot> {
  const view = graphAt(graph, commit);
  const readonly = commit !== undefined || view.readonly;
  if (query) {
    const answer = yield* queryStepwise(view, query);
    return { ...answer, readonly, nodes: answer.nodes.map(forReaders) };
  }
  const selected = rootNodeId === undefined ? mostImportant(view) : neighbourhood(view, rootNodeId);
  const nodes = [...selected].flatMap((id) => findById(view.nodes, id) ?? []).sort(byPlace(view.nodes));
  const relations = nodes
    .flatMap(({ id }) => relationsOf(view, 'to', id))
    .filter(({ from }) => selected.has(from))
    .sort(byPlace(view.relations));
  const isLeftOut = (node: CaseGraphNode) => !selected.has(node.id) && (rootNodeId !== undefined || isActive(node));
  return {
    ...view,
    readonly,
    nodes: nodes.map(forReaders),
    relations: relations.slice(0, maxRelations),
    truncated: view.nodes.some(isLeftOut) || relations.length > maxRelations,
  };
}

const isActive = ({ revision }: CaseGraphNode) => !revision.archived;

/** What gives way last, where not everything finds room, comes first. */
export const importance = [
  'case',
  'stage',
  'task',
  'artifact',
  'issue',
  'fact',
  'material',
  'source',
] as const satisfies readonly GraphNodeKind[];

function mostImportant({ nodes }: CaseGraphSnapshot): ReadonlySet<string> {
  const chosen = new Set<string>();
  for (const kind of importance) {
    for (const node of ofKinds(nodes, kind)) {
      if (chosen.size >= maxNodes) return chosen;
      if (isActive(node)) chosen.add(node.id);
    }
  }
  return chosen;
}

/** What a node rests on and what it belongs to, two steps far and no detour over the case, which leads everywhere. */
function neighbourhood(view: CaseGraphSnapshot, root: string): ReadonlySet<string> {
  const { caseId, nodes, relations } = view;
  if (!findById(nodes, root)) throw new Error('节点不属于当前案件版本');
  const isDetour = ({ kind, from, to }: (typeof relations)[number]) =>
    root !== caseId && kind === 'contains' && (from === caseId || to === caseId);
  /** A long document has more passages than there is room for, and those of each replaced version besides. */
  const rank = ({ kind, from, to }: (typeof relations)[number]) => {
    if (provenanceKinds.has(kind)) return 0;
    const passage = kind === 'contains' ? findById(nodes, to) : undefined;
    if (passage?.kind !== 'source') return 1;
    return passage.revision.data.file?.versionId === findById(nodes, from)?.revision.data.file?.versionId ? 2 : 3;
  };
  const selected = new Set([root]);
  for (let round = 0; round < 2; round++) {
    const frontier = new Set(selected);
    const joined = [...frontier].flatMap((id) => [...relationsOf(view, 'from', id), ...relationsOf(view, 'to', id)]);
    const ways = [...new Set(joined)].filter((relation) => !isDetour(relation)).sort(byPlace(relations));
    for (const { from, to } of ways.sort((one, other) => rank(one) - rank(other))) {
      if (frontier.has(from) && selected.size < maxNodes) selected.add(to);
      if (frontier.has(to) && selected.size < maxNodes) selected.add(from);
    }
  }
  return selected;
}

export function readNode(graph: CaseGraphState, nodeId: string, revisionId?: string): CaseGraphNode {
  const stored = findById(graph.nodes, nodeId);
  const revision = findById(graph.nodeRevisions, revisionId ?? stored?.currentRevisionId ?? '');
  if (!stored || revision?.nodeId !== nodeId) throw new Error('节点版本不属于当前案件');
  const view = graphAt(graph, revisionId === undefined ? graph.currentCommit : revision.commit);
  const then = findById(view.nodes, nodeId) ?? stored;
  return forReaders({ ...then, revision });
}

/** The newest first, without the lists of revisions: the first one names everything that the case began with. */
export function readHistory({ commits }: CaseGraphState): CaseCommit[] {
  return commits.toReversed().map((commit) => ({ ...commit, nodeRevisionIds: [], relationRevisionIds: [] }));
}

export function readDiff(graph: CaseGraphState, from: number, to: number): CaseGraphDiff {
  const { nodes, ...rest } = diffGraph(graph, from, to);
  return {
    ...rest,
    nodes: nodes.map(({ before, after, ...node }) => ({
      ...node,
      ...(before && { before: withoutRecord(before) }),
      ...(after && { after: withoutRecord(after) }),
    })),
  };
}

/** Those that are still in force. */
export function grantsInForce({ grants }: CaseGraphState): Grant[] {
  return grants.filter(({ revokedAt }) => revokedAt === undefined);
}

export function forReaders(node: CaseGraphNode): CaseGraphNode {
  return { ...node, revision: withoutRecord(node.revision) };
}

/** Nobody outside reads what the case record says of a node, and a material's holds its whole text. */
function withoutRecord(revision: NodeRevision): NodeRevision {
  const data: Partial<Record<keyof NodeData, unknown>> = {};
  // It may not have been read yet, and taking it out by a pattern would read it.
  for (const key of Object.keys(revision.data) as (keyof NodeData)[]) {
    if (key !== 'legacyData') data[key] = revision.data[key];
  }
  return { ...revision, data: data as unknown as NodeData };
}

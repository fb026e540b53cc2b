import {
  type CaseCommit,
  type CaseGraphDiff,
  type CaseGraphNode,
  type CaseGraphQuery,
  type CaseGraphSnapshot,
  type Grant,
  type GraphNodeKind,
  type NodeData,
  type NodeRevision,
  provenanceKinds,
  type UnwrittenVersion,
} from '../../../common/graph-records.ts';
import { type Matter, ordersOf } from '../../../common/case.ts';
import { undecidedVersions } from '../../../common/version-line.ts';
import type { GraphContext } from './graph-context.ts';
import { diffGraph } from './model/diff-graph.ts';
import { graphAt } from './model/graph-at.ts';
import { byPlace, findById, ofKinds } from './model/growing-lists.ts';
import { prepareSearch, queryInTurns } from './model/query-graph.ts';
import { relationsOf } from './model/relations-of.ts';

/** What windows and agents read of a case graph. */

const maxNodes = 200;
const maxRelations = 1000;

export async function snapshot(
  service: GraphContext,
  id: string,
  commit?: number,
  rootNodeId?: string,
  query?: CaseGraphQuery,
): Promise<CaseGraphSnapshot> {
  const { matter, graph } = await service.state(id);
  const view = graphAt(graph, commit);
  const readonly = commit !== undefined || view.readonly;
  if (query) {
    if (query.filters?.search) await prepareSearch(view);
    const answer = await queryInTurns(view, query);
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
    warnings: unwrittenVersions(matter),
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
  const isBasis = ({ kind }: (typeof relations)[number]) => provenanceKinds.has(kind);
  const selected = new Set([root]);
  for (let round = 0; round < 2; round++) {
    const frontier = new Set(selected);
    const joined = [...frontier].flatMap((id) => [...relationsOf(view, 'from', id), ...relationsOf(view, 'to', id)]);
    const ways = [...new Set(joined)].filter((relation) => !isDetour(relation)).sort(byPlace(relations));
    for (const { from, to } of [...ways.filter(isBasis), ...ways.filter((relation) => !isBasis(relation))]) {
      if (frontier.has(from) && selected.size < maxNodes) selected.add(to);
      if (frontier.has(to) && selected.size < maxNodes) selected.add(from);
    }
  }
  return selected;
}

/** What the folder is still to get, and what was kept beside its files until somebody decides. */
function unwrittenVersions(matter: Matter): UnwrittenVersion[] {
  const owed = new Map(ordersOf(matter).map(({ versionId, error }) => [versionId, error ?? notYetWritten]));
  return (matter.files ?? []).flatMap((file) => {
    const { id: fileId, name, currentVersionId } = file;
    const message = owed.get(currentVersionId);
    const waiting = message === undefined ? [] : [{ file: { fileId, versionId: currentVersionId }, name, message }];
    const undecided = undecidedVersions(file).map(({ id: versionId }) => {
      return { file: { fileId, versionId }, name, message: keptBeside };
    });
    return [...waiting, ...undecided];
  });
}

const notYetWritten = '工作文件尚未同步，成果版本已保留';
const keptBeside = '新版本作为候选保留，未写入文件：文件已有其他修改，或正在其他程序中打开。';

export async function node(
  service: GraphContext,
  id: string,
  nodeId: string,
  revisionId?: string,
): Promise<CaseGraphNode> {
  const { graph } = await service.state(id);
  const stored = findById(graph.nodes, nodeId);
  const revision = findById(graph.nodeRevisions, revisionId ?? stored?.currentRevisionId ?? '');
  if (!stored || revision?.nodeId !== nodeId) throw new Error('节点版本不属于当前案件');
  const view = graphAt(graph, revisionId === undefined ? graph.currentCommit : revision.commit);
  const then = findById(view.nodes, nodeId) ?? stored;
  return forReaders({ ...then, revision });
}

/** The result or material that holds exactly this version of a file. */
export async function revisionForFile(
  service: GraphContext,
  id: string,
  fileId: string,
  versionId: string,
): Promise<CaseGraphNode> {
  const { graph } = await service.state(id);
  const files = new Map(
    graph.nodes.filter(({ kind }) => kind === 'artifact' || kind === 'material').map((node) => [node.id, node]),
  );
  const revision = graph.nodeRevisions.findLast(
    ({ nodeId, archived, data: { file } }) =>
      !archived && file?.fileId === fileId && file.versionId === versionId && files.has(nodeId),
  );
  if (!revision) throw new Error('成果的准确文件版本不属于当前案件图，未关联任务。');
  return forReaders({ ...files.get(revision.nodeId)!, currentRevisionId: revision.id, revision });
}

/** The newest first, without the lists of revisions: the first one names everything that the case began with. */
export async function history(service: GraphContext, id: string): Promise<readonly CaseCommit[]> {
  const { graph } = await service.state(id);
  return graph.commits.toReversed().map((commit) => ({ ...commit, nodeRevisionIds: [], relationRevisionIds: [] }));
}

export async function diff(service: GraphContext, id: string, from: number, to: number): Promise<CaseGraphDiff> {
  const { graph } = await service.state(id);
  const { nodes, ...rest } = diffGraph(graph, from, to);
  return {
    ...rest,
    nodes: nodes.map(({ nodeId, before, after }) => ({
      nodeId,
      ...(before && { before: withoutRecord(before) }),
      ...(after && { after: withoutRecord(after) }),
    })),
  };
}

/** Those that are still in force. */
export async function grants(service: GraphContext, id: string): Promise<readonly Grant[]> {
  const { graph } = await service.state(id);
  return graph.grants.filter(({ revokedAt }) => revokedAt === undefined);
}

function forReaders(node: CaseGraphNode): CaseGraphNode {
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

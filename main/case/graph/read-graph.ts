/*
 * Answers questions about a stored case graph without changing it. Each exported function takes
 * the current state from the service and leaves most of the work to the shared reading module.
 * What shows the present is then completed from the case record: the case node gets the record's
 * name, and a snapshot without a query also carries warnings about versions that aren't in the
 * folder.
 */
import type {
  CaseCommit,
  CaseGraphDiff,
  CaseGraphNode,
  CaseGraphQuery,
  CaseGraphSnapshot,
  Grant,
  UnwrittenVersion,
} from '../../../common/graph-records.ts';
import { type Matter, ordersOf } from '../../../common/case.ts';
import { waitingVersions } from '../../../common/waiting-changes.ts';
import { inTurns } from '../../../base/turn-taker.ts';
import { nodeAt } from '../../../common/case-graph/current-node.ts';
import * as reading from '../../../common/case-graph/read-graph.ts';
import type { GraphContext } from './graph-context.ts';

/** What windows and agents read of a stored case graph. A large one holds nobody up. */

export async function snapshot(
  service: GraphContext,
  id: string,
  commit?: number,
  rootNodeId?: string,
  query?: CaseGraphQuery,
): Promise<CaseGraphSnapshot> {
  const { matter, graph } = await service.state(id);
  const shown = await inTurns(reading.readSnapshot(graph, commit, rootNodeId, query));
  // An earlier state keeps the title the case had then; only the present one takes the name from
  // the record.
  const named = shown.readonly ? shown : { ...shown, nodes: shown.nodes.map((node) => withName(matter, node)) };
  // An answer to a query has no warnings at all, which differs from an empty list, meaning that
  // nothing is outstanding.
  return query ? named : { ...named, warnings: unwrittenVersions(matter) };
}

/** The case has one name: that of its record, where the last one is that somebody gave it. */
function withName({ name }: Matter, node: CaseGraphNode): CaseGraphNode {
  const { revision } = node;
  if (node.kind !== 'case' || revision.data.title === name) return node;
  // Node, revision and data are copied on the way down, because the originals belong to the graph
  // that the service holds.
  return { ...node, revision: { ...revision, data: { ...revision.data, title: name } } };
}

/** What the folder is still to get, and what was kept beside its files until somebody decides. */
function unwrittenVersions(matter: Matter): UnwrittenVersion[] {
  // An order without an error hasn't failed, so it gets the general message.
  const owed = new Map(ordersOf(matter).map(({ versionId, error }) => [versionId, error ?? notYetWritten]));
  return (matter.files ?? []).flatMap((file) => {
    const { id: fileId, name, currentVersionId } = file;
    const message = owed.get(currentVersionId);
    // Only the current version is looked up: an order for an older version of the file gives no
    // warning.
    const waiting = message === undefined ? [] : [{ file: { fileId, versionId: currentVersionId }, name, message }];
    const undecided = waitingVersions(matter, file).map(({ version: { id: versionId } }) => {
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
  const { matter, graph } = await service.state(id);
  const shown = reading.readNode(graph, nodeId, revisionId);
  // A revision asked for by its id keeps its own title, as an earlier snapshot does.
  return revisionId === undefined ? withName(matter, shown) : shown;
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
  // Several revisions of a node can hold the same file version, for instance after a new title;
  // the last one in the list that isn't archived counts.
  const revision = graph.nodeRevisions.findLast(
    ({ nodeId, archived, data: { file } }) =>
      !archived && file?.fileId === fileId && file.versionId === versionId && files.has(nodeId),
  );
  if (!revision) throw new Error('成果的准确文件版本不属于当前案件图，未关联任务。');
  // The lookup can't miss, since the search accepted only nodes in the map. The node is shown at
  // the found revision, which needn't be its current one.
  return reading.forReaders(nodeAt(files.get(revision.nodeId)!, revision));
}

export async function history(service: GraphContext, id: string): Promise<readonly CaseCommit[]> {
  return reading.readHistory((await service.state(id)).graph);
}

/**
 * Both ends are commits of the case: in a case whose stage and task came with commit 2, the
 * difference from 1 to 2 is those two nodes.
 */
export async function diff(service: GraphContext, id: string, from: number, to: number): Promise<CaseGraphDiff> {
  return reading.readDiff((await service.state(id)).graph, from, to);
}

export async function grants(service: GraphContext, id: string): Promise<readonly Grant[]> {
  return reading.grantsInForce((await service.state(id)).graph);
}

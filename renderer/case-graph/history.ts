import type { CaseGraphDiff, CaseGraphRelation, CaseGraphSnapshot } from '../../common/graph-records.ts';
import { runAction } from './changes.ts';
import { refresh, refreshShown } from './load-panel.ts';
import { type GraphPanel, nodeIn, selectedNode } from './panel.ts';
import { persistSelection } from './select-node.ts';
import { basisKinds, errorMessage } from './vocabulary.ts';

const notThen = '节点不属于当前案件版本';

/** Opens or closes the chooser. The list of commits is long and read only for it. */
export async function toggleHistory(panel: GraphPanel): Promise<void> {
  const historyOpen = !panel.now().historyOpen;
  panel.set({ historyOpen });
  if (!historyOpen) return;
  const isCurrent = panel.guard('scope', 'request');
  try {
    const history = await panel.legal.graphHistory(panel.matterId);
    if (isCurrent()) panel.set({ history });
  } catch (failure) {
    if (isCurrent()) panel.set({ error: errorMessage(failure) });
  }
}

/** Shows the case as it stood at a commit, or as it is now. */
export async function historyAt(panel: GraphPanel, commit?: number): Promise<void> {
  panel.raise('historicalRequest');
  panel.set({
    evidence: undefined,
    pinnedNode: undefined,
    pinnedContext: undefined,
    pinnedTrace: undefined,
    pinnedLoading: false,
    diff: undefined,
    restoreIds: [],
    includeStructure: false,
    historyLoading: commit !== undefined,
  });
  if (commit === undefined) {
    panel.set({ historical: undefined });
    persistSelection(panel, {
      selectedCaseCommit: undefined,
      selectedNodeRevisionId: undefined,
      selectedReadonly: false,
    });
    refreshShown(panel);
    return;
  }
  const isCurrent = panel.guard('scope', 'historicalRequest');
  panel.set({ error: '' });
  try {
    await showPast(panel, commit, isCurrent);
  } catch (failure) {
    if (isCurrent()) panel.set({ error: errorMessage(failure) });
  }
  if (isCurrent()) panel.set({ historyLoading: false });
}

async function showPast(panel: GraphPanel, commit: number, isCurrent: () => boolean): Promise<void> {
  const historical = await panel.legal.graphSnapshot(panel.matterId, commit);
  if (!isCurrent()) return;
  panel.set({ historical });
  const { selectedNodeId } = panel.now().layout;
  const isListed = nodeIn(historical, selectedNodeId) !== undefined;
  const evidence = selectedNodeId === undefined || isListed ? undefined : await aroundAt(panel, selectedNodeId, commit);
  if (!isCurrent()) return;
  const node = nodeIn(historical, selectedNodeId) ?? nodeIn(evidence, selectedNodeId);
  panel.set({ evidence, nodeEditing: undefined, relationEditing: undefined, selectedEdgeId: undefined });
  persistSelection(panel, {
    selectedNodeId: node?.id,
    selectedNodeRevisionId: node?.revision.id,
    selectedCaseCommit: commit,
    selectedReadonly: true,
  });
}

/** What lay around a node; undefined when it didn't exist yet. */
async function aroundAt(panel: GraphPanel, nodeId: string, commit: number): Promise<CaseGraphSnapshot | undefined> {
  try {
    return await panel.legal.graphSnapshot(panel.matterId, commit, nodeId);
  } catch (failure) {
    if (errorMessage(failure).includes(notThen)) return undefined;
    throw failure;
  }
}

/** Whoever brings back a result mustn't put an older paper of the client's into the folder by the way. */
function isNewEvidence({ kind, before, after }: CaseGraphDiff['nodes'][number]): boolean {
  return kind === 'material' && before?.data.file?.versionId !== after?.data.file?.versionId;
}

/** Lays the past that is shown beside the present, and offers what can be brought back. */
export function compare(panel: GraphPanel): void {
  runAction(panel, async () => {
    const { historical, head } = panel.now();
    if (!historical || !head) return;
    const isCurrent = panel.guard('scope', 'historicalRequest');
    const diff = await panel.legal.graphDiff(panel.matterId, historical.commit, head.commit);
    if (!isCurrent()) return;
    const selected = selectedNode(panel.now());
    const isExtra = selected && !selected.revision.archived && !diff.nodes.some(({ nodeId }) => nodeId === selected.id);
    const restoreExtraNodes = isExtra ? [selected] : [];
    const changed = diff.nodes.filter((node) => node.before && !node.before.archived && !isNewEvidence(node));
    const restoreIds = [...changed.map(({ nodeId }) => nodeId), ...restoreExtraNodes.map(({ id }) => id)];
    panel.set({ diff, restoreExtraNodes, restoreIds });
  });
}

/** Brings the chosen nodes back as they were, in a new commit: nothing that came after is lost. */
export function restore(panel: GraphPanel, reason: string): void {
  runAction(panel, async () => {
    const { diff, restoreIds: nodeIds, includeStructure } = panel.now();
    if (!diff) return;
    const isCurrent = panel.guard('scope');
    const chosen = new Set(nodeIds);
    const relations = await changedRelations(panel);
    const isRestored = ({ from, to, kind }: CaseGraphRelation) =>
      includeStructure ? chosen.has(from) || chosen.has(to) : chosen.has(from) && basisKinds.has(kind);
    const head = await panel.legal.graphRestore(panel.matterId, {
      expectedCaseCommit: diff.toCommit,
      fromCommit: diff.fromCommit,
      nodeIds,
      relationIds: relations.filter(isRestored).map(({ id }) => id),
      reason,
    });
    if (!isCurrent()) return;
    panel.raise('historicalRequest');
    panel.set({
      head,
      historical: undefined,
      pinnedNode: undefined,
      pinnedContext: undefined,
      pinnedTrace: undefined,
      diff: undefined,
      restoreIds: [],
      notice: panel.host.l(
        '已创建恢复版本；原历史保留，恢复内容待复核。',
        'A restored version was created. History is retained; restored content needs review.',
      ),
    });
    persistSelection(panel, {
      selectedCaseCommit: undefined,
      selectedReadonly: false,
      selectedNodeRevisionId: nodeIn(head, panel.now().layout.selectedNodeId)?.revision.id,
    });
    await refresh(panel);
  });
}

/**
 * The relations that differ between the compared commits. A comparison names only their ids, and the views held list a
 * part of a large case: what they don't know stands around the chosen nodes, then or now.
 */
async function changedRelations(panel: GraphPanel): Promise<CaseGraphRelation[]> {
  const { diff, restoreIds, historical, head } = panel.now();
  if (!diff) return [];
  const missing = new Set(diff.relations.map(({ relationId }) => relationId));
  const found: CaseGraphRelation[] = [];
  const take = (relations: readonly CaseGraphRelation[] = []) => {
    for (const relation of relations) if (missing.delete(relation.id)) found.push(relation);
  };
  take(historical?.relations);
  take(head?.relations);
  for (const nodeId of restoreIds) {
    for (const commit of [diff.fromCommit, diff.toCommit]) {
      if (missing.size > 0) take((await aroundAt(panel, nodeId, commit))?.relations);
    }
  }
  return found;
}

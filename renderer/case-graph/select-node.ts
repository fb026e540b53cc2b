import { changed, type Changes } from '../../common/changed.ts';
import type { CaseGraphLayout } from '../../common/graph-records.ts';
import { extendSnapshot } from './extend-snapshot.ts';
import { persistView } from './layout.ts';
import { type GraphPanel, isReadonly, nodeIn } from './panel.ts';
import { errorMessage } from './vocabulary.ts';

/** What the agent reads of the selection when it starts. */
type Selection = Pick<
  CaseGraphLayout,
  'selectedNodeId' | 'selectedNodeRevisionId' | 'selectedCaseCommit' | 'selectedReadonly'
>;

/** The selected node goes with the next message of the conversation that is open now. */
export function selectForMessage(panel: GraphPanel): void {
  panel.selection = { conversation: panel.host.conversation, at: Date.now() };
  persistView(panel, panel.now().layout);
}

/** Agents are told what the lawyer has selected, for which conversation, and whether it is in view. */
export function tellSelection(panel: GraphPanel): void {
  // The conversation that it was selected for has begun.
  const { selection, host } = panel;
  if (selection?.conversation === '') panel.selection = { ...selection, conversation: host.conversation };
  // Before the stored layout is read, an empty one would take its place.
  if (panel.now().head) persistView(panel, panel.now().layout);
}

/** Saves the selection; what is undefined is taken out of the layout. */
export function persistSelection(panel: GraphPanel, changes: Changes<Selection>): void {
  persistView(panel, changed<CaseGraphLayout>(panel.now().layout, changes));
}

/**
 * Selects a node, or nothing, and shows it beside the graph. With a revision the node is shown as it stood then. The
 * selection is saved at once, because a message to the agent may follow the click, and again when more is known.
 */
export function selectNode(panel: GraphPanel, nodeId?: string, revisionId?: string, pin = false): void {
  panel.raise('selectionRequest');
  const isCurrent = panel.guard('scope', 'selectionRequest', 'historicalRequest');
  panel.set({
    pinnedNode: undefined,
    pinnedContext: undefined,
    pinnedTrace: undefined,
    pinnedLoading: revisionId !== undefined,
    selectedEdgeId: undefined,
    // That the flow is there has been seen by whoever turns to one of its cards, and the cards need the room.
    ...(nodeId !== undefined && { notice: '' }),
  });
  const state = panel.now();
  const commit = state.historical?.commit;
  const selectedReadonly = isReadonly(state);
  panel.selection = { conversation: panel.host.conversation, at: Date.now() };
  persistSelection(panel, {
    selectedNodeId: nodeId,
    selectedNodeRevisionId: revisionId ?? nodeIn(state.snapshot, nodeId)?.revision.id,
    selectedCaseCommit: commit,
    selectedReadonly: selectedReadonly || revisionId !== undefined,
  });
  if (nodeId === undefined) return;
  const shown =
    revisionId === undefined
      ? showCurrent(panel, nodeId, pin, isCurrent)
      : showRevision(panel, nodeId, revisionId, pin, isCurrent);
  shown.catch((failure: unknown) => {
    if (!isCurrent()) return;
    panel.set({ error: errorMessage(failure), pinnedLoading: false });
    if (revisionId === undefined) return;
    persistSelection(panel, {
      selectedNodeId: undefined,
      selectedNodeRevisionId: undefined,
      selectedCaseCommit: commit,
      selectedReadonly,
    });
  });
}

async function showCurrent(panel: GraphPanel, nodeId: string, pin: boolean, isCurrent: () => boolean): Promise<void> {
  const commit = panel.now().historical?.commit;
  const around = await panel.legal.graphSnapshot(panel.matterId, commit, nodeId);
  if (!isCurrent()) return;
  panel.set({ evidence: extendSnapshot(around, panel.now().evidence) });
  const node = nodeIn(around, nodeId);
  if (node) panel.host.onPreviewNode(node, { pin, snapshot: around });
  persistSelection(panel, {
    selectedNodeId: nodeId,
    selectedNodeRevisionId: node?.revision.id,
    selectedCaseCommit: commit,
    selectedReadonly: isReadonly(panel.now()),
  });
}

async function showRevision(
  panel: GraphPanel,
  nodeId: string,
  revisionId: string,
  pin: boolean,
  isCurrent: () => boolean,
): Promise<void> {
  const { legal, matterId } = panel;
  const pinnedNode = await legal.graphNode(matterId, nodeId, revisionId);
  const pinnedContext = await legal.graphSnapshot(matterId, pinnedNode.revision.commit, nodeId);
  const pinnedTrace = await legal.graphTraceSources(matterId, nodeId, revisionId);
  if (!isCurrent()) return;
  panel.set({ pinnedNode, pinnedContext, pinnedTrace, pinnedLoading: false });
  panel.host.onPreviewNode(pinnedNode, { pin, snapshot: pinnedContext });
  persistSelection(panel, {
    selectedNodeId: nodeId,
    selectedNodeRevisionId: revisionId,
    selectedCaseCommit: panel.now().historical?.commit,
    selectedReadonly: true,
  });
}

/** After a change the selected node has another revision: the agent is to know the one that is shown. */
export function followRevision(panel: GraphPanel): void {
  const { head, historical, pinnedNode, pinnedLoading, layout, snapshot } = panel.now();
  if (!head || historical || pinnedNode || pinnedLoading) return;
  if (layout.selectedCaseCommit !== undefined || layout.selectedReadonly) return;
  const revisionId = nodeIn(snapshot, layout.selectedNodeId)?.revision.id;
  if (revisionId === undefined || revisionId === layout.selectedNodeRevisionId) return;
  persistSelection(panel, { selectedNodeRevisionId: revisionId, selectedReadonly: false });
}

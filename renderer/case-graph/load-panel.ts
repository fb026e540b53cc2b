/*
 * Fills the panel's store in a fixed order: the stored layout, then the past revision that the
 * layout points to, then the newest state of the case. Nothing that was awaited is written before
 * a guard taken earlier has confirmed that it still counts. Readings of the newest state go
 * through `panel.refreshes`, which both joins simultaneous requests and keeps them in order.
 * `startAnew` invalidates the guards, empties the store and runs the whole path again.
 */
import { adoptHead, type GraphPanel } from './panel.ts';
import { persistView, showLayout } from './layout.ts';
import { errorMessage } from './vocabulary.ts';

/** Puts the view where the lawyer left it, and reads the case. */
export function loadPanel(panel: GraphPanel): void {
  const isCurrent = panel.guard('scope');
  load(panel, isCurrent).catch((failure: unknown) => {
    if (!isCurrent()) return;
    leaveUnreadablePast(panel);
    panel.set({ error: errorMessage(failure) });
  });
}

async function load(panel: GraphPanel, isCurrent: () => boolean): Promise<void> {
  const stored = await panel.legal.graphGetLayout(panel.matterId);
  if (!isCurrent()) return;
  // `saveWaiting` compares each card with this by `!==`. The layout shown below shares the same
  // positions, so an untouched card isn't reported as moved.
  panel.saves.stored = stored.positions;
  const isPlaced = Object.keys(stored.positions).length > 0;
  // The default applies only when the flag is absent: no positions but one collapsed stage gives
  // true, both empty gives false, and a stored false stays false.
  const { collapseInitialized = isPlaced || stored.collapsed.length > 0 } = stored;
  showLayout(panel, { ...stored, collapseInitialized });
  if (!isPlaced) panel.set({ initialFit: true });
  // The past goes first because `read` asks for the surroundings of the selected node only while
  // no historical snapshot is in the store.
  await loadPast(panel, isCurrent);
  if (isCurrent()) await refresh(panel);
}

async function loadPast(panel: GraphPanel, isCurrent: () => boolean): Promise<void> {
  const { legal, matterId } = panel;
  const { selectedCaseCommit: commit, selectedNodeId, selectedNodeRevisionId, selectedReadonly } = panel.now().layout;
  if (commit !== undefined) {
    const historical = await legal.graphSnapshot(matterId, commit);
    const evidence =
      selectedNodeId === undefined ? undefined : await legal.graphSnapshot(matterId, commit, selectedNodeId);
    if (!isCurrent()) return;
    panel.set({ historical, evidence, historyOpen: true });
  }
  if (!selectedReadonly || selectedNodeId === undefined || selectedNodeRevisionId === undefined) return;
  const pinnedNode = await legal.graphNode(matterId, selectedNodeId, selectedNodeRevisionId);
  const { historical } = panel.now();
  const isShown = ({ id, revision }: typeof pinnedNode) =>
    id === selectedNodeId && revision.id === selectedNodeRevisionId;
  // A historical snapshot that already holds this very revision makes the pinned copy needless;
  // the same node at another revision doesn't.
  if (!isCurrent() || historical?.nodes.some(isShown)) return;
  const pinnedContext = await legal.graphSnapshot(matterId, pinnedNode.revision.commit, selectedNodeId);
  const pinnedTrace = await legal.graphTraceSources(matterId, selectedNodeId, selectedNodeRevisionId);
  if (isCurrent()) panel.set({ pinnedNode, pinnedContext, pinnedTrace });
}

/** Or the view would fail in the same way at every start. */
function leaveUnreadablePast(panel: GraphPanel): void {
  const { layout } = panel.now();
  // With no past in the layout the failure had another cause, so the layout is left as it is.
  if (layout.selectedCaseCommit === undefined && !layout.selectedReadonly) return;
  const { selectedNodeId: _node, selectedNodeRevisionId: _revision, selectedCaseCommit: _commit, ...rest } = layout;
  panel.set({ historical: undefined, pinnedNode: undefined, pinnedContext: undefined, pinnedTrace: undefined });
  persistView(panel, { ...rest, selectedReadonly: false });
}

/**
 * Reads the newest state of the case. One reading runs and one waits, however often the case changes meanwhile: whoever
 * asks gets a state that was read after they asked.
 */
export function refresh(panel: GraphPanel): Promise<void> {
  const { refreshes } = panel;
  const isCurrent = panel.guard('scope');
  const start = () => {
    // Cleared before reading: whoever asks from here on needs a later reading than this one.
    refreshes.waiting = undefined;
    if (!isCurrent()) return Promise.resolve();
    const running = read(panel).finally(() => {
      if (refreshes.running === running) refreshes.running = undefined;
    });
    refreshes.running = running;
    return running;
  };
  if (!refreshes.running) return start();
  // If A is being read when B and C ask, both get this one promise, and two readings run in all.
  // It starts even when A fails.
  return (refreshes.waiting ??= refreshes.running.then(start, start));
}

async function read(panel: GraphPanel): Promise<void> {
  const { legal, matterId } = panel;
  // Raised before the guard is taken, so that earlier requests lapse and this one doesn't.
  panel.raise('request');
  const isCurrent = panel.guard('scope', 'request');
  const { historical, historyOpen, layout } = panel.now();
  const { selectedNodeId } = layout;
  const asksAround = selectedNodeId !== undefined && !historical;
  const [head, history, grants, evidence] = await Promise.all([
    legal.graphSnapshot(matterId),
    historyOpen ? legal.graphHistory(matterId) : undefined,
    legal.graphGrants(matterId),
    asksAround ? legal.graphSnapshot(matterId, undefined, selectedNodeId) : undefined,
  ]);
  if (!isCurrent()) return;
  adoptHead(panel, head);
  const now = panel.now();
  // The selection may have changed during the wait; then only the evidence is dropped.
  const isStillSelected = !now.historical && now.layout.selectedNodeId === selectedNodeId;
  panel.set({ grants, ...(history && { history }), ...(evidence && isStillSelected && { evidence }) });
}

/** For those who have nobody to tell of a failure. */
export function refreshShown(panel: GraphPanel): void {
  const isCurrent = panel.guard('scope');
  refresh(panel).catch((failure: unknown) => {
    if (isCurrent()) panel.set({ error: errorMessage(failure) });
  });
}

/** The case belongs to somebody else from now on: nothing of what was shown or asked for counts any more. */
export function startAnew(panel: GraphPanel): void {
  panel.raise('scope', 'request', 'historicalRequest');
  // A new object, so the next reading doesn't queue behind one of the old scope, which still
  // clears its own entry in the old object.
  panel.refreshes = {};
  panel.saves.waiting = undefined;
  panel.set({
    head: undefined,
    canvasSnapshot: undefined,
    historical: undefined,
    evidence: undefined,
    pinnedNode: undefined,
    pinnedContext: undefined,
    pinnedTrace: undefined,
    pinnedLoading: false,
    grants: [],
    history: [],
    nodeEditing: undefined,
    relationEditing: undefined,
    diff: undefined,
    error: '',
    busy: false,
    historyLoading: false,
  });
  loadPanel(panel);
}

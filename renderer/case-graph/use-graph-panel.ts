/*
 * Makes the panel for one case, draws from its state, and runs the effects that load it, save the
 * view and query the canvas. Effects write into the panel, and its subscription brings the result
 * back as `state`. Late answers are dropped in two ways: a guard on the panel's `scope`, and an
 * `isWanted` flag that an effect clears when a newer run replaces it.
 */
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { CaseGraphSnapshot } from '../../common/graph-records.ts';
import { showPast } from '../case/shown-past.ts';
import { useRequests } from '../ui/app-state.tsx';
import { checkEditor } from './changes.ts';
import { historyAt } from './history.ts';
import { persistView } from './layout.ts';
import { loadPanel, refreshShown, startAnew } from './load-panel.ts';
import { createPanel, type GraphPanel, isReadonly, type PanelHost, type PanelState } from './panel.ts';
import { followRevision, tellSelection } from './select-node.ts';
import { errorMessage } from './vocabulary.ts';

/** The state of the graph of one case, and what keeps it up to date while the view is there. */
export function useGraphPanel(matterId: string, host: PanelHost): { panel: GraphPanel; state: PanelState } {
  const { legal } = useRequests();
  // Made once for each mount. Another `matterId` alone would keep the old panel, so a caller that
  // turns to another case has to mount the hook anew.
  const [panel] = useState(() => createPanel(legal, matterId, host));
  const { subscribe, now } = panel;
  const state = useSyncExternalStore(subscribe, now);
  // Runs after every render and before the effects below, so that they find the conversation and
  // the activity of this render in `panel.host`.
  useLayoutEffect(() => panel.setHost(host));

  useEffect(() => {
    loadPanel(panel);
    const ends = [
      legal.onChanged(({ id }) => {
        if (id === matterId) refreshShown(panel);
      }),
      legal.onAccountChanged(({ ownerChanged }) => {
        if (ownerChanged) startAnew(panel);
      }),
    ];
    // Agents are told what the lawyer looks at, and another window may have had the last word.
    const takeOver = () => {
      tellSelection(panel);
    };
    window.addEventListener('focus', takeOver);
    return () => {
      for (const end of ends) end();
      window.removeEventListener('focus', takeOver);
      // The order matters: the host is marked inactive first, so that the last report no longer
      // says the case is in view. Raising the requests afterwards makes the guards taken earlier
      // stale, and answers still under way are dropped.
      panel.setHost({ ...panel.host, active: false });
      takeOver();
      panel.raise('scope', 'request', 'historicalRequest');
      panel.refreshes = {};
    };
  }, [panel, legal, matterId]);

  const { active, conversation } = host;
  // A node selected before the conversation has an id is held under an empty one. When the id
  // arrives, this run moves the selection to it.
  useEffect(() => tellSelection(panel), [panel, active, conversation]);

  useCanvasQuery(panel, state, host.active);

  const { head, nodeEditing, layout, snapshot, pinnedNode, pinnedLoading, busy } = state;
  const { l } = host;
  useEffect(() => {
    // The newer version may be the one that is being saved.
    if (busy) return undefined;
    let isWanted = true;
    const isCurrent = panel.guard('scope');
    checkEditor(panel, () => isWanted && isCurrent());
    return () => {
      isWanted = false;
    };
  }, [panel, nodeEditing, head?.commit, busy, l]);

  // `followRevision` does nothing while a revision is pinned or loading, so both are listed here
  // to try again once they clear. When its own save brings a new `layout`, the next run finds the
  // revisions equal and stops.
  useEffect(() => {
    if (host.active) followRevision(panel);
  }, [panel, host.active, snapshot, pinnedNode, pinnedLoading, layout]);

  const isPastShown = host.active && (pinnedNode !== undefined || isReadonly(state));
  // Depends on whether something past is shown, not on which: going from one old commit to another
  // neither ends nor repeats the registration.
  useEffect(() => {
    if (!isPastShown) return;
    persistView(panel, panel.now().layout);
    const end = showPast({ caseId: matterId, leave: () => historyAt(panel).catch(console.error) });
    return () => {
      end();
      persistView(panel, panel.now().layout);
    };
  }, [panel, matterId, isPastShown]);

  return { panel, state };
}

/** A pause in typing, after which the graph is searched. */
const pause = 120;
const pageSize = 100;

/** Keeps the drawn page in step with what is looked for, as long as somebody sees it. */
function useCanvasQuery(panel: GraphPanel, state: PanelState, active: boolean): void {
  const lastShape = useRef('');
  const { head, historical, queryOffset: offset } = state;
  const { filters, collapsed, expandedEvidenceNodeIds } = state.layout;
  // Taken out as strings, so that a new `head` object with the same commit doesn't start another
  // query.
  const [headCommit, commit] = [head?.commit, historical?.commit];

  useEffect(() => {
    // Without a head the last query is forgotten, so the first answer after the next load counts
    // as new and sets `initialFit`.
    if (headCommit === undefined) lastShape.current = '';
    if (!active || headCommit === undefined) return;
    let isWanted = true;
    const isCurrent = panel.guard('scope');
    const query = {
      ...(filters && { filters }),
      collapsed,
      ...(expandedEvidenceNodeIds && { expandedEvidenceNodeIds }),
      offset,
      limit: pageSize,
    };
    // Set before the pause, so the wait counts as loading too. A run that is replaced leaves it on
    // for its successor to clear.
    panel.set({ queryLoading: true });
    const take = (canvasSnapshot: CaseGraphSnapshot) => {
      if (!isWanted || !isCurrent()) return;
      // The head commit isn't part of the comparison. Going from offset 0 to 100 gives another
      // text and sets `initialFit`; a new head with the same query only replaces the cards.
      const asked = JSON.stringify([commit, query]);
      const isNew = asked !== lastShape.current;
      lastShape.current = asked;
      panel.set({ canvasSnapshot, queryLoading: false, ...(isNew && { initialFit: true }) });
      collapseFinished(panel);
    };
    const timer = setTimeout(() => {
      panel.legal.graphSnapshot(panel.matterId, commit, undefined, query).then(take, (failure: unknown) => {
        if (isWanted && isCurrent()) panel.set({ queryLoading: false, error: errorMessage(failure) });
      });
    }, pause);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [panel, active, headCommit, commit, filters, collapsed, expandedEvidenceNodeIds, offset]);
}

/** At the first look at a case its stages that need no attention are folded. Afterwards only the lawyer folds them. */
function collapseFinished(panel: GraphPanel): void {
  const { layout, canvasSnapshot } = panel.now();
  if (layout.collapseInitialized || !canvasSnapshot?.query) return;
  // A stage of four finished tasks with no review pending is folded, and so is one whose tasks are
  // all planned. One active or blocked task keeps it open, as does having no tasks at all.
  const collapsed = Object.entries(canvasSnapshot.query.stages).flatMap(([id, { total, statuses, reviewPending }]) =>
    total > 0 && !statuses.active && !statuses.blocked && reviewPending === 0 ? [id] : [],
  );
  // The flag is saved even when no stage was folded, so this happens once for a layout.
  persistView(panel, { ...layout, collapsed, collapseInitialized: true });
}

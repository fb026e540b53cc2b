import type { CaseGraphFilters, CaseGraphLayout } from '../../common/graph-records.ts';
import type { GraphPanel } from './panel.ts';
import { errorMessage } from './vocabulary.ts';

export function showLayout(panel: GraphPanel, layout: CaseGraphLayout): void {
  panel.set({ layout });
}

/** Shows the layout and saves it. One save runs at a time; of those that wait only the newest is sent. */
export function persistView(panel: GraphPanel, layout: CaseGraphLayout): void {
  showLayout(panel, layout);
  panel.saves.waiting = layout;
  if (!panel.saves.isRunning) saveWaiting(panel);
}

function saveWaiting(panel: GraphPanel): void {
  const { saves, legal, matterId } = panel;
  const { waiting } = saves;
  saves.isRunning = waiting !== undefined;
  if (!waiting) return;
  saves.waiting = undefined;
  const isCurrent = panel.guard('scope');
  const goOn = () => saveWaiting(panel);
  // The agent only reads while the past is in view, not while it waits behind another tab.
  const isPast = waiting.selectedReadonly && panel.host.active;
  const layout = waiting.selectedReadonly === undefined ? waiting : { ...waiting, selectedReadonly: isPast === true };
  const { positions } = waiting;
  // Another window of the case may have moved the other cards meanwhile.
  const moved = Object.keys(positions).filter((id) => positions[id] !== saves.stored[id]);
  legal.graphSaveLayout(matterId, layout, moved, panel.host.active ? panel.selection : undefined).then(
    () => {
      if (isCurrent()) saves.stored = positions;
      goOn();
    },
    (failure: unknown) => {
      if (isCurrent()) panel.set({ error: errorMessage(failure) });
      goOn();
    },
  );
}

/** For what the canvas reports by itself: a hidden one has nothing to say. */
export function saveLayout(panel: GraphPanel, layout: CaseGraphLayout): void {
  if (panel.host.active) persistView(panel, layout);
}

/** Another selection of cards: from its first page, and all in view. */
function showFromStart(panel: GraphPanel, changes: Partial<CaseGraphLayout>): void {
  panel.set({ queryOffset: 0, initialFit: true });
  persistView(panel, { ...panel.now().layout, ...changes });
}

export function toggleCollapsed(panel: GraphPanel, stageId: string): void {
  const { collapsed } = panel.now().layout;
  setCollapsed(panel, toggled(collapsed, stageId));
}

export function setCollapsed(panel: GraphPanel, collapsed: readonly string[]): void {
  showFromStart(panel, { collapsed, collapseInitialized: true });
}

export function updateFilters(panel: GraphPanel, filters: CaseGraphFilters): void {
  showFromStart(panel, { filters });
}

export function toggled(ids: readonly string[], id: string): string[] {
  return ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id];
}

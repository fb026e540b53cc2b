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
  legal.graphSaveLayout(matterId, layout).then(goOn, (failure: unknown) => {
    if (isCurrent()) panel.set({ error: errorMessage(failure) });
    goOn();
  });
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

type Positions = CaseGraphLayout['positions'];

/** Below what the main process takes, with room for everything else that a layout holds. */
const maxPositionsLength = 400_000;

/** Adds places of cards, in whole pixels. When they become too many, those stored first are forgotten. */
export function withPositions(layout: CaseGraphLayout, added: Positions): CaseGraphLayout {
  const rounded = Object.entries(added).map(([id, { x, y }]) => [id, { x: Math.round(x), y: Math.round(y) }] as const);
  // What is stored again is the newest.
  const entries = [...Object.entries(layout.positions).filter(([id]) => !Object.hasOwn(added, id)), ...rounded];
  let length = 0;
  let first = entries.length;
  while (first > 0) {
    length += JSON.stringify(entries[first - 1]).length;
    if (length > maxPositionsLength) break;
    first--;
  }
  return { ...layout, positions: Object.fromEntries(entries.slice(first)) };
}

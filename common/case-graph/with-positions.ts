import type { CaseGraphLayout } from '../graph-records.ts';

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

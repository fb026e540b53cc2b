import { ROW_GAP_PX } from './display.ts';
import type { DisplayTimelineItem } from './display-items.ts';
import type { RowHeights } from './row-heights.ts';

export interface RowLayout {
  heights: readonly number[];
  /** Each row's distance from the top of the list. */
  offsets: readonly number[];
  totalHeight: number;
}

export function layOutRows(items: readonly DisplayTimelineItem[], rowHeights: RowHeights): RowLayout {
  const heights = items.map((item) => rowHeights.of(item));
  const offsets: number[] = [];
  let next = 0;
  for (const height of heights) {
    offsets.push(next);
    next += height + ROW_GAP_PX;
  }
  return { heights, offsets, totalHeight: Math.max(0, next - ROW_GAP_PX) };
}

/** The first row that reaches down to the target. */
export function findStartIndex(offsets: readonly number[], heights: readonly number[], targetOffset: number): number {
  const index = firstIndex(offsets.length, (row) => offsets[row]! + heights[row]! >= targetOffset);
  return Math.max(0, Math.min(index, offsets.length - 1));
}

/** The end of the rows to draw: one more than those that begin at or above the target. */
export function findEndIndex(offsets: readonly number[], targetOffset: number): number {
  return Math.min(offsets.length, firstIndex(offsets.length, (row) => offsets[row]! > targetOffset) + 1);
}

/** The first of `count` places for which the test holds, when it holds for all that follow; `count` when for none. */
export function firstIndex(count: number, test: (index: number) => boolean): number {
  let low = 0;
  let high = count - 1;
  while (low <= high) {
    const middle = Math.floor((low + high) / 2);
    if (test(middle)) high = middle - 1;
    else low = middle + 1;
  }
  return low;
}

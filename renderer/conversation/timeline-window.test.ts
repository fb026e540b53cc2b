/*
 * Checks the arithmetic of the virtualised list: which rows an offset picks, and how high an
 * unmeasured message is guessed to be.
 */
import { expect, test } from 'vitest';
import { estimateTimelineItemHeight } from './row-heights.ts';
import { findEndIndex, findStartIndex } from './timeline-window.ts';

test('the window takes every row that touches it, and one more at its end', () => {
  // Row 0 reaches from 0 to 100, so 100 still touches it and 101 picks row 1.
  expect([100, 101].map((target) => findStartIndex([0, 114], [100, 50], target))).toEqual([0, 1]);
  expect([113, 114, 999].map((target) => findEndIndex([0, 114, 178], target))).toEqual([2, 3, 3]);
  expect([findStartIndex([], [], 5), findEndIndex([], 5)]).toEqual([0, 0]);
  expect(findStartIndex([0, 114], [100, 50], 5000)).toBe(1);
});

// Each further 90 characters begun add 20 px: 991 make 12 lines, 68 + 11 × 20 = 288, and 50,000
// get no more.
test.each([
  [0, 68],
  [90, 68],
  [91, 88],
  [990, 268],
  [991, 288],
  [50_000, 288],
])('a message of %d characters is expected to take %d px', (length, height) => {
  const message = { kind: 'message', role: 'user', id: 'm', createdAt: '', text: 'x'.repeat(length) } as const;
  expect(estimateTimelineItemHeight(message)).toBe(height);
});

/*
 * Checks with five placements that `placeBeside` shifts, shrinks or turns back, so that the new
 * window stays on its screen.
 */
import { expect, test } from 'vitest';
import { placeBeside } from './place-beside.ts';

const laptop = { x: 0, y: 24, width: 1366, height: 744 };
const second = { x: -1920, y: 0, width: 1920, height: 1040 };

// In the corner 806 + 32 would need 838, but 1366 - 560 allows only 806, the start itself, so x
// steps back to 774.
test.each([
  ['with room', [100, 100, 800, 600], laptop, [132, 132, 800, 600]],
  ['filling the screen', [0, 24, 1366, 744], laptop, [32, 56, 1334, 712]],
  ['larger than the screen', [-7, 24, 1480, 980], laptop, [25, 56, 1341, 712]],
  ['at the lower right corner, as small as can be', [806, 168, 560, 600], laptop, [774, 136, 560, 600]],
  ['on a screen to the left', [-1900, 10, 1000, 700], second, [-1868, 42, 1000, 700]],
])('a further window is seen whole, beside one %s', (_, [x = 0, y = 0, width = 0, height = 0], screen, expected) => {
  const place = placeBeside({ x, y, width, height, isMaximized: true }, screen, { minWidth: 560, minHeight: 600 });
  expect([place.x, place.y, place.width, place.height, place.isMaximized]).toEqual([...expected, false]);
});

import type { WindowOptions, WindowPlace } from './types.ts';

/** So far a further window lies from the one it was opened from: exactly over it, nothing would seem to have happened. */
const STEP = 32;

export interface Screen {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Where another window of the same size can be seen whole. It gets smaller before it covers the first one. */
export function placeBeside(
  { x, y, width, height }: WindowPlace,
  screen: Screen,
  { minWidth, minHeight }: Pick<WindowOptions, 'minWidth' | 'minHeight'>,
): WindowPlace {
  const [left, wide] = stepAlong(x, width, minWidth, screen.x, screen.x + screen.width);
  const [top, high] = stepAlong(y, height, minHeight, screen.y, screen.y + screen.height);
  return { x: left, y: top, width: wide, height: high, isMaximized: false };
}

function stepAlong(start: number, length: number, least: number, from: number, to: number): [number, number] {
  const wanted = Math.max(start + STEP, from);
  const shortened = Math.min(length, Math.max(to - wanted, least));
  const place = Math.max(Math.min(wanted, to - shortened), from);
  // In the corner there is room on the other side only.
  return [place === start ? Math.max(start - STEP, from) : place, shortened];
}

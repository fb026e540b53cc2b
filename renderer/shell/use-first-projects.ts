import { startTransition, useEffect, useState } from 'react';

/**
 * Which projects of a long list are drawn. A new window waits only for those that it may show: from the top, and around
 * the selected one, to which it scrolls. The others follow as soon as there is time.
 */
export function useFirstProjects(heights: readonly number[], selected: number): (index: number) => boolean {
  const [areAllDrawn, setAllDrawn] = useState(false);
  useEffect(() => {
    const idle = requestIdleCallback(() => startTransition(() => setAllDrawn(true)), { timeout: 1000 });
    return () => cancelIdleCallback(idle);
  }, []);
  if (areAllDrawn) return () => true;
  const tops: number[] = [];
  heights.reduce((top, height, index) => (tops[index] = top) + height, 0);
  const near = (place: number) => (index: number) => Math.abs((tops[index] ?? 0) - place) < window.innerHeight;
  const [isNearTop, isNearSelected] = [near(0), near(tops[selected] ?? 0)];
  return (index) => isNearTop(index) || isNearSelected(index);
}

import { startTransition, useEffect, useState } from 'react';

/**
 * Which projects of a long list are drawn. A new window waits only for those that it may show: from the top, and around
 * the selected one, to which it scrolls. The others follow from there, some screens at a time, whenever there is time.
 */
export function useFirstProjects(heights: readonly number[], selected: number): (index: number) => boolean {
  const [reach, setReach] = useState(window.innerHeight);
  const tops: number[] = [];
  const total = heights.reduce((top, height, index) => (tops[index] = top) + height, 0);
  const areAllDrawn = reach >= total;
  useEffect(() => {
    if (areAllDrawn) return undefined;
    const idle = requestIdleCallback(() => startTransition(() => setReach(reach + 5 * window.innerHeight)), {
      timeout: 1000,
    });
    return () => cancelIdleCallback(idle);
  }, [reach, areAllDrawn]);
  const isNear = (index: number, place: number) => Math.abs((tops[index] ?? 0) - place) < reach;
  return (index) => areAllDrawn || isNear(index, 0) || isNear(index, tops[selected] ?? 0);
}

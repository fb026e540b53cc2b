import { startTransition, useEffect, useState } from 'react';

/**
 * Which projects of a long list are drawn. A new window waits only for those that it may show: from the top, and around
 * the selected one, to which it scrolls. The others follow from there, some screens at a time, whenever there is time:
 * their names, for the threads wait until one scrolls there (`threads-to-come.tsx`).
 */
export function useFirstProjects(heights: readonly number[], selected: number) {
  const [reach, setReach] = useState(window.innerHeight);
  const [first] = useState(selected);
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
  const isWithin = (distance: number, index: number, shown: number) =>
    [0, tops[shown] ?? 0].some((place) => Math.abs((tops[index] ?? 0) - place) < distance);
  return {
    isDrawn: (index: number): boolean => areAllDrawn || isWithin(reach, index, selected),
    /** The list may show it when it is drawn first. The End key leads to the last. */
    isInView: (index: number): boolean => isWithin(window.innerHeight, index, first) || index === heights.length - 1,
  };
}

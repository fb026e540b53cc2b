import { startTransition, useEffect, useState } from 'react';

/** About as many as fill a tall window. */
const STEP = 50;

/**
 * How many items of a long list are drawn by now. What is seen first comes at once, the others follow whenever there is
 * time. For items of which nobody knows how tall they are; others are better drawn by `RowsInView`.
 */
export function useBitByBit(count: number): number {
  const [drawn, setDrawn] = useState(STEP);
  const areAllDrawn = drawn >= count;
  useEffect(() => {
    if (areAllDrawn) return undefined;
    const idle = requestIdleCallback(() => startTransition(() => setDrawn(drawn + STEP)), { timeout: 1000 });
    return () => cancelIdleCallback(idle);
  }, [drawn, areAllDrawn]);
  return drawn;
}

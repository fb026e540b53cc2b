import { availableParallelism, loadavg } from 'node:os';

/** How long something may take now that takes so many milliseconds on a quiet machine. */
export const onThisMachine = (milliseconds: number): number =>
  milliseconds * Math.max(1, (2 * loadavg()[0]!) / availableParallelism());

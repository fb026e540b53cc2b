import { availableParallelism, loadavg } from 'node:os';

/**
 * How long something may take now that takes so many milliseconds on a quiet machine. The load is that of the last minute,
 * and a run of all tests makes a quiet machine busy within a second.
 */
export const onThisMachine = (milliseconds: number): number =>
  milliseconds * Math.max(4, (2 * loadavg()[0]!) / availableParallelism());

import { compareStarts } from './compare-starts.ts';
import { memoryOf } from './process-memory.ts';

/** What all processes hold after the start, against an empty application window. Linux alone can tell. */
export const measure = () => compareStarts('memory-ratio', async ({ pid }) => memoryOf(pid));

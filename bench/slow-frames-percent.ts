import { lateFramesOfAnswer } from './late-frames.ts';

/**
 * How many more frames come late while an answer arrives in a thread of 3,000 rows than in a page that only appends
 * the same text.
 */
export async function measure(): Promise<number> {
  return lateFramesOfAnswer('slow-frames-percent', {});
}

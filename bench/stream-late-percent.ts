import { lateFramesOfAnswer } from './late-frames.ts';

/** The same as `slow-frames-percent` in a short thread, with 200 projects and 2,000 threads in the list. */
export async function measure(): Promise<number> {
  return lateFramesOfAnswer('stream-late-percent', { rows: 40, projects: 200 });
}

import { graphViewTimes } from './large-graph.ts';

/** How many more frames come late while 200 cards with 1,000 lines are dragged about than on an empty canvas. */
export async function measure(): Promise<number> {
  return (await graphViewTimes()).slowFrames;
}

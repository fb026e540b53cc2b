import { graphViewTimes } from './large-graph.ts';

/** From the last key in the graph's search field to the painted result, among 2,000 nodes. */
export async function measure(): Promise<number> {
  return (await graphViewTimes()).filter;
}

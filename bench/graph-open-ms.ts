import { graphViewTimes } from './large-graph.ts';

/** From the press on the tab to the painted cards of a case with 2,000 nodes, opened once before. */
export async function measure(): Promise<number> {
  return (await graphViewTimes()).open;
}

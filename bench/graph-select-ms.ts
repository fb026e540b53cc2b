import { graphViewTimes } from './large-graph.ts';

/** From the press on a card to its details, before any answer. */
export async function measure(): Promise<number> {
  return (await graphViewTimes()).select;
}

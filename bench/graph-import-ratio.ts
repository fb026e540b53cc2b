import { graphImportTimes } from './case-import.ts';

/** Importing 200 documents (1 GB) into a case of the case graph, against one without a graph. */
export async function measure(): Promise<number> {
  const { plain, withGraph } = await graphImportTimes();
  console.error(`graph-import-ratio: ${withGraph.toFixed(0)} ms against ${plain.toFixed(0)} ms`);
  return withGraph / plain;
}

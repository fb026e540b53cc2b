import { graphTimes } from './graph-case.ts';

/** Adding a fact to a case with 10,000 nodes, against a plain flushed write of the same record. */
export async function measure(): Promise<number> {
  const { save, plainSave } = await graphTimes();
  console.error(`graph-save-ratio: ${save.toFixed(1)} ms against ${plainSave.toFixed(1)} ms`);
  return save / plainSave;
}

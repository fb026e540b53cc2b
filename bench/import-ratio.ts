import { importTimes } from './case-import.ts';

/** Importing 200 documents (1 GB) into a case, against copying, hashing and reading them with plain tools. */
export async function measure(): Promise<number> {
  const { plain, first } = await importTimes();
  console.error(`import-ratio: ${first.toFixed(0)} ms against ${plain.toFixed(0)} ms`);
  return first / plain;
}

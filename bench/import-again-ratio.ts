import { importTimes } from './case-import.ts';

/** Looking through a case folder in which nothing changed, against copying, hashing and reading its files. */
export async function measure(): Promise<number> {
  const { plain, again } = await importTimes();
  console.error(`import-again-ratio: ${again.toFixed(0)} ms against ${plain.toFixed(0)} ms`);
  return again / plain;
}

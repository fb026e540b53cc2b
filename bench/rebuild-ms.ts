import { medianMs, startLargeStore } from './large-store.ts';

/** A small action with the state built anew and saved after it; 200 projects, 2,000 threads, 5,000 rows. */
export async function measure(): Promise<number> {
  const { store, short, end } = await startLargeStore();
  const median = await medianMs(30, (run) => store.renameSession(short, `Title ${run}`));
  await end();
  return median;
}

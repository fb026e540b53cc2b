import { medianMs, startLargeStore } from './large-store.ts';
import { renameSession } from '../main/threads/sessions.ts';

/** A small action with the state built anew and saved after it; 200 projects, 2,000 threads, 5,000 rows. */
export async function measure(): Promise<number> {
  const { store, short, end } = await startLargeStore();
  const median = await medianMs(30, (run) => renameSession(store, short, `Title ${run}`));
  await end();
  return median;
}

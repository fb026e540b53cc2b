import { medianMs, startLargeStore } from './large-store.ts';
import { selectSession } from '../main/threads/sessions.ts';

/** From a click on a loaded thread of 5,000 rows to the answer, with 200 projects and 2,000 threads. */
export async function measure(): Promise<number> {
  const { store, long, short, end } = await startLargeStore();
  const both = await medianMs(30, async () => {
    await selectSession(store, short);
    await selectSession(store, long);
  });
  await end();
  return both / 2;
}

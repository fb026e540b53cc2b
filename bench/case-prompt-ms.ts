import { openCaseThread } from './case-thread.ts';
import { medianMs } from './large-store.ts';

/** What a case of 100,000 passages adds between the sent message and the model's request, its folder being as it was. */
export async function measure(): Promise<number> {
  const { beginTurn, end } = await openCaseThread();
  await beginTurn();
  const median = await medianMs(10, beginTurn);
  await end();
  return median;
}

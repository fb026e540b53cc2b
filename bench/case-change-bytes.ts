import { openCaseThread } from './case-thread.ts';

/** What a window is sent when one word of a case of 27 MB has changed. */
export async function measure(): Promise<number> {
  const { bridge, large, sent, end } = await openCaseThread();
  const { store, snapshot, publish } = await bridge.forPath(large.folder);
  const before = sent.length;
  publish(await store.mutate(snapshot.id, (matter) => (matter.position = 'Defendant')));
  const bytes = sent.slice(before).reduce((sum, { message }) => sum + Buffer.byteLength(message), 0);
  await end();
  return bytes;
}

import type { ProjectCaseContext } from '../main/case/owners/owner-context.ts';
import { promptWithCase } from '../main/case/conversation/system-prompt.ts';
import { openLargeCase } from './large-case.ts';

/** What a case of 500 files adds to the system prompt when each of them has been saved twenty times. */
export async function measure(): Promise<number> {
  const { id, store, end } = await openLargeCase();
  const matter = await store.get(id);
  const documents = matter.documents.flatMap((document) =>
    Array.from({ length: 20 }, (_, index) => (index === 0 ? document : { ...document, id: `${document.id}-${index}` })),
  );
  const snapshot = { ...matter, documents };
  const bytes = Buffer.byteLength(promptWithCase('', { snapshot } as ProjectCaseContext, undefined));
  await end();
  return bytes;
}

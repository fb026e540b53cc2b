import type { Anchor, DocumentRecord } from '../../../common/case.ts';
import { parseOutcome } from './case-documents.ts';
import type { CaseRecords } from './case-records.ts';
import { parseDocument } from '../documents/parse-document.ts';

/** To be raised when more is told of a passage than before: then the papers of every case are read again, once. */
export const reader = 1;

/**
 * Word files that an earlier reader has read get what this one tells of their passages, such as the numbers of clauses.
 * A file of whose text this reader makes other passages stays as it is: every citation would open another place.
 */
export async function readAgain(store: CaseRecords, id: string): Promise<void> {
  const matter = await store.get(id);
  if ((matter.reader ?? 0) >= reader) return;
  const fresh = new Map<string, readonly Anchor[]>();
  const read = async (document: DocumentRecord) => {
    const { anchors } = await parseOutcome(() => parseDocument(store.originalPath(id, document), document.id));
    const isSame = ({ text }: Anchor, index: number) => text === document.anchors[index]?.text;
    if (anchors.length === document.anchors.length && anchors.every(isSame)) fresh.set(document.id, anchors);
  };
  await Promise.all(matter.documents.filter(({ format, status }) => format === 'docx' && status === 'ready').map(read));
  await store.mutate(id, (matter) => {
    for (const document of matter.documents) document.anchors = fresh.get(document.id) ?? document.anchors;
    matter.reader = reader;
  });
}

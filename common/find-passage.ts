import type { Anchor, DocumentRecord, Matter } from './case.ts';

export interface FoundPassage {
  document: DocumentRecord;
  anchor: Anchor;
}

/** The passage with this id, in whatever version. Its id begins with its document's, so only that one is looked through. */
export function findPassage(matter: Matter, id: string): FoundPassage | undefined {
  const documentId = id.slice(0, id.lastIndexOf('-'));
  const document = matter.documents.find((document) => document.id === documentId);
  const anchor = document?.anchors.find((anchor) => anchor.id === id);
  return document && anchor && { document, anchor };
}

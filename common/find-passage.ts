import type { Anchor, DocumentRecord, Matter } from './case.ts';
import { nameInCase } from './name-in-case.ts';

export interface FoundPassage {
  document: DocumentRecord;
  anchor: Anchor;
  /** Of its file today, under which it is looked for. The document keeps the one that it came with. */
  name: string;
}

/**
 * Agents mix up a file's id and a version's: `<file>-1` means the first passage of the file's current version. What is kept
 * names the version, or it would mean other words once the file has changed. Where an id stands alone, some write it in the
 * brackets of a citation.
 */
export function passageMeantBy({ documents, files = [] }: Matter, written: string): string {
  const id = written.replace(/^\[\[|\]\]$/g, '');
  const end = id.lastIndexOf('-');
  const named = id.slice(0, end);
  const file = documents.some((document) => document.id === named) ? undefined : files.find(({ id }) => id === named);
  return file ? `${file.currentVersionId}${id.slice(end)}` : id;
}

/** The passage with this id, in whatever version. Its id begins with its document's, so only that one is looked through. */
export function findPassage(
  { documents, files = [] }: Pick<Matter, 'documents' | 'files'>,
  id: string,
): FoundPassage | undefined {
  const documentId = id.slice(0, id.lastIndexOf('-'));
  const document = documents.find((document) => document.id === documentId);
  const anchor = document?.anchors.find((anchor) => anchor.id === id);
  if (!document || !anchor) return undefined;
  const file = files.find(({ versions }) => versions.some((version) => version.documentId === documentId));
  return { document, anchor, name: file ? nameInCase(files, file) : document.name };
}

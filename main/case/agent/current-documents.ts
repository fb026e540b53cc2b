import {
  currentVersion,
  type CaseFile,
  type CaseFileRole,
  type DocumentRecord,
  type MaterialCategory,
  type Matter,
} from '../../../common/case.ts';

export interface CurrentDocument {
  document: DocumentRecord;
  /** Absent where a case has no registered files yet. */
  file?: CaseFile;
  /** The file's name today; the document keeps the one it came with. */
  name: string;
  /** What the lawyer uses it for. A result of the agent's own work is none of a case's materials, so it bears its role. */
  category: MaterialCategory | Exclude<CaseFileRole, 'material'>;
  /** The names of other files that hold exactly the same: one paper is one piece of evidence. */
  copies: readonly string[];
}

/**
 * The documents that a case consists of now: the current version of each file, those that can't be read included. Left out
 * are older versions, those that wait beside somebody's own change, and what was taken out of the folder: it may have been
 * another client's. The materials come first, and what was written in the case last. Their order is that of the files,
 * which no edit changes.
 */
export function currentDocuments({ documents, files = [] }: Matter): CurrentDocument[] {
  if (files.length === 0) return documents.map((document) => described(document));
  const byId = new Map(documents.map((document) => [document.id, document]));
  const papers = new Map<string, CurrentDocument>();
  const written: CurrentDocument[] = [];
  for (const file of files) {
    const document = byId.get(currentVersion(file)?.documentId ?? '');
    if (!document || file.missing) continue;
    const paper = described(document, file);
    if (file.role !== 'material') {
      written.push(paper);
      continue;
    }
    const key = `${document.hash} ${document.format} ${paper.category}`;
    const other = papers.get(key);
    papers.set(key, other ? together(other, paper) : paper);
  }
  return [...papers.values(), ...written];
}

/** "Invoice.pdf" rather than "Invoice (1).pdf". */
function together(one: CurrentDocument, other: CurrentDocument): CurrentDocument {
  const [kept, copy] = other.name.length < one.name.length ? [other, one] : [one, other];
  return { ...kept, copies: [...one.copies, ...other.copies, copy.name] };
}

function described(document: DocumentRecord, file?: CaseFile): CurrentDocument {
  const category = file && file.role !== 'material' ? file.role : (document.category ?? 'evidence');
  return { document, ...(file && { file }), name: file?.name ?? document.name, category, copies: [] };
}

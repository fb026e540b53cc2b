import type { CaseFileRole, DocumentRecord, MaterialCategory, Matter } from '../../../common/case.ts';

export interface CurrentDocument {
  document: DocumentRecord;
  /** The file's name today; the document keeps the one it came with. */
  name: string;
  /** What the lawyer uses it for. A result of the agent's own work is none of a case's materials, so it bears its role. */
  category: MaterialCategory | Exclude<CaseFileRole, 'material'>;
}

/**
 * The documents that a case consists of now: the current version of each file, those that can't be read included. Older
 * versions and those that wait beside somebody's own change are left out.
 */
export function currentDocuments({ documents, files = [] }: Matter): CurrentDocument[] {
  if (files.length === 0) return documents.map((document) => described(document));
  const byVersion = new Map(files.map((file) => [file.currentVersionId, file]));
  return documents.flatMap((document) => {
    const file = byVersion.get(document.id);
    return file ? [described(document, file)] : [];
  });
}

function described(document: DocumentRecord, file?: { name: string; role: CaseFileRole }): CurrentDocument {
  const category = file && file.role !== 'material' ? file.role : (document.category ?? 'evidence');
  return { document, name: file?.name ?? document.name, category };
}

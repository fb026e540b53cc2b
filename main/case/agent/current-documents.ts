import { nameOfTitle } from '../record/file-identity.ts';
import { nameInCase } from '../../../common/name-in-case.ts';
import { tellsMore } from '../../../common/spare-copies.ts';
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
export function currentDocuments(matter: Matter): CurrentDocument[] {
  const { documents, files = [] } = matter;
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
    papers.set(key, other ? together(other, paper, files) : paper);
  }
  return [...papers.values(), ...withPrints(matter, written)];
}

/**
 * What the lawyer printed of a result into the case's folder says nothing else, and has all quotations in its text: half of
 * what a search finds would come from there.
 */
function withPrints({ name, artifacts }: Matter, written: readonly CurrentDocument[]): CurrentDocument[] {
  const results = new Map(artifacts.map(({ title, fileId }) => [nameOfTitle(`${name}-${title}`), fileId]));
  const resultOf = ({ file, name }: CurrentDocument) => {
    const version = file && currentVersion(file);
    const isPrint = version?.origin === 'agent' && !version.artifactId;
    const result = isPrint ? results.get(name.replace(/\.\w+$/, '')) : undefined;
    // Somebody may have called the result itself so.
    return result && result !== file?.id ? written.find((paper) => paper.file?.id === result) : undefined;
  };
  const prints = written.map((paper) => ({ print: paper, result: resultOf(paper) }));
  return prints.flatMap(({ print: paper, result }) => {
    const copies = prints.flatMap(({ print, result }) => (result === paper ? print.name : []));
    return result ? [] : { ...paper, copies };
  });
}

function together(one: CurrentDocument, other: CurrentDocument, files: readonly CaseFile[]): CurrentDocument {
  const [kept, copy] = tellsMore(other.name, one.name) ? [other, one] : [one, other];
  return { ...kept, copies: [...one.copies, ...other.copies, nameInCase(files, copy.file!)] };
}

function described(document: DocumentRecord, file?: CaseFile): CurrentDocument {
  const category = file && file.role !== 'material' ? file.role : (document.category ?? 'evidence');
  return { document, ...(file && { file }), name: file?.name ?? document.name, category, copies: [] };
}

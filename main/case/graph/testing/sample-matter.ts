/*
 * Makes the records of a small rent case in memory, without a store or a folder. Ids are derived
 * from one another: a document's id gives the ids of its passages and is the id of its version,
 * and a file points at its versions. The dates are fixed, so repeated runs give equal records. The
 * finished matter can also be turned into a graph state by seeding.
 */
import type { Anchor, CaseFile, DocumentRecord, FileVersion, Matter } from '../../../../common/case.ts';
import type { CaseGraphState } from '../../../../common/graph-records.ts';
import { by, importer } from '../../../../common/case-graph/testing/sample-graph.ts';
import { seedFromMatter } from '../from-record/seed-from-matter.ts';

/** A document with the given passages. Its id is the id of the version that holds it. */
export function documentOf(id: string, ...texts: string[]): DocumentRecord {
  // Counting starts at 1: `documentOf('contract-v1', a, b)` gives the passages `contract-v1-1` and
  // `contract-v1-2`.
  const anchors = texts.map((text, index): Anchor => ({
    id: `${id}-${index + 1}`,
    documentId: id,
    ordinal: index + 1,
    text,
    label: `第${index + 1}段`,
  }));
  const importedAt = '2026-01-05T08:00:00.000Z';
  return {
    id,
    name: `${id}.txt`,
    hash: `hash of ${texts.join()}`,
    format: 'txt',
    status: 'ready',
    importedAt,
    anchors,
  };
}

/**
 * `changes` is spread last and so wins over the values taken from the document, its id included.
 */
export function versionOf(document: DocumentRecord, changes: Partial<FileVersion> = {}): FileVersion {
  const { id, hash, importedAt } = document;
  return { id, documentId: id, hash, createdAt: importedAt, origin: 'received', ...changes };
}

/**
 * The last version counts as the current one, so pass them oldest first; an empty list throws.
 */
export function fileOf(id: string, versions: FileVersion[], changes: Partial<CaseFile> = {}): CaseFile {
  const name = `${id}.txt`;
  const place = { name, relativePath: `材料/${name}`, role: 'material' as const };
  return { id, ...place, currentVersionId: versions.at(-1)!.id, versions, ...changes };
}

/** A case about a rent: one contract with two passages, a fact that cites the first, and nothing else. */
export function sampleMatter(changes: Partial<Matter> = {}): Matter {
  // The fact below cites `contract-v1-1` by its literal id. `changes` replaces whole lists, so a
  // test that swaps `documents` usually has to give matching `files` and `facts` too.
  const contract = documentOf('contract-v1', '月租金五千元', '押金一万元');
  return {
    schemaVersion: 1,
    id: 'rent',
    name: '张某诉王某',
    position: '原告',
    objective: '收回租金',
    synthetic: false,
    revision: 3,
    createdAt: '2026-01-01T08:00:00.000Z',
    updatedAt: '2026-01-05T08:00:00.000Z',
    documents: [contract],
    files: [fileOf('contract', [versionOf(contract)])],
    facts: [{ id: 'rent-is-5000', text: '月租金为五千元', kind: 'record', sources: ['contract-v1-1'], history: [] }],
    artifacts: [],
    runs: [],
    ...changes,
  };
}

export const seeded = (changes: Partial<Matter> = {}): CaseGraphState =>
  seedFromMatter(sampleMatter(changes), by(importer));

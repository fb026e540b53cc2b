/*
 * Builds small case records and graphs for tests, with fixed dates and readable ids. Documents,
 * versions and files are put together into a sample record, which is seeded into a graph; the
 * builders for nodes and relations then give the changes to apply to it. Contexts made here share
 * one id counter.
 */
import type { Actor, Anchor, CaseFile, DocumentRecord, FileVersion, Matter } from '../../../../../common/case.ts';
import type {
  CaseGraphChange,
  CaseGraphState,
  GraphNodeKind,
  NodeData,
  NodeRevision,
} from '../../../../../common/graph-records.ts';
import { applyChangeSet } from '../apply-change-set.ts';
import { currentNode } from '../current-node.ts';
import { seedFromMatter } from '../seed-from-matter.ts';
import type { TrustedContext } from '../trusted-context.ts';

/**
 * All three actors share one account and differ in kind and id. Changes are made as the lawyer
 * unless another actor is passed.
 */
export const lawyer: Actor = { kind: 'human', id: '李律师', accountId: 'local' };
export const agent: Actor = { kind: 'agent', id: 'thread-1', accountId: 'local', sessionId: 'thread-1' };
export const importer: Actor = { kind: 'system', id: 'case-service', accountId: 'local' };

/**
 * It counts on across all contexts, so two of them don't draw the same id. Which number comes next
 * depends on what ran before, so a test shouldn't expect a particular one.
 */
let drawn = 0;

export function by(actor: Actor, at = '2026-03-02T08:00:00.000Z'): TrustedContext {
  return { actor, at, id: () => `fresh-${(drawn += 1)}` };
}

/** A document with the given passages. Its id is the id of the version that holds it. */
export function documentOf(id: string, ...texts: string[]): DocumentRecord {
  // Ordinals start at 1: the second text of contract-v1 becomes passage contract-v1-2.
  const anchors = texts.map((text, index): Anchor => ({
    id: `${id}-${index + 1}`,
    documentId: id,
    ordinal: index + 1,
    text,
    label: `第${index + 1}段`,
  }));
  const importedAt = '2026-01-05T08:00:00.000Z';
  // The hash is readable text made from the passages, not a digest of bytes, so equal texts give
  // equal hashes whatever the id.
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

export function versionOf(document: DocumentRecord, changes: Partial<FileVersion> = {}): FileVersion {
  const { id, hash, importedAt } = document;
  return { id, documentId: id, hash, createdAt: importedAt, origin: 'received', ...changes };
}

/**
 * The last version becomes the current one, so the list mustn't be empty, even if the changes name
 * a current version. A name given in the changes doesn't alter relativePath.
 */
export function fileOf(id: string, versions: FileVersion[], changes: Partial<CaseFile> = {}): CaseFile {
  const name = `${id}.txt`;
  const place = { name, relativePath: `材料/${name}`, role: 'material' as const };
  return { id, ...place, currentVersionId: versions.at(-1)!.id, versions, ...changes };
}

/** A case about a rent: one contract with two passages, a fact that cites the first, and nothing else. */
export function sampleMatter(changes: Partial<Matter> = {}): Matter {
  const contract = documentOf('contract-v1', '月租金五千元', '押金一万元');
  // The changes replace whole fields. Other documents without other facts leave the fact citing
  // contract-v1-1, a passage that is then gone.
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

export function change(state: CaseGraphState, changes: readonly CaseGraphChange[], actor = lawyer): CaseGraphState {
  // The expected commit is read from the state itself, so a conflict with an outdated commit can't
  // be staged through this helper.
  return applyChangeSet(state, { expectedCaseCommit: state.currentCommit, reason: '整理', changes }, by(actor));
}

export function node(id: string, kind: GraphNodeKind, more: Partial<NodeData> & { parentId?: string } = {}) {
  // The parent belongs beside the data, not in it: node('f1', 'fact', { parentId: 't1' }) gives
  // parentId t1 and data with title f1 and origin record. A title or origin in the argument wins
  // over these defaults.
  const { parentId, ...data } = more;
  const title = { title: id, ...(kind === 'fact' && { origin: 'record' as const }) };
  return { op: 'createNode', id, kind, data: { ...title, ...data }, ...(parentId && { parentId }) } as const;
}

export function relation(
  kind: 'contains' | 'dependsOn' | 'cites' | 'supports' | 'relatedTo',
  from: string,
  to: string,
) {
  // The id follows from the ends and the kind, as in f1-cites-s1, so the same relation built twice
  // has the same id.
  return { op: 'createRelation', id: `${from}-${kind}-${to}`, kind, from, to } as const;
}

export const headOf = (state: CaseGraphState, id: string): NodeRevision => currentNode(state, id).revision;

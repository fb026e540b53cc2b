import {
  type CaseGraphNode,
  type CaseGraphSnapshot,
  type CaseGraphState,
  type NodeData,
  type NodeRevision,
  provenanceKinds,
} from '../graph-records.ts';
import type { ArtifactRecord, FileVersion } from '../case.ts';
import { lineOf } from '../version-line.ts';
import { findById, ListIndex, ofKinds } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';

export type View = Pick<CaseGraphSnapshot, 'nodes' | 'relations'>;

/**
 * The nodes whose evidence isn't any more what it was when they were written, and all that rests on them. Whoever has
 * confirmed a node since has seen that.
 */
export function staleNodes(state: CaseGraphState, view: View, commit: number): ReadonlySet<string> {
  const { nodes, relations } = view;
  /** By node, the last change of what it rests on. */
  const stale = new Map<string, Moment>();
  const confirmed = new Map<string, Moment>();
  const revisionsOf = (id: string) => revisionsByNode(state, id).filter((revision) => revision.commit <= commit);
  const mark = (id: string, since: Moment) => {
    let seen = confirmed.get(id);
    if (seen === undefined) confirmed.set(id, (seen = lastConfirmation(revisionsOf(id))));
    if (seen > since || (stale.get(id) ?? '') >= since) return;
    // Behind all others, so that what rests on it is looked at with the later change.
    stale.delete(id);
    stale.set(id, since);
  };

  const replaced = new Map<string, Moment>();
  for (const id of outdatedPassages(nodes)) {
    const { fileId, versionId } =
      findById(nodes, findById(nodes, id)!.revision.data.file!.fileId)?.revision.data.file ?? {};
    if (fileId === undefined) {
      stale.set(id, always);
      continue;
    }
    const isThis = ({ data }: NodeRevision) => data.file?.versionId === versionId;
    if (!replaced.has(fileId)) replaced.set(fileId, lastChange(revisionsOf(fileId), isThis));
    stale.set(id, replaced.get(fileId)!);
  }
  for (const { from, to, revision } of ofKinds(relations, ...provenanceKinds)) {
    if (revision.archived) continue;
    const target = findById(nodes, to)?.revision;
    if (target && target.id === revision.targetRevisionId && !target.archived) continue;
    const pinned = findById(state.nodeRevisions, revision.targetRevisionId ?? '');
    if (target && pinned && !target.archived && isSameBasis(target.data, pinned.data)) continue;
    const isThis = ({ data, archived }: NodeRevision) =>
      archived === target?.archived && isSameBasis(data, target.data);
    mark(from, target ? lastChange(revisionsOf(to), isThis) : always);
  }
  // A map goes on with what is added on the way.
  for (const [id, since] of stale) {
    for (const { kind, from, revision } of relationsOf(view, 'to', id)) {
      if (provenanceKinds.has(kind) && !revision.archived) mark(from, since);
    }
  }
  return new Set(stale.keys());
}

/** Compared as a text. What a case began with has one commit, and the times of its record. */
type Moment = string;

const momentOf = (commit: number, at: string): Moment => `${String(commit).padStart(12, '0')} ${at}`;
const always: Moment = '\uffff';

/** Since when the last of these revisions says what it says. */
function lastChange(revisions: readonly NodeRevision[], isSame: (revision: NodeRevision) => boolean): Moment {
  const before = revisions.findLastIndex((revision) => !isSame(revision));
  const first = revisions[before + 1] ?? revisions.at(-1);
  return first ? momentOf(first.commit, first.at) : always;
}

/**
 * When somebody last confirmed what a node says, or what the version of its file goes on from. For each version the last
 * word counts, since a confirmation can be taken back.
 */
function lastConfirmation(revisions: readonly NodeRevision[]): Moment {
  const reviews = new Map<string, { at: string; moment: Moment }>();
  for (const { commit, data, review } of revisions) {
    const version = data.file?.versionId ?? '';
    if (review.status === 'pending') {
      reviews.delete(version);
      continue;
    }
    const { at = '' } = review;
    // A later revision may carry it on.
    if (reviews.get(version)?.at !== at) reviews.set(version, { at, moment: momentOf(commit, at) });
  }
  const line = reviews.size > 0 ? versionLine(revisions) : undefined;
  const moments = [...reviews].flatMap(([version, { moment }]) => (line?.has(version) === false ? [] : moment));
  return moments.sort().at(-1) ?? '';
}

/** The versions that the last one goes on from, as the record tells it; nothing for a node without a file. */
function versionLine(revisions: readonly NodeRevision[]): ReadonlySet<string> | undefined {
  const versions = new Map<string, FileVersion>();
  const artifacts: ArtifactRecord[] = [];
  for (const { data } of revisions) {
    const { version, artifact } = (data.legacyData ?? {}) as { version?: FileVersion; artifact?: ArtifactRecord };
    if (version) versions.set(version.id, version);
    if (artifact) artifacts.push(artifact);
  }
  const current = versions.get(revisions.at(-1)?.data.file?.versionId ?? '');
  if (!current) return undefined;
  const inOrder = [...versions.values()].sort((one, other) => (one.createdAt > other.createdAt ? 1 : -1));
  return new Set(Array.from(lineOf({ artifacts }, { versions: inOrder }, current), ({ id }) => id));
}

const positions = new ListIndex<NodeRevision, Map<string, number[]>>(
  () => new Map(),
  (known, { nodeId, data }, position) => {
    // Passages are by far the most, and never change.
    if (data.anchorId !== undefined) return;
    const own = known.get(nodeId);
    if (own) own.push(position);
    else known.set(nodeId, [position]);
  },
);

function revisionsByNode({ nodeRevisions }: CaseGraphState, nodeId: string): NodeRevision[] {
  return (positions.of(nodeRevisions).get(nodeId) ?? []).flatMap((position) => nodeRevisions[position] ?? []);
}

const lastPassages = new ListIndex<CaseGraphNode, { nodes: readonly CaseGraphNode[]; outdated: readonly string[] }>(
  () => ({ nodes: [], outdated: [] }),
  () => undefined,
);

/** The passages whose file has another version by now, with other contents. Most changes concern no file at all. */
export function outdatedPassages(nodes: readonly CaseGraphNode[]): readonly string[] {
  const last = lastPassages.of(nodes);
  const isNews = (node: CaseGraphNode, position: number) =>
    node !== last.nodes[position] && (node.kind === 'source' || node.kind === 'material' || node.kind === 'artifact');
  if (nodes.length < last.nodes.length || nodes.some(isNews)) last.outdated = findOutdatedPassages(nodes);
  last.nodes = nodes;
  return last.outdated;
}

function findOutdatedPassages(nodes: readonly CaseGraphNode[]): string[] {
  const outdated: string[] = [];
  let fileId: string | undefined;
  let holder: NodeData | undefined;
  for (const { id, revision } of ofKinds(nodes, 'source')) {
    const { file } = revision.data;
    if (!file) continue;
    // Passages of one file follow each other.
    if (file.fileId !== fileId) {
      ({ fileId } = file);
      holder = findById(nodes, fileId)?.revision.data;
    }
    if (holder?.file?.versionId !== file.versionId && !isSameDocument(revision.data, holder)) outdated.push(id);
  }
  return outdated;
}

function isSameDocument(passage: NodeData, holder: NodeData | undefined): boolean {
  const { documentHash } = (passage.legacyData ?? {}) as { documentHash?: string };
  const { document } = (holder?.legacyData ?? {}) as { document?: { hash?: string } };
  return documentHash !== undefined && documentHash === document?.hash;
}

/** A passage stays the same as long as its file does: a newer reader may only make other words of it. */
function isSameBasis(one: NodeData, other: NodeData): boolean {
  return (
    (one.anchorId !== undefined || (one.body ?? one.title) === (other.body ?? other.title)) &&
    one.origin === other.origin &&
    one.anchorId === other.anchorId &&
    one.date === other.date &&
    isSameFile(one, other)
  );
}

export function isSameFile(one: NodeData, other: NodeData | undefined): boolean {
  return one.file?.fileId === other?.file?.fileId && one.file?.versionId === other?.file?.versionId;
}

import {
  currentVersion,
  type CaseFile,
  type FactKind,
  type FileVersion,
  type Matter,
  type WorkpaperRecord,
} from '../../../common/case.ts';
import {
  type AuditEvent,
  type CaseGraphNode,
  type CaseGraphRelation,
  type CaseGraphSnapshot,
  type CaseGraphState,
  type NodeData,
  provenanceKinds,
} from '../../../common/graph-records.ts';
import { laterOf } from '../../../base/now.ts';
import { reuseUnchanged } from '../../../base/reuse-unchanged.ts';
import type { StoredCase } from '../../../case-graph-worker/messages.ts';
import { citedIds } from '../../../common/links.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { draftOf } from '../record/record-encoding.ts';
import { agreeWithRecord } from './from-record/agree-with-record.ts';
import { isCitationOfRecord } from './from-record/cite-passages.ts';
import { requireValue } from '../../../common/case-graph/errors.ts';
import { graphAt } from '../../../common/case-graph/graph-at.ts';
import { findById } from '../../../common/case-graph/growing-lists.ts';
import { relationsOf } from '../../../common/case-graph/relations-of.ts';
import type { TrustedContext } from '../../../common/case-graph/trusted-context.ts';
import { prepareArtifact, prepareMaterial } from './prepare-versions.ts';
import type { Projection } from './projection.ts';

/**
 * Carries a change of the graph into the case record, which everything else reads. Only what the change wrote is looked
 * at: a node that somebody merely related to another says nothing new.
 */
export async function projectMatter(
  store: MatterStore,
  { matter: previous, graph: old }: StoredCase,
  next: CaseGraphState,
  context: TrustedContext,
): Promise<StoredCase> {
  const projection: Projection = { store, matter: draftOf(previous), context, renewed: new Set() };
  const { matter } = projection;
  const [before, view] = [graphAt(old), graphAt(next)];
  const changed = view.nodes
    .map((node, position) => ({ node, was: before.nodes[position] }))
    .filter(({ node, was }) => was?.revision !== node.revision);
  // Before the results are written: those of the same change rest on it already.
  if (changed.some(({ node, was }) => isGround(node, was))) matter.revision += 1;
  for (const { node, was } of changed) await projectNode(projection, node, was, sourcesOf(next, view, node));
  // A delivery writes no new revision of its node.
  for (const event of next.audit.slice(old.audit.length))
    if (event.milestone === 'delivered') projectDelivery(projection, view, event);
  matter.updatedAt = laterOf(context.at, previous.updatedAt);
  const projected = reuseUnchanged(previous, matter);
  return { matter: projected, graph: agreeWithRecord(old, next, projected, context, projection.renewed) };
}

/**
 * What results rest on, and what makes them out of date. A task that is renamed doesn't, nor a result that is reviewed or
 * put with its task.
 */
function isGround({ kind, revision }: CaseGraphNode, was: CaseGraphNode | undefined): boolean {
  if (kind === 'fact' || kind === 'issue') return true;
  if (kind === 'material') return revision.restoredFromRevisionId !== undefined;
  return kind === 'case' && revision.data.body !== was?.revision.data.body;
}

/** The passages that a node rests on, as its evidence names them. */
function sourcesOf(
  graph: CaseGraphState,
  view: CaseGraphSnapshot,
  { id: nodeId, kind, revision }: CaseGraphNode,
): string[] {
  // What the text of a result cites stands in the text, which may be another one now.
  const isOfText = ({ id, to }: CaseGraphRelation) =>
    kind === 'artifact' && isCitationOfRecord({ id: graph.caseId }, id, nodeId, to);
  const bases = relationsOf(view, 'from', nodeId).filter(
    (relation) => provenanceKinds.has(relation.kind) && !relation.revision.archived && !isOfText(relation),
  );
  const passages = bases.flatMap(({ to, revision }) => {
    const pinned = findById(graph.nodeRevisions, revision.targetRevisionId ?? '');
    return pinned?.data.anchorId ?? findById(view.nodes, to)?.revision.data.anchorId ?? [];
  });
  const cited = kind === 'artifact' ? citedIds(revision.data.body ?? '') : [];
  return [...new Set([...cited, ...passages])];
}

async function projectNode(
  projection: Projection,
  node: CaseGraphNode,
  was: CaseGraphNode | undefined,
  sources: string[],
): Promise<void> {
  const { data } = node.revision;
  switch (node.kind) {
    case 'case': {
      const { matter } = projection;
      // A name that was changed in the record is newer than the one that the node still carries.
      if (data.title !== was?.revision.data.title) matter.name = data.title;
      if (data.body && data.body !== was?.revision.data.body) matter.objective = data.body;
      return;
    }
    case 'fact':
    case 'issue': {
      const isWorkpaper = Object.hasOwn((data.legacyData ?? {}) as object, 'workpaper');
      if (node.kind === 'issue' || isWorkpaper) projectWorkpaper(projection, node, sources);
      else projectFact(projection, node, sources);
      return;
    }
    case 'artifact':
      return projectArtifact(projection, node, was, sources);
    case 'material':
      await restoreFile(projection, node);
      return projectReview(projection, node);
    case 'stage':
    case 'task':
    case 'source':
  }
}

/** The editor sends an empty text where only a title was typed. */
const textOf = ({ title, body }: NodeData) => (body?.trim() ? body : title);

function projectFact({ matter, context }: Projection, { id, revision }: CaseGraphNode, sources: string[]): void {
  const { origin, date, legacyId = id } = revision.data;
  const text = textOf(revision.data);
  const told = origin === undefined || origin === 'legacyUnknown' ? 'inference' : origin;
  const kind: FactKind = revision.review.status === 'confirmed' ? 'confirmed' : told;
  const fact = matter.facts.find((fact) => fact.id === legacyId);
  if (!fact) {
    matter.facts.push({ id, text, kind, sources, ...(date !== undefined && { date }), history: [] });
    return;
  }
  fact.history.push({ text: fact.text, kind: fact.kind, changedAt: context.at });
  Object.assign(fact, { text, kind, sources });
  if (date === undefined) delete fact.date;
  else fact.date = date;
  if (revision.archived) fact.archived = true;
  else delete fact.archived;
}

function projectWorkpaper({ matter, context }: Projection, { id, revision }: CaseGraphNode, sources: string[]): void {
  const { notes = '', legacyId = id } = revision.data;
  const text = textOf(revision.data);
  const isConfirmed = revision.review.status === 'confirmed';
  const papers = (matter.workpapers ??= []);
  const paper = papers.find((paper) => paper.id === legacyId);
  // The graph doesn't know what was received.
  const isReceived = paper?.status === 'received';
  const status: WorkpaperRecord['status'] = isConfirmed ? 'confirmed' : isReceived ? 'received' : 'open';
  if (!paper) {
    papers.push({ id, kind: 'question', text, notes, status, sources, history: [] });
    return;
  }
  paper.history.push({ text: paper.text, notes: paper.notes, status: paper.status, at: context.at });
  Object.assign(paper, { text, notes, status, sources });
  if (revision.archived) paper.archived = true;
  else delete paper.archived;
}

async function projectArtifact(
  projection: Projection,
  node: CaseGraphNode,
  was: CaseGraphNode | undefined,
  sources: string[],
): Promise<void> {
  const { matter } = projection;
  const { data } = node.revision;
  const { file, version } = versionNamed(matter, node);
  const isGenerated = !file || version?.artifactId !== undefined;
  const old = was?.revision.data;
  const hasNewBody = !old || old.body !== data.body;
  const reason = '导入文件的正文不能从图中整体重建；请在原文预览中选区提问或要求修改';
  requireValue(isGenerated || !hasNewBody, reason);
  if (isGenerated && (hasNewBody || old.title !== data.title)) {
    await prepareArtifact(projection, node, sources);
    return;
  }
  if (!isGenerated) await restoreFile(projection, node);
  projectReview(projection, node);
}

/** A version is reviewed as long as its node is: a review that was taken back in the graph is gone here, too. */
function projectReview({ matter, context, renewed }: Projection, node: CaseGraphNode): void {
  // An old text that came back may name an older version with the same words.
  const { file } = versionNamed(matter, node);
  const version = file && currentVersion(file);
  const { review } = node.revision;
  if (!version || renewed.has(node.id)) return;
  const artifact = matter.artifacts.find(({ id }) => id === version.artifactId);
  if (review.status === 'confirmed') {
    if (review.at === version.reviewedAt) return;
    version.reviewedAt = context.at;
    version.reviewedRevision = matter.revision;
    if (artifact) Object.assign(artifact, { status: 'reviewed', reviewedAt: context.at });
    return;
  }
  delete version.reviewedAt;
  delete version.reviewedRevision;
  if (!artifact) return;
  artifact.status = 'draft';
  delete artifact.reviewedAt;
}

function projectDelivery({ matter, context }: Projection, view: CaseGraphSnapshot, { nodeId = '' }: AuditEvent): void {
  const node = findById(view.nodes, nodeId);
  const version = node && versionNamed(matter, node).version;
  if (version) version.deliveredAt = context.at;
}

/** The graph names an older version of a file that came from outside: its bytes come back as the newest one. */
async function restoreFile(projection: Projection, node: CaseGraphNode): Promise<void> {
  const { restoredFromRevisionId, data } = node.revision;
  if (restoredFromRevisionId === undefined || !data.file) return;
  const { file } = versionNamed(projection.matter, node);
  if (file?.currentVersionId !== data.file.versionId) await prepareMaterial(projection, node);
}

function versionNamed(matter: Matter, { revision }: CaseGraphNode): { file?: CaseFile; version?: FileVersion } {
  const { file: ref } = revision.data;
  const file = matter.files?.find(({ id }) => id === ref?.fileId);
  const version = file?.versions.find(({ id }) => id === ref?.versionId);
  return { ...(file && { file }), ...(version && { version }) };
}

import type {
  ArtifactRecord,
  CaseFile,
  DocumentRecord,
  FactRecord,
  FileVersion,
  Matter,
  WorkpaperRecord,
} from '../../../../common/case.ts';
import type {
  AuditEvent,
  CaseGraphState,
  GraphNodeKind,
  NodeData,
  NodeReview,
  NodeRevision,
} from '../../../../common/graph-records.ts';
import { inTurns } from '../../../../base/turn-taker.ts';
import { atOnce, type Steps } from '../../../../common/case-graph/steps.ts';
import { addRelation } from '../../../../common/case-graph/add-relation.ts';
import { archiveDroppedCitations, type Citing, citePassage } from './cite-passages.ts';
import { currentNode, headOf } from '../../../../common/case-graph/current-node.ts';
import { requireValue } from '../../../../common/case-graph/errors.ts';
import {
  addNode,
  appendAudit,
  appendNodeRevision,
  type GraphDraft,
  replaceNodeRevision,
  stateOf,
  withoutEmpty,
} from '../../../../common/case-graph/graph-draft.ts';
import { findById } from '../../../../common/case-graph/growing-lists.ts';
import { finishStepwise, nextCommit } from '../../../../common/case-graph/one-change.ts';
import { sameValue } from './same-value.ts';
import { deliveryEvent } from './seed-from-matter.ts';
import { titleOf } from '../../../../common/case-graph/title-of-text.ts';
import { seedItems } from './seed-items.ts';
import { type NodeSeed, type RevisionSeed, type SeedData, type SeedItem, writeStepwise } from './seeds.ts';
import { trustedContext, type TrustedContext } from '../../../../common/case-graph/trusted-context.ts';

const reason = '同步案件材料、事实与成果的可信变更';

/**
 * Carries into the graph what a saved record has brought: as one commit, or none when the graph says all of it already.
 * `previous` is the record that the graph agrees with; only what differs from it is looked at.
 */
export function syncMatterGraph(
  state: CaseGraphState,
  matter: Matter,
  context: TrustedContext,
  previous?: Matter,
): CaseGraphState {
  return atOnce(syncStepwise(state, matter, context, previous));
}

/** The same without holding anybody else up: one import can bring thousands of passages. */
export function syncInTurns(
  state: CaseGraphState,
  matter: Matter,
  context: TrustedContext,
  previous?: Matter,
): Promise<CaseGraphState> {
  return inTurns(syncStepwise(state, matter, context, previous));
}

function* syncStepwise(
  state: CaseGraphState,
  matter: Matter,
  context: TrustedContext,
  previous: Matter | undefined,
): Steps<CaseGraphState> {
  trustedContext(context);
  requireValue(matter.id === state.caseId, '旧案件数据不能同步到其他案件图。');
  const items = changedItems(state, matter, previous);
  if (items.length === 0) return state;
  const seeds = yield* writeStepwise(matter, items);
  const sync: Citing = { before: state, state, draft: nextCommit(state), matter, context, seeds };
  const { draft } = sync;

  const touched = new Map<string, WrittenReview>();
  for (const seed of seeds.nodes.values()) {
    if (!findById(state.nodes, seed.id) || hasNews(state, seed)) touched.set(seed.id, writeNode(sync, seed));
    if (touched.size % stepLength === 0) yield;
  }
  yield;
  yield* addSeededRelations(sync, touched);
  for (const nodeId of touched.keys()) archiveDroppedCitations(sync, nodeId);
  yield;
  addDeliveries(sync);
  for (const [nodeId, { review, isNew }] of touched) {
    if (review.status !== 'confirmed') continue;
    const { revision } = currentNode(draft, nodeId);
    // Citations that only catch up with the record took the confirmation back.
    if (revision.review.status !== 'confirmed') replaceNodeRevision(draft, { ...revision, review });
    if (!isNew || review.legacy) continue;
    const detail = '律师通过案件事实、底稿或文件复核操作确认本版本及其依据。';
    appendAudit(draft, context, { kind: 'confirmed', nodeId, nodeRevisionId: revision.id, detail });
  }
  const hasNothing =
    touched.size === 0 &&
    draft.relationRevisions.length === state.relationRevisions.length &&
    draft.audit.length === state.audit.length;
  if (hasNothing) {
    stateOf(state, draft);
    return state;
  }
  const request = { expectedCaseCommit: state.currentCommit, reason, changes: [] };
  return yield* finishStepwise(state, draft, request, context);
}

const stepLength = 200;

interface WrittenReview {
  readonly review: NodeReview;
  /** This save of the record has brought it. */
  readonly isNew: boolean;
}

type Touched = ReadonlyMap<string, WrittenReview>;

interface RecordItems {
  readonly items: readonly SeedItem[];
  /** All that an item was made from, by its key. */
  readonly parts: ReadonlyMap<string, readonly unknown[]>;
}

/** The record that one save has looked through is what the next one is compared with. */
const itemsOfRecords = new WeakMap<Matter, RecordItems>();

function itemsOf(matter: Matter): RecordItems {
  const known = itemsOfRecords.get(matter);
  if (known) return known;
  const items = seedItems(matter);
  const parts = new Map<string, unknown[]>();
  for (const item of items) {
    const before = parts.get(item.key);
    if (before) before.push(...item.parts);
    else parts.set(item.key, [...item.parts]);
  }
  const made = { items, parts };
  itemsOfRecords.set(matter, made);
  return made;
}

/** The parts of a record are never changed in place, so looking whether they are the same objects is enough. */
function changedItems(state: CaseGraphState, matter: Matter, previous: Matter | undefined): readonly SeedItem[] {
  const { items, parts } = itemsOf(matter);
  if (!previous) return items;
  const old = itemsOf(previous).parts;
  const changed = new Set<string>();
  for (const [key, own] of parts) {
    const before = old.get(key);
    if (before?.length !== own.length || own.some((part, index) => part !== before[index])) changed.add(key);
  }
  if (changed.size === 0) return [];
  // A passage may have been cited before it was there.
  const passages = new Set(
    items.flatMap(({ key, passages }) => (changed.has(key) ? passages.map(({ id }) => id) : [])),
  );
  const isNew = (id: string) => passages.has(id) && !findById(state.nodes, id);
  return items.filter(({ key, cited }) => changed.has(key) || (passages.size > 0 && cited().some(isNew)));
}

/** What stands beside a passage's text. A newer reader may tell more of that; the passage is the same. */
const besidePassages = ['label', 'cell', 'redline'];

/** Only what the record says is compared: tags, conditions and progress that were set in the graph are its own. */
function hasNews(state: CaseGraphState, { id, kind, current }: NodeSeed): boolean {
  const ignored = kind === 'case' ? ['revision'] : besidePassages;
  return !sameValue(headOf(state, id)!.data.legacyData ?? {}, current.data.legacyData ?? {}, ignored);
}

function writeNode({ state, draft, context }: Citing, { id, kind, revisions, current }: NodeSeed): WrittenReview {
  const node = findById(state.nodes, id);
  if (!node) {
    const written = revisions.map((revision) => seededRevision(draft, revision, context));
    const last = written.at(-1)!;
    draft.nodeRevisions.push(...written.slice(0, -1));
    addNode(draft, { id, caseId: state.caseId, kind, currentRevisionId: last.id, createdAt: context.at }, last);
    return { review: last.review, isNew: true };
  }
  const old = headOf(state, id)!;
  for (const revision of revisions) {
    if (!isSeen(state, revision)) draft.nodeRevisions.push(seededRevision(draft, revision, context));
  }
  const isAsJudged = sameValue(judged(old.data), judged(current.data), besidePassages);
  const isAgain = isAsJudged && context.actor.kind === 'human' && isConfirmedAgain(old.data, current.data);
  if (isAgain) {
    const review = { status: 'confirmed', actorId: context.actor.id, at: context.at } as const;
    appendNodeRevision(draft, id, mergedData(node.kind, old.data, current.data), context, { review });
    return { review, isNew: true };
  }
  const known = isAsJudged ? old.review : reviewOfVersion(state, current);
  const review = known ? keptReview(known, context) : reviewFor(current.review, old, context);
  appendNodeRevision(draft, id, mergedData(node.kind, old.data, current.data), context, { review });
  return { review, isNew: !known };
}

/** Whoever saves a confirmed fact or question as it stands has looked at what it rests on now. */
function isConfirmedAgain(old: SeedData, fresh: SeedData): boolean {
  const [before, after] = [old, fresh].map(({ legacyData }) => {
    const { workpaper, kind, history } = (legacyData ?? {}) as LegacyData;
    const isConfirmed = workpaper ? workpaper.status === 'confirmed' : kind === 'confirmed';
    return isConfirmed ? (workpaper?.history ?? history ?? []).length : -1;
  });
  return before! >= 0 && after! > before!;
}

/** An earlier version that counts again, since the newer one could not be written, was confirmed then or never. */
function reviewOfVersion({ nodeRevisions }: CaseGraphState, seed: RevisionSeed): NodeReview | undefined {
  const { nodeId, data, review: seeded } = seed;
  if (seeded.status === 'pending' || !data.file) return undefined;
  const isSame = ({ nodeId: id, data: { file }, review }: NodeRevision) =>
    id === nodeId &&
    file?.versionId === data.file!.versionId &&
    review.status === 'confirmed' &&
    review.at === seeded.at;
  return nodeRevisions.findLast(isSame)?.review;
}

/** A version of a file that was made from the graph has a revision of another name there. */
function isSeen({ nodeRevisions }: CaseGraphState, { id, nodeId, data: { file } }: RevisionSeed): boolean {
  if (findById(nodeRevisions, id)) return true;
  const isSame = (revision: NodeRevision) =>
    revision.nodeId === nodeId && revision.data.file?.versionId === file!.versionId;
  return file !== undefined && nodeRevisions.some(isSame);
}

function seededRevision(draft: GraphDraft, seed: RevisionSeed, context: TrustedContext): NodeRevision {
  const { actor, at, id } = context;
  return {
    id: findById(draft.nodeRevisions, seed.id) ? id() : seed.id,
    nodeId: seed.nodeId,
    commit: draft.currentCommit,
    at,
    actor,
    data: withoutEmpty(seed.data),
    archived: false,
    review: reviewFor(seed.review, undefined, context),
  };
}

/** What the record knows replaces what the graph says, and what only the graph knows stays. */
function mergedData(kind: GraphNodeKind, old: NodeData, fresh: SeedData): SeedData {
  const isUnknown = fresh.origin === undefined || fresh.origin === 'legacyUnknown';
  // A fact that is confirmed in the record no longer tells there where it came from.
  const origin = isUnknown ? (old.origin ?? 'legacyUnknown') : fresh.origin;
  // Somebody has given it a name of its own, and the record still calls it as it did.
  const title = fresh.title === titleInRecord(old) ? old.title : fresh.title;
  return { ...old, ...fresh, title, origin: kind === 'fact' ? origin : undefined };
}

function titleInRecord({ legacyData }: NodeData): string | undefined {
  const { file, document, artifact, workpaper, text } = (legacyData ?? {}) as LegacyData;
  const words = workpaper?.text ?? text;
  return file?.name ?? document?.name ?? artifact?.title ?? (words === undefined ? undefined : titleOf(words));
}

interface LegacyData extends Partial<FactRecord> {
  readonly file?: Pick<CaseFile, 'name'>;
  readonly version?: FileVersion;
  readonly document?: DocumentRecord;
  readonly artifact?: ArtifactRecord;
  readonly workpaper?: WorkpaperRecord;
}

/**
 * What somebody who confirms a node has judged, and what the record itself says of a confirmation. Names, places and
 * categories of files aren't part of it, nor whether the folder can be reached, nor what the program reads in a paper.
 */
function judged({ file, legacyData }: SeedData): unknown {
  const { version, document, artifact, workpaper, text, kind, date, sources } = (legacyData ?? {}) as LegacyData;
  return [
    file,
    version && [version.sources, version.reviewedAt],
    document?.hash,
    artifact && [artifact.title, artifact.body, artifact.status, artifact.reviewedAt],
    workpaper && [workpaper.text, workpaper.notes, workpaper.status, workpaper.sources],
    [text, kind, date, sources],
  ];
}

/**
 * The review that goes with a revision which the record brings. A lawyer confirms by saying so in the record; an agent
 * never does. What was confirmed before and has changed has to be looked at again.
 */
function reviewFor(seeded: NodeReview, prior: NodeRevision | undefined, { actor, at }: TrustedContext): NodeReview {
  const pending = { status: 'pending' } as const;
  if (seeded.status === 'pending' || actor.kind === 'agent') return pending;
  // The program confirms nothing itself, but it carries over what was noted of a version: to an equal paper, for instance.
  if (actor.kind === 'system') return prior && seeded.at === undefined ? pending : seeded;
  const known = prior?.review.status === 'confirmed' ? prior.review : undefined;
  const isKnown = known !== undefined && (seeded.at === undefined || seeded.at === known.at);
  return isKnown ? pending : { status: 'confirmed', actorId: actor.id, at: seeded.at ?? at };
}

/** Only who confirmed can have written a confirmation. What others carry on says that it was taken over. */
function keptReview(review: NodeReview, { actor }: TrustedContext): NodeReview {
  if (review.status === 'pending' || (actor.kind === 'human' && actor.id === review.actorId)) return review;
  return { ...review, legacy: true };
}

function* addSeededRelations(sync: Citing, touched: Touched): Steps<void> {
  const { state, draft, context, seeds } = sync;
  for (const [index, { id, kind, from, to }] of [...seeds.relations.values()].entries()) {
    if (index % stepLength === 0) yield;
    const isWanted = !findById(state.nodes, to) || (kind !== 'contains' && touched.has(from));
    if (!isWanted) continue;
    if (kind === 'cites') citePassage(sync, { id, from, to });
    else if (!findById(state.relations, id)) {
      addRelation(draft, { id, kind, from, to }, context, { underArchived: true });
    }
  }
}

function addDeliveries({ state, draft, context, seeds }: Citing): void {
  for (const delivery of seeds.deliveries) {
    // It may have been recorded in the graph.
    const isThis = ({ id, nodeId, milestone, nodeRevisionId = '' }: AuditEvent) =>
      id === delivery.id ||
      (milestone === 'delivered' &&
        nodeId === delivery.nodeId &&
        findById(state.nodeRevisions, nodeRevisionId)?.data.file?.versionId === delivery.nodeRevisionId);
    if (state.audit.some(isThis)) continue;
    const { currentRevisionId, revision } = currentNode(draft, delivery.nodeId);
    const isCurrent = revision.data.file?.versionId === delivery.nodeRevisionId;
    const nodeRevisionId = isCurrent ? currentRevisionId : delivery.nodeRevisionId;
    draft.audit.push(deliveryEvent({ ...delivery, nodeRevisionId }, draft.currentCommit, context.actor));
  }
}

import type { Anchor, FileVersion, Matter, WorkpaperRecord } from '../../../../common/case.ts';
import type { GraphNodeKind, GraphRelationKind, NodeData, NodeReview } from '../../../../common/graph-records.ts';
import { atOnce, type Steps } from '../../../../common/case-graph/steps.ts';
import { citedIds } from '../../../../common/links.ts';
import { findPassage } from '../../../../common/find-passage.ts';
import type { MaybeEmpty } from '../../../../common/case-graph/graph-draft.ts';
import { stableId } from './stable-id.ts';

/**
 * What the record of a case says, as nodes and relations. All of it comes from the record alone, identifiers included, so
 * the same record gives the same seeds at any time.
 */
export interface Seeds {
  readonly nodes: Map<string, NodeSeed>;
  readonly revisions: RevisionSeed[];
  readonly relations: Map<string, RelationSeed>;
  readonly deliveries: DeliverySeed[];
}

export interface NodeSeed {
  readonly id: string;
  readonly kind: GraphNodeKind;
  readonly revisions: readonly RevisionSeed[];
  /** The last of them. */
  readonly current: RevisionSeed;
  /** Nothing is the time of the seeding. */
  readonly createdAt: string | undefined;
}

export interface RevisionSeed {
  readonly id: string;
  readonly nodeId: string;
  readonly at: string | undefined;
  readonly data: SeedData;
  readonly review: NodeReview;
}

/** A member that the record knows but has no value for is there as `undefined`: it clears an older value. */
export type SeedData = MaybeEmpty<NodeData> & Pick<NodeData, 'title'>;

export interface RelationSeed {
  readonly id: string;
  readonly kind: GraphRelationKind;
  readonly from: string;
  readonly to: string;
  readonly targetRevisionId?: string;
}

export interface DeliverySeed {
  readonly id: string;
  readonly at: string;
  readonly nodeId: string;
  readonly nodeRevisionId: string;
  readonly detail: string;
}

/** One item of the record. Items with the same key write the same node. */
export interface SeedItem {
  readonly key: string;
  /** The parts of the record that the seeds are made of. While each is the same object, so are the seeds. */
  readonly parts: readonly unknown[];
  readonly passages: readonly Anchor[];
  /** The identifiers of the passages that it cites. */
  readonly cited: () => readonly string[];
  readonly write: (seeds: Seeds) => void;
}

export function writeSeeds(matter: Matter, items: readonly SeedItem[]): Seeds {
  return atOnce(writeStepwise(matter, items));
}

export function* writeStepwise(matter: Matter, items: readonly SeedItem[]): Steps<Seeds> {
  const seeds: Seeds = { nodes: new Map(), revisions: [], relations: new Map(), deliveries: [] };
  for (const item of items) {
    item.write(seeds);
    yield;
  }
  // Only now is it known which version of a result is the current one.
  for (const { id, kind, current } of seeds.nodes.values()) {
    if (kind === 'artifact') cite(seeds, matter, id, citedBy(current.data));
  }
  return seeds;
}

/** The passages that a node rests on, as the record says it. Not every version of a result has a text to cite them in. */
export function citedBy({ body, legacyData }: SeedData): readonly string[] {
  const { sources, version, workpaper } = (legacyData ?? {}) as {
    sources?: readonly string[];
    version?: FileVersion;
    workpaper?: WorkpaperRecord;
  };
  return version?.sources ?? workpaper?.sources ?? sources ?? citedIds(body ?? '');
}

export const pending: NodeReview = { status: 'pending' };

/** The only revision that a record seeds of a node which has no versions of its own. */
export function baselineId({ id }: Pick<Matter, 'id'>, nodeId: string): string {
  return stableId(id, `baseline:${nodeId}`);
}

export function addNode(
  seeds: Seeds,
  id: string,
  kind: GraphNodeKind,
  revisionId: string,
  data: SeedData,
  { at, review = pending }: { at?: string; review?: NodeReview } = {},
): void {
  const current = { id: revisionId, nodeId: id, at, data, review };
  const known = seeds.nodes.get(id);
  seeds.revisions.push(current);
  seeds.nodes.set(id, {
    id,
    kind,
    createdAt: at,
    ...known,
    revisions: [...(known?.revisions ?? []), current],
    current,
  });
}

export function cite(seeds: Seeds, matter: Matter, from: string, passages: readonly string[]): void {
  for (const id of passages) {
    if (findPassage(matter, id)) addSeedRelation(seeds, matter, 'cites', from, id, baselineId(matter, id));
  }
}

export function addSeedRelation(
  seeds: Seeds,
  matter: Matter,
  kind: GraphRelationKind,
  from: string,
  to: string,
  targetRevisionId?: string,
): void {
  const id = seededRelationId(matter, kind, from, to, targetRevisionId);
  seeds.relations.set(id, { id, kind, from, to, ...(targetRevisionId !== undefined && { targetRevisionId }) });
}

export function seededRelationId(
  { id }: Pick<Matter, 'id'>,
  kind: GraphRelationKind,
  from: string,
  to: string,
  targetRevisionId = '',
): string {
  return stableId(id, `${kind}:${from}:${to}:${targetRevisionId}`);
}

import {
  type CaseGraphState,
  type CaseGraphTrace,
  type NodeRevision,
  provenanceKinds,
  type RelationRevision,
} from '../graph-records.ts';
import { citedIds } from '../links.ts';

const maxRecords = 100;
const maxBody = 12_000;

/** Follows what a node rests on, revision by revision, down to the passages. */
export function traceSources(graph: CaseGraphState, nodeId: string, revisionId?: string): CaseGraphTrace {
  const nodes = new Map(graph.nodes.map((node) => [node.id, node]));
  const revisions = new Map(graph.nodeRevisions.map((revision) => [revision.id, revision]));
  /** The first revision of each node. Lists are in the order of writing. */
  const firsts = new Map(graph.nodeRevisions.toReversed().map((revision) => [revision.nodeId, revision]));
  const basesAt = basesOf(graph);
  const records: CaseGraphTrace['records'][number][] = [];
  const seen = new Set<string>();
  const queue: { nodeId: string; revisionId: string | undefined }[] = [{ nodeId, revisionId }];
  let next = 0;
  for (; next < queue.length && records.length < maxRecords; next++) {
    const asked = queue[next]!;
    const node = nodes.get(asked.nodeId);
    const revision = revisions.get(asked.revisionId ?? node?.currentRevisionId ?? '');
    if (!node || revision?.nodeId !== node.id) throw new Error('依据版本不属于当前案件');
    if (seen.has(revision.id)) continue;
    seen.add(revision.id);
    const { title, body, file, anchorId } = revision.data;
    records.push({
      nodeId: node.id,
      revisionId: revision.id,
      kind: node.kind,
      title,
      ...(body !== undefined && { body: body.slice(0, maxBody) }),
      ...(file && { file }),
      ...(anchorId !== undefined && { anchorId }),
    });
    const followed = new Set<string>();
    // What the case began with has no relations of its own time but the seeded ones, which its citations tell too.
    const bases = revision.commit === 0 ? [] : basesAt(node.id, revision.commit);
    for (const { to, revisionId } of bases) {
      queue.push({ nodeId: to, revisionId });
      followed.add(to);
    }
    for (const cited of citationsOf(revision)) {
      if (followed.has(cited) || nodes.get(cited)?.kind !== 'source') continue;
      const passage = firsts.get(cited);
      if (passage && passage.commit <= revision.commit) queue.push({ nodeId: cited, revisionId: passage.id });
    }
  }
  return { records, truncated: next < queue.length };
}

/** Answers what a node rested on at a commit, with the exact revisions. */
function basesOf(graph: CaseGraphState) {
  const relations = new Map<string, { id: string; to: string }[]>();
  const revisions = new Map<string, RelationRevision[]>();
  for (const { id, kind, from, to } of graph.relations) {
    if (!provenanceKinds.has(kind)) continue;
    relations.set(from, [...(relations.get(from) ?? []), { id, to }]);
    revisions.set(id, []);
  }
  for (const revision of graph.relationRevisions) revisions.get(revision.relationId)?.push(revision);
  return (nodeId: string, commit: number) =>
    (relations.get(nodeId) ?? []).flatMap(({ id, to }) => {
      const head = revisions.get(id)!.findLast((revision) => revision.commit <= commit);
      return head && !head.archived ? [{ to, revisionId: head.targetRevisionId }] : [];
    });
}

/** The passages that a text cites or that its record names as sources, each once. */
function citationsOf({ data }: NodeRevision): ReadonlySet<string> {
  const record = (data.legacyData ?? {}) as Sources & { workpaper?: Sources; version?: Sources };
  const named = [record, record.workpaper, record.version].flatMap((part) => part?.sources ?? []);
  return new Set([...citedIds(data.body ?? ''), ...named.filter((id) => typeof id === 'string')]);
}

interface Sources {
  sources?: readonly unknown[];
}

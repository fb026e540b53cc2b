import type {
  AuditEvent,
  CaseCommit,
  Grant,
  GraphNode,
  GraphRelation,
  NodeRevision,
  RelationRevision,
} from '../common/graph-records.ts';
import { canonicalJson } from '../base/canonical-json.ts';
import type { KnownCase } from './known-case.ts';
import type { CaseWrite, GraphList } from './messages.ts';

/** A record that came, with the text in which it is stored. */
export interface Incoming<Value> {
  readonly value: Value;
  readonly text: Uint8Array;
}

export interface IncomingLists {
  nodes: readonly Incoming<GraphNode>[];
  nodeRevisions: readonly Incoming<NodeRevision>[];
  relations: readonly Incoming<GraphRelation>[];
  relationRevisions: readonly Incoming<RelationRevision>[];
  commits: readonly Incoming<CaseCommit>[];
  audit: readonly Incoming<AuditEvent>[];
  grants: readonly Incoming<Grant>[];
}

/** What a write adds and changes, in the order of its lists. */
export type Changes = { [List in GraphList]: { added: IncomingLists[List]; changed: IncomingLists[List] } };

/** The text that is stored of a record now. */
export type StoredText = (list: GraphList, id: string) => string;

/**
 * Judges a write against what is stored, whatever the main process sends: nothing is ever deleted, identities never change,
 * histories only grow. Answers what is new.
 */
export function judgeWrite(
  known: KnownCase | undefined,
  write: CaseWrite,
  incoming: IncomingLists,
  storedText: StoredText,
): Changes {
  const stored = known?.currentCommit ?? -1;
  refuse(write.expectedCommit !== undefined && write.expectedCommit !== stored, '案件图已更新，请刷新后重试');
  if (known) {
    const isNext = write.currentCommit === stored || write.currentCommit === stored + 1;
    refuse(write.baselineAt !== known.baselineAt || !isNext, '案件图基线或提交序号无效');
  }
  /** With a whole case, whatever isn't there has been taken out; otherwise it stays as it is. */
  const isWhole = write.after === undefined;
  const list = <Value extends { id: string }, Known>(
    records: readonly Incoming<Value>[],
    before: ReadonlyMap<string, Known> | undefined,
    knownOf: (value: Value) => Known,
  ) => new NextList(records, before ?? new Map<string, Known>(), knownOf, isWhole);

  const nodes = list(incoming.nodes, known?.nodes, (node) => node);
  const relations = list(incoming.relations, known?.relations, (relation) => relation);
  const nodeRevisions = list(incoming.nodeRevisions, known?.nodeRevisions, ({ nodeId }) => nodeId);
  const relationRevisions = list(incoming.relationRevisions, known?.relationRevisions, ({ relationId }) => relationId);
  const isForeign = ({ value: { caseId, id } }: Incoming<GraphNode | GraphRelation>) =>
    caseId !== write.caseId || /\p{Surrogate}/u.test(id);
  refuse(
    nodes.repeats ||
      relations.repeats ||
      incoming.nodes.some(isForeign) ||
      incoming.relations.some(
        (relation) => isForeign(relation) || !nodes.has(relation.value.from) || !nodes.has(relation.value.to),
      ),
    '案件图关系不能跨案件或指向缺失节点',
  );
  refuse(
    incoming.nodes.some(({ value }) => nodeRevisions.get(value.currentRevisionId) !== value.id) ||
      incoming.nodeRevisions.some(({ value }) => !nodes.has(value.nodeId)) ||
      incoming.relations.some(({ value }) => relationRevisions.get(value.currentRevisionId) !== value.id) ||
      incoming.relationRevisions.some(({ value }) => !relations.has(value.relationId)),
    '案件图版本关联无效',
  );
  refuse(nodes.lacks || relations.lacks, '案件图节点或关系只能归档，不能删除');
  refuse(nodes.changed.some(hasOtherIdentity(known?.nodes)), '节点身份不可修改');
  refuse(relations.changed.some(hasOtherIdentity(known?.relations)), '关系身份不可修改');

  const commits = list(incoming.commits, known?.commits, () => '');
  const audit = list(incoming.audit, known?.audit, () => '');
  const histories = { nodeRevisions, relationRevisions, commits, audit };
  for (const name of ['nodeRevisions', 'relationRevisions', 'commits', 'audit'] as const) {
    const history = histories[name];
    refuse(history.repeats || !history.onlyGrows, '案件图历史不得删除、重排或重复');
    const isOther = ({ value }: Incoming<{ id: string }>) =>
      canonicalJson(value) !== canonicalJson(JSON.parse(storedText(name, value.id)));
    refuse((history.changed as readonly Incoming<{ id: string }>[]).some(isOther), '案件图历史版本不可覆盖');
  }

  const grants = list(incoming.grants, known?.grants, (grant) => grant);
  refuse(grants.lacks, '授权记录不得删除');
  const isForged = ({ value }: Incoming<Grant>) => {
    const before = known?.grants.get(value.id);
    if (!before) return value.caseId !== write.caseId;
    const isRevoked = before.revokedAt !== undefined && before.revokedAt !== null;
    const after = isRevoked ? value : { ...value, revokedAt: before.revokedAt, revokedBy: before.revokedBy };
    return canonicalJson(after) !== canonicalJson(before);
  };
  refuse(grants.repeats || incoming.grants.some(isForged), '授权身份或已撤销记录不可修改');

  const none = { changed: [] };
  return {
    nodes,
    relations,
    grants,
    nodeRevisions: { added: nodeRevisions.added, ...none },
    relationRevisions: { added: relationRevisions.added, ...none },
    commits: { added: commits.added, ...none },
    audit: { added: audit.added, ...none },
  };
}

function refuse(isWrong: boolean, message: string): void {
  if (isWrong) throw new Error(message);
}

/** Of a node or relation only the current revision may change. */
function hasOtherIdentity<Value extends GraphNode | GraphRelation>(known: ReadonlyMap<string, Value> | undefined) {
  return ({ value }: Incoming<Value>) => {
    const before = known?.get(value.id);
    return canonicalJson({ ...before, currentRevisionId: value.currentRevisionId }) !== canonicalJson(value);
  };
}

/** A list as it will be after the write: what is known of it, and the records that came. */
class NextList<Value extends { id: string }, Known> {
  readonly added: readonly Incoming<Value>[];
  /** Records that are stored already; of a whole case all of them come. */
  readonly changed: readonly Incoming<Value>[];
  readonly repeats: boolean;
  /** Something that is stored is missing. */
  readonly lacks: boolean;
  /** All that is stored comes first, in its order. */
  readonly onlyGrows: boolean;
  private readonly before: ReadonlyMap<string, Known>;
  private readonly came = new Map<string, Known>();
  private readonly isWhole: boolean;

  constructor(
    records: readonly Incoming<Value>[],
    before: ReadonlyMap<string, Known>,
    knownOf: (value: Value) => Known,
    isWhole: boolean,
  ) {
    this.before = before;
    this.isWhole = isWhole;
    for (const { value } of records) this.came.set(value.id, knownOf(value));
    this.repeats = this.came.size !== records.length;
    this.added = records.filter(({ value }) => !before.has(value.id));
    this.changed = records.filter(({ value }) => before.has(value.id));
    this.lacks = isWhole && this.came.size - this.added.length < before.size;
    this.onlyGrows = !isWhole || startsWith(records, before);
  }

  get(id: string): Known | undefined {
    return this.came.get(id) ?? (this.isWhole ? undefined : this.before.get(id));
  }

  has(id: string): boolean {
    return this.came.has(id) || (!this.isWhole && this.before.has(id));
  }
}

function startsWith(records: readonly Incoming<{ id: string }>[], before: ReadonlyMap<string, unknown>): boolean {
  let index = 0;
  for (const id of before.keys()) if (records[index++]?.value.id !== id) return false;
  return true;
}

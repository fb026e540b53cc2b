/*
 * Turns a request for changes into the next state of a case graph. The form of the whole request
 * is checked first, then `beginChange` opens a draft and the scope of the grant, the changes are
 * applied to that draft one by one, and `finishChange` makes the new state from it. A refusal is
 * an exception, which abandons the draft halfway. Draft and scope are shared by all changes of a
 * request, so later ones build on earlier ones.
 */
import { isRecord } from '../read-json.ts';
import {
  type CaseGraphChange,
  type CaseGraphChangeRequest,
  type CaseGraphState,
  graphNodeKinds,
  milestones,
  type NodeData,
  provenanceKinds,
} from '../graph-records.ts';
import { addRelation } from './add-relation.ts';
import { changeEnvelope } from './change-envelope.ts';
import { currentNode } from './current-node.ts';
import { GraphPermissionError, identity, requireValue, text } from './errors.ts';
import { findById } from './growing-lists.ts';
import { human, nodeAllowed } from './grants.ts';
import {
  addNode,
  appendAudit,
  appendNodeRevision,
  appendRelationRevision,
  type GraphDraft,
  withoutEmpty,
} from './graph-draft.ts';
import { beginChange, finishChange } from './one-change.ts';
import { followText } from './title-of-text.ts';
import type { TrustedContext } from './trusted-context.ts';
import { validateData } from './validate-data.ts';

const maxChanges = 2000;

/** Applies all changes in order, as one commit, or none. `hostAuthorized` agents need no grant. */
export function applyChangeSet(
  state: CaseGraphState,
  request: CaseGraphChangeRequest,
  context: TrustedContext,
  hostAuthorized = false,
): CaseGraphState {
  // The declared type is only a promise at run time, so the request is looked at as `unknown`
  // before its members are read.
  const given: unknown = request;
  requireValue(isRecord(given), '图修改批次必须是对象。');
  const changes: unknown = given['changes'];
  const isBatch = Array.isArray(changes) && changes.length >= 1 && changes.length <= maxChanges;
  requireValue(isBatch, '一次修改须包含1到2000项。');
  const { expectedCaseCommit } = request;
  requireValue(Number.isInteger(expectedCaseCommit) && expectedCaseCommit >= 0, '预期案件提交号无效。');
  // Has to run over all changes before the draft is opened: a malformed change is then reported
  // even when the commit is out of date.
  for (const change of request.changes) changeEnvelope(change);
  const { draft, scope } = beginChange(state, request, context, hostAuthorized);
  const work: ChangeWork = { draft, scope, context, grantId: request.grantId };
  for (const change of request.changes) apply(work, change);
  return finishChange(state, draft, request, context);
}

/**
 * What the changes of one request share. `scope` grows as nodes are created, and without one the
 * grant rules for new nodes don't apply.
 */
interface ChangeWork {
  readonly draft: GraphDraft;
  readonly scope: Set<string> | undefined;
  readonly context: TrustedContext;
  readonly grantId: string | undefined;
}

function apply(work: ChangeWork, change: CaseGraphChange): void {
  const { draft, scope, context } = work;
  switch (change.op) {
    case 'createNode':
      return createNode(work, change);
    case 'createRelation':
      relationAllowed(scope, change);
      return addRelation(draft, change, context);
    case 'updateRelation':
    case 'archiveRelation': {
      const relation = findById(draft.relations, change.relationId);
      requireValue(relation, '关系不存在于当前案件。');
      // The request names only the relation, so the ends to check come from the stored record.
      relationAllowed(scope, relation);
      const changes = change.op === 'archiveRelation' ? { archived: true } : pinAndNote(change);
      appendRelationRevision(draft, relation.id, context, changes);
      return;
    }
    // What is left concerns a single existing node, so one check of `nodeId` covers every case in
    // `changeNode`.
    default:
      nodeAllowed(scope, change.nodeId);
      return changeNode(work, change);
  }
}

/** A node may rest on something outside of what was granted, but everything else concerns both ends. */
export function relationAllowed(
  scope: ReadonlySet<string> | undefined,
  { kind, from, to }: Pick<Extract<CaseGraphChange, { op: 'createRelation' }>, 'kind' | 'from' | 'to'>,
): void {
  nodeAllowed(scope, from);
  if (!provenanceKinds.has(kind)) nodeAllowed(scope, to);
}

function pinAndNote({ targetRevisionId, note }: Extract<CaseGraphChange, { op: 'updateRelation' }>) {
  // An empty revision id counts as not given, but an empty note is passed on, so a note can be
  // emptied.
  return { ...(targetRevisionId && { targetRevisionId }), ...(note !== undefined && { note }) };
}

/** What only the import of files writes: a passage or a file that somebody typed would pass for evidence. */
const trustedKeys = ['legacyData', 'legacyId', 'file', 'anchorId'] as const;

/**
 * Looks for the presence of a key, not its value, so even null is refused. It therefore needs data
 * from `givenFields`, where members that are undefined are already gone.
 */
function refuseTrustedKeys(data: Partial<NodeData>, { actor }: TrustedContext, records: string, progress: string) {
  if (actor.kind === 'system') return;
  requireValue(!trustedKeys.some((key) => key in data), records);
  requireValue(!('progressOverride' in data), progress);
}

function createNode(work: ChangeWork, change: Extract<CaseGraphChange, { op: 'createNode' }>): void {
  const { draft, scope, context } = work;
  const { kind, parentId } = change;
  const isCore = (graphNodeKinds as readonly unknown[]).includes(kind) && kind !== 'case';
  requireValue(isCore, '核心节点类型无效，且不能另建案件根节点。');
  const { actor, at } = context;
  if (actor.kind !== 'system' && (kind === 'source' || kind === 'material')) {
    throw new GraphPermissionError('材料与原文锚点由可信文件导入创建。');
  }
  const id = change.id ?? context.id();
  identity(id);
  requireValue(!findById(draft.nodes, id), '节点标识已经存在。');
  const data = givenFields(change.data) as NodeData;
  refuseTrustedKeys(data, context, '原始文件、来源及旧记录须通过可信导入创建。', '进度调整须由用户单独注明理由。');
  // Under a grant a new node needs a parent that is in scope, unless the grant is for the whole
  // case.
  if (scope) {
    const isWholeCase = findById(draft.grants, work.grantId ?? '')?.scope === 'case';
    requireValue(parentId || isWholeCase, '授权内新增节点须指定已授权父节点。');
    if (parentId) nodeAllowed(scope, parentId);
    // Lets later changes of the request touch the new node: after `x` is created under a granted
    // task, an update of `x` passes.
    scope.add(id);
  }
  validateData(kind, data);
  // The node and its first revision refer to each other, so this id must exist before either is
  // added.
  const revisionId = context.id();
  addNode(
    draft,
    { id, caseId: draft.caseId, kind, currentRevisionId: revisionId, createdAt: at },
    {
      id: revisionId,
      nodeId: id,
      commit: draft.currentCommit,
      at,
      actor,
      data: withoutEmpty(data),
      archived: false,
      review: { status: 'pending' },
    },
  );
  // Comes after `addNode` because `addRelation` looks up both ends in the draft. It also refuses
  // an archived parent or one of the wrong kind.
  if (parentId) addRelation(draft, { kind: 'contains', from: parentId, to: id }, context);
}

type NodeChange = Exclude<
  CaseGraphChange,
  { op: 'createNode' | 'createRelation' | 'updateRelation' | 'archiveRelation' }
>;

/**
 * There is no default case: an operation that is added to the type does nothing until it has its
 * own case here.
 */
function changeNode({ draft, context }: ChangeWork, change: NodeChange): void {
  const { nodeId } = change;
  const { kind, revision } = currentNode(draft, nodeId);
  const { actor, at } = context;
  switch (change.op) {
    case 'confirmNode':
      human(context);
      requireValue(!revision.archived, '已归档节点不能确认。');
      // Confirming adds a revision with the same data, so the confirmation belongs to exactly this
      // wording.
      appendNodeRevision(draft, nodeId, revision.data, context, {
        review: { status: 'confirmed', actorId: actor.id, at },
      });
      appendAudit(draft, context, { kind: 'confirmed', nodeId, detail: '用户确认本节点的准确版本。' });
      return;
    case 'archiveNode':
      requireValue(kind !== 'case', '不能归档案件根节点。');
      appendNodeRevision(draft, nodeId, revision.data, context, { archived: true });
      return;
    case 'setProgress': {
      human(context);
      const { percent, reason } = change;
      const progressOverride = { percent, reason, basedOnCommit: draft.currentCommit };
      appendNodeRevision(draft, nodeId, { ...revision.data, progressOverride }, context);
      return;
    }
    case 'milestone': {
      const { milestone, detail } = change;
      if (actor.kind === 'agent') throw new GraphPermissionError('Agent不能记录用户确认、交付或提交事件。');
      requireValue((milestones as readonly unknown[]).includes(milestone), '里程碑类型无效。');
      text(detail, '里程碑说明', 2000);
      // A milestone leaves the node as it is and goes only into the log, with the id of the
      // revision it was recorded for.
      appendAudit(draft, context, { kind: 'milestone', nodeId, nodeRevisionId: revision.id, milestone, detail });
      return;
    }
    case 'updateNode': {
      const data = givenFields(change.data);
      refuseTrustedKeys(
        data,
        context,
        '原始文件、来源及旧记录不能通过普通节点编辑改写。',
        '进度调整须由用户注明理由。',
      );
      // Files and passages keep their content in anyone's hands but the system's; a single key
      // outside `displayKeys` refuses the whole update.
      const isOriginal = actor.kind !== 'system' && (kind === 'source' || kind === 'material');
      const isDisplayed = Object.keys(data).every((key) => displayKeys.has(key));
      requireValue(!isOriginal || isDisplayed, '原件和原文只可调整显示名称、备注及工作分类。');
      requireValue(!revision.archived, '请先恢复归档节点再编辑。');
      // The later spread wins: given fields replace the old ones, fields not given stay, and what
      // `followText` returns goes over both.
      appendNodeRevision(
        draft,
        nodeId,
        { ...revision.data, ...data, ...followText(kind, revision.data, data) },
        context,
      );
    }
  }
}

const displayKeys: ReadonlySet<string> = new Set(['title', 'notes', 'workCategory', 'workTags']);

/** A member without a value counts as not given. The copy is ours: whoever asked may go on with theirs. */
function givenFields(data: Partial<NodeData>): Partial<NodeData> {
  // `structuredClone` copies nested values such as `workTags` too, so a later edit of the caller's
  // list can't reach the stored revision.
  return Object.fromEntries(Object.entries(structuredClone(data)).filter(([, value]) => value !== undefined));
}

/*
 * Makes the graph of a case at commit 0 out of its record. One generator does the work, run
 * through at once or in turns, so both ways take the same steps. It first lets the items write
 * seeds, then turns these into nodes, revisions and relations, and finally checks the whole state
 * before handing it out. Where a seed has no time of its own, that of the context is used.
 */
import type { Actor, Matter } from '../../../../common/case.ts';
import type {
  AuditEvent,
  CaseGraphState,
  GraphNode,
  GraphRelation,
  NodeRevision,
  RelationRevision,
} from '../../../../common/graph-records.ts';
import { inTurns } from '../../../../base/turn-taker.ts';
import { atOnce, type Steps } from '../../../../common/case-graph/steps.ts';
import { withoutEmpty } from '../../../../common/case-graph/graph-draft.ts';
import { seedItems } from './seed-items.ts';
import { type DeliverySeed, writeStepwise } from './seeds.ts';
import { stableId } from './stable-id.ts';
import { trustedContext, type TrustedContext } from '../../../../common/case-graph/trusted-context.ts';
import { checkStepwise } from '../../../../common/case-graph/validate-graph.ts';

const stepLength = 1000;

/** The record doesn't tell who made what it holds. */
const importedActor: Actor = { kind: 'system', id: 'legacy-import' };

/** The graph that a case begins with: everything its record holds, and only the history that the record knows. */
export function seedFromMatter(matter: Matter, context: TrustedContext): CaseGraphState {
  return atOnce(seedStepwise(matter, context));
}

/** The same for a case of any size, without holding anybody else up. */
export function seedInTurns(matter: Matter, context: TrustedContext): Promise<CaseGraphState> {
  return inTurns(seedStepwise(matter, context));
}

function* seedStepwise(matter: Matter, context: TrustedContext): Steps<CaseGraphState> {
  // Called for its check alone: a context that it refuses throws before any item is written.
  trustedContext(context);
  const { actor, at, id } = context;
  const { id: caseId } = matter;
  const seeds = yield* writeStepwise(matter, seedItems(matter));

  // The map keeps the order in which nodes were first written, so the case comes first.
  const nodes = Array.from(seeds.nodes.values(), (seed): GraphNode => ({
    id: seed.id,
    caseId,
    kind: seed.kind,
    currentRevisionId: seed.current.id,
    createdAt: seed.createdAt ?? at,
  }));
  yield;
  // The one who seeds answers for the revision of the case; the rest goes to the import actor.
  // Members that are `undefined` serve to clear an older value, which a first revision doesn't
  // have.
  const nodeRevisions = seeds.revisions.map((seed): NodeRevision => ({
    id: seed.id,
    nodeId: seed.nodeId,
    commit: 0,
    at: seed.at ?? at,
    actor: seed.nodeId === caseId ? actor : importedActor,
    data: withoutEmpty(seed.data),
    archived: false,
    review: seed.review,
  }));
  yield;
  const relations: GraphRelation[] = [];
  const relationRevisions: RelationRevision[] = [];
  // This `id` hides the function of the same name from the context, which is needed again after
  // the loop.
  for (const { id, kind, from, to, targetRevisionId } of seeds.relations.values()) {
    // Holds at 0, 1000, 2000 and so on, so there is a pause before the first relation and then
    // before the 1001st.
    if (relations.length % stepLength === 0) yield;
    // Derived from the relation, so seeding the record again gives the same revision, unlike the
    // commit, whose identifier is drawn from the context.
    const revisionId = stableId(caseId, `baseline-relation:${id}`);
    relations.push({ id, caseId, kind, from, to, currentRevisionId: revisionId, createdAt: at });
    relationRevisions.push({
      id: revisionId,
      relationId: id,
      commit: 0,
      at,
      actor: importedActor,
      archived: false,
      ...(targetRevisionId !== undefined && { targetRevisionId }),
    });
  }
  // Lists all revisions made above, since each of them says that it belongs to commit 0.
  const commit = {
    id: id(),
    number: 0,
    parent: null,
    at,
    actor,
    reason: '迁移基线：仅保留已知历史，迁移前全案时间旅行不可用。',
    nodeRevisionIds: nodeRevisions.map(({ id }) => id),
    relationRevisionIds: relationRevisions.map(({ id }) => id),
    baseline: true,
  };
  const detail = '旧材料、成果版本及局部历史已保留；未补造缺失操作者或全案历史。';
  const baseline: AuditEvent = { id: id(), caseCommit: 0, at, actor, kind: 'baseline', detail };
  return yield* checkStepwise({
    schemaVersion: 1,
    caseId,
    currentCommit: 0,
    baselineAt: at,
    nodes,
    nodeRevisions,
    relations,
    relationRevisions,
    commits: [commit],
    audit: [...seeds.deliveries.map((delivery) => deliveryEvent(delivery, 0, importedActor)), baseline],
    grants: [],
  });
}

/**
 * The seed knows neither commit nor actor, so the caller names both. Its other fields go into the
 * event under their own names.
 */
export function deliveryEvent(delivery: DeliverySeed, caseCommit: number, actor: Actor): AuditEvent {
  const { id, ...fields } = delivery;
  return { id, caseCommit, actor, kind: 'milestone', milestone: 'delivered', ...fields };
}

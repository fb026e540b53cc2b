/*
 * Holds the four writes to a case's graph and the check made before an existing result is edited.
 * A write enters the case's queue, reads the stored state, has the shared graph functions compute
 * the next graph, and stores that against the commit it was computed from. Changes and restores
 * also project the new graph onto the matter, while grants and revocations store the matter as it
 * was read. Once a change or restore has left the queue, the owed files are written and a fresh
 * snapshot is returned.
 */
import { isRecord } from '../../../common/read-json.ts';
import { snapshot } from './read-graph.ts';
import { randomUUID } from 'node:crypto';
import type { Actor } from '../../../common/case.ts';
import type {
  CaseGraphChangeRequest,
  CaseGraphGrantRequest,
  CaseGraphRestoreRequest,
  CaseGraphSnapshot,
  CaseGraphState,
  Grant,
} from '../../../common/graph-records.ts';
import type { GraphContext } from './graph-context.ts';
import { digest } from './digest.ts';
import { requireActiveStage, requireHostWritePolicy } from './host-policy.ts';
import { applyChangeSet } from '../../../common/case-graph/apply-change-set.ts';
import { commitToBuildOn } from '../../../common/case-graph/commit-to-build-on.ts';
import { GraphPermissionError, requireValue } from '../../../common/case-graph/errors.ts';
import { graphAt } from '../../../common/case-graph/graph-at.ts';
import { createGrant, matchingGrantedScope, revokeGrant } from '../../../common/case-graph/grants.ts';
import { findById } from '../../../common/case-graph/growing-lists.ts';
import { restoreNodes } from '../../../common/case-graph/restore-nodes.ts';
import { writeOwed } from '../files/write-owed.ts';
import { projectMatter } from './project-matter.ts';

/** What lawyers and agents change in the graph of a case. Each of these takes the case's queue. */

const never = () => false;

export async function change(
  service: GraphContext,
  id: string,
  request: CaseGraphChangeRequest,
  actor: Actor,
  cancelled = never,
  hostAuthorized = false,
): Promise<CaseGraphSnapshot> {
  await service.store.serial(id, async () => {
    requireValue(isRecord(request), '图修改批次必须是对象。');
    const stored = await service.state(id);
    const { matter, graph } = stored;
    const context = service.context(actor);
    // An empty id counts as none. Without an id of its own, a call gets a new one each time, so
    // its repetition isn't recognised.
    const commandId = request.commandId || randomUUID();
    // The session a request names is dropped. Only the actor's own session is recorded, and the
    // member is absent when he has none.
    const { sourceSessionId: _, ...given } = request;
    const accepted = {
      ...given,
      commandId,
      ...(actor.sessionId !== undefined && { sourceSessionId: actor.sessionId }),
    };
    // Taken from the request as it came, before the commit to build on is worked out, so a repeat
    // gives the same signature though the graph has moved on. The order of the members counts,
    // too.
    const signature = digest({ id, input: accepted, actor });
    // A call that is made again, even after a restart, gets the earlier result.
    const receipt = await service.receipt(id, commandId);
    if (receipt && receipt.signature !== signature) throw new Error('变更命令标识已用于其他内容');
    // This leaves only the queue. Owed files are still tried below, and the snapshot returned is
    // today's, which may hold later commits.
    if (receipt) return;

    const expectedCaseCommit = commitToBuildOn(graph, accepted, actor);
    if (hostAuthorized) {
      requireHostWritePolicy(matter);
      // The stages are checked on the graph as it is before the change.
      if (Array.isArray(accepted.changes)) requireActiveStage(matter, graphAt(graph), accepted.changes);
    }
    const next = applyChangeSet(graph, { ...accepted, expectedCaseCommit }, context, hostAuthorized);
    const projected = await projectMatter(service.store, stored, next, context);
    // The last moment to cancel. After the next line the change stands, and cancelling concerns
    // only the writing of files.
    if (cancelled()) throw new Error('任务已取消，图变更未提交');
    await service.put({ ...projected, commandId, signature, expectedCommit: graph.currentCommit });
  });
  return written(service, id, cancelled);
}

export async function restore(
  service: GraphContext,
  id: string,
  request: CaseGraphRestoreRequest,
  actor: Actor,
): Promise<CaseGraphSnapshot> {
  await service.store.serial(id, async () => {
    const stored = await service.state(id);
    const context = service.context(actor);
    // No receipt is looked up here, so a repeated restore is worked out anew on the graph as it
    // then stands.
    const next = restoreNodes(stored.graph, request, context);
    const projected = await projectMatter(service.store, stored, next, context);
    const payload = { kind: 'restore', input: request };
    await service.persist(projected.matter, projected.graph, stored.graph.currentCommit, payload);
  });
  return written(service, id);
}

/** The change is stored by now: what can't be written into the case folder is told with it, and tried again later. */
async function written(service: GraphContext, id: string, cancelled = never): Promise<CaseGraphSnapshot> {
  try {
    await writeOwed(service.store, id, { cancelled });
  } catch (error) {
    // Thrown further, this error would make a stored change look like a failed one.
    console.error(`[case-graph] the new files of the case ${id} could not be written into its folder`, error);
  }
  return snapshot(service, id);
}

export function grant(service: GraphContext, id: string, request: CaseGraphGrantRequest, actor: Actor): Promise<Grant> {
  return service.store.serial(id, async () => {
    const { matter, graph } = await service.state(id);
    const next = createGrant(graph, request, service.context(actor));
    await service.persist(matter, next, graph.currentCommit, { kind: 'grant', input: request });
    // Relies on createGrant putting the new grant at the end of the list.
    return next.grants.at(-1)!;
  });
}

export function revoke(service: GraphContext, id: string, grantId: string, actor: Actor): Promise<void> {
  return service.store.serial(id, async () => {
    const { matter, graph } = await service.state(id);
    const next = revokeGrant(graph, grantId, service.context(actor));
    await service.persist(matter, next, graph.currentCommit, { kind: 'revoke', grantId });
  });
}

/** `nodeId` may be the id of a result's record, too. */
export async function authorizeLegacyEdit(
  service: GraphContext,
  id: string,
  nodeId: string,
  hostAuthorized = false,
): Promise<void> {
  const { graph, matter } = await service.state(id);
  const logicalId = findById(graph.nodes, nodeId)?.id ?? nodeOfArtifact(graph, nodeId);
  if (logicalId === undefined) throw new Error('已有成果不属于当前案件图');
  // An agent without the host's authorization needs a grant for the node. With it, the grant isn't
  // asked for, but the matter's policy and the stage are.
  if (!hostAuthorized) return requireAgentScope(graph, logicalId, service.context().actor);
  requireHostWritePolicy(matter);
  requireActiveStage(matter, graphAt(graph), [logicalId]);
}

function nodeOfArtifact(graph: CaseGraphState, artifactId: string): string | undefined {
  // All revisions are searched, not only the current ones, so the id of an earlier draft still
  // leads to its node.
  const revision = graph.nodeRevisions.find(({ data }) => {
    const { artifact } = (data.legacyData ?? {}) as { artifact?: { id?: string } };
    return artifact?.id === artifactId;
  });
  return revision?.nodeId;
}

function requireAgentScope(graph: CaseGraphState, nodeId: string, actor: Actor): void {
  if (actor.kind !== 'agent' || matchingGrantedScope(graph, actor).has(nodeId)) return;
  throw new GraphPermissionError('修改已有节点需要本案有效的节点或分支授权；请先在案件图中授权。');
}

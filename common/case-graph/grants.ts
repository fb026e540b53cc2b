/*
 * Keeps the grants of a case and works out which nodes they open to an actor. A grant resolves to
 * a set of node ids, and nodeAllowed holds a single node against such a set. Creating and revoking
 * leave the given state as it is and return a new one, in which the changed grants and an audit
 * event go together. Revoked grants stay in the list and are passed over when a scope is worked
 * out.
 */
import { type CaseGraphGrantRequest, type CaseGraphState, type Grant, grantScopes } from '../graph-records.ts';
import type { Actor } from '../case.ts';
import { currentNode, relationHeadOf } from './current-node.ts';
import { GraphPermissionError, requireValue } from './errors.ts';
import { findById } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';
import { trustedContext, type TrustedContext } from './trusted-context.ts';

/** What a lawyer lets agents change, until it is taken back or the account is switched. */

export type Scope = ReadonlySet<string>;

export function human({ actor }: TrustedContext): void {
  if (actor.kind !== 'human') throw new GraphPermissionError('该动作只能由用户确认。');
}

/** Without a scope everything is allowed. */
export function nodeAllowed(scope: Scope | undefined, nodeId: string): void {
  if (scope && !scope.has(nodeId)) throw new GraphPermissionError('修改对象超出用户授权节点范围。');
}

/** The nodes that a grant opens to this actor. */
export function grantedScope(state: CaseGraphState, grantId: string | undefined, actor: Actor): Set<string> {
  const grant = findById(state.grants, grantId ?? '');
  // A grant without an agentId serves any actor of its account, one with an agentId only that
  // agent.
  const isValid =
    grant !== undefined &&
    grant.revokedAt === undefined &&
    grant.caseId === state.caseId &&
    grant.accountId === actor.accountId &&
    (grant.agentId === undefined || grant.agentId === actor.id);
  if (!isValid) throw new GraphPermissionError('案件图修改授权不存在、已撤销或属于其他账号。');
  // Read from the nodes of the given state, so a grant for the case also covers nodes that were
  // made after it.
  if (grant.scope === 'case') return new Set(state.nodes.map(({ id }) => id));
  const scope = new Set(grant.nodeIds);
  if (grant.scope === 'nodes') return scope;
  // A set goes on with what is added on the way.
  for (const nodeId of scope) {
    // Follows containment downwards: a grant on a stage that contains a task with a subtask opens
    // all three. An archived relation leads no further. A loop ends too, since a set takes an id
    // only once.
    for (const { id, kind, to } of relationsOf(state, 'from', nodeId)) {
      if (kind === 'contains' && !relationHeadOf(state, id)!.archived) scope.add(to);
    }
  }
  return scope;
}

/** Everything that any grant opens to this actor. */
export function matchingGrantedScope(state: CaseGraphState, actor: Actor): Set<string> {
  const scope = new Set<string>();
  for (const { id } of state.grants) {
    try {
      for (const nodeId of grantedScope(state, id, actor)) scope.add(nodeId);
    } catch (error) {
      // A grant that is revoked or meant for someone else makes grantedScope throw; here it merely
      // adds nothing. Other errors are passed on.
      if (!(error instanceof GraphPermissionError)) throw error;
    }
  }
  return scope;
}

export function createGrant(
  state: CaseGraphState,
  { scope, nodeIds, agentId }: CaseGraphGrantRequest,
  context: TrustedContext,
): CaseGraphState {
  trustedContext(context);
  human(context);
  requireValue((grantScopes as readonly unknown[]).includes(scope), '授权范围无效。');
  // Taken as unknown because the request may not have the form that its type promises.
  const nodes: unknown = nodeIds;
  requireValue(scope === 'case' || (Array.isArray(nodes) && nodes.length > 0), '请选择授权节点。');
  const distinct = [...new Set(nodeIds)];
  // Called only for its refusal: an id without a node in this case throws before anything is
  // recorded. That goes for ids sent along with the scope 'case' too.
  for (const nodeId of distinct) currentNode(state, nodeId);
  const { actor, at, id } = context;
  const grant: Grant = {
    id: id(),
    caseId: state.caseId,
    ...(actor.accountId !== undefined && { accountId: actor.accountId }),
    ...(agentId !== undefined && { agentId }),
    scope,
    nodeIds: distinct,
    createdAt: at,
    createdBy: actor.id,
  };
  // The event needs the id of the grant, so the grant is built first. The event then gets an id of
  // its own.
  const told = withEvent(state, context, 'grantCreated', grant.id, `持续本案授权：${scope}；直至撤销或账号切换。`);
  return { ...told, grants: [...state.grants, grant] };
}

export function revokeGrant(state: CaseGraphState, grantId: string, context: TrustedContext): CaseGraphState {
  trustedContext(context);
  human(context);
  requireValue(findById(state.grants, grantId), '授权不存在于当前案件。');
  return revoke(state, grantId, context, '用户撤销案件图修改授权。');
}

/** Takes back everything that was granted by an account that is left. */
export function invalidateGrantsForAccount(
  state: CaseGraphState,
  accountId: string,
  context: TrustedContext,
): CaseGraphState {
  trustedContext(context);
  // Less strict than human(): only agents are refused here.
  if (context.actor.kind === 'agent') throw new GraphPermissionError('Agent不能改变案件图授权。');
  // Grants revoked earlier are left out, so they keep their first time and actor and get no second
  // event.
  const open = state.grants.filter((grant) => grant.revokedAt === undefined && grant.accountId === accountId);
  // Each grant gets its own audit event. With none open, the given state itself comes back.
  return open.reduce((next, { id }) => revoke(next, id, context, '账号切换或退出后，原案件图授权永久失效。'), state);
}

function revoke(state: CaseGraphState, grantId: string, context: TrustedContext, detail: string): CaseGraphState {
  const { actor, at } = context;
  // The record is marked, not removed, so it still tells who ended the grant and when.
  const revoked = (grant: Grant) => (grant.id === grantId ? { ...grant, revokedAt: at, revokedBy: actor.id } : grant);
  return { ...withEvent(state, context, 'grantRevoked', grantId, detail), grants: state.grants.map(revoked) };
}

function withEvent(
  state: CaseGraphState,
  { actor, at, id }: TrustedContext,
  kind: 'grantCreated' | 'grantRevoked',
  grantId: string,
  detail: string,
): CaseGraphState {
  // Grants make no commit of their own: the event carries the current number, which stays as it
  // is.
  const event = { id: id(), caseCommit: state.currentCommit, at, actor, kind, grantId, detail } as const;
  return { ...state, audit: [...state.audit, event] };
}

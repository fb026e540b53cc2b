/*
 * Brackets the writing of one commit. The opening step checks the request and hands out a draft
 * with the next commit number, the caller writes into it, and the closing step adds the commit
 * entry and an audit event, checks what differs from the state before, and returns the new state.
 * The stepwise form does the same in pieces that a caller can pause between. Amending reopens a
 * finished state under its old commit number.
 */
import type { CaseCommit, CaseGraphChangeRequest, CaseGraphRestoreRequest, CaseGraphState } from '../graph-records.ts';
import { atOnce, type Steps } from './steps.ts';
import { GraphConflictError, text } from './errors.ts';
import { grantedScope } from './grants.ts';
import { appendAudit, draftGraph, type GraphDraft, stateOf } from './graph-draft.ts';
import { trustedContext, type TrustedContext } from './trusted-context.ts';
import { checkRecords } from './validate-graph.ts';
import { mayHaveCycle, validateTopology } from './validate-topology.ts';

type Request = CaseGraphChangeRequest | CaseGraphRestoreRequest;

/** A change adds exactly one commit: what is written between `beginChange` and `finishChange` belongs to it. */
export function beginChange(
  state: CaseGraphState,
  request: Request,
  context: TrustedContext,
  hostAuthorized = false,
): { draft: GraphDraft; scope: Set<string> | undefined } {
  trustedContext(context);
  const { expectedCaseCommit, reason, grantId } = request;
  // A request made against commit 7 is refused once the state is at 8. The checks stand before the
  // draft because drafting already passes the right to grow from the old lists to their copies.
  if (expectedCaseCommit !== state.currentCommit) {
    throw new GraphConflictError(state.currentCommit, expectedCaseCommit, request);
  }
  text(reason, '修改理由', 2000);
  // An agent does without a scope only if the host authorized it and it names no grant. Naming one
  // limits it to that grant even then.
  const isLimited = context.actor.kind === 'agent' && (!hostAuthorized || Boolean(grantId));
  const scope = isLimited ? grantedScope(state, grantId, context.actor) : undefined;
  return { draft: nextCommit(state), scope };
}

export function nextCommit(state: CaseGraphState): GraphDraft {
  const draft = draftGraph(state);
  // Raised before anything is written: revisions and audit events take their commit number from
  // the draft.
  draft.currentCommit += 1;
  return draft;
}

/** Closes the commit. `before` is the state that it was begun from. */
export function finishChange(
  before: CaseGraphState,
  draft: GraphDraft,
  request: Request,
  context: TrustedContext,
): CaseGraphState {
  return atOnce(finishStepwise(before, draft, request, context));
}

export function* finishStepwise(
  before: CaseGraphState,
  draft: GraphDraft,
  request: Request,
  context: TrustedContext,
): Steps<CaseGraphState> {
  const { actor, at, id } = context;
  const commandId = 'commandId' in request && request.commandId;
  const sourceSessionId = 'sourceSessionId' in request && request.sourceSessionId;
  draft.commits.push({
    id: id(),
    number: draft.currentCommit,
    parent: draft.currentCommit - 1,
    at,
    actor,
    reason: request.reason,
    ...writtenSince(before, draft),
    ...(sourceSessionId && { sourceSessionId }),
    ...(commandId && { commandId }),
  });
  appendAudit(draft, context, {
    kind: 'fromCommit' in request ? 'restored' : 'change',
    ...(request.grantId !== undefined && { grantId: request.grantId }),
    detail: request.reason,
  });
  return yield* checkedSince(before, draft);
}

/** Writes more into a commit that isn't stored yet. `before` is the state that the commit was begun from. */
export function amendChange(
  before: CaseGraphState,
  state: CaseGraphState,
  write: (draft: GraphDraft) => void,
): CaseGraphState {
  const draft = draftGraph(state);
  write(draft);
  // The entry keeps its id, number and reason, but its id lists are made anew from `before`. With
  // 10 revisions before, 2 from the commit and 1 from `write`, it names 3.
  draft.commits.push({ ...draft.commits.pop()!, ...writtenSince(before, draft) });
  return atOnce(checkedSince(before, draft));
}

function writtenSince(
  before: CaseGraphState,
  { nodeRevisions, relationRevisions }: GraphDraft,
): Pick<CaseCommit, 'nodeRevisionIds' | 'relationRevisionIds'> {
  // Relies on revisions being added at the end and replaced only in place, so whatever lies behind
  // the old length is new.
  return {
    nodeRevisionIds: nodeRevisions.slice(before.nodeRevisions.length).map(({ id }) => id),
    relationRevisionIds: relationRevisions.slice(before.relationRevisions.length).map(({ id }) => id),
  };
}

/** Everything older was checked when it was written. */
function* checkedSince(before: CaseGraphState, draft: GraphDraft): Steps<CaseGraphState> {
  // Compares by identity: a node or relation with a new current revision is a new object at its
  // old place, and an added one meets undefined there.
  const changed = <Item>(list: readonly Item[], old: readonly Item[]) =>
    list.filter((item, position) => item !== old[position]);
  const records = {
    nodes: changed(draft.nodes, before.nodes),
    nodeRevisions: draft.nodeRevisions.slice(before.nodeRevisions.length),
    relations: changed(draft.relations, before.relations),
    relationRevisions: draft.relationRevisions.slice(before.relationRevisions.length),
  };
  yield* checkRecords(draft, records);
  // The whole graph is walked only if these changes could have closed a circle.
  if (mayHaveCycle(before, draft, records)) validateTopology(draft);
  return stateOf(before, draft);
}

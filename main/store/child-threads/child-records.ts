/*
 * Tells which thread is a child of which, comparing workspace id and session id together, so equal
 * session ids in two workspaces don't count as the same thread. The two list checks at the end
 * rest on the checks for a single child, so a rule changed there holds for both.
 */
import type { OrchestrationChild } from '../../../common/orchestration.ts';
import type { SessionRef } from '../../../common/state.ts';

type ChildSession = Pick<OrchestrationChild, 'childWorkspaceId' | 'childSessionId'>;

export function childSessionOf(child: ChildSession): SessionRef {
  return { workspaceId: child.childWorkspaceId, sessionId: child.childSessionId };
}

/** A child kept from a time when children had no session of their own: it is listed, and nothing else. */
export function isLegacyChild(child: ChildSession): boolean {
  return child.childSessionId === '';
}

export function isChildOf(child: OrchestrationChild, parent: SessionRef): boolean {
  return child.parentWorkspaceId === parent.workspaceId && child.parentSessionId === parent.sessionId;
}

export function isSessionOfChild(child: OrchestrationChild, session: SessionRef): boolean {
  const isSame = child.childWorkspaceId === session.workspaceId && child.childSessionId === session.sessionId;
  // A legacy child names no session, so it must not match a reference, even one whose two ids
  // compare equal.
  return isSame && !isLegacyChild(child);
}

export function hasOrchestrationParentSession(children: readonly OrchestrationChild[], session: SessionRef): boolean {
  return children.some((child) => isChildOf(child, session));
}

export function hasOrchestrationChildSession(children: readonly OrchestrationChild[], session: SessionRef): boolean {
  return children.some((child) => isSessionOfChild(child, session));
}

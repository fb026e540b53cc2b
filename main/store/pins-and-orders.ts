import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { changed } from './changed.ts';
import { reconcilePinnedSessionOrder } from './pinned-order.ts';
import { replaceSessionRecord } from './session-records.ts';
import type { DesktopAppStore } from './store.ts';
import { saveAndEmit } from './persistence.ts';
import { withError } from './errors.ts';

export async function setSessionPinned(
  store: DesktopAppStore,
  target: SessionRef,
  pinned: boolean,
): Promise<DesktopAppState> {
  await store.initialize();
  const key = sessionKey(target);
  const record = store.findSessionRecord(target);
  if (!record) return withError(store, new Error(`Unknown session: ${key}`));
  if (pinned && record.archivedAt) return withError(store, new Error(`Cannot pin archived session: ${key}`));

  const { sessionState } = store;
  const pins = sessionState.pinnedAtBySession;
  const pinnedAt = pinned ? (pins.get(key) ?? new Date().toISOString()) : undefined;
  if (pins.get(key) === pinnedAt && record.pinnedAt === pinnedAt) return store.state;
  if (pinnedAt) pins.set(key, pinnedAt);
  else pins.delete(key);
  const order = sessionState.pinnedSessionOrder.filter((other) => other !== key);
  sessionState.pinnedSessionOrder = reconcilePinnedSessionOrder(pins, [key, ...order]);
  return saveAndEmit(store, {
    workspaces: replaceSessionRecord(store.state.workspaces, target, (session) => changed(session, { pinnedAt })),
    pinnedAtBySession: Object.fromEntries(pins),
    pinnedSessionOrder: sessionState.pinnedSessionOrder,
    lastError: undefined,
  });
}

export async function reorderPinnedSessions(
  store: DesktopAppStore,
  order: readonly string[],
): Promise<DesktopAppState> {
  await store.initialize();
  const { sessionState } = store;
  sessionState.pinnedSessionOrder = reconcilePinnedSessionOrder(sessionState.pinnedAtBySession, order);
  return saveAndEmit(store, { pinnedSessionOrder: sessionState.pinnedSessionOrder, lastError: undefined });
}

/** Worktrees follow their project, so only projects have a place of their own. */
export async function reorderWorkspaces(store: DesktopAppStore, order: readonly string[]): Promise<DesktopAppState> {
  await store.initialize();
  const projects = new Set(
    store.state.workspaces.filter((workspace) => workspace.kind === 'primary').map((workspace) => workspace.id),
  );
  const workspaceOrder = [...new Set(order)].filter((id) => projects.has(id));
  return saveAndEmit(store, { workspaceOrder, lastError: undefined });
}

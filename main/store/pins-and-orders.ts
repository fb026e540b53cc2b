/*
 * Pins and unpins conversations and stores the order of pins and projects. Each change waits until
 * the store is initialized, works out the new order and hands it to saveAndEmit, which shows it
 * before it is saved. The pinned order lives in sessions.pinnedOrder and in the state, so both are
 * given the same array.
 */
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { changed } from '../../common/changed.ts';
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
  if (!record) return withError(store, new Error('This conversation is no longer in the list.'));
  if (pinned && record.archivedAt) return withError(store, new Error('Restore this conversation before you pin it.'));

  const { sessions } = store;
  const memory = sessions.of(target);
  // A session that is pinned already keeps its time.
  const pinnedAt = pinned ? (memory.pinnedAt ?? new Date().toISOString()) : undefined;
  // Nothing is saved only when memory and record both agree; if one of them differs, the rest runs
  // and brings them together.
  if (memory.pinnedAt === pinnedAt && record.pinnedAt === pinnedAt) return store.state;
  memory.pinnedAt = pinnedAt;
  // Collected after the memory has changed, or the order would be worked out from the old pins.
  const pinnedAtBySession = sessions.collect((other) => other.pinnedAt);
  const order = sessions.pinnedOrder.filter((other) => other !== key);
  // The key goes first: with b and c pinned, pinning a gives a, b, c. When unpinning, the
  // reconciling drops it, as it keeps only keys that have a time.
  sessions.pinnedOrder = reconcilePinnedSessionOrder(pinnedAtBySession, [key, ...order]);
  return saveAndEmit(store, {
    workspaces: replaceSessionRecord(store.state.workspaces, target, (session) => changed(session, { pinnedAt })),
    pinnedAtBySession,
    pinnedSessionOrder: sessions.pinnedOrder,
    lastError: undefined,
  });
}

export async function reorderPinnedSessions(
  store: DesktopAppStore,
  order: readonly string[],
): Promise<DesktopAppState> {
  await store.initialize();
  const { sessions } = store;
  const pinnedAtBySession = sessions.collect((memory) => memory.pinnedAt);
  // The given order may be out of date: with b and c pinned, [c, x] becomes [c, b].
  sessions.pinnedOrder = reconcilePinnedSessionOrder(pinnedAtBySession, order);
  return saveAndEmit(store, { pinnedSessionOrder: sessions.pinnedOrder, lastError: undefined });
}

/** Worktrees follow their project, so only projects have a place of their own. */
export async function reorderWorkspaces(store: DesktopAppStore, order: readonly string[]): Promise<DesktopAppState> {
  await store.initialize();
  const projects = new Set(
    store.state.workspaces.filter((workspace) => workspace.kind === 'primary').map((workspace) => workspace.id),
  );
  // Unlike pins, projects left out are not appended. A repeated id keeps its first place: [p2, p2,
  // p1] becomes [p2, p1].
  const workspaceOrder = [...new Set(order)].filter((id) => projects.has(id));
  return saveAndEmit(store, { workspaceOrder, lastError: undefined });
}

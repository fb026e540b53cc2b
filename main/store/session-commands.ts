import { sessionKey, type SessionRef } from '../../common/state.ts';
import { recordSessionError } from './errors.ts';
import { hasPendingDialogs } from './extension-ui.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import type { DesktopAppStore } from './store.ts';
import { syncDerivedSessionState } from './derived-session-state.ts';

/** Reads the session's slash commands anew; the caller publishes. */
export async function refreshSessionCommands(store: DesktopAppStore, session: SessionRef): Promise<void> {
  const commands = await store.driver.getSessionCommands(session);
  const { live } = store.sessions.of(session);
  live.commands = reuseUnchanged(live.commands, commands);
}

/**
 * The same beside everything else, for reports that come in bursts: one read at a time for each session, and one
 * more for all that was asked meanwhile. Returns at once.
 */
export function refreshSessionCommandsCoalesced(store: DesktopAppStore, session: SessionRef): void {
  const memory = store.sessions.of(session);
  const running = memory.commandRefresher;
  if (running) {
    running.dirty = true;
    return;
  }
  const refresher = { dirty: false };
  memory.commandRefresher = refresher;
  refreshWhileAsked(store, session, refresher).catch((error: unknown) => {
    console.error(`[app-store] failed to publish the commands of ${sessionKey(session)}`, error);
  });
}

async function refreshWhileAsked(
  store: DesktopAppStore,
  session: SessionRef,
  refresher: { dirty: boolean },
): Promise<void> {
  const memory = store.sessions.of(session);
  let hasRefreshed = false;
  do {
    refresher.dirty = false;
    if (!memory.live.unsubscribe) break;
    try {
      await refreshSessionCommands(store, session);
      hasRefreshed = true;
    } catch (error) {
      console.error(`[app-store] coalesced session command refresh failed for ${sessionKey(session)}`, error);
    }
  } while (refresher.dirty);
  memory.commandRefresher = undefined;
  if (!memory.live.unsubscribe) {
    memory.live.commands = undefined;
  } else if (hasRefreshed) {
    store.state = syncDerivedSessionState(store, store.state, session);
    store.emit();
  }
}

export async function refreshSessionCommandsForWorkspace(store: DesktopAppStore, workspaceId: string): Promise<void> {
  await forEachSession(store, liveSessionsOf(store, workspaceId), (session) => refreshSessionCommands(store, session));
}

/** Lets the workspace's open sessions take up changed skills and extensions; a session that asks something stays. */
export async function reloadSessionsForWorkspace(store: DesktopAppStore, workspaceId: string): Promise<void> {
  const sessions = liveSessionsOf(store, workspaceId).filter((session) => !hasPendingDialogs(store, session));
  await forEachSession(store, sessions, (session) => store.driver.reloadSession(session));
}

/** Side by side. A session that fails keeps its error for itself: what the user changed is saved and holds. */
async function forEachSession(
  store: DesktopAppStore,
  sessions: readonly SessionRef[],
  work: (session: SessionRef) => Promise<void>,
): Promise<void> {
  await Promise.all(
    sessions.map((session) => work(session).catch((error: unknown) => recordSessionError(store, session, error))),
  );
}

/** The sessions that are in use: selected, subscribed, or with commands read before. */
function liveSessionsOf(store: DesktopAppStore, workspaceId: string): SessionRef[] {
  const sessions = store.state.workspaces.find((workspace) => workspace.id === workspaceId)?.sessions ?? [];
  return sessions
    .map((session) => ({ workspaceId, sessionId: session.id }))
    .filter((session) => {
      const live = store.sessions.find(session)?.live;
      return store.isSelectedSession(session) || live?.unsubscribe !== undefined || live?.commands !== undefined;
    });
}

import type {
  SessionTree,
  SessionTreeNavigationOptions,
  SessionTreeNavigationResult,
} from '../../common/session-tree.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from './store.ts';
import { refreshState } from './rebuild.ts';
import { refreshSessionCommands } from './session-commands.ts';
import { ensureSessionReady, reloadTranscriptFromDriver } from './session-loading.ts';

/** Failures here go to the page that asked, not into the state. */
export async function getSessionTree(store: DesktopAppStore, target: SessionRef): Promise<SessionTree> {
  await store.initialize();
  await ensureSessionReady(store, target);
  return store.driver.getSessionTree(target);
}

/** Goes to another entry of the tree. A summary of the branch that is left takes a model as long as it takes. */
export async function moveInSessionTree(
  store: DesktopAppStore,
  target: SessionRef,
  entryId: string,
  options: SessionTreeNavigationOptions,
): Promise<SessionTreeNavigationResult> {
  await store.initialize();
  await ensureSessionReady(store, target);
  return store.driver.navigateSessionTree(target, entryId, options);
}

/** Shows the session as the move left it. Who selected another one meanwhile stays there. */
export async function applySessionTreeMove(
  store: DesktopAppStore,
  target: SessionRef,
  result: SessionTreeNavigationResult,
): Promise<{ state: DesktopAppState; result: SessionTreeNavigationResult }> {
  if (result.cancelled || result.aborted) return { state: store.state, result };
  await reloadTranscriptFromDriver(store, target);
  await refreshSessionCommands(store, target);
  return { state: await refreshState(store, { clearLastError: true, markSelectedSessionViewed: false }), result };
}

import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { HostUiResponse } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { removePendingDialog } from '../store/extension-ui.ts';
import { withSessionError } from '../store/errors.ts';
import { refreshState } from '../store/rebuild.ts';

/**
 * Passes a window's answer on. Not queued: what holds the request queue may wait for it. So the selection may be that of
 * another window, and errors are the asking session's own.
 */
export async function respondToHostUiRequest(
  store: DesktopAppStore,
  session: SessionRef,
  response: HostUiResponse,
): Promise<DesktopAppState> {
  await store.initialize();
  removePendingDialog(store, session, response.requestId);
  try {
    await store.driver.respondToHostUiRequest(session, response);
    store.clearSessionError(session);
    return await refreshState(store);
  } catch (error) {
    return withSessionError(store, session, error);
  }
}

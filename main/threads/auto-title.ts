/*
 * Requests a title for a new thread in the background of its life and applies it only if it is
 * still wanted. Each request has a signal, which can stop the generation, and a token, which shows
 * whether a late result still belongs to the pending request. The pending entry is stored on the
 * session before generation begins, so others can cancel it from the start.
 */
import { sessionKey, type SessionRef } from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE } from '../../common/transcript.ts';
import type { RuntimeDriver, WorkspaceRef } from '../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { refreshState } from '../store/rebuild.ts';

/**
 * Taken from the driver's own signature, so the options here follow it when it changes.
 */
type TitleOptions = Parameters<RuntimeDriver['generateThreadTitle']>[1];

/** Has a title made for a new thread; it is given up when the user names, archives or moves the thread. */
export async function startAutoTitle(
  store: DesktopAppStore,
  session: SessionRef,
  workspace: WorkspaceRef,
  options: Omit<TitleOptions, 'signal'>,
): Promise<void> {
  const controller = new AbortController();
  const requestToken = crypto.randomUUID();
  store.setPendingAutoTitle(session, { requestToken, cancel: () => controller.abort() });
  const { signal } = controller;
  await generateAndApplyAutoTitle(store, session, workspace, { ...options, requestToken, signal });
}

/** Never fails: without a title the thread keeps its placeholder. */
async function generateAndApplyAutoTitle(
  store: DesktopAppStore,
  session: SessionRef,
  workspace: WorkspaceRef,
  { requestToken, ...options }: TitleOptions & { requestToken: string },
): Promise<void> {
  const name = sessionKey(session);
  // False once the entry was cleared or replaced by a newer request. It is asked afresh after the
  // wait, and it keeps this call from clearing another request's entry.
  const isAwaited = () => store.sessions.of(session).live.autoTitle?.requestToken === requestToken;
  try {
    const title = await store.driver.generateThreadTitle(workspace, options);
    if (!title) {
      console.warn(`[app-store] auto-title skipped for ${name}: generation returned empty`);
      if (isAwaited()) store.clearPendingAutoTitle(session);
      return;
    }
    const currentTitle = store.findSessionRecord(session)?.title;
    // The title may have changed during generation. Only the placeholder is replaced, so a name
    // given meanwhile stays.
    if (!isAwaited() || currentTitle !== NEW_THREAD_PLACEHOLDER_TITLE) {
      const pending = store.sessions.of(session).live.autoTitle !== undefined;
      console.warn(
        `[app-store] auto-title skipped for ${name}: pending=${pending} tokenMatch=${isAwaited()} title=${JSON.stringify(currentTitle)}`,
      );
      return;
    }
    store.clearPendingAutoTitle(session);
    await store.driver.renameSession(session, title);
    await refreshState(store);
  } catch (error) {
    // A failed rename or refresh also ends here, not only a failed generation.
    console.warn(`[app-store] auto-title failed for ${name}:`, error);
    if (isAwaited()) store.clearPendingAutoTitle(session);
  }
}

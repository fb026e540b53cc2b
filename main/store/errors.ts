import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { codeOf } from '../../base/coded-error.ts';
import type { DesktopAppStore } from './store.ts';
import { describeStoreError } from './describe-error.ts';
import { persistUiState } from './persistence.ts';

/** Shows the error with the selected session. */
export async function withError(store: DesktopAppStore, error: unknown): Promise<DesktopAppState> {
  const selected = store.selectedSessionRef();
  if (selected) recordSessionError(store, selected, error);
  return publishError(store, describeStoreError(error));
}

/** Keeps the error with its session, which shows it when the user comes there. */
export function recordSessionError(store: DesktopAppStore, session: SessionRef, error: unknown): void {
  store.sessions.of(session).error = { message: describeStoreError(error), ...codeOf(error) };
}

/** Shows the error with its own session, which the user may not be looking at. */
export async function withSessionError(
  store: DesktopAppStore,
  session: SessionRef,
  error: unknown,
): Promise<DesktopAppState> {
  recordSessionError(store, session, error);
  return publishError(store, store.isSelectedSession(session) ? describeStoreError(error) : store.state.lastError);
}

/** At the begin of an action: what fails from here on is news. */
export function forgetSelectedError(store: DesktopAppStore): void {
  const selected = store.selectedSessionRef();
  if (selected) store.clearSessionError(selected);
}

/** What was in the way is gone: nobody is to read it as news. */
export function forgetErrors(store: DesktopAppStore, code: string): void {
  const sentences = store.sessions.forgetErrors(code);
  const { lastError } = store.state;
  if (lastError === undefined || !sentences.has(lastError)) return;
  store.changeState({ lastError: undefined });
  store.emit();
}

export async function withErrorHandling(
  store: DesktopAppStore,
  action: () => Promise<DesktopAppState>,
): Promise<DesktopAppState> {
  try {
    return await action();
  } catch (error) {
    return withError(store, error);
  }
}

async function publishError(store: DesktopAppStore, lastError: string | undefined): Promise<DesktopAppState> {
  store.changeState({ lastError });
  // The disk may be what failed: the user must still learn of the first error.
  await persistUiState(store).catch((error: unknown) => {
    console.error('[app-store] failed to save the UI state', error);
  });
  return store.emit();
}

import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { sessionKey } from '../../common/state.ts';
import type { DesktopAppStore } from './store.ts';

interface LeaseHolder {
  surface?: string;
  pid?: number;
  hostname?: string;
}

/** How the driver names the agent's command-line tool as the holder of a session. */
const COMMAND_LINE_SURFACE = 'cli';

/** True for a session that another process has open. */
function isSessionLeasedError(error: unknown): error is { code: 'SESSION_LEASED'; holder?: LeaseHolder } {
  return typeof error === 'object' && error !== null && 'code' in error && error.code === 'SESSION_LEASED';
}

/** The sentence with which an error is shown. */
export function describeStoreError(error: unknown): string {
  if (isSessionLeasedError(error)) {
    const { holder } = error;
    const place = !holder
      ? 'in another program'
      : `in ${holder.surface === COMMAND_LINE_SURFACE ? 'the agent CLI' : 'another Corvelane instance'} (pid ${holder.pid} on host ${holder.hostname})`;
    return `This session is currently open ${place}. Close it there or wait a few minutes before continuing here.`;
  }
  return error instanceof Error ? error.message : String(error);
}

/** Shows the error with the selected session. */
export async function withError(store: DesktopAppStore, error: unknown): Promise<DesktopAppState> {
  const selected = store.selectedSessionRef();
  if (selected) recordSessionError(store, selected, error);
  return publishError(store, describeStoreError(error));
}

/** Keeps the error with its session, which shows it when the user comes there. */
export function recordSessionError(store: DesktopAppStore, session: SessionRef, error: unknown): void {
  store.sessionState.sessionErrorsBySession.set(sessionKey(session), describeStoreError(error));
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
  await store.persistUiState().catch((error: unknown) => {
    console.error('[app-store] failed to save the UI state', error);
  });
  return store.emit();
}

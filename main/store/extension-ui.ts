/*
 * Keeps, for each session, what extensions want its window to show, in `live.extensionUi`. A
 * request first passes through `withRequest`, which builds the next state without side effects;
 * then drafts are set and question timers started. An open question lives in two places under the
 * same `requestId`, in `pendingDialogs` and, if it has a limit, in `dialogTimers`, so whatever
 * removes it must clear both. Cancelling and removing questions publish the result themselves,
 * while applying a request and clearing a session leave that to the caller.
 */
import type { ExtensionDialogRequest, ExtensionUiState } from '../../common/extension-ui.ts';
import type { SessionRef } from '../../common/state.ts';
import type { HostUiRequest } from '../../runtime-driver/src/types.ts';
import { changed } from '../../common/changed.ts';
import { longestTimeoutMs } from './longest-timeout.ts';
import type { DesktopAppStore } from './store.ts';
import { syncDerivedSessionState } from './derived-session-state.ts';
import { allocateComposerDraftSyncNonce, resolveComposerDraft } from './composer-projections.ts';

/** Applies what an extension asks of the window that shows its session; the caller publishes. */
export function applyHostUiRequest(store: DesktopAppStore, session: SessionRef, request: HostUiRequest): void {
  const { live } = store.sessions.of(session);
  // A reset drops the timers together with the state; the next request then starts from
  // `emptyState` again.
  if (request.kind === 'reset') {
    clearDialogTimeouts(store, session);
    live.extensionUi = undefined;
    return;
  }
  // The state is stored before a timer is started, so the question is already there when its time
  // runs out.
  live.extensionUi = withRequest(live.extensionUi ?? emptyState, request);
  if (request.kind === 'editorText') setDraft(store, session, request.text);
  if ('requestId' in request) scheduleDialogTimeout(store, session, request);
}

/**
 * Shared by all sessions that have nothing yet, and stored as it is when the first request is a
 * `notify`. It must not be mutated, or one session's entries would show up in another.
 */
const emptyState: ExtensionUiState = { statuses: [], widgets: [], pendingDialogs: [] };

function withRequest(state: ExtensionUiState, request: Exclude<HostUiRequest, { kind: 'reset' }>): ExtensionUiState {
  switch (request.kind) {
    case 'notify':
      return state;
    case 'title':
      // An empty title becomes undefined, so an extension takes its title back by sending ''.
      return changed(state, { title: request.title || undefined });
    case 'editorText':
      return changed(state, { editorText: request.text || undefined });
    case 'status': {
      const { key, text } = request;
      // Here undefined alone removes the entry; an empty text stays as a status with nothing in
      // it.
      return { ...state, statuses: withEntry(state.statuses, key, text === undefined ? undefined : { key, text }) };
    }
    case 'widget': {
      const { key, lines, placement } = request;
      // Missing `lines` remove the widget. An empty array is truthy and therefore keeps a widget
      // without lines.
      return { ...state, widgets: withEntry(state.widgets, key, lines && { key, lines, placement }) };
    }
    case 'confirm':
    case 'input':
    case 'editor':
    case 'select':
      // A question that is asked again takes the place of the first and waits behind the others.
      return { ...state, pendingDialogs: [...withoutDialog(state.pendingDialogs, request.requestId), request] };
  }
}

/**
 * Replaces an entry where it stands, so an update doesn't make the list jump: with keys a, b, c a
 * new b stays second. An unknown key is appended, and removing an unknown key returns the same
 * array.
 */
function withEntry<Entry extends { key: string }>(
  entries: readonly Entry[],
  key: string,
  entry: Entry | undefined,
): readonly Entry[] {
  const index = entries.findIndex((other) => other.key === key);
  if (!entry) return index < 0 ? entries : entries.toSpliced(index, 1);
  return index < 0 ? [...entries, entry] : entries.with(index, entry);
}

function withoutDialog(
  dialogs: readonly ExtensionDialogRequest[],
  requestId: string,
): readonly ExtensionDialogRequest[] {
  // Gives a new array even if nothing matched, which is why `removePendingDialog` compares lengths
  // and not identity.
  return dialogs.filter((dialog) => dialog.requestId !== requestId);
}

/** The text reaches the windows that show the session, whichever it is. */
function setDraft(store: DesktopAppStore, session: SessionRef, text: string): void {
  resolveComposerDraft(store, session.workspaceId, session.sessionId, text);
  store.composerDraftSyncTarget = session;
  // `composerDraft` is what the user has in view, so a text for another session must not overwrite
  // it. Source and nonce are set in both cases.
  store.changeState({
    ...(store.isSelectedSession(session) ? { composerDraft: text } : {}),
    composerDraftSyncSource: 'extension-editor-text',
    composerDraftSyncNonce: allocateComposerDraftSyncNonce(store),
  });
}

/** Answers a session's questions with "cancelled", unless another window still shows it. */
export async function cancelPendingDialogsForSession(
  store: DesktopAppStore,
  session: SessionRef,
  options: { force?: boolean } = {},
): Promise<void> {
  if (!options.force && store.shouldKeepSessionDialogs(session)) return;
  const { live } = store.sessions.of(session);
  const state = live.extensionUi;
  if (!state || state.pendingDialogs.length === 0) return;
  // The list is emptied before the first await. A second call that arrives while the driver is
  // still being told finds no questions and returns, so none is answered twice; `state` still
  // holds the old list for the answers below.
  live.extensionUi = { ...state, pendingDialogs: [] };
  clearDialogTimeouts(store, session);
  publishExtensionUi(store, session);
  // All answers are sent at once. If one fails, the caller gets that error, but the questions have
  // already left the window.
  await Promise.all(
    state.pendingDialogs.map(({ requestId }) =>
      store.driver.respondToHostUiRequest(session, { requestId, cancelled: true }),
    ),
  );
}

/** After a window closed: nobody can answer what no window shows. */
export async function cancelPendingDialogsWithoutVisibleWindow(
  store: DesktopAppStore,
  isShown: (session: SessionRef) => boolean,
): Promise<void> {
  await store.initialize();
  const sessions = store.state.workspaces.flatMap((workspace) =>
    workspace.sessions.map((session) => ({ workspaceId: workspace.id, sessionId: session.id })),
  );
  const unseen = sessions.filter((session) => hasPendingDialogs(store, session) && !isShown(session));
  // `isShown` has already decided, so `force` skips the store's own check.
  await Promise.all(unseen.map((session) => cancelPendingDialogsForSession(store, session, { force: true })));
}

export function hasPendingDialogs(store: DesktopAppStore, session: SessionRef): boolean {
  // Uses `find`, so a session without memory simply counts as having no questions.
  return Boolean(store.sessions.find(session)?.live.extensionUi?.pendingDialogs.length);
}

/** Before the session's extensions start anew; the driver settles their questions itself. */
export function clearExtensionUiForSession(store: DesktopAppStore, session: SessionRef): void {
  const { live } = store.sessions.of(session);
  if (!live.extensionUi) return;
  live.extensionUi = undefined;
  clearDialogTimeouts(store, session);
  // Only the state is brought up to date here; nothing is emitted.
  store.state = syncDerivedSessionState(store, store.state, session);
}

/**
 * Takes one question away, as the timer below does when the limit is reached. An id that is no
 * longer pending ends without publishing, so calling it twice is harmless.
 */
export function removePendingDialog(store: DesktopAppStore, session: SessionRef, requestId: string): void {
  clearDialogTimeout(store, session, requestId);
  const { live } = store.sessions.of(session);
  const state = live.extensionUi;
  const pendingDialogs = withoutDialog(state?.pendingDialogs ?? [], requestId);
  if (!state || pendingDialogs.length === state.pendingDialogs.length) return;
  live.extensionUi = { ...state, pendingDialogs };
  publishExtensionUi(store, session);
}

/**
 * Emits last, so that listeners get the state with the session's derived part already computed.
 */
function publishExtensionUi(store: DesktopAppStore, session: SessionRef): void {
  store.changeState({});
  store.state = syncDerivedSessionState(store, store.state, session);
  store.emit();
}

/** The driver keeps the same limit and answers the extension itself; here only the question disappears. */
function scheduleDialogTimeout(store: DesktopAppStore, session: SessionRef, request: ExtensionDialogRequest): void {
  const { requestId, timeoutMs } = request;
  // A question asked again gets its full time; the timer of the first asking would otherwise
  // remove it too early.
  clearDialogTimeout(store, session, requestId);
  if (timeoutMs === undefined) return;
  // Node fires a timer after 1 ms when its delay exceeds 2147483647 ms, so an uncapped, very long
  // limit would close the question at once.
  const timer = setTimeout(() => removePendingDialog(store, session, requestId), Math.min(timeoutMs, longestTimeoutMs));
  // Without `unref` a waiting question would keep the process alive.
  store.sessions.of(session).live.dialogTimers.set(requestId, timer.unref());
}

function clearDialogTimeouts(store: DesktopAppStore, session: SessionRef): void {
  // Deleting the current key while walking a Map's keys is allowed and skips none of the others.
  for (const requestId of store.sessions.of(session).live.dialogTimers.keys()) {
    clearDialogTimeout(store, session, requestId);
  }
}

function clearDialogTimeout(store: DesktopAppStore, session: SessionRef, requestId: string): void {
  const { dialogTimers } = store.sessions.of(session).live;
  // `clearTimeout` ignores undefined, so questions without a limit need no check.
  clearTimeout(dialogTimers.get(requestId));
  dialogTimers.delete(requestId);
}

import type { ComposerAttachment } from '../../common/composer.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { toPersistedOrchestrationChildren } from './child-threads/persisted-children.ts';
import { changed, type Changes } from '../../common/changed.ts';
import { restoreCompatibilityByWorkspace, serializeCompatibilityByWorkspace } from './command-compatibility.ts';
import { describeStoreError } from './describe-error.ts';
import { cloneComposerAttachments } from './composer-conversions.ts';
import { reconcilePinnedSessionOrder } from './pinned-order.ts';
import type { SessionMemories } from './session-memory.ts';
import type { DesktopAppStore } from './store.ts';
import { writeAttachments } from './stored-attachments.ts';
import { type PersistedUiState, serializeUiState, type UiStatePayload } from './ui-state-file.ts';
import { present } from './value-readers.ts';

/** Until what couldn't be saved is tried again, also when nobody touches a key. */
const RETRY_MS = 5000;

/** Saves now; for what may only go on when it is saved. Everything else calls `saveUiState`. */
export function persistUiState(store: DesktopAppStore): Promise<void> {
  return store.uiStateWriter.save(store.uiStateFilePath, serializeUiState(uiStatePayload(store)));
}

/** Shows what was done, then saves it. */
export async function saveAndEmit(store: DesktopAppStore, changes: Changes<DesktopAppState>): Promise<DesktopAppState> {
  store.changeState(changes);
  store.emit();
  await saveUiState(store);
  return store.state;
}

/** Never fails: what can't be saved is told, and tried again until it can. */
export async function saveUiState(store: DesktopAppStore): Promise<void> {
  try {
    await saveAll(store);
    endSaveProblem(store);
  } catch (error) {
    beginSaveProblem(store, describeStoreError(error));
  }
}

export function schedulePersistUiState(store: DesktopAppStore): void {
  store.uiStateWriter.schedule(() => saveUiState(store));
}

export async function persistComposerAttachments(
  store: DesktopAppStore,
  key: string,
  attachments: readonly ComposerAttachment[],
): Promise<void> {
  store.unsavedAttachments.set(key, cloneComposerAttachments(attachments));
  await saveUiState(store);
}

export async function flushPersistence(store: DesktopAppStore): Promise<void> {
  await store.initialize();
  await saveAll(store);
}

/**
 * The attachments first: a UI state without them would lose them, they without it lose nothing. What is half-written last:
 * a question that has become a thread is saved there before it goes from here.
 */
async function saveAll(store: DesktopAppStore): Promise<void> {
  for (const [key, attachments] of store.unsavedAttachments) {
    await writeAttachments(store, key, attachments);
    if (store.unsavedAttachments.get(key) === attachments) store.unsavedAttachments.delete(key);
  }
  await persistUiState(store);
  await store.halfWritten.save();
}

const NOT_SAVED = 'NOT_SAVED';

/** A full disk keeps nobody from working: it is said where the user looks. */
function beginSaveProblem(store: DesktopAppStore, problem: string): void {
  console.error(`[app-store] failed to save the UI state: ${problem}`);
  store.saveProblem = problem;
  store.saveRetryTimer ??= setTimeout(() => {
    store.saveRetryTimer = undefined;
    saveUiState(store).catch((error: unknown) => console.error('[app-store] a save could not be tried again', error));
  }, RETRY_MS).unref();
  const selected = store.selectedSessionRef();
  if (selected) store.sessions.of(selected).error = { message: problem, code: NOT_SAVED };
  if (store.state.lastError === problem) return;
  store.changeState({ lastError: problem });
  store.emit();
}

function endSaveProblem(store: DesktopAppStore): void {
  const problem = store.saveProblem;
  if (problem === undefined) return;
  store.saveProblem = undefined;
  store.sessions.forgetErrors(NOT_SAVED);
  if (store.state.lastError !== problem) return;
  store.changeState({ lastError: undefined });
  store.emit();
}

function uiStatePayload(store: DesktopAppStore): UiStatePayload {
  const { state, sessions } = store;
  const selected = store.selectedSessionRef();
  const composerDraft = selected ? sessions.of(selected).contentsAfterEdit().draft : state.composerDraft;
  return present({
    selectedWorkspaceId: state.selectedWorkspaceId || undefined,
    selectedSessionId: state.selectedSessionId || undefined,
    activeView: state.activeView,
    composerDraft: composerDraft || undefined,
    composerDraftsBySession: savedDrafts(sessions),
    extensionCommandCompatibilityByWorkspace: serializeCompatibilityByWorkspace(
      store.extensionCommandCompatibilityByWorkspace,
    ),
    lastViewedAtBySession: sessions.collect((memory) => memory.lastViewedAt),
    pinnedAtBySession: sessions.collect((memory) => memory.pinnedAt),
    pinnedSessionOrder: filled(sessions.pinnedOrder),
    workspaceOrder: filled(state.workspaceOrder),
    sidebarCollapsed: state.sidebarCollapsed || undefined,
    orchestrationChildren: toPersistedOrchestrationChildren(state.orchestrationChildren),
  });
}

/** The drafts by session, each with what was sent before it and may still be lost. */
function savedDrafts(sessions: SessionMemories): Record<string, string> {
  const drafts = sessions.collect((memory) => memory.contentsAfterEdit().draft || undefined);
  for (const { key, text } of [...sessions.unacceptedMessages].reverse()) {
    if (text) drafts[key] = [text, drafts[key]].filter(Boolean).join('\n\n');
  }
  return drafts;
}

function filled<Entry>(list: readonly Entry[]): readonly Entry[] | undefined {
  return list.length > 0 ? list : undefined;
}

/** Puts what was remembered into the state and the tables, before the first rebuild. */
export function restorePersistedUiState(store: DesktopAppStore, persisted: PersistedUiState): void {
  const { state, sessions } = store;
  const pinnedAtBySession = persisted.pinnedAtBySession ?? {};
  const lastViewedAtBySession = persisted.lastViewedAtBySession ?? {};
  for (const [key, draft] of Object.entries(persisted.composerDraftsBySession ?? {})) sessions.at(key).draft = draft;
  for (const [key, viewedAt] of Object.entries(lastViewedAtBySession)) sessions.at(key).lastViewedAt = viewedAt;
  for (const [key, pinnedAt] of Object.entries(pinnedAtBySession)) sessions.at(key).pinnedAt = pinnedAt;
  const { selectedWorkspaceId, selectedSessionId, composerDraft } = persisted;
  if (selectedWorkspaceId && selectedSessionId && composerDraft) {
    // The draft of the thread that was selected, and of no other: it may be gone by now.
    const memory = sessions.of({ workspaceId: selectedWorkspaceId, sessionId: selectedSessionId });
    memory.draft ||= composerDraft;
  }
  sessions.pinnedOrder = reconcilePinnedSessionOrder(pinnedAtBySession, persisted.pinnedSessionOrder ?? []);
  refill(
    store.extensionCommandCompatibilityByWorkspace,
    restoreCompatibilityByWorkspace(persisted.extensionCommandCompatibilityByWorkspace ?? {}),
  );
  store.state = changed(state, {
    selectedWorkspaceId: selectedWorkspaceId ?? state.selectedWorkspaceId,
    selectedSessionId: selectedSessionId ?? state.selectedSessionId,
    // Whoever closed the program in the settings has come to work, not to set it up.
    activeView: persisted.activeView === 'new-thread' ? 'new-thread' : 'threads',
    composerDraft: composerDraft ?? state.composerDraft,
    sidebarCollapsed: persisted.sidebarCollapsed ?? state.sidebarCollapsed,
    lastViewedAtBySession,
    pinnedAtBySession,
    pinnedSessionOrder: sessions.pinnedOrder,
    workspaceOrder: persisted.workspaceOrder ?? [],
    orchestrationChildren: persisted.orchestrationChildren ?? [],
  });
}

function refill<Key, Value>(table: Map<Key, Value>, entries: Iterable<readonly [Key, Value]>): void {
  table.clear();
  for (const [key, value] of entries) table.set(key, value);
}

/** Early versions kept attachments in the UI state file; the next write leaves them out. */
export async function migrateLegacyPersistence(store: DesktopAppStore, persisted: PersistedUiState): Promise<void> {
  const entries = Object.entries(persisted.composerAttachmentsBySession ?? {});
  await Promise.all(
    entries.map(async ([key, stored]) => {
      const attachments = cloneComposerAttachments(stored);
      if (attachments.length > 0) await writeAttachments(store, key, attachments);
    }),
  );
}

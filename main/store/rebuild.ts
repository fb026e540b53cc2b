import { setTimeout as delay } from 'node:timers/promises';
import type { ComposerDraftSyncSource } from '../../common/composer.ts';
import { type AppView, type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import type { CatalogSession, CatalogWorkspace, WorktreeCatalogEntry } from '../../runtime-driver/src/types.ts';
import { projectOrchestrationChildren } from './child-threads/child-projection.ts';
import { changed } from '../../common/changed.ts';
import { enqueueWorkspaceReconcile } from './file-times.ts';
import { pruneCompatibilityForRuntimeSnapshot, serializeCompatibilityByWorkspace } from './command-compatibility.ts';
import { recordSessionError } from './errors.ts';
import {
  type LoadedModelSettings,
  loadModelSettings,
  serializeEffectiveRuntimeState,
  serializeRuntimeStateForCurrentWorkspaces,
} from './model-settings.ts';
import { reconcilePinnedSessionOrder } from './pinned-order.ts';
import { followPreferences } from './follow-preferences.ts';
import { markSelectedSessionViewedIfVisible } from './read-marks.ts';
import { reuseUnchanged, reuseUnchangedShared } from '../../base/reuse-unchanged.ts';
import type { DesktopAppStore } from './store.ts';
import {
  buildWorkspaceRecords,
  buildWorktreeRecords,
  type Catalog,
  resolveSelectedSessionIdFromCatalog,
  resolveSelectedWorkspaceIdFromCatalog,
} from './workspace-records.ts';
import { describeStoreError } from './describe-error.ts';
import { gitOf, syncWorktrees } from './worktree-catalog.ts';
import { hydrateOrchestrationChildren } from './child-threads/load-children.ts';
import { ensureComposerAttachmentsLoaded, ensureSessionReady, ensureSessionSubscription } from './session-loading.ts';
import {
  resolveComposerAttachments,
  resolveComposerDraft,
  resolveComposerDraftSync,
  resolveEditingQueuedMessageId,
  resolveQueuedComposerMessages,
  resolveSelectedSessionError,
} from './composer-projections.ts';
import { publishSelectedTranscript } from './publishing.ts';
import { saveUiState, schedulePersistUiState } from './persistence.ts';
import { removeAttachments } from './stored-attachments.ts';
import { loadOtherRuntimes, loadSelectedRuntime } from './runtimes.ts';
import { scheduleOrchestrationSupervision } from './child-threads/supervision.ts';

export interface RefreshStateOptions {
  /** The selection to aim at; absent: the state's. An empty text takes the first. */
  selectedWorkspaceId?: string;
  selectedSessionId?: string;
  /**
   * Becomes the draft of the session the rebuild lands on, and an empty text deletes that session's draft: so only
   * for a session whose draft this is.
   */
  composerDraft?: string;
  composerDraftSyncSource?: ComposerDraftSyncSource;
  /** Forgets the selected session's error. */
  clearLastError?: boolean;
  activeView?: AppView;
  /** Look at the worktree folders themselves, not only at the catalog. */
  refreshWorktrees?: boolean;
  /** Each of these is done unless it is false. */
  hydrateSelectedSession?: boolean;
  markSelectedSessionViewed?: boolean;
  persistState?: boolean;
  emitState?: boolean;
  publishSelectedTranscript?: boolean;
}

/** Builds the state anew from the driver's catalog, after every rebuild asked for before. */
export function refreshState(store: DesktopAppStore, options: RefreshStateOptions = {}): Promise<DesktopAppState> {
  const rebuild = store.refreshStateQueue.then(async () => {
    store.refreshStateDepth += 1;
    try {
      return await rebuildState(store, options);
    } finally {
      store.refreshStateDepth -= 1;
    }
  });
  store.refreshStateQueue = rebuild.catch(() => undefined);
  return rebuild;
}

async function rebuildState(store: DesktopAppStore, options: RefreshStateOptions): Promise<DesktopAppState> {
  const previousSelection = store.currentSelectedSessionKey();
  const { worktrees, problem } = await prepareRebuild(store, options);

  // Asked again: a run may have ended while all that was loaded, and its event won't come a second time.
  const { workspaces, sessions } = await listCatalog(store);
  const modelSettings = await loadModelSettings(store, workspaces, worktrees);
  // From here to the new state nothing waits.
  store.state = builtState(store, { workspaces, sessions, worktrees }, modelSettings, options, problem);

  await hydrateOrchestrationChildren(store);
  store.state = { ...store.state, orchestrationChildren: projectOrchestrationChildren(store) };
  scheduleOrchestrationSupervision(store);
  if (options.markSelectedSessionViewed !== false) markSelectedSessionViewedIfVisible(store);
  if (options.persistState !== false) await saveUiState(store);
  const result = options.emitState === false ? store.state : store.emit();
  if (options.publishSelectedTranscript !== false && store.currentSelectedSessionKey() !== previousSelection) {
    publishSelectedTranscript(store);
  }
  loadOtherRuntimes(store, () => showRuntimes(store));
  return result;
}

/** Loads what the new state needs. Answers the first problem that concerns the user and didn't end the rebuild. */
async function prepareRebuild(
  store: DesktopAppStore,
  options: RefreshStateOptions,
): Promise<{ worktrees: readonly WorktreeCatalogEntry[]; problem: string | undefined }> {
  const problems: unknown[] = [];
  followPreferences(store);
  await loadUserRuntime(store).catch((error: unknown) => problems.push(error));

  const heldKeys = store.sessions.keys();
  const { workspaces, sessions } = await listCatalog(store);
  if (options.refreshWorktrees) await refreshWorktrees(store, workspaces);
  const { worktrees } = await store.driver.worktrees.listWorktrees();
  await pruneSessions(store, sessions, heldKeys);
  pruneWorkspaces(store, workspaces);

  const { workspaceId, sessionId } = resolveSelection(store, options, workspaces, sessions);
  // Before anything is opened: what fails from here on is news.
  resolveSelectedSessionError(store, workspaceId, sessionId, options.clearLastError);
  await followRunningSessions(store, sessions);
  if (workspaceId && sessionId && options.hydrateSelectedSession !== false) {
    await prepareSelectedSession(store, { workspaceId, sessionId });
  }
  await loadSelectedRuntime(store, workspaces, worktrees, workspaceId).catch((error: unknown) => problems.push(error));
  for (const runtime of store.runtimeByWorkspace.values()) {
    pruneCompatibilityForRuntimeSnapshot(store.extensionCommandCompatibilityByWorkspace, runtime);
  }
  return { worktrees, problem: problems.length > 0 ? describeStoreError(problems[0]) : undefined };
}

const PATIENCE_MS = 1000;

/** Everything the user does waits for this: where git takes long, its answer is shown later. */
async function refreshWorktrees(store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]): Promise<void> {
  const answer = syncWorktrees(store, workspaces);
  const isLate = await Promise.race([answer.then(() => false), delay(PATIENCE_MS, true, { ref: false })]);
  if (!isLate) return;
  enqueueWorkspaceReconcile(store, '__worktrees__', async () => {
    if (!(await answer)) return;
    await refreshState(store, { hydrateSelectedSession: false, markSelectedSessionViewed: false });
  });
}

async function listCatalog(store: DesktopAppStore): Promise<Omit<Catalog, 'worktrees'>> {
  const [workspaces, sessions] = await Promise.all([store.driver.listWorkspaces(), store.driver.listSessions()]);
  if (store.heldProjects.size === 0) return { workspaces, sessions };
  const held = new Set(
    workspaces.flatMap(({ path, workspaceId }) => (store.heldProjects.has(path) ? [workspaceId] : [])),
  );
  const isShown = ({ workspaceId }: { workspaceId: string }) => !held.has(workspaceId);
  return { workspaces: workspaces.filter(isShown), sessions: sessions.filter(isShown) };
}

/** Without a wish of the caller it is the selection of this moment: the user may choose while a rebuild runs. */
function resolveSelection(
  { state }: DesktopAppStore,
  options: RefreshStateOptions,
  workspaces: readonly CatalogWorkspace[],
  sessions: readonly CatalogSession[],
): SessionRef {
  const preferredWorkspaceId = options.selectedWorkspaceId ?? state.selectedWorkspaceId;
  const preferredSessionId = options.selectedSessionId ?? state.selectedSessionId;
  const workspaceId = resolveSelectedWorkspaceIdFromCatalog(preferredWorkspaceId, workspaces);
  return { workspaceId, sessionId: resolveSelectedSessionIdFromCatalog(workspaceId, preferredSessionId, sessions) };
}

function builtState(
  store: DesktopAppStore,
  catalog: Catalog,
  { globalModelSettings, settingsByOwner }: LoadedModelSettings,
  options: RefreshStateOptions,
  problem: string | undefined,
): DesktopAppState {
  const { state, sessions } = store;
  const { workspaceId, sessionId } = resolveSelection(store, options, catalog.workspaces, catalog.sessions);
  const sync = resolveComposerDraftSync(store, workspaceId, sessionId, options.composerDraftSyncSource);
  const pinnedAtBySession = sessions.collect((memory) => memory.pinnedAt);
  sessions.pinnedOrder = reconcilePinnedSessionOrder(pinnedAtBySession, sessions.pinnedOrder);
  const workspaces = buildWorkspaceRecords(catalog, sessions, (workspace) =>
    gitOf(store, workspace, catalog.worktrees),
  );
  const runtimes = serializeEffectiveRuntimeState(store, workspaces, settingsByOwner);
  const runtimeByWorkspace = reuseUnchangedShared(state.runtimeByWorkspace, runtimes);
  return changed(state, {
    ...reuseUnchanged(state, {
      workspaces,
      worktreesByWorkspace: buildWorktreeRecords(catalog.workspaces, catalog.worktrees),
      sessionCommandsBySession: sessions.collect((memory) => memory.live.commands),
      sessionExtensionUiBySession: sessions.collect((memory) => memory.live.extensionUi),
      extensionCommandCompatibilityByWorkspace: serializeCompatibilityByWorkspace(
        store.extensionCommandCompatibilityByWorkspace,
      ),
      lastViewedAtBySession: sessions.collect((memory) => memory.lastViewedAt),
      pinnedAtBySession,
      pinnedSessionOrder: sessions.pinnedOrder,
      globalModelSettings,
    }),
    runtimeByWorkspace,
    selectedWorkspaceId: workspaceId,
    selectedSessionId: sessionId,
    activeView: options.activeView ?? state.activeView,
    configurationRevision: compositeRevision(store, runtimeByWorkspace),
    composerDraft: resolveComposerDraft(store, workspaceId, sessionId, options.composerDraft),
    composerDraftSyncSource: sync.source,
    composerDraftSyncNonce: sync.nonce,
    composerAttachments: resolveComposerAttachments(store, workspaceId, sessionId),
    queuedComposerMessages: resolveQueuedComposerMessages(store, workspaceId, sessionId),
    editingQueuedMessageId: resolveEditingQueuedMessageId(store, workspaceId, sessionId),
    lastError: resolveSelectedSessionError(store, workspaceId, sessionId) ?? problem,
    revision: state.revision + 1,
  });
}

async function loadUserRuntime(store: DesktopAppStore): Promise<void> {
  const userRuntime = await store.driver.runtimeSupervisor.getRuntimeSnapshot(store.userSettingsWorkspace());
  store.state = { ...store.state, userRuntime: reuseUnchanged(store.state.userRuntime, userRuntime) };
}

/**
 * Forgets the sessions whose file is gone. Those that the catalog no longer has, but that can come back with their
 * project, keep what the user gave them. Only what was held before the catalog was asked: a session created since is
 * missing from the list, not gone. A session listed under another workspace is about to be moved there with all that is
 * kept for it.
 */
async function pruneSessions(
  store: DesktopAppStore,
  sessions: readonly CatalogSession[],
  heldKeys: readonly string[],
): Promise<void> {
  const { sessions: memories, attachmentStore } = store;
  const activeKeys = new Set(sessions.map((session) => sessionKey(session.sessionRef)));
  const activeIds = new Set(sessions.map((session) => session.sessionRef.sessionId));
  const isGone = (key: string) => !activeKeys.has(key) && !activeIds.has(key.slice(key.lastIndexOf(':') + 1));

  for (const key of heldKeys) {
    const memory = memories.at(key);
    if (!isGone(key)) memory.isResting = false;
    if (!isGone(key) || memory.isResting) continue;
    if (await hasFile(store, key)) memories.rest(key);
    else memories.forget(key);
    schedulePersistUiState(store);
  }

  const storedKeys = await attachmentStore.listKeys(activeKeys);
  const leftovers = storedKeys.filter((key) => isGone(key) && !memories.has(key));
  await Promise.all(
    leftovers.map(async (key) => {
      if (!(await hasFile(store, key))) await removeAttachments(store, key);
    }),
  );
}

async function hasFile({ driver }: DesktopAppStore, key: string): Promise<boolean> {
  const end = key.lastIndexOf(':');
  const session = { workspaceId: key.slice(0, end), sessionId: key.slice(end + 1) };
  // What can't be told is no reason to delete anything.
  return driver.getSessionFilePath(session).then(
    (path) => path !== undefined,
    () => true,
  );
}

function pruneWorkspaces(store: DesktopAppStore, workspaces: readonly CatalogWorkspace[]): void {
  const ids = new Set(workspaces.map((workspace) => workspace.workspaceId));
  for (const table of [store.runtimeByWorkspace, store.extensionCommandCompatibilityByWorkspace]) {
    for (const id of table.keys()) if (!ids.has(id)) table.delete(id);
  }
}

/** A session that another process holds keeps its error for itself; the others are shown all the same. */
async function followRunningSessions(store: DesktopAppStore, sessions: readonly CatalogSession[]): Promise<void> {
  for (const { status, sessionRef } of sessions) {
    if (status !== 'running') continue;
    await ensureSessionSubscription(store, sessionRef).catch((error: unknown) =>
      recordSessionError(store, sessionRef, error),
    );
  }
}

async function prepareSelectedSession(store: DesktopAppStore, session: SessionRef): Promise<void> {
  try {
    // First: they are there also while the session can't be opened, and whoever sends what is shown would lose them.
    await ensureComposerAttachmentsLoaded(store, session);
    await ensureSessionReady(store, session);
  } catch (error) {
    recordSessionError(store, session, error);
  }
}

/** No rebuild: what the user was told meanwhile stays. */
async function showRuntimes(store: DesktopAppStore): Promise<void> {
  const runtimes = await serializeRuntimeStateForCurrentWorkspaces(store);
  const runtimeByWorkspace = reuseUnchangedShared(store.state.runtimeByWorkspace, runtimes);
  store.changeState({ runtimeByWorkspace, configurationRevision: compositeRevision(store, runtimeByWorkspace) });
  store.emit();
}

/** Changes whenever a page has to read the configuration anew. */
function compositeRevision(store: DesktopAppStore, runtimeByWorkspace: DesktopAppState['runtimeByWorkspace']): string {
  const runtimes = Object.values(runtimeByWorkspace).map((runtime) => runtime.settings.configRevision ?? '');
  return [store.driver.configStore.read().revision, credentialRevision(store), ...runtimes].join(':');
}

function credentialRevision(store: DesktopAppStore): string {
  try {
    return store.driver.credentialStore.read().revision;
  } catch {
    return 'invalid';
  }
}

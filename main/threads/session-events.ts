import { updateQueuedComposerMessages } from '../store/composer-projections.ts';
import { sessionKey, type SessionRef } from '../../common/state.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import { endEditOfClosedSession, endEditOfSentMessage } from './queued-messages.ts';
import { reloadTranscriptFromDriver } from '../store/session-loading.ts';
import { handleOrchestrationThreadToolResult } from './thread-tool-rows.ts';
import { hasOrchestrationChildSession, hasOrchestrationParentSession } from '../store/child-threads/child-records.ts';
import { projectOrchestrationChildrenForSession } from '../store/child-threads/child-projection.ts';
import { reportExtensionCompatibilityIssue } from '../store/command-compatibility.ts';
import { applyHostUiRequest } from '../store/extension-ui.ts';
import { markSessionViewedIfActivelyViewed } from '../store/read-marks.ts';
import { applyFastSessionSelection, startSelectedSessionHydration } from '../store/selection.ts';
import { refreshSessionCommands, refreshSessionCommandsCoalesced } from '../store/session-commands.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { appendAssistantDelta, applySessionEventState, applyTimelineEvent } from '../store/timeline.ts';
import { recordSelectedTranscriptFileStat } from '../store/file-times.ts';
import { syncDerivedSessionState } from '../store/derived-session-state.ts';
import { saveUiState, schedulePersistUiState } from '../store/persistence.ts';
import { scheduleOrchestrationSupervision } from '../store/child-threads/supervision.ts';
import { refreshState } from '../store/rebuild.ts';
import { emitSessionEvent, publishSelectedTranscriptFor } from '../store/publishing.ts';

/** Whatever fails in an event, the windows learn how things stand and the next event is applied. */
export async function handleSessionEvent(
  store: DesktopAppStore,
  event: SessionEvent,
  subscriptionKey: string = sessionKey(event.sessionRef),
): Promise<void> {
  const key = sessionKey(event.sessionRef);
  migrateSubscriptionKey(store, subscriptionKey, key);
  try {
    await applySessionEvent(store, event, subscriptionKey);
  } catch (error) {
    console.error(`[app-store] failed to apply session event ${event.type} for ${key}`, error);
  }
  const state = store.emit();
  publishSelectedTranscriptFor(store, event.sessionRef);
  await emitSessionEvent(store, event, state);
}

/** For automation: applies an event as if the driver had sent it, past the session's queue. */
export async function emitTestSessionEvent(store: DesktopAppStore, event: SessionEvent): Promise<void> {
  await store.initialize();
  await handleSessionEvent(store, event);
}

async function applySessionEvent(store: DesktopAppStore, event: SessionEvent, subscriptionKey: string): Promise<void> {
  const { sessionRef: session } = event;
  // The user is looking at a session that has just moved: the selection goes with it.
  const isFollowed = subscriptionKey !== sessionKey(session) && store.currentSelectedSessionKey() === subscriptionKey;
  const isRebuilt = !store.findSessionRecord(session) && (await showUnknownSession(store, event, isFollowed));

  await applyByType(store, event);
  const memory = store.sessions.of(session);
  applyTimelineEvent(memory, event);
  store.state = applySessionEventState(store.state, event, memory);
  if (event.type === 'toolFinished') await handleOrchestrationThreadToolResult(store, event);
  // The words of an answer are no news while it runs, and its end comes as an event of its own.
  if (event.type !== 'assistantDelta') markSessionViewedIfActivelyViewed(store, session);
  store.state = syncDerivedSessionState(store, store.state, session);
  updateOrchestration(store, session);

  if (isFollowed && event.type !== 'sessionClosed') {
    applyFastSessionSelection(store, session);
    if (!isRebuilt) startSelectedSessionHydration(store, session);
  }
  if (event.type === 'runCompleted' || event.type === 'runFailed') {
    // This run wrote the thread's file: coming back to the window must not take that for another program's work.
    await recordSelectedTranscriptFileStat(store, session);
  }
  await saveAfter(store, event);
}

/** A session that another program started, or that was opened a moment ago. True when the state was rebuilt. */
async function showUnknownSession(store: DesktopAppStore, event: SessionEvent, isFollowed: boolean): Promise<boolean> {
  const isTelling = ['sessionOpened', 'sessionUpdated', 'runCompleted', 'hostUiRequest'].includes(event.type);
  if (!isTelling) return false;
  const { workspaceId, sessionId } = event.sessionRef;
  if (store.refreshStateDepth > 0) {
    console.warn(
      `[app-store] ${event.type} for unknown session ${sessionKey(event.sessionRef)} skipped reload (refreshStateDepth=${store.refreshStateDepth}); event state not applied`,
    );
    return false;
  }
  try {
    // The user did nothing: an error that is being read stays.
    await refreshState(store, isFollowed ? { selectedWorkspaceId: workspaceId, selectedSessionId: sessionId } : {});
    return true;
  } catch (error) {
    console.error(`[app-store] failed to show the new session ${sessionKey(event.sessionRef)}`, error);
    return false;
  }
}

async function applyByType(store: DesktopAppStore, event: SessionEvent): Promise<void> {
  const { sessionRef: session } = event;
  const memory = store.sessions.of(session);
  switch (event.type) {
    case 'sessionOpened':
    case 'sessionUpdated':
    case 'runCompleted': {
      const { config, status, queuedMessages } = event.snapshot;
      if (memory.waitingSnapshot === event.snapshot) memory.waitingSnapshot = undefined;
      updateQueuedComposerMessages(store, session, queuedMessages);
      await endEditOfSentMessage(store, session);
      store.updateSessionConfig(session, config);
      if (event.type === 'runCompleted') store.clearSessionError(session);
      if (event.type === 'sessionUpdated' && event.changedElsewhere) await reloadTranscriptFromDriver(store, session);
      if (event.type !== 'sessionUpdated') await refreshCommands(store, session);
      else if (status !== 'running') refreshSessionCommandsCoalesced(store, session);
      break;
    }
    case 'assistantDelta':
      appendAssistantDelta(memory, event.text);
      break;
    case 'runFailed':
      memory.error = event.error;
      await refreshCommands(store, session);
      break;
    case 'sessionClosed':
      memory.error = undefined;
      await endEditOfClosedSession(store, session);
      memory.endLive();
      break;
    case 'hostUiRequest':
      applyHostUiRequest(store, session, event.request);
      break;
    case 'extensionCompatibilityIssue':
      reportExtensionCompatibilityIssue(store, session, event.issue, event.timestamp);
      break;
    case 'assistantReplaced':
    case 'queuedMessageStarted':
    case 'toolStarted':
    case 'toolUpdated':
    case 'toolFinished':
      break;
  }
}

/** An unreadable command list must not cost the event that ends a run. */
async function refreshCommands(store: DesktopAppStore, session: SessionRef): Promise<void> {
  await refreshSessionCommands(store, session).catch((error: unknown) => {
    console.error(`[app-store] failed to read the commands of ${sessionKey(session)}`, error);
  });
}

function updateOrchestration(store: DesktopAppStore, session: SessionRef): void {
  const children = store.state.orchestrationChildren;
  if (!hasOrchestrationChildSession(children, session) && !hasOrchestrationParentSession(children, session)) return;
  store.state = { ...store.state, orchestrationChildren: projectOrchestrationChildrenForSession(store, session) };
  scheduleOrchestrationSupervision(store);
}

async function saveAfter(store: DesktopAppStore, event: SessionEvent): Promise<void> {
  switch (event.type) {
    case 'runCompleted':
    case 'runFailed':
    case 'sessionClosed':
      await saveUiState(store);
      break;
    // Words and a tool's output are kept in the thread's own file. The UI state holds drafts and reports of years.
    case 'assistantDelta':
    case 'toolUpdated':
    case 'hostUiRequest':
      break;
    default:
      schedulePersistUiState(store);
  }
}

/** The driver goes on reporting under the listener it was given, whatever the session's key is by now. */
function migrateSubscriptionKey(store: DesktopAppStore, sourceKey: string, targetKey: string): void {
  if (sourceKey === targetKey || !store.sessions.has(sourceKey)) return;
  const [source, target] = [store.sessions.at(sourceKey).live, store.sessions.at(targetKey).live];
  if (target.unsubscribe) source.unsubscribe?.();
  else target.unsubscribe = source.unsubscribe;
  source.unsubscribe = undefined;
}

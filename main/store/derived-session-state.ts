import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { changed } from './changed.ts';
import { serializeCompatibilityByWorkspace } from './command-compatibility.ts';
import { reuseUnchanged } from '../../base/reuse-unchanged.ts';
import type { DesktopAppStore } from './store.ts';
import {
  resolveEditingQueuedMessageId,
  resolveQueuedComposerMessages,
  resolveSelectedSessionError,
} from './composer-projections.ts';

/** The state with what the tables now hold of a session, and of the selected session's queue and error. */
export function syncDerivedSessionState(
  store: DesktopAppStore,
  state: DesktopAppState,
  session: SessionRef,
): DesktopAppState {
  const { sessionState, extensionCommandCompatibilityByWorkspace: learned } = store;
  const { selectedWorkspaceId, selectedSessionId } = state;
  const key = sessionKey(session);
  return changed(state, {
    sessionCommandsBySession: updateRecordValue(
      state.sessionCommandsBySession,
      key,
      sessionState.sessionCommandsBySession.get(key),
    ),
    sessionExtensionUiBySession: updateRecordValue(
      state.sessionExtensionUiBySession,
      key,
      sessionState.extensionUiBySession.get(key),
    ),
    lastViewedAtBySession: updateRecordValue(
      state.lastViewedAtBySession,
      key,
      sessionState.lastViewedAtBySession.get(key),
    ),
    extensionCommandCompatibilityByWorkspace: reuseUnchanged(
      state.extensionCommandCompatibilityByWorkspace,
      serializeCompatibilityByWorkspace(learned),
    ),
    queuedComposerMessages: resolveQueuedComposerMessages(store, selectedWorkspaceId, selectedSessionId),
    editingQueuedMessageId: resolveEditingQueuedMessageId(store, selectedWorkspaceId, selectedSessionId),
    lastError: resolveSelectedSessionError(store, selectedWorkspaceId, selectedSessionId),
  });
}

/** The same record when nothing changes. */
function updateRecordValue<Value>(
  record: Readonly<Record<string, Value>>,
  key: string,
  value: Value | undefined,
): Readonly<Record<string, Value>> {
  if (value !== undefined) return record[key] === value ? record : { ...record, [key]: value };
  if (!(key in record)) return record;
  const { [key]: _removed, ...others } = record;
  return others;
}

/*
 * Copies what the store's tables hold into the plain state that is shown. The given session
 * supplies its own entries in the records, while queue, edited message and error are worked out
 * for the selected session, which may be another one. Records without a change keep their
 * identity, so a comparison by reference can tell that nothing moved.
 */
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { changed } from '../../common/changed.ts';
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
  const { extensionCommandCompatibilityByWorkspace: learned } = store;
  const { live, lastViewedAt } = store.sessions.of(session);
  // The selection comes from the state passed in, not from `store.state`, so a caller can derive
  // from a state that isn't stored yet.
  const { selectedWorkspaceId, selectedSessionId } = state;
  const key = sessionKey(session);
  return changed(state, {
    sessionCommandsBySession: updateRecordValue(state.sessionCommandsBySession, key, live.commands),
    sessionExtensionUiBySession: updateRecordValue(state.sessionExtensionUiBySession, key, live.extensionUi),
    lastViewedAtBySession: updateRecordValue(state.lastViewedAtBySession, key, lastViewedAt),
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
  // Undefined means that there is no value, so an entry is never stored as undefined.
  if (value !== undefined) return record[key] === value ? record : { ...record, [key]: value };
  // Removing a key that isn't there must not produce a new record either.
  if (!(key in record)) return record;
  // Leaves the old record untouched: taking "a" from { a: 1, b: 2 } gives a new { b: 2 }.
  const { [key]: _removed, ...others } = record;
  return others;
}

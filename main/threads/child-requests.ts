/*
 * Carries messages, cancellation and changes of supervision to child threads that are already on
 * record. The two calls that take a childThreadId load the store, find the child and work inside
 * withErrorHandling, so a refusal comes back as lastError in the returned state; after that they
 * schedule supervision in either case. sendFollowUp by itself throws, which lets a caller report
 * the failure in its own way. Cancelling goes down the tree of children through two functions that
 * call each other.
 */
import type { OrchestrationChild } from '../../common/orchestration.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { childSessionOf, isChildOf, isLegacyChild } from '../store/child-threads/child-records.ts';
import { sendThreadMessage } from './send-message.ts';
import { scheduleOrchestrationSupervision, updateChildSupervisionLoop } from '../store/child-threads/supervision.ts';
import { saveUiState } from '../store/persistence.ts';
import { withErrorHandling } from '../store/errors.ts';

/** The user writes to a child from its parent's window. */
export async function sendChildThreadFollowUp(
  store: DesktopAppStore,
  input: { childThreadId: string; text: string },
): Promise<DesktopAppState> {
  await store.initialize();
  const state = await withErrorHandling(store, async () => {
    const text = input.text.trim();
    if (!text) throw new Error('Write what the child conversation is to be told.');
    const child = requireChild(store, input.childThreadId);
    await sendFollowUp(store, child, text);
    return store.emit();
  });
  scheduleOrchestrationSupervision(store);
  return state;
}

/** A message that was sent sets the child's supervision going again; one that couldn't be sent changes nothing. */
export async function sendFollowUp(
  store: DesktopAppStore,
  child: OrchestrationChild,
  text: string,
  fromAgent?: true,
): ReturnType<typeof sendThreadMessage> {
  const session = childSessionOf(child);
  if (isLegacyChild(child)) throw new Error('Child conversations of older versions can only be read.');
  if (!store.findSessionRecord(session)) throw new Error('The child conversation is no longer there.');
  // When this throws, the two steps below are skipped: the loop keeps its gate, and nothing is
  // saved.
  const sent = await sendThreadMessage(store, session, text, fromAgent);
  updateChildSupervisionLoop(store, child.id, 'continue', 'Follow-up sent; monitoring child progress.');
  await saveUiState(store);
  return sent;
}

/** Stopping a thread stops its children too, and theirs, each as far as it can be. */
export async function cancelChildRunsForParent(store: DesktopAppStore, parent: SessionRef): Promise<void> {
  const children = store.state.orchestrationChildren.filter((child) => isChildOf(child, parent));
  await Promise.all(children.map((child) => cancelChildRun(store, child)));
}

async function cancelChildRun(store: DesktopAppStore, child: OrchestrationChild): Promise<void> {
  if (isLegacyChild(child)) return;
  const session = childSessionOf(child);
  // The child's own children are dealt with before its own run. The descent ends at a thread
  // without children on record, or at a legacy child.
  await cancelChildRunsForParent(store, session);
  // Caught here, a failed cancellation doesn't reject the Promise.all of the level above, so the
  // threads above this one still get their turn.
  await store.driver.cancelCurrentRun(session).catch((error: unknown) => {
    console.warn(`[app-store] the run of child thread ${child.id} could not be cancelled:`, error);
  });
}

/** The user has a child watched again, or stops it together with its supervision. */
export async function setChildSupervisionLoop(
  store: DesktopAppStore,
  input: { childThreadId: string; gate: 'continue' | 'stop' },
): Promise<DesktopAppState> {
  await store.initialize();
  const state = await withErrorHandling(store, async () => {
    const child = requireChild(store, input.childThreadId);
    if (input.gate === 'stop') {
      await cancelChildRun(store, child);
      // The gate turns to stop even if the run could not be cancelled, since cancelChildRun only
      // logs that.
      updateChildSupervisionLoop(store, child.id, 'stop', 'Parent stopped app-owned supervision for this child.');
    } else {
      updateChildSupervisionLoop(store, child.id, 'continue', 'Parent continued app-owned supervision.');
    }
    await saveUiState(store);
    return store.emit();
  });
  scheduleOrchestrationSupervision(store);
  return state;
}

/**
 * Throws rather than answering undefined; both callers run it inside withErrorHandling.
 */
function requireChild(store: DesktopAppStore, childThreadId: string): OrchestrationChild {
  const child = store.state.orchestrationChildren.find(({ id }) => id === childThreadId);
  if (!child) throw new Error('This child conversation is no longer in the list.');
  return child;
}

/*
 * Keeps the supervision loops of child threads moving with one timer that the store holds.
 * Scheduling arms the timer for the earliest due time, and its tick brings the children up to
 * date, saves if there is something to publish, and schedules again. The timer and the time it was
 * armed for are set and cleared together, because scheduling compares both to decide whether the
 * present timer still serves.
 */
import type { OrchestrationChild } from '../../../common/orchestration.ts';
import type { DesktopAppStore } from '../store.ts';
import { projectOrchestrationChildren } from './child-projection.ts';
import { isLegacyChild } from './child-records.ts';
import {
  advanceSupervisionLoop,
  isMonitoring,
  nextSupervisionRunAt,
  setLoopGate,
  supervisionPublishKey,
} from './supervision-loops.ts';
import { longestTimeoutMs } from '../longest-timeout.ts';
import { saveAndEmit } from '../persistence.ts';

/** One round of supervision: brings all children up to date and moves on the loops that are due. */
function reconcileDueSupervisionLoops(
  store: DesktopAppStore,
  now: string = new Date().toISOString(),
): { changed: boolean; nextRunAt: string | undefined } {
  const before = store.state.orchestrationChildren;
  const children = projectOrchestrationChildren(store, before, now).map((child) => advanceWhenDue(child, now));
  store.state = { ...store.state, orchestrationChildren: children };
  // Old and new children are compared by position. A loop that only gained an iteration and a
  // later due time has the same key, so the state moves on but `changed` stays false.
  return {
    changed: children.some((child, index) => supervisionPublishKey(child) !== publishKeyOf(before[index])),
    nextRunAt: nextSupervisionRunAt(children),
  };
}

function advanceWhenDue(child: OrchestrationChild, now: string): OrchestrationChild {
  const { supervisionLoop: loop } = child;
  // Both times are ISO text in UTC, so comparing them as strings compares them in time.
  const isDue = loop && !isLegacyChild(child) && isMonitoring(loop) && loop.nextRunAt && loop.nextRunAt <= now;
  // The next turn counts from `now`, not from the missed due time: with an interval of 60 seconds,
  // a loop due at 12:00:00 and reached at 12:00:05 is due again at 12:01:05.
  return isDue ? { ...child, supervisionLoop: advanceSupervisionLoop(loop, child.status, now) } : child;
}

function publishKeyOf(child: OrchestrationChild | undefined): string {
  return child ? supervisionPublishKey(child) : '';
}

/** Keeps one timer armed for the child thread that is due first. */
export function scheduleOrchestrationSupervision(store: DesktopAppStore): void {
  const runAt = nextSupervisionRunAt(store.state.orchestrationChildren);
  if (store.orchestrationSupervisionTimer && runAt === store.scheduledOrchestrationSupervisionRunAt) return;
  clearTimer(store);
  if (runAt === undefined) return;
  // An overdue time gives 0. A far one is cut to the longest timeout; the tick then finds nothing
  // due and arms the timer again.
  const delay = Math.min(Math.max(0, Date.parse(runAt) - Date.now()), longestTimeoutMs);
  store.scheduledOrchestrationSupervisionRunAt = runAt;
  store.orchestrationSupervisionTimer = setTimeout(() => {
    // Must come before the tick: a timer that has fired would otherwise still count as armed, and
    // scheduling for the same time would return early.
    clearTimer(store);
    runOrchestrationSupervisionTick(store).catch((error: unknown) => {
      console.error('[app-store] orchestration supervision failed', error);
    });
  }, delay).unref();
}

/** Looks after the child threads that are due, then waits for the next. */
export async function runOrchestrationSupervisionTick(store: DesktopAppStore): Promise<void> {
  await store.initialize();
  try {
    const { changed } = reconcileDueSupervisionLoops(store);
    if (changed) await saveAndEmit(store, {});
  } finally {
    // Also runs when the save fails, so one failure doesn't end the chain of timers; the error
    // still reaches the caller.
    scheduleOrchestrationSupervision(store);
  }
}

function clearTimer(store: DesktopAppStore): void {
  clearTimeout(store.orchestrationSupervisionTimer);
  store.orchestrationSupervisionTimer = undefined;
  store.scheduledOrchestrationSupervisionRunAt = undefined;
}

/** The decision to go on watching a child, or to stop; the caller saves and publishes. */
export function updateChildSupervisionLoop(
  store: DesktopAppStore,
  childThreadId: string,
  gate: 'continue' | 'stop',
  reason: string,
): void {
  const now = new Date().toISOString();
  store.changeState({
    orchestrationChildren: store.state.orchestrationChildren.map((child) =>
      child.id === childThreadId ? { ...child, supervisionLoop: setLoopGate(child, gate, reason, now) } : child,
    ),
  });
}

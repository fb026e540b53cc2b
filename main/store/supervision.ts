/*
 * Wakes the store when the next child thread falls due. Scheduling arms a timer, the timer runs a
 * tick, and the tick schedules again, even when its work failed. The timer and the time it is
 * armed for lie on the store and are set and cleared together.
 */
import { nextSupervisionRunAt, reconcileDueSupervisionLoops } from '../threads/index.ts';
import { longestTimeoutMs } from './longest-timeout.ts';
import type { DesktopAppStore } from './store.ts';

/** Keeps one timer armed for the child thread that is due first. */
export function scheduleOrchestrationSupervision(store: DesktopAppStore): void {
  const runAt = nextSupervisionRunAt(store.state.orchestrationChildren);
  if (store.orchestrationSupervisionTimer && runAt === store.scheduledOrchestrationSupervisionRunAt) return;
  clearTimer(store);
  if (runAt === undefined) return;
  // A time already past fires at once; one beyond the longest timeout fires early, and the tick
  // then arms the timer anew.
  const delay = Math.min(Math.max(0, Date.parse(runAt) - Date.now()), longestTimeoutMs);
  store.scheduledOrchestrationSupervisionRunAt = runAt;
  store.orchestrationSupervisionTimer = setTimeout(() => {
    // Without this, the tick's own scheduling would take the fired timer for an armed one whenever
    // the due time is unchanged, and stop.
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
    if (changed) await store.saveAndEmit({});
  } finally {
    scheduleOrchestrationSupervision(store);
  }
}

function clearTimer(store: DesktopAppStore): void {
  clearTimeout(store.orchestrationSupervisionTimer);
  store.orchestrationSupervisionTimer = undefined;
  store.scheduledOrchestrationSupervisionRunAt = undefined;
}

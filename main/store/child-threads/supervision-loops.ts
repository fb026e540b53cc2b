import type { OrchestrationChild, OrchestrationStatus, SupervisionLoop } from '../../../common/orchestration.ts';
import { changed } from '../../../common/changed.ts';
import { isLegacyChild } from './child-records.ts';

/**
 * A supervision loop follows one child thread on a timer and records when its parent should look at it. It never sends
 * anything. Each function answers a new loop; `now` is an ISO time.
 */

const DEFAULT_SUPERVISION_INTERVAL_MS = 60_000;
const MIN_SUPERVISION_INTERVAL_MS = 250;

export function supervisionIntervalMs(): number {
  const configured = Number(process.env['CORVELANE_ORCHESTRATION_SUPERVISION_INTERVAL_MS']);
  if (!Number.isFinite(configured) || configured <= 0) return DEFAULT_SUPERVISION_INTERVAL_MS;
  return Math.max(MIN_SUPERVISION_INTERVAL_MS, Math.trunc(configured));
}

export function createSupervisionLoop(status: OrchestrationStatus, now: string): SupervisionLoop {
  const intervalMs = supervisionIntervalMs();
  return {
    id: crypto.randomUUID(),
    status: 'monitoring',
    gate: 'continue',
    intervalMs,
    iterationCount: 0,
    lastCheckedAt: now,
    nextRunAt: later(now, intervalMs),
    reason: monitoringReason(status),
    lastChildStatus: status,
  };
}

/** Why the parent should look at a child that does nothing more by itself. */
const attentionReasons: Partial<Record<OrchestrationStatus, string>> = {
  complete: 'Child completed; parent review is ready.',
  stopped: 'Child was stopped; its last answer is not complete.',
  failed: 'Child failed; parent review is needed.',
};

/** The loop as the child's present status makes it. A loop that the parent stopped stays stopped. */
export function projectSupervisionLoop(
  loop: SupervisionLoop | undefined,
  status: OrchestrationStatus,
  now: string,
): SupervisionLoop {
  if (!loop) return createSupervisionLoop(status, now);
  if (loop.status === 'stopped' || loop.gate === 'stop') return loop;
  const reason = attentionReasons[status];
  if (reason !== undefined) {
    if (loop.gate === 'wake' && loop.lastChildStatus === status) return loop;
    return changed(loop, {
      status: 'attention',
      gate: 'wake',
      lastCheckedAt: now,
      nextRunAt: undefined,
      reason,
      lastChildStatus: status,
    });
  }
  if (isMonitoring(loop) && loop.lastChildStatus === status) return loop;
  return {
    ...loop,
    status: 'monitoring',
    gate: 'continue',
    lastCheckedAt: now,
    nextRunAt: loop.nextRunAt ?? later(now, loop.intervalMs),
    reason: monitoringReason(status),
    lastChildStatus: status,
  };
}

/** A due loop after its turn: one more iteration, and due again after its interval. */
export function advanceSupervisionLoop(
  loop: SupervisionLoop,
  status: OrchestrationStatus,
  now: string,
): SupervisionLoop {
  return {
    ...loop,
    iterationCount: loop.iterationCount + 1,
    lastCheckedAt: now,
    nextRunAt: later(now, loop.intervalMs),
    reason: monitoringReason(status),
    lastChildStatus: status,
  };
}

export function setLoopGate(
  child: OrchestrationChild,
  gate: 'continue' | 'stop',
  reason: string,
  now: string,
): SupervisionLoop {
  const loop = child.supervisionLoop ?? createSupervisionLoop(child.status, now);
  const stops = gate === 'stop';
  return changed(loop, {
    status: stops ? 'stopped' : 'monitoring',
    gate,
    reason,
    lastCheckedAt: now,
    lastChildStatus: child.status,
    nextRunAt: stops ? undefined : later(now, loop.intervalMs),
    stoppedAt: stops ? now : undefined,
  });
}

/**
 * When the next of these children is due, as text; ISO times sort as they are. A legacy child is never due: no round
 * would ever move its time on.
 */
export function nextSupervisionRunAt(children: readonly OrchestrationChild[]): string | undefined {
  return children
    .filter((child) => !isLegacyChild(child))
    .map(({ supervisionLoop: loop }) => (loop?.status === 'stopped' ? undefined : loop?.nextRunAt))
    .filter((time): time is string => time !== undefined && !Number.isNaN(Date.parse(time)))
    .sort()[0];
}

/** Changes when a child must be saved and shown anew; that a loop went round once more is nothing to tell. */
export function supervisionPublishKey({ id, status, supervisionLoop: loop }: OrchestrationChild): string {
  return [id, status, loop?.status, loop?.gate, loop?.reason, loop?.lastChildStatus, loop?.stoppedAt].join('\0');
}

export function isMonitoring(loop: SupervisionLoop): boolean {
  return loop.status === 'monitoring' && loop.gate === 'continue';
}

function monitoringReason(status: OrchestrationStatus): string {
  if (status === 'waiting') return 'Child has queued follow-up; waiting for the run to continue.';
  if (status === 'queued') return 'Child queued; waiting for the run to start.';
  return 'Monitoring child thread.';
}

function later(time: string, ms: number): string {
  return new Date(Date.parse(time) + ms).toISOString();
}

/** Child threads that a thread started by a tool call, and the record of what they did. */

export type OrchestrationStatus = 'queued' | 'running' | 'waiting' | 'complete' | 'stopped' | 'failed';

export interface ChildTranscriptMessage {
  id: string;
  role: 'parent' | 'child' | 'system';
  text: string;
  createdAt: string;
}

/**
 * The loop's own `status` and `gate` stand apart from the child's state, which is held in
 * `lastChildStatus`: "stopped" in the one doesn't imply "stopped" in the other.
 */
export interface SupervisionLoop {
  id: string;
  status: 'monitoring' | 'attention' | 'stopped';
  gate: 'continue' | 'wake' | 'stop';
  intervalMs: number;
  iterationCount: number;
  lastCheckedAt: string;
  nextRunAt?: string;
  reason: string;
  lastChildStatus: OrchestrationStatus;
  stoppedAt?: string;
}

export interface OrchestrationEvidenceRecord {
  id: string;
  childThreadId: string;
  kind:
    | 'worker_report'
    | 'orchestrator_acceptance'
    | 'orchestrator_observation'
    | 'orchestrator_action'
    | 'command'
    | 'review_finding'
    | 'blocker';
  /**
   * Runs parallel to `kind`, value for value, but is spelled differently: "worker_report" goes
   * with "worker-reported", "review_finding" with "review". The type doesn't tie the two together,
   * so whoever writes a record must keep them in step.
   */
  source:
    | 'worker-reported'
    | 'orchestrator-accepted'
    | 'orchestrator-observed'
    | 'orchestrator-action'
    | 'command'
    | 'review'
    | 'blocker';
  /**
   * A set of its own, not `OrchestrationStatus`: a record ends as "passed" where a child ends as
   * "complete".
   */
  status: 'reported' | 'accepted' | 'running' | 'passed' | 'failed' | 'blocked';
  title: string;
  detail?: string;
  command?: string;
  toolName?: string;
  severity?: 'P0' | 'P1' | 'P2' | 'P3';
  parentSessionId?: string;
  childSessionId?: string;
  git?: { workspaceId: string; branchName?: string; headSha?: string };
  createdAt: string;
  updatedAt?: string;
}

export interface OrchestrationChild {
  id: string;
  sourceToolCallId?: string;
  parentWorkspaceId: string;
  parentSessionId: string;
  childWorkspaceId: string;
  /** Empty for a record kept from a time when children had no session of their own. */
  childSessionId: string;
  title: string;
  goal: string;
  status: OrchestrationStatus;
  latestTranscript: string;
  /**
   * Read-only, like `evidence`: an addition takes a new array, not a push into this one.
   */
  transcript: readonly ChildTranscriptMessage[];
  evidence: readonly OrchestrationEvidenceRecord[];
  supervisionLoop?: SupervisionLoop;
  createdAt: string;
  updatedAt: string;
}

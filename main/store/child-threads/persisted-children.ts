/*
 * Prepares children for saving and reads them back from untyped data. On the way out a child with
 * a session loses its transcript, which the projection builds again from that session. On the way
 * in the readers check field by field: a missing required field discards the record it belongs to,
 * while a bad optional one doesn't. `readPersistedChild` is the entry and hands its own id and
 * status down to the readers of evidence and supervision loop.
 */
import { isRecord } from '../../../common/read-json.ts';
import type {
  ChildTranscriptMessage,
  OrchestrationChild,
  OrchestrationEvidenceRecord,
  OrchestrationStatus,
  SupervisionLoop,
} from '../../../common/orchestration.ts';
import { filledText, listOf, oneOf, present, text } from '../value-readers.ts';
import { MAX_CHILD_TRANSCRIPT_MESSAGES } from './child-projection.ts';
import { isLegacyChild } from './child-records.ts';
import { capEvidenceRecords } from './evidence.ts';

/** The children as they are kept between runs: what a session can tell again is not saved. */
export function toPersistedOrchestrationChildren(
  children: readonly OrchestrationChild[],
): readonly OrchestrationChild[] | undefined {
  if (children.length === 0) return undefined;
  // A legacy child keeps its transcript and last text, as no session could give them again. For
  // the others the goal fills in until the projection reads the session. Evidence is saved for
  // both, because the merge builds on the stored records.
  return children.map((child) => ({
    ...child,
    ...(!isLegacyChild(child) && { latestTranscript: child.goal, transcript: [] }),
    evidence: capEvidenceRecords(child.evidence),
  }));
}

/**
 * The type checks that each entry is a status, not that none is missing: a new status left out
 * here would be read back as running.
 */
const statuses: readonly OrchestrationStatus[] = ['queued', 'waiting', 'complete', 'stopped', 'failed', 'running'];

/** One child thread of the UI state file; nothing when it lacks what names it. */
export function readPersistedChild(value: unknown): OrchestrationChild | undefined {
  if (!isRecord(value)) return undefined;
  const id = filledText(value['id']);
  const parentWorkspaceId = filledText(value['parentWorkspaceId']);
  const parentSessionId = filledText(value['parentSessionId']);
  const title = filledText(value['title']);
  const goal = filledText(value['goal']);
  const createdAt = filledText(value['createdAt']);
  const updatedAt = filledText(value['updatedAt']);
  // The child's own ids aren't required: a missing workspace id falls back to the parent's, and a
  // missing session id makes it a legacy child.
  if (!id || !parentWorkspaceId || !parentSessionId || !title || !goal || !createdAt || !updatedAt) return undefined;
  // An unknown status counts as running; for a child with a session record the projection works it
  // out anew.
  const status = oneOf(statuses, value['status']) ?? 'running';
  const transcript = (listOf(value['transcript'], readMessage) ?? []).slice(-MAX_CHILD_TRANSCRIPT_MESSAGES);
  const evidence = listOf(value['evidence'], (record) => readEvidence(record, id)) ?? [];
  // Without a saved last text the last message is shown, and without messages the goal, so
  // `latestTranscript` is always filled.
  return present({
    id,
    sourceToolCallId: filledText(value['sourceToolCallId']),
    parentWorkspaceId,
    parentSessionId,
    childWorkspaceId: text(value['childWorkspaceId']) ?? parentWorkspaceId,
    childSessionId: text(value['childSessionId']) ?? '',
    title,
    goal,
    status,
    latestTranscript: filledText(value['latestTranscript']) ?? transcript.at(-1)?.text ?? goal,
    transcript,
    evidence: capEvidenceRecords(evidence),
    supervisionLoop: readSupervisionLoop(value['supervisionLoop'], status),
    createdAt,
    updatedAt,
  });
}

function readMessage(value: unknown): ChildTranscriptMessage | undefined {
  if (!isRecord(value)) return undefined;
  const id = filledText(value['id']);
  const role = oneOf(['parent', 'child', 'system'], value['role']);
  const messageText = filledText(value['text']);
  const createdAt = filledText(value['createdAt']);
  return id && role && messageText && createdAt ? { id, role, text: messageText, createdAt } : undefined;
}

/**
 * This list and the two below must grow with the record's type: `readEvidence` drops a record
 * whose kind, source or status isn't in them.
 */
const evidenceKinds = [
  'worker_report',
  'orchestrator_acceptance',
  'orchestrator_observation',
  'orchestrator_action',
  'command',
  'review_finding',
  'blocker',
] as const;
const evidenceSources = [
  'worker-reported',
  'orchestrator-accepted',
  'orchestrator-observed',
  'orchestrator-action',
  'command',
  'review',
  'blocker',
] as const;
const evidenceStatuses = ['reported', 'accepted', 'running', 'passed', 'failed', 'blocked'] as const;

/**
 * The child's id is handed in instead of read from the record, so a record belongs to the child it
 * was stored under, whatever it says itself.
 */
function readEvidence(value: unknown, childThreadId: string): OrchestrationEvidenceRecord | undefined {
  if (!isRecord(value)) return undefined;
  const id = filledText(value['id']);
  const kind = oneOf(evidenceKinds, value['kind']);
  const source = oneOf(evidenceSources, value['source']);
  const status = oneOf(evidenceStatuses, value['status']);
  const title = filledText(value['title']);
  const createdAt = filledText(value['createdAt']);
  if (!id || !kind || !source || !status || !title || !createdAt) return undefined;
  return present({
    id,
    childThreadId,
    kind,
    source,
    status,
    title,
    detail: filledText(value['detail']),
    command: filledText(value['command']),
    toolName: filledText(value['toolName']),
    severity: oneOf(['P0', 'P1', 'P2', 'P3'], value['severity']),
    parentSessionId: filledText(value['parentSessionId']),
    childSessionId: filledText(value['childSessionId']),
    git: readEvidenceGit(value['git']),
    createdAt,
    updatedAt: filledText(value['updatedAt']),
  });
}

function readEvidenceGit(value: unknown): OrchestrationEvidenceRecord['git'] {
  const workspaceId = isRecord(value) ? filledText(value['workspaceId']) : undefined;
  // `isRecord` is asked again because the compiler doesn't carry the check over from the line
  // above.
  if (!isRecord(value) || !workspaceId) return undefined;
  return present({
    workspaceId,
    branchName: filledText(value['branchName']),
    headSha: filledText(value['headSha']),
  });
}

/**
 * The child's status, read just before, stands in where the loop's own `lastChildStatus` is
 * missing or unknown.
 */
function readSupervisionLoop(value: unknown, childStatus: OrchestrationStatus): SupervisionLoop | undefined {
  if (!isRecord(value)) return undefined;
  const { intervalMs, iterationCount } = value;
  const id = filledText(value['id']);
  const status = oneOf(['monitoring', 'attention', 'stopped'], value['status']);
  const gate = oneOf(['continue', 'stop', 'wake'], value['gate']);
  const lastCheckedAt = filledText(value['lastCheckedAt']);
  const reason = filledText(value['reason']);
  if (!id || !status || !gate || !lastCheckedAt || !reason) return undefined;
  // A count of 0 is accepted, an interval of 0 isn't. A number such as 1e999 parses to Infinity
  // and is refused in both.
  if (!isFiniteNumber(intervalMs) || intervalMs === 0 || !isFiniteNumber(iterationCount)) return undefined;
  return present({
    id,
    status,
    gate,
    intervalMs,
    iterationCount,
    lastCheckedAt,
    nextRunAt: filledText(value['nextRunAt']),
    reason,
    lastChildStatus: oneOf(statuses, value['lastChildStatus']) ?? childStatus,
    stoppedAt: filledText(value['stoppedAt']),
  });
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

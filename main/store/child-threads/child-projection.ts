import type { ChildTranscriptMessage, OrchestrationChild, OrchestrationStatus } from '../../../common/orchestration.ts';
import type { SessionRef, SessionStatus } from '../../../common/state.ts';
import type { TranscriptItem } from '../../../common/transcript.ts';
import { reuseUnchanged } from '../../../base/reuse-unchanged.ts';
import { REMARKS } from '../../../runtime-driver/src/index.ts';
import { latestSessionActivityAt, previewFromTranscript } from '../session-records.ts';
import type { DesktopAppStore } from '../store.ts';
import { childSessionOf, isLegacyChild, isSessionOfChild } from './child-records.ts';
import {
  blockerEvidenceFromChildStatus,
  evidenceFromChildTranscript,
  mergeEvidenceRecords,
  parentEvidenceIndex,
} from './evidence.ts';
import { projectSupervisionLoop } from './supervision-loops.ts';

/** A child is shown by its last messages. */
export const MAX_CHILD_TRANSCRIPT_MESSAGES = 40;

/** The children as their sessions are now. */
export function projectOrchestrationChildren(
  store: DesktopAppStore,
  children: readonly OrchestrationChild[] = store.state.orchestrationChildren,
  now: string = new Date().toISOString(),
): readonly OrchestrationChild[] {
  const parentEvidence = parentEvidenceIndex(store, children);
  const projected = children.map((child) => {
    if (isLegacyChild(child)) return child;
    const session = childSessionOf(child);
    const record = store.findSessionRecord(session);
    const cached = store.sessions.of(session).transcript;
    const items = cached.slice(-MAX_CHILD_TRANSCRIPT_MESSAGES);
    const status = record ? toOrchestrationStatus(record.status, session, store) : child.status;
    const updatedAt = latestSessionActivityAt(record?.updatedAt ?? child.updatedAt, items);
    return reuseUnchanged(child, {
      ...child,
      title: record?.title || child.title,
      status,
      latestTranscript: record?.preview || previewFromTranscript(items) || child.goal,
      transcript: toChildTranscript(items, MAX_CHILD_TRANSCRIPT_MESSAGES),
      updatedAt,
      evidence: mergeEvidenceRecords(child.evidence, [
        ...evidenceFromChildTranscript(child, items),
        ...(parentEvidence.get(child.id) ?? []),
        ...blockerEvidenceFromChildStatus(child, status, updatedAt),
      ]),
      supervisionLoop: projectSupervisionLoop(child.supervisionLoop, status, now),
    });
  });
  return reuseUnchanged(children, projected);
}

/** The children with only those of this session brought up to date. */
export function projectOrchestrationChildrenForSession(
  store: DesktopAppStore,
  session: SessionRef,
): readonly OrchestrationChild[] {
  const children = store.state.orchestrationChildren;
  const concerned = children.filter((child) => isSessionOfChild(child, session));
  if (concerned.length === 0) return children;
  const projected = new Map(projectOrchestrationChildren(store, concerned).map((child) => [child.id, child]));
  return reuseUnchanged(
    children,
    children.map((child) => projected.get(child.id) ?? child),
  );
}

/** A child whose timeline was never loaded counts as queued until it is. */
export function toOrchestrationStatus(
  status: SessionStatus,
  session: SessionRef,
  store: DesktopAppStore,
): OrchestrationStatus {
  if (store.sessions.of(session).live.queue.length > 0) return 'waiting';
  if (status === 'failed') return 'failed';
  if (status === 'running') return 'running';
  const transcript = store.sessions.of(session).transcript;
  if (!transcript.some(isResponse)) return 'queued';
  return whyItBrokeOff(transcript).length > 0 ? 'stopped' : 'complete';
}

/** True for what only a running agent puts into a timeline. */
export function isResponse(item: TranscriptItem): boolean {
  return item.kind === 'tool' || (item.kind === 'message' && item.role === 'assistant');
}

/** What stands behind the last words of a thread that failed, was stopped or ended with the program: they aren't whole. */
export function whyItBrokeOff(transcript: readonly TranscriptItem[]): TranscriptItem[] {
  return behindLastWords(transcript).filter((row) => row.tone === 'error' || row.label === 'Stopped');
}

/** The same, and what the thread itself remarks on an answer that may pass for a whole one. */
export function whatIsMissing(transcript: readonly TranscriptItem[]): TranscriptItem[] {
  const remarks: readonly string[] = Object.values(REMARKS);
  const remarked = behindLastWords(transcript).filter(({ label }) => remarks.includes(label));
  return [...whyItBrokeOff(transcript), ...remarked];
}

function behindLastWords(transcript: readonly TranscriptItem[]) {
  const last = transcript.findLastIndex((row) => row.kind === 'message');
  return transcript.slice(last + 1).filter((row) => row.kind === 'activity');
}

/** The last messages with a text, oldest first, as one thread tells another about them. */
export function toChildTranscript(items: readonly TranscriptItem[], limit: number): ChildTranscriptMessage[] {
  return items
    .map((item) => ({ id: item.id, role: roleOf(item), text: transcriptText(item), createdAt: item.createdAt }))
    .filter((message) => message.text !== '')
    .slice(-limit);
}

function roleOf(item: TranscriptItem): ChildTranscriptMessage['role'] {
  if (item.kind !== 'message') return 'system';
  return item.role === 'user' ? 'parent' : item.role === 'assistant' ? 'child' : 'system';
}

function transcriptText(item: TranscriptItem): string {
  if (item.kind === 'message') return item.text;
  const addition = item.kind === 'summary' ? item.metadata : item.detail;
  return addition ? `${item.label}: ${addition}` : item.label;
}

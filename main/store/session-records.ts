import type { SessionRecord, SessionRef, SessionStatus, WorkspaceRecord } from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE, type TranscriptItem } from '../../common/transcript.ts';
import type { CatalogSession, SessionSnapshot } from '../../runtime-driver/src/types.ts';
import { SessionMemory } from './session-memory.ts';
import { changed } from '../../common/changed.ts';

const nothing = new SessionMemory();

export function buildSessionRecord(session: CatalogSession, memory: SessionMemory = nothing): SessionRecord {
  const { transcript, lastViewedAt, pinnedAt, config, run } = memory;
  const record: SessionRecord = {
    id: session.sessionRef.sessionId,
    title: session.title,
    updatedAt: session.updatedAt,
    preview: previewFromTranscript(transcript) ?? session.previewSnippet ?? session.title,
    status: session.status,
    hasUnseenUpdate: hasUnseenSessionUpdate(session.status, session.updatedAt, lastViewedAt, transcript),
  };
  return changed(record, { archivedAt: session.archivedAt, pinnedAt, lastViewedAt, runningSince: run.since, config });
}

interface SessionRecordUpdate {
  snapshot?: Partial<SessionSnapshot> | undefined;
  status?: SessionStatus | undefined;
  transcript: readonly TranscriptItem[];
  runningSince: string | undefined;
  lastViewedAt: string | undefined;
}

/** The record after something happened in its session. */
export function updateSessionRecord(record: SessionRecord, update: SessionRecordUpdate): SessionRecord {
  const { snapshot, transcript, lastViewedAt } = update;
  const updatedAt = snapshot?.updatedAt ?? record.updatedAt;
  const status = update.status ?? snapshot?.status ?? record.status;
  // The driver learns of a new title later than the user gives it.
  const keepsTitle = snapshot?.title === undefined || snapshot.title === NEW_THREAD_PLACEHOLDER_TITLE;
  return changed(record, {
    updatedAt,
    status,
    title: keepsTitle ? record.title : (snapshot.title ?? record.title),
    archivedAt: snapshot?.archivedAt ?? record.archivedAt,
    preview: previewFromTranscript(transcript) ?? snapshot?.preview ?? record.preview,
    config: snapshot?.config ?? record.config,
    lastViewedAt,
    runningSince: update.runningSince,
    hasUnseenUpdate: hasUnseenSessionUpdate(status, updatedAt, lastViewedAt, transcript),
  });
}

/** The workspaces with one session's record replaced; all others keep their identity. */
export function replaceSessionRecord(
  workspaces: readonly WorkspaceRecord[],
  session: SessionRef,
  replace: (record: SessionRecord) => SessionRecord,
): readonly WorkspaceRecord[] {
  const workspaceIndex = workspaces.findIndex((workspace) => workspace.id === session.workspaceId);
  const workspace = workspaces[workspaceIndex];
  const sessionIndex = workspace?.sessions.findIndex((record) => record.id === session.sessionId) ?? -1;
  const record = workspace?.sessions[sessionIndex];
  if (!workspace || !record) return workspaces;
  const sessions = workspace.sessions.with(sessionIndex, replace(record));
  return workspaces.with(workspaceIndex, { ...workspace, sessions });
}

/** What the agent said last, else the last thing that happened; an empty text counts. A failure is told in the thread. */
export function previewFromTranscript(transcript: readonly TranscriptItem[]): string | undefined {
  const lastAnswer = transcript.findLast((item) => item.kind === 'message' && item.role === 'assistant');
  const last =
    lastAnswer ??
    transcript.findLast((item) => item.kind !== 'summary' && !(item.kind === 'activity' && item.tone === 'error'));
  if (!last || last.kind === 'summary') return undefined;
  return last.kind === 'message' ? last.text : last.label;
}

/** A session that was never viewed, or that still runs, shows no news. Times are compared as texts. */
export function hasUnseenSessionUpdate(
  status: SessionStatus,
  updatedAt: string,
  lastViewedAt: string | undefined,
  transcript: readonly TranscriptItem[],
): boolean {
  if (status === 'running' || !lastViewedAt) return false;
  return latestSessionActivityAt(updatedAt, transcript) > lastViewedAt;
}

export function latestSessionActivityAt(updatedAt: string, transcript: readonly TranscriptItem[]): string {
  const latest = latestItemAt(transcript);
  return latest > updatedAt ? latest : updatedAt;
}

const latestItems = new WeakMap<readonly TranscriptItem[], string>();

/** Remembered by list: a rebuild asks for every loaded thread, and most have not changed. */
function latestItemAt(transcript: readonly TranscriptItem[]): string {
  let latest = latestItems.get(transcript);
  if (latest === undefined) {
    latest = '';
    for (const item of transcript) if (item.createdAt > latest) latest = item.createdAt;
    latestItems.set(transcript, latest);
  }
  return latest;
}

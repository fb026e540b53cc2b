import { randomUUID } from 'node:crypto';
import type { DesktopAppState, SessionRef, SessionStatus } from '../../common/state.ts';
import { sessionKey } from '../../common/state.ts';
import type {
  ActivityItem,
  SessionAttachment,
  SummaryItem,
  ToolItem,
  TranscriptItem,
  TranscriptMessage,
  TranscriptRole,
} from '../../common/transcript.ts';
import type { DriverTranscriptItem, SessionEvent } from '../../runtime-driver/src/types.ts';
import { changed } from './changed.ts';
import { replaceSessionRecord, updateSessionRecord } from './session-records.ts';
import {
  clearerRunFailureLabel,
  detailFromOutput,
  latestErrorToolDetail,
  looksLikeFileExplore,
  looksLikeSearch,
  progressLabel,
  type RunMetrics,
  summaryLabel,
  toolLabel,
  workedForLabel,
} from './tool-labels.ts';

/** The timelines of all sessions and what is known of their current runs, by session key. */
export interface Timelines {
  readonly transcriptCache: Map<string, readonly TranscriptItem[]>;
  readonly runMetricsBySession: Map<string, RunMetrics>;
  readonly runningSinceBySession: Map<string, string>;
  /** The row that streamed text goes to. */
  readonly activeAssistantMessageBySession: Map<string, string>;
  /** The row that says "Working…". */
  readonly activeWorkingActivityBySession: Map<string, string>;
}

function makeTranscriptMessage(
  role: TranscriptRole,
  text: string,
  attachments: readonly SessionAttachment[] = [],
): TranscriptMessage {
  const message: TranscriptMessage = { kind: 'message', id: randomUUID(), createdAt: now(), role, text };
  return attachments.length > 0 ? { ...message, attachments } : message;
}

export function makeActivityItem(
  label: string,
  options: { tone?: 'error'; metadata?: string; detail?: string } = {},
): ActivityItem {
  return { kind: 'activity', id: randomUUID(), createdAt: now(), label, ...options };
}

function makeSummaryItem(
  label: string,
  options: { presentation?: SummaryItem['presentation']; metadata?: string } = {},
): SummaryItem {
  const item: SummaryItem = {
    kind: 'summary',
    id: randomUUID(),
    createdAt: now(),
    label,
    presentation: options.presentation ?? 'inline',
  };
  return options.metadata ? { ...item, metadata: options.metadata } : item;
}

/** The timeline of a transcript as the driver keeps it. */
export function timelineFromDriverTranscript(transcript: readonly DriverTranscriptItem[]): TranscriptItem[] {
  return transcript.map((entry): TranscriptItem => {
    if (entry.kind !== 'tool') return entry;
    const item: ToolItem = {
      ...entry,
      id: entry.callId,
      label: toolLabel(entry.toolName, entry.input, entry.output),
    };
    return changed(item, { detail: detailFromOutput(entry.output) });
  });
}

/** Answers the new row's id, by which a sender can take it back. */
export function appendUserMessage(
  timelines: Timelines,
  session: SessionRef,
  text: string,
  attachments: readonly SessionAttachment[] = [],
): string {
  const message = makeTranscriptMessage('user', text, attachments);
  appendItems(timelines, session, message);
  return message.id;
}

/** A steering message is shown when it is sent and reported again when it is delivered: it stays one row. */
export function appendQueuedUserMessage(
  timelines: Timelines,
  session: SessionRef,
  queued: { id: string; text: string; createdAt: string; attachments?: readonly SessionAttachment[] },
): void {
  const message: TranscriptMessage = {
    kind: 'message',
    id: queued.id,
    createdAt: queued.createdAt,
    role: 'user',
    text: queued.text,
  };
  const row = queued.attachments?.length ? { ...message, attachments: queued.attachments } : message;
  const transcript = transcriptOf(timelines, session);
  const index = transcript.findLastIndex((item) => item.kind === 'message' && item.id === queued.id);
  setTranscript(timelines, session, index < 0 ? [...transcript, row] : transcript.with(index, row));
}

/** Grows the row that is being streamed, or starts one. */
export function appendAssistantDelta(timelines: Timelines, session: SessionRef, text: string): void {
  const transcript = transcriptOf(timelines, session);
  const index = activeAssistantIndex(timelines, session, transcript);
  const row = transcript[index];
  if (row?.kind === 'message') {
    setTranscript(timelines, session, transcript.with(index, { ...row, text: row.text + text }));
    return;
  }
  const message = makeTranscriptMessage('assistant', text);
  timelines.activeAssistantMessageBySession.set(sessionKey(session), message.id);
  setTranscript(timelines, session, [...transcript, message]);
}

/** The next streamed text starts a new row. */
export function clearActiveAssistantMessage(timelines: Timelines, session: SessionRef): void {
  timelines.activeAssistantMessageBySession.delete(sessionKey(session));
}

export function applyTimelineEvent(timelines: Timelines, event: SessionEvent): void {
  const { sessionRef: session, timestamp } = event;
  const key = sessionKey(session);
  switch (event.type) {
    case 'sessionOpened':
      appendItems(timelines, session, makeActivityItem('Resumed session', { metadata: timeOfDay(timestamp) }));
      break;
    case 'sessionUpdated': {
      const { status, runningRunId } = event.snapshot;
      if (status !== 'running' || !runningRunId || timelines.runningSinceBySession.has(key)) break;
      const working = makeActivityItem('Working…');
      timelines.runningSinceBySession.set(key, timestamp);
      timelines.runMetricsBySession.set(key, startOfRun(timestamp));
      timelines.activeWorkingActivityBySession.set(key, working.id);
      appendItems(timelines, session, working);
      break;
    }
    case 'queuedMessageStarted':
      clearActiveAssistantMessage(timelines, session);
      appendQueuedUserMessage(timelines, session, event.message);
      break;
    case 'assistantReplaced':
      replaceAssistantText(timelines, session, event.text);
      break;
    case 'toolStarted': {
      const { callId, toolName, input } = event;
      const metrics = timelines.runMetricsBySession.get(key) ?? startOfRun(timestamp);
      clearActiveAssistantMessage(timelines, session);
      timelines.runMetricsBySession.set(key, { ...metrics, toolCount: metrics.toolCount + 1 });
      upsertToolRow(timelines, session, callId, {
        toolName,
        status: 'running',
        label: toolLabel(toolName, input),
        input,
      });
      break;
    }
    case 'toolUpdated':
      upsertToolRow(timelines, session, event.callId, {
        status: 'running',
        detail: event.text ?? progressLabel(event.progress),
      });
      break;
    case 'toolFinished':
      if (event.success) countExplored(timelines, session, event.callId);
      upsertToolRow(timelines, session, event.callId, {
        status: event.success ? 'success' : 'error',
        detail: detailFromOutput(event.output),
        output: event.output,
      });
      break;
    case 'runCompleted': {
      const metrics = timelines.runMetricsBySession.get(key);
      clearRunState(timelines, session);
      if (event.isCancelled) appendItems(timelines, session, makeActivityItem('Stopped'));
      if (!metrics) {
        const divider = { presentation: 'divider', metadata: timeOfDay(timestamp) } as const;
        appendItems(timelines, session, makeSummaryItem('Completed', divider));
        break;
      }
      const summary = summaryLabel(metrics);
      appendItems(
        timelines,
        session,
        ...(summary ? [makeSummaryItem(summary)] : []),
        makeSummaryItem(workedForLabel(metrics.startedAt, timestamp), { presentation: 'divider' }),
      );
      break;
    }
    case 'runFailed': {
      const { message, code } = event.error;
      const metrics = timelines.runMetricsBySession.get(key);
      const toolDetail = metrics && latestErrorToolDetail(transcriptOf(timelines, session), metrics.startedAt);
      clearRunState(timelines, session);
      const failure = makeActivityItem(clearerRunFailureLabel(message, toolDetail), {
        tone: 'error',
        ...(metrics ? { metadata: workedForLabel(metrics.startedAt, timestamp) } : {}),
        ...(code ? { detail: code } : {}),
      });
      appendItems(timelines, session, failure);
      break;
    }
    case 'sessionClosed':
      clearRunState(timelines, session);
      appendItems(timelines, session, makeActivityItem('Stopped', { metadata: timeOfDay(timestamp) }));
      break;
    case 'hostUiRequest':
      if (event.request.kind === 'notify') {
        const metadata = timeOfDay(timestamp);
        appendItems(timelines, session, makeActivityItem(event.request.message, { metadata }));
      }
      break;
    case 'assistantDelta':
    case 'extensionCompatibilityIssue':
      break;
  }
}

/** What was looked for and at, as far as something was found there. */
function countExplored(timelines: Timelines, session: SessionRef, callId: string): void {
  const key = sessionKey(session);
  const metrics = timelines.runMetricsBySession.get(key);
  const row = transcriptOf(timelines, session).findLast((item) => item.kind === 'tool' && item.callId === callId);
  if (!metrics || row?.kind !== 'tool') return;
  const isSearch = looksLikeSearch(row.toolName, row.input);
  timelines.runMetricsBySession.set(key, {
    ...metrics,
    searchCount: metrics.searchCount + Number(isSearch),
    fileCount: metrics.fileCount + Number(!isSearch && looksLikeFileExplore(row.toolName, row.input)),
  });
}

type ToolChanges = {
  [Field in 'toolName' | 'status' | 'label' | 'detail' | 'input' | 'output']?: ToolItem[Field] | undefined;
};

/** Changes the row of a tool call where it stands, or adds it. */
export function upsertToolRow(timelines: Timelines, session: SessionRef, callId: string, changes: ToolChanges): void {
  const transcript = transcriptOf(timelines, session);
  const index = transcript.findLastIndex((item) => item.kind === 'tool' && item.callId === callId);
  const existing = transcript[index];
  const row: ToolItem =
    existing?.kind === 'tool'
      ? existing
      : { kind: 'tool', id: callId, createdAt: now(), callId, toolName: 'tool', status: 'running', label: 'Working' };
  const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
  const next: ToolItem = { ...row, ...given };
  if (existing && changes.output !== undefined) next.label = toolLabel(next.toolName, next.input, next.output);
  setTranscript(timelines, session, existing ? transcript.with(index, next) : [...transcript, next]);
}

/** The live state of a run ends with it, its "Working…" row included. */
function clearRunState(timelines: Timelines, session: SessionRef): void {
  const key = sessionKey(session);
  const workingId = timelines.activeWorkingActivityBySession.get(key);
  if (workingId) {
    const transcript = transcriptOf(timelines, session);
    setTranscript(
      timelines,
      session,
      transcript.filter((item) => item.id !== workingId),
    );
  }
  timelines.activeAssistantMessageBySession.delete(key);
  timelines.activeWorkingActivityBySession.delete(key);
  timelines.runningSinceBySession.delete(key);
  timelines.runMetricsBySession.delete(key);
}

/** The state with the session's record as it is after the event. */
export function applySessionEventState(
  state: DesktopAppState,
  event: SessionEvent,
  timelines: Timelines,
  lastViewedAtBySession: ReadonlyMap<string, string>,
): DesktopAppState {
  const key = sessionKey(event.sessionRef);
  const workspaces = replaceSessionRecord(state.workspaces, event.sessionRef, (record) =>
    updateSessionRecord(record, {
      snapshot: 'snapshot' in event ? event.snapshot : undefined,
      status: statusForEvent(record.status, event),
      transcript: transcriptOf(timelines, event.sessionRef),
      runningSince: timelines.runningSinceBySession.get(key),
      lastViewedAt: lastViewedAtBySession.get(key),
    }),
  );
  return { ...state, workspaces, revision: state.revision + 1 };
}

function statusForEvent(status: SessionStatus, event: SessionEvent): SessionStatus {
  if ('snapshot' in event) return event.snapshot.status;
  if (event.type === 'runFailed') return 'failed';
  if (event.type === 'sessionClosed') return 'idle';
  return status;
}

function replaceAssistantText(timelines: Timelines, session: SessionRef, text: string): void {
  const transcript = transcriptOf(timelines, session);
  const active = activeAssistantIndex(timelines, session, transcript);
  const index =
    active >= 0 ? active : transcript.findLastIndex((item) => item.kind === 'message' && item.role === 'assistant');
  const row = transcript[index];
  if (row?.kind === 'message') setTranscript(timelines, session, transcript.with(index, { ...row, text }));
}

/** Searched from the end, where it nearly always is: this runs for every streamed word. */
function activeAssistantIndex(
  timelines: Timelines,
  session: SessionRef,
  transcript: readonly TranscriptItem[],
): number {
  const id = timelines.activeAssistantMessageBySession.get(sessionKey(session));
  return id ? transcript.findLastIndex((item) => item.id === id) : -1;
}

function startOfRun(startedAt: string): RunMetrics {
  return { startedAt, toolCount: 0, searchCount: 0, fileCount: 0 };
}

function transcriptOf(timelines: Timelines, session: SessionRef): readonly TranscriptItem[] {
  return timelines.transcriptCache.get(sessionKey(session)) ?? [];
}

function setTranscript(timelines: Timelines, session: SessionRef, transcript: readonly TranscriptItem[]): void {
  timelines.transcriptCache.set(sessionKey(session), transcript);
}

function appendItems(timelines: Timelines, session: SessionRef, ...items: TranscriptItem[]): void {
  setTranscript(timelines, session, [...transcriptOf(timelines, session), ...items]);
}

const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

function timeOfDay(timestamp: string): string {
  const time = Date.parse(timestamp);
  return Number.isNaN(time) ? '' : clock.format(time);
}

function now(): string {
  return new Date().toISOString();
}

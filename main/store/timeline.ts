/*
 * Turns session events into the rows of the transcript in a `SessionMemory`. `applyTimelineEvent`
 * picks the step by event type, while streamed text comes in through `appendAssistantDelta`.
 * `memory.run` holds the ids of the live rows (the "Working…" row, a passing notice, the answer
 * being streamed) and the metrics of the run. Each change puts a new array in place of the old
 * one, so lists handed out earlier stay as they were. `applySessionEventState` copies the result
 * into the session's record and therefore belongs after the timeline step.
 */
import { randomUUID } from 'node:crypto';
import type { DesktopAppState, SessionStatus } from '../../common/state.ts';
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
import { isRefusedThreadTool } from './child-threads/thread-tool-details.ts';
import { RunMemory, type SessionMemory } from './session-memory.ts';
import { changed } from '../../common/changed.ts';
import { replaceSessionRecord, updateSessionRecord } from './session-records.ts';
import {
  clearerRunFailureLabel,
  detailFromOutput,
  latestErrorToolDetail,
  exploredFile,
  looksLikeSearch,
  progressLabel,
  type RunMetrics,
  summaryLabel,
  toolLabel,
  workedForLabel,
} from './tool-labels.ts';

function makeTranscriptMessage(role: TranscriptRole, text: string): TranscriptMessage {
  return { kind: 'message', id: randomUUID(), createdAt: now(), role, text };
}

export function makeActivityItem(
  label: string,
  options: Pick<ActivityItem, 'tone' | 'metadata' | 'detail' | 'help'> = {},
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
  // An empty text counts as no metadata, which is what `timeOfDay` gives for a time it can't read.
  return options.metadata ? { ...item, metadata: options.metadata } : item;
}

/** The timeline of a transcript as the driver keeps it. */
export function timelineFromDriverTranscript(transcript: readonly DriverTranscriptItem[]): TranscriptItem[] {
  return transcript.map((entry): TranscriptItem => {
    if (entry.kind !== 'tool') return entry;
    // The call id serves as row id, just as in `upsertToolRow`, so a tool row has the same id live
    // and when read back. A refused thread tool is shown as an error whatever status the driver
    // kept.
    const item: ToolItem = {
      ...entry,
      status: isRefusedThreadTool(entry.output) ? 'error' : entry.status,
      id: entry.callId,
      label: toolLabel(entry.toolName, entry.input, entry.output),
    };
    return changed(item, { detail: detailFromOutput(entry.output) });
  });
}

/** Answers the new row's id, by which a sender can take it back. */
export function appendUserMessage(
  memory: SessionMemory,
  text: string,
  attachments: readonly SessionAttachment[] = [],
  fromAgent?: true,
): string {
  const message = makeTranscriptMessage('user', text);
  appendItems(memory, {
    ...message,
    ...(attachments.length > 0 && { attachments }),
    ...(fromAgent && { fromAgent }),
  });
  return message.id;
}

/**
 * A steering message is shown when it is sent. Delivered, it is the same row behind all that the agent said before it heard
 * of it, which would be taken for the answer.
 */
export function appendQueuedUserMessage(
  memory: SessionMemory,
  queued: Extract<SessionEvent, { type: 'queuedMessageStarted' }>['message'],
): void {
  const message: TranscriptMessage = {
    kind: 'message',
    id: queued.id,
    createdAt: queued.createdAt,
    role: 'user',
    text: queued.text,
    ...(queued.fromAgent && { fromAgent: queued.fromAgent }),
  };
  const row = queued.attachments?.length ? { ...message, attachments: queued.attachments } : message;
  // Works for the first showing, when the filter finds nothing, and for the delivery: rows "m",
  // "The rent is" become "The rent is", "m".
  memory.transcript = [...memory.transcript.filter(({ id }) => id !== queued.id), row];
}

/** Grows the row that is being streamed, or starts one. */
export function appendAssistantDelta(memory: SessionMemory, text: string): void {
  // Comes before the transcript is read, since it may replace the array and shift the index that
  // is looked up next.
  removePassingRow(memory);
  const { transcript } = memory;
  const index = activeAssistantIndex(memory);
  // With no streamed row the index is -1, which reads as undefined, and a new message is started
  // below.
  const row = transcript[index];
  if (row?.kind === 'message') {
    memory.transcript = transcript.with(index, { ...row, text: row.text + text });
    return;
  }
  const message = makeTranscriptMessage('assistant', text);
  memory.run.assistantRow = message.id;
  memory.transcript = [...transcript, message];
}

/** The next streamed text starts a new row. */
export function clearActiveAssistantMessage(memory: SessionMemory): void {
  memory.run.assistantRow = undefined;
}

export function applyTimelineEvent(memory: SessionMemory, event: SessionEvent): void {
  const { timestamp } = event;
  switch (event.type) {
    case 'sessionOpened':
      appendItems(memory, makeActivityItem('Continued the conversation', { metadata: timeOfDay(timestamp) }));
      break;
    case 'sessionUpdated': {
      const { status, runningRunId } = event.snapshot;
      // A run that was refused before it began has no other end.
      if (status !== 'running' && memory.run.workingRow) clearRunState(memory);
      // `since` is set once for a run, so further updates while it runs neither add a second
      // "Working…" row nor restart its clock.
      if (status !== 'running' || !runningRunId || memory.run.since) break;
      const working = makeActivityItem('Working…');
      memory.run.since = timestamp;
      memory.run.metrics = startOfRun(timestamp);
      memory.run.workingRow = working.id;
      appendItems(memory, working);
      break;
    }
    case 'queuedMessageStarted':
      // The text that follows then gets a row of its own below the delivered message instead of
      // growing the one above it.
      clearActiveAssistantMessage(memory);
      appendQueuedUserMessage(memory, event.message);
      break;
    case 'assistantReplaced':
      removePassingRow(memory);
      replaceAssistantText(memory, event.text);
      break;
    case 'toolStarted': {
      removePassingRow(memory);
      const { callId, toolName, input } = event;
      // A tool can start without the run having been seen running; the run's time is then counted
      // from this tool.
      const metrics = memory.run.metrics ?? startOfRun(timestamp);
      clearActiveAssistantMessage(memory);
      memory.run.metrics = { ...metrics, toolCount: metrics.toolCount + 1 };
      upsertToolRow(memory, callId, {
        toolName,
        status: 'running',
        label: toolLabel(toolName, input),
        input,
      });
      break;
    }
    case 'toolUpdated':
      // An update without text or progress leaves the earlier detail standing, because
      // `upsertToolRow` skips undefined values.
      upsertToolRow(memory, event.callId, {
        status: 'running',
        detail: event.text ?? progressLabel(event.progress),
      });
      break;
    case 'toolFinished':
      // The output has to be in the row before `countExplored` runs, which reads it from there.
      upsertToolRow(memory, event.callId, {
        status: event.success ? 'success' : 'error',
        detail: detailFromOutput(event.output),
        output: event.output,
      });
      // Only the answer names a file of the case.
      if (event.success) countExplored(memory, event.callId);
      break;
    case 'runCompleted': {
      // Taken before `clearRunState`, which puts an empty `RunMemory` in place.
      const metrics = memory.run.metrics;
      clearRunState(memory);
      if (event.isCancelled) appendItems(memory, makeActivityItem('Stopped'));
      // Without metrics no start is known, so the divider shows the time of day instead of a
      // duration.
      if (!metrics) {
        const divider = { presentation: 'divider', metadata: timeOfDay(timestamp) } as const;
        appendItems(memory, makeSummaryItem('Completed', divider));
        break;
      }
      const summary = summaryLabel(metrics);
      appendItems(
        memory,
        ...(summary ? [makeSummaryItem(summary)] : []),
        makeSummaryItem(workedForLabel(metrics.startedAt, timestamp), { presentation: 'divider' }),
      );
      break;
    }
    case 'runFailed': {
      const { message, code, help } = event.error;
      const metrics = memory.run.metrics;
      // Also read before the run is cleared. Only a run with metrics has a start from which to
      // look for a tool's error.
      const toolDetail = metrics && latestErrorToolDetail(memory.transcript, metrics.startedAt);
      clearRunState(memory);
      // After a failed read that said "no such file", the message "Terminated" gives way to that
      // text, while "Overloaded" stays as it is.
      const failure = makeActivityItem(clearerRunFailureLabel(message, toolDetail), {
        tone: 'error',
        ...(metrics ? { metadata: workedForLabel(metrics.startedAt, timestamp) } : {}),
        ...(code ? { detail: code } : {}),
        ...(help ? { help } : {}),
      });
      // Ties the refusal to its row by id, so that the row can be found again later.
      if (event.isRefusal) memory.refusedRows = [...memory.refusedRows, { id: failure.id, code }];
      appendItems(memory, failure);
      break;
    }
    case 'sessionClosed':
      clearRunState(memory);
      appendItems(memory, makeActivityItem('Stopped', { metadata: timeOfDay(timestamp) }));
      break;
    case 'hostUiRequest':
      // Other kinds of request leave the timeline unchanged.
      if (event.request.kind === 'notify') {
        const { message, passes } = event.request;
        const notice = makeActivityItem(message, { metadata: timeOfDay(timestamp) });
        // The old passing notice goes before the new id is stored; the other way round its id
        // would be lost and its row would stay. A lasting notice also clears a passing one, but is
        // not remembered itself.
        removePassingRow(memory);
        if (passes) memory.run.passingRow = notice.id;
        appendItems(memory, notice);
      }
      break;
    // Adds no row here: `appendAssistantDelta` handles streamed text.
    case 'assistantDelta':
    case 'extensionCompatibilityIssue':
      break;
  }
}

/** What was looked for and at, as far as something was found there. */
function countExplored({ run, transcript }: SessionMemory, callId: string): void {
  const row = transcript.findLast((item) => item.kind === 'tool' && item.callId === callId);
  // Nothing is counted outside a run with metrics, or for a call that has no row.
  if (!run.metrics || row?.kind !== 'tool') return;
  const isSearch = looksLikeSearch(row.toolName, row.input);
  const { searchCount, files } = run.metrics;
  const file = exploredFile(row.toolName, row.input, row.output);
  // A file read twice counts once, as `files` is a set: Lease, Notice, Lease gives 2. Searches are
  // added up one by one, repeats included.
  run.metrics = {
    ...run.metrics,
    searchCount: searchCount + Number(isSearch),
    files: file === undefined ? files : new Set([...files, file]),
  };
}

/**
 * Undefined means "leave this field alone", so callers can pass a value they may not have.
 */
type ToolChanges = {
  [Field in 'toolName' | 'status' | 'label' | 'detail' | 'input' | 'output']?: ToolItem[Field] | undefined;
};

/** Changes the row of a tool call where it stands, or adds it. */
export function upsertToolRow(memory: SessionMemory, callId: string, changes: ToolChanges): void {
  const { transcript } = memory;
  const index = transcript.findLastIndex((item) => item.kind === 'tool' && item.callId === callId);
  const existing = transcript[index];
  const row: ToolItem =
    existing?.kind === 'tool'
      ? existing
      : { kind: 'tool', id: callId, createdAt: now(), callId, toolName: 'tool', status: 'running', label: 'Working' };
  // Spreading an undefined value would wipe what the row already holds, such as its detail or
  // input.
  const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
  const next: ToolItem = { ...row, ...given };
  // The output can make the label more exact. A row that is only now being added keeps its given
  // label, so a tool that finishes without a start is shown as "Working".
  if (existing && changes.output !== undefined) next.label = toolLabel(next.toolName, next.input, next.output);
  memory.transcript = existing ? transcript.with(index, next) : [...transcript, next];
}

function removePassingRow(memory: SessionMemory): void {
  const { passingRow } = memory.run;
  if (!passingRow) return;
  memory.transcript = memory.transcript.filter(({ id }) => id !== passingRow);
  memory.run.passingRow = undefined;
}

/** The live state of a run ends with it, its "Working…" row included. */
function clearRunState(memory: SessionMemory): void {
  // Both live rows are removed while their ids are still known; the new `RunMemory` below forgets
  // them.
  removePassingRow(memory);
  const { workingRow } = memory.run;
  if (workingRow) memory.transcript = memory.transcript.filter((item) => item.id !== workingRow);
  // This also drops the id of the streamed answer, so text after the end of a run starts a new
  // row.
  memory.run = new RunMemory();
}

/** The state with the session's record as it is after the event. */
export function applySessionEventState(
  state: DesktopAppState,
  event: SessionEvent,
  memory: SessionMemory,
): DesktopAppState {
  const workspaces = replaceSessionRecord(state.workspaces, event.sessionRef, (record) =>
    updateSessionRecord(record, {
      snapshot: 'snapshot' in event ? event.snapshot : undefined,
      status: statusForEvent(record.status, event),
      transcript: memory.transcript,
      runningSince: memory.run.since,
      lastViewedAt: memory.lastViewedAt,
    }),
  );
  // The revision goes up by one with each event, even one that leaves the record as it was.
  return { ...state, workspaces, revision: state.revision + 1 };
}

function statusForEvent(status: SessionStatus, event: SessionEvent): SessionStatus {
  // A snapshot's status goes before the event type. An event that has neither a snapshot nor an
  // end of its own, such as `toolStarted`, keeps the status of the record.
  if ('snapshot' in event) return event.snapshot.status;
  if (event.type === 'runFailed') return 'failed';
  if (event.type === 'sessionClosed') return 'idle';
  return status;
}

function replaceAssistantText(memory: SessionMemory, text: string): void {
  const { transcript } = memory;
  const active = activeAssistantIndex(memory);
  // With no answer being streamed, for example after a tool call, the latest assistant message is
  // rewritten. If there is none, the index is -1 and nothing changes.
  const index =
    active >= 0 ? active : transcript.findLastIndex((item) => item.kind === 'message' && item.role === 'assistant');
  const row = transcript[index];
  if (row?.kind === 'message') memory.transcript = transcript.with(index, { ...row, text });
}

/** Searched from the end, where it nearly always is: this runs for every streamed word. */
function activeAssistantIndex({ transcript, run }: SessionMemory): number {
  return run.assistantRow ? transcript.findLastIndex((item) => item.id === run.assistantRow) : -1;
}

function startOfRun(startedAt: string): RunMetrics {
  // Each run gets its own set, so files of one run don't count in the next.
  return { startedAt, toolCount: 0, searchCount: 0, files: new Set() };
}

function appendItems(memory: SessionMemory, ...items: TranscriptItem[]): void {
  memory.transcript = [...memory.transcript, ...items];
}

/**
 * Built once and reused; the undefined locale means that of the system.
 */
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

function timeOfDay(timestamp: string): string {
  const time = Date.parse(timestamp);
  // `format` throws a RangeError on NaN, so an unreadable timestamp becomes an empty text instead.
  return Number.isNaN(time) ? '' : clock.format(time);
}

function now(): string {
  return new Date().toISOString();
}

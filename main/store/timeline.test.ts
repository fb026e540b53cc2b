/*
 * Checks which transcript rows come out of a sequence of session events. `rowsAfter` runs events
 * and streamed text through a fresh `SessionMemory` and prints each row as a short string, so a
 * table case is only input and expected output. The shared events take their times from `at`, and
 * the expected durations follow from those. The tests after the table cover explored files, a
 * steering message that moves, and the title of a session record.
 */
import { expect, test } from 'vitest';
import type { SessionRef } from '../../common/state.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import { updateSessionRecord } from './session-records.ts';
import { SessionMemory } from './session-memory.ts';
import { appendAssistantDelta, appendQueuedUserMessage, applyTimelineEvent } from './timeline.ts';

const session: SessionRef = { workspaceId: 'w', sessionId: 's' };
/**
 * Both the status "running" and a run id are needed for a `sessionUpdated` event to open a run.
 */
const snapshot = { ref: session, status: 'running', runningRunId: 'r', updatedAt: '', title: 't' };
/**
 * The conditional type applies `Omit` to each event type by itself. Used on the whole union,
 * `Omit` would keep only the fields that all events share.
 */
type Given = SessionEvent extends infer Event ? (Event extends unknown ? Omit<Event, 'sessionRef'> : never) : never;

/** The rows after the events, each in a few words. */
function rowsAfter(...events: (Given | string)[]): string[] {
  const memory = new SessionMemory();
  for (const event of events) {
    // A string stands for streamed text. It goes to `appendAssistantDelta` directly, because
    // `applyTimelineEvent` adds no row for an `assistantDelta` event.
    if (typeof event === 'string') appendAssistantDelta(memory, event);
    else applyTimelineEvent(memory, { ...event, sessionRef: session } as SessionEvent);
  }
  return memory.transcript.map((item) => {
    if (item.kind === 'message') return `${item.role}: ${item.text}`;
    if (item.kind === 'tool') return `${item.toolName} ${item.status}: ${item.label} (${item.detail})`;
    return item.label;
  });
}

const at = (second: number) => new Date(Date.UTC(2026, 0, 1) + second * 1000).toISOString();
const running: Given = { type: 'sessionUpdated', timestamp: at(0), snapshot };
/**
 * 61 seconds after `running`, hence "Worked for 1m 1s" in the cases that use both.
 */
const completed: Given = { type: 'runCompleted', timestamp: at(61), snapshot: { ...snapshot, status: 'idle' } };
const read: Given = { type: 'toolStarted', timestamp: at(1), callId: 'c', toolName: 'read', input: { path: 'a.md' } };
/**
 * Carries the call id of `read`, so it finishes that row and adds no second one.
 */
const failedRead: Given = {
  type: 'toolFinished',
  timestamp: at(2),
  callId: 'c',
  success: false,
  output: 'no such file',
};
const failed = (message: string): Given => ({ type: 'runFailed', timestamp: at(5), error: { message } });

// In the case with `running` twice, the second is ignored because the run has already begun.
// `toSpliced(1, 2)` takes out `read` and `failedRead`, leaving a failure without a tool behind it.
// In the broken-off answer, the replacement removes the passing notice and rewrites "Half" to "A
// whole"; that row is still the streamed one, so " answer." grows it.
test.each<[string, (Given | string)[], string[]]>([
  [
    'text after a tool call starts a new message',
    [running, 'Let me ', 'see.', read, 'It ', 'says'],
    ['Working…', 'assistant: Let me see.', 'read running: Read a.md (undefined)', 'assistant: It says'],
  ],
  ['a run without tools', [running, running, 'Yes.', completed], ['assistant: Yes.', 'Worked for 1m 1s']],
  ['a run that was never seen running', ['Yes.', completed], ['assistant: Yes.', 'Completed']],
  [
    'a finished tool without a start',
    [{ type: 'toolFinished', timestamp: at(1), callId: 'x', success: true, output: 'ok' }],
    ['tool success: Working (ok)'],
  ],
  [
    'a failure that says nothing shows what the tool said',
    [running, read, failedRead, failed('Terminated')],
    ['read error: Read a.md (no such file)', 'no such file'],
  ],
  ['a failure that says something', [running, read, failedRead, failed('Overloaded')].toSpliced(1, 2), ['Overloaded']],
  [
    'an answer that broke off and came again: what it waited for is over',
    [
      running,
      'Half',
      {
        type: 'hostUiRequest',
        timestamp: at(1),
        request: { kind: 'notify', message: 'Trying again in 2 s.', passes: true },
      },
      { type: 'assistantReplaced', timestamp: at(3), text: 'A whole' },
      ' answer.',
      completed,
    ],
    ['assistant: A whole answer.', 'Worked for 1m 1s'],
  ],
  [
    'a message that an extension changed',
    ['See a.md', { type: 'assistantReplaced', timestamp: at(1), text: 'See [a.md]' }, ' now'],
    ['assistant: See [a.md] now'],
  ],
  [
    'a run that was refused while it was prepared',
    [running, { type: 'sessionUpdated', timestamp: at(1), snapshot: { ...snapshot, status: 'idle' } }],
    [],
  ],
  ['a closed session', [running, { type: 'sessionClosed', timestamp: at(1) }], ['Stopped']],
])('%s', (_name, events, rows) => {
  expect(rowsAfter(...events)).toEqual(rows);
});

test('the files of a case count as looked at, each once, though only the answers name them', () => {
  const reads = ['Lease.pdf', 'Notice.pdf', 'Lease.pdf'].flatMap((name, index): Given[] => {
    // Each read gets its own call id, "0" to "2", and so its own row, although "Lease.pdf" comes
    // twice.
    const call = { timestamp: at(1), callId: `${index}` };
    // The input is the same `fileId` for all three reads, so the two different names can only come
    // from this output.
    const output = { content: [{ type: 'text', text: JSON.stringify({ name }) }] };
    return [
      { ...call, type: 'toolStarted', toolName: 'read_case_file', input: { fileId: 'f' } },
      { ...call, type: 'toolFinished', success: true, output },
    ];
  });
  // The three tool rows come first and are cut off here. Three reads of two names count as two
  // files.
  expect(rowsAfter(running, ...reads, completed).slice(-2)).toEqual(['Explored 2 files', 'Worked for 1m 1s']);
});

test('a steering message that is delivered stands once, behind what was said without it, and handed-out lists stay as they are', () => {
  const memory = new SessionMemory();
  const message = { id: 'm', text: 'Stop', createdAt: at(0) };
  appendQueuedUserMessage(memory, message);
  appendAssistantDelta(memory, 'The rent is');
  // Keeps the list as it was handed out. Had the delivery changed that array in place, the last
  // expectation would fail.
  const before = memory.transcript;
  applyTimelineEvent(memory, {
    type: 'queuedMessageStarted',
    sessionRef: session,
    timestamp: at(1),
    message: { ...message, text: 'Stop!' },
  });
  // The row with id "m" has left the front and stands at the end, with the text of the delivered
  // message.
  expect(memory.transcript).toMatchObject([{ text: 'The rent is' }, { id: 'm', text: 'Stop!' }]);
  expect(before).toMatchObject([{ text: 'Stop' }, { text: 'The rent is' }]);
});

test('a late report with the placeholder title leaves the user’s title', () => {
  const record = { id: 's', title: 'Appeal', updatedAt: '', preview: '', status: 'idle', hasUnseenUpdate: false };
  const update = { transcript: [], runningSince: undefined, lastViewedAt: undefined };
  // Both calls start from the record titled "Appeal": "New thread" leaves that title, while
  // "Lease" replaces it.
  const titled = (title: string) => updateSessionRecord(record, { ...update, snapshot: { title } }).title;
  expect([titled('New thread'), titled('Lease')]).toEqual(['Appeal', 'Lease']);
});

/*
 * Checks where turn markers go among the rows of a timeline, how long they say a turn took, and
 * how that length reads. The small builders below make transcript items whose ids double as their
 * text, so that a whole timeline can be compared as a list of strings.
 */
import { expect, test } from 'vitest';
import type { TranscriptItem } from '../../common/transcript.ts';
import { buildDisplayTimelineItems, formatWorkedDuration } from './display-items.ts';

/**
 * Seconds after a fixed moment in UTC, so no result depends on the clock or time zone.
 */
const at = (seconds: number) => new Date(Date.UTC(2026, 0, 1, 10) + seconds * 1000).toISOString();
const said = (id: string, role: 'user' | 'assistant', createdAt: string): TranscriptItem => ({
  kind: 'message',
  id,
  role,
  createdAt,
  text: id,
});
/**
 * The extra fields can set a tone; only with "error" does an activity count as work.
 */
const activity = (label: string, createdAt: string, more: object = {}): TranscriptItem => ({
  kind: 'activity',
  id: label,
  label,
  createdAt,
  ...more,
});
/**
 * The label needs its "Worked for " beginning, by which the builder knows the row to leave out.
 */
const runLength = (id: string, createdAt: string): TranscriptItem => ({
  kind: 'summary',
  id,
  label: 'Worked for 4s',
  presentation: 'divider',
  createdAt,
});
/**
 * Shows a marker with its milliseconds and every other row by its id alone.
 */
const outline = (transcript: readonly TranscriptItem[]) =>
  buildDisplayTimelineItems(transcript).map((item) =>
    item.kind === 'turn-marker' ? `${item.id}=${item.durationMs}` : item.id,
  );

// In the last case the dropped row still ends the turn: 5 s less the prompt's 1 s gives 4000.
// "old" stays because no prompt stands before it.
test.each<[string, readonly TranscriptItem[], string[]]>([
  [
    'the latest time of a turn counts, wherever it stands',
    [said('p', 'user', at(0)), said('a', 'assistant', at(9)), said('b', 'assistant', at(4))],
    ['p', 'turn-marker:p=9000', 'a', 'b'],
  ],
  ['a turn under a second has none', [said('p', 'user', at(0)), said('a', 'assistant', at(0.999))], ['p', 'a']],
  [
    'a turn of one second has one',
    [said('p', 'user', at(0)), said('a', 'assistant', at(1))],
    ['p', 'turn-marker:p=1000', 'a'],
  ],
  [
    'a prompt without an answer has none',
    [said('p', 'user', at(0)), said('q', 'user', at(5)), said('a', 'assistant', at(8))],
    ['p', 'q', 'turn-marker:q=3000', 'a'],
  ],
  [
    'unreadable times are passed over',
    [said('p', 'user', at(0)), said('a', 'assistant', at(2)), said('b', 'assistant', 'soon'), said('q', 'user', 'now')],
    ['p', 'turn-marker:p=2000', 'a', 'b', 'q'],
  ],
  [
    'a command given later is no work, a failure is',
    [said('p', 'user', at(0)), said('a', 'assistant', at(4)), activity('Reloaded', at(900))],
    ['p', 'turn-marker:p=4000', 'a', 'Reloaded'],
  ],
  [
    'how long a failed run took',
    [said('p', 'user', at(0)), activity('Overloaded', at(7), { tone: 'error' })],
    ['p', 'turn-marker:p=7000', 'Overloaded'],
  ],
  [
    'the length of a run is told once, below its prompt if it has one',
    [runLength('old', at(0)), said('p', 'user', at(1)), said('a', 'assistant', at(2)), runLength('end', at(5))],
    ['old', 'p', 'turn-marker:p=4000', 'a'],
  ],
])('turn markers: %s', (_, transcript, expected) => {
  expect(outline(transcript)).toEqual(expected);
});

test('a marker that says the same is the same record, so that its row is not drawn again', () => {
  const transcript = [said('p', 'user', at(0)), said('a', 'assistant', at(5))];
  const before = buildDisplayTimelineItems(transcript);
  // The added answer is earlier than the latest one, so the length stays 5000 and the marker at
  // place 1 is reused.
  const after = buildDisplayTimelineItems([...transcript, said('b', 'assistant', at(3))], before);
  expect(after[1]).toBe(before[1]);
});

// Seconds are rounded before they are split: 59.5 becomes 60 and reads "1m". From an hour on,
// seconds are dropped, so 3659 s is still "1h".
test.each([
  [1499, '1s'],
  [1500, '2s'],
  [59_500, '1m'],
  [90_500, '1m 31s'],
  [3_599_500, '1h'],
  [3_659_000, '1h'],
  [3_660_000, '1h 1m'],
])('%d ms of work read "%s"', (durationMs, text) => {
  expect(formatWorkedDuration(durationMs)).toBe(text);
});

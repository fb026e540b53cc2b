/*
 * Lets several windows write to one `HalfWrittenPlace` and checks that they and the program end
 * with the same words. The program is real, but the messages to and from it are played with
 * timers, so that edits can cross on the way. Fake timers fix the order of crossing; the test that
 * calls `flush` runs on the real clock.
 */
import { expect, test, vi } from 'vitest';
import { HalfWrittenPlace, type HalfWrittenNews } from '../../common/half-written.ts';
import { HalfWrittenWords } from './half-written.ts';

type Told = (payload: { place: string; news: HalfWrittenNews }) => void;

/** Windows over one program, each of whose messages takes a while. */
function openProgram(stored = {}) {
  const place = new HalfWrittenPlace(stored);
  const windows: Told[] = [];
  const late = <Value>(value: Value) => new Promise<Value>((resolve) => setTimeout(() => resolve(value), 10));
  const open = () => {
    // Replaced once the window follows; until then it matches no entry in `windows`.
    let own: Told = () => {};
    const words = new HalfWrittenWords({
      readHalfWritten: async () => late(place.read()),
      changeHalfWritten: async (name, written, seen) => {
        // The request travels before it is applied, so another window's change can get in first.
        await late(undefined);
        const news = place.change(written, seen);
        // A refused change has altered nothing, so the other windows aren't told.
        if (news.isTaken)
          for (const tell of windows) if (tell !== own) setTimeout(() => tell({ place: name, news }), 10);
        return late(news);
      },
      onHalfWrittenChanged: (listener) => {
        own = listener as Told;
        windows.push(own);
        return () => {};
      },
    });
    words.follow();
    return words.at('place');
  };
  return { place, open };
}

const issue = { text: 'Is the notice valid?' };
const fact = { text: 'Rent was paid.' };
// The columns are what is stored, typed here, typed there and expected. In "one paper", this
// window changed x from 1 to 3 and the other y from 2 to 4; each unchanged part yields, which
// leaves { x: 3, y: 4 }.
test.each([
  ['what is new there is new here', {}, { a: issue }, { b: fact }, { a: issue, b: fact }],
  [
    'what was saved there is gone here',
    { a: issue, b: fact },
    { a: { text: 'Is it?' } },
    { b: null },
    { a: { text: 'Is it?' } },
  ],
  [
    'both write the same field',
    { a: 'The rent' },
    { a: 'The rent is late' },
    { a: 'So: The rent' },
    { a: 'So: The rent is late' },
  ],
  ['both write one paper', { a: { x: 1, y: 2 } }, { a: { x: 3, y: 2 } }, { a: { x: 1, y: 4 } }, { a: { x: 3, y: 4 } }],
  [
    'one has sent what the other writes on',
    { a: 'Old words' },
    { a: 'Old words and new' },
    { a: null },
    { a: 'Old words and new' },
  ],
])('of two windows that write at once: %s', async (_, stored, here, there, expected) => {
  vi.useFakeTimers();
  const { place, open } = openProgram(stored);
  const [one, other] = [open(), open()];
  // Finishes both first readings, so that the edits start from the stored words.
  await vi.runAllTimersAsync();
  other.change(there);
  // The sends start at 200 and 205 ms and are applied at 210 and 215, while the news of the first
  // arrives at 220. So `one` sends without knowing of the other's change.
  await vi.advanceTimersByTimeAsync(5);
  one.change(here);
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(one.read()).toEqual(expected);
  expect(other.read()).toEqual(expected);
  expect(place.read().words).toEqual(expected);
});

test('what is typed before it is known what was written stands beside it, and is saved', async () => {
  const { place, open } = openProgram({ a: 'Before. ' });
  const words = open();
  expect(words.isRead()).toBe(false);
  // No stored words are known yet, so the merge has an empty base and keeps both texts.
  words.change({ a: 'Now.' });
  await words.flush();
  expect(words.read()).toEqual({ a: 'Before. Now.' });
  expect(place.read().words).toEqual({ a: 'Before. Now.' });
});

test('what is typed before it is known what was written is sent without another key', async () => {
  vi.useFakeTimers();
  const { place, open } = openProgram();
  // No timer starts while the first reading is under way; the sending is set off when that reading
  // ends.
  open().change({ a: 'Now.' });
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(place.read().words).toEqual({ a: 'Now.' });
});

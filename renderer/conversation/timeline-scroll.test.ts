/*
 * Checks in a real browser where the timeline's pane stands after its content, its width or the
 * shown thread changes. A test shows a thread, moves the reader with readAt, notes the row at the
 * upper edge with place, makes a change and compares with expectPlace, or expects left to be 0
 * when the end should be followed. The helpers work on the shared variable shown, which has to be
 * set before they are called. Waiting is done in frames, in milliseconds or until a condition
 * holds, because the pane settles over several frames.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import type { TranscriptItem } from '../../common/transcript.ts';
import { frames, message, messages, showThread } from './testing/shown-thread.tsx';

type Shown = ReturnType<typeof showThread>;
/**
 * Holds the thread of the running test. The hook below removes the last one; a test that shows a
 * second one has to remove the first itself.
 */
let shown: Shown;
afterEach(() => {
  shown.remove();
  // Clicks may have moved the page itself.
  window.scrollTo(0, 0);
});

/**
 * Pixels between the view and the end of the thread: 0 means the reader is at the end. Rounded,
 * since scrollTop can be a fraction.
 */
const left = ({ pane }: Shown) => Math.round(pane.scrollHeight - pane.scrollTop - pane.clientHeight);
/**
 * query() gives null for a missing button instead of throwing, so its absence can be tested too.
 */
const jumpButton = () => page.getByRole('button', { name: 'New activity below' }).query();
/** The row at the upper edge, and how far it is from there. */
const place = ({ pane }: Shown) => {
  const top = pane.getBoundingClientRect().top;
  // The first row whose lower edge is below the pane's upper edge, so a row that is partly cut off
  // counts. One that begins 40 px above the edge gives a top of -40.
  const row = [...pane.querySelectorAll('[data-message-id]')].find((one) => one.getBoundingClientRect().bottom > top)!;
  return { id: row.getAttribute('data-message-id'), top: row.getBoundingClientRect().top - top };
};
/**
 * Compares with the pane as it is now. The id comes first, because another row could happen to
 * stand at the same height.
 */
const expectPlace = (before: ReturnType<typeof place>) => {
  const now = place(shown);
  expect(now.id).toBe(before.id);
  // Panes stand on whole pixels, rows need not.
  expect(Math.abs(now.top - before.top)).toBeLessThanOrEqual(1);
};

/** Turns the wheel and leaves the pane so far above its end. */
async function readAt(above: number): Promise<void> {
  const { pane } = shown;
  // A dispatched wheel event scrolls nothing by itself. It marks the movement that follows as the
  // reader's; without it the pane would go back to its end.
  pane.dispatchEvent(new WheelEvent('wheel', { deltaY: -1, bubbles: true }));
  // With a content of 5000 px, a pane of 600 and 500 above the end, scrollTop becomes 3900.
  pane.scrollTop = pane.scrollHeight - pane.clientHeight - above;
  await frames(3);
}

/**
 * Returns once the thread is drawn. Tests about a thread that is still being drawn call showThread
 * themselves and leave settle out.
 */
async function open(transcript = messages(40), id = 'one'): Promise<void> {
  shown = showThread({ id, transcript });
  await settle();
}

/**
 * The first frames let waiting rows appear, or the check for them could pass too early. The last
 * ones let the pane come to rest after the final row is drawn.
 */
const settle = async () => {
  await frames(6);
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-waiting')).toBeNull(), 15_000);
  await frames(10);
};

// The two sides of the limit: up to 31 px above the end a reader is still taken along by a new
// message, from 32 px on the place is kept and the button appears.
test.each([
  [31, 'follows'],
  [32, 'stays'],
])('a reader %d px above the end %s', async (above, behaviour) => {
  await open();
  expect(left(shown)).toBe(0);
  await readAt(above);
  const before = place(shown);
  shown.add(message('new'));
  await new Promise((resolve) => setTimeout(resolve, 250));
  if (behaviour === 'follows') expect(left(shown)).toBe(0);
  else expectPlace(before);
  expect(jumpButton() !== null).toBe(behaviour === 'stays');
});

test('only the reader leaves the end: a movement without wheel or press is undone', async () => {
  await open();
  // Moved by script with no wheel event before it, unlike in readAt.
  shown.pane.scrollTop -= 300;
  await frames(8);
  expect(left(shown)).toBe(0);
});

test('what the keyboard reaches further up stays in sight', async () => {
  const passage = '2e6824c4-13ca-4a1a-8698-e717b069389f-10';
  await open([message('cited', 'assistant', `The notice gives five days [[${passage}]].`), ...messages(30)]);
  // The browser draws a focus ring only for those who use the keyboard.
  await userEvent.keyboard('{Shift}');
  // The citation is in the first message, far above the end where the thread opens, so focusing it
  // makes the browser scroll up. No wheel is turned: the focus alone has to count as the reader's
  // doing.
  const citation = shown.pane.querySelector<HTMLElement>('.citation')!;
  citation.focus();
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(citation.getBoundingClientRect().top).toBeGreaterThan(shown.pane.getBoundingClientRect().top);
  const before = place(shown);
  // A new message is the real trial, as it would pull a pane that still follows its end back down.
  shown.add(message('new'));
  await new Promise((resolve) => setTimeout(resolve, 250));
  expectPlace(before);
});

test('every thread is found again where it was left', async () => {
  await open();
  await readAt(500);
  const before = place(shown);
  // Announces the change of thread, so that the place is stored while the old rows are still in
  // the page.
  shown.scroll.saveCurrentTimelineScrollState();
  // A thread is selected before its transcript is there, so for two frames the pane has no rows to
  // stand on.
  shown.show({ id: 'two', transcript: undefined });
  await frames(2);
  shown.show({ transcript: messages(30, 'n') });
  await settle();
  // The second thread has not been visited before and opens at its end, not at the place of the
  // first.
  expect(left(shown)).toBe(0);
  shown.show({ id: 'one', transcript: undefined });
  await frames(2);
  shown.show({ transcript: messages(40) });
  await settle();
  expectPlace(before);
  // Nothing was added while the thread was away, so there is nothing new to point to.
  expect(jumpButton()).toBeNull();

  // Now the selection changes without being announced, and the thread goes on meanwhile.
  shown.show({ id: 'two', transcript: undefined });
  await frames(2);
  // The thread returns with one message more. The place must hold all the same, and this time the
  // button tells of the news.
  shown.show({ id: 'one', transcript: [...messages(40), message('new')] });
  await settle();
  expectPlace(before);
  expect(jumpButton()).not.toBeNull();
});

test('the place of a thread outlives the program, and so does its end', async () => {
  // Both starts use the same workspace and thread id, by which the second can find what the first
  // has stored.
  const workspaceId = 'kept';
  const start = async () => {
    shown = showThread({ workspaceId, id: 'one', transcript: messages(40) });
    await settle();
  };
  await start();
  await readAt(500);
  const before = place(shown);
  // Places are written at intervals.
  await new Promise((resolve) => setTimeout(resolve, 500));
  shown.remove();
  await start();
  expectPlace(before);
  // The end has to replace the stored place 500 px above it, or the next start would open there.
  await readAt(0);
  await new Promise((resolve) => setTimeout(resolve, 500));
  shown.remove();
  await start();
  expect(left(shown)).toBe(0);
});

test('another view comes back to the same place', async () => {
  await open();
  await readAt(700);
  const before = place(shown);
  // The thread and its transcript stay the same here; only the view around them changes and
  // returns.
  shown.show({ view: 'settings' });
  await frames(3);
  shown.show({ view: 'threads' });
  await settle();
  expectPlace(before);
});

test('the row that is being read stays where it is when the pane gets another width', async () => {
  await open();
  await readAt(900);
  const before = place(shown);
  // Narrower, wider and narrower again, each time compared with the first place, so that small
  // shifts cannot add up unnoticed.
  for (const width of [420, 640, 380]) {
    shown.show({ width });
    await frames(10);
    expectPlace(before);
  }
});

test.each([
  ['list', (at: number) => `${at}. ${'The tenant paid on that day. '.repeat(5)}`, 'li'],
  ['table', (at: number) => `${at ? '' : '| a |\n|-|\n'}| ${'The tenant paid on that day. '.repeat(5)} |`, 'tr'],
])('in a %s of many lines the one that is read stays when the pane gets another width', async (_, line, element) => {
  await open([message('long', 'assistant', Array.from({ length: 90 }, (_one, at) => line(at)).join('\n'))]);
  await readAt(2500);
  const { top } = shown.pane.getBoundingClientRect();
  // Kept as an element and not looked up again, so the same line is measured before and after.
  const read = [...shown.pane.querySelectorAll(element)].find((one) => one.getBoundingClientRect().bottom > top)!;
  const before = read.getBoundingClientRect().top;
  shown.show({ width: 380 });
  await frames(10);
  expect(Math.abs(read.getBoundingClientRect().top - before)).toBeLessThanOrEqual(1);
});

// 'word ' 500 times makes 2500 characters, over the 2000 at which readTimeline calls heights
// unreliable, and such a list keeps its rows in the page. The 300 short messages alone are
// virtualised.
test.each([
  ['drawn whole', [message('long', 'user', 'word '.repeat(500)), ...messages(300)]],
  ['virtualised', messages(300)],
])('after a change of width nothing jumps while the reader goes on upwards in a list %s', async (form, transcript) => {
  await open(transcript);
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-virtualized') !== null).toBe(form === 'virtualised'));
  await frames(12);
  await readAt(200);
  shown.show({ width: 380 });
  await frames(12);
  // Thirty steps of 250 px lead 7500 px upwards, through rows not yet laid out at the new width.
  // The row is chosen anew each time, as the earlier ones leave the view.
  for (let step = 0; step < 30; step++) {
    const row = [...shown.pane.querySelectorAll('[data-message-id]')].find(
      (one) => one.getBoundingClientRect().bottom > shown.pane.getBoundingClientRect().top,
    )!;
    const before = row.getBoundingClientRect().top;
    shown.pane.dispatchEvent(new WheelEvent('wheel', { deltaY: -1, bubbles: true }));
    shown.pane.scrollTop -= 250;
    await frames(2);
    // Scrolling up by 250 must move the row down by just that. Any other number means that heights
    // above it were corrected in sight of the reader.
    expect(Math.round(row.getBoundingClientRect().top - before)).toBe(250);
  }
});

test('in a long answer nothing jumps, and what is marked stays marked, whatever of it is out of view', async () => {
  // Every seventh paragraph is a heading, and the sentence is repeated 0 to 8 times, so the
  // heights differ widely and no single estimate fits them. Number 10, for example, has one
  // sentence and is no heading.
  const paragraphs = (count: number) =>
    Array.from(
      { length: count },
      (_, at) => `${at % 7 ? '' : '## '}${at} ${'A notice names the breach. '.repeat(at % 9)}`,
    );
  await open([message('long', 'assistant', paragraphs(60).join('\n\n'))]);
  // A paragraph near the end of the short version; in the long one it lies far above the end.
  const marked = [...shown.pane.querySelectorAll('.prose p')].at(-8)!;
  getSelection()!.selectAllChildren(marked);
  const words = getSelection()!.toString();
  // The same message id with 400 paragraphs instead of 60, as if the answer had gone on. The
  // selection survives only if the marked nodes stay in the document.
  shown.show({ transcript: [message('long', 'assistant', paragraphs(400).join('\n\n'))] });
  await vi.waitFor(
    () => expect(shown.pane.querySelectorAll('.message-part.is-finished').length).toBeGreaterThan(5),
    10_000,
  );
  expect(getSelection()!.toString()).toBe(words);

  const readBlock = () => {
    const { top } = shown.pane.getBoundingClientRect();
    // What stands at the edge may lie a part of a pixel beyond it.
    return [...shown.pane.querySelectorAll('.prose p')].find((one) => one.getBoundingClientRect().top >= top - 1)!;
  };
  await readAt(3000);
  // Paragraphs that come into view are as high as their words need, so the first move ends near the block.
  const away = () => readBlock().getBoundingClientRect().top - shown.pane.getBoundingClientRect().top;
  // Each move closes the gap that is left, and newly measured paragraphs may open a smaller one.
  // Six tries are the limit, so a pane that never comes to rest fails below instead of looping.
  for (let move = 0; move < 6 && away() >= 1; move++) {
    shown.pane.scrollTop += away();
    await frames(3);
  }
  expect(away()).toBeLessThan(1);
  const read = readBlock();
  shown.show({ width: 380 });
  await frames(12);
  // Compares the elements themselves: the very same paragraph must be at the edge after the text
  // has wrapped anew.
  expect(readBlock()).toBe(read);
  for (let step = 0; step < 30; step++) {
    const block = readBlock();
    const before = block.getBoundingClientRect().top;
    shown.pane.dispatchEvent(new WheelEvent('wheel', { deltaY: -1, bubbles: true }));
    shown.pane.scrollTop -= 250;
    await frames(3);
    expect(Math.abs(block.getBoundingClientRect().top - before - 250)).toBeLessThanOrEqual(1);
  }
});

test.each([
  ['at the end', 0],
  ['further up', 200],
])('what is pressed stays at its height when it makes the pane narrower, for a reader %s', async (_, above) => {
  const passage = '2e6824c4-13ca-4a1a-8698-e717b069389f-10';
  const words = 'The landlord may re-enter after fourteen days, and the notice gives only five. '.repeat(12);
  // Long text stands before and after the citation. At a smaller width the text before it takes
  // more lines and would push it down if nothing held it.
  await open([...messages(30), message('cited', 'assistant', `${words}[[${passage}]] ${words}`)]);
  // For a reader at the end no wheel is turned, so the pane is still following its end when the
  // click comes.
  if (above > 0) await readAt(above);
  const citation = shown.pane.querySelector<HTMLElement>('.citation')!;
  const height = () => citation.getBoundingClientRect().top;
  const before = height();
  // As a citation does that opens the workbench: later, the new width would be another's doing.
  citation.addEventListener('click', () => shown.show({ width: 380 }), { once: true });
  await userEvent.click(citation);
  await settle();
  expect(Math.abs(height() - before)).toBeLessThanOrEqual(2);
  // Nor does what comes below take it away.
  shown.add(message('new'));
  await settle();
  expect(Math.abs(height() - before)).toBeLessThanOrEqual(2);
});

// Less width makes the rows higher, and a taller composer leaves the pane less height. Either
// would open a gap below the view if the pane did not follow.
test('the end stays in view when the pane gets another width or the composer grows', async () => {
  await open();
  shown.show({ width: 400 });
  await frames(8);
  expect(left(shown)).toBe(0);
  shown.show({ draft: 'line\n'.repeat(30) });
  await frames(8);
  expect(left(shown)).toBe(0);
  expect(document.querySelector('textarea')!.getBoundingClientRect().height).toBe(220);
});

test('a tall composer that is typed in moves nobody who reads further up', async () => {
  await open();
  shown.show({ draft: 'line\n'.repeat(30) });
  // 60 px is beyond the 32 at which a reader stops being taken along, yet close enough that a
  // wrong jump to the end could easily happen.
  await readAt(60);
  const before = place(shown);
  shown.show({ draft: 'line\n'.repeat(31) });
  await frames(8);
  expectPlace(before);
});

// The limit of virtualisation: 80 messages may all stay in the page, while of 81 no more than 40
// rows do. The message added later takes the first case over that limit, and the end must hold
// there too.
test.each([
  [80, 80],
  [81, 40],
])('of %d short messages at most %d rows are in the page once all are measured', async (count, most) => {
  await open(messages(count));
  await vi.waitFor(() => expect(shown.pane.querySelectorAll('[data-message-id]').length).toBeLessThanOrEqual(most));
  await frames(12);
  expect(left(shown)).toBe(0);
  shown.add(message('new'));
  await frames(12);
  expect(left(shown)).toBe(0);
  // The newest row has to be among those in the page, or the end would be empty space.
  expect(shown.pane.querySelector('[data-message-id="new"]')).not.toBeNull();
});

test('a row that is taken away further up moves nobody', async () => {
  const working: TranscriptItem = { kind: 'activity', id: 'working', label: 'Working…', createdAt: '' };
  const [before, after] = [messages(20), messages(20, 'n')];
  await open([...before, working, ...after]);
  // 300 px above the end the reader is among the later messages, with the row that goes away above
  // the view.
  await readAt(300);
  const held = place(shown);
  shown.show({ transcript: [...before, ...after] });
  await frames(3);
  expectPlace(held);
});

test('a virtualised thread keeps the place of its reader while it grows', async () => {
  await open(messages(200));
  await vi.waitFor(() => expect(shown.pane.querySelector('.is-virtualized')).not.toBeNull());
  await frames(12);
  await readAt(3000);
  const before = place(shown);
  // Compared after each message with the place from before the first, so a drift of less than a
  // pixel each time would still show up.
  for (let index = 0; index < 5; index++) {
    shown.add(message(`new${index}`));
    await frames(4);
    expectPlace(before);
  }
  await userEvent.click(page.getByRole('button', { name: 'New activity below' }));
  // Waits, because the way to the end may take more than a frame.
  await vi.waitFor(() => expect(left(shown)).toBe(0), 2000);
  expect(jumpButton()).toBeNull();
});

test('a prompt chosen in the rail stays in view while the answer goes on', async () => {
  await open();
  shown.show({ width: 1000 });
  await frames(6);
  // The space after m4 keeps names such as m40 from matching.
  await userEvent.click(page.getByRole('button', { name: /m4 / }).first());
  for (let index = 0; index < 40; index++) {
    shown.write('word '.repeat(5));
    await frames(1);
  }
  await vi.waitFor(() => {
    const prompt = shown.pane.querySelector('[data-message-id="m4"]')!;
    // The prompt comes to rest 16 px below the pane's upper edge, although forty additions have
    // made the thread longer meanwhile.
    expect(Math.round(prompt.getBoundingClientRect().top - shown.pane.getBoundingClientRect().top)).toBe(16);
  }, 2000);
});

/** An answer that is being written, until the test ends. */
function writeOn(): void {
  // About thirty additions a second. The timer is tied to the end of the test, or it would go on
  // writing into the thread of the next one.
  const writing = setInterval(() => shown.write('more words for this answer '), 33);
  onTestFinished(() => clearInterval(writing));
}

test('a reader leaves an answer that is being written by keys, and comes back to its end', async () => {
  await open();
  // Before the answer moves it: a click waits until its aim stands still, which on a busy machine it never does.
  await userEvent.click(shown.pane.querySelector('[data-message-id="m38"]')!);
  writeOn();
  await new Promise((resolve) => setTimeout(resolve, 800));
  await userEvent.keyboard('{PageUp}');
  // One page up has to get clear of the end although each addition would pull the pane back to it.
  await vi.waitFor(() => expect(left(shown)).toBeGreaterThan(400), 5000);
  await frames(10);
  const before = place(shown);
  await frames(20);
  expectPlace(before);
  await userEvent.keyboard('{End}');
  await vi.waitFor(() => expect(jumpButton()).toBeNull(), 2000);
  await frames(20);
  // After twenty more frames of writing the pane is still at the end, so End has made it follow
  // again and not just moved it once.
  expect(left(shown)).toBe(0);
  // With the focus in the composer, PageUp must still move the timeline.
  await userEvent.click(page.getByRole('textbox'));
  await userEvent.keyboard('{PageUp}');
  await vi.waitFor(() => expect(left(shown)).toBeGreaterThan(400), 5000);
});

/** Presses or releases the mouse over the pane, and leaves it there. The test's window is shown at a smaller size. */
async function useMouse(type: 'mousePressed' | 'mouseReleased'): Promise<void> {
  const input = cdp() as unknown as { send: (method: string, options: object) => Promise<void> };
  const frame = window.frameElement!.getBoundingClientRect();
  // The browser expects coordinates of the outer page, while the pane is measured inside the
  // frame. If a frame 800 px wide shows a window of 1000, the scale is 0.8 and a point 50 px in
  // lies 40 px from the frame's edge.
  const scale = frame.width / window.innerWidth;
  const pane = shown.pane.getBoundingClientRect();
  const place = { x: frame.x + (pane.x + 50) * scale, y: frame.y + (pane.y + 300) * scale };
  // A bit mask of the buttons held during the event: 1 is the left one, 0 none.
  const buttons = type === 'mousePressed' ? 1 : 0;
  await input.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', buttons, clickCount: 1 });
}

test('a pane that is held stays as it is, and may be drawn up however late', async () => {
  await open();
  writeOn();
  await useMouse('mousePressed');
  await frames(3);
  const { scrollHeight } = shown.pane;
  await new Promise((resolve) => setTimeout(resolve, 900));
  // Words keep arriving for 900 ms, yet the height must not change under a pressed mouse.
  expect(shown.pane.scrollHeight).toBe(scrollHeight);
  // No wheel event goes before this. The held button is what makes the movement the reader's.
  shown.pane.scrollTop -= 300;
  await frames(3);
  await useMouse('mouseReleased');
  // Once the mouse is released, the words held back are drawn, and the reader must not be taken to
  // the end by them.
  await vi.waitFor(() => expect(shown.pane.scrollHeight).toBeGreaterThan(scrollHeight));
  await frames(10);
  expect(left(shown)).toBeGreaterThan(300);
});

test('a reader leaves an answer that is being written also slowly, with many small turns', async () => {
  await open();
  const writing = setInterval(() => shown.write('more words for this answer '), 33);
  await frames(10);
  // Each turn of 8 px is far below the limit of 32, so the turns have to add up, 120 px in all,
  // before the next addition pulls the pane back.
  await userEvent.wheel(shown.pane, { delta: { y: -8 }, times: 15 });
  await new Promise((resolve) => setTimeout(resolve, 300));
  const before = place(shown);
  expect(left(shown)).toBeGreaterThan(32);
  await frames(20);
  expectPlace(before);
  clearInterval(writing);
});

/**
 * The 2500 characters of the first message keep the thread from being virtualised, so its 1501
 * rows are drawn bit by bit and leave time to test in between.
 */
const longThread = () => [message('long', 'user', 'word '.repeat(500)), ...messages(1500)];

test('a long thread moves nobody who reads further up while it is still being drawn', async () => {
  shown = showThread({ id: 'one', transcript: longThread() });
  await frames(3);
  await readAt(2500);
  const before = place(shown);
  // Checks the place in every frame while rows are still waiting, since a jump that is corrected
  // later would also disturb the reader.
  while (shown.pane.querySelector('.is-waiting')) {
    await frames(1);
    expectPlace(before);
  }
  expectPlace(before);
});

test('a long thread that is still being drawn stays at its end when the pane gets smaller', async () => {
  shown = showThread({ id: 'one', transcript: longThread() });
  await frames(3);
  shown.show({ draft: 'line\n'.repeat(8) });
  shown.show({ width: 500 });
  await vi.waitFor(() => expect(left(shown)).toBe(0));
  // Proves that the end was reached during the drawing; otherwise the check above would say
  // nothing about that stage.
  expect(shown.pane.querySelector('.is-waiting')).not.toBeNull();
  await settle();
  expect(left(shown)).toBe(0);
});

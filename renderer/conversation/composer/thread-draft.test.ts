/*
 * Runs `ThreadDraft` against a simulated main process, on a clock that moves only when a test
 * advances it. Writes from all windows pass through one queue, are merged into the stored draft,
 * and are then told to each window over a channel of its own, with delays made of the stubbed
 * timers. The tests edit drafts, let time pass and compare what a window shows with what was
 * stored or written.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ComposerDraftSyncSource } from '../../../common/composer.ts';
import { mergeDrafts } from '../../../common/merge-drafts.ts';
import { createEmptyDesktopAppState, type DesktopAppState, type SessionRef } from '../../../common/state.ts';
import { ThreadDraft } from './thread-draft.ts';

/** Timers that fire when the test says so, thousands of them in a moment. */
const clock = {
  now: 0,
  timers: new Map<number, { at: number; fire: () => void }>(),
  // Fires all timers due up to and including `end`, earliest first. `now` is set to the time of
  // each, so a timer set meanwhile counts from there and can still fire in the same call.
  async advance(milliseconds: number) {
    const end = clock.now + milliseconds;
    for (;;) {
      // What the last timer has settled is worked off before the next one fires.
      for (let turn = 0; turn < 12; turn++) await Promise.resolve();
      // The sort is stable, so timers due at the same moment fire in the order in which they were
      // set.
      const [id, next] = [...clock.timers].toSorted(([, left], [, right]) => left.at - right.at)[0] ?? [];
      if (id === undefined || !next || next.at > end) break;
      // Taken out before it fires, or the loop would find it again without end.
      clock.timers.delete(id);
      clock.now = next.at;
      next.fire();
    }
    clock.now = end;
  },
};

// `clock.now` runs on from one test to the next. That does no harm, as timers are set relative to
// it.
beforeEach(() => {
  let ids = 0;
  clock.timers.clear();
  vi.stubGlobal('setTimeout', (fire: () => void, delay: number) => {
    clock.timers.set(++ids, { at: clock.now + delay, fire });
    return ids;
  });
  vi.stubGlobal('clearTimeout', (id: number) => clock.timers.delete(id));
});
afterEach(() => vi.unstubAllGlobals());

interface Window {
  sessionId: string;
  draft: ThreadDraft;
  send: () => Promise<void>;
}

/** The main process as windows meet it: one request at a time, everything told to each window in order, with delays. */
function createMainProcess(delay: () => number = () => 1) {
  const drafts = new Map<string, string>();
  const windows: (Window & { tell: (act: () => void) => Promise<void> })[] = [];
  const written: string[] = [];
  const sent: string[] = [];
  let nonce = 0;
  // The result of the last write. While the stored draft still equals it, the next write is
  // merged; after a replacement by `change` they differ, and the next write is taken whole.
  let typed: string | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let refusal: Error | undefined;
  const wait = () => new Promise((resolve) => setTimeout(resolve, delay()));

  const stateOf = (sessionId: string, composerDraftSyncSource: ComposerDraftSyncSource): DesktopAppState => ({
    ...createEmptyDesktopAppState(),
    selectedWorkspaceId: 'case',
    selectedSessionId: sessionId,
    composerDraft: drafts.get(sessionId) ?? '',
    composerDraftSyncNonce: nonce,
    composerDraftSyncSource,
  });

  const write = async (sender: Window, text: string, madeFrom = '', ref?: SessionRef): Promise<DesktopAppState> => {
    await wait();
    // Tested after the wait, so a refusal comes as late as a success would, and leaves draft and
    // nonce as they were.
    if (refusal) throw refusal;
    const sessionId = ref!.sessionId;
    const before = drafts.get(sessionId) ?? '';
    typed = before === typed ? mergeDrafts(madeFrom, text, before) : text;
    written.push(typed);
    drafts.set(sessionId, typed);
    nonce++;
    // The state is made now but told later: each window hears the draft as it was after this
    // write, even if others follow before the news arrives. Only the sender's window hears it as
    // `persist`.
    for (const window of windows) {
      const state = stateOf(window.sessionId, window.draft === sender.draft ? 'persist' : 'remote-persist');
      window.tell(() => window.draft.hear(state)).catch(expect.unreachable);
    }
    return stateOf(sender.sessionId, 'persist');
  };

  const open = (sessionId: string): Window => {
    let channel = Promise.resolve();
    // Each act waits for the one before it and then for a delay of its own. One window hears
    // everything in order, while two windows may hear the same news at different times.
    const tell = (act: () => void) => (channel = channel.then(wait).then(act));
    const updateComposerDraft = async (...said: [string, string?, SessionRef?]): Promise<DesktopAppState> => {
      const answer: Promise<DesktopAppState> = queue.then(() => write(window, ...said));
      // The queue swallows a failure so that later requests still run; `answer` itself still
      // rejects for the caller.
      queue = answer.catch(() => undefined);
      const state = await answer;
      // An empty act joins the end of the channel, so the answer can't overtake news that was told
      // before it.
      await tell(() => undefined);
      return state;
    };
    const draft = new ThreadDraft({ updateComposerDraft });
    const send = () => {
      const message = draft.read();
      sent.push(message);
      // What leaves the composer is a change of the draft like any other.
      return draft.send(message, (leaving) => updateComposerDraft('', leaving, { workspaceId: 'case', sessionId }));
    };
    const window: (typeof windows)[number] = { sessionId, tell, draft, send };
    windows.push(window);
    window.draft.show(`case:${sessionId}`, stateOf(sessionId, 'selection'));
    return window;
  };

  return {
    open,
    written,
    sent,
    drafts,
    stateOf,
    // Stays in force for every later write.
    refuse: (error: Error) => (refusal = error),
    // Reaches the windows at once, without queue or delay.
    change: (sessionId: string, text: string, source: ComposerDraftSyncSource) => {
      drafts.set(sessionId, text);
      nonce++;
      for (const window of windows) window.draft.hear(stateOf(window.sessionId, source));
    },
  };
}

/**
 * The same seed gives the same sequence, so a failing run can be repeated. The seed must not be 0,
 * which would yield only zeros. The product stays below 1.04e14, within what a number holds
 * exactly.
 */
function randomNumbers(seed: number) {
  let state = seed;
  return (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

test.each([
  [2, 40],
  [2, 700],
  [3, 40],
  [3, 700],
])(
  '%i windows write 1,000 letters into one draft that one of them sends, and lose none, though all is told up to %i ms late',
  async (count, late) => {
    const random = randomNumbers(count * late * 7919);
    const main = createMainProcess(() => 1 + random(late));
    const windows = Array.from({ length: count }, () => main.open('a'));
    // A thousand different characters in ascending order, each one UTF-16 unit long, so slicing
    // never splits one. Sorting everything sent and left over must give back this list: a gap is a
    // lost letter, a repeat one said twice.
    const letters = Array.from({ length: 1000 }, (_, index) => String.fromCodePoint(0x4e00 + index));
    for (const letter of letters) {
      const { draft } = windows[random(count)]!;
      draft.edit((text) => {
        // Two times in three the letter goes to the end, otherwise to any place in the text.
        const place = random(3) ? text.length : random(text.length + 1);
        return text.slice(0, place) + letter + text.slice(place);
      });
      // Three pauses in four last 20 to 119 ms, like steady typing. The others go up to 899 ms,
      // long enough for the delayed write to start in between.
      await clock.advance(random(4) ? 20 + random(100) : random(900));
      if (random(20) === 0) windows[0]!.send().catch(expect.unreachable);
    }
    await clock.advance(20_000);
    const [first, ...others] = windows.map(({ draft }) => draft.read());
    expect(new Set(others)).toEqual(new Set([first]));
    expect(main.drafts.get('a')).toBe(first);
    // Makes sure that sending was really exercised; about 50 sends are to be expected from 1,000
    // turns at one in twenty.
    expect(main.sent.length).toBeGreaterThan(20);
    expect(
      Array.from([...main.sent, first].join(''))
        .toSorted()
        .join(''),
    ).toBe(letters.join(''));
    // Once all agree, no window may write again, or they would keep answering each other.
    const { length } = main.written;
    await clock.advance(20_000);
    expect(main.written).toHaveLength(length);
  },
);

test('what is typed is written a moment later, also without any pause, and only when it differs', async () => {
  const main = createMainProcess();
  const { draft } = main.open('a');
  for (const text of ['c', 'cl', 'cla', 'clau', 'claus']) {
    draft.edit(text);
    await clock.advance(100);
  }
  // The first key sets the timer for 350 ms. By then the key at 300 ms has made it `clau`; `claus`
  // comes at 400 ms and needs a timer of its own.
  expect(main.written).toEqual(['clau']);
  await clock.advance(1000);
  expect(main.written).toEqual(['clau', 'claus']);
  // The second edit restores what was last written, which cancels the timer set by the first.
  draft.edit('clause');
  draft.edit('claus');
  await clock.advance(1000);
  expect(main.written).toEqual(['clau', 'claus']);
});

test.each<[ComposerDraftSyncSource, typed: string[], shown: string]>([
  ['persist', ['my words'], 'my words'],
  ['state', ['my words'], 'my words'],
  ['selection', ['my words'], 'news'],
  ['queued-message-edit', ['my words'], 'news'],
  ['extension-editor-text', ['my words'], 'news'],
  ['command', ['/status now'], 'news'],
  ['command', ['/status', '', 'my words'], 'my words'],
  ['command', ['/status', ''], 'news'],
  ['state', [], 'news'],
])('a draft that changed by "%s" meets typed words %j', async (source, typed, shown) => {
  const main = createMainProcess();
  const { draft } = main.open('a');
  // No time passes between these edits and the change, so nothing typed has been written when the
  // news comes.
  for (const text of typed) draft.edit(text);
  main.change('a', 'news', source);
  expect(draft.read()).toBe(shown);
  // Time for the delayed write: where typed words were kept, they now replace `news` in the main
  // process too.
  await clock.advance(1000);
  expect(main.drafts.get('a')).toBe(shown);
});

test('what takes the place of a draft stays, also when the answer to an earlier write comes later', async () => {
  const { stateOf, drafts } = createMainProcess();
  const answers: ((state: DesktopAppState) => void)[] = [];
  const draft = new ThreadDraft({ updateComposerDraft: () => new Promise((resolve) => answers.push(resolve)) });
  // Takes the nonce by hand, so that states can arrive out of order: 3 is heard before the answer
  // that bears 2.
  const told = (text: string, source: ComposerDraftSyncSource, nonce: number) => {
    drafts.set('a', text);
    return { ...stateOf('a', source), composerDraftSyncNonce: nonce };
  };
  draft.show('case:a', told('', 'selection', 1));
  draft.edit('half');
  draft.flush();
  draft.hear(told('a waiting message', 'queued-message-edit', 3));
  answers[0]!(told('half', 'persist', 2));
  await clock.advance(1000);
  // One call in all: the late answer neither restores `half` nor causes another write.
  expect([draft.read(), answers.length]).toEqual(['a waiting message', 1]);
});

test('another thread shows its own draft; one that moves to another project keeps what is being typed', async () => {
  const main = createMainProcess();
  main.drafts.set('b', 'kept for b');
  const window = main.open('a');
  // The window's session changes as well, so that later news is made for the thread it now shows.
  const show = (key: string, sessionId: string) => {
    window.sessionId = sessionId;
    window.draft.show(key, main.stateOf(sessionId, 'selection'));
  };
  window.draft.edit('for a');
  // As another window removes the thread: what was typed last is still to be written.
  show('case:b', 'b');
  expect(window.draft.read()).toBe('kept for b');
  await clock.advance(10);
  window.draft.edit('new for b');
  // The key differs but the session is the same, so this counts as a move and the unwritten words
  // stay.
  show('other:b', 'b');
  expect(window.draft.read()).toBe('new for b');
  await clock.advance(1000);
  expect(Object.fromEntries(main.drafts)).toEqual({ a: 'for a', b: 'new for b' });
});

test('a flush that is waited for ends with the last write, and fails with it', async () => {
  // With 100 ms for each step, the first write is still under way when the second is made, so the
  // flush has two to wait for.
  const main = createMainProcess(() => 100);
  const { draft } = main.open('a');
  draft.edit('one');
  draft.flush();
  draft.edit('one two');
  const flushed = draft.flushAndWait();
  // The clock must move before the promise is awaited, as nothing else fires the timers.
  await clock.advance(1000);
  await flushed;
  expect(main.drafts.get('a')).toBe('one two');

  const log = vi.spyOn(console, 'error').mockReturnValue();
  main.refuse(new Error('disk full'));
  draft.edit('three');
  // The expectation is attached before time passes, so the rejection already has a handler when it
  // happens.
  const refused = expect(draft.flushAndWait()).rejects.toThrow('disk full');
  await clock.advance(1000);
  await refused;
  log.mockRestore();
});

/*
 * Checks what the pages of several windows are sent when a thread, a draft or the workspace
 * changes, and after a crash. A recorder keeps every state and transcript that reaches a page from
 * the moment it is attached. Since messages arrive with a delay, a test first waits for the one it
 * expects and then searches the record for those that must not be there.
 */
import { expect, test, vi } from 'vitest';
import type { DesktopAppState } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import { loadPage, openDesktop, type OpenPage } from './testing/open-desktop.ts';
import { renameSession } from '../threads/sessions.ts';

function watch({ app }: Pick<OpenPage, 'app'>) {
  const states: DesktopAppState[] = [];
  const transcripts: (SelectedTranscript | null)[] = [];
  app.onStateChanged((state) => states.push(state));
  app.onSelectedTranscriptChanged((transcript) => transcripts.push(transcript));
  return { states, transcripts };
}

/**
 * Gives undefined while no transcript has come or the last row isn't a message, so a waiting test
 * just tries again.
 */
const lastText = ({ transcripts }: ReturnType<typeof watch>) => {
  const row = transcripts.at(-1)?.transcript.at(-1);
  return row?.kind === 'message' ? row.text : undefined;
};

test('streamed text reaches the window that shows its thread', async () => {
  const { open, threads, driver } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  await Promise.all([a.app.selectSession(threads[0]), b.app.selectSession(threads[1])]);
  const [seenByA, seenByB] = [watch(a), watch(b)];
  await a.app.submitComposer('question');
  for (const text of ['Die ', 'Frist ', 'endet.']) {
    driver.emit({ type: 'assistantDelta', sessionRef: threads[0], timestamp: new Date().toISOString(), text });
  }
  // The three pieces must end as one message. How many transcripts are sent on the way doesn't
  // matter.
  await vi.waitFor(() => expect(lastText(seenByA)).toBe('Die Frist endet.'));
  expect(new Set(seenByA.transcripts.map((transcript) => transcript?.sessionId))).toEqual(new Set(['one']));
  // A null would be caught here too, since its missing sessionId isn't 'two'.
  expect(seenByB.transcripts.filter((transcript) => transcript?.sessionId !== 'two')).toEqual([]);
});

test('a draft typed in one window is a foreign draft in the other window on that thread', async () => {
  const { open, threads } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[0]);
  const [seenByA, seenByB] = [watch(a), watch(b)];
  const reply = await a.app.updateComposerDraft('my words');
  expect(reply).toMatchObject({ composerDraft: 'my words', composerDraftSyncSource: 'persist' });
  // Only states that carry the typed words count, whatever drafts were published before.
  const sources = ({ states }: typeof seenByA) =>
    new Set(states.filter((state) => state.composerDraft === 'my words').map((state) => state.composerDraftSyncSource));
  await vi.waitFor(() => expect(sources(seenByB)).toContain('remote-persist'));
  // Checked after the wait, because before anything has arrived it would hold without proving
  // anything.
  expect(sources(seenByB)).not.toContain('persist');
  expect(sources(seenByA)).not.toContain('remote-persist');
});

test('a window without a thread is told so', async () => {
  const { open, threads } = await openDesktop();
  const page = await open(threads[0]);
  const seen = watch(page);
  await page.app.removeWorkspace('case');
  // With nothing recorded the value is undefined, which toBeNull refuses, so only a null that was
  // really sent ends the wait.
  await vi.waitFor(() => expect(seen.transcripts.at(-1)).toBeNull());
});

test('a page that crashed gets the state and the transcript again when it has loaded', async () => {
  const { open, threads, desktop } = await openDesktop();
  const { window } = await open(threads[0]);
  window.page.crash();
  // The publisher is unsubscribed after the crash, so the new title can only come from what is
  // sent once the page has loaded.
  await renameSession(desktop.store, threads[0], 'renamed meanwhile');
  const page = loadPage(window);
  const reloaded = watch(page);
  await page.app.ping();
  // The new listeners must be in place by now, since loading sets off the publication at once.
  window.page.load();
  await vi.waitFor(() => expect(reloaded.transcripts.at(-1)?.sessionId).toBe('one'));
  expect(reloaded.states.at(-1)?.workspaces[0]?.sessions[0]?.title).toBe('renamed meanwhile');
});

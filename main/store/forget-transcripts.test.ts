/*
 * Checks which timelines are dropped from memory once the total is too long, which are kept
 * regardless, and that a dropped one loads again when it is shown. The threads are shown one after
 * another, because the order of showing decides which count as old.
 */
import { expect, test } from 'vitest';
import { applyHostUiRequest } from './extension-ui.ts';
import { forgetOldTranscripts } from './forget-transcripts.ts';
import { getSelectedTranscriptForView } from './selected-transcript.ts';
import { createTestStore } from './testing/start-store.ts';

test('timelines that nobody has looked at for long are forgotten, and read again when they are shown', async () => {
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder, { workspaceId: 'w' });
  // Sixteen threads are four more than the twelve latest, which are kept whatever their length.
  const threads = Array.from({ length: 16 }, (_, index) => driver.addSession('w', { id: `t${index}` }));
  for (const thread of threads) {
    const message = { kind: 'message', id: 'm', role: 'user', text: 'word '.repeat(20), createdAt: '' } as const;
    driver.session(thread).transcript.push(message);
  }
  await store.initialize();
  const show = (index: number) =>
    getSelectedTranscriptForView(store, { selectedWorkspaceId: 'w', selectedSessionId: `t${index}` });
  for (const index of threads.keys()) await show(index);
  const selected = threads.findIndex((thread) => store.isSelectedSession(thread));
  // One of the three oldest that isn't selected is marked as running; age alone would have it
  // dropped.
  const running = [0, 1, 2].find((index) => index !== selected)!;
  store.sessions.of(threads[running]!).run.since = '2026-01-01';
  // What was only told, and is not asked, keeps none of them.
  for (const thread of threads) applyHostUiRequest(store, thread, { kind: 'notify', message: 'Told' });

  const loaded = () => [...threads.keys()].filter((index) => store.sessions.of(threads[index]!).isTranscriptLoaded);
  forgetOldTranscripts(store);
  // Each thread counts 25,000 plus its 100 characters, 401,600 in all, which is far below the
  // default limit of 2,000,000.
  expect(loaded()).toHaveLength(16);
  // With a limit of 1000 the first thread already exceeds it, so only the exceptions are left.
  forgetOldTranscripts(store, 1000);
  // Indexes 4 to 15 are the twelve shown last. The set below removes the selected one if it is
  // among them.
  const kept = [selected, running, ...Array.from({ length: 12 }, (_, index) => index + 4)];
  expect(loaded()).toEqual([...new Set(kept)].toSorted((one, other) => one - other));
  const [gone] = [...threads.keys()].filter((index) => !loaded().includes(index));
  expect(driver.calls).toContainEqual(['restSession', threads[gone!]]);
  expect((await show(gone!))?.transcript).toHaveLength(1);
});

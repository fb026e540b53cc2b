/*
 * Checks what listeners and windows are told: the state with its rising revisions, the sentence
 * for an error, the selected transcript, and how child threads are waited for. Apart from the
 * error sentences, each test starts a store of its own and spies on the few calls that must fail,
 * stay quiet or be counted. First deliveries and schema answers arrive after the call that asks
 * for them, so the tests wait before they compare.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { OrchestrationChild } from '../../common/orchestration.ts';
import { createTestStore } from './testing/start-store.ts';
import { describeStoreError } from './describe-error.ts';
import { scheduleOrchestrationSupervision } from './child-threads/supervision.ts';
import { subscribeToSelectedTranscript } from './selected-transcript.ts';
import { selectSessionFast } from './selection.ts';
import { withError } from './errors.ts';
import { subscribe } from './publishing.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

test('a new listener gets the state once, and every revision is above all before', async () => {
  const { store } = await createTestStore();
  await store.initialize();
  const revisions: number[] = [];
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Registered first, so its throw comes before the next listener's turn and must not cost that
  // one its delivery.
  subscribe(store, () => {
    throw new Error('a window that fails');
  });
  const unsubscribe = subscribe(store, (state) => revisions.push(state.revision));
  await vi.waitFor(() => expect(revisions).toHaveLength(1));
  // Puts the counter back to 1: the two emits must still report numbers above the one already
  // delivered.
  store.state = { ...store.state, revision: 1 };
  store.emit();
  store.emit();
  unsubscribe();
  store.emit();
  // The 0 defaults make a missing delivery fail the comparison, and `others` catches one that
  // arrives after the unsubscribe.
  const [first = 0, second = 0, third = 0, ...others] = revisions;
  expect([second > first, third > second, others]).toEqual([true, true, []]);
});

test.each([
  [
    { code: 'SESSION_LEASED', holder: { surface: 'desktop', pid: 1, hostname: 'h' } },
    /in another program \(process 1 on h\)\./,
  ],
  [{ code: 'SESSION_LEASED' }, /^This conversation is open in another program\./],
  [new Error('Plain'), /^Plain$/],
  ['text', /^text$/],
])('%j is shown as %s', (error, sentence) => {
  expect(describeStoreError(error)).toMatch(sentence);
});

test('an error is shown although the disk is full', async () => {
  const { store } = await createTestStore();
  await store.initialize();
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Only the first save fails. The caller still gets its own error, and the failed save goes to
  // the console.
  vi.spyOn(store.uiStateWriter, 'save').mockRejectedValueOnce(new Error('ENOSPC'));
  expect((await withError(store, new Error('First'))).lastError).toBe('First');
  expect(report).toHaveBeenCalledOnce();
});

test('a window learns that a newer version wrote its thread, which is asked once', async () => {
  const { store, driver, folder } = await createTestStore();
  driver.addWorkspace(folder);
  const session = driver.addSession(folder);
  const ask = vi.spyOn(driver, 'getSessionSchemaInfo').mockResolvedValue({ writtenByNewerRuntime: true });
  await selectSessionFast(store, session);
  const notices: unknown[] = [];
  subscribeToSelectedTranscript(store, (transcript) => notices.push(transcript?.schemaInfo));
  // Looks at the last notice, since a record published before the driver answers has no
  // schemaInfo.
  await vi.waitFor(() => expect(notices.at(-1)).toEqual({ writtenByNewerRuntime: true }));
  expect(ask).toHaveBeenCalledOnce();
});

test('one timer waits for the child thread that is due first, however far that is', async () => {
  const { store } = await createTestStore();
  await store.initialize();
  const tick = vi.spyOn(store, 'initialize');
  const dueIn = (ms: number) => {
    const nextRunAt = new Date(Date.now() + ms).toISOString();
    const child = { id: 'c', transcript: [], evidence: [], supervisionLoop: { status: 'monitoring', nextRunAt } };
    return child as unknown as OrchestrationChild;
  };
  // Both delays exceed 2 ** 31 - 1 ms, the longest a timer can hold: 2 ** 32 ms is about 50 days.
  store.changeState({ orchestrationChildren: [dueIn(2 ** 33), dueIn(2 ** 32)] });
  scheduleOrchestrationSupervision(store);
  const timer = store.orchestrationSupervisionTimer;
  // Nothing has changed since, so this call must keep the timer it finds.
  scheduleOrchestrationSupervision(store);
  // A delay that a timer can't hold would fire at once, and again and again.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(store.orchestrationSupervisionTimer).toBe(timer);
  expect(tick).not.toHaveBeenCalled();
  store.changeState({ orchestrationChildren: [] });
  scheduleOrchestrationSupervision(store);
  expect(store.orchestrationSupervisionTimer).toBeUndefined();
});

/*
 * Checks that a steering message queued for the parent ends waitForChild only once it is no longer
 * the one being edited.
 */
import { expect, test, vi } from 'vitest';
import { subscribe } from '../store/publishing.ts';
import { createThreadStore } from './testing/open-store.ts';
import { waitForChild } from './wait-for-child.ts';

const timestamp = '2026-01-01T00:00:00.000Z';

test('what the lawyer says ends the wait for a child, but not while it is still being edited', async () => {
  const { store, driver, folder } = await createThreadStore();
  const [parent, child] = [driver.addSession(folder), driver.addSession(folder)];
  const times = { createdAt: timestamp, updatedAt: timestamp };
  const message = { id: 'q', mode: 'steer', text: 'Only', attachments: [], ...times } as const;
  // The message in the child's own queue keeps the child at work, so nothing but the parent's
  // steering can end the wait here.
  for (const session of [parent, child]) store.sessions.of(session).live.queue = [message];
  const { live } = store.sessions.of(parent);
  live.queuedEdit = { messageId: 'q', text: 'Only', restoreDraft: '', restoreAttachments: [] };

  const ended = vi.fn();
  const waiting = waitForChild(store, parent, child, new AbortController().signal).then(ended);
  // Who subscribes later is told later.
  await new Promise<void>((resolve) => void subscribe(store, () => resolve()));
  // One more turn of the event loop gives a wait that had wrongly ended the time to call ended.
  await new Promise(setImmediate);
  expect(ended).not.toHaveBeenCalled();
  live.queuedEdit = undefined;
  store.emit();
  await waiting;
});

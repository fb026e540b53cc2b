/*
 * Measures whether the heap grows with each long answer, using a real store and a local model
 * server. One thread after another gets an answer, and older ones are archived on the way. The
 * heap is read once after a warm-up and again after ten more threads. The difference must stay
 * well below the size of the ten answers.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import { flushPersistence } from '../store/persistence.ts';
import { getSelectedTranscript } from '../store/selected-transcript.ts';
import { settled, temporaryFolder } from '../store/testing/start-store.ts';
import { sendMessageToSession } from './send-message.ts';
import { archiveSession, createSession } from './sessions.ts';
import { connectModelServer, startRealStore } from './testing/real-store.ts';

/** Of an answer, which says two characters again and again: each takes two. */
const BYTES = 400_000;

test('answers that nobody looks at any more take no memory', async () => {
  const folder = await temporaryFolder();
  await mkdir(join(folder, 'case'));
  const server = await startModelServer();
  onTestFinished(() => server.close());
  server.respond(() => {
    // The server lives in the same process. Requests that it kept would count as memory of the
    // store.
    server.requests.length = 0;
    // 100,000 repetitions of two characters with two bytes each make the 400,000 bytes.
    return '付款'.repeat(BYTES / 4);
  });
  const { store, driver } = startRealStore(folder);
  await store.initialize();
  await connectModelServer(store, server.baseUrl);
  const threads = [store.selectedSessionRef()!];

  /** What is needed after so many more threads with an answer each, in bytes. */
  async function ask(count: number): Promise<number> {
    for (let asked = 0; asked < count; asked++) {
      const thread = threads.at(-1)!;
      const { completion } = await sendMessageToSession(store, thread, { text: 'Due?', attachments: [] });
      await completion;
      await store.sessionEventQueues.settled();
      // What is long done is put away.
      const old = threads.at(-14);
      // Nothing is archived until the list holds 14 threads, which happens in the last of the
      // first 14 rounds. From then on each round archives one and creates one, so 14 threads are
      // open at both measurements.
      if (old) await archiveSession(store, old);
      await createSession(store, { workspaceId: thread.workspaceId });
      threads.push(store.selectedSessionRef()!);
      await getSelectedTranscript(store);
    }
    await settled(store);
    // Without this, the heap would also count garbage that merely waits to be collected.
    collectGarbage();
    return process.memoryUsage().heapUsed;
  }
  const before = await ask(14);
  const more = 10;
  const kept = (await ask(more)) - before;
  // Ten answers that were kept would take 4,000,000 bytes. The limit of 2,000,000 leaves room for
  // small growth elsewhere.
  expect(kept).toBeLessThan((more * BYTES) / 2);

  await flushPersistence(store);
  for (const watcher of store.configurationWatchers.values()) watcher.close();
  await driver.close();
});

// The flag affects contexts made after it, so `gc` is fetched from a new one. Both lines run while
// the module loads, before the test body needs them.
setFlagsFromString('--expose_gc');
const collectGarbage = runInNewContext('gc') as () => void;

/*
 * Builds a large store in a temporary folder and times work on it. It is made in two stages: a
 * first driver creates the projects and two threads and is closed, then the long thread's file and
 * the catalog are filled directly, and only then a second store opens the same folder. Whoever
 * starts it must call `end`, which lets pending work finish before the folder goes.
 */
import { median } from './median.ts';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SessionRef } from '../common/state.ts';
import type { DesktopAppStore } from '../main/store/store.ts';
import { startRealStore } from '../main/threads/testing/real-store.ts';
import { JsonCatalogStore } from '../runtime-driver/src/catalog.ts';
import { SessionFile } from '../runtime-driver/src/sessions/session-file.ts';
import { writeTurns } from './written-turns.ts';
import { flushPersistence } from '../main/store/persistence.ts';
import { getSelectedTranscript } from '../main/store/selected-transcript.ts';
import { selectSession } from '../main/threads/sessions.ts';

const PROJECTS = 200;
const THREADS_OF_EACH = 10;
const ROWS = 5000;

export interface LargeStore {
  store: DesktopAppStore;
  /** The selected thread, with 5,000 rows, and an empty one beside it. */
  long: SessionRef;
  short: SessionRef;
  end: () => Promise<void>;
}

/** The application of a firm that has used it for years: 200 projects, 2,000 threads, a long one selected. */
export async function startLargeStore(): Promise<LargeStore> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
  const paths = Array.from({ length: PROJECTS }, (_, index) => join(folder, `case ${index}`));
  await Promise.all([...paths, join(folder, 'case')].map((path) => mkdir(path)));
  const first = startRealStore(folder);
  for (const path of paths) await first.driver.syncWorkspace(path);
  const [workspace] = await first.driver.listWorkspaces();
  if (!workspace) throw new Error('The projects are not listed.');
  const { ref: long } = await first.driver.createSession(workspace, { title: 'Long' });
  const { ref: short } = await first.driver.createSession(workspace, { title: 'Short' });
  const path = await first.driver.getSessionFilePath(long);
  // Closed before its files are changed behind its back. What is written below is picked up by the
  // second start.
  await first.driver.close();

  // A turn makes four rows, so 1,250 turns give the 5,000 that are checked below.
  writeTurns(await SessionFile.open(path ?? ''), ROWS / 4, () => ({
    found: 'The tenant pays on the first day. '.repeat(20),
    answer: 'It is due on the first. '.repeat(20),
  }));
  addThreads(join(folder, 'catalogs.json'));

  const { store, driver } = startRealStore(folder);
  await store.initialize();
  await selectSession(store, long);
  // What a start leaves for later is no part of any figure.
  await store.externalChangeQueues.settled();
  const rows = (await getSelectedTranscript(store))?.transcript.length;
  // Without this check, a change in what a turn writes would shift the figures without a word.
  if (rows !== ROWS) throw new Error(`The long thread has ${rows} rows.`);
  return {
    store,
    long,
    short,
    async end() {
      // Changes still in the queues may alter the state, so they settle before it is flushed.
      // Deleting the folder comes last, after watchers and driver are closed.
      await store.externalChangeQueues.settled();
      await flushPersistence(store);
      for (const watcher of store.configurationWatchers.values()) watcher.close();
      await driver.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** Listed only: threads that nobody opens are never read. */
export function addThreads(catalogFile: string): void {
  new JsonCatalogStore(catalogFile).update((catalog) => {
    // Ten for each workspace in the catalog, so 200 projects give 2,000. The ids are built from
    // workspace and index: a second call on the same catalog would list the same ids again.
    const added = catalog.workspaces.flatMap(({ workspaceId }) =>
      Array.from({ length: THREADS_OF_EACH }, (_, index) => ({
        sessionId: `${workspaceId}-${index}`,
        workspaceId,
        title: `Thread ${index}`,
        createdAt: '2026-01-01T00:00:00.000Z',
        updatedAt: '2026-01-01T00:00:00.000Z',
        previewSnippet: 'The rent is due on the first day of the month.',
        status: 'idle' as const,
        fileSize: 0,
      })),
    );
    return { ...catalog, sessions: [...catalog.sessions, ...added] };
  });
}

/** The middle of many runs: one slow disk write says nothing. */
export async function medianMs(runs: number, work: (run: number) => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const before = performance.now();
    // The number of the run is handed on so that each run can work on something new. Runs follow
    // one another and never overlap.
    await work(run);
    times.push(performance.now() - before);
  }
  return median(times);
}

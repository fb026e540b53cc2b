import { mkdtemp, rm } from 'node:fs/promises';
import { createStore } from '../../threads/create-store.ts';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { DesktopAppStore, DesktopAppStoreOptions } from '../store.ts';
import { FakeDriver } from './fake-driver.ts';
import { flushPersistence } from '../persistence.ts';

/** A folder that lasts as long as the test. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-store-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}

/** A store over a fake driver, not started yet. */
export async function createTestStore(
  options: Partial<DesktopAppStoreOptions> & { driver?: FakeDriver } = {},
): Promise<{ store: DesktopAppStore; driver: FakeDriver; folder: string }> {
  const folder = options.userDataDir ?? (await temporaryFolder());
  const driver = options.driver ?? new FakeDriver(join(folder, 'home'));
  const store = createStore({ initialWorkspacePaths: [], ...options, userDataDir: folder, driver });
  onTestFinished(async () => {
    await settled(store);
    await flushPersistence(store);
  });
  return { store, driver, folder };
}

/** Waits for what the store began by itself: after its start it looks at the worktrees of every project. */
export async function settled(store: DesktopAppStore): Promise<void> {
  await store.initialize();
  await store.externalChangeQueues.settled();
}

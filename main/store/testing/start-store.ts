import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { startUp } from '../start-up.ts';
import { DesktopAppStore, type DesktopAppStoreOptions, type StoreHooks } from '../store.ts';
import { FakeDriver } from './fake-driver.ts';
import { flushPersistence } from '../persistence.ts';

/** A folder that lasts as long as the test. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-store-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}

/**
 * A store over a fake driver, not started yet. What a session tells is handled above the store: a test that needs it
 * hands it in, or opens the store of `main/threads/testing/`.
 */
export async function createTestStore(
  options: Partial<DesktopAppStoreOptions> & { driver?: FakeDriver } = {},
  handleSessionEvent: StoreHooks['handleSessionEvent'] = async () => undefined,
): Promise<{ store: DesktopAppStore; driver: FakeDriver; folder: string }> {
  const folder = options.userDataDir ?? (await temporaryFolder());
  const driver = options.driver ?? new FakeDriver(join(folder, 'home'));
  const store = new DesktopAppStore(
    { initialWorkspacePaths: [], ...options, userDataDir: folder, driver },
    { startUp, handleSessionEvent },
  );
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

/** Holds the next catalog reading open, as a slow disk would. */
export function holdCatalog(driver: { listSessions: () => Promise<unknown> }): () => void {
  const list = driver.listSessions.bind(driver);
  let release: () => void = () => undefined;
  const held = new Promise<void>((resolve) => (release = resolve));
  driver.listSessions = async () => {
    driver.listSessions = list;
    const sessions = await list();
    await held;
    return sessions;
  };
  return () => release();
}

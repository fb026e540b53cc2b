import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createStore } from '../create-store.ts';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { SessionRef } from '../../../common/state.ts';
import type { TranscriptItem } from '../../../common/transcript.ts';
import type { WorkspaceRef } from '../../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import { FakeDriver } from '../../store/testing/fake-driver.ts';
import { selectSession } from '../sessions.ts';
import { flushPersistence } from '../../store/persistence.ts';

export interface OpenStore {
  store: DesktopAppStore;
  driver: FakeDriver;
  /** A temporary folder; the project lies in it. */
  home: string;
  project: WorkspaceRef;
  /** Selected, without messages. */
  session: SessionRef;
}

/** A started store over a driver in memory, with one project and one thread, for the running test. */
export async function openStore(prepare?: (driver: FakeDriver, home: string) => void): Promise<OpenStore> {
  const home = await mkdtemp(join(tmpdir(), 'corvelane-threads-'));
  const path = join(home, '张某诉王某');
  await mkdir(path);
  const driver = new FakeDriver(join(home, 'configuration'));
  const project = driver.addWorkspace(path);
  const session = driver.addSession(project.workspaceId, { title: '起草起诉状' });
  prepare?.(driver, home);
  const store = createStore({ driver, userDataDir: join(home, 'data'), initialWorkspacePaths: [] });
  onTestFinished(async () => {
    await flushPersistence(store);
    await rm(home, { recursive: true, force: true, maxRetries: 3 });
  });
  await store.initialize();
  await selectSession(store, session);
  return { store, driver, home, project, session };
}

export function timelineOf(store: DesktopAppStore, session: SessionRef): readonly TranscriptItem[] {
  return store.sessions.of(session).transcript;
}

/** The messages of a thread as `role: text`. */
export function messagesOf(store: DesktopAppStore, session: SessionRef): string[] {
  return timelineOf(store, session).flatMap((item) => (item.kind === 'message' ? `${item.role}: ${item.text}` : []));
}

import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { SessionRef } from '../../../common/state.ts';
import type { TranscriptItem } from '../../../common/transcript.ts';
import type { WorkspaceRef } from '../../../runtime-driver/src/types.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import type { FakeDriver } from '../../store/testing/fake-driver.ts';
import { createTestStore } from '../../store/testing/start-store.ts';
import { handleSessionEvent } from '../session-events.ts';
import { selectSession } from '../sessions.ts';

/** A store over a driver in memory that does with a session's events what the program does; not started yet. */
export function createThreadStore(options?: Parameters<typeof createTestStore>[0]): ReturnType<typeof createTestStore> {
  return createTestStore(options, handleSessionEvent);
}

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
  const { store, driver, folder: home } = await createThreadStore();
  const path = join(home, '张某诉王某');
  await mkdir(path);
  const project = driver.addWorkspace(path);
  const session = driver.addSession(project.workspaceId, { title: '起草起诉状' });
  prepare?.(driver, home);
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

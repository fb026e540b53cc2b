import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { SessionRef } from '../../common/state.ts';
import { readDrives } from './drive-of.ts';
import type { DesktopAppStore } from './store.ts';

/** A local disk answers within a hundredth of that. */
const PATIENCE_MS = 200;
/** So many folders are asked at once: a dead drive keeps the thread that asks for good, and there are not many. */
const QUESTIONS = 8;

/**
 * Finds out which folders don't answer: a network drive that sleeps does so after seconds, one that is gone never. Until
 * then nothing else touches them, because a look that doesn't end holds up the whole program. `onLate` is told of those
 * that answer later.
 */
export async function findSilentFolders(
  store: DesktopAppStore,
  paths: readonly string[],
  onLate: (paths: readonly string[]) => Promise<void>,
): Promise<void> {
  const waiting = new Set(paths);
  let late: string[] = [];
  const tellLate = () => {
    const paths = late;
    late = [];
    onLate(paths).catch((error: unknown) => console.error('[app-store] late projects could not be shown', error));
  };
  const answered = (path: string) => {
    waiting.delete(path);
    if (!store.silentFolders.delete(path)) return;
    // A drive comes back with all its folders.
    if (late.push(path) === 1) setTimeout(tellLate, 100).unref();
  };

  const driveOf = await readDrives();
  const ownDrive = driveOf(store.userDataDir);
  /** Where one folder doesn't answer the others won't: on the same drive or, behind a link, in the folder around it. */
  const placeOf = (path: string) => (driveOf(path) === ownDrive ? dirname(path) : driveOf(path));
  /** The last question there, by the place: the next one waits for its end. */
  const stuck = new Map<string, Promise<void>>();
  const next = paths.values();
  const askInTurn = async () => {
    for (const path of next) {
      const place = placeOf(path);
      const before = stuck.get(place);
      const answer = Promise.resolve(before)
        .then(() => stat(path))
        .then(
          () => answered(path),
          // Also an answer: what is wrong with it is told when it is opened.
          () => answered(path),
        );
      const isStuck =
        before !== undefined ||
        (await Promise.race([answer.then(() => false), delay(PATIENCE_MS, true, { ref: false })]));
      if (isStuck) stuck.set(place, answer);
    }
  };
  const all = Promise.all(Array.from({ length: QUESTIONS }, askInTurn));
  // On a busy machine everything takes long: only what answers later than a folder that is there for certain is silent.
  const compare = async () => {
    await delay(PATIENCE_MS, undefined, { ref: false });
    await stat(store.userDataDir).catch(() => undefined);
  };
  for (let before = Infinity; waiting.size > 0 && waiting.size < before;) {
    before = waiting.size;
    await Promise.race([all, compare()]);
  }
  for (const path of waiting) store.silentFolders.add(path);
}

/** A network drive that was asleep may take that long; until then whoever asked waits, and nothing else does. */
const WAKING_MS = 3000;
/** Between two looks a drive is taken to be as it was. */
const LOOK_AGAIN_MS = 500;
const lastLooks = new WeakMap<DesktopAppStore, number>();

/**
 * A drive may also stop answering while the program runs. This comes before each request, whose looks into a project's
 * settings don't wait for anything: the whole program would stop with them. Of each drive one folder is asked.
 */
export async function noticeSilentDrives(
  store: DesktopAppStore,
  onLate: (paths: readonly string[]) => Promise<void>,
): Promise<void> {
  const paths = store.state.workspaces.map(({ path }) => path).filter((path) => !store.silentFolders.has(path));
  if (paths.length === 0 || Date.now() < (lastLooks.get(store) ?? 0) + LOOK_AGAIN_MS) return;
  const driveOf = await readDrives();
  const drives = new Map<string, string[]>();
  for (const path of paths) drives.set(driveOf(path), [...(drives.get(driveOf(path)) ?? []), path]);
  drives.delete(driveOf(store.userDataDir));
  const ask = async (folders: readonly string[]) => {
    // Any answer will do.
    const answer = stat(folders[0]!).then(
      () => false,
      () => false,
    );
    if (!(await Promise.race([answer, delay(WAKING_MS, true, { ref: false })]))) return;
    for (const folder of folders) store.silentFolders.add(folder);
    const bringBack = async () => {
      await answer;
      for (const folder of folders) store.silentFolders.delete(folder);
      await onLate(folders);
    };
    bringBack().catch((error: unknown) => console.error('[app-store] late projects could not be shown', error));
  };
  await Promise.all([...drives.values()].map(ask));
  lastLooks.set(store, Date.now());
}

export function isSilent(store: DesktopAppStore, workspaceId: string): boolean {
  const path = store.getWorkspacePath(workspaceId);
  return path !== undefined && store.silentFolders.has(path);
}

/** An agent works in the folder of its project, so without it there is none. */
export function refuseSilentFolder(store: DesktopAppStore, { workspaceId }: Pick<SessionRef, 'workspaceId'>): void {
  if (!isSilent(store, workspaceId)) return;
  const path = store.getWorkspacePath(workspaceId);
  throw new Error(
    `The folder of this project can't be reached: ${path}. It was moved or deleted, or its drive is not connected.`,
  );
}

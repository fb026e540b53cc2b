import type { Matter } from '../../../common/case.ts';
import { type FolderWatcher, watchFolder } from '../../../base/watch-folder.ts';
import { folderProblem } from '../files/available-path.ts';
import type { CaseFiles } from '../files/case-files.ts';
import { isHiddenName } from '../files/working-copies.ts';
import { isPassedOver } from '../../threads/workspace-files.ts';

/** A program that saves a file touches it several times, and a copied folder arrives bit by bit. */
const QUIET_MS = 1200;

/** How long a folder waits for what it couldn't be given, and until it is watched again, once it can. */
const RETRY_MS = 20_000;

/**
 * Reads a case's folder again soon after something in it changed, and writes there what couldn't be written before: a drive
 * that is plugged in again tells nobody.
 */
export class FolderWatchers {
  private readonly watchers = new Map<string, { path: string; watcher: FolderWatcher; timer?: NodeJS.Timeout }>();
  private readonly retries = new Map<CaseFiles, NodeJS.Timeout>();
  /** The cases whose folders can't be watched now: their drive was unplugged, or the computer slept too long for it. */
  private readonly lost = new Map<string, { id: string; files: CaseFiles }>();

  /** Sees to it that the cases' folders get what they are owed. */
  keepWriting(files: CaseFiles): void {
    const retry = () => {
      writeWaiting(files).catch(console.error);
      this.watchAgain(files).catch(console.error);
    };
    this.retries.set(files, setInterval(retry, RETRY_MS).unref());
  }

  /** A case is watched once, however often this is called. One that can't be watched is read at the next prompt. */
  watch({ id, projectPath }: Pick<Matter, 'id' | 'projectPath'>, files: CaseFiles): void {
    const key = files.store.directory(id);
    if (projectPath === undefined || this.watchers.get(key)?.path === projectPath) return;
    // The case has another folder now. Some systems go on watching the one before.
    this.forget(key);
    try {
      const watcher = watchFolder(projectPath, {
        isIgnored: isPassedOver,
        isPassing: isHiddenName,
        onChange: () => this.scanSoon(key, id, files),
        onEnd: () => {
          this.forget(key);
          this.lost.set(key, { id, files });
        },
      });
      this.watchers.set(key, { path: projectPath, watcher });
      this.lost.delete(key);
    } catch {
      // The folder is away, or the system has no watches left.
      this.lost.set(key, { id, files });
    }
  }

  /** Somebody may have changed the folder since, so it is also read. */
  private async watchAgain(files: CaseFiles): Promise<void> {
    for (const [key, { id, files: owner }] of this.lost) {
      // One whose record can't be read keeps no other from being watched.
      const matter = owner === files ? await files.store.get(id).catch(() => undefined) : undefined;
      if (!matter || (await folderProblem(matter)) !== undefined || !this.lost.has(key)) continue;
      this.watch(matter, files);
      if (this.watchers.has(key)) await files.syncAnyway(id);
    }
  }

  close(): void {
    for (const key of [...this.watchers.keys()]) this.forget(key);
    for (const timer of this.retries.values()) clearInterval(timer);
    this.retries.clear();
    this.lost.clear();
  }

  private scanSoon(key: string, id: string, files: CaseFiles): void {
    const entry = this.watchers.get(key);
    if (!entry) return;
    clearTimeout(entry.timer);
    // What the scan has to say, the lawyer is told when the case is next asked for.
    entry.timer = setTimeout(() => void files.sync(id).catch(() => undefined), QUIET_MS).unref();
  }

  private forget(key: string): void {
    const entry = this.watchers.get(key);
    clearTimeout(entry?.timer);
    entry?.watcher.close();
    this.watchers.delete(key);
  }
}

async function writeWaiting(files: CaseFiles): Promise<void> {
  for (const id of await files.store.owing()) {
    try {
      // What still can't be written is told to whoever asks for the case.
      if ((await folderProblem(await files.store.get(id))) === undefined) await files.syncAnyway(id);
    } catch (error) {
      console.error(`[case-files] the folder of the case ${id} could not be given what it lacks`, error);
    }
  }
}

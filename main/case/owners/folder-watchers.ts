import type { Matter } from '../../../common/case.ts';
import { type FolderWatcher, watchFolder } from '../../../base/watch-folder.ts';
import type { CaseFiles } from '../files/case-files.ts';

/** A program that saves a file touches it several times, and a copied folder arrives bit by bit. */
const QUIET_MS = 1200;

const ignored = new Set(['.git', 'node_modules']);

/** Reads a case's folder again soon after something in it changed. */
export class FolderWatchers {
  private readonly watchers = new Map<string, { watcher: FolderWatcher; timer?: NodeJS.Timeout }>();

  /** A case is watched once, however often this is called. One that can't be watched is read at the next prompt. */
  watch({ id, projectPath }: Pick<Matter, 'id' | 'projectPath'>, files: CaseFiles): void {
    const key = files.store.directory(id);
    if (projectPath === undefined || this.watchers.has(key)) return;
    try {
      const watcher = watchFolder(projectPath, {
        ignored,
        onChange: () => this.scanSoon(key, id, files),
        onEnd: () => this.forget(key),
      });
      this.watchers.set(key, { watcher });
    } catch {
      // The folder is away, or the system has no watches left.
    }
  }

  close(): void {
    for (const key of [...this.watchers.keys()]) this.forget(key);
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

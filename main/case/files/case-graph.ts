import type { Matter } from '../../../common/case.ts';
import type { CaseEntry } from './case-entry.ts';
import type { MatterStore } from './matter-store.ts';

/** What the case records ask of an owner's case graph. Without one, each case is a file of its own. */
export interface CaseGraph {
  bind(store: MatterStore): void;
  /**
   * Answers from memory, and with the same object for as long as the case stays the same: every operation reads its case
   * several times. Nothing when the graph doesn't hold the case; a damaged one fails with its sentence.
   */
  readMatter(id: string): Promise<Matter | undefined>;
  /** What `caseEntry` makes of each record, from memory. A damaged case is left out, and the others are there. */
  listMatters(): Promise<readonly CaseEntry[]>;
  saveMatter(matter: Matter): Promise<void>;
  /**
   * Writes the case's pending publications into its folder and gives back the case as it then stands. With `notePublished`
   * a file that was written is known to the next scan, which then needn't read it.
   */
  publishPendingForCase(id: string, cancelled?: () => boolean): Promise<Matter>;
  /** Answers the number of the graph's commit that the change of the files belongs to. */
  recordFileHistory(id: string, change: FileHistoryChange): Promise<number>;
}

export interface FileHistoryChange {
  gitCommit: string;
  fileTaskId?: string;
  fileIds: string[];
  restored: boolean;
}

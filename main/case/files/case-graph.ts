import type { Matter } from '../../../common/case.ts';
import type { MatterStore } from './matter-store.ts';

/** What the case records ask of an owner's case graph. Without one, each case is a file of its own. */
export interface CaseGraph {
  bind(store: MatterStore): void;
  readMatter(id: string): Promise<Matter | undefined>;
  listMatters(): Promise<Matter[]>;
  saveMatter(matter: Matter): Promise<void>;
  /** Writes the case's pending publications into its folder and gives back the case as it then stands. */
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

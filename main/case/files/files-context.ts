import type { AgentFiles } from './agent-files.ts';
import type { FileTrail } from './history/file-trail.ts';
import type { MatterStore, ReportMatter } from '../record/matter-store.ts';

/** What every operation on the files of a case works with. `CaseFiles` is this with the operations as its methods. */
export interface FilesContext {
  readonly store: MatterStore;
  readonly publish: ReportMatter;
  readonly versions: FileTrail;
  readonly agentFiles: AgentFiles;
  /** The paths of the new materials of each case that found no room in it. */
  readonly leftOut: Map<string, ReadonlySet<string>>;
}

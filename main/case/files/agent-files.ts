import type { CaseFileRole } from '../../../common/case.ts';
import { roleOfWritten } from './own-papers.ts';

/**
 * The files that agents write in a case folder with general tools, and the papers of our own that are saved there, by their
 * paths. A scan finds them like anybody else's, and would take a draft for evidence.
 */
export class AgentFiles {
  private readonly roles = new Map<string, Map<string, CaseFileRole>>();

  note(caseId: string, path: string, role: CaseFileRole = roleOfWritten(path)): void {
    const known = this.roles.get(caseId);
    if (known) known.set(path, role);
    else this.roles.set(caseId, new Map([[path, role]]));
  }

  roleOf(caseId: string, path: string): CaseFileRole | undefined {
    return this.roles.get(caseId)?.get(path);
  }

  /** What is found there from now on is somebody else's. */
  forget(caseId: string, paths: Iterable<string>): void {
    for (const path of paths) this.roles.get(caseId)?.delete(path);
  }
}

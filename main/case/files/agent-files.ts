/**
 * The files that agents write in a case folder with general tools, by their paths there. A scan finds them like anybody
 * else's, and would take a draft for evidence.
 */
export class AgentFiles {
  private readonly paths = new Map<string, Set<string>>();

  note(caseId: string, path: string): void {
    const known = this.paths.get(caseId);
    if (known) known.add(path);
    else this.paths.set(caseId, new Set([path]));
  }

  has(caseId: string, path: string): boolean {
    return this.paths.get(caseId)?.has(path) ?? false;
  }

  /** What is found there from now on is somebody else's. */
  forget(caseId: string, paths: Iterable<string>): void {
    for (const path of paths) this.paths.get(caseId)?.delete(path);
  }
}

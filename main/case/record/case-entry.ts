import { isUntouched, type Matter, type MatterSummary, ordersOf } from '../../../common/case.ts';

/** What lists and look-ups need of a case, without its passages. */
export interface CaseEntry {
  id: string;
  summary: MatterSummary;
  projectPath?: string;
  /** Something was being read or run when the record was saved. */
  isBusy: boolean;
  /** The case folder is still to get something. */
  hasOrders: boolean;
  isUntouched: boolean;
}

export function caseEntry(matter: Matter): CaseEntry {
  const { id, name, position, updatedAt, synthetic, projectPath } = matter;
  const counts = { documents: matter.documents.length, artifacts: matter.artifacts.length };
  return {
    id,
    summary: { id, name, position, updatedAt, ...counts, synthetic },
    ...(projectPath !== undefined && { projectPath }),
    isBusy: isBusy(matter),
    hasOrders: ordersOf(matter).length > 0 || hasUnfiledResult(matter),
    isUntouched: isUntouched(matter),
  };
}

function isBusy(matter: Matter): boolean {
  return (
    matter.runs.some((run) => run.status === 'running') ||
    matter.documents.some((document) => document.status === 'processing')
  );
}

function hasUnfiledResult({ artifacts, files = [] }: Matter): boolean {
  if (artifacts.length === 0) return false;
  const filed = new Set(files.flatMap(({ versions }) => versions.map(({ artifactId }) => artifactId)));
  return artifacts.some(({ id }) => !filed.has(id));
}

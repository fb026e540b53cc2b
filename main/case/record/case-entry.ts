import { isRecord } from '../../../common/read-json.ts';
import { isUntouched, type Matter, type MatterSummary, ordersOf } from '../../../common/case.ts';

/** What lists and look-ups need of a case, without its passages. */
export interface CaseEntry {
  id: string;
  summary: MatterSummary;
  projectPath?: string;
  folderId?: string;
  formerFolders?: readonly string[];
  /** Something was being read or run when the record was saved. */
  isBusy: boolean;
  /** The case folder is still to get something. */
  hasOrders: boolean;
  isUntouched: boolean;
}

export function caseEntry(matter: Matter): CaseEntry {
  const { id, name, position, updatedAt, synthetic, projectPath, folderId, formerFolders } = matter;
  const counts = { documents: matter.documents.length, artifacts: matter.artifacts.length };
  return {
    id,
    summary: { id, name, position, updatedAt, ...counts, synthetic },
    ...(projectPath !== undefined && { projectPath }),
    ...(folderId !== undefined && { folderId }),
    ...(formerFolders !== undefined && { formerFolders }),
    isBusy: isBusy(matter),
    hasOrders: ordersOf(matter).length > 0 || hasUnfiledResult(matter),
    isUntouched: isUntouched(matter),
  };
}

/** What can be told of a record that another version of the program has made: above all, whose folder it is. */
export function entryOfUnknownForm(id: string, record: unknown): CaseEntry | undefined {
  if (!isRecord(record)) return undefined;
  const { projectPath } = record;
  const text = (name: string) => (typeof record[name] === 'string' ? record[name] : '');
  return {
    id,
    summary: {
      id,
      name: text('name'),
      position: text('position'),
      updatedAt: text('updatedAt'),
      documents: 0,
      artifacts: 0,
      synthetic: false,
    },
    ...(typeof projectPath === 'string' && { projectPath }),
    isBusy: false,
    hasOrders: false,
    isUntouched: false,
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

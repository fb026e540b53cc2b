import {
  currentVersion,
  type CaseFile,
  type CaseFileRole,
  type DocumentRecord,
  type FileVersion,
  type Matter,
} from '../../../common/case.ts';
import { replacedSources } from '../../../common/paper-sources.ts';
import { searchForm } from '../../../common/search-text.ts';
import { withoutSpareCopies } from '../../../common/spare-copies.ts';
import { waitingVersions } from '../../../common/waiting-changes.ts';
import type { CaseTab } from '../workbench-modules.ts';
import type { CollectionSettings } from '../case-view.ts';
import { beginningOf } from './dates.ts';

/** The files that a tab is about, in the order of the case. */
export function filesOfTab(
  files: readonly CaseFile[] = [],
  tab: CaseTab,
  resultsGroup: CollectionSettings['resultsGroup'],
): readonly CaseFile[] {
  const results = tab === 'results' && resultsGroup === 'workpaper' ? 'workpaper' : 'document';
  const role: CaseFileRole = tab === 'materials' ? 'material' : results;
  return withoutSpareCopies(files).filter((file) => file.role === role);
}

export const categoryOf = (file: CaseFile) => file.category ?? 'evidence';

export const typeOf = ({ name }: CaseFile): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

export const folderOf = ({ relativePath = '' }: CaseFile): string => relativePath.split(/[/\\]/).slice(0, -1).join('/');

/** What files without a folder or batch stand under: to be translated, unlike the names of all others. */
export const nameless = { folder: 'Case root', batch: 'Unsorted' } as const;

export function groupOf(file: CaseFile, by: CollectionSettings['group'] = 'folder'): string {
  return (by === 'batch' ? file.batch : folderOf(file)) || nameless[by];
}

/** Distinct and not empty, in the order in which they come. */
export function valuesOf(
  files: readonly CaseFile[],
  valueOf: (file: CaseFile) => string | undefined,
): readonly string[] {
  return [...new Set(files.map(valueOf))].filter((value): value is string => Boolean(value));
}

function resultStatus(version: FileVersion | undefined): CollectionSettings['status'] {
  if (version?.deliveredAt) return 'delivered';
  return version?.reviewedAt ? 'reviewed' : 'pending';
}

/** Filters that the tab doesn't show stay stored for another tab, and don't count here. */
export function matchingFiles(files: readonly CaseFile[], tab: CaseTab, view: CollectionSettings): readonly CaseFile[] {
  const search = searchForm(view.search ?? '');
  const since = beginningOf(view.since);
  const wants = <Value>(chosen: Value | undefined, value: Value | undefined) => !chosen || chosen === value;
  return files.filter((file) => {
    const version = currentVersion(file);
    const ofTab =
      tab === 'materials'
        ? wants(view.category, categoryOf(file)) && wants(view.source, file.source) && wants(view.batch, file.batch)
        : wants(view.status, resultStatus(version));
    return (
      ofTab &&
      wants(view.format, typeOf(file)) &&
      wants(view.folder, groupOf(file, view.group)) &&
      (version?.createdAt ?? '') >= since &&
      searchForm(`${file.name} ${file.relativePath ?? ''}`).includes(search)
    );
  });
}

/** What the list shows of a case. */
export function listedFiles(matter: Matter, tab: CaseTab, view: CollectionSettings): readonly CaseFile[] {
  return matchingFiles(filesOfTab(matter.files, tab, view.resultsGroup), tab, view);
}

/** The files whose newest version cites a paper that says something else by now, and that nobody has reviewed since. */
export function filesOnOldPapers(matter: Pick<Matter, 'artifacts' | 'files'>): ReadonlySet<CaseFile> {
  const isOnOld = (file: CaseFile) => {
    const version = currentVersion(file);
    return version !== undefined && replacedSources(matter, file, version).size > 0;
  };
  return new Set(matter.files?.filter(isOnOld));
}

/** The files beside whose newest version a change waits to be put into it. */
export function filesWithWaitingChanges(matter: Matter): ReadonlySet<CaseFile> {
  return new Set(matter.files?.filter((file) => waitingVersions(matter, file).length > 0));
}

interface FileState {
  /** To be translated. */
  text: string;
  tone: 'active' | 'pending' | 'error' | 'done' | 'reviewed' | 'changed';
}

/** What a lawyer has to know of a file before opening it: the most urgent alone. */
export function stateOf(
  file: CaseFile,
  reading: DocumentRecord['status'] | undefined,
  { isOnOldPapers = false, hasWaitingChanges = false } = {},
): FileState | undefined {
  if (file.missing) return { text: 'File moved', tone: 'error' };
  if (reading === 'processing') return { text: 'Processing…', tone: 'active' };
  if (reading === 'needs-ocr') return { text: 'OCR required', tone: 'pending' };
  if (reading === 'failed') return { text: 'Parsing failed', tone: 'error' };
  if (hasWaitingChanges) return { text: 'Change not in the file', tone: 'changed' };
  if (isOnOldPapers) return { text: 'Evidence changed', tone: 'changed' };
  const version = currentVersion(file);
  if (version?.deliveredAt) return { text: 'Delivered', tone: 'done' };
  if (version?.reviewedAt) return { text: 'Reviewed', tone: 'reviewed' };
  return file.role === 'material' ? undefined : { text: 'To review', tone: 'pending' };
}

import { isRecord } from '../../common/read-json.ts';
import type { FileRef, MaterialCategory } from '../../common/case.ts';
import { readStorage, readWindowStorage } from '../ui/page-storage.ts';
import type { CaseTab } from './workbench-modules.ts';

/** How the files of one tab are listed. An absent or empty filter lets everything pass. */
export interface CollectionSettings {
  readonly listScroll: number;
  readonly resultsGroup?: 'document' | 'workpaper';
  readonly group?: 'folder' | 'batch';
  readonly folder?: string;
  readonly search?: string;
  readonly format?: string;
  readonly source?: string;
  readonly batch?: string;
  readonly category?: MaterialCategory;
  readonly status?: 'pending' | 'reviewed' | 'delivered' | '';
  /** Year-month-day, as a date field gives it. */
  readonly since?: string;
  /** The file whose version history is shown. */
  readonly historyFile?: string;
}

/** How the lawyer last looked at a case. */
export interface CaseView extends CollectionSettings {
  /** Of the tabs that were left. */
  readonly collections?: Readonly<Partial<Record<CaseTab, CollectionSettings>>>;
  /** What an older layout with one reader had open, by version; read once, when there is no layout yet. */
  readonly positions: Readonly<Record<string, number>>;
  readonly pages?: Readonly<Record<string, number>>;
  readonly selected?: Pick<FileRef, 'fileId'> & Partial<FileRef>;
}

export const initialView: CaseView = { listScroll: 0, positions: {} };

/** The stored view and tab, of this window if it has shown the case before. What can't be read counts as never stored; unknown fields are kept. */
export function readView(key: string, graphAvailable: boolean): { tab: CaseTab; view: CaseView } {
  const fallback = graphAvailable ? 'graph' : 'materials';
  try {
    const value: unknown = JSON.parse(readWindowStorage(key) ?? readStorage(key) ?? '{}');
    const { tab, ...stored } = isRecord(value) ? value : {};
    const positions = isRecord(stored['positions']) ? stored['positions'] : {};
    return {
      tab: tab === 'materials' || tab === 'results' || tab === 'graph' ? tab : fallback,
      view: { ...initialView, ...stored, positions } as CaseView,
    };
  } catch {
    return { tab: fallback, view: initialView };
  }
}

/** The view after a step from one tab to another, whose own settings come back. The same tab keeps its filters. */
export function viewOfTab(view: CaseView, from: CaseTab, to: CaseTab, hasDocuments: boolean): CaseView {
  const { selected: _selected, ...kept } = view;
  if (from === to) return kept;
  const { collections, positions, pages, ...settings } = kept;
  const left = { ...collections, [from]: settings };
  const next = left[to] ?? { listScroll: 0 };
  return {
    ...next,
    positions,
    ...(pages && { pages }),
    collections: left,
    resultsGroup: next.resultsGroup ?? (to === 'results' && !hasDocuments ? 'workpaper' : 'document'),
  };
}

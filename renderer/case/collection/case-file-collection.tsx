/*
 * Shows the files of one tab of a case and turns what is done with them into calls to its owner.
 * The files are narrowed in two steps, first to those of the tab and then by the filters, and the
 * result goes to `RowsInView` row by row. Settings and ticks belong to the owner, who gets changes
 * through `onView` and `onSelected` and passes the new values back in; the only state declared
 * here is the request for a row's menu. Ticked files leave as a prompt that names the current
 * version of each.
 */
import { useMemo, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import type { Matter, OpenFileRef } from '../../../common/case.ts';
import type { Changes } from '../../../common/changed.ts';
import type { CaseTab } from '../workbench-modules.ts';
import { caseContextBlock } from '../../../common/case-context.ts';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { FileIcon } from '../../ui/icons.tsx';
import { useOneTabStop } from '../../ui/one-tab-stop.ts';
import { RowsInView } from '../../ui/rows-in-view.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { CaseView } from '../case-view.ts';
import { filesOfTab, filesOnOldPapers, filesWithWaitingChanges, matchingFiles } from './case-files.ts';
import { CollectionFilters } from './collection-filters.tsx';
import { FILE_ROW_HEIGHT, FileRow } from './file-row.tsx';
import { MaterialCategories } from './material-categories.tsx';
import { useKeptScroll } from './use-kept-scroll.ts';

/** All functions stay the same for the life of the panel, so that rows can be `memo`. */
export interface CaseFileCollectionProps {
  matter: Matter;
  tab: CaseTab;
  view: CaseView;
  /** The changed settings alone; undefined drops one. */
  onView: (changes: Changes<CaseView>) => void;
  /** File ids in the order in which they were ticked. */
  selected: readonly string[];
  /**
   * Takes an update and not a finished list, so a tick builds on the ids as they are then, not as
   * they were when the row was rendered.
   */
  onSelected: (update: (selected: readonly string[]) => readonly string[]) => void;
  /** An action of the panel runs. */
  busy: boolean;
  onOpen: (ref: OpenFileRef) => void;
  /** Files, or one folder. */
  onImport: (folder: boolean) => void;
  /**
   * Gets no files, since the owner holds `selected` already.
   */
  onHandoff: () => void;
  /**
   * The text is complete: a translated instruction, with the ticked files packed behind it when
   * the prompt is about them.
   */
  onPrompt: (text: string) => void;
  onError: (message: string) => void;
  /** Version history and workpapers, which stand under the list. */
  children?: ReactNode;
}

/** The files of a case, as the lawyer looks for them and hands them to the conversation. */
export function CaseFileCollection(props: CaseFileCollectionProps) {
  const { matter, tab, view, onView, selected, onSelected, onOpen, onPrompt, onError } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  const { resultsGroup } = view;
  // Depends on the one setting that it needs, so a scroll or a new filter leaves this list as it
  // is. `listed` depends on the whole view and is worked out again with each change of it.
  const files = useMemo(() => filesOfTab(matter.files, tab, resultsGroup), [matter.files, tab, resultsGroup]);
  // Holds the file objects themselves, not their ids: `has` finds a file only if it is the very
  // object out of this matter, so a copied file would lose its mark.
  const onOldPapers = useMemo(() => filesOnOldPapers(matter), [matter]);
  const withWaitingChanges = useMemo(() => filesWithWaitingChanges(matter), [matter]);
  // Rows look their record up by the id of the file's current version. A version without a record
  // gives undefined, and the row then gets neither a reading state nor a problem.
  const documents = useMemo(() => new Map(matter.documents.map((one) => [one.id, one])), [matter.documents]);
  const listed = useMemo(() => matchingFiles(files, tab, view), [files, tab, view]);
  const chosen = useMemo(() => new Set(selected), [selected]);
  // A count of 0 asks for nothing. The first right click on file-1 gives file-1 and 1, another one
  // there gives 2, so the row can tell a new request from the one it has answered.
  const [menu, setMenu] = useState({ fileId: '', count: 0 });
  const list = useRef<HTMLDivElement>(null);
  useOneTabStop(list, '.file-row');
  // The last argument tells the lists apart, as the same element serves them all: going from
  // documents to workpapers changes its end from `results:document` to `results:workpaper`.
  // Filters aren't part of it, so a search stays within the same list.
  const noteScroll = useKeptScroll(list, view.listScroll, `${matter.id}:${tab}:${resultsGroup}`);

  // The id is taken out before it is added, so none stands there twice. With a and b ticked,
  // ticking a again gives b, a; unticking it gives b alone.
  const check = useStableCallback((fileId: string, checked: boolean) =>
    onSelected((before) => [...before.filter((id) => id !== fileId), ...(checked ? [fileId] : [])]),
  );
  // Pressed again it makes room for what else stands there; below the documents there is always one.
  const isAlwaysShown = tab === 'results' && resultsGroup !== 'workpaper';
  // With the history of a file open among the materials, pressing its button again sends undefined
  // and drops the setting. Among the documents the same id is sent once more, and the history
  // stays.
  const showHistory = useStableCallback((fileId: string) =>
    onView({ historyFile: fileId === view.historyFile && !isAlwaysShown ? undefined : fileId }),
  );
  const chooseCategory = useStableCallback((category: CaseView['category']) => onView({ category }));
  const reportFailure = useStableCallback((failure: unknown) => onError(failureMessage(failure)));

  const openMenu = (event: MouseEvent) => {
    // The click may land on anything inside a row, so the row is sought upwards from there.
    // Outside a row the handler returns before `preventDefault`, and the browser's own menu still
    // comes.
    const row = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-file]') : null;
    if (!row) return;
    event.preventDefault();
    setMenu(({ count }) => ({ fileId: row.dataset['file'] ?? '', count: count + 1 }));
  };

  // Goes through the files of the case and not through the ticked ids, so the order is that of the
  // case and an id whose file is gone drops out. The version is the one current when the button is
  // pressed, not when the file was ticked.
  const promptWithFiles = (instruction: string) => {
    // What is ticked may stand in the other list.
    const context = (matter.files ?? [])
      .filter(({ id }) => chosen.has(id))
      .map(({ id, currentVersionId, name }) => ({ fileId: id, versionId: currentVersionId, name }));
    onPrompt(t(instruction) + caseContextBlock({ files: context }));
  };

  // When nothing is listed the list is hidden and not removed, so `list` keeps its element for the
  // hooks above. The text in its place offers to clear the filters if the tab has files at all,
  // and otherwise says how files get here; among the workpapers it is left out.
  return (
    <div className="collection">
      <CollectionFilters
        tab={tab}
        files={files}
        unread={matter.documents.filter(({ status }) => status === 'processing').length}
        view={view}
        busy={props.busy}
        onView={onView}
        onImport={props.onImport}
        onOrganize={() =>
          onPrompt(
            l(
              '请整理当前项目的材料：按内容分类，合理调整文件名与目录，使用案件整理工具记录操作并保留版本和引用。',
              'Organize the materials in this project by content. Use the case organization tool to rename and move files while preserving versions and citations.',
            ),
          )
        }
      />
      <div className="collection-body">
        {tab === 'materials' && (
          <MaterialCategories files={files} chosen={view.category} onChoose={chooseCategory} onOpen={onOpen} />
        )}
        <div className="collection-main">
          <div
            ref={list}
            className="files"
            hidden={listed.length === 0}
            onContextMenu={openMenu}
            onScrollEnd={({ currentTarget: { scrollTop } }) => {
              // Comes before `onView`, so the hook knows the place by the time the same number
              // returns as `view.listScroll`. Waiting for the end of a scroll spares a new view,
              // and a new filtering of the files, at each step.
              noteScroll(scrollTop);
              onView({ listScroll: scrollTop });
            }}
          >
            <RowsInView scroller=".files" count={listed.length} rowHeight={FILE_ROW_HEIGHT}>
              {(index) => {
                // `RowsInView` is given the length of `listed` as its count, so the index is taken
                // to lie within it.
                const file = listed[index]!;
                const document = documents.get(file.currentVersionId);
                // Only the row that was asked for gets the menu count and the others get 0, so a
                // right click changes this prop for two rows at most and the rest can stay as they
                // are.
                return (
                  <FileRow
                    key={file.id}
                    matterId={matter.id}
                    file={file}
                    reading={document?.status}
                    isOnOldPapers={onOldPapers.has(file)}
                    hasWaitingChanges={withWaitingChanges.has(file)}
                    problem={document?.error}
                    checked={chosen.has(file.id)}
                    hasHistory={view.historyFile === file.id}
                    menuRequest={menu.fileId === file.id ? menu.count : 0}
                    onCheck={check}
                    onOpen={onOpen}
                    onHistory={showHistory}
                    onError={reportFailure}
                  />
                );
              }}
            </RowsInView>
          </div>
          {listed.length === 0 && !(tab === 'results' && resultsGroup === 'workpaper') && (
            <div className="empty">
              <FileIcon />
              {files.length > 0 ? (
                <>
                  <p>{l('没有符合条件的文件。', 'No files match.')}</p>
                  <button type="button" className="button" onClick={() => onView(noFilters)}>
                    {l('清除筛选', 'Clear filters')}
                  </button>
                </>
              ) : (
                <p>
                  {t(
                    tab === 'materials'
                      ? 'Add case materials to begin reviewing and organizing.'
                      : 'Documents created in conversation appear here.',
                  )}
                </p>
              )}
            </div>
          )}
          {props.children}
        </div>
      </div>
      {selected.length > 0 && (
        <div className="selection-bar">
          <span>
            {selected.length} {t('selected')}
          </span>
          <button
            type="button"
            className="button is-small"
            onClick={() => promptWithFiles('Analyze selected materials with source citations.')}
          >
            {t('Analyze')}
          </button>
          <button
            type="button"
            className="button is-small"
            onClick={() => promptWithFiles('Draft a document using the selected materials.')}
          >
            {t('Draft')}
          </button>
          <button type="button" className="button is-small" disabled={props.busy} onClick={props.onHandoff}>
            {t('Handoff')}
          </button>
        </div>
      )}
    </div>
  );
}

/**
 * Each filter has to be named, because changes are laid over the view and a key left out would
 * keep its value. The grouping, the scroll place and the open history aren't filters and stay.
 */
const noFilters = {
  search: undefined,
  category: undefined,
  format: undefined,
  source: undefined,
  batch: undefined,
  status: undefined,
  since: undefined,
  folder: undefined,
};

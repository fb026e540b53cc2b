/*
 * Draws two rows of controls that narrow and group a list of files, and hands each edit up to the
 * caller. The settings live with the caller: a control shows what `view` holds, calls `onView`
 * with the fields it alters, and shows the new value once that comes back as a prop. Options such
 * as types, sources and batches are read from the files themselves. `Choice` is the select that
 * the filters share, and `AddMenu` holds its own open state and passes the kind of import on.
 */
import { useRef, useState } from 'react';
import type { Changes } from '../../../common/changed.ts';
import type { CaseFile } from '../../../common/case.ts';
import type { CaseTab } from '../workbench-modules.ts';
import { Dropdown } from '../../ui/dropdown-menu.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { useDismiss } from '../../ui/use-dismiss.ts';
import type { CollectionSettings } from '../case-view.ts';
import { SinceField } from './since-field.tsx';
import { groupOf, nameless, typeOf, valuesOf } from './case-files.ts';

interface CollectionFiltersProps {
  /**
   * 'materials' brings the filters for source and batch and the button for organizing; another tab
   * gets status and date instead, and 'results' also the switch between documents and workpapers.
   */
  tab: CaseTab;
  /** All files of the tab. */
  files: readonly CaseFile[];
  /** How many files of the case are still being read. */
  unread: number;
  /**
   * Fields may be unset. The controls then fall back to grouping by folder and to the list of
   * documents.
   */
  view: CollectionSettings;
  /**
   * Disables the entries of the add menu. The filters stay usable meanwhile.
   */
  busy: boolean;
  /**
   * Gets the altered fields alone. A field that is there but undefined takes that filter away, so
   * the receiver must not skip it.
   */
  onView: (changes: Changes<CollectionSettings>) => void;
  /**
   * True asks for a whole folder, false for materials.
   */
  onImport: (folder: boolean) => void;
  onOrganize: () => void;
}

/** The two lines above the files: what is sought, and what may pass. */
export function CollectionFilters(props: CollectionFiltersProps) {
  const { tab, files, unread, view, onView } = props;
  const { t } = useI18n();
  const { zh, l } = useLabels();
  // Taken from all files of the tab, not from those that pass the filters, so the list of folders
  // does not shrink during a search. With one group there is nothing to choose, and the select is
  // left out.
  const groups = valuesOf(files, (file) => groupOf(file, view.group)).toSorted();
  const results = view.resultsGroup ?? 'document';

  // Another grouping also clears `folder`, because a folder's name chooses nothing sensible among
  // batches, nor a batch's among folders.
  return (
    <>
      <div className="collection-tools">
        <input
          type="search"
          className="field"
          aria-label={l('搜索文件', 'Search files')}
          placeholder={l('搜索文件…', 'Search files…')}
          value={view.search ?? ''}
          onChange={(event) => onView({ search: event.target.value })}
        />
        <select
          className="field"
          aria-label={t('Group files')}
          value={view.group ?? 'folder'}
          onChange={(event) =>
            onView({ group: event.target.value === 'batch' ? 'batch' : 'folder', folder: undefined })
          }
        >
          <option value="folder">{t('Folders')}</option>
          <option value="batch">{t('Received batches')}</option>
        </select>
        {unread > 0 && (
          <span className="status">
            <span className="ring" />
            {zh ? `正在读取 ${unread} 份文件` : `Reading ${unread} ${unread === 1 ? 'file' : 'files'}`}
          </span>
        )}
        <AddMenu busy={props.busy} onImport={props.onImport} />
      </div>
      <div className="collection-tools">
        <Choice
          label={l('文件类型', 'File type')}
          all={l('全部类型', 'All types')}
          values={valuesOf(files, typeOf).toSorted()}
          value={view.format}
          onChange={(format) => onView({ format })}
        />
        {tab === 'materials' ? (
          <>
            <Choice
              label={t('Provided by')}
              all={l('全部来源', 'All sources')}
              values={valuesOf(files, (file) => file.source)}
              value={view.source}
              onChange={(source) => onView({ source })}
            />
            <Choice
              label={t('Received batch')}
              all={l('全部批次', 'All batches')}
              values={valuesOf(files, (file) => file.batch)}
              value={view.batch}
              onChange={(batch) => onView({ batch })}
            />
          </>
        ) : (
          <>
            <Choice
              label={l('成果状态', 'Result status')}
              all={l('全部状态', 'All states')}
              values={['pending', 'reviewed', 'delivered'] as const}
              nameOf={(status) => t({ pending: 'To review', reviewed: 'Reviewed', delivered: 'Delivered' }[status])}
              value={view.status || undefined}
              onChange={(status) => onView({ status })}
            />
            <SinceField
              label={l('更新起始日期', 'Updated since')}
              value={view.since ?? ''}
              onChange={(since) => onView({ since: since || undefined })}
            />
          </>
        )}
        {groups.length > 1 && (
          <Choice
            label={t('Choose folder')}
            all={t('All files')}
            values={groups}
            nameOf={(group) => (group === nameless[view.group ?? 'folder'] ? t(group) : group)}
            value={view.folder}
            onChange={(folder) => onView({ folder })}
          />
        )}
        {tab === 'materials' && (
          <button type="button" className="button is-quiet is-small" onClick={props.onOrganize}>
            {l('交给 Agent 整理', 'Organize with Agent')}
          </button>
        )}
        {tab === 'results' && (
          <div className="segments is-small" role="group" aria-label={t('Results')}>
            {(['document', 'workpaper'] as const).map((group) => (
              <button
                key={group}
                type="button"
                aria-pressed={results === group}
                onClick={() => {
                  // The history that was asked for belongs to the other list.
                  onView({ resultsGroup: group, historyFile: undefined });
                }}
              >
                {t(group === 'document' ? 'Documents' : 'Workpapers')}
              </button>
            ))}
          </div>
        )}
      </div>
    </>
  );
}

interface ChoiceProps<Value extends string> {
  label: string;
  /** What the first option says, which chooses nothing. */
  all: string;
  /**
   * Each value serves as key and as option value, so they must be distinct.
   */
  values: readonly Value[];
  /**
   * Without it the value itself is shown.
   */
  nameOf?: (value: Value) => string;
  value: Value | undefined;
  onChange: (value: Value | undefined) => void;
}

/**
 * The DOM gives back a plain string, so the handler looks it up in `shown` to get a typed value;
 * the first option is not found there and becomes undefined. Example: with values pdf and docx and
 * a stored txt, three options are shown, and once another is chosen txt is gone from the list.
 */
function Choice<Value extends string>({ label, all, values, nameOf, value, onChange }: ChoiceProps<Value>) {
  // A stored choice that no file has any more must stay to be seen and taken back.
  const shown = value === undefined || value === '' || values.includes(value) ? values : [...values, value];
  return (
    <select
      className="field is-quiet"
      aria-label={label}
      value={value ?? ''}
      onChange={(event) => onChange(shown.find((one) => one === event.target.value))}
    >
      <option value="">{all}</option>
      {shown.map((one) => (
        <option key={one} value={one}>
          {nameOf ? nameOf(one) : one}
        </option>
      ))}
    </select>
  );
}

function AddMenu({ busy, onImport }: { busy: boolean; onImport: (folder: boolean) => void }) {
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const place = useRef<HTMLSpanElement>(null);
  const close = () => setOpen(false);
  useDismiss([place], close);
  // A plain function, not a component: it reads `busy` and `onImport` from around it. The label is
  // a translation key and is translated here.
  const entry = (label: string, folder: boolean) => (
    <button
      type="button"
      role="menuitem"
      className="menu-row"
      disabled={busy}
      onClick={() => {
        // Closed first, so the menu does not stay open over whatever the import brings up.
        close();
        onImport(folder);
      }}
    >
      {t(label)}
    </button>
  );
  return (
    <Dropdown
      ref={place}
      open={open}
      label={t('Add')}
      onClose={close}
      button={{ className: 'button', onClick: () => setOpen(!open), children: `${t('Add')} ＋` }}
    >
      {entry('Import materials', false)}
      {entry('Import folder', true)}
    </Dropdown>
  );
}

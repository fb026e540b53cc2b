import { memo, useId } from 'react';
import { currentVersion, type CaseFile, type DocumentRecord, type OpenFileRef } from '../../../common/case.ts';
import { FileActions } from '../../ui/file-actions.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { FileIcon } from '../../ui/icons.tsx';
import { folderOf, stateOf } from './case-files.ts';
import { formatTime } from './dates.ts';

/** As the style sheet has it. */
export const FILE_ROW_HEIGHT = 48;

interface FileRowProps {
  matterId: string;
  file: CaseFile;
  reading: DocumentRecord['status'] | undefined;
  /** It cites a paper that has been replaced. */
  isOnOldPapers: boolean;
  /** It lacks a change that was kept beside it. */
  hasWaitingChanges: boolean;
  /** Why the file could not be read. */
  problem: string | undefined;
  checked: boolean;
  /** Its history is asked for, and shown below the list. */
  hasHistory: boolean;
  /** Rises with each right click on this row. */
  menuRequest: number;
  onCheck: (fileId: string, checked: boolean) => void;
  onOpen: (ref: OpenFileRef) => void;
  onHistory: (fileId: string) => void;
  onError: (failure: unknown) => void;
}

/** One file of the list. Drawn again only when something about this very file is different. */
export const FileRow = memo(function FileRow(props: FileRowProps) {
  const { file, matterId, onOpen } = props;
  const { language, t } = useI18n();
  const { l } = useLabels();
  const stateId = useId();
  const state = stateOf(file, props.reading, props);
  const version = currentVersion(file);
  const ref = { fileId: file.id, versionId: file.currentVersionId };
  const origin = file.source || (file.role === 'workpaper' ? t('Workpaper') : folderOf(file));
  const day = version && formatTime(version.createdAt, language, 'day');
  const place = `${t('Version')} ${version ? file.versions.indexOf(version) + 1 : 1}`;

  return (
    <div className={props.checked ? 'file-row is-active' : 'file-row'} data-file={file.id}>
      <label>
        <input
          type="checkbox"
          aria-label={t('Select {file}', { file: file.name })}
          checked={props.checked}
          onChange={(event) => props.onCheck(file.id, event.target.checked)}
        />
      </label>
      <button type="button" aria-describedby={state && stateId} onClick={() => onOpen(ref)}>
        <FileIcon />
        <span className="one-line">{file.name}</span>
        <small className="one-line">{[origin, day, place].filter(Boolean).join(' · ')}</small>
      </button>
      <span className="file-row-buttons">
        <button
          type="button"
          className="button is-quiet is-small"
          // Begins as the button does, for those who speak to their machine.
          aria-label={l('版本历史：', 'Versions · Version history: ') + file.name}
          aria-pressed={props.hasHistory}
          onClick={() => props.onHistory(file.id)}
        >
          {l('版本', 'Versions')}
        </button>
        <FileActions
          resolveFile={() => ({ id: matterId, ref })}
          contextMenuRequest={props.menuRequest}
          onError={props.onError}
        />
      </span>
      {state && (
        <span className="status" id={stateId} title={props.problem && t(props.problem)}>
          <span className={`dot tone-${state.tone}`} />
          {t(state.text)}
        </span>
      )}
    </div>
  );
});

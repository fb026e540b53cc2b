/*
 * Flattens the change results of several folders into one list of rows and draws it with a heading
 * for each folder, a problem or its files. Rows are rebuilt only when the folders or the results
 * change, and each kind is then drawn in its own way. A folder that isUntrusted takes the place of
 * the whole list until it is trusted. The component keeps no state of its own: what is selected,
 * shown or reviewed comes in as props, and presses go out through callbacks.
 */
import { useMemo } from 'react';
import type { ChangedFileEntry, ChangedFilesResult } from '../../common/services.ts';
import {
  contextLabel,
  formatPathForDisplay,
  isUntrusted,
  reviewedFileKey,
  toWorkbenchChangedFile,
  type FileWorkbenchContext,
  type WorkbenchChangedFile,
} from '../ui/changed-files.ts';
import { useI18n } from '../ui/i18n.tsx';
import { TrustMeaning } from '../ui/trust-meaning.tsx';
import { WindowedRows } from '../ui/windowed-rows.tsx';
import type { ViewedFile } from './file-viewer.tsx';

/**
 * The id becomes the React key, so it must be unique in the whole list; the prefixes keep the
 * heading and the problem of one folder apart.
 */
type Row =
  | { kind: 'scope'; id: string; label: string; note: string }
  | { kind: 'problem'; id: string; message: string; isFault: boolean }
  | { kind: 'file'; id: string; file: WorkbenchChangedFile };

interface ChangedFileListProps {
  contexts: readonly FileWorkbenchContext[];
  /**
   * Keyed by workspace id. A folder without an entry counts as still loading, which differs from
   * an entry with no files.
   */
  changes: ReadonlyMap<string, ChangedFilesResult>;
  /** The path that is selected, wherever it was selected. */
  selectedPath: string | undefined;
  /** The file whose diff is shown. */
  shownDiff: ViewedFile | undefined;
  /**
   * Holds keys made by reviewedFileKey, not bare paths, so equal paths in two folders are marked
   * separately.
   */
  reviewed: ReadonlySet<string>;
  onSelect: (file: WorkbenchChangedFile) => void;
  /** The user trusts the folder, or the project whose copy it is. */
  onTrust: (workspaceId: string) => void;
  onReview: (key: string) => void;
  onStage: (file: WorkbenchChangedFile) => void;
  onOpen: (file: ViewedFile) => void;
  onReveal: (file: ViewedFile) => void;
}

/** The changed files of all folders, folder by folder. */
export function ChangedFileList({ contexts, changes, selectedPath, onTrust, ...row }: ChangedFileListProps) {
  const { t } = useI18n();
  const rows = useMemo(
    () => contexts.flatMap((context) => rowsOf(context, changes.get(context.workspace.id), contexts.length > 1)),
    [contexts, changes],
  );
  // Only the path is compared, so where two folders have changed the same path the first row wins.
  // Without a match the index is -1.
  const selected = useMemo(
    () => rows.findIndex((one) => one.kind === 'file' && one.file.path === selectedPath),
    [rows, selectedPath],
  );

  // One folder is asked about at a time; the next untrusted one gets its turn once this one no
  // longer counts as untrusted.
  const untrusted = contexts.find(({ workspace }) => isUntrusted(changes.get(workspace.id)));
  if (untrusted)
    return (
      <div className="change-trust">
        <p>
          {t('The Git records of a folder can start programs on this computer. Trust the folder if they are your own.')}
        </p>
        <p className="hint">
          <TrustMeaning />
        </p>
        <button type="button" className="button is-small" onClick={() => onTrust(untrusted.workspace.id)}>
          {t('Trust this folder')}
        </button>
      </div>
    );
  if (rows.length === 0) {
    // An unavailable folder has a problem row, so here each folder is either unread or without
    // changes. One unread folder is enough to say that changes are loading.
    const isPending = contexts.some(({ workspace }) => !changes.has(workspace.id));
    return <p className="empty">{t(isPending ? 'Loading changes...' : 'No changes')}</p>;
  }
  const drawn = (one: Row) => {
    if (one.kind === 'file') return <ChangedFileRow key={one.id} file={one.file} {...row} />;
    return one.kind === 'scope' ? (
      <p key={one.id} className="change-scope">
        <strong className="one-line">{t(one.label)}</strong>
        <span>{t(one.note)}</span>
      </p>
    ) : (
      <p
        key={one.id}
        className={one.isFault ? 'change-problem error-text' : 'change-problem'}
        role="status"
        title={t(one.message)}
      >
        {t(one.message)}
      </p>
    );
  };
  // Without files there is room for the whole sentence, which also says where else to look.
  if (rows.every(({ kind }) => kind !== 'file')) return <div className="change-notes">{rows.map(drawn)}</div>;
  return (
    <WindowedRows rowSelector=".change-row" count={rows.length} shown={selected}>
      {(index) => drawn(rows[index]!)}
    </WindowedRows>
  );
}

/**
 * An unread folder and one without changes give no rows at all, not even a heading. A failed one
 * gives its heading and the message.
 */
function rowsOf(context: FileWorkbenchContext, result: ChangedFilesResult | undefined, hasHeading: boolean): Row[] {
  const { id } = context.workspace;
  if (!result || (result.state === 'available' && result.files.length === 0)) return [];
  const note = result.state === 'available' ? String(result.files.length) : 'Unavailable';
  return [
    ...(hasHeading ? [{ kind: 'scope', id: `scope ${id}`, label: contextLabel(context), note } as const] : []),
    ...(result.state === 'unavailable'
      ? [
          {
            kind: 'problem',
            id: `problem ${id}`,
            message: result.error.message,
            isFault: result.error.code !== 'git-status-failed',
          } as const,
        ]
      : result.files.map((entry) => {
          const file = toWorkbenchChangedFile(context, entry);
          // The same key that ChangedFileRow looks up among the reviewed marks.
          return { kind: 'file', id: reviewedFileKey(id, file.path), file } as const;
        })),
  ];
}

/**
 * The Record type makes a new status a type error until it has a tone here.
 */
const tones: Readonly<Record<ChangedFileEntry['status'], string>> = {
  modified: 'tone-changed',
  renamed: 'tone-changed',
  added: 'tone-reviewed',
  copied: 'tone-reviewed',
  deleted: 'tone-blocked',
  untracked: 'tone-planned',
};

/**
 * A double click anywhere in the row bubbles up and opens the file. The checkbox and the stage
 * button stop that event, so quick presses on them open nothing.
 */
function ChangedFileRow({
  file,
  ...props
}: { file: WorkbenchChangedFile } & Omit<ChangedFileListProps, 'contexts' | 'changes' | 'selectedPath' | 'onTrust'>) {
  const { t } = useI18n();
  const { workspaceId, path, status, branchName, staged } = file;
  const { shownDiff, reviewed, onSelect, onReview, onStage, onOpen, onReveal } = props;
  const key = reviewedFileKey(workspaceId, path);
  const isReviewed = reviewed.has(key);
  // Folder and path must both match, since two folders can hold the same path.
  const isShown = shownDiff?.workspaceId === workspaceId && shownDiff.path === path;
  return (
    <div
      className={isReviewed ? 'change-row is-reviewed' : 'change-row'}
      aria-current={isShown || undefined}
      title={t('Double-click to open · Right-click to show in Finder')}
      onDoubleClick={() => onOpen(file)}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from opening.
        event.preventDefault();
        onReveal(file);
      }}
    >
      {/* The second half of a double click chooses nothing. */}
      <button type="button" className="change-name" onClick={({ detail }) => detail < 2 && onSelect(file)}>
        <span className={`dot ${tones[status]}`} />
        <span className="one-line">{formatPathForDisplay(path)}</span>
        <small>{branchName ? `${t(status)} · ${branchName}` : t(status)}</small>
      </button>
      <button
        type="button"
        role="checkbox"
        className="change-check"
        aria-checked={isReviewed}
        aria-label={t('Mark {file} reviewed', { file: path })}
        onClick={() => onReview(key)}
        onDoubleClick={(event) => event.stopPropagation()}
      />
      <button
        type="button"
        className="button is-quiet is-small"
        disabled={staged}
        onClick={({ detail }) => detail < 2 && onStage(file)}
        onDoubleClick={(event) => event.stopPropagation()}
      >
        {t(staged ? 'Staged' : 'Stage')}
      </button>
    </div>
  );
}

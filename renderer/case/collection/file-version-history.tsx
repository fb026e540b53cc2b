/*
 * Lists the versions of one file or of a whole case, filters them, and lets an old one be opened,
 * compared or restored. The recorded history comes from `useFileHistory`, and versions kept beside
 * a file are added from the case itself. Restoring and undoing an organization take the same two
 * steps: the request fills `preview`, and confirming that preview applies it by its token. These
 * steps run through `act`, which admits one at a time and turns failures into the message shown
 * above the list.
 */
import { useRef, useState } from 'react';
import type { FileHistoryEntry, FileRef, Matter, RestorePreview } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { beginningOf, formatTime } from './dates.ts';
import { kindLabels, originLabels } from './history-labels.ts';
import { OrganizationTasks } from './organization-tasks.tsx';
import { RestorePreviewRegion } from './restore-preview.tsx';
import { SinceField } from './since-field.tsx';
import { useFileHistory } from './use-file-history.ts';

export interface FileVersionHistoryProps {
  matter: Matter;
  /** Without it the history of all files. */
  fileId?: string;
  onOpen: (ref: FileRef) => void;
  /** The older one first. */
  onCompare: (left: FileRef, right: FileRef) => void;
  /**
   * Gets the case as read again after a restore or undo was applied, also when some files were
   * held back by conflicts.
   */
  onMatter: (matter: Matter) => void;
}

/** Every version that a file ever had. An old one comes back as a new one, so nothing is lost by it. Made anew for each case and file. */
export function FileVersionHistory({ matter, fileId, onOpen, onCompare, onMatter }: FileVersionHistoryProps) {
  const { legal } = useRequests();
  const { language, t } = useI18n();
  const { zh, l } = useLabels();
  const { history, failure, reload } = useFileHistory(matter.id);
  // Kept here and not in the case's settings, so they begin unset whenever the component is made
  // anew.
  const [filters, setFilters] = useState({ origin: '', kind: '', since: '' });
  // Set while a restore or undo waits for confirmation. A later request replaces it.
  const [preview, setPreview] = useState<RestorePreview>();
  // Concerns the actions. It is shown in place of a failure to load the history when there are
  // both.
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  const [isBusy, setBusy] = useState(false);
  // Stands beside `isBusy` because state changes only with the next draw: two quick clicks would
  // both still see false, while the ref is changed at once.
  const isRunning = useRef(false);
  // Undefined for the history of all files, or when the case no longer has the file. The heading
  // is then a general one.
  const file = matter.files?.find(({ id }) => id === fileId);

  // A call made while another runs is dropped, not queued. Messages of the action before are
  // cleared first, so what is shown belongs to the latest one.
  const act = async (action: () => Promise<void>) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    setNotice('');
    try {
      await action();
    } catch (reason) {
      // What the action had not yet reached stays undone: if applying fails,
      // `setPreview(undefined)` is never run and the preview remains to be read.
      setError(t(failureMessage(reason)));
    } finally {
      // In finally, or one failure would block every later action.
      isRunning.current = false;
      setBusy(false);
    }
  };
  // Like `undo`, this only fetches a preview; nothing is applied before `confirm`.
  const restore = (ref: FileRef) => act(async () => setPreview(await legal.previewFileRestore(matter.id, ref)));
  const undo = (taskId: string) => act(async () => setPreview(await legal.previewOrganizationUndo(matter.id, taskId)));
  const confirm = ({ token }: RestorePreview, fileIds: readonly string[]) =>
    act(async () => {
      // Success can be partial, so completed files and conflicts are reported separately. With two
      // completed and one conflict, the notice says 'Completed 2 items' and the alert gives the
      // reason for the third.
      const { completedFileIds, conflicts } = await legal.applyFileRestore(matter.id, token, fileIds);
      // Read again, because the answer above names files but does not carry the changed case.
      onMatter(await legal.get(matter.id));
      setPreview(undefined);
      setNotice(
        zh
          ? `已完成 ${completedFileIds.length} 项`
          : `Completed ${completedFileIds.length} ${completedFileIds.length === 1 ? 'item' : 'items'}`,
      );
      setError(conflicts.map(({ message }) => t(message)).join('\n'));
      reload();
    });

  // Times are compared as text, which works because stored times and this one share the ISO form.
  // In UTC, 2026-03-05 becomes 2026-03-05T00:00:00.000Z, and an entry of 23:59:59 the evening
  // before sorts below it and is dropped.
  const since = beginningOf(filters.since);
  // Candidates are added before filtering and sorting, so they obey the filters and take their
  // place by time, newest first.
  const entries = (history ? withCandidates(history.entries, matter) : [])
    .filter(
      (entry) =>
        (!fileId || entry.fileId === fileId) &&
        (!filters.origin || entry.origin === filters.origin) &&
        (!filters.kind || entry.kind === filters.kind) &&
        entry.at >= since,
    )
    .toSorted((one, other) => Number(one.at < other.at) - Number(one.at > other.at));

  // The options come from the labels and not from the entries. An origin without a label is
  // therefore listed but can not be filtered for.
  const choice = (name: 'origin' | 'kind', label: string, all: string, labels: Readonly<Record<string, Label>>) => (
    <select
      className="field is-quiet"
      aria-label={label}
      value={filters[name]}
      onChange={({ target }) => setFilters({ ...filters, [name]: target.value })}
    >
      <option value="">{all}</option>
      {Object.entries(labels).map(([value, pair]) => (
        <option key={value} value={value}>
          {l(...pair)}
        </option>
      ))}
    </select>
  );

  // The token is the key of the preview region, so another preview starts with fresh state and
  // inherits no selection from the one before.
  return (
    <section className="history" aria-label={l('文件版本历史', 'File version history')}>
      <header className="history-header">
        <h2>{file ? (zh ? `${file.name} 的版本历史` : `History of ${file.name}`) : l('文件历史', 'File history')}</h2>
        {file?.relativePath && <small className="path one-line">{file.relativePath}</small>}
        <div className="history-filters">
          {choice('origin', l('版本来源', 'Version origin'), l('全部来源', 'All origins'), originLabels)}
          {choice('kind', l('变更类型', 'Change type'), l('全部变更', 'All changes'), kindLabels)}
          <SinceField
            label={l('版本起始日期', 'Versions since')}
            value={filters.since}
            onChange={(since) => setFilters({ ...filters, since })}
          />
        </div>
      </header>
      {(error || failure) && (
        <p className="error-text" role="alert">
          {error || t(failure ?? '')}
        </p>
      )}
      {notice && <p role="status">{notice}</p>}
      {history?.breaks && (
        <p className="banner">
          {zh
            ? `${history.breaks.map((at) => formatTime(at, language, 'moment')).join('、')} 发现此前的历史记录缺失，记录从那时重新开始。文件的各个版本没有丢失。`
            : `Earlier history was found missing on ${history.breaks.map((at) => formatTime(at, language, 'moment')).join(' and ')}, and the record began anew. No version of a file is lost.`}
        </p>
      )}
      {!history && !failure && !error && <p className="hint">{l('加载版本历史…', 'Loading version history…')}</p>}
      {history && entries.length === 0 && <p className="hint">{l('没有匹配的版本', 'No matching versions')}</p>}
      <div className="history-chain">
        {entries.map((entry) => (
          <HistoryEntry
            key={entry.id}
            entry={entry}
            matter={matter}
            isOfOneFile={fileId !== undefined}
            isBusy={isBusy}
            onOpen={onOpen}
            onCompare={onCompare}
            onRestore={restore}
          />
        ))}
      </div>
      <OrganizationTasks tasks={history?.tasks ?? []} isBusy={isBusy} onUndo={undo} />
      {preview && (
        <RestorePreviewRegion
          key={preview.token}
          preview={preview}
          matter={matter}
          isBusy={isBusy}
          onConfirm={(fileIds) => confirm(preview, fileIds)}
          onCancel={() => setPreview(undefined)}
        />
      )}
    </section>
  );
}

/**
 * Versions that were kept beside the file have no entry of their own, since the file never changed to them. Nobody noted
 * whose words they are.
 */
function withCandidates(entries: readonly FileHistoryEntry[], { files = [] }: Matter): FileHistoryEntry[] {
  // Versions that already have an entry, so that a candidate which was recorded after all is not
  // listed twice.
  const told = new Set(entries.map(({ versionId }) => versionId));
  // The version's id also serves as the entry's id. Being given the kind 'modified', candidates
  // are found under that change type.
  const candidates = files.flatMap(({ id: fileId, name, versions }) =>
    versions
      .filter(({ id, conflict }) => conflict && !told.has(id))
      .map(({ id, createdAt: at, origin }) => ({
        id,
        fileId,
        versionId: id,
        at,
        origin,
        kind: 'modified' as const,
        name,
      })),
  );
  return [...entries, ...candidates];
}

/**
 * Spread into `l`, so the order must be that of its arguments.
 */
type Label = readonly [chinese: string, english: string];

interface HistoryEntryProps extends Pick<FileVersionHistoryProps, 'matter' | 'onOpen' | 'onCompare'> {
  entry: FileHistoryEntry;
  /**
   * The title then gives the number of the version, such as v2, instead of the file's name.
   */
  isOfOneFile: boolean;
  isBusy: boolean;
  onRestore: (ref: FileRef) => void;
}

/**
 * An entry may outlive its file or version in the case. It is still listed then, but preview is
 * disabled and neither comparing nor restoring is offered.
 */
function HistoryEntry({ entry, matter, isOfOneFile, isBusy, onOpen, onCompare, onRestore }: HistoryEntryProps) {
  const { language, t } = useI18n();
  const { l } = useLabels();
  const { fileId, versionId, origin, kind } = entry;
  const file = matter.files?.find(({ id }) => id === fileId);
  // Is -1 when the file or version is not found, which leaves `version` undefined. The search for
  // a predecessor raises it to 0, since slicing up to -1 would return all versions but the last.
  const place = file?.versions.findIndex(({ id }) => id === versionId) ?? -1;
  const version = file?.versions[place];
  // What the file held before, not what was only kept beside it.
  const before = file?.versions.slice(0, Math.max(place, 0)).findLast(({ conflict }) => !conflict);
  // Candidates count in the numbering though they are skipped in comparison: with a first version,
  // a candidate and a second, the last is v3 and is compared with v1.
  const ofOneFile = version && `v${place + 1}`;
  // A kind without a label is shown as it is stored.
  const title = [isOfOneFile ? ofOneFile : entry.name, kindLabels[kind] ? l(...kindLabels[kind]) : kind];
  const ref = { fileId, versionId };

  return (
    <div className="history-entry">
      <div>
        {title.filter(Boolean).join(' · ')}
        <small>
          {[formatTime(entry.at, language, 'moment'), originLabels[origin] ? l(...originLabels[origin]) : origin]
            .filter(Boolean)
            .join(' · ')}
          {version && file?.currentVersionId === versionId && (
            <span className="badge">{l('当前版本', 'Current version')}</span>
          )}
          {version?.conflict && <span className="badge">{t('Conflict candidate')}</span>}
          {version?.reviewedAt && <span className="badge tone-reviewed">{l('已复核', 'Reviewed')}</span>}
          {version?.deliveredAt && <span className="badge tone-done">{t('Delivered')}</span>}
        </small>
        {kind === 'moved' && (
          <small className="path">
            {entry.fromPath} → {entry.path}
          </small>
        )}
      </div>
      <div>
        <button type="button" className="button is-quiet is-small" disabled={!version} onClick={() => onOpen(ref)}>
          {l('打开预览', 'Open preview')}
        </button>
        {before && (
          <button
            type="button"
            className="button is-quiet is-small"
            onClick={() => onCompare({ fileId, versionId: before.id }, ref)}
          >
            {l('与上一版比较', 'Compare with previous')}
          </button>
        )}
        {version && (
          <button type="button" className="button is-quiet is-small" disabled={isBusy} onClick={() => onRestore(ref)}>
            {l('恢复为新版本', 'Restore as new version')}
          </button>
        )}
      </div>
    </div>
  );
}

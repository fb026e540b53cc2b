/*
 * Lets the user tick files of a case, pick a version for each, and save them as a package through
 * exportHandoff. HandoffDialog owns the choice, a Map from file id to version id whose insertion
 * order is the order of the package. An undefined version id means the file was ticked without
 * pinning a version. Rows get their state as props and report back through one stable callback,
 * which replaces the Map. Saving turns the Map into refs, and the dialog closes only when the
 * export returns something truthy.
 */
import { memo, useMemo, useState } from 'react';
import type { CaseFile, FileVersion, Matter } from '../../../common/case.ts';
import { replacedSources } from '../../../common/paper-sources.ts';
import { withoutSpareCopies } from '../../../common/spare-copies.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { RowsInView } from '../../ui/rows-in-view.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';

export interface HandoffDialogProps {
  matter: Matter;
  /** The files chosen when it opened. */
  initial: readonly string[];
  onClose: () => void;
  onSaved: () => void;
}

/** As the style sheet has it. */
const HANDOFF_ROW_HEIGHT = 32;

/** Chooses exact versions and saves them as one package, numbered in the order in which they were ticked. */
export function HandoffDialog({ matter, initial, onClose, onSaved }: HandoffDialogProps) {
  // The export goes through this request object, so a test can replace exportHandoff and see what
  // was asked.
  const { legal } = useRequests();
  const { t } = useI18n();
  // What was chosen comes first: in a case of hundreds of files nobody would find it.
  const [chosenFirst] = useState(initial);
  // Ids that match no file left after withoutSpareCopies drop out, since flatMap flattens the
  // empty array. With ['file-1', 'unknown', 'file-0'] the rows begin with file-1 and file-0, and
  // the other files follow in the order of the case. Ticking later doesn't move rows, because
  // chosenFirst keeps its first value.
  const files = useMemo(() => {
    const all = withoutSpareCopies(matter.files ?? []);
    const chosen = chosenFirst.flatMap((id) => all.find((file) => file.id === id) ?? []);
    return [...chosen, ...all.filter(({ id }) => !chosenFirst.includes(id))];
  }, [matter.files, chosenFirst]);
  // In the order of the package. Without a version of the lawyer's choice a file goes as it stands when it is saved.
  const [choice, setChoice] = useState<ReadonlyMap<string, string | undefined>>(
    () => new Map(files.filter(({ id }) => initial.includes(id)).map(({ id }) => [id, undefined])),
  );
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');

  // Works on the latest state, so quick clicks in a row don't overwrite each other. The function
  // has to stay the same between renders, or memo on the rows would save nothing.
  const choose = useStableCallback((fileId: string, isChosen: boolean, versionId?: string) =>
    setChoice((before) => {
      // React compares state by identity, so changing the old Map in place would draw nothing.
      const next = new Map(before);
      // Setting a key that is already there keeps its place, so a new version doesn't renumber the
      // package. Unticking deletes the key, and ticking again puts the file at the end without its
      // former version.
      if (isChosen) next.set(fileId, versionId);
      else next.delete(fileId);
      return next;
    }),
  );

  // The choice survives a cancelled or failed export, so the user can try again at once.
  const save = async () => {
    setSaving(true);
    setError('');
    try {
      // Spreading undefined adds no key: a file without a pinned version becomes { fileId } alone,
      // and a pinned one { fileId, versionId }.
      const refs = [...choice].map(([fileId, versionId]) => ({ fileId, ...(versionId && { versionId }) }));
      // Nothing comes back when the lawyer has closed the system's dialog.
      if (await legal.exportHandoff(matter.id, refs)) {
        onSaved();
        onClose();
      }
    } catch (reason) {
      setError(failureMessage(reason));
    } finally {
      // Runs after success, cancellation and failure alike; otherwise the buttons and rows would
      // stay disabled.
      setSaving(false);
    }
  };

  return (
    <Dialog
      className="is-wide"
      title={t('Handoff files')}
      description={t('Choose the exact versions to include. Internal workpapers are included only when selected.')}
      closeButton={{ label: t('Close'), onClose, hasFirstFocus: true }}
      isBusy={isSaving}
      onEscape={onClose}
      actions={
        <>
          <button type="button" className="button" disabled={isSaving} onClick={onClose}>
            {t('Cancel')}
          </button>
          <button type="button" className="button is-primary" disabled={isSaving || choice.size === 0} onClick={save}>
            {t('Save handoff package')}
          </button>
        </>
      }
    >
      <div className="handoff-files">
        <RowsInView scroller=".handoff-files" count={files.length} rowHeight={HANDOFF_ROW_HEIGHT}>
          {(index) => {
            const file = files[index]!;
            return (
              <HandoffFile
                key={file.id}
                matter={matter}
                file={file}
                isChosen={choice.has(file.id)}
                versionId={choice.get(file.id) ?? file.currentVersionId}
                isSaving={isSaving}
                onChoose={choose}
              />
            );
          }}
        </RowsInView>
      </div>
      {error && (
        <p className="error-text" role="alert">
          {t(error)}
        </p>
      )}
    </Dialog>
  );
}

/**
 * The English labels are also the keys that t translates. A role added to CaseFile doesn't compile
 * until it has a label here.
 */
const roles: Readonly<Record<CaseFile['role'], string>> = {
  material: 'Materials',
  workpaper: 'Workpaper',
  document: 'Document',
};

interface HandoffFileProps {
  matter: Matter;
  file: CaseFile;
  isChosen: boolean;
  /**
   * What the select shows: the pinned version, or else the current one. The row can't tell these
   * two apart.
   */
  versionId: string;
  isSaving: boolean;
  /**
   * Without versionId the file is ticked but not pinned.
   */
  onChoose: (fileId: string, isChosen: boolean, versionId?: string) => void;
}

const HandoffFile = memo(function HandoffFile(props: HandoffFileProps) {
  const { matter, file, isChosen, versionId, isSaving, onChoose } = props;
  const { t } = useI18n();
  // Replaced evidence outranks a review date, so a version with both reads "Evidence changed".
  // With neither, the result is falsy and is filtered out of the option's text.
  const reviewOf = (version: FileVersion) => {
    if (replacedSources(matter, file, version).size > 0) return t('Evidence changed');
    return version.reviewedAt && t('Reviewed');
  };
  // The checkbox reports no version, while the select reports one and pins it, even if it is the
  // current one. The select works only for a ticked file.
  return (
    <div className="handoff-file">
      <label>
        <input
          type="checkbox"
          checked={isChosen}
          disabled={isSaving}
          onChange={({ target }) => onChoose(file.id, target.checked)}
        />
        <span className="one-line">{file.name}</span>
        <small>{[t(roles[file.role]), file.missing && t('File moved')].filter(Boolean).join(' · ')}</small>
      </label>
      <select
        className="field is-quiet"
        aria-label={t('Version for {file}', { file: file.name })}
        disabled={!isChosen || isSaving}
        value={versionId}
        onChange={({ target }) => onChoose(file.id, true, target.value)}
      >
        {file.versions.map((version, index) => (
          <option key={version.id} value={version.id}>
            {[`${t('Version')} ${index + 1}`, reviewOf(version), version.conflict && t('Conflict candidate')]
              .filter(Boolean)
              .join(' · ')}
          </option>
        ))}
      </select>
    </div>
  );
});

/*
 * Shows a button that opens a small panel with a file's purpose, category, origin and marks. The
 * outer component owns the open state and the refs to the button and the form, and the panel draws
 * the fields and reports changes through callbacks. Selects and marks are sent as soon as they are
 * used; the two typed fields are sent on Save or when the panel closes, whichever comes first.
 */
import { type FormEvent, type Ref, useRef, useState } from 'react';
import type { CaseFile, CaseFileRole, FileVersion, MaterialCategory } from '../../../common/case.ts';
import type { CaseRequests } from '../../../common/requests/case.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { useDismiss } from '../../ui/use-dismiss.ts';

interface FileDetailsProps {
  file: CaseFile;
  version: FileVersion;
  isReadOnly: boolean;
  busy: boolean;
  /**
   * Takes only the fields that change: `{ role }`, `{ category }`, or `source` and `batch`
   * together.
   */
  onUpdate: (changes: Parameters<CaseRequests['updateFile']>[2]) => void;
  /**
   * The same action is sent whether or not the mark is already set, so the receiver decides what a
   * second press means.
   */
  onReview: (action: 'review' | 'deliver') => void;
  /** Only for a saved result. */
  onExport: (() => void) | undefined;
}

/** What is on record about a file besides its text, behind a button of the reader's bar. */
export function FileDetails(props: FileDetailsProps) {
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const form = useRef<HTMLFormElement>(null);
  const close = () => {
    // The new state takes effect with a later render, so the form is still mounted below and its
    // fields can be read.
    setOpen(false);
    if (!form.current || props.isReadOnly) return;
    // All else here is saved at once, so nobody looks for the button that saves what was typed.
    const { source, batch } = typedInto(form.current);
    const { file, onUpdate } = props;
    // A missing value counts as the empty text its field shows, so closing untouched fields sends
    // nothing. Typing "2" into an empty batch sends both fields, the source unchanged.
    if (source !== (file.source ?? '') || batch !== (file.batch ?? '')) onUpdate({ source, batch });
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={t('File details')}
        aria-expanded={open}
        onClick={() => (open ? close() : setOpen(true))}
      >
        <span className="glyph">⋯</span>
      </button>
      {open && <Details {...props} button={button} form={form} onClose={close} />}
    </>
  );
}

/**
 * The refs come from the outer component, because its `close` has to read the form that is mounted
 * here.
 */
interface DetailsProps extends FileDetailsProps {
  button: { readonly current: HTMLButtonElement | null };
  form: Ref<HTMLFormElement>;
  onClose: () => void;
}

function Details({
  file,
  version,
  isReadOnly,
  busy,
  onUpdate,
  onReview,
  onExport,
  button,
  form,
  onClose,
}: DetailsProps) {
  const { t } = useI18n();
  const panel = useRef<HTMLDivElement>(null);
  useDismiss([panel, button], () => {
    // Focus inside the panel would be lost when the panel is unmounted, so it goes back to the
    // button first. Focus that already lies elsewhere is left where it is.
    if (panel.current?.contains(document.activeElement)) button.current?.focus();
    onClose();
  });
  const save = (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Unlike closing, this sends both fields even when neither has changed, and the panel stays
    // open. Once the saved values come back in `file`, closing finds no difference and doesn't
    // send them again.
    onUpdate(typedInto(event.currentTarget));
  };

  // The text fields are uncontrolled: `defaultValue` counts only when they are mounted, so the
  // form's key gives another file fresh fields. The selects and the pressed marks follow `file`
  // and `version` with each render. Exporting stays possible in a read-only case, as only `busy`
  // disables it.
  return (
    <div ref={panel} className="file-details card" role="group" aria-label={t('File details')}>
      <label className="label">
        {t('File purpose')}
        <select
          className="field"
          value={file.role}
          disabled={isReadOnly}
          onChange={(event) => onUpdate({ role: event.target.value as CaseFileRole })}
        >
          <option value="material">{t('Materials')}</option>
          <option value="workpaper">{t('Workpaper')}</option>
          <option value="document">{t('Document')}</option>
        </select>
      </label>
      <label className="label">
        {t('Material category')}
        <select
          className="field"
          aria-label={`${t('Material category')}: ${file.name}`}
          value={file.category ?? 'evidence'}
          disabled={isReadOnly}
          onChange={(event) => onUpdate({ category: event.target.value as MaterialCategory })}
        >
          <option value="evidence">{t('Case evidence')}</option>
          <option value="reference">{t('Legal references')}</option>
          <option value="template">{t('Document template')}</option>
        </select>
      </label>
      <form key={file.id} ref={form} onSubmit={save}>
        <label className="label">
          {t('Provided by')}
          <input className="field" name="source" defaultValue={file.source} disabled={isReadOnly} />
        </label>
        <label className="label">
          {t('Received batch')}
          <input className="field" name="batch" defaultValue={file.batch} disabled={isReadOnly} />
        </label>
        <button type="submit" className="button is-small" disabled={isReadOnly}>
          {t('Save')}
        </button>
      </form>
      <div className="file-details-marks">
        <button
          type="button"
          className="button is-small"
          aria-pressed={version.reviewedAt !== undefined}
          disabled={isReadOnly || busy}
          onClick={() => onReview('review')}
        >
          {t('Mark as reviewed')}
        </button>
        <button
          type="button"
          className="button is-small"
          aria-pressed={version.deliveredAt !== undefined}
          disabled={isReadOnly || busy}
          onClick={() => onReview('deliver')}
        >
          {t('Mark as delivered')}
        </button>
        {onExport && (
          <button type="button" className="button is-small" disabled={busy} onClick={onExport}>
            {t('PDF document (.pdf)')}
          </button>
        )}
      </div>
    </div>
  );
}

/**
 * Finds the inputs by their `name` attributes. If one were renamed, the query would give null and
 * reading its value would throw. The text is returned as typed, without trimming.
 */
function typedInto(form: HTMLFormElement): { source: string; batch: string } {
  const text = (name: string) => form.querySelector<HTMLInputElement>(`[name=${name}]`)!.value;
  return { source: text('source'), batch: text('batch') };
}

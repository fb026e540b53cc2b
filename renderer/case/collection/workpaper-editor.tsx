/*
 * Draws the form for one issue and keeps nothing of what is typed: each change goes out through
 * `onType` as a partial input, and the fields show what comes back in `value`. Saving sends the
 * whole value to `legal.saveWorkpaper` and passes the matter it answers with to `onSaved`, while a
 * failure goes to `onError`. Of its own the form holds just whether a save is running. The kind
 * and the status are chosen through a select that is built from a record of labels.
 */
import { useRef, useState, type FormEvent } from 'react';
import type { Matter, WorkpaperInput, WorkpaperRecord } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { labels } from '../workpaper-labels.ts';
import { inOrder, SourceChoice } from './source-choice.tsx';
import { useFocusWhileOpen } from './use-focus-while-open.ts';

/**
 * English texts, put through `t` where they are drawn. The order of the keys is the order of the
 * options.
 */
export const statusLabels: Readonly<Record<WorkpaperRecord['status'], string>> = {
  open: 'To verify',
  received: 'Received',
  confirmed: 'Lawyer confirmed',
};

interface WorkpaperEditorProps {
  matter: Matter;
  /** Without an id it becomes a new issue. */
  value: WorkpaperInput;
  /** The lawyer has just asked for it, as opposed to finding it open again. */
  isAsked: boolean;
  onType: (fields: Partial<WorkpaperInput>) => void;
  onSaved: (matter: Matter) => void;
  onCancel: () => void;
  onError: (reason: unknown) => void;
}

export function WorkpaperEditor({ matter, value, isAsked, onType, onSaved, onCancel, onError }: WorkpaperEditorProps) {
  const { legal } = useRequests();
  const { t } = useI18n();
  const [isSaving, setSaving] = useState(false);
  const issue = useRef<HTMLTextAreaElement>(null);
  // What `isAsked` was when the form was mounted decides: the hook's effect depends on the ref
  // alone, so a later change of it moves no focus.
  useFocusWhileOpen(issue, isAsked);
  const chooseSources = useStableCallback((sources: readonly string[]) => onType({ sources: [...sources] }));

  const save = async (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    const { id, kind, text, notes, status } = value;
    const sources = inOrder(value.sources, matter.documents);
    setSaving(true);
    try {
      // Without an id, `false` is spread, which adds no key at all, so that a new issue is sent
      // without `id` and not with an undefined one.
      onSaved(
        await legal.saveWorkpaper(matter.id, { ...(id !== undefined && { id }), kind, text, notes, status, sources }),
      );
    } catch (reason) {
      onError(reason);
    } finally {
      // Runs after a failure too, so that Save can be pressed again.
      setSaving(false);
    }
  };

  return (
    <form className="card workpaper-editor" onSubmit={save}>
      <label className="label">
        {t('Issue type')}
        <Options labels={labels} value={value.kind} onChange={(kind) => onType({ kind })} />
      </label>
      <label className="label">
        {t('Status')}
        <Options labels={statusLabels} value={value.status} onChange={(status) => onType({ status })} />
      </label>
      <label className="label">
        {t('Issue')}
        <textarea
          ref={issue}
          className="field"
          required
          rows={3}
          value={value.text}
          onChange={({ target }) => onType({ text: target.value })}
        />
      </label>
      <label className="label">
        {t('Notes')}
        <textarea
          className="field"
          rows={3}
          value={value.notes}
          onChange={({ target }) => onType({ notes: target.value })}
        />
      </label>
      <SourceChoice documents={matter.documents} files={matter.files} chosen={value.sources} onChange={chooseSources} />
      <div className="dialog-actions">
        <button type="button" className="button" onClick={onCancel}>
          {t('Cancel')}
        </button>
        <button type="submit" className="button is-primary" disabled={isSaving}>
          {t('Save')}
        </button>
      </div>
    </form>
  );
}

interface OptionsProps<Value extends string> {
  labels: Readonly<Record<Value, string>>;
  value: Value;
  onChange: (value: Value) => void;
}

/**
 * The value of a select is a plain string. The cast to `Value` holds because each option's value
 * is a key of the labels, so keep the two tied.
 */
export function Options<Value extends string>({ labels: texts, value, onChange }: OptionsProps<Value>) {
  const { t } = useI18n();
  return (
    <select className="field" value={value} onChange={({ target }) => onChange(target.value as Value)}>
      {Object.entries<string>(texts).map(([one, text]) => (
        <option key={one} value={one}>
          {t(text)}
        </option>
      ))}
    </select>
  );
}

/*
 * A one-field form for a new name, whose text lives with the caller: typing goes out through
 * onDraft and comes back as draft. Mounting selects the old text, so that typing replaces it.
 * Neither onSubmit nor onCancel closes the form from here; the caller has to unmount it.
 */
import { useLayoutEffect, type RefObject } from 'react';
import { returnFocus } from '../ui/dialog-focus.tsx';
import { useI18n } from '../ui/i18n.tsx';

interface RenameFormProps {
  label: string;
  draft: string;
  onDraft: (draft: string) => void;
  onSubmit: () => void;
  onCancel: () => void;
  formRef: RefObject<HTMLFormElement | null>;
  inputRef: RefObject<HTMLInputElement | null>;
}

/** Takes the place below the row whose name it changes. */
export function RenameForm({ label, draft, onDraft, onSubmit, onCancel, formRef, inputRef }: RenameFormProps) {
  const { t } = useI18n();

  useLayoutEffect(() => {
    // Read before the field takes the focus, or it would name the field itself.
    const before = document.activeElement;
    const form = formRef.current;
    inputRef.current?.focus();
    inputRef.current?.select();
    return () => {
      // Focus that has meanwhile moved out of the form, say by a click elsewhere, stays where it
      // is.
      if (form?.contains(document.activeElement)) returnFocus(before);
    };
  }, [formRef, inputRef]);

  return (
    <form
      className="rename-form"
      ref={formRef}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      <input
        ref={inputRef}
        className="field"
        aria-label={label}
        value={draft}
        onChange={(event) => onDraft(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return;
          event.preventDefault();
          onCancel();
        }}
      />
      <button type="button" className="button is-quiet is-small" onClick={onCancel}>
        {t('Cancel')}
      </button>
      <button type="submit" className="button is-small">
        {t('Save')}
      </button>
    </form>
  );
}

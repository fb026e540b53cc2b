import { useCallback, useEffect, useRef, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { trapDialogFocus } from './dialog-focus.tsx';
import { useI18n } from './i18n.tsx';

interface Confirmation {
  question: string;
  /** What will be done, as the button says it. */
  action: string;
}

interface OpenConfirmation extends Confirmation {
  answer: (confirmed: boolean) => void;
}

export type Confirm = (confirmation: Confirmation) => Promise<boolean>;

/** Asks before something that cannot be taken back. The second value is the dialog, to be drawn by the caller. */
export function useConfirmation(): [Confirm, ReactNode] {
  const [open, setOpen] = useState<OpenConfirmation>();

  const confirm = useCallback<Confirm>(
    (confirmation) =>
      new Promise((resolve) => {
        const answer = (confirmed: boolean) => {
          setOpen(undefined);
          resolve(confirmed);
        };
        setOpen({ ...confirmation, answer });
      }),
    [],
  );

  return [confirm, open && <ConfirmationDialog {...open} />];
}

function ConfirmationDialog({ question, action, answer }: OpenConfirmation) {
  const { t } = useI18n();
  const dialog = useRef<HTMLDivElement>(null);
  const cancel = useRef<HTMLButtonElement>(null);
  const [, heading = question, details = ''] = /^(.*[?？])\s*(.*)$/s.exec(question) ?? [];

  useEffect(() => {
    const before = document.activeElement;
    // The harmless answer, for a key that was still on its way.
    cancel.current?.focus();
    return () => {
      if (before instanceof HTMLElement) before.focus();
    };
  }, []);

  return createPortal(
    <div className="scrim">
      <div
        ref={dialog}
        className="dialog"
        role="alertdialog"
        aria-modal="true"
        aria-label={question}
        onKeyDown={(event) => {
          if (event.key === 'Tab') trapDialogFocus(event, dialog.current);
          if (event.key === 'Escape') answer(false);
        }}
      >
        <h2 className="dialog-title">{heading}</h2>
        {details && <p>{details}</p>}
        <div className="dialog-actions">
          <button ref={cancel} type="button" className="button" onClick={() => answer(false)}>
            {t('Cancel')}
          </button>
          <button type="button" className="button is-danger" onClick={() => answer(true)}>
            {action}
          </button>
        </div>
      </div>
    </div>,
    document.body,
  );
}

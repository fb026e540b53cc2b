import { useCallback, useState, type ReactNode } from 'react';
import { Dialog } from './dialog.tsx';
import { useI18n } from './i18n.tsx';

interface Confirmation {
  question: string;
  /** What has to be known for the answer, below the question. */
  explanation?: ReactNode;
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

function ConfirmationDialog({ question, explanation, action, answer }: OpenConfirmation) {
  const { t } = useI18n();
  const [, title = question, consequence] = /^(.*[?？])\s*(.+)$/s.exec(question) ?? [];
  return (
    <Dialog
      role="alertdialog"
      title={title}
      description={consequence}
      onEscape={() => answer(false)}
      actions={
        <>
          {/* First, and so with the focus: the harmless answer, for a key that was still on its way. */}
          <button type="button" className="button" onClick={() => answer(false)}>
            {t('Cancel')}
          </button>
          <button type="button" className="button is-danger" onClick={() => answer(true)}>
            {action}
          </button>
        </>
      }
    >
      {explanation && <p className="hint">{explanation}</p>}
    </Dialog>
  );
}

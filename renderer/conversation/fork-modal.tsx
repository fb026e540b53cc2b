/*
 * Draws the dialog that confirms a fork and lets the reader choose between the same folder and a
 * separate copy. It holds only that choice; whether it is open, busy or failed is up to its
 * parent, which gets the choice through onSubmit and answers through the props.
 */
import { useEffect, useRef, useState } from 'react';
import { Dialog } from '../ui/dialog.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { plainPreview } from '../../common/markdown/plain-preview.ts';
import { PapersNotInCopy } from './papers-not-in-copy.tsx';

/**
 * "worktree" stands for the separate copy of the project's files, "local" for going on in the same
 * folder.
 */
export type ForkEnvironment = 'local' | 'worktree';

interface ForkModalProps {
  /**
   * While true, Cancel and the fork button are disabled, and the dialog is told that it is busy.
   */
  submitting: boolean;
  /**
   * Goes through the translation before it is shown, as an alert; an empty text shows none.
   */
  error?: string | undefined;
  /**
   * May hold Markdown, as it is reduced to plain text before it is shown.
   */
  messagePreview?: string | undefined;
  /** The project, where copies of it can be made. */
  copiedProjectId: string | undefined;
  /**
   * Cancel, the close button, Escape and a press on the backdrop all end here.
   */
  onClose: () => void;
  /**
   * Nothing closes the dialog after this call, so the parent has to.
   */
  onSubmit: (environment: ForkEnvironment) => void;
}

/** Asks where a conversation that begins at an answer is to go on. */
export function ForkModal({ submitting, error, messagePreview, copiedProjectId, onClose, onSubmit }: ForkModalProps) {
  const { t } = useI18n();
  // Also what is submitted when no project can be copied, since the buttons that change it are
  // then not drawn.
  const [environment, setEnvironment] = useState<ForkEnvironment>('local');
  const forkButton = useRef<HTMLButtonElement>(null);
  // Once, after the first drawing. Run after each one, it would pull the focus away from the
  // environment buttons on every choice.
  useEffect(() => forkButton.current?.focus(), []);
  return (
    <Dialog
      kind={t('Fork conversation')}
      title={t('Start a new conversation')}
      closeButton={{ label: t('Close fork modal'), onClose }}
      isBusy={submitting}
      onEscape={onClose}
      onBackdrop={onClose}
      actions={
        <>
          <p className="hint">
            {environment === 'worktree'
              ? t('The project’s files are copied, and the new conversation works on the copy.')
              : t('The new conversation works in the same folder.')}
          </p>
          <button type="button" className="button" disabled={submitting} onClick={onClose}>
            {t('Cancel')}
          </button>
          <button
            ref={forkButton}
            type="button"
            className="button is-primary"
            disabled={submitting}
            onClick={() => onSubmit(environment)}
          >
            {submitting ? t('Forking…') : t('Fork conversation')}
          </button>
        </>
      }
    >
      {error && (
        <p className="banner tone-error" role="alert">
          {t(error)}
        </p>
      )}
      <p>
        {t(
          'A new conversation begins with everything up to this answer, and can take another direction. This one stays as it is.',
        )}
      </p>
      {messagePreview && <p className="fork-preview">{plainPreview(messagePreview)}</p>}
      {copiedProjectId && (
        <div className="segments" role="group" aria-label={t('Fork environment')}>
          <button type="button" aria-pressed={environment === 'local'} onClick={() => setEnvironment('local')}>
            {t('Same folder')}
          </button>
          <button type="button" aria-pressed={environment === 'worktree'} onClick={() => setEnvironment('worktree')}>
            {t('New separate copy')}
          </button>
        </div>
      )}
      {copiedProjectId && environment === 'worktree' && <PapersNotInCopy workspaceId={copiedProjectId} />}
    </Dialog>
  );
}

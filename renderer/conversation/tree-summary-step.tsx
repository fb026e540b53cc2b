/*
 * Lets the user pick one of three ways to leave a branch, type instructions for the custom one,
 * and then go back or switch. The mode and the instructions live with the parent: clicks and
 * keystrokes only call back, and the choice shows once the new props arrive. Because of that,
 * typed instructions can outlast the text field, which is drawn in custom mode only. Labels and
 * hints are kept as English strings and pass through `t` while drawing.
 */
import { useEffect, useRef } from 'react';
import { useI18n } from '../ui/i18n.tsx';

export type SummaryMode = 'none' | 'summary' | 'custom';

const modes: readonly { mode: SummaryMode; title: string; description: string }[] = [
  { mode: 'none', title: 'No summary', description: 'Jump immediately with no branch summary.' },
  { mode: 'summary', title: 'Summarize', description: 'Generate a branch summary before switching.' },
  {
    mode: 'custom',
    title: 'Summarize with custom prompt',
    description: 'Provide extra instructions for the summary.',
  },
];

interface TreeSummaryStepProps {
  mode: SummaryMode;
  instructions: string;
  isSubmitting: boolean;
  /**
   * The submit button is disabled by this alone, not by `isSubmitting`, so the caller has to
   * account for a running request here.
   */
  canSubmit: boolean;
  onChangeMode: (mode: SummaryMode) => void;
  onChangeInstructions: (text: string) => void;
  onBack: () => void;
  onSubmit: () => void;
}

/** Before a branch is left: whether the thread shall remember what it was about. */
export function TreeSummaryStep(props: TreeSummaryStepProps) {
  const { mode, instructions, isSubmitting, canSubmit, onChangeMode, onChangeInstructions, onBack, onSubmit } = props;
  const { t } = useI18n();
  const field = useRef<HTMLTextAreaElement>(null);
  // The fallback for the focus: React empties `field` when the text field is removed, before
  // effects run, so 'none' and 'summary' end up here. A disabled button takes no focus.
  const submitButton = useRef<HTMLButtonElement>(null);
  // What comes next: the instructions, or the switch itself.
  useEffect(() => (field.current ?? submitButton.current)?.focus(), [mode]);
  return (
    <>
      <p>
        {t(
          "You're leaving the current branch. Choose whether Corvelane should summarize the abandoned path before switching.",
        )}
      </p>
      <div className="summary-modes">
        {modes.map((one) => (
          <button
            key={one.mode}
            type="button"
            className="card"
            aria-pressed={one.mode === mode}
            onClick={() => onChangeMode(one.mode)}
          >
            <strong>{t(one.title)}</strong>
            <small>{t(one.description)}</small>
          </button>
        ))}
      </div>
      {mode === 'custom' && (
        <textarea
          ref={field}
          className="field"
          rows={4}
          aria-label={t('Custom summary instructions')}
          placeholder={t('Focus the summary on decisions, changed files, and unresolved risks.')}
          value={instructions}
          onChange={(event) => onChangeInstructions(event.target.value)}
        />
      )}
      <footer className="dialog-actions">
        <p className="hint">{t(hint(mode, isSubmitting))}</p>
        <button type="button" className="button" disabled={isSubmitting} onClick={onBack}>
          {t('Back')}
        </button>
        <button ref={submitButton} type="button" className="button is-primary" disabled={!canSubmit} onClick={onSubmit}>
          {isSubmitting ? t('Switching…') : t('Switch branch')}
        </button>
      </footer>
    </>
  );
}

/**
 * Returns untranslated text, which the caller passes to `t`. A running request is tested first and
 * so hides the hint of the mode; the last line serves both 'summary' and 'custom'.
 */
function hint(mode: SummaryMode, isSubmitting: boolean): string {
  if (isSubmitting) return 'Switching branches…';
  if (mode === 'none') return 'The current branch will be left as-is.';
  return 'The summary will be attached to the branch you switch to.';
}

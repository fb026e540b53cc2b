/*
 * Draws the form for the parties, the client's position and the objective, and offers to link an
 * earlier case while this one is untouched. The form holds none of its text: each keystroke leaves
 * through `onTyped`, and is seen again only when the parent passes it back in `typed`. Saving
 * hands over all three fields together. Only the choice of the earlier case is kept here.
 */
import { useState } from 'react';
import { isUntouched, type Matter, type MatterSummary, unnamedObjective, unnamedPosition } from '../../common/case.ts';
import type { HalfWritten } from '../../common/half-written.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';

interface CaseDetails {
  readonly parties: string;
  readonly position: string;
  readonly objective: string;
}

interface CaseDetailsFormProps {
  matter: Matter;
  /** What was typed and isn't saved, by the names of the fields. */
  typed: HalfWritten;
  /**
   * Called with just the field that changed. The caller has to merge it with what was typed
   * before, or the other unsaved fields would be lost.
   */
  onTyped: (fields: Partial<CaseDetails>) => void;
  busy: boolean;
  onSave: (details: CaseDetails) => void;
  /**
   * The first entry is the one offered until another is chosen. With an empty list the link isn't
   * shown.
   */
  earlier: readonly MatterSummary[];
  onLink: (matterId: string) => void;
}

/** Who the case is about and what the client wants. It can stay open while the files are looked up. */
export function CaseDetailsForm({ matter, typed, onTyped, busy, onSave, earlier, onLink }: CaseDetailsFormProps) {
  const { t } = useI18n();
  // Empty until somebody chooses. Until then both the list and the button fall back to the first
  // earlier case, so pressing the button at once links the case that is seen.
  const [chosen, setChosen] = useState('');
  const { l } = useLabels();
  // What a new case begins with is stored in Chinese, and stays so unless somebody writes something else.
  const position = matter.position === unnamedPosition ? l(unnamedPosition, 'To be confirmed') : matter.position;
  const objective =
    matter.objective === unnamedObjective
      ? l(unnamedObjective, 'Work as the lawyer asks in the conversation.')
      : matter.objective;
  // What was typed is spread last and wins over the stored values. A field that was emptied stays
  // empty, because its key is still there; a field that was never touched has no key and shows
  // what is stored.
  const details: CaseDetails = { parties: matter.parties ?? '', position, objective, ...typed };
  const first = earlier[0];

  return (
    <div className="case-details">
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // A field that still reads as it was shown is saved as it was stored. In English an
          // unnamed position shows "To be confirmed": left alone, it goes back as
          // `unnamedPosition`, while "Tenant" is saved as typed. Without the comparison, saving
          // only the parties would store the translation, and the position would no longer be
          // recognised as unnamed.
          onSave({
            parties: details.parties,
            position: details.position === position ? matter.position : details.position,
            objective: details.objective === objective ? matter.objective : details.objective,
          });
        }}
      >
        <label>
          {t('Parties')}
          <textarea
            className="field"
            rows={2}
            value={details.parties}
            onChange={(event) => onTyped({ parties: event.target.value })}
          />
        </label>
        <label>
          {t('Client position')}
          <input
            className="field"
            value={details.position}
            onChange={(event) => onTyped({ position: event.target.value })}
          />
        </label>
        <label>
          {t('Case objective')}
          <textarea
            className="field"
            rows={2}
            value={details.objective}
            onChange={(event) => onTyped({ objective: event.target.value })}
          />
        </label>
        <button type="submit" className="button is-primary" disabled={busy}>
          {t('Save')}
        </button>
      </form>
      {first && isUntouched(matter) && (
        <details className="disclosure">
          <summary>{t('Link a previous case')}</summary>
          <div className="case-link">
            <select
              className="field"
              aria-label={t('Choose a case')}
              value={chosen || first.id}
              onChange={(event) => setChosen(event.target.value)}
            >
              {earlier.map(({ id, name }) => (
                <option key={id} value={id}>
                  {name}
                </option>
              ))}
            </select>
            <button type="button" className="button" onClick={() => onLink(chosen || first.id)}>
              {t('Link case')}
            </button>
          </div>
        </details>
      )}
    </div>
  );
}

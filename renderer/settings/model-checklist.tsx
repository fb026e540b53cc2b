/*
 * Lists model ids as checkboxes and takes further ids by hand. The parent owns the selection and
 * hears of changes through callbacks; only the text being typed is kept here. A tick therefore
 * changes on screen once the parent passes a new selection.
 */
import { useState } from 'react';
import type { CustomProviderModel } from '../../common/runtime.ts';
import { useI18n } from '../ui/i18n.tsx';

interface ModelChecklistProps {
  /** What the server offers, as far as it was asked. */
  probed: readonly string[];
  selected: readonly CustomProviderModel[];
  onToggle: (id: string) => void;
  onManualAdd: (text: string) => void;
  disabled: boolean;
}

export function ModelChecklist({ probed, selected, onToggle, onManualAdd, disabled }: ModelChecklistProps) {
  const { t } = useI18n();
  const [draft, setDraft] = useState('');
  const chosen = new Set(selected.map(({ id }) => id));
  // Chosen ids stay listed even if the server doesn't offer them, so they can still be unticked.
  // Probed b and a with selected c and a give a, b, c, with a listed once.
  const ids = [...new Set([...probed, ...chosen])].sort((left, right) => left.localeCompare(right));

  // Passes the text on as typed, untrimmed, and empties the field without waiting for an outcome.
  const add = () => {
    onManualAdd(draft);
    setDraft('');
  };

  return (
    <div className="model-checklist">
      {ids.length === 0 && (
        <p className="hint">{t('Click “Detect models” or type a model ID below to add one manually.')}</p>
      )}
      {ids.length > 0 && (
        <div className="model-checklist-models">
          {ids.map((id) => (
            <label key={id} className="settings-option">
              <input
                type="checkbox"
                aria-label={t('Enable {item}', { item: id })}
                checked={chosen.has(id)}
                disabled={disabled}
                onChange={() => onToggle(id)}
              />
              {id}
            </label>
          ))}
        </div>
      )}
      <div className="model-checklist-add">
        <input
          className="field"
          aria-label={t('Add model ID manually')}
          placeholder={t('Add model ID manually')}
          spellCheck={false}
          value={draft}
          disabled={disabled}
          onChange={(event) => setDraft(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            // Keeps Enter from also submitting a form that may surround the field.
            event.preventDefault();
            add();
          }}
        />
        <button type="button" className="button" disabled={disabled || draft.trim() === ''} onClick={add}>
          {t('Add')}
        </button>
      </div>
    </div>
  );
}

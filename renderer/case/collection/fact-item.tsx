/*
 * Shows one fact with its sources, a form to correct it and its former wordings. Typing is not
 * kept here: an edit goes up through `onType`, comes back as `typed` and is laid over the record
 * to fill the form. Submitting hands the merged text and kind to `onCorrect`, while the heading
 * and paragraph go on showing the stored record.
 */
import { memo, type FormEvent } from 'react';
import type { FactKind, FactRecord } from '../../../common/case.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { Disclosure } from './disclosure.tsx';
import { SourceButtons } from './source-buttons.tsx';
import { Options } from './workpaper-editor.tsx';

const kindLabels: Readonly<Record<FactKind, string>> = {
  record: 'Material record',
  statement: 'Party statement',
  inference: 'Inference',
  confirmed: 'Lawyer confirmed',
};

interface FactItemProps {
  fact: FactRecord;
  /** A paper that it rests on has been replaced. */
  isOutdated: boolean;
  /** What stands in the form instead of the record. */
  typed: Partial<Pick<FactRecord, 'text' | 'kind'>> | undefined;
  /**
   * Carries just the field that was edited, so the receiver has to merge it with what was typed
   * before.
   */
  onType: (factId: string, fields: Partial<Pick<FactRecord, 'text' | 'kind'>>) => void;
  onCorrect: (factId: string, text: string, kind: FactKind) => void;
  onSource: (anchorId: string) => void;
}

/**
 * The memo compares props by identity, so handlers made anew on each draw would undo it. They take
 * the fact's id so that one handler can serve all items.
 */
export const FactItem = memo(function FactItem(props: FactItemProps) {
  const { fact, isOutdated, typed, onType, onCorrect, onSource } = props;
  const { t } = useI18n();
  // What was typed wins: a typed text with no typed kind gives the new text and the stored kind.
  const { text, kind } = { ...fact, ...typed };
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    onCorrect(fact.id, text, kind);
  };
  return (
    <article className="workpaper">
      <header>
        {t(kindLabels[fact.kind] ?? kindLabels.record)}
        {isOutdated && ` · ${t('Evidence changed')}`}
      </header>
      <p>{fact.text}</p>
      <SourceButtons sources={fact.sources} onSource={onSource} />
      <Disclosure summary={t('Correct')} open={typed !== undefined}>
        {() => (
          <form className="correction" onSubmit={submit}>
            <textarea
              className="field"
              aria-label={t('Correct')}
              rows={3}
              value={text}
              onChange={({ target }) => onType(fact.id, { text: target.value })}
            />
            <Options labels={kindLabels} value={kind} onChange={(next) => onType(fact.id, { kind: next })} />
            <button type="submit" className="button">
              {t('Save correction')}
            </button>
          </form>
        )}
      </Disclosure>
      {fact.history.length > 0 && (
        <Disclosure summary={t('Correction history')}>
          {() => fact.history.map((before) => <p key={before.changedAt}>{before.text}</p>)}
        </Disclosure>
      )}
    </article>
  );
});

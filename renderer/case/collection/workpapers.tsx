import { useState } from 'react';
import type { Matter, WorkpaperInput, WorkpaperRecord } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { labels } from '../workpaper-labels.ts';
import { Disclosure } from './disclosure.tsx';
import { FactItem } from './fact-item.tsx';
import { SourceButtons } from './source-buttons.tsx';
import { useTyped } from './use-typed.ts';
import { statusLabels, WorkpaperEditor } from './workpaper-editor.tsx';

export interface WorkpapersProps {
  matter: Matter;
  onUpdate: (matter: Matter) => void;
  onSource: (anchorId: string) => void;
  onError: (reason: unknown) => void;
}

/** Stands for the id that a new issue doesn't have yet. */
const NEW = 'new';
const emptyIssue: WorkpaperInput = { kind: 'question', status: 'open', text: '', notes: '', sources: [] };

/** What the lawyer still has to settle, and the facts of the case, each with the passages it rests on. */
export function Workpapers({ matter, onUpdate, onSource, onError }: WorkpapersProps) {
  const { legal } = useRequests();
  const { t } = useI18n();
  const { typedOver, type, forget } = useTyped(matter.id);
  const [kind, setKind] = useState<WorkpaperRecord['kind'] | ''>('');
  const workpapers = matter.workpapers ?? [];
  // An issue that was half written when the lawyer looked elsewhere is open again.
  const [{ edited, isAsked }, setOpen] = useState(() => ({
    edited: [NEW, ...workpapers.map(({ id }) => id)].find(typedOver),
    isAsked: false,
  }));
  const original = edited === NEW ? emptyIssue : workpapers.find(({ id }) => id === edited);

  const close = (id: string) => {
    forget(id);
    setOpen({ edited: undefined, isAsked: false });
  };
  const correct = async (factId: string, text: string, factKind: Parameters<typeof legal.updateFact>[3]) => {
    try {
      onUpdate(await legal.updateFact(matter.id, factId, text, factKind));
      forget(factId);
    } catch (reason) {
      onError(reason);
    }
  };

  return (
    <section className="workpapers" aria-label={t('Workpapers')}>
      <div className="workpaper-tools">
        <select
          className="field is-quiet"
          aria-label={t('Issue type')}
          value={kind}
          onChange={({ target }) => setKind(target.value as typeof kind)}
        >
          <option value="">{t('All issues')}</option>
          {Object.entries(labels).map(([value, label]) => (
            <option key={value} value={value}>
              {t(label)}
            </option>
          ))}
        </select>
        <button type="button" className="button" onClick={() => setOpen({ edited: NEW, isAsked: true })}>
          {t('Add issue')}
        </button>
      </div>
      {edited !== undefined && original && (
        <WorkpaperEditor
          key={edited}
          matter={matter}
          value={{ ...original, ...typedOver(edited) }}
          isAsked={isAsked}
          onType={(fields) => type(edited, fields)}
          onSaved={(saved) => {
            onUpdate(saved);
            close(edited);
          }}
          onCancel={() => close(edited)}
          onError={onError}
        />
      )}
      {workpapers
        .filter((one) => !kind || one.kind === kind)
        .map((one) => (
          <article key={one.id} className="workpaper">
            <header>
              {t(labels[one.kind])} · {t(statusLabels[one.status] ?? statusLabels.open)}
              <button
                type="button"
                className="button is-quiet is-small"
                onClick={() => setOpen({ edited: one.id, isAsked: true })}
              >
                {t('Edit')}
              </button>
            </header>
            <p>{one.text}</p>
            {one.notes && <p className="workpaper-notes">{one.notes}</p>}
            <SourceButtons sources={one.sources} onSource={onSource} />
            {one.history.length > 0 && (
              <Disclosure summary={t('Correction history')}>
                {() =>
                  one.history.map(({ at, text, notes }) => (
                    <p key={at}>
                      {text} · {notes}
                    </p>
                  ))
                }
              </Disclosure>
            )}
          </article>
        ))}
      {!kind &&
        matter.facts.map((fact) => (
          <FactItem
            key={fact.id}
            fact={fact}
            typed={typedOver(fact.id)}
            onType={(fields) => type(fact.id, fields)}
            onCorrect={(text, factKind) => correct(fact.id, text, factKind)}
            onSource={onSource}
          />
        ))}
      {workpapers.length + matter.facts.length === 0 && !original && (
        <p className="empty">{t('Keep findings, questions and source checks together.')}</p>
      )}
    </section>
  );
}

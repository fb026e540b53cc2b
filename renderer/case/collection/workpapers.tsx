/*
 * Lists the issues and facts of a matter, with an editor above them for one issue at a time. What
 * is typed lives in `useTyped`, by id, and is laid over the record only for drawing, so untouched
 * fields show what the record says now. Saving or correcting gives the new matter to `onUpdate`
 * first and then forgets the typed fields. The callbacks given to the rows are kept stable,
 * because the rows of issues are memoized.
 */
import { memo, useRef, useState } from 'react';
import type { FactKind, Matter, WorkpaperInput, WorkpaperRecord } from '../../../common/case.ts';
import { isOutdated } from '../../../common/paper-sources.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { useBitByBit } from '../../ui/use-bit-by-bit.ts';
import { useChange } from '../../ui/use-change.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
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
/**
 * Has no `id`, which is what makes the editor send it as a new issue.
 */
const emptyIssue: WorkpaperInput = { kind: 'question', status: 'open', text: '', notes: '', sources: [] };

/** What the lawyer still has to settle, and the facts of the case, each with the passages it rests on. */
export function Workpapers({ matter, onUpdate, onSource, onError }: WorkpapersProps) {
  const { legal } = useRequests();
  const { t } = useI18n();
  const { isRead, typedOver, type, forget } = useTyped(matter.id);
  const [kind, setKind] = useState<WorkpaperRecord['kind'] | ''>('');
  const workpapers = (matter.workpapers ?? []).filter(({ archived }) => !archived);
  const facts = matter.facts.filter(({ archived }) => !archived);
  // Finds the first id with typed fields, the new issue before the others: with both `new` and `w`
  // half written, `new` is opened. It counts as not asked for, so that the editor doesn't take the
  // focus.
  const halfWritten = () => ({ edited: [NEW, ...workpapers.map(({ id }) => id)].find(typedOver), isAsked: false });
  // The function itself is handed over, not its result, so React calls it for the first drawing
  // alone.
  const [{ edited, isAsked }, setOpen] = useState(halfWritten);
  // An issue that was half written when the lawyer looked elsewhere is open again.
  useChange(isRead, () => edited === undefined && setOpen(halfWritten()));
  // Undefined too when the edited issue has been archived or removed meanwhile; then no editor is
  // drawn.
  const original = edited === NEW ? emptyIssue : workpapers.find(({ id }) => id === edited);

  // Used after a save as well as on Cancel. Were the typed fields kept, `halfWritten` would find
  // them and open the issue again the next time.
  const close = (id: string) => {
    forget(id);
    setOpen({ edited: undefined, isAsked: false });
  };
  // Turning to another issue forgets nothing of the one before. The editor is keyed by id, so
  // another id mounts a new one, which then takes the focus.
  const edit = useStableCallback((id: string) => setOpen({ edited: id, isAsked: true }));
  // A ref and not state, since the second click must see it at once, without a drawing in between.
  // It goes by fact, so different facts can be corrected at the same time.
  const correcting = useRef(new Set<string>());
  const correct = useStableCallback(async (factId: string, text: string, factKind: FactKind) => {
    // The second half of a double click would confirm the new words of a confirmed fact.
    if (correcting.current.has(factId)) return;
    correcting.current.add(factId);
    try {
      onUpdate(await legal.updateFact(matter.id, factId, text, factKind));
      // Reached only when the update went through; after a failure the typed words are still held.
      forget(factId);
    } catch (reason) {
      onError(reason);
    } finally {
      // Let go after a failure too, or the fact could not be corrected again while the list stays
      // mounted.
      correcting.current.delete(factId);
    }
  });
  // A chosen type leaves out all facts: with three issues, one of them a clause, and five facts,
  // 'clause' lists one row and the empty choice eight. Further down, having `notes` is what tells
  // an issue from a fact.
  const listed = kind ? workpapers.filter((one) => one.kind === kind) : [...workpapers, ...facts];
  const drawn = useBitByBit(listed.length);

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
        <button type="button" className="button" onClick={() => edit(NEW)}>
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
            // The matter with the saved issue goes up before the typed fields are dropped, so that
            // the row has the new words when the editor closes.
            onUpdate(saved);
            close(edited);
          }}
          onCancel={() => close(edited)}
          onError={onError}
        />
      )}
      {listed
        .slice(0, drawn)
        .map((one) =>
          'notes' in one ? (
            <Issue key={one.id} issue={one} isOutdated={isOutdated(matter, one)} onEdit={edit} onSource={onSource} />
          ) : (
            <FactItem
              key={one.id}
              fact={one}
              isOutdated={isOutdated(matter, one)}
              typed={typedOver(one.id)}
              onType={type}
              onCorrect={correct}
              onSource={onSource}
            />
          ),
        )}
      {workpapers.length + facts.length === 0 && !original && (
        <p className="empty">{t('Keep findings, questions and source checks together.')}</p>
      )}
    </section>
  );
}

interface IssueProps {
  issue: WorkpaperRecord;
  /** A paper that it rests on has been replaced. */
  isOutdated: boolean;
  onEdit: (id: string) => void;
  onSource: (anchorId: string) => void;
}

/**
 * Drawn again only when a prop changes, which relies on `onEdit` and `onSource` staying the same
 * functions. The history is passed as a function, so its rows are made only when `Disclosure`
 * calls it.
 */
const Issue = memo(function Issue({ issue, isOutdated: isOld, onEdit, onSource }: IssueProps) {
  const { t } = useI18n();
  const { id, kind, status, text, notes, sources, history } = issue;
  // A status without a label reads as 'To verify'.
  return (
    <article className="workpaper">
      <header>
        {t(labels[kind])} · {t(statusLabels[status] ?? statusLabels.open)}
        {isOld && ` · ${t('Evidence changed')}`}
        <button type="button" className="button is-quiet is-small" onClick={() => onEdit(id)}>
          {t('Edit')}
        </button>
      </header>
      <p>{text}</p>
      {notes && <p className="workpaper-notes">{notes}</p>}
      <SourceButtons sources={sources} onSource={onSource} />
      {history.length > 0 && (
        <Disclosure summary={t('Correction history')}>
          {() =>
            history.map((before) => (
              <p key={before.at}>
                {before.text} · {before.notes}
              </p>
            ))
          }
        </Disclosure>
      )}
    </article>
  );
});
